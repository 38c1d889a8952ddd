"""A PIV card of software, for card-reader.py. Its PIN is 123456. It has RSA keys of 2048 bits, which are read from the working
folder as 9A.pem and 9C.pem, with their certificates (DER) in 9A.cer and 9C.cer. The key in slot 9C wants the PIN for each signature.
"""
import re
import subprocess


def tlv(tag, data):
    size = len(data)
    return bytes.fromhex(tag) + (bytes([size]) if size < 128 else b'\x82' + size.to_bytes(2, 'big')) + data


def read_key(slot):
    text = subprocess.run(['openssl', 'rsa', '-in', slot + '.pem', '-noout', '-text'], capture_output=True, text=True).stdout
    text = re.sub(r'\s|:', '', text)
    ranges = ('modulus', 'publicExponent'), ('privateExponent', 'prime1')
    return [int(re.search(first + '(.*?)' + last, text)[1], 16) for first, last in ranges]


OK, NOT_FOUND, NOT_ALLOWED, UNKNOWN = b'\x90\0', b'\x6a\x82', b'\x69\x82', b'\x6d\0'
application = bytes.fromhex('a000000308000010000100')
keys = {0x9A: read_key('9A'), 0x9C: read_key('9C')}
files = {'5fc102': tlv('30', bytes(25)) + tlv('34', bytes(range(16))) + tlv('35', b'20301231') + tlv('3e', b'') + tlv('fe', b'')}
for name, slot in (('5fc105', '9A'), ('5fc10a', '9C')):
    with open(slot + '.cer', 'rb') as certificate:
        files[name] = tlv('70', certificate.read()) + tlv('71', b'\0') + tlv('fe', b'')


class Card:
    def __init__(self):
        self.rest = b''      # of an answer that is fetched in parts
        self.command = b''   # the parts of a command so far
        self.allowed = 0     # 1: the PIN was right, 2: just now

    def give(self, data):
        self.rest = data[256:]
        return data[:256] + (b'\x61' + bytes([min(len(self.rest), 256) & 255]) if self.rest else OK)

    def answer(self, apdu):
        instruction, target = apdu[1], apdu[3]
        data = apdu[5:5 + apdu[4]] if len(apdu) > 5 else b''
        if instruction == 0xC0:
            return self.give(self.rest)
        if apdu[0] & 0x10:
            self.command += data
            return OK
        data, self.command = self.command + data, b''
        if instruction == 0xA4:
            if len(data) <= 4 or not application.startswith(data[:9]):
                return NOT_FOUND
            return self.give(tlv('61', tlv('4f', application[5:]) + tlv('79', tlv('4f', application[:5]))))
        if instruction == 0xCB:
            file = files.get(data[2:].hex())
            return self.give(tlv('53', file)) if file else NOT_FOUND
        if instruction == 0x20 and target == 0x80:
            if data:
                self.allowed = 2 if data == b'123456\xff\xff' else 0
            return OK if self.allowed else b'\x63\xc3'
        if instruction == 0x87 and target in keys:
            if self.allowed < (2 if target == 0x9C else 1):
                return NOT_ALLOWED
            self.allowed = 1
            modulus, exponent = keys[target]
            start = data.index(b'\x81\x82\x01\x00') + 4
            signature = pow(int.from_bytes(data[start:start + 256], 'big'), exponent, modulus)
            return self.give(tlv('7c', tlv('82', signature.to_bytes(256, 'big'))))
        return UNKNOWN
