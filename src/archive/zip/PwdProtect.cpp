#include "archive/zip/PwdProtect.h"

#include <algorithm>
#include <array>

#include "crypto/Secrets.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

// The CRC-32 of single bytes, without the inversions around a whole text.
constexpr std::array<uint32_t, 256> crcTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        table[i] = i;
        for (int bit = 0; bit < 8; ++bit) table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xEDB88320 : 0);
    }
    return table;
}();

uint32_t addToCrc(uint32_t crc, uint8_t byte) { return crc >> 8 ^ crcTable[uint8_t(crc) ^ byte]; }

}  // namespace

PwdProtect::~PwdProtect() { wipeMemory(m_keys, sizeof m_keys); }

void PwdProtect::initKeys(const XString& password, int codePage) {
    m_keys[0] = 0x12345678;
    m_keys[1] = 0x23456789;
    m_keys[2] = 0x34567890;
    SecretBytes bytes;
    password.getConverted(codePage, bytes);
    for (uint8_t byte : bytes.bytes()) update(byte);
}

void PwdProtect::update(uint8_t plain) {
    m_keys[0] = addToCrc(m_keys[0], plain);
    m_keys[1] = (m_keys[1] + (m_keys[0] & 0xFF)) * 134775813 + 1;
    m_keys[2] = addToCrc(m_keys[2], uint8_t(m_keys[1] >> 24));
}

uint8_t PwdProtect::keyByte() const {
    const uint32_t t = (m_keys[2] & 0xFFFD) | 2;
    return uint8_t(t * (t ^ 1) >> 8);
}

bool PwdProtect::decryptInPlace(uint8_t* bytes, size_t count, LogBase&) {
    for (uint8_t& byte : std::span(bytes, count)) update(byte ^= keyByte());
    return true;
}

bool PwdProtect::encryptInPlace(uint8_t* bytes, size_t count, LogBase&) {
    for (uint8_t& byte : std::span(bytes, count)) {
        const uint8_t plain = byte;
        byte ^= keyByte();
        update(plain);
    }
    return true;
}

bool PwdProtect::buildHeader(uint32_t crc, uint8_t (&header)[headerSize], LogBase& log) {
    if (!fillRandomBytes(headerSize - 2, header)) return fail(log, "Failed to get random bytes.");
    header[headerSize - 2] = uint8_t(crc >> 16);
    header[headerSize - 1] = uint8_t(crc >> 24);
    return encryptInPlace(header, headerSize, log);
}

bool PwdProtect::checkHeader(std::span<const uint8_t, headerSize> header, uint8_t checkByte) {
    uint8_t plain[headerSize];
    std::ranges::copy(header, plain);
    LogNull quiet;
    decryptInPlace(plain, headerSize, quiet);
    return plain[headerSize - 1] == checkByte;
}

}  // namespace quarvel
