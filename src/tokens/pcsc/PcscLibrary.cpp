#include "tokens/pcsc/PcscContext.h"

namespace quarvel {

namespace {

// Names by number, from 0x80100001 and from 0x80100065.
constexpr const char* errorNames[] = {
    "SCARD_F_INTERNAL_ERROR",
    "SCARD_E_CANCELLED",
    "SCARD_E_INVALID_HANDLE",
    "SCARD_E_INVALID_PARAMETER",
    "SCARD_E_INVALID_TARGET",
    "SCARD_E_NO_MEMORY",
    "SCARD_F_WAITED_TOO_LONG",
    "SCARD_E_INSUFFICIENT_BUFFER",
    "SCARD_E_UNKNOWN_READER",
    "SCARD_E_TIMEOUT",
    "SCARD_E_SHARING_VIOLATION",
    "SCARD_E_NO_SMARTCARD",
    "SCARD_E_UNKNOWN_CARD",
    "SCARD_E_CANT_DISPOSE",
    "SCARD_E_PROTO_MISMATCH",
    "SCARD_E_NOT_READY",
    "SCARD_E_INVALID_VALUE",
    "SCARD_E_SYSTEM_CANCELLED",
    "SCARD_F_COMM_ERROR",
    "SCARD_F_UNKNOWN_ERROR",
    "SCARD_E_INVALID_ATR",
    "SCARD_E_NOT_TRANSACTED",
    "SCARD_E_READER_UNAVAILABLE",
    "SCARD_P_SHUTDOWN",
    "SCARD_E_PCI_TOO_SMALL",
    "SCARD_E_READER_UNSUPPORTED",
    "SCARD_E_DUPLICATE_READER",
    "SCARD_E_CARD_UNSUPPORTED",
    "SCARD_E_NO_SERVICE",
    "SCARD_E_SERVICE_STOPPED",
    "SCARD_E_UNSUPPORTED_FEATURE",
    "SCARD_E_ICC_INSTALLATION",
    "SCARD_E_ICC_CREATEORDER",
    "SCARD_E_UNSUPPORTED_FEATURE",
    "SCARD_E_DIR_NOT_FOUND",
    "SCARD_E_FILE_NOT_FOUND",
    "SCARD_E_NO_DIR",
    "SCARD_E_NO_FILE",
    "SCARD_E_NO_ACCESS",
    "SCARD_E_WRITE_TOO_MANY",
    "SCARD_E_BAD_SEEK",
    "SCARD_E_INVALID_CHV",
    "SCARD_E_UNKNOWN_RES_MNG",
    "SCARD_E_NO_SUCH_CERTIFICATE",
    "SCARD_E_CERTIFICATE_UNAVAILABLE",
    "SCARD_E_NO_READERS_AVAILABLE",
    "SCARD_E_COMM_DATA_LOST",
    "SCARD_E_NO_KEY_CONTAINER",
    "SCARD_E_SERVER_TOO_BUSY",
    "SCARD_E_PIN_CACHE_EXPIRED",
    "SCARD_E_NO_PIN_CACHE",
    "SCARD_E_READ_ONLY_CARD",
};
constexpr const char* warningNames[] = {
    "SCARD_W_UNSUPPORTED_CARD",
    "SCARD_W_UNRESPONSIVE_CARD",
    "SCARD_W_UNPOWERED_CARD",
    "SCARD_W_RESET_CARD",
    "SCARD_W_REMOVED_CARD",
    "SCARD_W_SECURITY_VIOLATION",
    "SCARD_W_WRONG_CHV",
    "SCARD_W_CHV_BLOCKED",
    "SCARD_W_EOF",
    "SCARD_W_CANCELLED_BY_USER",
    "SCARD_W_CARD_NOT_AUTHENTICATED",
    "SCARD_W_CACHE_ITEM_NOT_FOUND",
    "SCARD_W_CACHE_ITEM_STALE",
    "SCARD_W_CACHE_ITEM_TOO_BIG",
};

}  // namespace

std::string pcscResultName(uint32_t result) {
    constexpr uint32_t firstError = 0x80100001, firstWarning = 0x80100065;
    if (!result) return "SCARD_S_SUCCESS";
    if (result - firstError < std::size(errorNames)) return errorNames[result - firstError];
    if (result - firstWarning < std::size(warningNames)) return warningNames[result - firstWarning];
    char digits[5];
    snprintf(digits, sizeof digits, "%04X", result & 0xFFFF);
    return digits;
}

Ref<PcscLibrary> PcscLibrary::load(TextView path, LogBase& log) {
    const TextView name = path.empty() ? TextView("libpcsclite.so.1") : path;
    auto loaded = makeRef<PcscLibrary>();
    const auto& library = loaded->m_library;
    if (!loaded->m_library.load(name.view())) {
        log.LogError("Failed to load SCard PCSC DLL/shared lib.");
        log.LogData("reason", library.failure());
        return nullptr;
    }
#define QUARVEL_PCSC_FIND(name)                                                                    \
    loaded->name = library.function<std::remove_pointer_t<decltype(loaded->name)>>("SCard" #name); \
    if (!loaded->name) {                                                                           \
        log.LogError("Function not found in the PC/SC library.");                                  \
        log.LogData("functionName", "SCard" #name);                                                \
        return nullptr;                                                                            \
    }
    QUARVEL_PCSC_FUNCTIONS(QUARVEL_PCSC_FIND)
#undef QUARVEL_PCSC_FIND
    return loaded;
}

}  // namespace quarvel
