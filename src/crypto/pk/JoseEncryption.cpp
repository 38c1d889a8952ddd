/*
 * Encrypts content into compact JWE tokens and opens them again. The header chooses a row in each
 * of two tables: how the content key is wrapped, and how the content is encrypted. To encrypt, a
 * fresh content key is wrapped first, which may add members to the header; only then is the header
 * written out, since its encoded text is authenticated along with the content. Decryption goes the
 * other way: split, read the header, unwrap the key, check and decrypt the content, and decompress
 * last. The output gets the payload only when all of that has succeeded.
 */
#include <array>

#include "compress/Deflate.h"
#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/cipher/CryptAes.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/PasswordKeys.h"
#include "crypto/pk/Jose.h"
#include "crypto/pk/KeyFileCipher.h"
#include "crypto/random/Random.h"
#include "json/api/JsonObject.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

// How the content's key is encrypted, and how the content.
struct KeyWrap {
    // With plain and gcm the caller's key wraps directly, by AES key wrap or by AES-GCM. With
    // password a key is derived first and then used for AES key wrap.
    enum Kind { plain, gcm, password } kind;
    const char* name;
    size_t keySize;
    const char* hash = nullptr;
};
// Sizes are in bytes and are those of the wrapping key, not of the content key. Only the password
// rows have a hash, the one for PBKDF2.
constexpr KeyWrap keyWraps[] = {
    {KeyWrap::plain, "A128KW", 16},
    {KeyWrap::plain, "A192KW", 24},
    {KeyWrap::plain, "A256KW", 32},
    {KeyWrap::gcm, "A128GCMKW", 16},
    {KeyWrap::gcm, "A192GCMKW", 24},
    {KeyWrap::gcm, "A256GCMKW", 32},
    {KeyWrap::password, "PBES2-HS256+A128KW", 16, "sha256"},
    {KeyWrap::password, "PBES2-HS384+A192KW", 24, "sha384"},
    {KeyWrap::password, "PBES2-HS512+A256KW", 32, "sha512"},
};
// keySize is the whole content key. A128CBC-HS256 has 32 bytes: 16 for the MAC and 16 for AES.
struct ContentCipher {
    const char* name;
    size_t keySize;
    int macHashId = HashId::none;  // none: GCM; else half of the key is for the MAC
};
constexpr ContentCipher contentCiphers[] = {
    {"A128GCM", 16},
    {"A192GCM", 24},
    {"A256GCM", 32},
    {"A128CBC-HS256", 32, HashId::sha256},
    {"A192CBC-HS384", 48, HashId::sha384},
    {"A256CBC-HS512", 64, HashId::sha512},
};

// In bytes. blockSize is also the length of the IV in CBC mode. saltSize holds for new tokens
// only; a token that is read may bring a salt of another length.
constexpr size_t gcmIvSize = 12, gcmTagSize = 16, blockSize = 16, saltSize = 16;
// What others accept at most unless told otherwise, and what a token may ask of us.
constexpr int usualRounds = 10'000, mostRounds = 1'000'000;
// Of compressed content: a few bytes could ask for any amount of memory.
constexpr size_t mostInflated = 100'000'000;

// The names must match exactly, in case too. An absent name arrives as empty text, matches no row
// and gives null, which Header::read() refuses.
template <class Algorithm, size_t count>
const Algorithm* findNamed(const Algorithm (&known)[count], TextView name) {
    for (const Algorithm& algorithm : known)
        if (name.view() == algorithm.name) return &algorithm;
    return nullptr;
}

// The pointers lead into the constant tables above. They may be followed only after read() has
// returned true, since either can be null otherwise.
struct Header {
    Ref<ClsJsonObject> json = makeRef<ClsJsonObject>();
    const KeyWrap* wrap = nullptr;
    const ContentCipher* cipher = nullptr;
    bool isZipped = false;

    bool read(TextView text, LogBase& log) {
        StringBuffer alg, enc, zip;
        LogNull quiet;  // most members may be absent
        if (!loadTokenJson(text, *json, log)) return fail(log, "The header of the token is no JSON.");
        // A critical member would have to be understood to be obeyed, so its mere presence ends
        // the reading.
        if (json->hasMember("crit", quiet))
            return fail(log, "The header of the token has critical members that are not supported.");
        json->getStringOf("alg", alg, quiet);
        json->getStringOf("enc", enc, quiet);
        log.LogDataSb("alg", alg);
        log.LogDataSb("enc", enc);
        wrap = findNamed(keyWraps, alg);
        cipher = findNamed(contentCiphers, enc);
        isZipped = json->hasMember("zip", quiet) && json->getStringOf("zip", zip, log);
        return (wrap && cipher && (!isZipped || zip.equals("DEF"))) ||
               fail(log, "The encryption of the token is not supported.");
    }
    // Appends to what is in the output already; getWrappingKey() relies on this for its salt.
    bool getBytes(TextView member, DataBuffer& out, LogBase& log) const {
        StringBuffer text;
        return json->getStringOf(member, text, log) && decodeTokenPart(text, out);
    }
    // Changes the header, so it has to be called before encryptJwe() writes the JSON out.
    bool setBytes(TextView member, const DataBuffer& bytes, LogBase& log) {
        StringBuffer text;
        appendTokenPart(bytes.bytes(), text);
        return json->updateString(member, text, log);
    }
};

// The key that wraps the content's: the caller's own, or one made from the caller's password.
bool getWrappingKey(const Header& header, Bytes key, DataBuffer& out, LogBase& log) {
    const KeyWrap& wrap = *header.wrap;
    if (wrap.kind != KeyWrap::password) {
        // No key is cut or filled up to fit: A128KW takes exactly 16 bytes.
        if (key.size() == wrap.keySize) return out.append(key);
        log.LogDataLong("keySize", int64_t(key.size()));
        return fail(log, "The key has another length than the algorithm needs.");
    }
    if (key.empty()) return fail(log, "An empty password protects nothing.");
    DataBuffer salt;
    // The salt for PBKDF2 is the algorithm's name, a zero byte and then the bytes of "p2s". For
    // PBES2-HS256+A128KW with a salt of 16 bytes that makes 18 + 1 + 16 = 35.
    salt.append(wrap.name, std::strlen(wrap.name));
    salt.appendChar(0);
    const int rounds = header.json->intOf("p2c", log);
    if (!header.getBytes("p2s", salt, log) || rounds < 1) return fail(log, "The token lacks its salt or rounds.");
    // Must come before the derivation, as the number is the token's own and sets how long the work
    // takes. It binds encryption too, where the caller's header may bring "p2c".
    if (rounds > mostRounds) {
        log.LogDataLong("p2c", rounds);
        return fail(log, "The token asks for too many rounds.");
    }
    SecretBytes password;
    password.append(key);
    return Pbkdf2(password, salt, out, wrap.hash, rounds, wrap.keySize, log);
}

bool wrapKey(Header& header, Bytes key, const DataBuffer& contentKey, DataBuffer& out, LogBase& log) {
    SecretBytes wrapping;
    DataBuffer random, tag;
    // The salt is new for each token and replaces one in the caller's header, while a "p2c" that
    // is there stays. Both must be set before getWrappingKey(), which reads them from the header.
    if (header.wrap->kind == KeyWrap::password) {
        if (!genRandomBytes(saltSize, random, log) || !header.setBytes("p2s", random, log)) return false;
        if (!header.json->hasMember("p2c", log)) header.json->updateInt("p2c", usualRounds, log);
    }
    if (!getWrappingKey(header, key, wrapping, log)) return false;
    // Keys derived from a password take this way too, so what follows is for GCM alone.
    if (header.wrap->kind != KeyWrap::gcm) return aesKeyWrap(wrapping, contentKey, out, log);
    // IV and tag of the wrapped key travel in the header, apart from those of the content, which
    // are parts of the token.
    return genRandomBytes(gcmIvSize, random, log) && aesGcmEncrypt(wrapping, random, {}, contentKey, out, tag, log) &&
           header.setBytes("iv", random, log) && header.setBytes("tag", tag, log);
}

bool unwrapKey(const Header& header, Bytes key, const DataBuffer& wrapped, DataBuffer& out, LogBase& log) {
    SecretBytes wrapping;
    DataBuffer iv, tag;
    if (!getWrappingKey(header, key, wrapping, log)) return false;
    if (header.wrap->kind != KeyWrap::gcm) return aesKeyUnwrap(wrapping, wrapped, out, log);
    // The lengths come from the token and are checked before decryption. A shorter tag would be
    // easier to hit by chance.
    return header.getBytes("iv", iv, log) && header.getBytes("tag", tag, log) && iv.getSize() == gcmIvSize &&
           tag.getSize() == gcmTagSize && aesGcmDecrypt(wrapping, iv, {}, wrapped, tag, out, log);
}

// AES in CBC mode and HMAC (RFC 7518, section 5.2): half of the key is for each.
struct CbcHmac {
    // Both members only refer to what the caller owns, so cipher and key have to outlive this
    // object.
    const ContentCipher& cipher;
    Bytes key;

    size_t half() const { return cipher.keySize / 2; }
    // AES has the last half of the key, the MAC in getTag() the first. Swapped halves would give
    // tokens that nobody else can open.
    KeyFileCipher cbc(const DataBuffer& iv) const {
        return {CipherId::aes, CipherMode::cbc, key.last(half()), iv.bytes()};
    }
    void getTag(const DataBuffer& aad, const DataBuffer& iv, const DataBuffer& encrypted, DataBuffer& out) const {
        DataBuffer message;
        message.appendDb(aad);
        message.appendDb(iv);
        message.appendDb(encrypted);
        // The length of the header text closes the message, in bits and as 8 bytes: 100 bytes are
        // written as 800. It fixes where the header text ends and the IV begins.
        message.appendUint64BE(uint64_t(aad.getSize()) * 8);
        Hmac::doHmacToDb(message.getData(), message.getSize(), key.data(), half(), cipher.macHashId, out);
        // Only the first half of the MAC is the tag: 16 of 32 bytes with SHA-256, 32 of 64 with
        // SHA-512.
        out.setDataSize(half());
    }
};

bool encryptContent(const ContentCipher& cipher, const DataBuffer& key, const DataBuffer& aad, const DataBuffer& plain,
                    DataBuffer& iv, DataBuffer& out, DataBuffer& tag, LogBase& log) {
    if (cipher.macHashId == HashId::none)
        return genRandomBytes(gcmIvSize, iv, log) && aesGcmEncrypt(key, iv, aad, plain, out, tag, log);
    const CbcHmac both{cipher, key.bytes()};
    SecretBytes padded;
    padded.appendDb(plain);
    // Adds 1 to 16 bytes; content of 16 bytes becomes 32, so there is always padding to take off.
    padded.appendPadding(CipherPadding::pkcs7, blockSize);
    if (!genRandomBytes(blockSize, iv, log) || !both.cbc(iv).encrypt(padded, out, log)) return false;
    // Covers the IV and the encrypted bytes, so both have to be there first.
    both.getTag(aad, iv, out, tag);
    return true;
}

bool decryptContent(const ContentCipher& cipher, const DataBuffer& key, const DataBuffer& aad,
                    const DataBuffer& encrypted, const DataBuffer& iv, const DataBuffer& tag, DataBuffer& out,
                    LogBase& log) {
    // The token decides how long the unwrapped key is. A key of 16 bytes for A256CBC-HS512 would
    // be too short for CbcHmac, which takes halves of 32.
    if (key.getSize() != cipher.keySize) return false;
    if (cipher.macHashId == HashId::none)
        return iv.getSize() == gcmIvSize && tag.getSize() == gcmTagSize &&
               aesGcmDecrypt(key, iv, aad, encrypted, tag, out, log);
    const CbcHmac both{cipher, key.bytes()};
    DataBuffer expected;
    both.getTag(aad, iv, encrypted, expected);
    // The order matters: sizes first, as the comparison reads as many bytes as expected from both,
    // then the tag, and decryption only if it holds. Changed content is thus turned away before
    // its padding is looked at.
    if (iv.getSize() != blockSize || tag.getSize() != expected.getSize() ||
        !equalInConstantTime(tag.getData(), expected.getData(), expected.getSize()) ||
        !both.cbc(iv).decrypt(encrypted, out, log))
        return false;
    out.unpad(CipherPadding::pkcs7, blockSize);
    return true;
}

// In small pieces, so that the limit holds before much has been made.
bool inflate(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    // The limit is tested after each piece. Deflate makes at most about 1032 bytes of one, so a
    // piece of 4096 can overshoot by some 4 MB. An input of 10000 bytes goes in as 4096, 4096 and
    // 1808.
    constexpr size_t pieceSize = 4096;
    QuarvelDeflate inflater;
    bool going = inflater.beginDecompress({}, out, DeflateForm::bare, nullptr, log);
    for (size_t at = 0; going && at < in.getSize(); at += pieceSize) {
        going =
            inflater.moreDecompress(in.bytes().subspan(at, std::min(pieceSize, in.getSize() - at)), out, nullptr, log);
        if (out.getSize() > mostInflated) return fail(log, "The content of the token is too large when decompressed.");
    }
    return going && inflater.endDecompress(out, nullptr, log);
}

}  // namespace

bool encryptJwe(TextView headerText, Bytes payload, Bytes key, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "encryptJwe");
    out.clear();
    Header header;
    if (!header.read(headerText, log)) return false;
    SecretBytes plain, contentKey;
    plain.append(payload);
    if (header.isZipped) {
        SecretBytes zipped;
        // The same limit as in inflate(); a larger payload would give a token that decryptJwe()
        // refuses.
        if (payload.size() > mostInflated) return fail(log, "The content is too large to be compressed in a token.");
        if (!deflateDbToDb(plain, zipped, DeflateForm::bare, 6, nullptr, log)) return false;
        plain.takeDb(zipped);
    }
    DataBuffer encryptedKey, aad, iv, encrypted, tag;
    // The content key is made for this one token. wrapKey() may add "p2s", "p2c", "iv" or "tag" to
    // the header, so it comes before the JSON is written.
    if (!genRandomBytes(header.cipher->keySize, contentKey, log) ||
        !wrapKey(header, key, contentKey, encryptedKey, log))
        return false;
    StringBuffer json, token;
    header.json->put_EmitCompact(true);
    if (!header.json->emitToSb(json, log)) return false;
    appendTokenPart({reinterpret_cast<const uint8_t*>(json.getString()), json.getSize()}, token);
    // What is authenticated is the encoded header, the very characters that start the token, and
    // not the JSON.
    aad.appendSb(token);
    if (!encryptContent(*header.cipher, contentKey, aad, plain, iv, encrypted, tag, log)) return false;
    // The order is fixed by the format, and decryptJwe() takes the parts apart in the same one.
    for (const DataBuffer* part : {&encryptedKey, &iv, &encrypted, &tag}) appendTokenPart(part->bytes(), token);
    out.takeSb(token);
    return true;
}

bool decryptJwe(TextView token, Bytes key, DataBuffer& payload, LogBase& log) {
    LogContextExitor context(log, "decryptJwe");
    // Cleared at the start, so that each failure below leaves the payload empty.
    payload.secureClear();
    payload.setSecure(true);
    std::array<DataBuffer, 5> parts;
    std::string_view rest = token;
    // Kept as it was received, because the tag was made over these characters. Writing the parsed
    // header out again could give others.
    const std::string_view headerPart = rest.substr(0, rest.find('.'));
    for (size_t i = 0; i < parts.size(); ++i) {
        // The first four parts must end at a dot, and the fifth takes all the rest. With a dot too
        // few find() gives npos; one too many lands in the last part, which decodeTokenPart() does
        // not take.
        const size_t end = i + 1 < parts.size() ? rest.find('.') : rest.size();
        if (end == rest.npos || !decodeTokenPart(rest.substr(0, end), parts[i]))
            return fail(log, "This is no encrypted token in compact form.");
        // The last part has no dot behind it, so end + 1 would pass the end of the text.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    const auto& [headerText, encryptedKey, iv, encrypted, tag] = parts;
    Header header;
    SecretBytes contentKey, plain;
    DataBuffer aad;
    aad.appendStr(headerPart);
    if (!header.read(headerText.text(), log)) return false;
    if (!unwrapKey(header, key, encryptedKey, contentKey, log) ||
        !decryptContent(*header.cipher, contentKey, aad, encrypted, iv, tag, plain, log))
        return fail(log, "The key is wrong, or the token was changed.");
    // Reached only when the tag was right, so content changed on the way never gets to the
    // decompression.
    if (header.isZipped) {
        SecretBytes inflated;
        if (!inflate(plain, inflated, log)) return false;
        plain.takeDb(inflated);
    }
    payload.takeDb(plain);
    return true;
}

}  // namespace quarvel
