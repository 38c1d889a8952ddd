#include "api/Stream.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/WaitingCall.h"
#include "text/Encode.h"
#include "text/EncodingConvert.h"

namespace quarvel {

class ClsStream::Call : public WaitingCall {
public:
    using WaitingCall::WaitingCall;
    const _qvIoParams io{&monitor()};
};

// Settings

void ClsStream::get_SinkFile(XString& out) const {
    files.read([&](auto& names) { out.setFromUtf8(names.sink); });
}
void ClsStream::put_SinkFile(const XString& path) {
    files.change([&](auto& names) { names.sink.setString(path); });
}
void ClsStream::get_SourceFile(XString& out) const {
    files.read([&](auto& names) { out.setFromUtf8(names.source); });
}
void ClsStream::put_SourceFile(const XString& path) {
    files.change([&](auto& names) { names.source.setString(path); });
}

void ClsStream::get_StringCharset(XString& out) const {
    m_charset.read([&](auto& own) { out.setFromUtf8(own.name); });
}
void ClsStream::put_StringCharset(const XString& charset) {
    _qvCharset chosen;
    chosen.setByName(charset);
    m_charset.change([&](auto& own) {
        own.name.setString(charset);
        own.codePage = chosen.getCodePage();
    });
    m_pieces.change([&](auto& pieces) { pieces.changeCodePage(chosen.getCodePage()); });
}

int ClsStream::get_Length32() {
    const int64_t length = get_Length();
    return length == int(length) ? int(length) : 0;
}

// Links and runs

bool ClsStream::SetSinkStream(ClsStream& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "SetSinkStream", MethodFrame::brief);
    if (!other.canTakeSource(frame.log())) return false;
    sendTo(other);
    return true;
}

bool ClsStream::SetSourceStream(ClsStream& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "SetSourceStream", MethodFrame::brief);
    if (!canTakeSource(frame.log())) return false;
    receiveFrom(other);
    return true;
}

bool ClsStream::SetSourceBytes(const DataBuffer& bytes) {
    MethodFrame frame(*this, "SetSourceBytes", MethodFrame::brief);
    return canTakeSource(frame.log()) && setWholeSource(bytes);
}

bool ClsStream::SetSourceString(const XString& text, const XString& charset) {
    MethodFrame frame(*this, "SetSourceString", MethodFrame::brief);
    DataBuffer bytes;
    _qvCharset chosen;
    chosen.setByName(charset);
    const bool converted = !EncodingConvert::needsLookAlikes(chosen.getCodePage(), text) &&
                           (get_StringBom() ? text.getConvertedCharsetWithPreamble(chosen, bytes)
                                            : text.getConvertedCharset(chosen, bytes));
    if (converted) return canTakeSource(frame.log()) && setWholeSource(bytes);
    frame.log().LogError("Failed to convert to StringCharset");
    frame.log().LogDataX("charset", charset);
    return false;
}

void ClsStream::Reset() {
    MethodFrame frame(*this, "Reset", MethodFrame::brief);
    reset();
    m_pieces.change([&](auto& pieces) { pieces = TextPieces(codePage()); });
}

bool ClsStream::RunStream(ProgressEvent* progress) {
    const bool mayRun = beginRun();
    Call call(*this, "RunStream", progress, mayRun ? get_Length() : 0);
    if (!mayRun) return fail(call.log(), "Stream is already running.");
    call.monitor().progressInfo("stream", "starting");
    const bool success = run(call.monitor(), call.io, call.log());
    call.monitor().progressInfo("stream", "finished");
    call.monitor().progressInfo("success", success ? "1" : "0");
    return call.finish(success);
}

// Text

size_t ClsStream::wholeCharacters(const DataBuffer& bytes) const {
    return m_pieces.read(
        [&](auto& pieces) { return TextPieces::finishedBytes(pieces.codePageWith(bytes.bytes()), bytes.bytes()); });
}

// The next piece of the text
bool ClsStream::decode(const DataBuffer& bytes, XString& out, LogBase& log) {
    DataBuffer piece;
    const int codePage = m_pieces.change([&](auto& pieces) {
        pieces.add(bytes.bytes(), true, piece);
        return pieces.codePage();
    });
    return bytesToTextCp(codePage, piece, out, log);
}

void ClsStream::encodeMatch(const XString& match, DataBuffer& out) const {
    match.getConverted(codePage(), out);
    constexpr std::string_view koreanHeader = "\x1B$)C";  // stands once, at a text's beginning
    if (out.text().starts_with(koreanHeader)) out.removeHead(koreanHeader.size());
}

// Text comes in whole characters: the start of one waits for its rest.
bool ClsStream::readText(XString& out, const _qvIoParams& io, LogBase& log) {
    DataBuffer bytes;
    for (size_t whole = 0, before = 0;; before = bytes.getSize()) {
        if (!appRead(bytes, io, log)) {
            unread(bytes.bytes());
            return false;
        }
        whole = readSideEnded() ? bytes.getSize() : wholeCharacters(bytes);
        // A text with modes may have no place to cut. It goes as it is where waiting for one could take long.
        constexpr size_t longestCharacter = 8;
        if (whole == 0 && bytes.getSize() > longestCharacter && !moreIsAtHand()) whole = bytes.getSize();
        if (whole == 0 && bytes.getSize() > before) continue;
        unread(bytes.bytes().subspan(whole));
        bytes.shorten(bytes.getSize() - whole);
        return decode(bytes, out, log);
    }
}

bool ClsStream::readTextThrough(const DataBuffer& match, XString& out, const _qvIoParams& io, LogBase& log) {
    DataBuffer bytes;
    return readThrough(match.text(), bytes, io, log) && decode(bytes, out, log);
}

bool ClsStream::writeText(const XString& text, const _qvIoParams& io, LogBase& log) {
    const Charset charset = m_charset.snapshot();
    const bool bom = charset.bom;
    const int codePage = charset.codePage;
    if (!bom && codePage == codepage::utf8) return appWrite(text.getUtf8(), text.getSizeUtf8(), io, log);
    DataBuffer bytes;
    if (!EncodingConvert::needsLookAlikes(codePage, text) &&
        (bom ? text.getConvertedWithPreamble(codePage, bytes) : text.getConverted(codePage, bytes)))
        return appWrite(bytes.getData(), bytes.getSize(), io, log);
    log.LogError("Failed to convert to StringCharset");
    log.LogDataSb("StringCharset", charset.name);
    return false;
}

// Reading

static bool encode(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log) {
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return encode.encodeBinary(bytes, out, false, log);
}

bool ClsStream::ReadBytes(DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, "ReadBytes", progress);
    return call.finish(appRead(out, call.io, call.log()));
}

bool ClsStream::ReadBd(ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "ReadBd", progress);
    DataBuffer bytes;
    return call.finish(appRead(bytes, call.io, call.log()) && out.append(bytes));
}

bool ClsStream::ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadBytesENC", progress);
    DataBuffer bytes;
    return call.finish(appRead(bytes, call.io, call.log()) && encode(bytes, encoding, out, call.log()));
}

bool ClsStream::ReadNBytes(int count, DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, "ReadNBytes", progress);
    return call.finish(readExactly(count, out, call.io, call.log()));
}

bool ClsStream::ReadNBytesENC(int count, const XString& encoding, XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadNBytesENC", progress);
    DataBuffer bytes;
    return call.finish(readExactly(count, bytes, call.io, call.log()) && encode(bytes, encoding, out, call.log()));
}

bool ClsStream::ReadString(XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadString", progress);
    return call.finish(readText(out, call.io, call.log()));
}

bool ClsStream::ReadSb(ClsStringBuilder& out, ProgressEvent* progress) {
    Call call(*this, "ReadSb", progress);
    XString text;
    return call.finish(readText(text, call.io, call.log()) && out.append(text));
}

bool ClsStream::ReadToCRLF(XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadToCRLF", progress);
    DataBuffer lineEnd;
    encodeMatch(XString("\r\n"), lineEnd);
    return call.finish(readTextThrough(lineEnd, out, call.io, call.log()));
}

bool ClsStream::ReadUntilMatch(const XString& match, XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadUntilMatch", progress);
    if (match.isEmpty()) {
        call.log().LogError("Match string is zero length.");
        return false;
    }
    DataBuffer bytes;
    encodeMatch(match, bytes);
    if (bytes.isEmpty()) {
        XString charset;
        get_StringCharset(charset);
        call.log().LogDataX("charset", charset);
        call.log().LogDataX("matchString", match);
        call.log().LogError("Match string is zero length after converting to charset.");
        return false;
    }
    return call.finish(readTextThrough(bytes, out, call.io, call.log()));
}

// Writing

bool ClsStream::WriteBd(ClsBinData& data, ProgressEvent* progress) {
    Call call(*this, "WriteBd", progress);
    const DataBuffer bytes = data.copy();
    return call.finish(appWrite(bytes.getData(), bytes.getSize(), call.io, call.log()));
}

bool ClsStream::WriteByte(int byte, ProgressEvent* progress) {
    Call call(*this, "WriteByte", progress);
    const uint8_t low = uint8_t(byte);
    return call.finish(appWrite(&low, 1, call.io, call.log()));
}

bool ClsStream::WriteBytes(const DataBuffer& bytes, ProgressEvent* progress) {
    Call call(*this, "WriteBytes", progress);
    return call.finish(appWrite(bytes.getData(), bytes.getSize(), call.io, call.log()));
}

bool ClsStream::WriteBytesENC(const XString& text, const XString& encoding, ProgressEvent* progress) {
    Call call(*this, "WriteBytesENC", progress);
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    DataBuffer bytes;
    if (encode.decodeString(text, bytes, false, call.log()))
        return call.finish(appWrite(bytes.getData(), bytes.getSize(), call.io, call.log()));
    call.log().LogError("Decoding failed.");
    call.log().LogDataX("encoding", encoding);
    return false;
}

bool ClsStream::WriteSb(ClsStringBuilder& text, ProgressEvent* progress) {
    Call call(*this, "WriteSb", progress);
    return call.finish(writeText(text.copy(), call.io, call.log()));
}

bool ClsStream::WriteString(const XString& text, ProgressEvent* progress) {
    Call call(*this, "WriteString", progress);
    return call.finish(writeText(text, call.io, call.log()));
}

bool ClsStream::WriteClose() {
    Call call(*this, "WriteClose", nullptr);
    return closeWriting(call.log());
}

}  // namespace quarvel
