/*
 * Opens private keys in PKCS #8 form that a password protects, and writes such keys with PBES2.
 * pkcs8_decrypt tells encrypted input from plain, then open finds the algorithm and the sealed
 * bytes and hands them to the PBES2 path or to the older schemes. Wrong passwords are recognized
 * by the padding, by the ASN.1 that comes out and, if the caller gave a key object, by loading it.
 * A PasswordWork shared by the attempts limits the rounds a file can demand. For writing,
 * Pbes2Parameters drive both the encryption and the ASN.1 that describes it, so that the two
 * agree.
 */
#include "crypto/pk/EncryptedPkcs8.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/cipher/PasswordEncryption.h"
#include "crypto/cipher/SymSettings.h"
#include "crypto/hash/PasswordKeys.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

constexpr const char* jksOid = "1.3.6.1.4.1.42.2.17.1.1";
constexpr const char* jceksOid = "1.3.6.1.4.1.42.2.19.1";  // MD5 and triple DES
constexpr const char* pbes2Oid = "1.2.840.113549.1.5.13";
constexpr const char* pbkdf2Oid = "1.2.840.113549.1.5.12";
constexpr const char* rc2Oid = "1.2.840.113549.3.2";
constexpr const char* tripleDesOid = "1.2.840.113549.3.7";

// The key sizes here go to Pbes1Decrypt as they stand; the file doesn't state one for these
// schemes.
struct Pbes1Scheme {
    const char *oid, *hashName;
    int cipherId, keyBits;
};
constexpr Pbes1Scheme pbes1Schemes[] = {
    {"1.2.840.113549.1.5.1", "md2", CipherId::des, 56},   {"1.2.840.113549.1.5.3", "md5", CipherId::des, 56},
    {"1.2.840.113549.1.5.4", "md2", CipherId::rc2, 64},   {"1.2.840.113549.1.5.6", "md5", CipherId::rc2, 64},
    {"1.2.840.113549.1.5.10", "sha1", CipherId::des, 56}, {"1.2.840.113549.1.5.11", "sha1", CipherId::rc2, 64}};

// keySize is in bytes. Where sizeIsFixed is set it overrules a key length in the file; otherwise
// it is the default for a file that names none.
struct Pbes2Cipher {
    const char *oid, *name;
    int cipherId;
    uint32_t keySize;
    bool sizeIsFixed;
};
constexpr Pbes2Cipher pbes2Ciphers[] = {{rc2Oid, "rc2-cbc", CipherId::rc2, 16, false},
                                        {tripleDesOid, "3des-cbc", CipherId::tripleDes, 24, false},
                                        {"1.3.14.3.2.7", "des-cbc", CipherId::des, 8, false},
                                        {"2.16.840.1.101.3.4.1.2", "aes128-cbc", CipherId::aes, 16, true},
                                        {"2.16.840.1.101.3.4.1.22", "aes192-cbc", CipherId::aes, 24, true},
                                        {"2.16.840.1.101.3.4.1.42", "aes256-cbc", CipherId::aes, 32, true}};

struct Prf {
    const char *oid, *hashName, *name;
};
// SHA-1 must stay the first row: reading takes that row when the file names no PRF, and writing
// leaves the name out for it.
constexpr Prf prfs[] = {
    {"1.2.840.113549.2.7", "sha1", "hmacWithSha1"},      {"1.2.840.113549.2.9", "sha256", "hmacWithSha256"},
    {"1.2.840.113549.2.10", "sha384", "hmacWithSha384"}, {"1.2.840.113549.2.11", "sha512", "hmacWithSha512"},
    {"1.2.840.113549.2.2", "md2", "hmacWithMd2"},        {"1.2.840.113549.2.4", "md4", "hmacWithMd4"},
    {"1.2.840.113549.2.5", "md5", "hmacWithMd5"}};

// Gives a pointer into the static table, or null for an OID that isn't there.
template <class Row, size_t count>
const Row* findByOid(const Row (&rows)[count], const StringBuffer& oid) {
    const auto row = std::ranges::find_if(rows, [&](auto& row) { return oid.equals(row.oid); });
    return row == std::end(rows) ? nullptr : row;
}

// RC2's parameters tell the effective key length by these numbers; others stand for themselves.
constexpr struct { uint32_t version, bits; } rc2Versions[] = {{58, 128}, {52, 56}, {120, 64}, {160, 40}};

// Null for a missing part as well as for one of another type, so callers need one check. The
// pointer belongs to the parent's tree.
const Asn1* sequenceAt(const Asn1& parent, int index) {
    const Asn1* part = parent.getAsnPart(index);
    return part && part->isSequence() && part->isConstructed() ? part : nullptr;
}
bool oidAt(const Asn1& parent, int index, StringBuffer& out) {
    const Asn1* part = parent.getAsnPart(index);
    return part && part->getOid(out) && !out.isEmpty();
}
bool octetsAt(const Asn1& parent, int index, DataBuffer& out) {
    const Asn1* part = parent.getAsnPart(index);
    return part && part->isOctetString() && part->getAsnContent(out);
}
bool integerAt(const Asn1& parent, int index, uint32_t& out) {
    const Asn1* part = parent.getAsnPart(index);
    return part && part->getInteger(out);
}

// Returns false in every case, so that a caller can log and leave in one statement.
bool refuseOid(const char* message, const StringBuffer& oid, LogBase& log) {
    log.LogError(message);
    log.LogDataSb("oid", oid);
    return false;
}

// With the right password this is what comes out. Padding that is not valid is still there.
bool isDecrypted(const DataBuffer& encrypted, const DataBuffer& plain, bool hasPadding) {
    // Padding that was removed takes at least one byte, so equal sizes mean that there was none to
    // remove.
    if (hasPadding && plain.getSize() == encrypted.getSize()) return false;
    // A decoding error is the normal result of a wrong password, and must not show up in the
    // caller's log.
    LogNull quiet;
    const auto root = DecodeToAsn(plain.bytes(), nullptr, quiet);
    return root && root->isSequence() && root->isConstructed();
}

// The algorithm points into the parsed tree, which has to outlive this; the data is collected in a
// buffer of its own.
struct Sealed {
    const Asn1* algorithm = nullptr;
    DataBuffer data;
};

// There is no padding to judge by, so the SEQUENCE that must come out is what isDecrypted goes by.
bool openJks(const Sealed& sealed, TextView password, DataBuffer& out, LogBase& log) {
    return jksDecrypt(sealed.data, password, out, log) && isDecrypted(sealed.data, out, false);
}

bool openPkcs12(const Sealed& sealed, TextView password, DataBuffer& out, const Pkcs12Encryption& how,
                PasswordWork& work, LogBase& log) {
    XBurnAfterUsing text;
    text.setFromUtf8(password);
    for (auto form : {Pkcs12Password::whole, Pkcs12Password::cut}) {
        // The cut form is tried from 32 characters on; with 31 the loop ends after the whole
        // password.
        if (form == Pkcs12Password::cut && text.getNumChars() < 32) break;
        // Charged for each form, since each derives the key anew.
        if (!work.take(how.rounds, how.hashName, size_t(how.keyBits) / 8, log)) return false;
        LogNull quiet;
        // ARC4 is a stream cipher without padding, so equal sizes don't count against the result
        // there.
        if (decryptPkcs12(sealed.data, password, out, how, form, quiet) &&
            isDecrypted(sealed.data, out, how.cipherId != CipherId::arc4))
            return true;
    }
    return fail(log, "Password may be incorrect.");
}

bool openPbes1(const Sealed& sealed, const StringBuffer& oid, TextView password, DataBuffer& out, PasswordWork& work,
               LogBase& log) {
    if (log.isVerbose()) log.LogInfo("pbes1...");
    // Has to come before the parameters are read, as this scheme takes no salt or rounds from
    // them.
    if (oid.equals(jksOid)) return openJks(sealed, password, out, log);
    Pkcs12Encryption how;
    const auto scheme = findByOid(pbes1Schemes, oid);
    // Fills in the cipher's part of how; salt and rounds are added from the parameters below.
    const bool isPkcs12 = pkcs12CipherByOid(oid, how);
    // Past this line, an OID that is neither in the table nor from PKCS #12 is the JCEKS one,
    // which the code below relies on when scheme is null.
    if (!scheme && !isPkcs12 && !oid.equals(jceksOid)) return refuseOid("Unrecognized OID", oid, log);

    const Asn1* parameters = sequenceAt(*sealed.algorithm, 1);
    if (!parameters || !octetsAt(*parameters, 0, how.salt) || !integerAt(*parameters, 1, how.rounds))
        return fail(log, "The parameters of the key's encryption are damaged.");
    if (isPkcs12) return openPkcs12(sealed, password, out, how, work, log);
    // 16 bytes count as a single digest a round, so the cost is the number of rounds, times 100
    // for MD2.
    if (!work.take(how.rounds, scheme ? scheme->hashName : "md5", 16, log)) return false;

    const int rounds = int(how.rounds);
    const bool ok = scheme ? Pbes1Decrypt(sealed.data, out, upToZero(password), scheme->hashName, scheme->cipherId,
                                          scheme->keyBits, how.salt, rounds, log)
                           : PBEWithMD5AndTripleDES_decrypt(sealed.data, out, false, password, how.salt, rounds, log);
    // The password is blamed only when the decryption ran but its result isn't a key; otherwise
    // this adds no message.
    return ok && (isDecrypted(sealed.data, out, true) || fail(log, "Password may be incorrect."));
}

// What the file says about key derivation and cipher. Zero or empty means that the file left a
// value out, and openPbes2 puts the default in.
struct Pbes2 {
    DataBuffer salt, iv;
    uint32_t rounds = 0, keySize = 0, rc2Bits = 0;
    StringBuffer prfOid, cipherOid;

    bool readKeyDerivation(const Asn1& parameters, LogBase& log) {
        const Asn1* function = sequenceAt(parameters, 0);
        StringBuffer oid;
        if (!function || !oidAt(*function, 0, oid)) return false;
        if (!oid.equals(pbkdf2Oid)) return refuseOid("Expected PBKDF2 OID (1.2.840.113549.1.5.12)", oid, log);
        const Asn1* values = sequenceAt(*function, 1);
        if (!values || !octetsAt(*values, 0, salt) || !integerAt(*values, 1, rounds)) return false;
        const Asn1* next = values->getAsnPart(2);
        // Key length and PRF are both optional, and told apart by their form: the length is a
        // primitive INTEGER, the PRF a constructed SEQUENCE. With salt, 2048, 32, PRF the keySize
        // becomes 32 and the PRF is part 3; with salt, 2048, PRF it is part 2 and keySize stays 0.
        if (next && !next->isConstructed()) {
            if (!next->getInteger(keySize)) return false;
            next = values->getAsnPart(3);
        }
        return !next || oidAt(*next, 0, prfOid);
    }

    bool readCipher(const Asn1& parameters) {
        const Asn1* scheme = sequenceAt(parameters, 1);
        if (!scheme || !oidAt(*scheme, 0, cipherOid)) return false;
        // Other ciphers have the IV directly behind the OID. RC2 has a SEQUENCE there, with the
        // version in front of the IV.
        if (!cipherOid.equals(rc2Oid)) return octetsAt(*scheme, 1, iv);
        const Asn1* values = sequenceAt(*scheme, 1);
        // rc2Bits first holds the version as read, and the loop turns it into bits: 58 becomes
        // 128, while 256 isn't in the table and remains 256.
        if (!values || !integerAt(*values, 0, rc2Bits) || !octetsAt(*values, 1, iv)) return false;
        for (auto& row : rc2Versions)
            if (row.version == rc2Bits) return (rc2Bits = row.bits, true);
        return true;
    }
};

// The names in protection are set as soon as they are known, so a caller learns them even if the
// password turns out wrong.
bool openPbes2(const Sealed& sealed, TextView password, DataBuffer& out, Pkcs8Protection& protection,
               PasswordWork& work, LogBase& log) {
    if (log.isVerbose()) log.LogInfo("pbes2...");
    const Asn1* parameters = sequenceAt(*sealed.algorithm, 1);
    Pbes2 how;
    if (!parameters || !how.readKeyDerivation(*parameters, log) || !how.readCipher(*parameters))
        return fail(log, "The parameters of the key's encryption are damaged.");

    const Prf* prf = how.prfOid.isEmpty() ? prfs : findByOid(prfs, how.prfOid);
    if (!prf) return refuseOid("Unsupported HMAC-hash OID", how.prfOid, log);
    protection.prfName.setString(prf->name);
    const Pbes2Cipher* cipher = findByOid(pbes2Ciphers, how.cipherOid);
    if (!cipher) {
        // RC5 is known by name just to give a clearer message; it is refused like an unknown
        // cipher.
        const bool isRc5 = how.cipherOid.equals("1.2.840.113549.3.9");
        if (isRc5) protection.cipherName.setString("rc5-cbc");
        return refuseOid(isRc5 ? "RC5 not yet implemented" : "Unrecognized Encryption OID", how.cipherOid, log);
    }
    protection.cipherName.setString(cipher->name);
    // AES-128 stays at 16 bytes even if the file says 32. Triple DES without a length gets 24, and
    // RC2 with a length of 5 gets 5, which is 40 bits.
    const uint32_t keySize = cipher->sizeIsFixed || !how.keySize ? cipher->keySize : how.keySize;
    // Also keeps the bit count passed on below to at most 1024.
    if (keySize > 128) return fail(log, "The parameters of the key's encryption are damaged.");
    if (log.isVerbose()) {
        log.LogDataSb("cryptAlg", protection.cipherName);
        log.LogDataSb("prf", protection.prfName);
        log.LogDataUint32("iterationCount", how.rounds);
        log.LogDataLong("toBeDecryptedSize", int64_t(sealed.data.getSize()));
    }

    // Some writers drop the zeros that a salt begins with, so a short one is tried with them first.
    for (const bool filledUp : {true, false}) {
        DataBuffer salt;
        // A salt of 6 bytes gets two zeros in front in the first pass and goes in as it is in the
        // second.
        if (filledUp && how.salt.getSize() < 8) salt.appendCharN(0, 8 - how.salt.getSize());
        // From 8 bytes on the first pass added nothing, so a second one would repeat the same
        // work.
        if (!filledUp && how.salt.getSize() >= 8) break;
        if (!work.take(how.rounds, prf->hashName, keySize, log)) return false;
        salt.appendDb(how.salt);
        if (Pbes2Decrypt(sealed.data, out, upToZero(password), prf->hashName, cipher->cipherId, int(keySize) * 8,
                         int(how.rc2Bits), salt, int(how.rounds), how.iv, log) &&
            isDecrypted(sealed.data, out, true))
            return true;
    }
    return fail(log, "Password may be incorrect.");
}

// BER may have it in pieces, also under a tag of its own.
bool joinPieces(const Asn1& octets, DataBuffer& out) {
    if (!octets.isConstructed()) return octets.getAsnContent(out);
    // The pieces are put together in their order, and one that is not an OCTET STRING fails the
    // whole.
    for (int i = 0; i < octets.numAsnParts(); ++i)
        if (!octets.getAsnPart(i)->isOctetString() || !octets.getAsnPart(i)->getAsnContent(out)) return false;
    return true;
}

// What to decrypt, and by which algorithm. The content of a CMS message has its type in front.
bool findSealed(const Asn1& root, Sealed& out, StringBuffer& algorithmOid) {
    // Needs a root with at least one part, which pkcs8_decrypt makes sure of. For algorithm, data
    // this is 0; for type, algorithm, data it is 1, and the data follows the algorithm in both.
    const int at = root.getAsnPart(0)->isOid() ? 1 : 0;
    out.algorithm = sequenceAt(root, at);
    const Asn1* data = root.getAsnPart(at + 1);
    return out.algorithm && oidAt(*out.algorithm, 0, algorithmOid) && data && joinPieces(*data, out.data);
}

// Whatever isn't PBES2 goes to openPbes1, which refuses the OIDs it doesn't know.
bool open(const Asn1& root, TextView password, DataBuffer& out, Pkcs8Protection& protection, PasswordWork& work,
          LogBase& log) {
    Sealed sealed;
    StringBuffer oid;
    if (!findSealed(root, sealed, oid)) return fail(log, "Invalid ASN.1 for PKCS8.");
    return oid.equals(pbes2Oid) ? openPbes2(sealed, password, out, protection, work, log)
                                : openPbes1(sealed, oid, password, out, work, log);
}

}  // namespace

// Takes the cost from what is left, or refuses and leaves the rest untouched. 2048 rounds for 24
// bytes cost 2048, for 64 bytes twice that, and with MD2 and 16 bytes 204800. The 64-bit product
// keeps a huge count from wrapping into a small cost.
bool PasswordWork::take(uint32_t rounds, TextView hashName, size_t keySize, LogBase& log) {
    // Longer keys take several digests a round, and MD2 takes a hundred times as long as others.
    const uint64_t cost = rounds * std::max<uint64_t>(keySize / 32, 1) * (hashName.view() == "md2" ? 100 : 1);
    if (rounds <= maxPasswordRounds && cost <= m_left) return (m_left -= cost, true);
    log.LogError("Too many rounds for a password.");
    log.LogDataUint32("iterationCount", rounds);
    return false;
}

// Goes by structure alone and decrypts nothing. A plain PKCS #8 key begins with its version, an
// INTEGER, so it passes neither test below.
bool isPkcs8Encrypted(const Asn1& root) {
    if (root.numAsnParts() != 2 && root.numAsnParts() != 3) return false;
    StringBuffer type;
    // A public key has a BIT STRING there.
    if (sequenceAt(root, 0)) return root.getAsnPart(1)->isOctetString();
    // This is the CMS form, whose content type must be plain data.
    return sequenceAt(root, 1) && oidAt(root, 0, type) && type.equals("1.2.840.113549.1.7.1");
}

// On success out has the decrypted DER, except for input that wasn't encrypted: that goes straight
// into key, and out stays empty. Without a key object such input gives false.
bool pkcs8_decrypt(const Asn1& root, TextView password, DataBuffer& out, _qvPublicKey* key, Pkcs8Protection* protection,
                   PasswordWork& work, LogBase& log) {
    LogContextExitor context(log, "pkcs8_decrypt");
    out.secureClear();
    out.setSecure(true);
    if (key) key->clearPublicKey();
    Pkcs8Protection found;
    // Reset before the first exit, so that names from an earlier call don't remain.
    if (protection) *protection = found;
    // This text stands for having no password, and is treated as an empty one.
    if (password.view() == "..N.U.L.L..") password = {};
    if (!root.isSequence()) {
        log.LogError("Invalid ASN.1 for PKCS8");
        log.LogHex("tag", root.tagNumber());
        return false;
    }
    if (!root.numAsnParts()) return fail(log, "Invalid ASN.1 for PKCS8.");
    if (!isPkcs8Encrypted(root)) {
        if (log.isVerbose()) log.LogInfo("PKCS8 is not encrypted.");
        return key && key->loadAnyAsn(root, log);
    }
    bool ok = open(root, password, out, found, work, log);
    // The last test of the password: bytes may pass as a SEQUENCE and still not be a key.
    if (ok && key && !key->loadAnyDer(out, log)) ok = fail(log, "Password may be incorrect.");
    if (!ok) out.secureClear();
    // Handed over after a failure too, with the names found up to then.
    if (protection) *protection = std::move(found);
    return ok;
}

// Draws a new IV and a salt of 8 bytes for each call; the other parameters keep the defaults of
// Pbes2Parameters.
bool getPkcs8Encrypted(const DataBuffer& pkcs8, TextView password, DataBuffer& out, const KeyEncryption& how,
                       LogBase& log) {
    LogContextExitor context(log, "getPkcs8Encrypted");
    Pbes2Parameters parameters;
    parameters.how = how;
    if (!genRandomBytes(size_t(how.ivSize), parameters.iv, log) || !genRandomBytes(8, parameters.salt, log))
        return (out.secureClear(), false);
    return encapsulatePbes2(pkcs8, password, out, parameters, log);
}

namespace {

// Writes the parts in the order in which readKeyDerivation expects them: salt, rounds, then the
// optional key length and PRF.
Asn1::Node keyDerivationAsn(const Pbes2Parameters& parameters) {
    auto values = Asn1::newSequence();
    values->appendPart(Asn1::newOctetString(parameters.salt.bytes()));
    values->appendPart(Asn1::newInteger(parameters.rounds));
    // RC2 keys vary in size, so the length has to be in the file, in bytes: 16 for 128 bits. The
    // other ciphers written here imply it by their OID.
    if (parameters.how.cipherId == CipherId::rc2)
        values->appendPart(Asn1::newInteger(uint32_t(parameters.how.keyBits / 8)));
    // Without a name it is SHA-1.
    const auto prf = std::ranges::find_if(prfs, [&](auto& row) { return parameters.prfHash.equals(row.hashName); });
    if (prf != std::begin(prfs) && prf != std::end(prfs)) {
        auto algorithm = Asn1::newSequence();
        algorithm->appendPart(Asn1::newOid(prf->oid));
        algorithm->appendPart(Asn1::newNull());
        values->appendPart(std::move(algorithm));
    }
    auto function = Asn1::newSequence();
    function->appendPart(Asn1::newOid(pbkdf2Oid));
    function->appendPart(std::move(values));
    return function;
}

Asn1::Node cipherAsn(const Pbes2Parameters& parameters) {
    auto scheme = Asn1::newSequence();
    auto iv = Asn1::newOctetString(parameters.iv.bytes());
    if (parameters.how.cipherId == CipherId::rc2) {
        // The reverse of readCipher: 128 bits are written as 58 and 40 as 160, and a size without
        // a row as itself.
        uint32_t version = uint32_t(parameters.rc2EffectiveBits);
        for (auto& row : rc2Versions)
            if (row.bits == version) {
                version = row.version;
                break;
            }
        auto values = Asn1::newSequence();
        values->appendPart(Asn1::newInteger(version));
        values->appendPart(std::move(iv));
        scheme->appendPart(Asn1::newOid(rc2Oid));
        scheme->appendPart(std::move(values));
        return scheme;
    }
    // Triple DES stands unless an AES row matches both cipher and key size; AES with 256 bits
    // picks the last row.
    const char* oid = tripleDesOid;
    for (auto& cipher : pbes2Ciphers)
        if (cipher.sizeIsFixed && cipher.cipherId == parameters.how.cipherId &&
            int(cipher.keySize) * 8 == parameters.how.keyBits)
            oid = cipher.oid;
    scheme->appendPart(Asn1::newOid(oid));
    scheme->appendPart(std::move(iv));
    return scheme;
}

}  // namespace

// The nesting that openPbes2 takes apart: the PBES2 OID, then a SEQUENCE with key derivation at 0
// and cipher at 1.
Asn1::Node pbes2AlgorithmAsn(const Pbes2Parameters& parameters) {
    auto values = Asn1::newSequence();
    values->appendPart(keyDerivationAsn(parameters));
    values->appendPart(cipherAsn(parameters));
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid(pbes2Oid));
    algorithm->appendPart(std::move(values));
    return algorithm;
}

bool encapsulatePbes2(const DataBuffer& pkcs8, TextView password, DataBuffer& out, const Pbes2Parameters& parameters,
                      LogBase& log) {
    LogContextExitor context(log, "encapsulatePbes2");
    const auto& how = parameters.how;
    if (log.isVerbose()) {
        log.LogDataLong("algorithmId", how.cipherId);
        log.LogDataLong("numBits", how.keyBits);
        log.LogDataUint32("iterationCount", parameters.rounds);
    }
    DataBuffer encrypted, der;
    // Salt, IV, rounds and hash must be the ones that pbes2AlgorithmAsn writes below, or the
    // password would no longer open the result.
    bool ok = Pbes2Encrypt(pkcs8, encrypted, upToZero(password), parameters.prfHash, how.cipherId, how.keyBits,
                           parameters.rc2EffectiveBits, parameters.salt, int(parameters.rounds), parameters.iv, log);
    if (ok) {
        auto root = Asn1::newSequence();
        root->appendPart(pbes2AlgorithmAsn(parameters));
        root->appendPart(Asn1::newOctetString(encrypted.bytes()));
        ok = root->EncodeToDer(der, log);
    }
    // Happens after a failure as well: if the encryption failed, der is still empty, and out
    // doesn't keep earlier content.
    out.takeDb(der);
    return ok;
}

}  // namespace quarvel
