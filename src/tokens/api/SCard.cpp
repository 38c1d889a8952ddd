#include "tokens/api/SCard.h"

#include <chrono>

#include "api/BinData.h"
#include "api/StringTable.h"
#include "core/WaitingCall.h"
#include "json/api/JsonObject.h"
#include "tokens/api/HexText.h"
#include "tokens/minidriver/MinidriverChoice.h"

namespace quarvel {

// The frame of a method that talks to the service: afterwards ScardError has the last answer.
class ClsSCard::Call {
public:
    Call(ClsSCard& object, TextView method) : m_frame(object, method), m_object(object) {
        m_object.m_pcsc.forgetResult();
    }

    LogBase& log() { return m_frame.log(); }
    bool finish(bool success) {
        m_object.m_texts.change([&](Texts& texts) { texts.error = m_object.m_pcsc.resultName(); });
        return m_frame.finish(success);
    }

private:
    MethodFrame m_frame;
    ClsSCard& m_object;
};

namespace {

void fill(ClsStringTable& table, const std::vector<std::string>& names) {
    table.Clear();
    for (const std::string& name : names) table.appendStr(name);
}

std::vector<ReaderState> statesOf(const std::vector<std::string>& names) {
    std::vector<ReaderState> readers;
    for (const std::string& name : names) readers.push_back({name, 0, 0, {}});
    return readers;
}

std::string hexOf(std::span<const uint8_t> bytes) {
    StringBuffer hex;
    DataBuffer::encodeHex(bytes.data(), bytes.size(), false, hex);
    return std::string(hex.view());
}

std::string_view withoutNuls(const DataBuffer& bytes) {
    const std::string_view text = bytes.text();
    return text.substr(0, text.find_last_not_of('\0') + 1);
}

}  // namespace

void ClsSCard::put_PcscLibPath(const XString& path) {
    XString trimmed(path);
    trimmed.trim2();
    m_texts.change([&](Texts& texts) { texts.libraryPath = trimmed.view(); });
}

// The service and its readers

bool ClsSCard::establish(TextView scope, LogBase& log) {
    if (m_pcsc.isEstablished())
        return fail(log, "Context already established.  Must call ReleaseContext before etablishing a new context.");
    auto library = PcscLibrary::load(m_texts.snapshot().libraryPath, log);
    return library && m_pcsc.establish(scope, std::move(library), log);
}

bool ClsSCard::EstablishContext(const XString& scope) {
    Call call(*this, "EstablishContext");
    put_VerboseLogging(true);
    return call.finish(establish(scope, call.log()));
}

bool ClsSCard::ReleaseContext() {
    Call call(*this, "ReleaseContext");
    const bool released = m_pcsc.release(call.log());
    if (released) clearCard();
    return call.finish(released);
}

bool ClsSCard::ListReaders(ClsStringTable& readers) {
    Call call(*this, "ListReaders");
    std::vector<std::string> names;
    const bool success = m_pcsc.listReaders(names, call.log());
    fill(readers, names);
    return call.finish(success);
}

bool ClsSCard::ListReaderGroups(ClsStringTable& groups) {
    Call call(*this, "ListReaderGroups");
    std::vector<std::string> names;
    const bool success = m_pcsc.listReaderGroups(names, call.log());
    fill(groups, names);
    return call.finish(success);
}

bool ClsSCard::GetStatusChange(int maxWaitMs, ClsStringTable& readers, ClsJsonObject& json, ProgressEvent* progress) {
    WaitingCall call(*this, "GetStatusChange", progress);
    Wait before = Wait::none;
    if (!m_wait.compare_exchange_strong(before, Wait::running))
        return call.finish(fail(call.log(), "Another call waits already."));
    const bool success = waitForChange(maxWaitMs, readers, json, call);
    m_wait = Wait::none;
    return call.finish(success);
}

// The service lets nobody else into a context that waits: so this one waits in its own, a short while at a time.
bool ClsSCard::waitForChange(int maxWaitMs, ClsStringTable& readers, ClsJsonObject& json, WaitingCall& call) {
    LogBase& log = call.log();
    log.LogDataLong("timeoutMs", maxWaitMs);
    json.clearJson();
    constexpr int usualWaitMs = 30000, pieceMs = 125;
    const int waitMs = maxWaitMs < 0 ? usualWaitMs : maxWaitMs;  // 0: without end
    Ref<PcscLibrary> library;
    {
        CritSecExitor lock(this);
        if (m_pcsc.isEstablished()) library = m_pcsc.library();
    }
    if (!library) return fail(log, "Context not yet established.");
    std::vector<std::string> names;
    for (int i = 0; i < readers.get_Count(); ++i) {
        XString name;
        readers.StringAt(i, name);
        names.emplace_back(name.view());
    }
    if (names.empty()) return fail(log, "Input string table of reader names is empty.");

    PcscContext pcsc;
    const auto tell = [&](std::string result) {
        m_texts.change([&](Texts& texts) { texts.error = std::move(result); });
    };
    auto states = statesOf(names);
    if (!pcsc.establish("user", std::move(library), log) || !pcsc.readStates(states, 2000, log)) {
        tell(pcsc.resultName());
        return fail(log, "First call to get current states failed.");
    }
    for (ReaderState& reader : states) reader.known = reader.state & ~uint32_t(SCARD_STATE_CHANGED);
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(waitMs);
    const auto leftMs = [&] {
        using namespace std::chrono;
        return waitMs ? int(duration_cast<milliseconds>(end - steady_clock::now()).count()) : pieceMs;
    };
    while (!pcsc.readStates(states, uint32_t(std::clamp(leftMs(), 0, pieceMs)), log)) {
        if (pcsc.result() != PcscContext::timedOut) return (tell(pcsc.resultName()), false);
        if (m_wait == Wait::cancelled || call.monitor().abortCheck(log)) {
            tell(pcscResultName(PcscContext::cancelled));
            return fail(log, "The action was cancelled by an SCardCancel request. (SCARD_E_CANCELLED)");
        }
        if (leftMs() <= 0) {
            tell(pcsc.resultName());
            return fail(log, "No reader's state changed in this time. (SCARD_E_TIMEOUT)");
        }
    }
    tell(pcsc.resultName());
    json.updateInt(
        "numChanged",
        int(std::count_if(states.begin(), states.end(), [](const ReaderState& reader) { return reader.isChanged(); })),
        log);
    for (size_t i = 0; i < states.size(); ++i) {
        json.put_I(int(i));
        json.updateString("reader[i].name", states[i].name, log);
        json.updateBool("reader[i].changed", states[i].isChanged(), log);
        json.updateString("reader[i].state", states[i].words(), log);
        if (!states[i].atr.empty()) json.updateString("reader[i].atr", hexOf(states[i].atr), log);
    }
    return true;
}

// Takes no lock and leaves the log alone: it may be called at any time.
bool ClsSCard::GetStatusChangeCancel() {
    Wait before = Wait::running;
    return m_wait.compare_exchange_strong(before, Wait::cancelled);
}

bool ClsSCard::FindSmartcards(ClsJsonObject& json) {
    Call call(*this, "FindSmartcards");
    LogBase& log = call.log();
    json.clearJson();
    std::vector<std::string> names;
    if ((!m_pcsc.isEstablished() && !establish("user", log)) || !m_pcsc.listReaders(names, log))
        return call.finish(false);
    if (names.empty()) return call.finish(fail(log, "There are no connected smart card readers."));
    auto readers = statesOf(names);
    constexpr uint32_t waitMs = 5000;
    if (!m_pcsc.readStates(readers, waitMs, log))
        return call.finish(fail(log, "First call to get current states failed."));
    for (size_t i = 0; i < readers.size(); ++i) {
        json.put_I(int(i));
        json.updateString("reader[i].name", readers[i].name, log);
        json.updateString("reader[i].state", readers[i].words(), log);
        if (readers[i].hasCard() && !(readers[i].state & SCARD_STATE_EXCLUSIVE)) reportCard(readers[i], json, log);
    }
    return call.finish(true);
}

void ClsSCard::reportCard(const ReaderState& reader, ClsJsonObject& json, LogBase& log) {
    if (reader.state & SCARD_STATE_MUTE) log.LogInfo("Connecting to card in mute state...");
    if (!m_pcsc.connect(reader.name, "shared", "", log)) {
        json.updateString("reader[i].error", "Failed to connect to reader.", log);
        return;
    }
    const auto tell = [&](const char* path, const char* attribute, bool asHex) {
        DataBuffer value;
        if (!m_pcsc.getAttribute(attribute, value, log)) return;
        const std::string text = asHex ? hexOf(value.bytes()) : std::string(withoutNuls(value));
        if (!text.empty()) json.updateString(path, text, log);
    };
    tell("reader[i].vendorName", "VENDOR_NAME", false);
    tell("reader[i].serialNumber", "VENDOR_IFD_SERIAL_NO", true);
    tell("reader[i].systemName", "DEVICE_SYSTEM_NAME", false);
    const std::string atr = hexOf(reader.atr);
    json.updateString("reader[i].card.atr", atr, log);
    KnownSmartcard card;
    if (lookupCardInfoByAtr(atr, card, log)) {
        const auto tellKnown = [&](const char* path, const std::string& value) {
            if (!value.empty()) json.updateString(path, value, log);
        };
        tellKnown("reader[i].card.windows.miniDriver", card.driver);
        tellKnown("reader[i].card.windows.cryptoProvider", card.cryptoProvider);
        tellKnown("reader[i].card.windows.keyStorageProvider", card.keyStorageProvider);
    }
    if (!m_pcsc.disconnect("leave", log))
        json.updateString("reader[i].error", "Failed to disconnect from reader.", log);
}

// The card in a reader

bool ClsSCard::readStatus(LogBase& log) {
    CardStatus card;
    if (!m_pcsc.getStatus(card, log)) return false;
    m_texts.change([&](Texts& texts) {
        texts.protocol = card.protocol;
        texts.reader = card.reader;
        texts.atr = card.atr;
        texts.status = card.state;
    });
    return true;
}

void ClsSCard::clearCard() {
    m_texts.change([](Texts& texts) {
        for (auto text : {&Texts::protocol, &Texts::reader, &Texts::atr, &Texts::status}) (texts.*text).clear();
    });
}

bool ClsSCard::Connect(const XString& reader, const XString& shareMode, const XString& preferredProtocol) {
    Call call(*this, "Connect");
    return call.finish(m_pcsc.connect(reader, shareMode, preferredProtocol, call.log()) && readStatus(call.log()));
}

bool ClsSCard::Reconnect(const XString& shareMode, const XString& preferredProtocol, const XString& action) {
    Call call(*this, "Reconnect");
    return call.finish(m_pcsc.reconnect(shareMode, preferredProtocol, action, call.log()) && readStatus(call.log()));
}

bool ClsSCard::Disconnect(const XString& disposition) {
    Call call(*this, "Disconnect");
    const bool success = m_pcsc.disconnect(disposition, call.log());
    if (success) clearCard();
    return call.finish(success);
}

bool ClsSCard::CheckStatus() {
    Call call(*this, "CheckStatus");
    return call.finish(readStatus(call.log()));
}

bool ClsSCard::BeginTransaction() {
    Call call(*this, "BeginTransaction");
    return call.finish(m_pcsc.beginTransaction(call.log()));
}

bool ClsSCard::EndTransaction(const XString& disposition) {
    Call call(*this, "EndTransaction");
    return call.finish(m_pcsc.endTransaction(disposition, call.log()));
}

bool ClsSCard::transmit(TextView protocol, const DataBuffer& apdu, ClsBinData& receive, int maxRecvLen, LogBase& log) {
    DataBuffer answer;
    // No answer is longer than the extended form of APDUs allows.
    constexpr int longest = MAX_BUFFER_SIZE_EXTENDED;
    bool success = false;
    if (maxRecvLen < 1) {
        log.LogError("Invalid max recv len.");
        log.LogDataLong("maxRecvLen", maxRecvLen);
    } else {
        success = m_pcsc.transmit(protocol, apdu, size_t(std::min(maxRecvLen, longest)), answer, log);
    }
    receive.replace(answer);
    return success;
}

bool ClsSCard::Transmit(const XString& protocol, ClsBinData& send, ClsBinData& receive, int maxRecvLen) {
    Call call(*this, "Transmit");
    return call.finish(transmit(protocol, send.copy(), receive, maxRecvLen, call.log()));
}

bool ClsSCard::TransmitHex(const XString& protocol, const XString& apduHex, ClsBinData& receive, int maxRecvLen) {
    Call call(*this, "TransmitHex");
    DataBuffer apdu;
    return call.finish(readHex(apduHex, apdu, call.log()) && transmit(protocol, apdu, receive, maxRecvLen, call.log()));
}

bool ClsSCard::control(uint32_t code, const DataBuffer& input, ClsBinData& receive, LogBase& log) {
    DataBuffer output;
    const bool success = m_pcsc.control(code, input, output, log);
    receive.replace(output);
    return success;
}

bool ClsSCard::SendControl(uint32_t controlCode, ClsBinData& send, ClsBinData& receive) {
    Call call(*this, "SendControl");
    return call.finish(control(controlCode, send.copy(), receive, call.log()));
}

bool ClsSCard::SendControlHex(uint32_t controlCode, const XString& sendHex, ClsBinData& receive) {
    Call call(*this, "SendControlHex");
    DataBuffer input;
    return call.finish(readHex(sendHex, input, call.log()) && control(controlCode, input, receive, call.log()));
}

bool ClsSCard::GetAttrib(const XString& name, ClsBinData& value) {
    Call call(*this, "GetAttrib");
    DataBuffer bytes;
    const bool success = m_pcsc.getAttribute(name, bytes, call.log());
    value.replace(bytes);
    return call.finish(success);
}

bool ClsSCard::GetAttribStr(const XString& name, XString& out) {
    Call call(*this, "GetAttribStr");
    DataBuffer value;
    const bool success = m_pcsc.getAttribute(name, value, call.log());
    out.clear();
    out.setFromAnsi(withoutNuls(value));
    return call.finish(success);
}

int ClsSCard::GetAttribUint(const XString& name) {
    Call call(*this, "GetAttribInt");
    LogBase& log = call.log();
    DataBuffer value;
    if (!m_pcsc.getAttribute(name, value, log)) return (call.finish(false), -1);
    const size_t size = value.getSize();
    if (size != 1 && size != 2 && size != 4 && size != 8) {
        log.LogError("Response size is not an expected integer size.");
        log.LogDataLong("responseSize", int64_t(size));
        log.LogDataHexDb("responseData", value);
        return (call.finish(false), -1);
    }
    uint64_t number = 0;
    for (size_t i = size; i-- > 0;) number = number << 8 | value.byteAt(i);
    if (number >> 32) {
        log.LogError("64-bit integer too large for 32-bit unsigned return value.");
        return (call.finish(false), -1);
    }
    call.finish(true);
    return int(uint32_t(number));
}

}  // namespace quarvel
