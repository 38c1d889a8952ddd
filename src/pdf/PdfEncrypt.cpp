/*
 * Reads a PDF's /Encrypt dictionary, derives the file key from a password, and encrypts or
 * decrypts strings and streams with it. The passwords must be set before initEncrypt(), which
 * fills the fields, picks a method for strings and one for streams, and sets m_authenticated when
 * a password fits. Revisions below 5 build the key from the password with MD5 and test it against
 * /U; those above 5 unwrap a stored key and test it against /Perms. pdfDecrypt() and pdfEncrypt()
 * then derive a key per object from m_key, and pass data through unchanged while m_authenticated
 * is false.
 */
#include "pdf/PdfEncrypt.h"

#include <algorithm>

#include "core/LogBase.h"
#include "core/Memory.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/cipher/CryptContext.h"
#include "crypto/cipher/SymSettings.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/random/Random.h"
#include "pdf/PdfDocument.h"
#include "pdf/PdfScan.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

// Fills up passwords; the standard gives it.
constexpr uint8_t passwordPadding[32] = {0x28, 0xBF, 0x4E, 0x5E, 0x4E, 0x75, 0x8A, 0x41, 0x64, 0x00, 0x4E,
                                         0x56, 0xFF, 0xFA, 0x01, 0x08, 0x2E, 0x2E, 0x00, 0xB6, 0xD0, 0x68,
                                         0x3E, 0x80, 0x2F, 0x0C, 0xA9, 0xFE, 0x64, 0x53, 0x69, 0x7A};

// Appends exactly 32 bytes: the password cut to that length, then as much of the start of the
// padding as is needed. A password of 5 bytes gets 27 of padding, an empty one gets all 32, and
// one of 40 bytes loses its last 8.
void appendPadded(const DataBuffer& password, DataBuffer& out) {
    const size_t taken = std::min<size_t>(password.getSize(), sizeof passwordPadding);
    out.append(password.bytes().first(taken));
    out.append(passwordPadding, sizeof passwordPadding - taken);
}

// Replaces the data by the MD5 of its first count bytes, so 16 bytes remain whatever went in.
// SIZE_MAX stands for the whole data. The digest on the stack is wiped because it may be key
// material.
void md5InPlace(DataBuffer& data, size_t count) {
    uint8_t digest[16];
    doHash(data.getData(), std::min(count, data.getSize()), digest, HashId::md5);
    data.clear();
    data.append(digest, sizeof digest);
    wipeMemory(digest, sizeof digest);
}

// RC4 xors with a key stream, so the same call encrypts and decrypts. The settings want the key
// length in bits: 5 bytes give 40.
bool rc4(Bytes key, Bytes in, DataBuffer& out, LogBase& log) {
    _qvSymSettings settings;
    settings.keyLength = int(key.size() * 8);
    settings.key.append(key);
    return createNewCrypt(CipherId::arc4)->encryptAll(settings, in, out, log);
}

// Twenty passes, each with the key xor its number.
bool rc4Passes(Bytes key, DataBuffer& data, LogBase& log) {
    // Pass 0 uses the key as it is, since xor with 0 changes nothing; the last one uses it xor 19.
    // The output of one pass is the input of the next.
    for (uint8_t pass = 0; pass < 20; ++pass) {
        SecretBytes passKey;
        for (const uint8_t byte : key) passKey.appendChar(byte ^ pass);
        DataBuffer out;
        if (!rc4(passKey.bytes(), data.bytes(), out, log)) return false;
        data = std::move(out);
    }
    return true;
}

_qvSymSettings aesSettings(Bytes key, Bytes iv) {
    _qvSymSettings settings;
    settings.setKeyLength(int(key.size() * 8), CipherId::aes);
    settings.key.append(key);
    // An empty IV is the sign for ECB, so a caller who wants chaining must hand over 16 bytes,
    // even if they are zeros.
    if (iv.empty()) settings.cipherMode = CipherMode::ecb;
    settings.setIvBytes(iv.data(), iv.size());
    return settings;
}

// Whole blocks without padding; ECB without an IV.
bool aesBlocks(bool encrypting, Bytes key, Bytes iv, Bytes in, DataBuffer& out, LogBase& log) {
    _qvSymSettings settings = aesSettings(key, iv);
    _qvCryptContext context;
    const auto cipher = createNewCrypt(CipherId::aes);
    // The segment calls add and remove no padding, so the input has to be a multiple of 16 bytes
    // and the output has the same size.
    return cipher->beginMessage(encrypting, settings, context, log) &&
           (encrypting ? cipher->encryptSegment(context, settings, in, out, log)
                       : cipher->decryptSegment(context, settings, in, out, log));
}

// The hash of revision 6, of which each round chooses the next one's kind.
bool computeHash_Alg2B(const DataBuffer& password, Bytes salt, Bytes user, SecretBytes& hash, LogBase& log) {
    // The user argument is the 48 bytes of /U when an owner password is tested, and empty for a
    // user password. It goes into the first hash and into each round.
    SecretBytes text, k;
    text.appendDb(password);
    text.append(salt);
    text.append(user);
    doHashToDb(text.getData(), text.getSize(), k, HashId::sha256);
    for (int round = 1;; ++round) {
        SecretBytes repeated, e;
        text.clear();
        text.appendDb(password);
        text.appendDb(k);
        text.append(user);
        // 64 copies make the size a multiple of 16 whatever the password's length, which
        // aesBlocks() needs.
        for (int i = 0; i < 64; ++i) repeated.appendDb(text);
        // The first 16 bytes of k are the AES-128 key and the next 16 the IV. k has at least 32
        // bytes, as SHA-256 is the shortest hash used here.
        if (!aesBlocks(true, k.bytes().first(16), k.bytes().subspan(16, 16), repeated.bytes(), e, log)) return false;
        // 256 leaves 1 when it is divided by 3, so the number leaves what the sum of its bytes leaves.
        unsigned sum = 0;
        for (const uint8_t byte : e.bytes().first(16)) sum += byte;
        constexpr int hashes[] = {HashId::sha256, HashId::sha384, HashId::sha512};
        k.clear();
        // A sum of 500 leaves 2 when divided by 3 and so chooses SHA-512, which makes k 64 bytes
        // long for the next round.
        doHashToDb(e.getData(), e.getSize(), k, hashes[sum % 3]);
        // At least 64 rounds are run. Round 64 ends the loop if the last byte is at most 32; a
        // last byte of 40 needs round 72 or later. As a byte is at most 255, round 287 is the
        // latest possible end.
        if (round >= 64 && int(e.lastByte()) <= round - 32) break;
    }
    hash.append(k.bytes().first(32));
    return true;
}

// Appends the text and has each string in it written anew, but for those that are never encrypted.
template <class Change>
bool changeStrings(std::string_view text, StringBuffer& out, LogBase& log, Change change) {
    // In a signature dictionary the values of /Contents and /ByteRange have to stay as they are in
    // the file. In other objects /Contents is treated like the rest.
    const bool isSignature = text.find("/ByteRange") != std::string_view::npos;
    std::string_view name;  // that stands right before
    size_t copied = 0;
    // Everything before copied has been written to out or replaced. Text between strings is thus
    // copied in one piece, with its spaces and comments.
    for (size_t at = 0; (at = skipWsAndComments(text, at)) < text.size();) {
        const size_t start = at;
        const bool isDictionary = startsWithAt(text, at, "<<"), isName = text[at] == '/';
        if (isName || text[at] == '(' || (text[at] == '<' && !isDictionary)) {
            // Moves at behind the whole token, so that brackets or slashes within a string are not
            // taken for syntax.
            if (!scanDirectObject(text, at, log)) return false;
            const std::string_view token = text.substr(start, at - start);
            const bool isPlain = isSignature && (name == "/Contents" || name == "/ByteRange");
            if (!isName && !isPlain) {
                out.append(text.substr(copied, start - copied));
                if (!change(token)) return false;
                copied = at;
            }
            // Kept for the very next token alone: in "/Contents <AB>" the string sees the name,
            // while after "/Contents [" it has been cleared.
            name = isName ? token : std::string_view();
        } else {
            name = {};
            // Both characters of "<<" must be skipped together, or the second would look like the
            // start of a hexadecimal string. Numbers, keywords and other brackets pass by one
            // character at a time.
            at += isDictionary ? 2 : 1;
        }
    }
    return out.append(text.substr(copied));
}

// A string keeps its notation, by which some callers tell texts from bytes.
bool appendString(const DataBuffer& bytes, char mark, StringBuffer& out) {
    out.appendChar(uint8_t(mark));
    if (mark == '<')
        bytes.toHexSb(out);
    else
        escapeLiteralString(bytes.text(), PdfEscapes::needed, out);
    return out.appendChar(mark == '<' ? '>' : ')');
}

// A string of a fixed size, which may be longer in the file. Documents without the right one stay locked.
void readString(const _qvPdfDict& encrypt, std::string_view key, size_t size, TextView tag, DataBuffer& out,
                LogBase& log) {
    const std::string name(key);
    if (!encrypt.getDictString(key, out, log)) return log.LogError(name + " is missing.");
    // Surplus bytes at the end are cut off, so a /U of 127 bytes becomes 48 in revision 6. A
    // string that is too short is logged and kept; the checks that use it later refuse it.
    if (out.getSize() > size) out.setDataSize(size);
    log.LogDataHexDb(tag, out);
    if (out.getSize() != size) log.LogError(name + " is not the expected size.");
}

}  // namespace

// Brings back the state of a document without encryption, so that one object can serve for
// several. The passwords are not touched, as initEncrypt() calls this before it uses them.
void _qvPdfEncrypt::reset() {
    m_version = m_revision = m_keyBits = 0;
    m_permissions = 0;
    for (DataBuffer* data : {&m_o, &m_u, &m_oe, &m_ue, &m_perms}) data->clear();
    m_strings = m_streams = Method::none;
    m_encryptMetadata = true;
    m_encrypted = m_authenticated = false;
    m_key.secureClear();
}

// A result of true does not mean that the document is open: it also comes with a wrong password or
// with no encryption. m_encrypted and m_authenticated tell these cases apart. False means that
// /Encrypt or its /Filter could not be read.
bool _qvPdfEncrypt::initEncrypt(_qvPdf& pdf, LogBase& log) {
    LogContextExitor context(log, "initEncrypt");
    reset();
    DataBuffer value;
    if (!pdf.getTrailerEntryRawData("/Encrypt", value, log)) {
        log.LogInfo("No /Encrypt dictionary.  This PDF is not encrypted.");
        return true;
    }
    // Set before the dictionary is parsed, so a document whose /Encrypt cannot be read still
    // counts as encrypted.
    m_encrypted = true;
    _qvPdfDict encrypt;
    if (!pdf.getTrailerDictionary("/Encrypt", encrypt, log)) return logPdfParseError(log, 25190);
    encrypt.logDictEntries("/Encrypt", log);
    StringBuffer filter;
    if (!encrypt.getDictName(pdf, "/Filter", filter, log)) return fail(log, "No /Encrypt/Filter found.");
    log.LogDataSb("encryptFilter", filter);

    const auto read = [&](TextView key, TextView tag, uint32_t& out, TextView missing) {
        if (encrypt.getDictUInt(pdf, key, out, log))
            log.LogDataUint32(tag, out);
        else
            log.LogInfo(missing);
    };
    read("/V", "V", m_version, "No explicit /V");
    read("/R", "R", m_revision, "No explicit /R");
    // The default when /Length is missing, in bits. It depends on m_version and so has to follow
    // the reading of /V.
    m_keyBits = m_version >= 4 ? 128 : 40;
    if (encrypt.hasKey("/Length"))
        read("/Length", "encryptKeyLength", m_keyBits, "");
    else
        log.LogInfo("No /Encrypt/Length");
    if (encrypt.getDictInt(pdf, "/P", m_permissions, log))
        log.LogDataLong("P", m_permissions);
    else
        log.LogInfo("No explicit /P");
    // The sizes of the strings depend on the revision, which must have been read by now. The same
    // holds for findMethod() below.
    readStrings(encrypt, log);

    if (m_version >= 4) encrypt.getDictBool(pdf, "/EncryptMetadata", m_encryptMetadata, log);
    m_strings = findMethod(pdf, encrypt, "/StrF", log);
    m_streams = findMethod(pdf, encrypt, "/StmF", log);

    // Revision 5 takes neither branch, so m_authenticated stays false for it.
    if (m_revision > 5) {
        genFileEncryptionKey_Alg2A(log);
    } else if (m_revision < 5 && genFileEncryptionKey_Alg2(pdf.fileId1, log)) {
        DataBuffer u;
        // Compares 16 bytes, because the value computed for revisions 3 and 4 is no longer than an
        // MD5 digest while /U has 32 bytes.
        m_authenticated = computeEncryptionDictU(pdf.fileId1, u, log) && m_u.getSize() >= 16 &&
                          equalInConstantTime(u.getData(), m_u.getData(), 16);
        log.LogInfo(m_authenticated ? "User password is correct." : "User password is not correct.");
        // The outcome for the owner password goes to the log; in these revisions the user password
        // alone decides m_authenticated.
        if (!ownerPassword.isEmpty())
            log.LogInfo(checkOwnerPassword_r4(log) ? "Owner password is correct." : "Owner password is not correct.");
    }
    return true;
}

void _qvPdfEncrypt::readStrings(const _qvPdfDict& encrypt, LogBase& log) {
    // From revision 5 on, /O and /U are 48 bytes: a hash of 32 and two salts of 8 each. Before
    // that they are 32 bytes.
    const size_t size = m_revision < 5 ? 32 : 48;
    readString(encrypt, "/O", size, "hashedOwnerPassword", m_o, log);
    readString(encrypt, "/U", size, "hashedUserPassword", m_u, log);
    if (m_revision < 5) return;
    readString(encrypt, "/OE", 32, "OE", m_oe, log);
    readString(encrypt, "/UE", 32, "UE", m_ue, log);
    readString(encrypt, "/Perms", 16, "EncryptedPerms", m_perms, log);
}

_qvPdfEncrypt::Method _qvPdfEncrypt::findMethod(_qvPdf& pdf, const _qvPdfDict& encrypt, TextView key,
                                                LogBase& log) const {
    // Crypt filters came with version 4. Before it, strings and streams both use RC4.
    if (m_version < 4) return Method::rc4;
    StringBuffer name, method;
    // The name refers to an entry of /CF. A missing name and /Identity both mean that the data are
    // not encrypted.
    if (!encrypt.getDictName(pdf, key, name, log) || name.equals("/Identity")) return Method::none;
    log.LogDataSb(key.view().substr(1), name);
    _qvPdfDict filters, filter;
    if (encrypt.getSubDictionary(pdf, "/CF", filters, log) && filters.getSubDictionary(pdf, name, filter, log))
        filter.getDictName(pdf, "/CFM", method, log);
    else
        log.LogInfo("No /CF/StdCF found.");
    log.LogDataSb("StdCF_CFM", method);
    if (method.equals("/None")) return Method::none;
    // The revision outranks /CFM here: above 4 it is AES-256 for whatever filter was found, other
    // than /None.
    if (m_revision > 4) return Method::aes256;
    // No /CFM, or no such filter, counts as RC4. What remains, such as /AESV2, is taken as
    // AES-128.
    return method.isEmpty() || method.equals("/V2") ? Method::rc4 : Method::aes128;
}

// Builds the file key for revisions 2 to 4 by hashing the padded password, /O, /P and the file's
// first ID, in that order. It needs m_o, m_permissions, m_keyBits and m_encryptMetadata to be read
// before. The key is not checked here; initEncrypt() does that with /U.
bool _qvPdfEncrypt::genFileEncryptionKey_Alg2(const DataBuffer& id, LogBase& log) {
    LogContextExitor context(log, "genFileEncryptionKey_Alg2");
    m_key.secureClear();
    size_t size = 5;
    if (m_revision >= 3) size = m_keyBits / 8;
    // The key is cut from an MD5 digest, which has 16 bytes. A /Length of 128 gives 16 and passes;
    // 256 would give 32.
    if (size > 16) return fail(log, "/Encrypt/Length > 128");
    SecretBytes text;
    appendPadded(userPassword, text);
    text.appendDb(m_o);
    // /P is signed in the file and hashed as four bytes, lowest first: -4 becomes FC FF FF FF.
    text.appendUint32LE(uint32_t(m_permissions));
    text.appendDb(id);
    if (m_revision >= 4 && !m_encryptMetadata) text.appendCharN(0xFF, 4);
    md5InPlace(text, SIZE_MAX);
    // From revision 3 on the digest is hashed 50 more times, over just as many bytes as the key
    // will have.
    for (int i = 0; m_revision >= 3 && i < 50; ++i) md5InPlace(text, size);
    return m_key.append(text.bytes().first(size));
}

// Computes what /U should be for the current m_key. Revision 2 encrypts the padding itself and
// gives 32 bytes; revisions 3 and 4 send the MD5 of padding and ID through twenty passes and give
// 16.
bool _qvPdfEncrypt::computeEncryptionDictU(const DataBuffer& id, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "computeEncryptionDictU");
    if (m_key.isEmpty()) return fail(log, "No file encryption key yet computed.");
    if (m_revision == 2) return rc4(m_key.bytes(), passwordPadding, out, log);
    if (m_revision != 3 && m_revision != 4) return fail(log, "Unsupported R value.");
    out.append(passwordPadding, sizeof passwordPadding);
    out.appendDb(id);
    md5InPlace(out, SIZE_MAX);
    return rc4Passes(m_key.bytes(), out, log);
}

// Computes /O anew and compares: a key made from the owner password encrypts the padded user
// password. The result is therefore true only if both passwords are right.
bool _qvPdfEncrypt::checkOwnerPassword_r4(LogBase& log) const {
    LogContextExitor context(log, "checkOwnerPassword_r4");
    SecretBytes key;
    DataBuffer computed;
    appendPadded(ownerPassword, key);
    md5InPlace(key, SIZE_MAX);
    for (int i = 0; m_revision >= 3 && i < 50; ++i) md5InPlace(key, SIZE_MAX);
    // The key comes from a 16-byte digest, so a larger /Length is cut to that.
    const size_t size = m_revision == 2 ? 5 : std::min<size_t>(m_keyBits / 8, 16);
    appendPadded(userPassword, computed);
    if (m_revision >= 3) {
        if (!rc4Passes(key.bytes().first(size), computed, log)) return false;
    } else {
        DataBuffer out;
        if (!rc4(key.bytes().first(size), computed.bytes(), out, log)) return false;
        computed = std::move(out);
    }
    const bool valid = computed.equals(m_o);
    log.LogDataBool("ownerPasswordValid", valid);
    return valid;
}

// Finds the file key for revisions above 5. The sizes are checked first because tryPassword() cuts
// fixed ranges out of both strings, up to byte 48.
bool _qvPdfEncrypt::genFileEncryptionKey_Alg2A(LogBase& log) {
    LogContextExitor context(log, "genFileEncryptionKey_Alg2A");
    if (m_o.getSize() != 48) return fail(log, "O string is not 48 bytes in size.");
    if (m_u.getSize() != 48) return fail(log, "U string is not 48 bytes in size.");
    // The user password is tried even when it is empty, as that opens documents which ask for
    // none. It is also the second attempt when an owner password does not fit.
    m_authenticated = (!ownerPassword.isEmpty() && tryPassword(true, log)) || tryPassword(false, log);
    if (m_authenticated) log.LogInfo("The computed file encryption key seems to be valid.");
    return m_authenticated;
}

// Tests one password and, if it fits, unwraps the file key with it. Bytes 0 to 31 of /O or /U are
// the hash, 32 to 39 the salt for this test, and 40 to 47 the salt for the key that opens /OE or
// /UE.
bool _qvPdfEncrypt::tryPassword(bool owner, LogBase& log) {
    // A hash, the salt that belongs to it, and that of the key.
    const Bytes check = (owner ? m_o : m_u).bytes(), user = owner ? m_u.bytes() : Bytes();
    const DataBuffer &password = owner ? ownerPassword : userPassword, &sealedKey = owner ? m_oe : m_ue;
    SecretBytes hash, keyOfKey;
    if (!computeHash_Alg2B(password, check.subspan(32, 8), user, hash, log)) return false;
    if (!equalInConstantTime(hash.getData(), check.data(), 32))
        return fail(log, owner ? "The owner password is incorrect." : "The user password is incorrect.");
    log.LogInfo(owner ? "The owner password is correct." : "The user password is correct.");
    // Passed as real bytes, because an empty IV would switch aesBlocks() to ECB.
    constexpr uint8_t noIv[16] = {};
    m_key.secureClear();
    // The second salt gives a different hash, so the value stored in the file for the test does
    // not reveal the key.
    if (!computeHash_Alg2B(password, check.subspan(40, 8), user, keyOfKey, log) ||
        !aesBlocks(false, keyOfKey.bytes(), noIv, sealedKey.bytes(), m_key, log))
        return false;
    LogContextExitor context(log, owner ? "validateOwnerComputedFEK" : "validateUserComputedFEK");
    if (m_key.getSize() == 32 && decryptPermsToValidateFEK(log)) return true;
    // Leaves no rejected key behind, since the next attempt or a later caller might find it.
    m_key.secureClear();
    return false;
}

bool _qvPdfEncrypt::decryptPermsToValidateFEK(LogBase& log) const {
    LogContextExitor context(log, "decryptPermsToValidateFEK");
    DataBuffer perms;
    // /Perms is a single block of 16 bytes, encrypted with the file key in ECB mode; hence the
    // empty IV.
    if (!aesBlocks(false, m_key.bytes(), {}, m_perms.bytes(), perms, log)) return false;
    // Bytes 9 to 11 hold fixed letters, which a wrong key would hardly produce.
    if (perms.getSize() != 16 || !std::ranges::equal(perms.bytes().subspan(9, 3), std::string_view("adb")))
        return fail(log, "Decrypting /Perms with computed file encryption key did not return the expected results.");
    // The first four bytes repeat /P, lowest byte first. A difference means that the open /P does
    // not match the encrypted copy.
    if (readUInt<uint32_t, std::endian::little>(perms.getData()) == uint32_t(m_permissions)) return true;
    log.LogDataQP("decryptedPermsQP", perms.getData(), perms.getSize());
    return fail(log, "Decrypting /Perms with computed file encryption key did not return the expected results (2).");
}

// Tells whether a stream's data are encrypted with the document's method. Callers need to ask,
// because pdfDecrypt() does not see the dictionary.
bool _qvPdfEncrypt::coversStream(const _qvPdfDict& dictionary) const {
    if (!m_authenticated || m_streams == Method::none) return false;
    const auto* type = dictionary.findEntry("/Type");
    // Cross-reference streams are not encrypted, as a reader needs them before it can find
    // anything else. Metadata is left out when /EncryptMetadata is false.
    if (type && (type->value == "/XRef" || (type->value == "/Metadata" && !m_encryptMetadata))) return false;
    // A stream may name its own way, which for this handler is to be left alone.
    const auto* filter = dictionary.findEntry("/Filter");
    return !filter || filter->value.find("/Crypt") == std::string::npos;
}

// AES-256 uses the file key for all objects. The older methods mix in the object's number and
// generation, so the same text gets another key in another object.
SecretBytes _qvPdfEncrypt::objectKey(PdfRef object, Method method) const {
    SecretBytes key;
    key.appendDb(m_key);
    if (method == Method::aes256) return key;
    // The low three bytes of the number, lowest first: object 258 adds 02 01 00.
    for (int shift : {0, 8, 16}) key.appendChar(uint8_t(object.number >> shift));
    key.appendUint16LE(object.generation);
    if (method == Method::aes128) key.appendStr("sAlT");
    md5InPlace(key, SIZE_MAX);
    // An RC4 key is five bytes longer than the file key, up to 16: 5 bytes become 10, and 16 stay
    // 16. For AES-128 the whole digest is used.
    if (method == Method::rc4) key.setDataSize(std::min<size_t>(m_key.getSize() + 5, 16));
    return key;
}

bool _qvPdfEncrypt::pdfDecrypt(PdfRef object, Part part, Bytes in, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "pdfDecrypt");
    const Method method = part == Part::string ? m_strings : m_streams;
    // Appends the input unchanged when there is nothing to undo. This includes a document whose
    // password did not fit, so true alone does not prove that out is plain text.
    if (!m_authenticated || method == Method::none || in.empty()) return out.append(in);
    const SecretBytes key = objectKey(object, method);
    if (method == Method::rc4) return rc4(key.bytes(), in, out, log);
    // The input starts with a 16-byte IV, and at least one block of 16 has to follow.
    if (in.size() < 32) return fail(log, "quickDecrypt input size should be at least 32 bytes.");
    _qvSymSettings settings = aesSettings(key.bytes(), in.first(16));
    return createNewCrypt(CipherId::aes)->decryptAll(settings, in.subspan(16), out, log);
}

// The counterpart of pdfDecrypt(), with the same choice of method and key, so object must be the
// one under which the data are written. Empty input is encrypted here, while pdfDecrypt() hands it
// through.
bool _qvPdfEncrypt::pdfEncrypt(PdfRef object, Part part, Bytes in, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "pdfEncrypt");
    const Method method = part == Part::string ? m_strings : m_streams;
    if (!m_authenticated || method == Method::none) return out.append(in);
    const SecretBytes key = objectKey(object, method);
    if (method == Method::rc4) return rc4(key.bytes(), in, out, log);
    DataBuffer iv;
    // A new IV for each call keeps equal texts in one object from looking equal in the file.
    if (!genRandomBytes(16, iv, log)) return false;
    _qvSymSettings settings = aesSettings(key.bytes(), iv.bytes());
    // The IV goes in front, where pdfDecrypt() takes it from.
    out.appendDb(iv);
    return createNewCrypt(CipherId::aes)->encryptAll(settings, in, out, log);
}

// The text is that of one whole object, and its reference is part of the key. A string that cannot
// be decoded or decrypted is copied as it stands, and the others are still changed.
bool _qvPdfEncrypt::decryptStrings(PdfRef object, std::string_view text, StringBuffer& out, LogBase& log) const {
    return changeStrings(text, out, log, [&](std::string_view token) {
        DataBuffer encrypted, plain;
        if (!decodePdfString(token, encrypted, log) || !pdfDecrypt(object, Part::string, encrypted.bytes(), plain, log))
            return out.append(token);
        return appendString(plain, token[0], out);
    });
}

// Here one string that fails makes the whole call fail. Left in plain form it would be decrypted
// by a reader and come out as nonsense. After false, out may hold part of the text.
bool _qvPdfEncrypt::encryptStrings(PdfRef object, std::string_view text, StringBuffer& out, LogBase& log) const {
    return changeStrings(text, out, log, [&](std::string_view token) {
        DataBuffer plain, encrypted;
        if (!decodePdfString(token, plain, log) || !pdfEncrypt(object, Part::string, plain.bytes(), encrypted, log))
            return false;
        return appendString(encrypted, token[0], out);
    });
}

}  // namespace quarvel
