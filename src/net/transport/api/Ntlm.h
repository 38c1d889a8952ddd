#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "core/SecureData.h"
#include "crypto/Secrets.h"
#include "net/logins/NtlmLogin.h"

namespace quarvel {

// The three messages of a login with NTLM, for programs that carry them by themselves, on either side. Its methods
// take no time worth a wait, so that all of it is settings.
class ClsNtlm final : public ClsBase {
public:
    void get_ClientChallenge(XString& out) const { getBytes(&NtlmLogin::clientChallenge, out); }
    void put_ClientChallenge(const XString& challenge);
    void get_ServerChallenge(XString& out) const { getBytes(&NtlmLogin::serverChallenge, out); }
    void put_ServerChallenge(const XString& challenge) { putChallenge(&NtlmLogin::serverChallenge, challenge); }
    void get_DnsComputerName(XString& out) const { get(&NtlmTarget::dnsComputer, out); }
    void put_DnsComputerName(const XString& name) { put(&NtlmTarget::dnsComputer, name); }
    void get_DnsDomainName(XString& out) const { get(&NtlmTarget::dnsDomain, out); }
    void put_DnsDomainName(const XString& name) { put(&NtlmTarget::dnsDomain, name); }
    void get_Domain(XString& out) const { get(&NtlmLogin::domain, out); }
    void put_Domain(const XString& name) { put(&NtlmLogin::domain, name); }
    void get_EncodingMode(XString& out) const;
    void put_EncodingMode(const XString& name);
    void get_Flags(XString& out) const;
    void put_Flags(const XString& letters);
    void get_NetBiosComputerName(XString& out) const { get(&NtlmTarget::netBiosComputer, out); }
    void put_NetBiosComputerName(const XString& name) { put(&NtlmTarget::netBiosComputer, name); }
    void get_NetBiosDomainName(XString& out) const { get(&NtlmTarget::netBiosDomain, out); }
    void put_NetBiosDomainName(const XString& name) { put(&NtlmTarget::netBiosDomain, name); }
    int get_NtlmVersion() const;
    void put_NtlmVersion(int version);
    int get_OemCodePage() const;
    void put_OemCodePage(int codePage);
    void get_Password(XString& out) const;
    void put_Password(const XBurnAfterUsing& password);
    void get_TargetName(XString& out) const { get(&NtlmLogin::targetName, out); }
    void put_TargetName(const XString& name) { put(&NtlmLogin::targetName, name); }
    void get_UserName(XString& out) const { get(&NtlmLogin::userName, out); }
    void put_UserName(const XString& name) { put(&NtlmLogin::userName, name); }
    void get_Workstation(XString& out) const { get(&NtlmLogin::workstation, out); }
    void put_Workstation(const XString& name) { put(&NtlmLogin::workstation, name); }

    bool GenType1(XString& out);
    bool GenType2(const XString& type1, XString& out);
    bool GenType3(const XString& type2, XString& out);
    bool ParseType1(const XString& type1, XString& out);
    bool ParseType2(const XString& type2, XString& out);
    bool ParseType3(const XString& type3, XString& out);
    bool LoadType3(const XString& type3);
    bool CompareType3(const XString& type3a, const XString& type3b);
    bool SetFlag(const XString& letter, bool on);

private:
    struct State {
        NtlmLogin login;  // without its password
        mutable SecretBytes passwordKey;
        qvSecureString password;
        int encoding = 1;

        void decode(const XString& text, DataBuffer& out, LogBase& log) const;
        void encode(const DataBuffer& bytes, XString& out) const;
    };

    void get(XString NtlmLogin::*field, XString& out) const;
    void put(XString NtlmLogin::*field, const XString& value);
    void get(XString NtlmTarget::*field, XString& out) const;
    void put(XString NtlmTarget::*field, const XString& value);
    void getBytes(DataBuffer NtlmLogin::*field, XString& out) const;
    void putChallenge(DataBuffer NtlmLogin::*field, const XString& text);
    template <class Message, class... Settings>
    bool parse(const char* method, const XString& text, XString& out, const Settings&... settings);

    Guarded<State> m_state;
};

}  // namespace quarvel
