#include "tokens/pcsc/PcscContext.h"

#include <algorithm>

#include "core/StringBuffer.h"

namespace quarvel {

namespace {

struct Word {
    const char* word;
    DWORD value;
};
constexpr Word shareModes[] = {{"exclusive", SCARD_SHARE_EXCLUSIVE}, {"direct", SCARD_SHARE_DIRECT}};
constexpr Word protocols[] = {
    {"t0", SCARD_PROTOCOL_T0}, {"t1", SCARD_PROTOCOL_T1}, {"raw", SCARD_PROTOCOL_RAW}, {"0", 0}};
constexpr Word dispositions[] = {
    {"reset", SCARD_RESET_CARD}, {"unpower", SCARD_UNPOWER_CARD}, {"eject", SCARD_EJECT_CARD}};

DWORD valueOf(std::span<const Word> words, TextView text, DWORD otherwise) {
    StringBuffer word(text);
    word.trim();
    word.toLowerCase();
    for (const Word& known : words)
        if (word.view() == known.word) return known.value;
    return otherwise;
}
DWORD shareModeOf(TextView word) { return valueOf(shareModes, word, SCARD_SHARE_SHARED); }
DWORD protocolOf(TextView word) { return valueOf(protocols, word, SCARD_PROTOCOL_ANY); }
DWORD dispositionOf(TextView word) { return valueOf(dispositions, word, SCARD_LEAVE_CARD); }

const char* explanationOf(uint32_t result) {
    switch (result) {
        case 0x80100069:
            return "The smart card has been removed, so that further communication is not possible "
                   "(SCARD_W_REMOVED_CARD)";
        case 0x80100002:
            return "The action was cancelled by an SCardCancel request. (SCARD_E_CANCELLED)";
        case 0x80100008:
            return "cbRecvLength was not large enough for the reader response. The expected size is now in "
                   "lpBytesReturned (SCARD_E_INSUFFICIENT_BUFFER)";
        case 0x80100003:
            return "Invalid hCard handle (SCARD_E_INVALID_HANDLE)";
        case 0x80100004:
            return "pbSendBuffer is NULL or cbSendLength is null and the IFDHandler is version 2.0 (without "
                   "dwControlCode) (SCARD_E_INVALID_PARAMETER)";
        case 0x80100011:
            return "Invalid value was presented (SCARD_E_INVALID_VALUE)";
        case 0x8010001D:
            return "The server is not running (SCARD_E_NO_SERVICE)";
        case 0x80100016:
            return "Data exchange not successful (SCARD_E_NOT_TRANSACTED)";
        case 0x80100017:
            return "The reader has been removed(SCARD_E_READER_UNAVAILABLE)";
        case 0x8010001F:
        case 0x80100022:
            return "Driver does not support (SCARD_E_UNSUPPORTED_FEATURE)";
        case 0x80100013:
            return "An internal communications error has been detected (SCARD_F_COMM_ERROR)";
        case 0x80100068:
            return "The card has been reset by another application (SCARD_W_RESET_CARD)";
        case 0x80100009:
            return "The specified reader name is not recognized. (SCARD_E_UNKNOWN_READER)";
        case 0x8010000C:
            return "The operation requires a Smart Card, but no Smart Card is currently in the device. "
                   "(SCARD_E_NO_SMARTCARD)";
        case 0x8010002E:
            return "Cannot find a smart card reader. (SCARD_E_NO_READERS_AVAILABLE)";
        case 0x80100067:
            return "Power has been removed from the smart card, so that further communication is not possible. "
                   "(SCARD_W_UNPOWERED_CARD)";
    }
    return nullptr;
}

struct Attribute {
    const char* name;
    DWORD id;
};
constexpr Attribute attributes[] = {
    {"ASYNC_PROTOCOL_TYPES", 0x30120},
    {"ATR_STRING", 0x90303},
    {"CHANNEL_ID", 0x20110},
    {"CHARACTERISTICS", 0x60150},
    {"CURRENT_BWT", 0x80209},
    {"CURRENT_CLK", 0x80202},
    {"CURRENT_CWT", 0x8020A},
    {"CURRENT_D", 0x80204},
    {"CURRENT_EBC_ENCODING", 0x8020B},
    {"CURRENT_F", 0x80203},
    {"CURRENT_IFSC", 0x80207},
    {"CURRENT_IFSD", 0x80208},
    {"CURRENT_IO_STATE", 0x90302},
    {"CURRENT_N", 0x80205},
    {"CURRENT_PROTOCOL_TYPE", 0x80201},
    {"CURRENT_W", 0x80206},
    {"DEFAULT_CLK", 0x30121},
    {"DEFAULT_DATA_RATE", 0x30123},
    {"DEVICE_FRIENDLY_NAME", 0x7FFF0003},
    {"DEVICE_IN_USE", 0x7FFF0002},
    {"DEVICE_SYSTEM_NAME", 0x7FFF0004},
    {"DEVICE_UNIT", 0x7FFF0001},
    {"ESC_AUTHREQUEST", 0x7A005},
    {"ESC_CANCEL", 0x7A003},
    {"ESC_RESET", 0x7A000},
    {"EXTENDED_BWT", 0x8020C},
    {"ICC_INTERFACE_STATUS", 0x90301},
    {"ICC_PRESENCE", 0x90300},
    {"ICC_TYPE_PER_ATR", 0x90304},
    {"MAX_CLK", 0x30122},
    {"MAX_DATA_RATE", 0x30124},
    {"MAX_IFSD", 0x30125},
    {"MAXINPUT", 0x7A007},
    {"POWER_MGMT_SUPPORT", 0x40131},
    {"SUPRESS_T1_IFS_REQUEST", 0x7FFF0007},
    {"SYNC_PROTOCOL_TYPES", 0x30126},
    {"USER_AUTH_INPUT_DEVICE", 0x50142},
    {"USER_TO_CARD_AUTH_DEVICE", 0x50140},
    {"VENDOR_IFD_SERIAL_NO", 0x10103},
    {"VENDOR_IFD_TYPE", 0x10101},
    {"VENDOR_IFD_VERSION", 0x10102},
    {"VENDOR_NAME", 0x10100},
};

constexpr const char* notConnected = "Not yet connected to a smart card reader.";

}  // namespace

std::string ReaderState::words() const {
    constexpr Word bits[] = {{"ignore", 0x1},  {"unknown", 0x4},  {"unavailable", 0x8},
                             {"empty", 0x10},  {"present", 0x20}, {"exclusive", 0x80},
                             {"inuse", 0x100}, {"mute", 0x200},   {"atrMatch", 0x40}};
    std::string out;
    for (const Word& bit : bits)
        if (state & bit.value) (out += out.empty() ? "" : ",") += bit.word;
    return out.empty() ? "unaware" : out;
}

PcscContext::~PcscContext() {
    LogNull quiet;
    if (m_connected) disconnect("leave", quiet);
    if (m_established) release(quiet);
}

template <class Function, class... Args>
bool PcscContext::call(Function function, Args... args) {
    m_result = uint32_t(function(args...));
    m_called = true;
    return !m_result;
}

std::string PcscContext::resultName() const { return m_called ? pcscResultName(m_result) : ""; }

// Logs why the last call failed.
bool PcscContext::failed(LogBase& log) const {
    log.LogHex("ErrorCode", m_result);
    if (const char* explanation = explanationOf(m_result)) log.LogError(explanation);
    return false;
}

bool PcscContext::checkContext(LogBase& log) const {
    return m_established || fail(log, "Context not yet established.");
}

bool PcscContext::checkCard(LogBase& log) const { return m_connected || fail(log, notConnected); }

bool PcscContext::establish(TextView scope, Ref<PcscLibrary> library, LogBase& log) {
    LogContextExitor context(log, "establishContext");
    constexpr Word scopes[] = {{"system", SCARD_SCOPE_SYSTEM}, {"terminal", SCARD_SCOPE_TERMINAL}};
    m_library = std::move(library);
    if (!call(m_library->EstablishContext, valueOf(scopes, scope, SCARD_SCOPE_USER), nullptr, nullptr, &m_context))
        return failed(log);
    m_established = true;
    return true;
}

bool PcscContext::release(LogBase& log) {
    LogContextExitor context(log, "releaseContext");
    if (!checkContext(log)) return false;
    const bool released = call(m_library->ReleaseContext, m_context);
    // A service that has ended, or begun anew, took the context with it.
    const bool gone = m_result == uint32_t(SCARD_E_NO_SERVICE) || m_result == uint32_t(SCARD_E_INVALID_HANDLE);
    if (!released && !gone) return failed(log);
    m_established = m_connected = false;  // the service lets the card go, too
    return true;
}

template <class List>
bool PcscContext::listNames(std::vector<std::string>& out, LogBase& log, List list) {
    out.clear();
    if (!checkContext(log)) return false;
    char* names = nullptr;
    DWORD size = SCARD_AUTOALLOCATE;
    if (!list(reinterpret_cast<char*>(&names), &size)) return failed(log);
    std::string_view rest(names, names ? size : 0);
    while (!rest.empty() && rest[0]) {
        const std::string_view name = rest.substr(0, rest.find('\0'));
        out.emplace_back(name);
        rest.remove_prefix(std::min(name.size() + 1, rest.size()));
    }
    m_library->FreeMemory(m_context, names);
    return true;
}

bool PcscContext::listReaders(std::vector<std::string>& out, LogBase& log) {
    LogContextExitor context(log, "listReaders");
    return listNames(out, log, [&](char* names, DWORD* size) {
        return call(m_library->ListReaders, m_context, nullptr, names, size);
    });
}

bool PcscContext::listReaderGroups(std::vector<std::string>& out, LogBase& log) {
    return listNames(
        out, log, [&](char* names, DWORD* size) { return call(m_library->ListReaderGroups, m_context, names, size); });
}

bool PcscContext::readStates(std::vector<ReaderState>& readers, uint32_t waitMs, LogBase& log) {
    if (!checkContext(log)) return false;
    std::vector<SCARD_READERSTATE> states(readers.size());
    for (size_t i = 0; i < readers.size(); ++i) {
        states[i].szReader = readers[i].name.c_str();
        states[i].dwCurrentState = readers[i].known;
    }
    if (!call(m_library->GetStatusChange, m_context, waitMs, states.data(), states.size()))
        return m_result != timedOut && failed(log);
    for (size_t i = 0; i < readers.size(); ++i) {
        readers[i].state = uint32_t(states[i].dwEventState);
        const size_t size = std::min<size_t>(states[i].cbAtr, sizeof states[i].rgbAtr);
        readers[i].atr.assign(states[i].rgbAtr, states[i].rgbAtr + size);
    }
    return true;
}

bool PcscContext::connect(TextView reader, TextView shareMode, TextView protocol, LogBase& log) {
    LogContextExitor context(log, "connectToCardInReader");
    if (m_connected) return fail(log, "Already connected to a card.  Must first disconnect.");
    log.LogData("reader", reader);
    log.LogData("shareMode", shareMode);
    log.LogData("preferredProtocol", protocol);
    if (!checkContext(log)) return false;
    const auto connectTo = [&](const std::string& name) {
        DWORD active = 0;
        m_connected = call(m_library->Connect, m_context, name.c_str(), shareModeOf(shareMode), protocolOf(protocol),
                           &m_card, &active);
        return m_connected || failed(log);
    };
    const std::string name(reader.view());
    if (connectTo(name)) return true;
    if (m_result == uint32_t(SCARD_W_REMOVED_CARD))
        log.LogError(
            "Try disconnecting the smart card reader or USB token and then reconnect (i.e. unplug the USB "
            "reader and then plug back in).");
    if (m_result != uint32_t(SCARD_E_UNKNOWN_READER)) return false;
    log.LogError("There is no smartcard reader or USB token named " + name + " connected to this system.");
    log.LogError("Let's see what readers are connected to this system...");
    const uint32_t reason = m_result;
    std::vector<std::string> readers;
    if (!listReaders(readers, log) || readers.empty()) {
        log.LogError(
            "There are no readers connected to this system (or this system has no recognized smartcard readers "
            "or USB tokens).");
        m_result = reason;
        return false;
    }
    std::string all;
    for (const std::string& known : readers) (all += all.empty() ? "" : ", ") += known;
    log.LogData("connectedReaders", all);
    log.LogData("connectingToReader", readers[0]);
    return connectTo(readers[0]);
}

bool PcscContext::reconnect(TextView shareMode, TextView protocol, TextView action, LogBase& log) {
    LogContextExitor context(log, "scard_reconnect");
    if (!m_connected) return fail(log, "Not yet connected to a card.");
    log.LogData("shareMode", shareMode);
    log.LogData("preferredProtocol", protocol);
    log.LogData("action", action);
    StringBuffer wanted(action);
    DWORD initialization = SCARD_LEAVE_CARD, active = 0;
    for (const Word& known : dispositions) {
        if (!wanted.containsNoCase(known.word)) continue;
        initialization = known.value;
        break;
    }
    return call(m_library->Reconnect, m_card, shareModeOf(shareMode), protocolOf(protocol), initialization, &active) ||
           failed(log);
}

bool PcscContext::disconnect(TextView disposition, LogBase& log) {
    LogContextExitor context(log, "disconnectFromReader");
    if (!checkCard(log)) return false;
    log.LogData("disposition", disposition);
    if (!call(m_library->Disconnect, m_card, dispositionOf(disposition))) return failed(log);
    m_connected = false;
    return true;
}

bool PcscContext::getStatus(CardStatus& out, LogBase& log) {
    LogContextExitor context(log, "checkStatus");
    if (!checkCard(log)) return false;
    char reader[400] = {};
    unsigned char atr[MAX_ATR_SIZE];
    DWORD readerSize = sizeof reader, atrSize = sizeof atr, state = 0, protocol = 0;
    if (!call(m_library->Status, m_card, reader, &readerSize, &state, &protocol, atr, &atrSize)) return failed(log);
    out.protocol = protocol == SCARD_PROTOCOL_T0    ? "T0"
                   : protocol == SCARD_PROTOCOL_T1  ? "T1"
                   : protocol == SCARD_PROTOCOL_RAW ? "raw"
                                                    : "undefined";
    out.reader.assign(reader, strnlen(reader, sizeof reader));
    StringBuffer hex;
    DataBuffer::encodeHex(atr, std::min<size_t>(atrSize, sizeof atr), false, hex);
    out.atr = hex.view();
    // Several bits may be set: the highest one tells how far the card has come.
    constexpr Word states[] = {{"specific", SCARD_SPECIFIC}, {"negotiable", SCARD_NEGOTIABLE},
                               {"powered", SCARD_POWERED},   {"swallowed", SCARD_SWALLOWED},
                               {"present", SCARD_PRESENT},   {"absent", SCARD_ABSENT}};
    const auto known =
        std::find_if(std::begin(states), std::end(states), [&](const Word& one) { return state & one.value; });
    char digits[5];
    snprintf(digits, sizeof digits, "%04x", unsigned(state & 0xFFFF));
    out.state = known == std::end(states) ? digits : known->word;
    return true;
}

bool PcscContext::beginTransaction(LogBase& log) {
    return checkCard(log) && (call(m_library->BeginTransaction, m_card) || failed(log));
}

bool PcscContext::endTransaction(TextView disposition, LogBase& log) {
    return checkCard(log) && (call(m_library->EndTransaction, m_card, dispositionOf(disposition)) || failed(log));
}

bool PcscContext::transmit(TextView protocol, const DataBuffer& apdu, size_t maxAnswer, DataBuffer& answer,
                           LogBase& log) {
    LogContextExitor context(log, "transmit");
    answer.clear();
    if (apdu.isEmpty()) return fail(log, "Input APDU is empty.");
    if (!checkCard(log)) return false;
    const DWORD wanted = protocolOf(protocol);
    const bool isOther = wanted == SCARD_PROTOCOL_T1 || wanted == SCARD_PROTOCOL_RAW;
    const SCARD_IO_REQUEST send{isOther ? wanted : SCARD_PROTOCOL_T0, sizeof(SCARD_IO_REQUEST)};
    DWORD size = maxAnswer;
    if (!call(m_library->Transmit, m_card, &send, apdu.getData(), apdu.getSize(), nullptr,
              answer.getAppendPtr(maxAnswer), &size))
        return failed(log);
    answer.addToSize(std::min<size_t>(size, maxAnswer));
    return true;
}

bool PcscContext::control(uint32_t code, const DataBuffer& input, DataBuffer& output, LogBase& log) {
    LogContextExitor context(log, "sendControl");
    output.clear();
    if (!checkCard(log)) return false;
    constexpr size_t maxAnswer = 512;
    DWORD size = 0;
    if (!call(m_library->Control, m_card, code, input.isEmpty() ? nullptr : input.getData(), input.getSize(),
              output.getAppendPtr(maxAnswer), maxAnswer, &size))
        return failed(log);
    output.addToSize(std::min<size_t>(size, maxAnswer));
    return true;
}

bool PcscContext::getAttribute(TextView name, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getScardAttribute");
    out.clear();
    if (!checkCard(log)) return false;
    log.LogData("attributeName", name);
    const StringBuffer text(name);
    const auto known = std::find_if(std::begin(attributes), std::end(attributes),
                                    [&](const Attribute& one) { return text.containsNoCase(one.name); });
    if (known == std::end(attributes)) return fail(log, "Unrecognized attribute name");
    DWORD size = 0;
    if (!call(m_library->GetAttrib, m_card, known->id, nullptr, &size)) return failed(log);
    constexpr size_t maxSize = 1 << 16;
    if (!size || size > maxSize) return !size;
    const size_t room = size;
    if (!call(m_library->GetAttrib, m_card, known->id, out.getAppendPtr(room), &size)) return failed(log);
    out.addToSize(std::min<size_t>(size, room));
    return true;
}

}  // namespace quarvel
