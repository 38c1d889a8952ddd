#include <cstdlib>

#include "api/BinData.h"
#include "io/DataSource.h"
#include "io/Output.h"
#include "ssh/api/SFtpCall.h"

// Open remote files, piece by piece.

namespace quarvel {

namespace {

int64_t toNumber(const XString& decimal) { return std::strtoll(decimal.getUtf8(), nullptr, 10); }

bool checkHandle(const XString& handle, LogBase& log) {
    return !handle.isEmpty() ||
           fail(log, "The handle you passed in is empty!  It's likely your previous call to OpenFile failed.");
}

}  // namespace

bool ClsSFtp::OpenFile(const XString& remotePath, const XString& access, const XString& createDisposition,
                       XString& handle, ProgressEvent* progress) {
    Call call(*this, "OpenFile", progress);
    handle.clear();
    if (!call.begin()) return false;
    m_downloadRate.resetPerformanceMon();
    m_uploadRate.resetPerformanceMon();
    SftpSession::Opening opening{remotePath, access, createDisposition};
    const bool success = call.session().sftpOpenFile(opening, handle, call.io, call.log());
    if (!success && call.session().server().identifier.equals("SSH-2.0-2.0") &&
        createDisposition.equalsIgnoreCaseUtf8("openOrCreate"))
        call.log().LogInfo(
            "Note: This particular SSH server version (SSH-2.0-2.0) may have a bug where openOrCreate does not "
            "automatically create the remote file if it does not yet exist.  Try createTruncate instead.");
    return call.finish(success);
}

bool ClsSFtp::CloseHandle(const XString& handle, ProgressEvent* progress) {
    Call call(*this, "CloseHandle", progress);
    if (!call.begin()) return false;
    return call.finish(checkHandle(handle, call.log()) && call.session().sftpCloseHandle(handle, call.io, call.log()));
}

// What is known of a handle, without a question to the server

std::optional<SftpSession::OpenHandle> ClsSFtp::findHandle(const XString& handle) const {
    const Ref<SftpSession> session = this->session();
    if (!session) return {};
    return session->handles.read([&](auto& all) -> std::optional<SftpSession::OpenHandle> {
        const auto record = all.find(handle.view());
        return record == all.end() ? std::nullopt : std::optional(record->second);
    });
}

bool ClsSFtp::Eof(const XString& handle) {
    MethodFrame frame(*this, "Eof", MethodFrame::waiting);
    frame.log().LogDataX("handle", handle);
    const auto record = findHandle(handle);
    if (!record) frame.log().LogError("Handle is invalid.");
    return !record || record->eof;
}

bool ClsSFtp::LastReadFailed(const XString& handle) {
    const auto record = findHandle(handle);
    return !record || record->lastOpFailed;
}

int ClsSFtp::LastReadNumBytes(const XString& handle) {
    const auto record = findHandle(handle);
    return record ? int(record->lastNumBytes) : 0;
}

// Reading

bool ClsSFtp::readBytes(Call& call, const XString& handle, int64_t offset, int numBytes, DataBuffer& out) {
    LogBase& log = call.log();
    if (!checkHandle(handle, log)) return false;
    const auto record = findHandle(handle);
    if (!record) return fail(log, "Invalid handle.");
    if (numBytes < 0) return fail(log, "The number of bytes is negative.");
    const auto note = [&](const SftpTransfers::Reading& reading, bool success) {
        call.session().handles.change([&](auto& all) {
            const auto now = all.find(handle.view());
            if (now == all.end()) return;
            now->second.eof = reading.reachedEnd;
            now->second.lastNumBytes = uint32_t(reading.delivered);
            now->second.lastOpFailed = !success;
            now->second.nextReadIdx = int64_t(reading.offset + reading.delivered);
        });
    };
    SftpTransfers::Reading reading;
    reading.offset = uint64_t(offset < 0 ? record->nextReadIdx : offset);
    reading.size = uint64_t(numBytes);
    if (offset < 0 && record->eof) {
        log.LogError("Already at end-of-file.");
        reading.reachedEnd = true;
        note(reading, true);
        return true;
    }
    log.LogDataInt64("offset", int64_t(reading.offset));
    log.LogDataLong("numBytes", numBytes);
    call.monitor().progressReset(numBytes);
    OutputDataBuffer output(out);
    output.progressByCount = true;
    const bool success = call.transfers(m_downloadRate).read(handle, reading, output);
    if (success) call.monitor().consumeRemaining(log);
    note(reading, success);
    log.LogDataInt64("numBytesReceived", int64_t(reading.delivered));
    call.disconnectIfAborted();
    return success;
}

bool ClsSFtp::readFileBytes(const char* method, const XString& handle, int64_t offset, int numBytes, DataBuffer& out,
                            ProgressEvent* progress) {
    Call call(*this, method, progress);
    out.clear();
    if (!call.begin()) return false;
    return call.finish(readBytes(call, handle, offset, numBytes, out));
}

bool ClsSFtp::ReadFileBytes(const XString& handle, int numBytes, DataBuffer& out, ProgressEvent* progress) {
    return readFileBytes("ReadFileBytes", handle, goesOn, numBytes, out, progress);
}

bool ClsSFtp::ReadFileBytes32(const XString& handle, int64_t offset, int numBytes, DataBuffer& out,
                              ProgressEvent* progress) {
    return readFileBytes("ReadFileBytes32", handle, offset, numBytes, out, progress);
}

bool ClsSFtp::ReadFileBytes64(const XString& handle, int64_t offset, int numBytes, DataBuffer& out,
                              ProgressEvent* progress) {
    return readFileBytes("ReadFileBytes64", handle, offset, numBytes, out, progress);
}

bool ClsSFtp::ReadFileBytes64s(const XString& handle, const XString& offset, int numBytes, DataBuffer& out,
                               ProgressEvent* progress) {
    return readFileBytes("ReadFileBytes64s", handle, toNumber(offset), numBytes, out, progress);
}

bool ClsSFtp::ReadFileBd(const XString& handle, int numBytes, ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "ReadFileBd", progress);
    if (!call.begin()) return false;
    DataBuffer bytes;
    const bool success = readBytes(call, handle, goesOn, numBytes, bytes);
    return call.finish(out.append(bytes) && success);
}

bool ClsSFtp::readFileText(const char* method, const XString& handle, int64_t offset, int numBytes,
                           const XString& charset, XString& out, ProgressEvent* progress) {
    Call call(*this, method, progress);
    out.clear();
    if (!call.begin()) return false;
    DataBuffer bytes;
    const bool isRead = readBytes(call, handle, offset, numBytes, bytes);
    // What the text does not get is for the next read: all after a failure, else a character that the end has cut.
    const size_t whole = isRead ? wholeText(bytes, charset) : 0, rest = bytes.getSize() - whole;
    if (offset < 0 && rest > 0 && (whole > 0 || !isRead)) {
        const bool isCut = call.session().handles.change([&](auto& all) {
            const auto record = all.find(handle.view());
            if (record == all.end() || (isRead && record->second.eof)) return false;
            record->second.nextReadIdx -= int64_t(rest);
            record->second.lastNumBytes -= uint32_t(rest);
            return true;
        });
        if (isCut) bytes.shorten(rest);
    }
    return call.finish(isRead && bytesToTextByCharsetName(charset, bytes, out, call.log()));
}

bool ClsSFtp::ReadFileText(const XString& handle, int numBytes, const XString& charset, XString& out,
                           ProgressEvent* progress) {
    return readFileText("ReadFileText", handle, goesOn, numBytes, charset, out, progress);
}

bool ClsSFtp::ReadFileText32(const XString& handle, int64_t offset, int numBytes, const XString& charset, XString& out,
                             ProgressEvent* progress) {
    return readFileText("ReadFileText32", handle, offset, numBytes, charset, out, progress);
}

bool ClsSFtp::ReadFileText64(const XString& handle, int64_t offset, int numBytes, const XString& charset, XString& out,
                             ProgressEvent* progress) {
    return readFileText("ReadFileText64", handle, offset, numBytes, charset, out, progress);
}

bool ClsSFtp::ReadFileText64s(const XString& handle, const XString& offset, int numBytes, const XString& charset,
                              XString& out, ProgressEvent* progress) {
    return readFileText("ReadFileText64s", handle, toNumber(offset), numBytes, charset, out, progress);
}

int ClsSFtp::AccumulateBytes(const XString& handle, int maxBytes, ProgressEvent* progress) {
    Call call(*this, "AccumulateBytes", progress);
    if (!call.begin()) return -1;
    DataBuffer bytes;
    const bool success = readBytes(call, handle, goesOn, maxBytes, bytes);
    m_accumulated.change([&](DataBuffer& all) { all.appendDb(bytes); });
    return call.finish(success) ? int(bytes.getSize()) : -1;
}

void ClsSFtp::ClearAccumulateBuffer() {
    m_accumulated.change([](DataBuffer& all) { all.clearWithDeallocate(); });
}

// Writing

bool ClsSFtp::writeBytes(Call& call, const XString& handle, int64_t offset, const DataBuffer& data) {
    LogBase& log = call.log();
    if (!checkHandle(handle, log)) return false;
    if (offset < 0) {
        const auto record = findHandle(handle);
        if (!record) return fail(log, "Invalid handle.");
        offset = record->writePosition;
        // A file may have been there before.
        if (offset == 0) {
            offset = std::max<int64_t>(call.session().getFileSize({handle, true}, true, call.io, log), 0);
            if (call.session().hasEnded()) return false;
        }
        log.LogDataInt64("currentRemoteFilePosition", offset);
    }
    call.monitor().progressReset(int64_t(data.getSize()));
    _qvMemoryDataSource source(data.bytes());
    const bool success = call.transfers(m_uploadRate).writeDataSource(handle, offset, source);
    if (success) call.monitor().consumeRemaining(log);
    call.disconnectIfAborted();
    return success;
}

bool ClsSFtp::writeFileBytes(const char* method, const XString& handle, int64_t offset, const DataBuffer& data,
                             ProgressEvent* progress) {
    Call call(*this, method, progress);
    if (!call.begin()) return false;
    return call.finish(writeBytes(call, handle, offset, data));
}

bool ClsSFtp::WriteFileBytes(const XString& handle, const DataBuffer& data, ProgressEvent* progress) {
    return writeFileBytes("WriteFileBytes", handle, goesOn, data, progress);
}

bool ClsSFtp::WriteFileBytes32(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* progress) {
    return writeFileBytes("WriteFileBytes32", handle, offset, data, progress);
}

bool ClsSFtp::WriteFileBytes64(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* progress) {
    return writeFileBytes("WriteFileBytes64", handle, offset, data, progress);
}

bool ClsSFtp::WriteFileBytes64s(const XString& handle, const XString& offset, const DataBuffer& data,
                                ProgressEvent* progress) {
    return writeFileBytes("WriteFileBytes64s", handle, toNumber(offset), data, progress);
}

bool ClsSFtp::WriteFileBd(const XString& handle, ClsBinData& data, ProgressEvent* progress) {
    return writeFileBytes("WriteFileBd", handle, goesOn, data.copy(), progress);
}

bool ClsSFtp::writeFileText(const char* method, const XString& handle, int64_t offset, const XString& charset,
                            const XString& text, ProgressEvent* progress) {
    Call call(*this, method, progress);
    if (!call.begin()) return false;
    DataBuffer bytes;
    return call.finish(convertToBytesByCharsetName(charset, text, bytes, false, call.log()) &&
                       writeBytes(call, handle, offset, bytes));
}

bool ClsSFtp::WriteFileText(const XString& handle, const XString& charset, const XString& text,
                            ProgressEvent* progress) {
    return writeFileText("WriteFileText", handle, goesOn, charset, text, progress);
}

bool ClsSFtp::WriteFileText32(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                              ProgressEvent* progress) {
    return writeFileText("WriteFileText32", handle, offset, charset, text, progress);
}

bool ClsSFtp::WriteFileText64(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                              ProgressEvent* progress) {
    return writeFileText("WriteFileText64", handle, offset, charset, text, progress);
}

bool ClsSFtp::WriteFileText64s(const XString& handle, const XString& offset, const XString& charset,
                               const XString& text, ProgressEvent* progress) {
    return writeFileText("WriteFileText64s", handle, toNumber(offset), charset, text, progress);
}

bool ClsSFtp::Add64(const XString& first, const XString& second, XString& out) {
    out.clear();
    return out.appendInt64(int64_t(uint64_t(toNumber(first)) + uint64_t(toNumber(second))));
}

}  // namespace quarvel
