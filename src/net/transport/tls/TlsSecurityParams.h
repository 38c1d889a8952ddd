#pragma once

#include <memory>
#include <span>

#include "crypto/Secrets.h"
#include "crypto/cipher/Crypt.h"
#include "net/transport/tls/TlsCipherSuites.h"

namespace quarvel {

enum class TlsContentType : uint8_t { changeCipherSpec = 20, alert = 21, handshake = 22, applicationData = 23 };

// What the key schedule makes for one direction. The IV is the fixed part of each record's.
struct TlsKeys {
    SecretBytes mac, cipher, iv;
};

// How the records of one direction are protected, and the number of the next one. Without keys they pass as they are.
class TlsSecurityParams {
public:
    using Bytes = std::span<const uint8_t>;
    static constexpr size_t headerSize = 5, maxPlainText = 16384;

    TlsSecurityParams() = default;
    // Null, and a line in the log, when the keys don't fit the suite.
    static std::unique_ptr<TlsSecurityParams> create(bool encrypting, TlsVersion version, const TlsCipherSuite& suite,
                                                     TlsKeys keys, LogBase& log);

    bool isActive() const { return m_cipher != nullptr; }
    // Whether what came before changes how a record is encrypted: then none can be taken back.
    bool chainsRecords() const;
    // The record encrypted last went nowhere: its number is free again.
    void takeBack() { --m_sequence; }

    // Appends a whole record. The version is the header's; protected records have that of the keys.
    bool encryptRecord(TlsContentType type, TlsVersion version, Bytes data, DataBuffer& out, LogBase& log);
    // Appends the plain text of a record, given with its header. In TLS 1.3 the type changes to the one inside. On
    // failure, which is the same for every cause, nothing is appended.
    bool decryptRecord(Bytes record, TlsContentType& type, DataBuffer& out, LogBase& log);

private:
    // Type and version of a record stand in the first three bytes of its header.
    bool encryptFragment(Bytes header, Bytes data, DataBuffer& out, LogBase& log);
    bool decryptFragment(Bytes header, Bytes fragment, DataBuffer& out, LogBase& log);
    bool checkMacAndPadding(Bytes header, size_t start, DataBuffer& out, LogBase& log) const;

    bool authenticates() const { return m_suite->cipher.tagLength != 0; }
    size_t explicitIvLength() const;
    bool beginAead(bool encrypting, Bytes header, const uint8_t* explicitIv, size_t textSize, LogBase& log);
    bool endAead(bool encrypting, LogBase& log);
    void computeRecordMac(Bytes header, Bytes data, uint8_t* out) const;
    void ssl3Mac(Bytes header, Bytes data, uint8_t* out) const;
    void evenOutMac(size_t size, size_t longest) const;

    TlsVersion m_version = TlsVersion::none;
    const TlsCipherSuite* m_suite = &tlsNullSuite();
    SecretBytes m_macKey, m_fixedIv;
    SecretBytes m_end;  // of the text being encrypted, with what follows it
    uint64_t m_sequence = 0;
    std::unique_ptr<_qvCrypt> m_cipher;
    _qvSymSettings m_settings;
    _qvCryptContext m_context;
};

}  // namespace quarvel
