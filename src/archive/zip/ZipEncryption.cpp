/*
 * Encrypts entry data on its way into an archive, with WinZip AES or the traditional ZIP cipher.
 * The three methods have to agree: the header says how to decrypt, the overhead is what gets added
 * to the data's size, and write() puts out just those extra bytes around the content.
 */
#include "archive/zip/ZipEncryption.h"

#include "archive/zip/PwdProtect.h"
#include "archive/zip/WinZipAes.h"
#include "archive/zip/ZipStreams.h"
#include "crypto/random/Random.h"

namespace quarvel {

using namespace zip;

size_t ZipEncryption::overhead() const {
    if (!isAes()) return PwdProtect::headerSize;
    // Salt and verifier stand before the data and the MAC behind it. For a 256-bit key that is 16
    // + 2 + 10 = 28 bytes.
    return WinZipAes::saltSize(m_writing.settings.encryptKeyLength) + WinZipAes::verifierSize + WinZipAes::macSize;
}

void ZipEncryption::applyTo(ZipHeader& header, DataBuffer& extra) const {
    header.flags |= encrypted;
    if (!isAes()) return;
    extra.appendUint16LE(aesField);
    // The bytes that follow in this field: version 2, "AE" 2, strength 1, method 2.
    extra.appendUint16LE(7);
    extra.appendUint16LE(2);  // of which readers expect no CRC-32
    extra.appendStr("AE");
    extra.appendChar(uint8_t(WinZipAes::strengthOfBits(m_writing.settings.encryptKeyLength)));
    // The real compression method has to be saved here before the next line replaces it in the
    // header.
    extra.appendUint16LE(header.method);
    header.method = aesEncrypted;
    header.crc = 0;
}

bool ZipEncryption::write(_qvOutput& out, uint32_t crc, const Give& give, const _qvIoParams& io, LogBase& log) const {
    if (isAes()) {
        uint8_t salt[WinZipAes::largestSalt], verifier[WinZipAes::verifierSize], mac[WinZipAes::macSize];
        const int keyBits = m_writing.settings.encryptKeyLength;
        const size_t saltSize = WinZipAes::saltSize(keyBits);
        WinZipAes cipher;
        // A fresh salt gives each entry its own keys, even under the same password.
        if (!fillRandomBytes(saltSize, salt) ||
            !cipher.fcrypt_init(keyBits, m_writing.password, std::span(salt, saltSize), verifier, log) ||
            !out.writeBytes(salt, saltSize, io, log) || !out.writeBytes(verifier, sizeof verifier, io, log))
            return fail(log, "Failed to write WZ AES salt and pwd verification value.");
        ZipCipherOutput enciphered(out, cipher);
        if (!give(enciphered)) return false;
        // The MAC covers all enciphered bytes, so it is finished after the content has gone
        // through.
        cipher.finishMac(mac);
        return out.writeBytes(mac, sizeof mac, io, log) || fail(log, "Failed to write WZ AES MAC.");
    }
    PwdProtect cipher;
    uint8_t header[PwdProtect::headerSize];
    cipher.initKeys(m_writing.password, m_writing.settings.passwordCodePage());
    // The header is built from the CRC-32, which must therefore be known before any content is
    // written.
    if (!cipher.buildHeader(crc, header, log) || !out.writeBytes(header, sizeof header, io, log))
        return fail(log, "Failed to write password protection 12-byte header.");
    ZipCipherOutput enciphered(out, cipher);
    return give(enciphered);
}

}  // namespace quarvel
