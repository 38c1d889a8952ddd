#include "tokens/pkcs11/Pkcs11Report.h"

#include <algorithm>

#include "json/api/JsonObject.h"

namespace quarvel {

namespace {

constexpr size_t maxSlots = 256, maxMechanisms = 512;

struct Flag {
    CK_FLAGS bit;
    const char* name;
};
constexpr Flag tokenFlags[] = {
    {0x1, "CKF_RNG"},
    {0x2, "CKF_WRITE_PROTECTED"},
    {0x4, "CKF_LOGIN_REQUIRED"},
    {0x8, "CKF_USER_PIN_INITIALIZED"},
    {0x20, "CKF_RESTORE_KEY_NOT_NEEDED"},
    {0x40, "CKF_CLOCK_ON_TOKEN"},
    {0x100, "CKF_PROTECTED_AUTHENTICATION_PATH"},
    {0x200, "CKF_DUAL_CRYPTO_OPERATIONS"},
    {0x400, "CKF_TOKEN_INITIALIZED"},
    {0x800, "CKF_SECONDARY_AUTHENTICATION"},
    {0x10000, "CKF_USER_PIN_COUNT_LOW"},
    {0x20000, "CKF_USER_PIN_FINAL_TRY"},
    {0x40000, "CKF_USER_PIN_LOCKED"},
    {0x80000, "CKF_USER_PIN_TO_BE_CHANGED"},
    {0x100000, "CKF_SO_PIN_COUNT_LOW"},
    {0x200000, "CKF_SO_PIN_FINAL_TRY"},
    {0x400000, "CKF_SO_PIN_LOCKED"},
    {0x800000, "CKF_SO_PIN_TO_BE_CHANGED"},
};

class Report {
public:
    Report(const Pkcs11Module& module, ClsJsonObject& json, LogBase& log)
        : m_module(module), m_json(json), m_log(log) {}

    bool writeModule();
    bool writeSlots(bool onlyWithTokens);

private:
    bool writeToken(CK_SLOT_ID slot);
    bool writeMechanisms(CK_SLOT_ID slot);

    void text(const char* path, const XString& value) { m_json.updateString(path, value, m_log); }
    void flag(const char* path, bool value) { m_json.updateBool(path, value, m_log); }
    // -1 is what a module doesn't tell.
    void number(const char* path, CK_ULONG value) {
        StringBuffer digits;
        digits.appendInt64(int64_t(value));
        m_json.updateNumber(path, digits, m_log);
    }
    void version(const std::string& path, const CK_VERSION& value) {
        number((path + ".major").c_str(), value.major);
        number((path + ".minor").c_str(), value.minor);
    }

    const Pkcs11Module& m_module;
    ClsJsonObject& m_json;
    LogBase& m_log;
};

bool Report::writeModule() {
    CK_INFO info;
    if (!m_module.getInfo(info, m_log)) return false;
    version("cryptokiVersion", info.cryptokiVersion);
    text("manufacturerID", pkcs11Text(info.manufacturerID));
    text("libraryDescription", pkcs11Text(info.libraryDescription));
    version("libraryVersion", info.libraryVersion);
    return true;
}

bool Report::writeSlots(bool onlyWithTokens) {
    LogContextExitor context(m_log, "get_slots_info");
    std::vector<CK_SLOT_ID> slots;
    if (!m_module.getSlots(onlyWithTokens, maxSlots, slots, m_log)) return false;
    int reported = 0;
    for (const CK_SLOT_ID slot : slots) {
        LogContextExitor slotContext(m_log, "getSlotInfo");
        CK_SLOT_INFO info{};
        const CK_RV result = m_module.call(&CK_FUNCTION_LIST::C_GetSlotInfo, slot, &info);
        if (result != CKR_OK) return failPkcs11(m_log, "C_GetSlotInfo failed.", result);
        const XString description = pkcs11Text(info.slotDescription);
        if (description.beginsWithUtf8("UNAVAILABLE", false)) continue;
        m_json.put_I(reported++);
        number("slot[i].id", slot);
        text("slot[i].slotDescription", description);
        text("slot[i].manufacturerID", pkcs11Text(info.manufacturerID));
        flag("slot[i].tokenPresent", info.flags & CKF_TOKEN_PRESENT);
        flag("slot[i].removableDevice", info.flags & CKF_REMOVABLE_DEVICE);
        flag("slot[i].hardwareSlot", info.flags & CKF_HW_SLOT);
        version("slot[i].hardwareVersion", info.hardwareVersion);
        version("slot[i].firmwareVersion", info.firmwareVersion);
        if ((info.flags & CKF_TOKEN_PRESENT) && !(writeToken(slot) && writeMechanisms(slot))) return false;
    }
    return true;
}

bool Report::writeToken(CK_SLOT_ID slot) {
    CK_TOKEN_INFO info{};
    const CK_RV result = m_module.call(&CK_FUNCTION_LIST::C_GetTokenInfo, slot, &info);
    if (result != CKR_OK) return failPkcs11(m_log, "C_GetTokenInfo failed.", result);
    text("slot[i].token.label", pkcs11Text(info.label));
    text("slot[i].token.manufacturerID", pkcs11Text(info.manufacturerID));
    text("slot[i].token.model", pkcs11Text(info.model));
    text("slot[i].token.serialNumber", pkcs11Text(info.serialNumber));
    int flags = 0;
    for (const Flag& known : tokenFlags) {
        if (!(info.flags & known.bit)) continue;
        m_json.put_J(flags++);
        text("slot[i].token.flags[j]", known.name);
    }
    number("slot[i].token.maxSessionCount", info.ulMaxSessionCount);
    number("slot[i].token.sessionCount", info.ulSessionCount);
    number("slot[i].token.maxRwSessionCount", info.ulMaxRwSessionCount);
    number("slot[i].token.rwSessionCount", info.ulRwSessionCount);
    number("slot[i].token.maxPinLen", info.ulMaxPinLen);
    number("slot[i].token.minPinLen", info.ulMinPinLen);
    number("slot[i].token.totalPublicMemory", info.ulTotalPublicMemory);
    number("slot[i].token.freePublicMemory", info.ulFreePublicMemory);
    number("slot[i].token.totalPrivateMemory", info.ulTotalPrivateMemory);
    number("slot[i].token.freePrivateMemory", info.ulFreePrivateMemory);
    version("slot[i].token.hardwareVersion", info.hardwareVersion);
    version("slot[i].token.firmwareVersion", info.firmwareVersion);
    text("slot[i].token.utcTime", pkcs11Text(info.utcTime));
    return true;
}

bool Report::writeMechanisms(CK_SLOT_ID slot) {
    LogContextExitor context(m_log, "getMechanisms");
    CK_ULONG count = 0;
    CK_RV result = m_module.call(&CK_FUNCTION_LIST::C_GetMechanismList, slot, nullptr, &count);
    if (result != CKR_OK) return failPkcs11(m_log, "C_GetMechanismList failed (1).", result);
    if (count > maxMechanisms) return fail(m_log, "Too many mechanisms");
    CK_MECHANISM_TYPE mechanisms[maxMechanisms];
    count = maxMechanisms;
    result = m_module.call(&CK_FUNCTION_LIST::C_GetMechanismList, slot, mechanisms, &count);
    if (result != CKR_OK) return failPkcs11(m_log, "C_GetMechanismList failed.", result);
    for (size_t i = 0; i < std::min<size_t>(count, maxMechanisms); ++i) {
        if (mechanisms[i] == CKM_RSA_PKCS) {
            CK_MECHANISM_INFO info{};
            result = m_module.call(&CK_FUNCTION_LIST::C_GetMechanismInfo, slot, CKM_RSA_PKCS, &info);
            if (result == CKR_OK) {
                number("slot[i].token.rsa.minKeySize", info.ulMinKeySize);
                number("slot[i].token.rsa.maxKeySize", info.ulMaxKeySize);
            } else {
                failPkcs11(m_log, "C_GetMechanismInfo failed.", result);
            }
        }
        StringBuffer name;
        appendMechanismName(mechanisms[i], name);
        m_json.put_K(int(i));
        m_json.updateString("slot[i].token.mechanism[k]", name, m_log);
    }
    return true;
}

}  // namespace

bool reportModule(const Pkcs11Module& module, bool onlyWithTokens, ClsJsonObject& json, LogBase& log) {
    Report report(module, json, log);
    return report.writeModule() && report.writeSlots(onlyWithTokens);
}

}  // namespace quarvel
