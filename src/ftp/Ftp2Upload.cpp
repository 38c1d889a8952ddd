#include "core/AccountingPause.h"
#include "ftp/Ftp2Engine.h"
#include "io/FileDataSource.h"

namespace quarvel {

namespace {

// Between the pieces that are sent
class AfterPiece final : public _qvSendOnSocketCb {
public:
    explicit AfterPiece(std::function<bool()> work) : m_work(std::move(work)) {}
    bool pieceSent(const SocketParams&, LogBase&) override { return m_work(); }

private:
    const std::function<bool()> m_work;
};

// This file alone, which the reply may name. On a full disk each further one would cost the one that it replaces.
bool isFileRefused(const FtpReply& reply, const StringBuffer& path) {
    const auto says = [&](const char* words) {
        return reply.text.containsNoCase(words) && !path.containsNoCase(words);
    };
    return (reply.status == 550 || reply.status == 553) && !says("no space") && !says("enough space") && !says("quota");
}

}  // namespace

bool _qvFtp2::uploadFromLocalFile(TextView remotePath, TextView localPath, Upload& upload, const SocketParams& io,
                                  LogBase& log) {
    LogContextExitor context(log, "uploadFromLocalFile");
    _qvFileDataSource source;
    upload = {};
    if (!source.openDataSourceFileUtf8(localPath, log)) return false;
    const int64_t size = source.getFileSize64(&log);
    if (isLoud(log)) log.LogDataInt64("localFileSize", size);
    if (!uploadFromDataSource(false, remotePath, source, size, upload, io, log)) return fail(log, "Failed.");
    // What was cut on its way is neither the old file nor the new one.
    upload.mayRetry = upload.skip = source.getFileSize64() < size;
    return !upload.skip || fail(log, "The local file is shorter than it was.");
}

bool _qvFtp2::uploadFromMemory(TextView remotePath, std::span<const uint8_t> bytes, Upload& upload,
                               const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "uploadFromMemory");
    log.LogDataInt64("numBytesToUpload", int64_t(bytes.size()));
    _qvMemoryDataSource source(bytes);
    upload = {};
    return uploadFromDataSource(false, remotePath, source, int64_t(bytes.size()), upload, io, log);
}

bool _qvFtp2::appendFromLocalFile(TextView remotePath, TextView localPath, Upload& upload, const SocketParams& io,
                                  LogBase& log) {
    LogContextExitor context(log, "appendFromLocalFile");
    _qvFileDataSource source;
    upload = {};
    if (!source.openDataSourceFileUtf8(localPath, log)) return false;
    const int64_t size = source.getFileSize64(&log);
    log.LogDataInt64("localFileSize2", size);
    return uploadFromDataSource(true, remotePath, source, size, upload, io, log);
}

bool _qvFtp2::appendFromMemory(TextView remotePath, std::span<const uint8_t> bytes, Upload& upload,
                               const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "appendFromMemory");
    _qvMemoryDataSource source(bytes);
    upload = {};
    return uploadFromDataSource(true, remotePath, source, int64_t(bytes.size()), upload, io, log);
}

bool _qvFtp2::setupResumeUpload(TextView remotePath, _qvDataSource* source, int64_t& remoteSize, const SocketParams& io,
                                LogBase& log) {
    LogContextExitor context(log, "setupResumeUpload", log.isVerbose());
    settings.restartNext = false;
    remoteSize = -1;
    StringBuffer size;
    if (!sizeCmdInner(remotePath, size, io, log) || !size.isDecimalNumber(false)) {
        if (log.isVerbose()) log.LogInfo("Unable to get remote file size.  Setting resume position to 0.");
        return isConnected() && !io.found.aborted;
    }
    remoteSize = size.int64Value();
    if (remoteSize <= 0) return true;
    if (source && !source->skipBytes(uint64_t(remoteSize), io, log)) {
        log.LogDataInt64("discardSize", remoteSize);
        return fail(log, "Failed to discard 1st N bytes.");
    }
    if (io.monitor() && io.monitor()->consumeProgress(remoteSize, log)) {
        io.found.aborted = true;
        return fail(log, "Aborted by application");
    }
    return true;
}

bool _qvFtp2::uploadFromDataSource(bool append, TextView remotePath, _qvDataSource& source, int64_t size,
                                   Upload& upload, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "uploadFromDataSource");
    if (!m_control.requireConnection(log)) return false;
    StringBuffer path(remotePath);
    path.trimTrailingCRLFs();
    if (path.isEmpty()) return fail(log, "Filename name is empty or NULL");
    if (isLoud(log)) {
        log.LogDataMax("initialGreeting", greeting(), 2000);
        log.LogDataBool("restartNext", settings.restartNext);
        log.LogDataBool("modeZ", m_isModeZ);
        log.LogDataBool("binaryMode", settings.binary);
    }
    if (!ensureCorrectMode(io, log)) return false;
    if (settings.restartNext) {
        int64_t remoteSize;
        if (!setupResumeUpload(path, &source, remoteSize, io, log)) return false;
        if (size >= 0 && remoteSize > size) return fail(log, "Already at end-of-file");
        append = remoteSize > 0;  // else what is there, if anything, is of no known size
        if (append && size >= 0) size -= remoteSize;
    }
    FtpReply reply;
    if (const int64_t toAllocate = std::exchange(settings.allocateSize, 0)) {
        LogContextExitor allo(log, "allo");
        if (!simpleCommand("ALLO", std::to_string(toAllocate), 200, 299, reply, io, log))
            return fail(log, "ALLO command failed");
    }
    const bool verifies = settings.autoXcrc && m_server.xcrc && !append;
    source.computeCrc = verifies;
    if (verifies && isLoud(log)) log.LogInfo("XCRC enabled for this upload.");

    DataChannel channel;
    for (bool second : {false, true}) {
        channel = {};
        if (!openDataChannel(channel, "Failed to setup data connection for upload.", io, log) ||
            !startTransfer(append ? "APPE" : "STOR", path, channel, io, log))
            return false;
        // An active connection may have come too late for a server in a hurry.
        const bool mayTryAgain = settings.quiet && !second && !settings.passive && !channel.connection;
        if (!mayTryAgain || !channel.first->isRefusal()) break;
    }
    m_uploaded.insert(lastPart(path));
    upload.finalStatus = channel.last ? channel.last->status : 0;
    if (!channel.first->isPreliminary()) {
        closeData(channel, 50, io, log);
        if (channel.first->isPositive() && size == 0) return true;
        log.LogDataLong("statusCode", upload.finalStatus);
        log.LogDataMax("statusReply", channel.first->text, 2000);
        upload.skip = isFileRefused(*channel.first, path);
        return fail(log, channel.first->isPositive() ? "The server took no data." : "The server refuses the file.");
    }

    bool sent = false;
    const bool secured = convertDataConnToSsl(channel, true, io, log);
    const bool wasRefused = !secured && io.found.connectFailReason == noServerHello;
    if (secured && channel.connection) {
        sent = sendUploadFileData(channel, source, size, upload, io, log);
    } else {
        sent = secured && size == 0;
        if (channel.connection) channel.connection->sockCloseNoLog(Socket2::Closing::abortive, 100);
        channel.connection = nullptr;
    }

    if (io.monitor()) io.monitor()->progressInfo("PutFile", "Reading final reply.");
    if (!finishTransfer(channel, io, log)) return fail(log, "No final status reply.");
    upload.finalStatus = channel.last->status;
    upload.skip = isFileRefused(*channel.last, path) || (wasRefused && channel.last->isRefusal());
    if (!channel.last->isPositive()) {
        log.LogDataLong("statusCode", upload.finalStatus);
        log.LogDataMax("statusReply", channel.last->text, 2000);
        return fail(log, "Reply status code indicates an error.");
    }
    // Servers refuse to compute one of an empty file.
    return sent && (!verifies || source.getByteCount() == 0 || verifyCrc(path, source, io, log));
}

bool _qvFtp2::sendUploadFileData(DataChannel& channel, _qvDataSource& source, int64_t size, Upload& upload,
                                 const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendUploadFileData", isLoud(log));
    const uint32_t start = ProgressMonitor::clock();
    if (isLoud(log)) {
        log.LogDataInt64("sendBufferSize", int64_t(settings.sendBufferSize));
        log.LogInfo(m_isModeZ ? "Sending compressed..." : "Sending uncompressed...");
    }
    const SocketParams dataIo(io.monitor());
    m_control.startKeepAlive();
    uploadTransferRate = 0;
    bool success;
    if (m_isModeZ) {
        success = channel.connection->sendZlibOnSocketFromSource(source, dataIo, log);
    } else {
        DataBuffer lastBytes;
        Socket2::SourceSend send;
        send.bufferSize = settings.sendBufferSize;
        send.performance = &m_sendRate;
        send.reportProgress = true;
        send.expectedTotal = uint64_t(std::max<int64_t>(size, 0));
        send.lastBytes = &lastBytes;
        uint64_t counted = 0;
        AfterPiece afterPiece([&] {
            bytesSent += send.total - std::exchange(counted, send.total);
            uploadTransferRate = send.bytesPerSecond;
            return m_control.keepAlive(io, log);
        });
        send.callback = &afterPiece;
        success = channel.connection->sendOnSocketFromSource(source, send, settings.idleTimeoutMs, dataIo, log);
        if (isLoud(log) && send.total) log.LogDataHexDb("lastBytesSent", lastBytes);
    }
    io.found.aborted = dataIo.found.aborted || io.queryAbort(log);
    if (!success) {
        upload.mayRetry = dataIo.found.errorClass == SocketErrorClass::reset;
        if (upload.mayRetry) log.LogError("Peer reset connection.");
        if (io.found.aborted) log.LogError("The FTP upload was aborted in an event callback.");
        log.LogError("Failed to upload data.");
        m_control.note("Failed to send data, closing data connection.\r\n");
    }
    if (io.monitor()) io.monitor()->progressInfo("PutFile", "Closing data connection.");
    // The server reads to the end before it closes too. Of what was cut, it should not think that this was all.
    if (!success) channel.connection->sockCloseNoLog(Socket2::Closing::abortive, 100);
    closeData(channel, settings.idleTimeoutMs, io, log);
    if (isLoud(log)) {
        log.LogDataUint32("uploadRate", uploadTransferRate);
        log.LogDataInt64("cumulativeNumBytesSent", int64_t(bytesSent));
        log.LogElapsedMs("UploadData", start);
    }
    return success;
}

bool _qvFtp2::verifyCrc(TextView remotePath, const _qvDataSource& source, const SocketParams& io, LogBase& log) {
    log.LogHex("localFileCrc", source.getCrc32());
    StringBuffer crc;
    if (!xcrc(remotePath, crc, io, log)) return fail(log, "XCRC failed");
    return StringBuffer::parseHexUInt32(crc) == source.getCrc32() || fail(log, "Local and remote CRCs do not match.");
}

}  // namespace quarvel
