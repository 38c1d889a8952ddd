#pragma once

#include "pki/x509/CertificateIndex.h"
#include "tokens/pkcs11/Pkcs11Module.h"

namespace quarvel {

// A session with a token: its certificates, and signatures by the keys that never leave it. Certificates that come from
// here hold the session, and the last one who does closes it. Threads share it.
//
// A login holds for the whole process, and so does its end: another session may take it away.
class TokenSession final : public Pkcs11Session {
public:
    // Slot -1 is the first one with a token.
    static Ref<TokenSession> open(Ref<Pkcs11Module> module, int slotId, bool readWrite, LogBase& log);
    ~TokenSession() override;

    // Certificates that still hold the session sign no more.
    bool close(LogBase& log);

    static constexpr int securityOfficer = 0, normalUser = 1, contextSpecific = 2;
    // A PIN may also be a JSON object that has one for each role: {"user": "1234", "admin": "…"}. A PIN for any other
    // role is asked for between the two steps of a signature. "force" logs in again.
    bool pkcs11Login(int userType, TextView pin, bool force, LogBase& log) override;
    // Ends the login of the whole process: nobody but an application asks for that.
    bool pkcs11Logout(LogBase& log);
    bool isUserLoggedIn() const override { return m_userLoggedIn; }
    void forgetLogin() override { m_userLoggedIn = false; }
    uint32_t lastResult() const override { return m_lastResult; }

    // All certificates on the token, in its order. Each knows the way to its key, if there is one and the user is
    // logged in.
    bool findAllCerts(CertificateIndex::List& out, LogBase& log);

    // The key's number is this session's own, as findAllCerts gave it to the certificate: it outlives logins.
    bool pkcs11_sign(uint64_t keyNumber, const DataBuffer& data, DataBuffer& signature, const SignSettings& settings,
                     LogBase& log) override;

private:
    // Grows whenever a login of this process may have begun or ended.
    static uint64_t loginCount();

    // A private key on the token. Its handle dies with the login.
    struct Key {
        CK_OBJECT_HANDLE handle = 0;
        CK_KEY_TYPE type = 0;
        DataBuffer id, subject, modulus;
    };
    // What tells the key of a certificate.
    struct Wanted {
        CK_KEY_TYPE type = 0;
        DataBuffer id, subject, modulus;
        bool onlyCertificate = false;
        bool wantsPin = false;  // for each signature, as it turned out
        bool operator==(const Wanted& other) const;
    };

    bool isOpen(LogBase& log) const;
    bool note(CK_RV result);  // whether it is success
    bool login(int userType, TextView pin, bool& alreadyLoggedIn, LogBase& log);
    bool loginRoles(int userType, TextView pins, bool& isJson, LogBase& log);
    bool findObjects(std::span<CK_ATTRIBUTE> pattern, std::vector<CK_OBJECT_HANDLE>& out, LogBase& log);
    CK_RV getAttribute(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type, DataBuffer& out) const;
    bool readKeys(LogBase& log);
    CK_OBJECT_HANDLE findKey(const Wanted& wanted, LogBase& log);
    // 0 for a certificate without a key here
    uint64_t keyNumberOf(const Certificate& certificate, const DataBuffer& id, bool onlyCertificate, int& keyType,
                         int& keyBits, LogBase& log);
    bool beginSignature(const Wanted& key, CK_MECHANISM& mechanism, LogBase& log);
    bool loginForSignature(bool wantsPin, LogBase& log);
    CK_RV finishSignature(DataBuffer& input, DataBuffer& signature);  // replaces it

    Ref<Pkcs11Module> m_module;
    CK_SESSION_HANDLE m_session = 0;
    bool m_open = false;
    bool m_wantsPinAfterStart = false;  // of a signature
    std::atomic<bool> m_userLoggedIn{false}, m_officerLoggedIn{false};
    std::atomic<uint32_t> m_lastResult{0};
    XBurnAfterUsing m_userPin, m_contextPin;

    std::vector<Key> m_keys;
    uint64_t m_keysOfLogin = 0;  // 0: not read yet
    std::vector<Wanted> m_wanted;
};

}  // namespace quarvel
