"""Writes the names of PKCS #11's return values and mechanisms, from Debian's libnss3-dev and libp11-kit-dev.

Usage: pkcs11-names.py > src/tokens/pkcs11/Pkcs11Names.inc
"""
import re

HEADERS = ['/usr/include/nss/pkcs11t.h', '/usr/include/p11-kit-1/p11-kit/pkcs11.h']
# Where the standard has two names for a code, these are not taken.
OTHER_NAMES = re.compile(r'CKM_ECDSA_KEY_PAIR_GEN|CKM_CAST5_')
MISSING = {'CKR': {0x42: 'CKR_AEAD_DECRYPT_FAILED'}, 'CKM': {}}


def names(prefix):
    found = dict(MISSING[prefix])
    for header in HEADERS:
        text = open(header, encoding='latin-1').read()
        for name, value in re.findall(rf'#define\s+({prefix}_\w+)\s+\(?(0x[0-9a-fA-F]+|\d+)U?L?\b', text):
            value = int(value, 0)
            if value < 0x80000000 and name not in found.values() and not OTHER_NAMES.match(name):
                found.setdefault(value, name)
    return sorted(found.items())


print('// Made by scripts/tables/pkcs11-names.py.')
for table, prefix in ('results', 'CKR'), ('mechanisms', 'CKM'):
    print(f'constexpr Pkcs11Name {table}[] = {{')
    for value, name in names(prefix):
        print(f'    {{0x{value:X}, "{name}"}},')
    print('};')
