/*
 * Mixes a key into the Blowfish tables and runs blocks of 8 bytes through them in 16 rounds. Both
 * directions read the same tables, which initCrypt must fill first, and decryption differs only in
 * taking P backwards. The key setup itself encrypts with the tables while it is still replacing
 * them.
 */
#include "crypto/cipher/CryptBlowfish.h"

#include <algorithm>
#include <cstring>

#include "core/Memory.h"
#include "crypto/PiDigits.h"

namespace quarvel {

const uint32_t* blowfishInitialP() { return piDigits; }
const uint32_t* blowfishInitialS() { return piDigits + 18; }

namespace {

// Each byte of x picks a word from its own box, the highest byte from box 0: 0x01020304 reads
// s[0][1], s[1][2], s[2][3] and s[3][4]. The sums wrap at 32 bits.
uint32_t f(const BlowfishTables& t, uint32_t x) {
    return ((t.s[0][x >> 24] + t.s[1][x >> 16 & 255]) ^ t.s[2][x >> 8 & 255]) + t.s[3][x & 255];
}

// Takes the words of P from the first to the last, or back.
template <bool encrypting>
void crypt(const BlowfishTables& t, uint32_t& left, uint32_t& right) {
    // When decrypting, step 0 takes p[17] and step 17 takes p[0].
    auto p = [&](int i) { return t.p[encrypting ? i : 17 - i]; };
    for (int i = 0; i < 16; i += 2) {
        left ^= p(i);
        right ^= f(t, left);
        right ^= p(i + 1);
        left ^= f(t, right);
    }
    // Two rounds per turn spare the loop from swapping the halves, so they change places once,
    // here.
    const uint32_t last = left ^ p(16);
    left = right ^ p(17);
    right = last;
}

template <bool encrypting>
void cryptBlocks(const BlowfishTables& t, bool littleEndian, const uint8_t* in, uint8_t* out, size_t count) {
    for (; count; --count, in += 8, out += 8) {
        uint32_t left = readUInt32(littleEndian, in), right = readUInt32(littleEndian, in + 4);
        crypt<encrypting>(t, left, right);
        writeUInt32(littleEndian, left, out);
        writeUInt32(littleEndian, right, out + 4);
    }
}

}  // namespace

_qvCryptBlowfish::~_qvCryptBlowfish() { wipeMemory(&m_tables, sizeof m_tables); }

bool _qvCryptBlowfish::initCrypt(bool, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) {
    LogContextExitor scope(log, "initCrypt_blowfish");
    uint8_t key[56];
    const size_t size = size_t(_qvSymSettings::usedKeyLength(settings.keyLength, algorithmId)) / 8;
    settings.copyKey(key, size);

    std::copy_n(blowfishInitialP(), 18, m_tables.p);
    std::copy_n(blowfishInitialS(), 1024, m_tables.s[0]);
    size_t at = 0;
    // The 18 words take 72 key bytes, highest byte first, and start over at the key's end: with 16
    // bytes, word 4 takes bytes 0 to 3 again.
    for (uint32_t& word : m_tables.p)
        for (int shift = 24; shift >= 0; shift -= 8, at = (at + 1) % size) word ^= uint32_t(key[at]) << shift;
    uint32_t left = 0, right = 0;
    auto fill = [&](uint32_t* words, size_t count) {
        for (size_t i = 0; i < count; i += 2) {
            // Each result is the input of the next call and changes the tables that it uses, so P
            // must be filled before the boxes, and all of them in order.
            crypt<true>(m_tables, left, right);
            words[i] = left;
            words[i + 1] = right;
        }
    };
    fill(m_tables.p, 18);
    for (auto& box : m_tables.s) fill(box, 256);
    wipeMemory(key, sizeof key);
    initCounter(settings, context);
    return true;
}

void _qvCryptBlowfish::encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) {
    cryptBlocks<true>(m_tables, algorithmId == CipherId::oldBlowfish, in, out, count);
}

void _qvCryptBlowfish::decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) {
    cryptBlocks<false>(m_tables, algorithmId == CipherId::oldBlowfish, in, out, count);
}

}  // namespace quarvel
