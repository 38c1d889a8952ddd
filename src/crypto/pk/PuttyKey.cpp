/*
 * Reads and writes PuTTY private key files as text. For reading, a line parser fills a struct with
 * the fields, secrets for the cipher and the MAC are derived from the password, and the private
 * blob is decrypted. A MAC over key type, encryption, comment and both blobs then decides whether
 * the password was right, and after that the blobs become a key. Writing runs the other way and
 * makes version 2: blobs first, then padding, encryption and MAC, and the text last. Version 2
 * derives its secrets with SHA-1, version 3 with Argon2.
 */
#include "crypto/pk/PuttyKey.h"

#include "core/LogBase.h"
#include "core/Numbers.h"
#include "core/PtrArray.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/pk/Argon2.h"
#include "crypto/pk/KeyFileCipher.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/SshBlobs.h"
#include "crypto/pk/SshKeyFiles.h"
#include "crypto/pk/SshWire.h"
#include "io/SysTime.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

// The block size is also the length of the IV. The 32 bytes of MAC key are those of version 3;
// version 2 has a SHA-1 digest there, which is 20 bytes.
constexpr size_t blockSize = 16, macKeySize = 32, version2KeySize = 32;
constexpr uint8_t zeroIv[blockSize] = {};

bool equalsNoCase(std::string_view text, TextView other) { return StringBuffer(text).equalsNoCase(other); }

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t"), last = text.find_last_not_of(" \t");
    return first == text.npos ? std::string_view() : text.substr(first, last + 1 - first);
}

// What the file says, in the clear or not.
struct PuttyFile {
    int version = 2;
    StringBuffer keyType, encryption, comment;
    DataBuffer publicBlob, mac, salt;
    // As the file stores it, so still encrypted if the file is; the plain form is kept apart, in
    // the callers' own buffers.
    SecretBytes privateBlob;
    Argon2Settings argon2;

    // An exact comparison is enough because the reader turns the name to lower case and the writer
    // sets it so.
    bool isEncrypted() const { return !encryption.equals("none"); }
    // Of the key, from the encryption's name.
    size_t keySize() const { return encryption.beginsWith("aes256") ? 32 : encryption.beginsWith("aes192") ? 24 : 16; }
    // Everything that the MAC protects.
    void getMac(TextView commentForm, const DataBuffer& plainBlob, const DataBuffer& macKey, DataBuffer& out) const {
        // The comment comes as a parameter because the reader tries it in several text forms. For
        // an encrypted file the plain blob must still carry its padding, which the MAC covers too.
        // The result is 20 bytes for version 2 and 32 for version 3.
        SecretBytes message;
        packSshStringSb(keyType, message);
        packSshStringSb(encryption, message);
        packSshCString(commentForm, message);
        packSshString(publicBlob, message);
        packSshString(plainBlob, message);
        out.clear();
        Hmac::doHmacToDb(message.getData(), message.getSize(), macKey.getData(), macKey.getSize(),
                         version == 2 ? HashId::sha1 : HashId::sha256, out);
    }
};

// A cursor over the lines: next() moves it and sets m_line, m_name and m_value, which hold until
// the next call. The first four lines have a fixed order; the fields after the public blob may
// come in any order.
class PuttyReader {
public:
    PuttyReader(TextView text, PuttyFile& file, LogBase& log) : m_file(file), m_log(log) {
        StringBuffer all;
        all.setSecure(true);
        all.append(text);
        all.splitLinesAnyBreak(m_lines);
        for (auto& line : m_lines) line->setSecure(true);
    }

    bool read() {
        if (!next("Invalid Putty Private Key (1)")) return false;
        const bool isVersion3 = equalsNoCase(m_name, "PuTTY-User-Key-File-3");
        if (!isVersion3 && !equalsNoCase(m_name, "PuTTY-User-Key-File-2"))
            return fail(m_log, "Expecting PuTTY-User-Key-File-2 or 3");
        m_file.version = isVersion3 ? 3 : 2;
        m_file.keyType.setString(m_value);
        m_log.LogDataSb("algName", m_file.keyType);

        if (!next("Invalid Putty Private Key (2)")) return false;
        if (!equalsNoCase(m_name, "Encryption")) return fail(m_log, "Expecting Encryption on 2nd line");
        m_file.encryption.setString(m_value);
        m_file.encryption.toLowerCase();

        if (!next("Invalid Putty Private Key (3)")) return false;
        StringBuffer& comment = m_file.comment;
        // The whole line is taken, not the trimmed value, since blanks at the ends of the comment
        // count for the MAC. The second replacement is tried if the first finds nothing, so a
        // later "comment: " within the text stays.
        comment.setString(m_line);
        if (!comment.beginsWithNoCase("Comment")) return fail(m_log, "Expecting Comment on 3rd line");
        comment.replaceFirstOccurrence("Comment: ", "", false) ||
            comment.replaceFirstOccurrence("comment: ", "", false);

        if (!next("Invalid Putty Private Key (4)")) return false;
        if (!equalsNoCase(m_name, "Public-Lines")) return fail(m_log, "Expecting Public-Lines on 4th line");
        return readBlob(m_file.publicBlob, "Invalid Putty Private Key (5)") && readFields();
    }

private:
    bool next(const char* errorAtEnd) {
        const StringBuffer* line = m_lines.sbAt(m_next);
        // A null message makes the end of the text a quiet stop, which readFields() uses to leave
        // its loop.
        if (!line) return errorAtEnd && fail(m_log, errorAtEnd);
        ++m_next;
        m_line = line->view();
        // The split is at the first colon, so a value may hold more of them. A line without one,
        // such as base64, has an empty name and value and is read through m_line.
        const size_t colon = m_line.find(':');
        m_name = colon == m_line.npos ? std::string_view() : trimmed(m_line.substr(0, colon));
        m_value = colon == m_line.npos ? std::string_view() : trimmed(m_line.substr(colon + 1));
        return true;
    }

    uint32_t number() const { return parseDecimalUInt(m_value); }

    // As many lines of base64 as the value says.
    bool readBlob(DataBuffer& out, const char* errorAtEnd) {
        StringBuffer base64;
        base64.setSecure(true);
        // The count is taken once, before next() overwrites m_value with that of a base64 line.
        for (uint32_t left = number(); left > 0; --left) {
            if (!next(errorAtEnd)) return false;
            base64.append(m_line);
        }
        out.secureClear();
        return decodeWholeBase64(base64, out) || fail(m_log, "The key file holds invalid base64.");
    }

    bool readFields() {
        constexpr int mostFields = 101;
        const std::pair<const char*, uint32_t*> numbers[] = {{"Argon2-Memory", &m_file.argon2.memoryKb},
                                                             {"Argon2-Passes", &m_file.argon2.passes},
                                                             {"Argon2-Parallelism", &m_file.argon2.lanes}};
        // The count is tested before next(), so no more than 101 fields are read. Blank lines and
        // the lines of a blob don't count.
        for (int count = 0; count < mostFields && next(nullptr);) {
            if (trimmed(m_line).empty()) continue;
            ++count;
            const auto known = std::find_if(std::begin(numbers), std::end(numbers),
                                            [&](auto& entry) { return equalsNoCase(m_name, entry.first); });
            if (known != std::end(numbers)) {
                *known->second = number();
            } else if (equalsNoCase(m_name, "Private-Lines")) {
                if (!readBlob(m_file.privateBlob, "Invalid Putty Private Key (7)")) return false;
            } else if (equalsNoCase(m_name, "Private-MAC")) {
                m_file.mac.clear();
                StringBuffer::hexDecodeToDb(m_value, m_file.mac);
            } else if (equalsNoCase(m_name, "Argon2-Salt")) {
                m_file.salt.clear();
                StringBuffer::hexDecodeToDb(m_value, m_file.salt);
            } else if (equalsNoCase(m_name, "Key-Derivation")) {
                // A name other than Argon2d or Argon2i is taken as Argon2id.
                m_file.argon2.type = equalsNoCase(m_value, "Argon2d")   ? Argon2Settings::argon2d
                                     : equalsNoCase(m_value, "Argon2i") ? Argon2Settings::argon2i
                                                                        : Argon2Settings::argon2id;
            } else {
                // An unknown field is logged and skipped, not an error. Lines without a colon end
                // up here as well.
                m_log.LogData("unrecognizedPuttyPrivateKeyField", m_name);
            }
        }
        // These fields may come in any order, so whether the two required ones were there can be
        // told only after the loop.
        if (m_file.privateBlob.isEmpty()) return fail(m_log, "No Private-Lines");
        return !m_file.mac.isEmpty() || fail(m_log, "No Private-MAC");
    }

    PuttyFile& m_file;
    LogBase& m_log;
    ExtPtrArraySb m_lines;
    int m_next = 0;
    // Views into the strings of m_lines, which must stay unchanged while these are in use.
    std::string_view m_line, m_name, m_value;
};

// The cipher's key, its IV, and the key of the MAC.
struct PuttySecrets {
    SecretBytes key, iv, macKey;

    // The cipher's key is SHA-1 of a four-byte counter and the password, for the counters 0 and 1:
    // 20 + 20 = 40 bytes, of which the last 8 are cut off to leave 32. The IV is all zeros, and
    // the MAC key is a hash of its own over a fixed text and the password.
    void deriveVersion2(TextView password, bool isEncrypted) {
        for (uint32_t i = 0; i < 2; ++i) {
            SecretBytes input;
            input.appendUint32BE(i);
            input.appendStr(password);
            doHashToDb(input.getData(), input.getSize(), key, HashId::sha1);
        }
        key.shorten(key.getSize() - version2KeySize);
        iv.append(zeroIv);
        SecretBytes input;
        input.appendStr("putty-private-key-file-mac-key");
        // Without encryption the password stays out, so the MAC of a clear file comes out the same
        // whatever password the caller gave.
        if (isEncrypted) input.appendStr(password);
        doHashToDb(input.getData(), input.getSize(), macKey, HashId::sha1);
    }

    bool deriveVersion3(TextView password, const PuttyFile& file, LogBase& log) {
        // A clear file leaves all three secrets empty, and its MAC is then computed with an empty
        // key.
        if (!file.isEncrypted()) return true;
        SecretBytes all;
        Argon2Settings settings = file.argon2;
        // One Argon2 output serves for all three secrets. With AES-256 it has 32 + 16 + 32 = 80
        // bytes: 0 to 31 are the key, 32 to 47 the IV and 48 to 79 the MAC key.
        settings.tagLength = uint32_t(file.keySize() + blockSize + macKeySize);
        if (!argon2({reinterpret_cast<const uint8_t*>(password.data()), password.size()}, file.salt.bytes(), all,
                    settings, log))
            return fail(log, "argon2 failed.");
        key.append(all.bytes().first(file.keySize()));
        iv.append(all.bytes().subspan(file.keySize(), blockSize));
        macKey.append(all.bytes().last(macKeySize));
        return true;
    }
};

// Whether the password opens the file: its MAC tells.
bool openPrivateBlob(const PuttyFile& file, TextView password, DataBuffer& plain, LogBase& log) {
    PuttySecrets secrets;
    if (file.version == 2)
        secrets.deriveVersion2(password, file.isEncrypted());
    else if (!secrets.deriveVersion3(password, file, log))
        return false;
    // The caller runs this once for each form of the password, so what a failed form left behind
    // must go first.
    plain.secureClear();
    if (!file.isEncrypted())
        plain.appendDb(file.privateBlob);
    else if (!KeyFileCipher{CipherId::aes, CipherMode::cbc, secrets.key.bytes(), secrets.iv.bytes()}.decrypt(
                 file.privateBlob, plain, log))
        return fail(log, "Failed to decrypt private key blob.");
    // The MAC covers the comment's bytes, which differ with its text encoding; one form that
    // matches is enough.
    return tryTextForms(file.comment, [&](TextView comment) {
        SecretBytes mac;
        file.getMac(comment, plain, secrets.macKey, mac);
        // The sizes are compared first, because the file's MAC may have any length and the
        // comparison reads as many bytes as the computed one has.
        return mac.getSize() == file.mac.getSize() &&
               equalInConstantTime(mac.getData(), file.mac.getData(), mac.getSize());
    });
}

void appendLines(TextView name, const DataBuffer& blob, StringBuffer& out) {
    ContentCoding coding;
    coding.setLineLength(64);
    StringBuffer base64;
    base64.setSecure(true);
    coding.encodeBase64(blob.getData(), blob.getSize(), base64);
    // A line break at the end would be counted as one more line. A blob of 96 bytes gives 128
    // characters, so two lines with one break between them, and the count is 1 + 1 = 2.
    base64.trim();
    out.append2(name, ": ");
    out.appendInt64(int64_t(base64.countCharOccurrences('\n') + 1));
    out.append3("\r\n", base64, "\r\n");
}

bool keyTypeOf(const _qvPublicKey& key, StringBuffer& out, LogBase& log) {
    // The name of an elliptic curve key depends on its curve. What is neither that, RSA nor
    // Ed25519 is named as DSA.
    if (const _qvEccKey* ecc = key.eccKey()) return ecc->curve.getPpkType(out, log);
    return out.append(key.isRsa() ? "ssh-rsa" : key.isEd25519() ? "ssh-ed25519" : "ssh-dss");
}

void makeComment(const _qvPublicKey& key, StringBuffer& out) {
    QuarvelSysTime now;
    now.getCurrentGmt();
    StringBuffer date;
    now.getIsoBasicUtc(date);
    // The first eight characters of the ISO basic form are year, month and day, without the time.
    out.append2(key.isRsa()       ? "rsa-key-"
                : key.isEd25519() ? "ed25519-key-"
                : key.isEcc()     ? "ecdsa-key-"
                                  : "dss-key-",
                date.view().substr(0, 8));
}

}  // namespace

bool loadPuttyKey(TextView text, TextView password, _qvPublicKey& key, XString& comment, LogBase& log) {
    LogContextExitor context(log, "loadPuttyKey");
    // Both outputs are emptied first, so a file that can't be parsed leaves no earlier key or
    // comment in them.
    key.clearPublicKey();
    comment.clear();
    PuttyFile file;
    if (!PuttyReader(text, file, log).read()) return false;
    // Set before the password is tried, so the caller has the comment even if decryption fails.
    comment.setFromUtf8(file.comment);
    if (file.isEncrypted()) {
        log.LogInfo(file.version == 2 ? "Decrypting PuTTY key file v2" : "Decrypting PuTTY key file v3");
        if (!file.encryption.beginsWith("aes")) {
            log.LogDataSb("encryptionAlg", file.encryption);
            return fail(log, "Unsupported encryption algorithm.");
        }
    }
    SecretBytes plain;
    // Clear files go through here too, for their MAC. Each form of the password costs a whole
    // derivation, which for version 3 is an Argon2 run.
    if (!tryTextForms(password, [&](TextView form) { return openPrivateBlob(file, form, plain, log); })) {
        log.LogError("Calculated MAC does not match Private-MAC");
        // A wrong MAC is all that is known; the likely cause is chosen from whether the file is
        // encrypted and a password was given.
        return fail(log, !file.isEncrypted() ? "The private key file is damaged."
                         : password.empty()  ? "Need to specify a password for this encrypted private key file."
                                             : "Invalid password");
    }
    if (!puttyKeyBlobsToKey(file.publicBlob.bytes(), plain.bytes(), false, key, log)) return false;
    // The type that the file names must agree with the key that its blobs gave. A name that is not
    // DSA, Ed25519 or ECDSA counts as RSA, so an unknown name with an Ed25519 key is refused and
    // the key cleared.
    const bool isDsa = file.keyType.equalsNoCase("ssh-dss"),
               isRsa = !isDsa && !file.keyType.equalsNoCase("ssh-ed25519") && !file.keyType.beginsWithNoCase("ecdsa-");
    if ((!isRsa || key.isRsa()) && (!isDsa || key.isDsa())) return true;
    key.clearPublicKey();
    return fail(log, isRsa ? "Unexpected RSA key type." : "Unexpected DSA key type.");
}

bool writePuttyKey(const _qvPublicKey& key, TextView password, const XString& comment, StringBuffer& out,
                   LogBase& log) {
    LogContextExitor context(log, "writePuttyKey");
    // Text is added only after the last step that can fail, so a failure leaves the output empty.
    out.secureClear();
    out.setSecure(true);
    PuttyFile file;
    file.encryption.setString(password.empty() ? "none" : "aes256-cbc");
    // The format goes by lines, so a line break within the comment would spoil the fields after
    // it.
    file.comment = oneLineComment(comment);
    if (comment.isEmpty()) makeComment(key, file.comment);
    SecretBytes plain;
    if (!keyTypeOf(key, file.keyType, log) || !keyToPublicKeyBlob(key, file.publicBlob, log) ||
        !keyToPuttyPrivateKeyBlob(key, plain, log))
        return false;
    PuttySecrets secrets;
    secrets.deriveVersion2(password, file.isEncrypted());
    if (!file.isEncrypted()) {
        file.privateBlob.appendDb(plain);
    } else {
        SecretBytes padding;
        // The blob is filled up to whole blocks with the first bytes of its own SHA-1 digest. With
        // 100 bytes, 100 % 16 = 4, so 12 are added; with 96 the outer remainder makes it 0. At
        // most 15 are needed, and the digest has 20.
        doHashToDb(plain.getData(), plain.getSize(), padding, HashId::sha1);
        plain.append(padding.getData(), (blockSize - plain.getSize() % blockSize) % blockSize);
        if (!KeyFileCipher{CipherId::aes, CipherMode::cbc, secrets.key.bytes(), secrets.iv.bytes()}.encrypt(
                plain, file.privateBlob, log))
            return fail(log, "Failed to encrypt private key blob.");
    }
    // Must follow the padding, since a reader computes the MAC over the decrypted blob with its
    // padding.
    file.getMac(file.comment, plain, secrets.macKey, file.mac);

    // The first four fields must keep this order, which PuttyReader::read() insists on.
    out.append3("PuTTY-User-Key-File-2: ", file.keyType, "\r\n");
    out.append3("Encryption: ", file.encryption, "\r\n");
    out.append3("Comment: ", file.comment, "\r\n");
    appendLines("Public-Lines", file.publicBlob, out);
    appendLines("Private-Lines", file.privateBlob, out);
    StringBuffer mac;
    file.mac.toHexSb(mac);
    mac.toLowerCase();
    return out.append3("Private-MAC: ", mac, "\r\n");
}

}  // namespace quarvel
