/*
 * Keeps the table of cipher suites and turns the setting of allowed ciphers into an ordered list
 * of pointers into it. The constructor either walks the table as a whole or hands the text to
 * addList(), which goes through the items and lets addCipherSuites() pick the rows for each.
 * Either way isAllowed() holds back what the log's options rule out, so those flags must be set
 * before the first suite is picked. The pointers lead into static constant data, so nobody has to
 * free them.
 */
#include "net/transport/tls/TlsCipherSuites.h"

#include <algorithm>

#include "core/PtrArray.h"
#include "crypto/cipher/SymSettings.h"
#include "crypto/hash/HashNames.h"
#include "net/transport/tls/TlsLog.h"

namespace quarvel {

namespace {

using enum TlsKeyExchange;
// In the rows below, the hash before the last is for the record's MAC and the last one for
// deriving keys. They differ: 0x002F authenticates with SHA-1 but derives with SHA-256 under TLS
// 1.2. Here aead means that there is no MAC of its own.
constexpr int aead = HashId::none, sha1 = HashId::sha1, md5 = HashId::md5, sha256 = HashId::sha256,
              sha384 = HashId::sha384;

// The numbers are the lengths of key, fixed IV, IV in each record, and tag. For GCM 4 bytes from
// the key block and 8 from the record make up the nonce of 12.
constexpr TlsBulkCipher aes128Gcm{CipherId::aes, TlsCipherMode::gcm, 16, 4, 8, 16};
constexpr TlsBulkCipher aes256Gcm{CipherId::aes, TlsCipherMode::gcm, 32, 4, 8, 16};
// The whole nonce of 12 bytes rests on the fixed IV, so a record carries none.
constexpr TlsBulkCipher chacha20{CipherId::chacha, TlsCipherMode::aead, 32, 12, 0, 16};
// CBC has no tag, since a MAC protects the record. Both IV lengths equal the cipher's block: 16
// for AES, 8 for DES and triple DES.
constexpr TlsBulkCipher aes128{CipherId::aes, TlsCipherMode::cbc, 16, 16, 16, 0};
constexpr TlsBulkCipher aes256{CipherId::aes, TlsCipherMode::cbc, 32, 16, 16, 0};
constexpr TlsBulkCipher tripleDes{CipherId::tripleDes, TlsCipherMode::cbc, 24, 8, 8, 0};
constexpr TlsBulkCipher des{CipherId::des, TlsCipherMode::cbc, 8, 8, 8, 0};
constexpr TlsBulkCipher rc4{CipherId::arc4, TlsCipherMode::stream, 16, 0, 0, 0};

// The order matters: "all" and "best-practices" take the rows from top to bottom, and a keyword
// takes its matches in the same order. A new row belongs where its preference is, not at the end.
constexpr TlsCipherSuite suites[] = {
    {0x1301, "TLS_AES_128_GCM_SHA256", tls13, aes128Gcm, aead, sha256},
    {0x1303, "TLS_CHACHA20_POLY1305_SHA256", tls13, chacha20, aead, sha256},
    {0x1302, "TLS_AES_256_GCM_SHA384", tls13, aes256Gcm, aead, sha384},
    {0xC02B, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256", ecdheEcdsa, aes128Gcm, aead, sha256},
    {0xCCA8, "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256", ecdheRsa, chacha20, aead, sha256},
    {0xCCA9, "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256", ecdheEcdsa, chacha20, aead, sha256},
    {0xCCAA, "TLS_DHE_RSA_WITH_CHACHA20_POLY1305_SHA256", dheRsa, chacha20, aead, sha256},
    {0xC013, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA", ecdheRsa, aes128, sha1, sha256},
    {0x0033, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA", dheRsa, aes128, sha1, sha256},
    {0x002F, "TLS_RSA_WITH_AES_128_CBC_SHA", rsa, aes128, sha1, sha256},
    {0xC014, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA", ecdheRsa, aes256, sha1, sha256},
    {0x0039, "TLS_DHE_RSA_WITH_AES_256_CBC_SHA", dheRsa, aes256, sha1, sha256},
    {0x0035, "TLS_RSA_WITH_AES_256_CBC_SHA", rsa, aes256, sha1, sha256},
    {0xC027, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA256", ecdheRsa, aes128, sha256, sha256},
    {0x0067, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA256", dheRsa, aes128, sha256, sha256},
    {0x003C, "TLS_RSA_WITH_AES_128_CBC_SHA256", rsa, aes128, sha256, sha256},
    {0x006B, "TLS_DHE_RSA_WITH_AES_256_CBC_SHA256", dheRsa, aes256, sha256, sha256},
    {0x003D, "TLS_RSA_WITH_AES_256_CBC_SHA256", rsa, aes256, sha256, sha256},
    {0xC028, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA384", ecdheRsa, aes256, sha384, sha384},
    {0xC02F, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", ecdheRsa, aes128Gcm, aead, sha256},
    {0x009E, "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256", dheRsa, aes128Gcm, aead, sha256},
    {0x009C, "TLS_RSA_WITH_AES_128_GCM_SHA256", rsa, aes128Gcm, aead, sha256},
    {0xC030, "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384", ecdheRsa, aes256Gcm, aead, sha384},
    {0x009F, "TLS_DHE_RSA_WITH_AES_256_GCM_SHA384", dheRsa, aes256Gcm, aead, sha384},
    {0x009D, "TLS_RSA_WITH_AES_256_GCM_SHA384", rsa, aes256Gcm, aead, sha384},
    // A second time, among its like: a ClientHello has had it twice ever since.
    {0xC02B, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256", ecdheEcdsa, aes128Gcm, aead, sha256},
    {0xC009, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA", ecdheEcdsa, aes128, sha1, sha256},
    {0xC023, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA256", ecdheEcdsa, aes128, sha256, sha256},
    {0xC00A, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA", ecdheEcdsa, aes256, sha1, sha256},
    {0xC024, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA384", ecdheEcdsa, aes256, sha384, sha384},
    {0xC02C, "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384", ecdheEcdsa, aes256Gcm, aead, sha384},
    {0xC012, "TLS_ECDHE_RSA_WITH_3DES_EDE_CBC_SHA", ecdheRsa, tripleDes, sha1, sha256},
    {0x0016, "TLS_DHE_RSA_WITH_3DES_EDE_CBC_SHA", dheRsa, tripleDes, sha1, sha256},
    {0x000A, "TLS_RSA_WITH_3DES_EDE_CBC_SHA", rsa, tripleDes, sha1, sha256},
    {0xC011, "TLS_ECDHE_RSA_WITH_RC4_128_SHA", ecdheRsa, rc4, sha1, sha256},
    {0x0005, "TLS_RSA_WITH_RC4_128_SHA", rsa, rc4, sha1, sha256},
    {0x0004, "TLS_RSA_WITH_RC4_128_MD5", rsa, rc4, md5, sha256},
    {0x0015, "TLS_DHE_RSA_WITH_DES_CBC_SHA", dheRsa, des, sha1, sha256},
    {0x0009, "TLS_RSA_WITH_DES_CBC_SHA", rsa, des, sha1, sha256},
};

// Stands outside the table, so that no setting can pick it and findCipherSuiteById(0) gives null.
constexpr TlsCipherSuite nullSuite{0, "NULL", none, {CipherId::none, TlsCipherMode::none, 0, 0, 0, 0}, aead, sha256};

// Words that stand for all suites with a cipher and a key length, in this order.
constexpr struct {
    TextView name;
    int cipher, keyLength;
} cipherKeywords[] = {
    {"RC4", CipherId::arc4, 16},       {"ARC4", CipherId::arc4, 16},          {"ARCFOUR", CipherId::arc4, 16},
    {"3DES", CipherId::tripleDes, 24}, {"3DES-CBC", CipherId::tripleDes, 24}, {"AES", CipherId::aes, 32},
    {"AES", CipherId::aes, 16},        {"AES128", CipherId::aes, 16},         {"AES128-CBC", CipherId::aes, 16},
    {"AES256", CipherId::aes, 32},     {"AES256-CBC", CipherId::aes, 32},
};
// These pick no suites; they only set the smallest RSA key that is accepted.
constexpr struct {
    TextView name;
    uint32_t bits;
} rsaKeywords[] = {{"RSA512", 512}, {"RSA1024", 1024}, {"RSA2048", 2048}};

}  // namespace

bool TlsCipherSuite::isOutdated() const {
    return cipher.id == CipherId::arc4 || cipher.id == CipherId::des || cipher.id == CipherId::tripleDes;
}

// Suites without a MAC of their own answer 0, and hashLen() isn't asked about them.
size_t TlsCipherSuite::macLength() const { return macHash == HashId::none ? 0 : hashLen(macHash); }

// TLS 1.3 suites and the older ones exclude each other: 0x1301 fits TLS 1.3 alone, and no other
// kind fits it.
bool TlsCipherSuite::fits(TlsVersion version) const {
    if (keyExchange == tls13 || version == TlsVersion::tls13)
        return keyExchange == tls13 && version == TlsVersion::tls13;
    // What remains is below TLS 1.3. Suites with an AEAD cipher or a SHA-2 MAC came with TLS 1.2,
    // so 0xC02F and 0x003C fit that version and nothing older.
    if (macHash != HashId::sha1 && macHash != HashId::md5) return version == TlsVersion::tls12;
    // SHA-1 and MD5 suites fit the older versions too, but ECDHE needs at least TLS 1.0: 0x002F
    // fits SSL 3.0, 0xC013 doesn't.
    return !isEcdhe() || version >= TlsVersion::tls10;
}

std::span<const TlsCipherSuite> tlsCipherSuites() { return suites; }
const TlsCipherSuite& tlsNullSuite() { return nullSuite; }

const TlsCipherSuite* findCipherSuiteById(uint16_t id) {
    // Gives the first row with the id. The id that stands twice has equal rows, so it makes no
    // difference which one is found.
    const auto found = std::ranges::find(suites, id, &TlsCipherSuite::id);
    return found == std::end(suites) ? nullptr : found;
}

TlsAllowedCiphers::TlsAllowedCiphers(TextView setting, uint32_t minRsaBitsBefore, LogBase& log)
    : minRsaBits(minRsaBitsBefore),
      allowEcdhe(!log.options().contains("TLS_NO_ECDHE")),
      m_allowGcm(!log.options().contains("TLS_NO_GCM")),
      m_allowDhe(!log.options().contains("TLS_NO_DHE")) {
    StringBuffer text;
    text.append(setting);
    text.trim();
    const bool bestPractices = text.equalsNoCase("best-practices");
    // "all" and "best-practices" count only as the whole text. As one item among others they go to
    // addList(), which logs them as unrecognized.
    if (!text.isEmpty() && !bestPractices && !text.equalsNoCase("all")) {
        addList(text, log);
        return;
    }
    logTls(log, bestPractices ? "Using best-practices for TLS cipher suites."
                              : "Allowing all default SSL/TLS cipher suites.");
    if (bestPractices) {
        minRsaBits = 1024;
        secureRenegotiation = true;
    }
    // Rows are taken without a look for duplicates, so the suite that stands twice in the table
    // gets into the list twice, unlike in addCipherSuites().
    for (const TlsCipherSuite& suite : tlsCipherSuites())
        if (isAllowed(suite) && !(bestPractices && suite.isOutdated())) suites.push_back(&suite);
}

// The test for GCM looks at the cipher's mode and so reaches TLS 1.3 as well: "TLS_NO_GCM" drops
// 0x1301 and 0x1302 and leaves 0x1303.
bool TlsAllowedCiphers::isAllowed(const TlsCipherSuite& suite) const {
    return (!suite.isDhe() || m_allowDhe) && (!suite.isEcdhe() || allowEcdhe) && (!suite.isGcm() || m_allowGcm);
}

// Adds those that pass the test and stand in the list not yet.
template <class Test>
void TlsAllowedCiphers::addCipherSuites(Test test) {
    for (const TlsCipherSuite& suite : tlsCipherSuites()) {
        // Compared by id, so overlapping items do no harm: in "AES128,GCM" the second adds just
        // those GCM suites that the first didn't. A suite keeps the place where it was first
        // named.
        const bool listed = std::ranges::find(suites, suite.id, &TlsCipherSuite::id) != suites.end();
        if (!listed && isAllowed(suite) && test(suite)) suites.push_back(&suite);
    }
}

// The order of the items becomes the order of preference: "AES128,AES256" puts each suite with a
// 16-byte key before those with 32 bytes, while "AES" alone does the reverse.
void TlsAllowedCiphers::addList(const StringBuffer& setting, LogBase& log) {
    if (log.isVerbose()) log.LogData("allowedTlsCiphers", setting);
    uint32_t smallestRsaBits = 0;
    ExtPtrArraySb items;
    setting.splitAndTrim(items, ',', false, false);
    for (int i = 0; i < items.getSize(); ++i) {
        const StringBuffer& item = *items.sbAt(i);
        bool known = false;
        // The loop goes on after a match, because "AES" has two rows, for 32 and for 16 bytes.
        for (const auto& [name, cipher, keyLength] : cipherKeywords) {
            if (!item.equalsNoCase(name)) continue;
            addCipherSuites([cipher = cipher, keyLength = keyLength](const TlsCipherSuite& suite) {
                return suite.cipher.id == cipher && suite.cipher.keyLength == keyLength;
            });
            known = true;
        }
        for (const auto& [name, bits] : rsaKeywords) {
            if (!item.equalsNoCase(name)) continue;
            // Zero means that no RSA keyword has come yet. Of several the smallest wins:
            // "RSA2048,RSA1024" gives 1024.
            smallestRsaBits = smallestRsaBits ? std::min(smallestRsaBits, bits) : bits;
            known = true;
        }
        if (item.beginsWithNoCase("TLS_")) {
            addCipherSuites([&](const TlsCipherSuite& suite) { return item.equalsNoCase(suite.name); });
        } else if (item.equalsNoCase("GCM")) {
            addCipherSuites([](const TlsCipherSuite& suite) { return suite.isGcm(); });
        } else if (item.equalsNoCase("secure-renegotiation") || item.equalsNoCase("secureRenegotiate")) {
            secureRenegotiation = true;
        } else if (!known) {
            // An unknown item is logged and passed over; the rest of the list still counts.
            log.LogDataSb("unrecognizedAllowedCipher", item);
        }
    }
    // Without an RSA keyword the minimum handed to the constructor stays. "RSA2048" alone sets it
    // to 2048 and leaves the list of suites empty, which the next line logs.
    if (smallestRsaBits) minRsaBits = smallestRsaBits;
    if (suites.empty()) log.LogInfo("The allowed ciphers name no cipher suite that is known here.");
}

}  // namespace quarvel
