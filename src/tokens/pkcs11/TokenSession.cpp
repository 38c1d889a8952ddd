#include "tokens/pkcs11/TokenSession.h"

#include <algorithm>

#include "crypto/hash/HashNames.h"
#include "crypto/pk/RsaEngine.h"
#include "json/api/JsonObject.h"

namespace quarvel {

namespace {

std::atomic<uint64_t> loginsOfProcess{1};

// Whether the token has ended a session by itself, as when it's pulled out.
bool isGone(CK_RV result) {
    return result == CKR_SESSION_HANDLE_INVALID || result == CKR_SESSION_CLOSED || result == CKR_DEVICE_REMOVED ||
           result == CKR_TOKEN_NOT_PRESENT;
}

bool isRefusedPin(CK_RV result) { return result >= CKR_PIN_INCORRECT && result <= CKR_PIN_LOCKED; }

}  // namespace

uint64_t TokenSession::loginCount() { return loginsOfProcess; }

Ref<TokenSession> TokenSession::open(Ref<Pkcs11Module> module, int slotId, bool readWrite, LogBase& log) {
    LogContextExitor context(log, "openPkcs11Session");
    CK_SLOT_ID slot = CK_SLOT_ID(slotId);
    if (slotId < 0) {
        constexpr size_t maxSlots = 1000;
        std::vector<CK_SLOT_ID> slots;
        if (module->getSlots(true, maxSlots, slots, log) && slots.empty()) log.LogError("Unexpected slot count.");
        if (slots.empty()) return (log.LogError("Failed to get the first slot ID"), nullptr);
        slot = slots[0];
    }
    log.LogDataInt64("slotId", int64_t(slot));
    log.LogDataBool("readWrite", readWrite);

    auto session = makeRef<TokenSession>();
    const CK_FLAGS flags = CKF_SERIAL_SESSION | (readWrite ? CKF_RW_SESSION : 0);
    const CK_RV result =
        module->call(&CK_FUNCTION_LIST::C_OpenSession, slot, flags, nullptr, nullptr, &session->m_session);
    if (result != CKR_OK) return (failPkcs11(log, "C_OpenSession failed.", result), nullptr);
    session->m_wantsPinAfterStart = module->description().beginsWithUtf8("Portugal eID", false);
    session->m_module = std::move(module);
    session->m_open = true;
    return session;
}

TokenSession::~TokenSession() {
    LogNull quiet;
    if (m_open) close(quiet);
}

bool TokenSession::isOpen(LogBase& log) const { return m_open || fail(log, "No PKCS11 session is open."); }

bool TokenSession::note(CK_RV result) {
    m_lastResult = uint32_t(result);
    if (result == CKR_USER_NOT_LOGGED_IN) m_userLoggedIn = false;
    return result == CKR_OK;
}

bool TokenSession::close(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "closePkcs11Session");
    if (!isOpen(log)) return false;
    const CK_RV result = m_module->call(&CK_FUNCTION_LIST::C_CloseSession, m_session);
    if (!note(result) && !isGone(result)) return failPkcs11(log, "C_CloseSession failed.", result);
    m_open = m_userLoggedIn = m_officerLoggedIn = false;
    // Certificates may hold the session for long.
    m_userPin.secureClear();
    m_contextPin.secureClear();
    ++loginsOfProcess;  // the last session on a token ends the login
    return true;
}

bool TokenSession::pkcs11Login(int userType, TextView pin, bool force, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "pkcs11Login");
    if (userType < 0) userType = normalUser;
    if (!isOpen(log)) return false;
    if (m_userLoggedIn || m_officerLoggedIn) {
        CK_SESSION_INFO info{};
        const CK_RV result = m_module->call(&CK_FUNCTION_LIST::C_GetSessionInfo, m_session, &info);
        if (isGone(result)) return failPkcs11(log, "The PKCS11 session has ended.", result);
        // Another session may have ended the login.
        if (result == CKR_OK && (info.state == CKS_RO_PUBLIC_SESSION || info.state == CKS_RW_PUBLIC_SESSION))
            m_userLoggedIn = m_officerLoggedIn = false;
    }
    if (!force && userType == normalUser && m_userLoggedIn)
        return fail(log, "User already logged in.  Must first logout.");
    if (!force && userType == securityOfficer && m_officerLoggedIn)
        return fail(log, "Security officer already logged in.  Must first logout.");
    if (pin.isNone()) return fail(log, "Null PIN.");

    bool isJson = false;
    if (pin.view().starts_with('{') && pin.view().ends_with('}')) {
        const bool success = loginRoles(userType, pin, isJson, log);
        if (isJson && !success) return false;
    }
    if (!isJson) {
        if (userType > contextSpecific) userType = normalUser;
        bool alreadyLoggedIn = false;
        if (!login(userType, pin, alreadyLoggedIn, log)) return false;
        if (userType == normalUser && (!alreadyLoggedIn || m_userPin.isEmpty())) m_userPin.setFromUtf8(pin);
    }
    if (userType == normalUser) m_userLoggedIn = true;
    if (userType == securityOfficer) m_officerLoggedIn = true;
    return true;
}

bool TokenSession::login(int userType, TextView pin, bool& alreadyLoggedIn, LogBase& log) {
    log.LogDataLong("userType", userType);
    auto* bytes = reinterpret_cast<unsigned char*>(const_cast<char*>(pin.data()));  // the module only reads them
    const CK_RV result =
        m_module->call(&CK_FUNCTION_LIST::C_Login, m_session, CK_USER_TYPE(userType), bytes, pin.size());
    alreadyLoggedIn = result == CKR_USER_ALREADY_LOGGED_IN;
    if (isRefusedPin(result)) m_userPin.secureClear();  // a few wrong ones block a card
    if (!note(result) && !alreadyLoggedIn) return failPkcs11(log, "C_Login failed.", result);
    if (alreadyLoggedIn)
        log.LogError("C_Login -- already logged in.");  // the token has not looked at the PIN
    else if (userType != contextSpecific)
        ++loginsOfProcess;
    return true;
}

bool TokenSession::loginRoles(int userType, TextView pins, bool& isJson, LogBase& log) {
    const auto json = makeRef<ClsJsonObject>();
    LogNull quiet;
    const int count = json->loadJson(pins, quiet) ? json->get_Size() : 0;
    isJson = count > 0;
    for (int i = 0; i < count; ++i) {  // none: the text is one plain PIN
        XString role;
        XBurnAfterUsing pin;
        json->NameAt(i, role);
        json->memberValueText(i, pin.getUtf8SbRw());
        if (role.equalsIgnoreCaseUsAscii("so")) role.setFromUtf8("admin");
        log.LogDataX("role", role);
        const int type = role.equalsUtf8("user")    ? normalUser
                         : role.equalsUtf8("admin") ? securityOfficer
                                                    : contextSpecific;
        if (type == contextSpecific) m_contextPin.copyFromX(pin);
        if (type != std::min<int>(userType, contextSpecific)) continue;
        bool alreadyLoggedIn = false;
        if (!login(type, pin, alreadyLoggedIn, log)) return false;
        if (type == normalUser && (!alreadyLoggedIn || m_userPin.isEmpty())) m_userPin.copyFromX(pin);
        if (!alreadyLoggedIn) log.LogInfo("PIN authentication succeeded for the role.");
    }
    return true;
}

bool TokenSession::pkcs11Logout(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "pkcs11Logout");
    if (!isOpen(log)) return false;
    if (!m_userLoggedIn && !m_officerLoggedIn) return fail(log, "Not logged in.");
    const CK_RV result = m_module->call(&CK_FUNCTION_LIST::C_Logout, m_session);
    if (!note(result)) return failPkcs11(log, "C_Logout failed.", result);
    m_userLoggedIn = m_officerLoggedIn = false;
    ++loginsOfProcess;
    return true;
}

// Signatures

namespace {

constexpr size_t usualSignatureSize = 2048;  // bytes

struct PssHash {
    int hashId;
    CK_RSA_PKCS_PSS_PARAMS params;
};
constexpr PssHash pssHashes[] = {
    {HashId::sha256, {CKM_SHA256, CKG_MGF1_SHA256, 32}},
    {HashId::sha1, {CKM_SHA_1, CKG_MGF1_SHA1, 20}},
    {HashId::sha384, {CKM_SHA384, CKG_MGF1_SHA384, 48}},
    {HashId::sha512, {CKM_SHA512, CKG_MGF1_SHA512, 64}},
    {HashId::sha3_256, {0x2B0, 7, 32}},
    {HashId::sha3_384, {0x2C0, 8, 48}},
    {HashId::sha3_512, {0x2D0, 9, 64}},
};

// SHA-256 for every other one
CK_RSA_PKCS_PSS_PARAMS pssParams(int hashId) {
    const auto at = std::find_if(std::begin(pssHashes), std::end(pssHashes),
                                 [&](const PssHash& entry) { return entry.hashId == hashId; });
    return at == std::end(pssHashes) ? pssHashes[0].params : at->params;
}

}  // namespace

bool TokenSession::pkcs11_sign(uint64_t keyNumber, const DataBuffer& data, DataBuffer& signature,
                               const SignSettings& settings, LogBase& log) {
    LogContextExitor context(log, "pkcs11_sign");
    signature.clear();
    m_lastResult = CKR_OK;
    log.LogDataLong("certKeyType", settings.keyType);

    CK_MECHANISM mechanism{};
    CK_RSA_PKCS_PSS_PARAMS pss = pssParams(settings.pssHashId);
    const bool isRsa = settings.keyType == _qvPublicKey::rsa;
    if (isRsa && settings.pss)
        mechanism = {CKM_RSA_PKCS_PSS, &pss, sizeof pss};
    else if (isRsa)
        mechanism.mechanism = CKM_RSA_PKCS;
    else if (settings.keyType == _qvPublicKey::ecc)
        mechanism.mechanism = CKM_ECDSA;
    else if (settings.keyType == _qvPublicKey::dsa)
        mechanism.mechanism = CKM_DSA;
    else
        return fail(log, "PKCS11 signing not supported for this key type");

    DataBuffer input;
    if (isRsa && !settings.pss && settings.asnEncode) {
        if (!Rsa2::makeDigestInfo(data.bytes(), settings.hashId, input, log)) return false;
    } else {
        input.append(data.bytes());
    }

    // Others who share the token wait until the signature is there.
    CritSecExitor lock(this);
    if (!isOpen(log)) return false;
    if (!keyNumber || keyNumber > m_wanted.size()) return fail(log, "No PKCS11 private key handle.");
    Wanted& key = m_wanted[keyNumber - 1];
    CK_RV result = CKR_OK;
    const auto sign = [&] {
        if (!beginSignature(key, mechanism, log)) return false;
        const bool allowed = loginForSignature(key.wantsPin, log);
        result = finishSignature(input, signature);  // this also ends one that nobody allowed
        key.wantsPin = key.wantsPin && allowed;
        return allowed;
    };
    if (!sign()) return false;
    if (result == CKR_USER_NOT_LOGGED_IN && !key.wantsPin && m_contextPin.isEmpty()) {
        // A key that wants the PIN for each signature says so only now, and the module may have ended the login.
        log.LogInfo("The key may want its PIN for each signature.");
        const XBurnAfterUsing pin(m_userPin);
        bool alreadyLoggedIn = false;
        key.wantsPin = !pin.isEmpty();
        if (key.wantsPin && !(login(normalUser, pin, alreadyLoggedIn, log) && sign())) return false;
    }
    if (!note(result)) {
        failPkcs11(log, "C_Sign failed.", result);
        if (result == CKR_FUNCTION_FAILED && settings.hashId != HashId::sha1) {
            StringBuffer hash;
            hashIdToDisplayName(settings.hashId, hash);
            log.LogInfo("Try using SHA1 instead of " + std::string(hash.view()));
        }
        return false;
    }
    log.LogDataInt64("sigSize", int64_t(signature.getSize()));
    return true;
}

CK_RV TokenSession::finishSignature(DataBuffer& input, DataBuffer& signature) {
    const auto sign = [&](CK_ULONG room, CK_ULONG& size) {
        size = room;
        const CK_RV result = m_module->call(&CK_FUNCTION_LIST::C_Sign, m_session, input.getData(), input.getSize(),
                                            signature.getAppendPtr(room), &size);
        return result == CKR_OK && size > room ? CKR_GENERAL_ERROR : result;
    };
    signature.clear();
    CK_ULONG size = 0;
    CK_RV result = sign(usualSignatureSize, size);
    if (result == CKR_BUFFER_TOO_SMALL && size > usualSignatureSize && size <= 16 * usualSignatureSize)
        result = sign(size, size);
    if (result == CKR_OK) signature.addToSize(size);
    return result;
}

bool TokenSession::beginSignature(const Wanted& key, CK_MECHANISM& mechanism, LogBase& log) {
    for (int attempt = 1;; ++attempt) {
        const CK_OBJECT_HANDLE handle = findKey(key, log);
        if (!handle) {
            note(CKR_USER_NOT_LOGGED_IN);  // then nobody sees a private key
            return fail(log, "The token shows no such private key now.");
        }
        const CK_RV result = m_module->call(&CK_FUNCTION_LIST::C_SignInit, m_session, &mechanism, handle);
        if (note(result)) return true;
        const bool isDead = result == CKR_OBJECT_HANDLE_INVALID || result == CKR_KEY_HANDLE_INVALID;
        if (!isDead || attempt == 2) {
            if (isDead) note(CKR_USER_NOT_LOGGED_IN);
            return failPkcs11(log, "C_SignInit failed.", result);
        }
        m_keysOfLogin = 0;
    }
}

// Some tokens want a PIN for each signature, after it has begun.
bool TokenSession::loginForSignature(bool wantsPin, LogBase& log) {
    if (m_wantsPinAfterStart && !m_userPin.isEmpty()) {
        log.LogInfo("PIN authenticating after the signing operation has been initialized...");
        const XBurnAfterUsing pin(m_userPin);
        if (!pkcs11Login(normalUser, pin, true, log)) log.LogError("Context specific user PIN authentication failed.");
    } else if (!m_contextPin.isEmpty() || wantsPin) {
        LogContextExitor context(log, "contextSpecificPinAuth");
        const XBurnAfterUsing pin(m_contextPin.isEmpty() ? m_userPin : m_contextPin);
        if (!pkcs11Login(contextSpecific, pin, true, log))
            return fail(log, "Context specific PIN authentication failed.");
    }
    return true;
}

}  // namespace quarvel
