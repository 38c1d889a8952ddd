#include "crypto/pk/KeyHolder.h"
#include "fuzz.h"

// Seeds: test/data/certificates/*.key
// Seed: openssl pkcs8 -topk8 -in test/data/certificates/client.key -passout pass:secret -outform der
// Seed: openssl rsa -in test/data/certificates/client.key -outform pvk -pvk-none
// Seed: ssh-keygen -q -t ed25519 -N '' -f $file; cat $file
// Seed: ssh-keygen -q -t ecdsa -N '' -f $file; cat $file.pub
// Seed: ssh-keygen -q -t dsa -N '' -f $file; ssh-keygen -e -f $file
// Seed: ssh-keygen -q -t ed25519 -N '' -f $file; puttygen $file -O private -o $file.ppk; cat $file.ppk
// Public keys of RSA and DSA whose bits are in pieces that hold none:
// Seed: printf '0\x150\x0d\6\x09*\x86H\x86\xf7\x0d\1\1\1\5\0#\4\x0a\0\x0a\0'
// Seed: printf '0\x1c0\x14\6\7*\x86H\xce8\4\x010\x09\2\1\5\2\1\3\2\1\2#\4\x0a\0\x0a\0'

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    _qvPublicKey key;
    if (!key.loadAnyFormat(DataBuffer(input), "secret", log)) {
        require(key.isEmpty(), "A failure leaves no key.");
        return;
    }
    DataBuffer der;
    StringBuffer text;
    if (key.isPrivateKey()) key.toPrivKeyDer(false, der, log);
    key.getSshFingerprint(text, log);
}
