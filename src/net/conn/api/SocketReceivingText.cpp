#include <algorithm>

#include "api/StringBuilder.h"
#include "core/Unicode.h"
#include "net/conn/api/SocketCall.h"
#include "text/CharsetChoice.h"
#include "text/TextPieces.h"

namespace quarvel {

// Texts, which end at the first NUL.

namespace {

constexpr size_t longestCharacter = 8;  // more without a place to cut has modes, and goes as it is

// How much can be read as text now. A character that the end of a packet cut waits for its rest.
size_t wholeText(const DataBuffer& bytes, TextView charsetName, bool& unsure) {
    unsure = false;
    _qvCharset charset;
    charset.setByName(charsetName);
    const size_t whole = TextPieces::finishedBytes(charset.getCodePage(), bytes.bytes());
    if (whole == 0 && bytes.getSize() > longestCharacter) return bytes.getSize();
    if (charsetName.view() != "ansi" || whole == bytes.getSize()) return whole;
    // Without a charset it may be single-byte text, whose last letter is not cut. Where UTF-8 stands before, it is.
    const std::string_view before = bytes.text().substr(0, whole);
    unsure = std::ranges::none_of(before, [](char c) { return c & 0x80; });
    return !unsure && isValidUtf8Text(before) ? whole : bytes.getSize();
}

// The longest text of this many bytes at most that cuts no character. One that is longer comes whole.
size_t cutText(std::span<const uint8_t> bytes, size_t most, TextView charsetName) {
    _qvCharset charset;
    charset.setByName(charsetName);
    const auto finished = [&](size_t size) {
        return TextPieces::finishedBytes(charset.getCodePage(), bytes.first(size));
    };
    if (bytes.size() <= most) return bytes.size();
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), finished(bytes.size()));
    if (charsetName.view() == "ansi" && !isValidUtf8Text(text)) return most;  // one byte is one letter
    for (size_t size = most; size <= bytes.size(); ++size)
        if (const size_t whole = finished(size)) return whole;
    return most;
}

}  // namespace

void ClsSocket::decodeText(const DataBuffer& bytes, XString& out, LogBase& log) const {
    XString charset, text;
    get_StringCharset(charset);
    text.appendFromCharsetDb(bytes, charset, &log);
    out.appendUtf8(text.view().substr(0, text.view().find('\0')));
}

// What was received up to its last whole character, for which more is read where it must be: the length of that text.
size_t ClsSocket::completeText(Call& call, DataBuffer& bytes, const XString& charset) {
    constexpr uint32_t moment = 100;  // in which the rest of a letter comes, or it is single-byte text
    for (;;) {
        bool unsure;
        const size_t whole = wholeText(bytes, charset, unsure), before = bytes.getSize();
        if (whole && !(unsure && call.connection->waitReadable(moment, call.io, call.log()))) return whole;
        const bool received = call.receive(SIZE_MAX, bytes);
        call.record("ReceiveString1", bytes, before);
        // The end of the data ends the last character, too.
        if (!received) return whole || call.io.found.closed ? before : 0;
    }
}

bool ClsSocket::receiveText(Call& call, XString& out) {
    XString charset, text;
    get_StringCharset(charset);
    if (call.log().isVerbose()) call.log().LogDataX("stringCharset", charset);
    DataBuffer bytes;
    const bool received = call.begin() && call.receiveOnce(bytes, "ReceiveString0", "ReceiveString1");
    const size_t whole = received ? completeText(call, bytes, charset) : 0;
    call.giveBack(bytes.bytes().subspan(whole));
    if (!whole) return fail(call.log(), "Received 0 bytes for string.") || call.explainFailure();
    bytes.shorten(bytes.getSize() - whole);
    decodeText(bytes, text, call.log());
    if (text.isEmpty()) explainNoText(bytes, charset, call.log());
    return out.appendX(text);
}

void ClsSocket::explainNoText(const DataBuffer& bytes, const XString& charset, LogBase& log) {
    constexpr size_t mostShown = 200;
    if (charset.equalsUtf8("ansi")) {
        log.LogError("Failed to interpret received bytes as ANSI characters.");
        log.LogDataLong("AnsiCodePage", codepage::utf8);
        if (bytes.getSize() >= mostShown) log.LogInfo("Logging 1st 200 bytes received.");
        log.LogDataHex("receivedDataHexEncoded", bytes.getData(), std::min(bytes.getSize(), mostShown));
    } else if (!charset.equalsUtf8("utf-8") && bytes.getSize() >= 2) {
        log.LogError("Did not receive text in the expected character encoding.");
        log.LogDataX("charEncoding", charset);
    }
}

bool ClsSocket::ReceiveString(XString& out, ProgressEvent* progress) {
    out.clear();
    Call call(*this, "ReceiveString", Call::receiving, progress);
    return call.finishAndRelease(receiveText(call, out));
}

bool ClsSocket::ReceiveSb(ClsStringBuilder& out, ProgressEvent* progress) {
    Call call(*this, "ReceiveSb", Call::receiving, progress);
    XString text;
    if (!receiveText(call, text)) return call.finishAndRelease(false);
    return call.finish(out.append(text));
}

bool ClsSocket::ReceiveStringMaxN(int maxBytes, XString& out, ProgressEvent* progress) {
    out.clear();
    Call call(*this, "ReceiveStringMaxN", Call::receiving, progress);
    if (!call.takeSide()) return call.finish(false);
    call.log().LogDataLong("maxBytes", maxBytes);
    const uint32_t most = uint32_t(maxBytes);
    if (most == 0) return call.finish(call.fail(nothingToDo, "maxBytes is 0"));
    if (!call.hasConnection()) return call.finish(false);
    DataBuffer bytes;
    XString charset;
    get_StringCharset(charset);
    DataBufferView& held = *call.connection->rumGetBuffer();
    const size_t ahead = size_t(most) + longestCharacter;
    if (held.getViewSize() >= ahead) {
        held.copyViewData(bytes, ahead);
        bytes.setDataSize(cutText(bytes.bytes(), most, charset));
        held.addToViewIdx(bytes.getSize());
        call.record("ReceiveMaxN1", bytes);
    } else {
        if (!call.receiveOnce(bytes, "ReceiveMaxN0", "ReceiveMaxN2")) return call.finish(call.explainFailure());
        const size_t complete = completeText(call, bytes, charset);
        const size_t whole = cutText(bytes.bytes().first(complete), most, charset);
        call.giveBack(bytes.bytes().subspan(whole));
        if (!whole) return call.finish(false);
        bytes.setDataSize(whole);
    }
    decodeText(bytes, out, call.log());
    call.monitor().consumeRemaining(call.log());
    return call.finish(true);
}

bool ClsSocket::ReceiveStringUntilByte(int byte, XString& out, ProgressEvent* progress) {
    out.clear();
    Call call(*this, "ReceiveStringUntilByte", Call::receiving, progress);
    if (!call.begin()) return call.finish(false);
    DataBuffer bytes;
    if (!call.receiveUntilByte(byte, bytes)) {
        call.giveBack(bytes.bytes());
        return call.finish(false);
    }
    bytes.shorten(1);
    decodeText(bytes, out, call.log());
    call.monitor().consumeRemaining(call.log());
    return call.finish(true);
}

// Reads the connection for the search, and shows the session log each packet.
class ClsSocket::MatchSource final : public ReadUntilMatchSrc {
public:
    explicit MatchSource(Call& call) : m_call(call) {}

    DataBufferView* rumGetBuffer() override { return m_call.connection ? m_call.connection->rumGetBuffer() : nullptr; }
    bool rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                         LogBase& log) override {
        const size_t before = out.getSize();
        const bool success = m_call.connection->rumReceiveBytes(out, receiveSize, timeoutMs, end, io, log);
        m_call.record("ReceiveUntilMatch", out, before);
        return success;
    }
    bool rumIsConnected(LogBase& log) override { return m_call.connection && m_call.connection->isConnected(log); }

private:
    Call& m_call;
};

bool ClsSocket::receiveUntilMatch(Call& call, const XString& match, XString& out) {
    LogContextExitor context(call.log(), "receiveUntilMatchX");
    XString charset;
    get_StringCharset(charset);
    if (match.isEmpty()) return call.fail(nothingToDo, "Match string is zero length.");
    DataBuffer wanted, bytes;
    if (!match.getConvertedByNameBom(charset, false, wanted) || wanted.isEmpty()) {
        call.log().LogDataX("charset", charset);
        call.log().LogDataX("matchString", match);
        return call.fail(nothingToDo, "Match string is zero length after converting to charset.");
    }
    MatchSource source(call);
    bool end;
    if (!rumReceiveUntilMatchDb(source, wanted.text(), {}, bytes, receivePacketSize(), uint32_t(m_maxReadIdleMs), end,
                                call.io, call.log())) {
        call.io.logSocketResults("receiveUntilMatch", call.log());
        return fail(call.log(), "Failed to receive to a match string.");
    }
    if (call.log().isVerbose()) call.log().LogDataInt64("numBytesReceived", int64_t(bytes.getSize()));
    decodeText(bytes, out, call.log());
    return true;
}

bool ClsSocket::ReceiveToCRLF(XString& out, ProgressEvent* progress) {
    out.clear();
    Call call(*this, "ReceiveToCRLF", Call::receiving, progress);
    if (!call.begin()) return call.finish(fail(call.log(), "Not connected for receiving..."));
    return call.finishAndRelease(receiveUntilMatch(call, "\r\n", out));
}

bool ClsSocket::ReceiveUntilMatch(const XString& match, XString& out, ProgressEvent* progress) {
    out.clear();
    Call call(*this, "ReceiveUntilMatch", Call::receiving, progress);
    return call.finishAndRelease(call.takeSide() && receiveUntilMatch(call, match, out));
}

}  // namespace quarvel
