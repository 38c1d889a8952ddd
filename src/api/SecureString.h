#pragma once

#include "core/ClsBase.h"
#include "core/SecureData.h"
#include "crypto/Secrets.h"

namespace quarvel {

class ClsStringBuilder;

// A text that stays in memory only enciphered. It is deciphered for the moment that needs it, into memory that is
// wiped.
class ClsSecureString final : public ClsBase {
public:
    size_t getHeapSize() const override { return m_size; }

    // For other classes that take a secret.
    bool getSecureString(XString& out, LogBase& log);
    bool getSecData(DataBuffer& out, LogBase& log);
    bool appendStr(TextView text, LogBase& log);

    void get_MaintainHash(XString& out) const;
    void put_MaintainHash(const XString& name);
    bool get_ReadOnly() const { return m_readOnly; }
    void put_ReadOnly(bool readOnly) { m_readOnly = readOnly; }

    bool Access(XString& out);
    bool Append(const XBurnAfterUsing& text);
    bool AppendSb(ClsStringBuilder& text);
    bool AppendSecure(ClsSecureString& text);
    bool HashVal(const XString& encoding, XString& out);
    bool LoadFile(const XString& path, const XString& charset);
    bool SecStrEquals(ClsSecureString& other);
    bool VerifyHash(const XString& hash, const XString& encoding);

private:
    bool store(const XString& text, LogBase& log);
    void updateHash(const DataBuffer& text);

    SecretBytes m_key;
    qvSecureString m_text;
    size_t m_size = 0;
    StringBuffer m_hashName;
    int m_hashId = 0;  // 0: no digest is kept
    SecretBytes m_hash;
    std::atomic<bool> m_readOnly{false};
};

}  // namespace quarvel
