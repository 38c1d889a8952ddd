#include "crypto/hash/Bcrypt.h"

#include <algorithm>
#include <cstring>

#include "core/ByteStore.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/Memory.h"
#include "crypto/PiDigits.h"
#include "crypto/Secrets.h"
#include "crypto/hash/Sha2.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

constexpr char alphabet[] = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
constexpr size_t saltBytes = 16, saltCharacters = 22, shownHashBytes = 23;

// Reads bytes as big-endian words, over and over from the start.
class Cycle {
public:
    explicit Cycle(std::span<const uint8_t> bytes) : m_bytes(bytes) {}
    uint32_t next() {
        uint32_t word = 0;
        for (int i = 0; i < 4; ++i) {
            word = word << 8 | m_bytes[m_at];
            if (++m_at == m_bytes.size()) m_at = 0;
        }
        return word;
    }

private:
    std::span<const uint8_t> m_bytes;
    size_t m_at = 0;
};

void appendCost(int cost, StringBuffer& out) {
    if (cost < 10) out.appendChar('0');
    out.appendInt(cost);
}

int digitValue(char c) { return c >= '0' && c <= '9' ? c - '0' : 0; }

}  // namespace

_qvBcrypt::~_qvBcrypt() {
    wipeMemory(m_subkeys.data(), sizeof m_subkeys);
    wipeMemory(m_boxes.data(), sizeof m_boxes);
}

void _qvBcrypt::start() {
    std::copy_n(piDigits, 18, m_subkeys.begin());
    std::copy_n(piDigits + 18, 1024, m_boxes.begin());
}

inline void _qvBcrypt::encipher(uint32_t& left, uint32_t& right) const {
    const uint32_t* box = m_boxes.data();
    uint32_t a = left ^ m_subkeys[0], b = right;
    auto mixed = [box](uint32_t x) {
        return ((box[x >> 24] + box[256 + (x >> 16 & 255)]) ^ box[512 + (x >> 8 & 255)]) + box[768 + (x & 255)];
    };
#pragma GCC unroll 8
    for (int i = 1; i < 17; i += 2) {
        b ^= mixed(a) ^ m_subkeys[i];
        a ^= mixed(b) ^ m_subkeys[i + 1];
    }
    left = b ^ m_subkeys[17];
    right = a;
}

void _qvBcrypt::encryptBlocks(std::span<uint32_t> words) const {
    for (int round = 0; round < 64; ++round)
        for (size_t i = 0; i < words.size(); i += 2) encipher(words[i], words[i + 1]);
}

void _qvBcrypt::expandState(std::span<const uint8_t> salt, std::span<const uint8_t> key) {
    Cycle keyWords(key), saltWords(salt);
    for (uint32_t& subkey : m_subkeys) subkey ^= keyWords.next();
    uint32_t left = 0, right = 0;
    auto fill = [&](std::span<uint32_t> words) {
        for (size_t i = 0; i < words.size(); i += 2) {
            if (!salt.empty()) {
                left ^= saltWords.next();
                right ^= saltWords.next();
            }
            encipher(left, right);
            words[i] = left;
            words[i + 1] = right;
        }
    };
    fill(m_subkeys);
    fill(m_boxes);
}

bool _qvBcrypt::eksBlowfishHash(std::span<const uint8_t> salt, std::span<const uint8_t> key, int cost, DataBuffer& out,
                                LogBase& log) {
    out.clear();
    if (cost < 4 || cost > 31) return fail(log, "Number of rounds must be between 4 and 31 inclusive.");
    if (salt.size() != saltBytes) return fail(log, "Salt must be 16 bytes.");
    static constexpr uint8_t nothing[1] = {};
    if (key.empty()) key = nothing;
    start();
    expandState(salt, key);
    for (uint32_t round = 1U << cost; round; --round) {
        expand0State(key);
        expand0State(salt);
    }
    uint32_t words[6];
    for (int i = 0; i < 6; ++i) words[i] = readUInt32(false, &"OrpheanBeholderScryDoubt"[4 * i]);
    encryptBlocks(words);
    for (uint32_t word : words) out.appendUint32BE(word);
    return true;
}

bool _qvBcrypt::genSalt(int cost, StringBuffer& out, LogBase& log) {
    DataBuffer salt;
    out.weakClear();
    if (!genRandomBytes(saltBytes, salt, log)) return false;
    out.appendSb(prefix);
    appendCost(cost, out);
    out.appendChar('$');
    bcryptB64Encode(salt.bytes(), out);
    return true;
}

bool _qvBcrypt::hashWithCost(TextView password, int cost, StringBuffer& out, LogBase& log) {
    StringBuffer salt;
    out.weakClear();
    return genSalt(cost, salt, log) && hashWithSalt(password, salt, out, log);
}

bool _qvBcrypt::hashWithSalt(TextView password, TextView saltText, StringBuffer& out, LogBase& log) {
    // The salt may be in the output.
    const StringBuffer copy(saltText);
    const std::string_view text = copy.view();
    out.weakClear();
    if (text.size() < 8) return fail(log, "salt is too short.");
    if (!text.starts_with("$2")) return fail(log, "The salt version is invalid.  Must begin with $2");
    const char revision = text[2] == '$' ? 0 : text[2];
    if (revision && ((revision != 'a' && revision != 'b') || text[3] != '$'))
        return fail(log, "The salt revision version is invalid.  Must equal 'a' or 'b'");
    const size_t costAt = revision ? 4 : 3;
    if (uint8_t after = uint8_t(text[costAt + 2]); after > '$' && after < 128)
        return fail(log, "The number of rounds is missing.");
    const int cost = 10 * digitValue(text[costAt]) + digitValue(text[costAt + 1]);
    if (log.isVerbose()) log.LogDataLong("costFactor", cost);
    if (text.size() < costAt + 3 + saltCharacters) return fail(log, "salt is too short..");
    DataBuffer salt;
    bcryptB64Decode(text.substr(costAt + 3, saltCharacters), salt);
    if (log.isVerbose()) {
        log.LogData("sbSalt", text.substr(costAt + 3, saltCharacters));
        log.LogDataLong("dbSaltLen1", int(salt.getSize()));
        log.LogDataHexDb("dbSaltHex", salt);
    }

    // Only the first 72 bytes count. The closing zero is one of them, save in the oldest form.
    DataBuffer key, hash;
    key.setSecure(true);
    key.append(password.data(), std::min<size_t>(password.view().find('\0'), password.size()));
    key.shorten(key.getSize() > 72 ? key.getSize() - 72 : 0);
    if (revision) key.appendChar(0);
    if (!eksBlowfishHash(salt.bytes(), key.bytes(), cost, hash, log)) return false;

    out.append("$2");
    if (revision) out.appendChar(uint8_t(revision));
    out.appendChar('$');
    appendCost(cost, out);
    out.appendChar('$');
    bcryptB64Encode(salt.bytes(), out);
    bcryptB64Encode(hash.bytes().first(shownHashBytes), out);
    return true;
}

void _qvBcrypt::pbkdfBlockHash(const uint8_t* password, const uint8_t* salt, uint8_t* out) {
    const std::span key(password, 64), saltBytes(salt, 64);
    start();
    expandState(saltBytes, key);
    for (int round = 0; round < 64; ++round) {
        expand0State(saltBytes);
        expand0State(key);
    }
    uint32_t words[8];
    for (int i = 0; i < 8; ++i) words[i] = readUInt32(false, &"OxychromaticBlowfishSwatDynamite"[4 * i]);
    encryptBlocks(words);
    for (int i = 0; i < 8; ++i) writeUInt32(true, words[i], out + 4 * i);
}

bool _qvBcrypt::bcryptPbkdf(std::span<const uint8_t> password, std::span<const uint8_t> salt, uint32_t rounds,
                            size_t keyLength, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "bcryptPbkdf");
    out.clear();
    if (rounds == 0 || password.empty() || salt.empty() || salt.size() > 1 << 20 || keyLength == 0 || keyLength > 1024)
        return false;
    // The blocks are dealt out over the key like cards, so that each byte of it costs all of them.
    const size_t stride = (keyLength + 31) / 32, amount = (keyLength + stride - 1) / stride;
    uint8_t passwordDigest[64], saltDigest[64], value[32], sum[32];
    _qvSha2::sha512Bytes(password.data(), password.size(), passwordDigest);
    SecretBytes key;
    key.appendCharN(0, keyLength);
    for (size_t block = 0; block < stride; ++block) {
        uint8_t number[4];
        writeUInt32(false, uint32_t(block + 1), number);
        Sha512 digest;
        digest.update(salt);
        digest.update(number, sizeof number);
        digest.final(saltDigest);
        pbkdfBlockHash(passwordDigest, saltDigest, value);
        std::copy_n(value, 32, sum);
        for (uint32_t round = 1; round < rounds; ++round) {
            _qvSha2::sha512Bytes(value, 32, saltDigest);
            pbkdfBlockHash(passwordDigest, saltDigest, value);
            for (int i = 0; i < 32; ++i) sum[i] ^= value[i];
        }
        for (size_t i = 0, at = block; i < amount && at < keyLength; ++i, at += stride) key.getData()[at] = sum[i];
    }
    wipeMemory(passwordDigest, sizeof passwordDigest);
    wipeMemory(saltDigest, sizeof saltDigest);
    wipeMemory(value, sizeof value);
    wipeMemory(sum, sizeof sum);
    wipeStack();
    out.takeDb(key);
    return true;
}

void _qvBcrypt::bcryptB64Encode(std::span<const uint8_t> bytes, StringBuffer& out) {
    uint32_t bits = 0;
    int count = 0;
    for (uint8_t byte : bytes) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 6; count -= 6) out.appendChar(uint8_t(alphabet[bits >> (count - 6) & 63]));
    }
    if (count) out.appendChar(uint8_t(alphabet[bits << (6 - count) & 63]));
}

void _qvBcrypt::bcryptB64Decode(TextView text, DataBuffer& out) {
    uint32_t bits = 0;
    int count = 0;
    size_t decoded = 0;
    for (char c : text) {
        const char* found = c ? std::strchr(alphabet, c) : nullptr;
        if (!found || decoded == saltBytes) break;
        bits = bits << 6 | uint32_t(found - alphabet);
        if ((count += 6) < 8) continue;
        out.appendChar(uint8_t(bits >> (count -= 8)));
        ++decoded;
    }
}

}  // namespace quarvel
