#pragma once

#include <span>
#include <vector>

#include "net/transport/tls/TlsVersions.h"

namespace quarvel {

class LogBase;
class StringBuffer;

enum class TlsKeyExchange : uint8_t { none, rsa, dheRsa, ecdheRsa, ecdheEcdsa, tls13 };
enum class TlsCipherMode : uint8_t { none, cbc, gcm, aead, stream };

// What a cipher of records takes.
struct TlsBulkCipher {
    int id;  // a CipherId
    TlsCipherMode mode;
    uint8_t keyLength;
    uint8_t fixedIvLength;   // from the key block
    uint8_t recordIvLength;  // with each record, from TLS 1.1 on; for CBC it is the block's length
    uint8_t tagLength;
};

struct TlsCipherSuite {
    uint16_t id;
    const char* name;
    TlsKeyExchange keyExchange;
    TlsBulkCipher cipher;
    int macHash;  // a HashId; none where the cipher authenticates by itself
    int prfHash;

    bool isDhe() const { return keyExchange == TlsKeyExchange::dheRsa; }
    bool isEcdhe() const {
        return keyExchange == TlsKeyExchange::ecdheRsa || keyExchange == TlsKeyExchange::ecdheEcdsa;
    }
    bool isGcm() const { return cipher.mode == TlsCipherMode::gcm; }
    // RC4, DES and triple DES
    bool isOutdated() const;
    size_t macLength() const;
    bool fits(TlsVersion version) const;
};

// All that the module knows, the preferred first.
std::span<const TlsCipherSuite> tlsCipherSuites();
// Of a new connection: records pass as they are.
const TlsCipherSuite& tlsNullSuite();
// Null for one that the module doesn't know.
const TlsCipherSuite* findCipherSuiteById(uint16_t id);

// What the setting SslAllowedCiphers says. An empty text, "all" and "best-practices" stand for the whole table, the
// last one without outdated ciphers; else it is a list of names and keywords.
struct TlsAllowedCiphers {
    // The log's options may rule out more: "TLS_NO_GCM", "TLS_NO_DHE", "TLS_NO_ECDHE".
    TlsAllowedCiphers(TextView setting, uint32_t minRsaBitsBefore, LogBase& log);

    std::vector<const TlsCipherSuite*> suites;  // the preferred first
    uint32_t minRsaBits;
    bool secureRenegotiation = false;  // asked for
    bool allowEcdhe = true;

private:
    bool isAllowed(const TlsCipherSuite& suite) const;
    void addList(const StringBuffer& setting, LogBase& log);
    template <class Test>
    void addCipherSuites(Test test);

    bool m_allowGcm = true, m_allowDhe = true;
};

}  // namespace quarvel
