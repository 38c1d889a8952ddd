#include "api/Charset.h"

#include "core/MethodFrame.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"
#include "text/TextPieces.h"

namespace quarvel {

namespace {

constexpr uint64_t largeFile = 10'000'000;
constexpr const char* charactersLost = "Non-convertable characters may have been dropped or substituted";

DataBuffer byteOrderMark(int codePage) {
    DataBuffer mark;
    switch (codePage) {
        case codepage::utf8:
            mark.append("\xEF\xBB\xBF", 3);
            break;
        case codepage::utf16:
            mark.append("\xFF\xFE", 2);
            break;
        case codepage::utf16BE:
            mark.append("\xFE\xFF", 2);
            break;
        case codepage::utf32:
        case 65005:
            mark.append("\xFF\xFE\0\0", 4);
            break;
        case codepage::utf32BE:
        case 65006:
            mark.append("\0\0\xFE\xFF", 4);
    }
    return mark;
}

// Text that only changed its file still has the mark with which it came. PDF documents stay as they are.
void renewMark(DataBuffer& text, int codePage, bool wanted) {
    if (text.beginsWith("%PDF-1", 6)) return;
    const DataBuffer mark = byteOrderMark(codePage);
    const bool isThere = !mark.isEmpty() && text.beginsWith(mark.getData(), mark.getSize());
    if (isThere && !wanted) text.removeChunk(0, int(mark.getSize()));
    if (wanted && !isThere) text.insertAt(0, mark.getData(), mark.getSize());
}

void asQuotedPrintable(const DataBuffer& bytes, StringBuffer& out) {
    ContentCoding coding;
    coding.setLineLength(9'999'999);
    coding.encodeQuotedPrintable(bytes.getData(), bytes.getSize(), out);
}

}  // namespace

// Properties

void ClsCharset::Choice::get(const ClsCharset& owner, XString& out) const {
    CritSecExitor lock(owner);
    out.setFromUtf8(name);
}

void ClsCharset::Choice::put(ClsCharset& owner, const XString& charset) {
    CritSecExitor lock(owner);
    int found = charsetNameToCodePageStr(charset);
    if (!found) return;
    name.setString(charset);
    codePage = found;
}

void ClsCharset::get_AltToCharset(XString& out) const {
    CritSecExitor lock(*this);
    StringBuffer name;
    if (m_altToCodePage) codePageToCharsetName(m_altToCodePage, name);
    out.takeUtf8Sb(name);
}

void ClsCharset::put_AltToCharset(const XString& charset) {
    CritSecExitor lock(*this);
    if (int codePage = charsetNameToCodePageStr(charset)) m_altToCodePage = codePage;
}

void ClsCharset::get_LastInputAsHex(XString& out) const {
    CritSecExitor lock(*this);
    out.clear();
    out.appendHexDump(m_lastInput.getData(), m_lastInput.getSize());
}

void ClsCharset::get_LastOutputAsHex(XString& out) const {
    CritSecExitor lock(*this);
    out.clear();
    out.appendHexDump(m_lastOutput.getData(), m_lastOutput.getSize());
}

void ClsCharset::get_LastInputAsQP(XString& out) const {
    CritSecExitor lock(*this);
    out.clear();
    asQuotedPrintable(m_lastInput, out.getUtf8SbRw());
}

void ClsCharset::get_LastOutputAsQP(XString& out) const {
    CritSecExitor lock(*this);
    out.clear();
    asQuotedPrintable(m_lastOutput, out.getUtf8SbRw());
}

void ClsCharset::SetErrorBytes(const DataBuffer& bytes) {
    CritSecExitor lock(*this);
    m_errorBytes.clear();
    m_errorBytes.appendDb(bytes);
}

void ClsCharset::SetErrorString(const XString& text, const XString& charset) {
    CritSecExitor lock(*this);
    DataBuffer utf16;
    text.getUtf16Db(false, utf16);
    m_errorBytes.clear();
    LogNull none;
    EncodingConvert().EncConvert(codepage::utf16, charsetNameToCodePageStr(charset), utf16.getData(), utf16.getSize(),
                                 m_errorBytes, none);
}

void ClsCharset::setupConverter(EncodingConvert& convert) const {
    convert.setErrorAction(m_errorAction);
    convert.setAltToCodePage(m_altToCodePage);
    convert.setErrorBytes(m_errorBytes.getData(), int(std::min<size_t>(m_errorBytes.getSize(), 100)));
}

// Text of a charset whose characters are bytes may have been widened to UTF-16 by whoever made it.
bool ClsCharset::fromCharsetIsByteText() const {
    std::string_view name = m_from.name.view();
    return name.starts_with("iso-2022-") || name.starts_with("iso-8859-") || name.starts_with("windows-") ||
           name == "utf-8" || name == "ascii" || name == "us-ascii";
}

void ClsCharset::saveInput(const DataBuffer& bytes) {
    m_lastInput.clear();
    m_lastOutput.clear();
    if (m_saveLast) m_lastInput.appendDb(bytes);
}

void ClsCharset::saveOutput(const DataBuffer& bytes) {
    m_lastOutput.clear();
    if (m_saveLast) m_lastOutput.appendDb(bytes);
}

// Bytes and strings

bool ClsCharset::ConvertData(const DataBuffer& bytes, DataBuffer& out) {
    MethodFrame frame(*this, "ConvertData");
    _qvLogger& log = frame.log();
    log.LogDataLong("fromCodePage", m_from.codePage);
    log.LogDataLong("toCodePage", m_to.codePage);
    DataBuffer input;
    input.appendDb(bytes);
    if (fromCharsetIsByteText() && input.isUtf16LeLatin1()) input.dropOddBytes();
    if (log.isVerbose()) log.LogDataQP("incomingBytesQP", input.getData(), input.getSize());
    log.LogDataInt64("numBytes", int64_t(input.getSize()));
    saveInput(input);
    EncodingConvert convert;
    setupConverter(convert);
    log.LogDataLong("errorAction", m_errorAction);
    log.LogDataLong("altToCodePage", m_altToCodePage);
    if (m_errorBytes.isEmpty())
        log.LogInfo("No default bytes");
    else
        log.LogDataQP("defaultBytesQP", m_errorBytes.getData(), m_errorBytes.getSize());
    bool converted = convert.EncConvert(m_from.codePage, m_to.codePage, input.getData(), input.getSize(), out, log);
    saveOutput(out);
    if (log.isVerbose()) log.LogDataQP("outputBytesQP", out.getData(), out.getSize());
    log.LogDataInt64("outSizeInBytes", int64_t(out.getSize()));
    if (!converted) {
        log.LogDataSb("from_charset", m_from.name);
        log.LogDataSb("to_charset", m_to.name);
        log.LogError(charactersLost);
    }
    return converted;
}

bool ClsCharset::convertFromUtf16(const DataBuffer& bytes, DataBuffer& out, LogBase& log) {
    saveInput(bytes);
    if (log.isVerbose()) {
        log.LogDataQP("incomingBytesQP", bytes.getData(), bytes.getSize());
        log.LogDataLong("toCodePage", m_to.codePage);
    }
    EncodingConvert convert;
    setupConverter(convert);
    bool converted = convert.EncConvert(codepage::utf16, m_to.codePage, bytes.getData(), bytes.getSize(), out, log);
    saveOutput(out);
    if (log.isVerbose()) log.LogDataQP("outputBytesQP", out.getData(), out.getSize());
    if (!converted) log.LogError(charactersLost);
    return converted;
}

bool ClsCharset::convertToUtf16(const DataBuffer& bytes, DataBuffer& out, LogBase& log) {
    saveInput(bytes);
    if (log.isVerbose()) log.LogDataQP("incomingBytesQP", bytes.getData(), bytes.getSize());
    EncodingConvert convert;
    setupConverter(convert);
    size_t mark = m_from.codePage == codepage::utf16 && bytes.beginsWith("\xFF\xFE", 2) ? 2 : 0;
    bool converted =
        convert.EncConvert(m_from.codePage, codepage::utf16, bytes.getData() + mark, bytes.getSize() - mark, out, log);
    saveOutput(out);
    if (log.isVerbose()) log.LogDataQP("outputBytesQP", out.getData(), out.getSize());
    if (!converted) log.LogError(charactersLost);
    return converted;
}

bool ClsCharset::ConvertFromUtf16(const DataBuffer& bytes, DataBuffer& out) {
    MethodFrame frame(*this, "ConvertFromUtf16");
    return frame.finish(convertFromUtf16(bytes, out, frame.log()));
}

bool ClsCharset::ConvertFromUnicode(const XString& text, DataBuffer& out) {
    MethodFrame frame(*this, "ConvertFromUnicode");
    DataBuffer utf16;
    text.getUtf16Db(false, utf16);
    return frame.finish(convertFromUtf16(utf16, out, frame.log()));
}

bool ClsCharset::ConvertToUtf16(const DataBuffer& bytes, DataBuffer& out) {
    MethodFrame frame(*this, "ConvertToUtf16");
    return frame.finish(convertToUtf16(bytes, out, frame.log()));
}

bool ClsCharset::ConvertToUnicode(const DataBuffer& bytes, XString& out) {
    MethodFrame frame(*this, "ConvertToUnicode");
    DataBuffer utf16;
    bool converted = convertToUtf16(bytes, utf16, frame.log());
    LogNull none;
    out.setFromEncoded(codepage::utf16, utf16, &none);
    return frame.finish(converted);
}

bool ClsCharset::conforms(const XString& charset, const DataBuffer& bytes, LogBase& log) {
    EncodingConvert convert;
    setupConverter(convert);
    DataBuffer converted;
    // To its own charset a text would only be copied.
    const int to = charsetNameToCodePageStr(charset) == codepage::utf16 ? codepage::utf8 : codepage::utf16;
    return convert.convertFromCharsetName(charset, to, bytes.getData(), bytes.getSize(), converted, log) &&
           !convert.hadErrors();
}

bool ClsCharset::VerifyData(const XString& charset, const DataBuffer& bytes) {
    MethodFrame frame(*this, "VerifyData");
    _qvLogger& log = frame.log();
    log.LogDataX("charset", charset);
    saveInput(bytes);
    if (!bytes.isEmpty()) log.LogDataHexDump("hexSample", bytes.getData(), std::min<size_t>(bytes.getSize(), 16));
    if (!isKnownCharset(charset)) {
        log.LogError("Invalid charset name");
        return false;
    }
    if (conforms(charset, bytes, log)) return frame.finish(true);
    log.LogError("Data does not conform to charset");
    return false;
}

bool ClsCharset::VerifyFile(const XString& charset, const XString& path) {
    MethodFrame frame(*this, "VerifyFile");
    _qvLogger& log = frame.log();
    DataBuffer bytes;
    const char* failure = nullptr;
    if (!isKnownCharset(charset)) {
        failure = "Invalid charset name";
    } else {
        if (!bytes.loadFileUtf8(path, log)) return frame.finish(false);
        saveInput(bytes);
        if (conforms(charset, bytes, log)) return frame.finish(true);
        failure = "Data does not conform to charset";
    }
    log.LogError(failure);
    log.LogDataX("charset", charset);
    return frame.finish(false);
}

int ClsCharset::CharsetToCodePage(const XString& name) const {
    StringBuffer text(name);
    text.trim();
    return charsetNameToCodePage(text);
}

bool ClsCharset::CodePageToCharset(int codePage, XString& out) const {
    StringBuffer name;
    return codePageToCharsetName(codePage, name) && out.takeUtf8Sb(name);
}

bool ClsCharset::LowerCase(const XString& text, XString& out) const {
    out.copyFromX(text);
    out.toLowerCase();
    return true;
}

bool ClsCharset::UpperCase(const XString& text, XString& out) const {
    out.copyFromX(text);
    out.toUpperCase();
    return true;
}

bool ClsCharset::UrlDecodeStr(const XString& text, XString& out) const {
    StringBuffer decoded(text);
    ContentCoding::urlDecodeSb(decoded);
    return out.setFromAnsi(decoded);
}

// Files

bool ClsCharset::ReadFile(const XString& path, DataBuffer& out) {
    MethodFrame frame(*this, "ReadFile");
    if (out.loadFileUtf8(path, frame.log())) return true;
    frame.log().LogError("Failed to read file");
    return false;
}

bool ClsCharset::WriteFile(const XString& path, const DataBuffer& bytes) {
    MethodFrame frame(*this, "WriteFile");
    return FileSys::writeFileDb(path, bytes, frame.log());
}

bool ClsCharset::ReadFileToString(const XString& path, const XString& charset, XString& out) {
    MethodFrame frame(*this, "ReadFileToString");
    return frame.finish(out.loadFileCharset(path, charset, frame.log()));
}

bool ClsCharset::WriteStringToFile(const XString& text, const XString& path, const XString& charset) {
    MethodFrame frame(*this, "WriteStringToFile");
    _qvLogger& log = frame.log();
    log.LogDataX("path", path);
    log.LogDataX("charset", charset);
    DataBuffer bytes;
    if (EncodingConvert::needsLookAlikes(charsetNameToCodePageStr(charset), text) ||
        !text.getConvertedByNameBom(charset, false, bytes)) {
        log.LogError("The text has characters that the charset lacks.");
        return frame.finish(false);
    }
    return frame.finish(FileSys::writeFileDb(path, bytes, log));
}

bool ClsCharset::writeConverted(const XString& path, bool withPreamble, DataBuffer& bytes, LogBase& log) {
    renewMark(bytes, m_to.codePage, withPreamble);
    if (FileSys::writeFileDb(path, bytes, log)) return true;
    log.LogError("Failed to write output file");
    return false;
}

bool ClsCharset::convertLargeFile(const XString& inPath, const XString& outPath, bool withPreamble, LogBase& log) {
    QuarvelHandle input;
    int reason;
    if (!FileSys::openForReadInto(input, inPath, reason, log)) {
        log.LogError("Failed to open input file");
        return false;
    }
    FileReplacement output;
    if (!output.begin(outPath, log)) {
        log.LogError("Failed to create output file");
        return false;
    }
    EncodingConvert convert;
    setupConverter(convert);
    TextPieces pieces(m_from.codePage);
    DataBuffer piece, ready, converted;
    piece.appendCharN(0, 128'000);
    bool complete = true, begun = false;
    for (bool atEnd = false; !atEnd;) {
        size_t count = 0;
        if (!input.readBytes(piece.bytesRw().data(), piece.getSize(), count, atEnd, log)) {
            log.LogError("Failed to read complete file");
            return false;
        }
        pieces.add({piece.getData(), count}, atEnd, ready);
        if (!ready.isEmpty())
            complete &=
                convert.EncConvert(pieces.codePage(), m_to.codePage, ready.getData(), ready.getSize(), converted, log);
        if (!ready.isEmpty()) convert.setContinues();
        if (!begun && (!ready.isEmpty() || atEnd)) {
            renewMark(converted, m_to.codePage, withPreamble);
            begun = true;
        }
        if (!output.handle().writeBytes(converted.getData(), converted.getSize(), log)) {
            log.LogError("Failed to write output file");
            return false;
        }
        converted.clear();
    }
    if (!complete) log.LogError(charactersLost);
    return output.commit(log);
}

bool ClsCharset::convertFile(const XString& inPath, const XString& outPath, bool withPreamble, LogBase& log) {
    log.LogDataLong("FromCodePage", m_from.codePage);
    log.LogDataLong("ToCodePage", m_to.codePage);
    bool known;
    uint64_t size = FileSys::fileSize64(inPath, known, log);
    if (!known) {
        log.LogError("Failed to get file size.");
        return false;
    }
    log.LogDataInt64("FileSize", int64_t(size));
    if (!EncodingConvert::canConvert(m_from.codePage, m_to.codePage)) {
        log.LogError("There is no conversion between these charsets.");
        return false;
    }
    if (size >= largeFile) return convertLargeFile(inPath, outPath, withPreamble, log);

    DataBuffer input, output;
    if (!input.loadFileUtf8(inPath, log)) {
        log.LogError("Failed to load input file");
        return false;
    }
    saveInput(input);
    EncodingConvert convert;
    setupConverter(convert);
    const int from = TextPieces(m_from.codePage).codePageWith(input.bytes());  // the mark tells the byte order
    if (!convert.EncConvert(from, m_to.codePage, input.getData(), input.getSize(), output, log)) {
        log.LogDataSb("from_charset", m_from.name);
        log.LogDataSb("to_charset", m_to.name);
        log.LogDataX("filename", inPath);
        log.LogError(charactersLost);
    }
    saveOutput(output);
    return writeConverted(outPath, withPreamble, output, log);
}

bool ClsCharset::ConvertFile(const XString& inPath, const XString& outPath) {
    MethodFrame frame(*this, "ConvertFile");
    return frame.finish(convertFile(inPath, outPath, true, frame.log()));
}

bool ClsCharset::ConvertFileNoPreamble(const XString& inPath, const XString& outPath) {
    MethodFrame frame(*this, "ConvertFileNoPreamble");
    return frame.finish(convertFile(inPath, outPath, false, frame.log()));
}

}  // namespace quarvel
