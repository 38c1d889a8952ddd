#pragma once

#include "core/ClsBase.h"
#include "core/ProgressEvent.h"
#include "mail/dkim/DkimSigner.h"

namespace quarvel {

class ClsBinData;
class ClsPrivateKey;

// Signs messages for DKIM and DomainKeys, and checks such signatures.
class ClsDkim final : public ClsBase {
public:
    ClsDkim();

    // The settings of one kind of signature
    enum Kind { dkim, domainKeys };
    template <Kind kind, std::string DkimSettings::*field>
    void get(XString& out) const {
        m_settings.read([&](const Settings& settings) { out.setFromUtf8(settings.of[kind].*field); });
    }
    template <Kind kind, std::string DkimSettings::*field>
    void put(const XString& text) {
        m_settings.change([&](Settings& settings) { settings.of[kind].*field = text.view(); });
    }
    void put_DkimCanon(const XString& form);
    void put_DomainKeyAlg(const XString&) {}  // there is one alone
    int get_DkimBodyLengthCount() const {
        return m_settings.read([](const Settings& settings) { return int(settings.of[dkim].bodyLengthCount); });
    }
    void put_DkimBodyLengthCount(int count) {
        m_settings.change([&](Settings& settings) { settings.of[dkim].bodyLengthCount = count; });
    }
    void get_VerifyInfo(XString& out) const { out = m_verifyInfo.snapshot(); }

    bool DkimSign(ClsBinData& message) { return sign("DkimSign", dkim, message); }
    bool DomainKeySign(ClsBinData& message) { return sign("DomainKeySign", domainKeys, message); }
    bool DkimVerify(int index, ClsBinData& message) { return verify("DkimVerify", dkim, index, message); }
    bool DomainKeyVerify(int index, ClsBinData& message) {
        return verify("DomainKeyVerify", domainKeys, index, message);
    }
    int NumDkimSigs(ClsBinData& message);
    int NumDomainKeySigs(ClsBinData& message);
    bool SetDkimPrivateKey(ClsPrivateKey& key) { return setPrivateKey("SetDkimPrivateKey", dkim, key); }
    bool SetDomainKeyPrivateKey(ClsPrivateKey& key) { return setPrivateKey("SetDomainKeyPrivateKey", domainKeys, key); }
    bool LoadPublicKey(const XString& selector, const XString& domain, const XString& key);
    bool LoadPublicKeyFile(const XString& selector, const XString& domain, const XString& path);
    bool PrefetchPublicKey(const XString& selector, const XString& domain, ProgressEvent* progress);

private:
    bool sign(const char* method, Kind kind, ClsBinData& message);
    bool verify(const char* method, Kind kind, int index, ClsBinData& message);
    bool setPrivateKey(const char* method, Kind kind, ClsPrivateKey& key);
    bool addPublicKey(XString selector, XString domain, const DataBuffer& bytes, LogBase& log);

    struct Settings {
        DkimSettings of[2];
    };
    Guarded<Settings> m_settings;
    Guarded<DkimKeys> m_publicKeys;
    Guarded<XString> m_verifyInfo;
};

}  // namespace quarvel
