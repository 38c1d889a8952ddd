#include "tokens/pkcs11/Pkcs11Module.h"

#include <algorithm>
#include <map>

#include "core/LogBase.h"

namespace quarvel {

namespace {

struct Pkcs11Name {
    CK_ULONG code;
    const char* name;
};

#include "tokens/pkcs11/Pkcs11Names.inc"

constexpr Pkcs11Name vendorMechanisms[] = {
    {0x80000003, "CKM_CPK_ECDSA"},
    {0x80000004, "CKM_CPK_ECDSA_SHA1"},
    {0x80000005, "CKM_CPK_ECIES"},
    {0x80000006, "CKM_CPK_ECIES_STDDH_SHA1KDF_DES3CBC_PAD_SHA1HMAC"},
    {0x80000007, "CKM_CPK_ECIES_STDDH_SHA1KDF_AES128CBC_PAD_SHA1HMAC"},
    {0x80000008, "CKM_CPK_PKCS7_SIGNED"},
    {0x80000009, "CKM_CPK_PKCS7_ENVELOPE_DES3CBC_PAD"},
    {0x80000016, "CKM_CPK_ECIES_STDDH_SHA1KDF_DES3CBC_PAD_MD5HMAC"},
    {0x80000017, "CKM_CPK_ECIES_STDDH_SHA1KDF_AES128CFB_SHA1HMAC"},
};

const char* nameIn(std::span<const Pkcs11Name> table, CK_ULONG code) {
    const auto at = std::lower_bound(table.begin(), table.end(), code,
                                     [](const Pkcs11Name& entry, CK_ULONG wanted) { return entry.code < wanted; });
    return at != table.end() && at->code == code ? at->name : nullptr;
}

bool functionNotFound(LogBase& log, TextView name, const XString& path) {
    log.LogError("Function not found");
    log.LogData("functionName", name);
    log.LogDataX("sharedLibPath", path);
    return false;
}

// The lock of a library, which may have been loaded by several names.
std::mutex* lockOf(const CK_FUNCTION_LIST* functions) {
    static std::mutex guard;
    static auto& locks = *new std::map<const CK_FUNCTION_LIST*, std::mutex>;
    std::lock_guard lock(guard);
    return &locks[functions];
}

}  // namespace

void logPkcs11Error(CK_RV result, LogBase& log) {
    if (const char* name = nameIn(results, result))
        log.LogData("pkcs11_error_code", name);
    else
        log.LogHex("pkcs11_error_code", uint32_t(result));
    if (result == CKR_SESSION_HANDLE_INVALID || result == CKR_SESSION_CLOSED)
        log.LogError("(The session ended when the token was removed. Call CloseSession, then OpenSession.)");
    if (result == CKR_TOKEN_NOT_PRESENT) log.LogError("(There is no smart card in the reader)");
}

bool failPkcs11(LogBase& log, TextView reason, CK_RV result) {
    log.LogError(reason);
    logPkcs11Error(result, log);
    return false;
}

void appendMechanismName(CK_MECHANISM_TYPE mechanism, StringBuffer& out) {
    const char* name = nameIn(mechanisms, mechanism);
    if (!name) name = nameIn(vendorMechanisms, mechanism);
    char digits[9];
    snprintf(digits, sizeof digits, "%08X", unsigned(mechanism));
    out.append(name ? name : digits);
}

Ref<Pkcs11Module> Pkcs11Module::load(const XString& path, LogBase& log) {
    LogContextExitor context(log, "loadPkcs11Module");
    if (path.isEmpty()) {
        log.LogError("The SharedLibPath property is not yet set.");
        return nullptr;
    }
    auto module = makeRef<Pkcs11Module>();
    if (module->loadFile(path, log)) return module;
    const auto text = path.view();
    const size_t separator = text.find_last_of("/\\");
    if (separator == text.npos || separator + 1 == text.size()) return nullptr;
    const XString name(text.substr(separator + 1));
    log.LogDataX("filename", name);
    return module->loadFile(name, log) ? module : nullptr;
}

bool Pkcs11Module::loadFile(const XString& path, LogBase& log) {
    if (!m_library.load(path.view())) {
        log.LogError("Failed to load the PKCS11 module.");
        log.LogData("reason", m_library.failure());
        log.LogDataX("sharedLibPath", path);
        return false;
    }
    m_path.copyFromX(path);
    return findFunctions(log);
}

bool Pkcs11Module::findFunctions(LogBase& log) {
    const auto getList = m_library.function<CK_RV(CK_FUNCTION_LIST**)>("C_GetFunctionList");
    if (!getList) return functionNotFound(log, "C_GetFunctionList", m_path);
    CK_FUNCTION_LIST* list = nullptr;
    const CK_RV result = getList(&list);
    if (result != CKR_OK || !list) return failPkcs11(log, "C_GetFunctionList failed.", result);
#define NEEDED(name) \
    if (!list->name) return functionNotFound(log, #name, m_path);
    NEEDED(C_Initialize)
    NEEDED(C_GetInfo)
    NEEDED(C_GetSlotList)
    NEEDED(C_GetSlotInfo)
    NEEDED(C_GetTokenInfo)
    NEEDED(C_GetMechanismList)
    NEEDED(C_GetMechanismInfo)
    NEEDED(C_OpenSession)
    NEEDED(C_CloseSession)
    NEEDED(C_GetSessionInfo)
    NEEDED(C_Login)
    NEEDED(C_Logout)
    NEEDED(C_FindObjectsInit)
    NEEDED(C_FindObjects)
    NEEDED(C_FindObjectsFinal)
    NEEDED(C_GetAttributeValue)
    NEEDED(C_SignInit)
    NEEDED(C_Sign)
#undef NEEDED
    m_functions = list;
    m_inUse = lockOf(list);
    return true;
}

// By threads that hold the lock.
CK_RV Pkcs11Module::start() const {
    const CK_RV result = m_functions->C_Initialize(nullptr);
    if (result != CKR_ARGUMENTS_BAD) return result;
    CK_C_INITIALIZE_ARGS arguments{};  // some want them all the same
    arguments.flags = CKF_OS_LOCKING_OK;
    return m_functions->C_Initialize(&arguments);
}

XString Pkcs11Module::description() const {
    CK_INFO info{};
    call(&CK_FUNCTION_LIST::C_GetInfo, &info);
    return pkcs11Text(info.libraryDescription);
}

bool Pkcs11Module::initialize(LogBase& log) {
    LogContextExitor context(log, "pkcs11_initialize");
    CK_RV result;
    {
        std::lock_guard lock(*m_inUse);
        result = start();
    }
    if (result != CKR_OK && result != CKR_CRYPTOKI_ALREADY_INITIALIZED)
        return failPkcs11(log, "C_Initialize failed.", result);
    CK_INFO info;
    if (!getInfo(info, log)) return false;
    log.LogDataLong("cryptoki_version", info.cryptokiVersion.major * 100 + info.cryptokiVersion.minor);
    log.LogDataX("manufacturerID", pkcs11Text(info.manufacturerID));
    log.LogDataX("libraryDescrip", pkcs11Text(info.libraryDescription));
    return true;
}

bool Pkcs11Module::getInfo(CK_INFO& out, LogBase& log) const {
    out = {};
    const CK_RV result = call(&CK_FUNCTION_LIST::C_GetInfo, &out);
    return result == CKR_OK || failPkcs11(log, "C_GetInfo failed.", result);
}

bool Pkcs11Module::getSlots(bool onlyWithTokens, size_t max, std::vector<CK_SLOT_ID>& out, LogBase& log) const {
    out.clear();
    CK_ULONG count = 0;
    CK_RV result = call(&CK_FUNCTION_LIST::C_GetSlotList, onlyWithTokens, nullptr, &count);
    if (result != CKR_OK) return failPkcs11(log, "C_GetSlotList failed (1).", result);
    log.LogDataInt64("slotCount", int64_t(count));
    if (count > max) return fail(log, "Too many slots");
    out.resize(max);  // a token may come between the calls
    count = max;
    result = call(&CK_FUNCTION_LIST::C_GetSlotList, onlyWithTokens, out.data(), &count);
    if (result != CKR_OK) return (out.clear(), failPkcs11(log, "C_GetSlotList failed.", result));
    out.resize(std::min<size_t>(count, max));
    return true;
}

}  // namespace quarvel
