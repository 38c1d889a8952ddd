#include "api/FileAccess.h"

#include <algorithm>

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "io/FileSys.h"
#include "platform/Error.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"

namespace quarvel {

using platform::Creation;

void ClsFileAccess::get_CurrentDir(XString& out) const { FileSys::getCurrentDir(out); }

void ClsFileAccess::get_FileOpenErrorMsg(XString& out) const {
    switch (m_openError) {
        case 0:
            return void(out.setFromUtf8("Success."));
        case accessDenied:
            return void(out.setFromUtf8("Access denied."));
        case notFound:
            return void(out.setFromUtf8("File not found."));
        case tooManyOpen:
            return void(out.setFromUtf8("The process already has the maximum number of files open."));
        default:
            out.setFromUtf8("General (non-specific) open error.");
    }
}

void ClsFileAccess::closeFile() {
    m_file.closeHandle();
    m_endOfFile = false;
    m_scanPosition = 0;
    m_openError = 0;
}

bool ClsFileAccess::FileOpen(const XString& path, uint32_t accessMode, uint32_t shareMode, uint32_t createDisposition,
                             uint32_t attributes) {
    MethodFrame frame(*this, "FileOpen");
    closeFile();
    if (FileSys::createFileWithRetry(m_file, path, accessMode, shareMode, createDisposition, attributes, frame.log()))
        return true;
    uint32_t error = platform::lastError();
    frame.log().LogDataUint32("dwLastError", error);
    m_openError = error == platform::fileNotFound || error == platform::pathNotFound ? notFound
                  : error == platform::accessDenied                                  ? accessDenied
                  : error == platform::tooManyOpenFiles                              ? tooManyOpen
                                                                                     : general;
    return false;
}

bool ClsFileAccess::openAs(TextView method, const XString& path, const platform::OpenMode& mode, bool atEnd) {
    MethodFrame frame(*this, method);
    closeFile();
    platform::OpenMode chosen = mode;
    chosen.exclusive = m_lockOnOpen;
    int reason;
    bool opened = FileSys::openInto(m_file, path, chosen, reason, frame.log()) &&
                  (!atEnd || m_file.setFilePointerToEnd(frame.log()));
    m_openError = reason;
    return frame.finish(opened);
}

bool ClsFileAccess::OpenForRead(const XString& path) { return openAs("OpenForRead", path, {.read = true}, false); }

bool ClsFileAccess::OpenForWrite(const XString& path) {
    return openAs("OpenForWrite", path, {.write = true, .creation = Creation::makeOrEmpty}, false);
}

bool ClsFileAccess::OpenForReadWrite(const XString& path) {
    return openAs("OpenForReadWrite", path, {.read = true, .write = true, .creation = Creation::existingOrNew}, false);
}

bool ClsFileAccess::OpenForAppend(const XString& path) {
    return openAs("OpenForAppend", path, {.read = true, .write = true, .creation = Creation::existingOrNew}, true);
}

void ClsFileAccess::FileClose() {
    MethodFrame frame(*this, "FileClose");
    if (!m_file.closeHandle()) frame.log().LogLastWindowsError();
    m_endOfFile = false;
}

bool ClsFileAccess::read(int64_t count, DataBuffer& out, LogBase& log) {
    if (count < 0) return fail(log, "The number of bytes cannot be negative.");
    if (count == 0) return (log.LogError("Requested number of bytes is zero"), true);
    // Memory is taken for what is there, not for what is asked.
    constexpr size_t piece = 1 << 20;
    size_t before = out.getSize();
    for (size_t left = size_t(count), got = 1; left > 0 && got > 0; left -= got) {
        size_t wanted = std::min(left, piece);
        bool end;
        if (!m_file.readBytes(out.getAppendPtr(wanted), wanted, got, end, log)) {
            out.setDataSize(before);
            return false;
        }
        out.addToSize(got);
        m_endOfFile = end;
        if (end) break;
    }
    return true;
}

bool ClsFileAccess::FileRead(int64_t maxNumBytes, DataBuffer& out) {
    MethodFrame frame(*this, "FileRead");
    return read(maxNumBytes, out, frame.log());
}

bool ClsFileAccess::FileReadBd(int64_t maxNumBytes, ClsBinData& out) {
    MethodFrame frame(*this, "FileReadBd");
    return out.change([&](DataBuffer& bytes) { return read(maxNumBytes, bytes, frame.log()); });
}

bool ClsFileAccess::write(const void* bytes, size_t count, LogBase& log) {
    if (!m_file.isHandleOpen()) return fail(log, "File not open");
    return m_file.writeBytes(bytes, count, log);
}

bool ClsFileAccess::FileWrite(const DataBuffer& data) {
    MethodFrame frame(*this, "FileWrite");
    return write(data.getData(), data.getSize(), frame.log());
}

bool ClsFileAccess::FileWriteBd(ClsBinData& data, int64_t offset, int64_t numBytes) {
    MethodFrame frame(*this, "FileWriteBd");
    return data.read([&](const DataBuffer& bytes) {
        const size_t start = size_t(std::max<int64_t>(offset, 0));
        if (start >= bytes.getSize()) return fail(frame.log(), "The offset is beyond the end of the data.");
        return write(bytes.getDataAt(start), bytes.countFrom(start, size_t(std::max<int64_t>(numBytes, 0))),
                     frame.log());
    });
}

bool ClsFileAccess::FileSeek(int64_t offset, int origin) {
    MethodFrame frame(*this, "FileSeek");
    return origin == 1 || origin == 2 ? m_file.setFilePointerRelative(offset, origin == 2, frame.log())
                                      : m_file.setFilePointerAbsolute(offset, frame.log());
}

bool ClsFileAccess::Truncate() {
    MethodFrame frame(*this, "Truncate");
    if (!m_file.isHandleOpen()) return fail(frame.log(), "File not open");
    int64_t position = m_file.getFilePosition(frame.log());
    return position >= 0 && m_file.truncateAt(position, frame.log());
}

bool ClsFileAccess::writeText(const XString& text, const XString& charset, LogBase& log) {
    DataBuffer bytes;
    return fileText(text, charset, false, bytes, log) && write(bytes.getData(), bytes.getSize(), log);
}

bool ClsFileAccess::fileText(const XString& text, const XString& charsetName, bool withBom, DataBuffer& out,
                             LogBase& log) {
    _qvCharset charset;
    bool converted =
        charset.setByName(charsetName) && !EncodingConvert::needsLookAlikes(charset.getCodePage(), text) &&
        (withBom ? text.getConvertedCharsetWithPreamble(charset, out) : text.getConvertedCharset(charset, out));
    if (converted) return true;
    log.LogError(charset.getCodePage() ? "The text has characters that the charset lacks." : "Unrecognized charset.");
    log.LogDataX("charset", charsetName);
    return false;
}

bool ClsFileAccess::AppendText(const XString& text, const XString& charset) {
    MethodFrame frame(*this, "AppendText");
    return writeText(text, charset, frame.log());
}

bool ClsFileAccess::AppendAnsi(const XString& text) {
    MethodFrame frame(*this, "AppendAnsi");
    return writeText(text, "ansi", frame.log());
}

bool ClsFileAccess::AppendSb(ClsStringBuilder& text, const XString& charset) {
    MethodFrame frame(*this, "AppendSb");
    return text.read([&](const XString& content) { return writeText(content, charset, frame.log()); });
}

bool ClsFileAccess::AppendBd(ClsBinData& data) {
    MethodFrame frame(*this, "AppendBd");
    return data.read([&](const DataBuffer& bytes) { return write(bytes.getData(), bytes.getSize(), frame.log()); });
}

bool ClsFileAccess::AppendUnicodeBOM() {
    MethodFrame frame(*this, "AppendUnicodeBOM");
    return write("\xFF\xFE", 2, frame.log());
}

bool ClsFileAccess::AppendUtf8BOM() {
    MethodFrame frame(*this, "AppendUtf8BOM");
    return write("\xEF\xBB\xBF", 3, frame.log());
}

}  // namespace quarvel
