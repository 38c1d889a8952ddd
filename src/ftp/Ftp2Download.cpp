/*
 * Fetches remote files with RETR into a local file or an output. The entry points build a
 * Retrieval and hand it to downloadToOutput2, which makes one attempt: data connection, REST,
 * RETR, body, then a verdict on whether all came. Bytes pass from the data connection, inflated
 * first in MODE Z, through a counting sink and a line end converter where one is wanted. The
 * outcome comes back in Download and Retrieval::mayRetry, on which two callers retry. The settings
 * restartNext and nextDownloadStart serve once: they are cleared as they are taken, and the
 * Retrieval carries the position into later attempts.
 */
#include "compress/Deflate.h"
#include "core/AccountingPause.h"
#include "core/TentativeLog.h"
#include "ftp/DownloadFile.h"
#include "ftp/Ftp2Engine.h"
#include "ftp/OutputPipeCrlf.h"
#include "io/EnsureDir.h"
#include "io/FileSys.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

constexpr size_t receiveSize = 262144;
constexpr const char* addressInUse = "Address already in use";

// Counts for whoever looks from outside, and keeps the control connection alive.
class DownloadSink final : public _qvOutput {
public:
    // The references are kept, so the sink must not outlive the receiveData call that makes it.
    DownloadSink(_qvOutput& next, std::atomic<uint64_t>& bytes, std::atomic<uint32_t>& rate, FtpControl& control,
                 const SocketParams& controlIo, LogBase& log)
        : failure(log), m_next(next), m_bytes(bytes), m_rate(rate), m_control(control), m_controlIo(controlIo) {}

    // Errors of the next output go into failure, not into the log, and receiveData releases them
    // when writing was what went wrong. Bytes count only after they were written, so a rejected
    // block is in none of the totals.
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        if (!m_next.writeBytes(bytes, count, io, failure)) return false;
        total += count;
        m_bytes += count;
        // No time may have passed yet, and the test keeps that from dividing by zero. 3,000,000
        // bytes after 1500 ms give a rate of 2,000,000. The product is 64 bits wide, and a result
        // too large for the rate is capped.
        if (const uint32_t elapsed = ProgressMonitor::clock() - m_start)
            m_rate = uint32_t(std::min<uint64_t>(total * 1000 / elapsed, UINT32_MAX));
        // Without a control connection the last reply will be missing.
        if (!m_control.keepAlive(m_controlIo, log)) log.LogError("The control connection is lost.");
        return true;
    }

    // Bytes of this attempt as they reach the output, so inflated ones in MODE Z but before line
    // ends are converted. It becomes DownloadEnd::received.
    uint64_t total = 0;
    TentativeLog failure;  // why something could not be written: a full disk, say

private:
    _qvOutput& m_next;
    std::atomic<uint64_t>& m_bytes;
    std::atomic<uint32_t>& m_rate;
    FtpControl& m_control;
    // The caller's parameters, kept apart from those that writeBytesRaw gets, which belong to the
    // data connection.
    const SocketParams& m_controlIo;
    const uint32_t m_start = ProgressMonitor::clock();
};

// The compressed bytes of a connection: progress counts those that come out of them.
class CompressedSource final : public _qvDataSource {
public:
    CompressedSource(Socket2& connection, const SocketParams& io) : m_source(connection.source()), m_io(io) {}

    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams&, uint32_t timeoutMs,
                         LogBase& log) override {
        // The pause covers this one read, so the inflated bytes that the sink writes next do
        // count. Without it the monitor would get both sizes of the same data.
        const AccountingPause pause(m_io.monitor());
        return m_source.readSourceChunk(buffer, size, count, end, m_io, timeoutMs, log);
    }
    bool endOfStream() override { return m_source.endOfStream(); }

private:
    _qvDataSource& m_source;
    const SocketParams& m_io;
};

}  // namespace

// What the attempts at one file share. It refers to the path, the output and whatever begin
// captures, so these must live until the last attempt is over.
struct _qvFtp2::Retrieval {
    TextView remotePath;
    int64_t restartAt;
    _qvOutput& out;
    std::function<bool()> begin;  // the server begins to send
    // Cleared at the start of each attempt and set only by a refusal that comes before any data,
    // so a retry can't write bytes twice.
    bool mayRetry = false;
};

bool _qvFtp2::downloadToFile(TextView remotePath, TextView localPath, Download& download, const SocketParams& io,
                             LogBase& log) {
    LogContextExitor context(log, "downloadToFile", isLoud(log));
    download.bytesReceived = 0;
    download.skip = false;
    download.reply = {};
    if (!m_control.requireConnection(log)) return false;
    const bool resumes = std::exchange(settings.restartNext, false);  // not before: who connects again goes on
    if (isLoud(log)) log.LogData("localFilePath", localPath);
    if (download.createLocalDirs && !ensureFileUtf8(localPath, log)) return false;

    int64_t restartAt = 0;
    // The size of the local file becomes the restart position: 1000 bytes there mean REST 1000 and
    // an open that keeps them. A missing or an empty file gives 0, which is an ordinary download
    // from the start.
    if (resumes && FileSys::checkFileExists(localPath, log)) {
        bool known = false;
        restartAt = int64_t(FileSys::fileSize64(localPath, known, log));
        if (!known) return fail(log, "Failed to get files size for restart position.");
        if (isLoud(log)) log.LogInfo("Resuming transfer to local file");
    }
    DownloadFile file;
    int reason;
    if (!file.open(localPath, {restartAt > 0, download.allOrNothing, download.openNonExclusively}, reason, log)) {
        download.skip = settings.quiet && reason == FileSys::accessDenied;
        return false;
    }

    // The file is open already, but begin waits until the server has accepted RETR and the data
    // connection is ready. A refusal therefore comes before the old content is touched.
    Retrieval retrieval{remotePath, restartAt, file.output(), [&] { return file.begin(log); }};
    bool success = downloadToOutput2(retrieval, download, io, log);
    // Up to five retries, six attempts in all. Each waits about five seconds, in 100 naps of 50 ms
    // so that an abort is noticed soon. The loop of naps ends the same way for both, hence the
    // second question.
    for (int retries = 0; !success && retrieval.mayRetry && retries < 5; ++retries) {
        for (int i = 0; i < 100 && !io.queryAbort(log); ++i) platform::sleepMs(50);
        if (io.queryAbort(log)) break;
        log.LogInfo("Retrying because problem may be temporary.");
        success = downloadToOutput2(retrieval, download, io, log);
    }
    // The time is set while the file is still open, before finish. A server that can't tell it, or
    // a failed MDTM, leaves the download a success.
    if (success && !settings.quiet && !log.hasOption("NO_SET_LOCAL_FILE_TIME") &&
        !log.hasOption("NoPreserveFileTime")) {
        QuarvelSysTime time;
        FileTime64 instant;
        if (!m_server.mdtm) {
            log.LogInfo("MDTM is not supported by this FTP server.");
            log.LogInfo("Cannot maintain the last-modified date/time automatically.");
        } else if (getMdtm(remotePath, time, io, log)) {
            time.toFileTime64(instant);
            file.setTime(instant, log);
        }
    }
    // finish stands first so that it also runs after a failed transfer, and its own failure makes
    // the whole download fail.
    return file.finish(success, log) && success;
}

bool _qvFtp2::downloadToOutput(TextView remotePath, int64_t restartAt, _qvOutput& out, Download& download,
                               const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "downloadToOutput");
    if (!m_control.requireConnection(log)) return false;
    const bool resumes = std::exchange(settings.restartNext, false);
    // The caller's restartAt counts only where restartNext was set, else the transfer starts at 0.
    // There is nothing to prepare in an output, so begin just agrees.
    Retrieval retrieval{remotePath, resumes ? restartAt : 0, out, [] { return true; }};
    if (downloadToOutput2(retrieval, download, io, log)) return true;
    if (!retrieval.mayRetry) return false;
    platform::sleepMs(50);
    log.LogInfo("Retrying one time because problem may be temporary.");
    return downloadToOutput2(retrieval, download, io, log);
}

bool _qvFtp2::downloadEnd(TextView remotePath, int64_t start, int64_t size, _qvOutput& out, const SocketParams& io,
                          LogBase& log) {
    if (!m_server.restStream) return false;
    const AccountingPause pause(io.monitor());
    // Binary has to be set before ensureCorrectMode below, so that SIZE and RETR both speak of the
    // bytes as they are stored.
    const bool wasBinary = std::exchange(settings.binary, true);
    // Taken away so that downloadToOutput2 doesn't use it up when start is 0. It belongs to the
    // next ordinary download.
    const int64_t nextStart = std::exchange(settings.nextDownloadStart, -1);
    // The answer to SIZE is compared as text: for a size of 500 it must be "500", and anything
    // else ends the call before RETR. With start at 500 too, nothing is left to fetch, and that is
    // a success without a data connection.
    StringBuffer told;
    Retrieval retrieval{remotePath, start, out, [] { return true; }};
    Download download;
    // Listings may have the size of a link, or none.
    const bool success = ensureCorrectMode(io, log) && sizeCmdInner(remotePath, told, io, log) &&
                         told.equals(std::to_string(size)) &&
                         (start == size || downloadToOutput2(retrieval, download, io, log));
    // Else some servers begin the next file there, also one that is sent.
    if (start && download.reply.isRefusal() && !restart(0, io, log)) m_control.end(io, log);
    // Both settings go back after success and failure alike, so no return may be put between the
    // exchanges above and this place.
    settings.binary = wasBinary;
    settings.nextDownloadStart = nextStart;
    return success;
}

// One attempt, which first clears all that it reports. True means that nothing speaks against a
// complete file, also where the server gave no size to check against.
bool _qvFtp2::downloadToOutput2(Retrieval& retrieval, Download& download, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "downloadToOutput2", isLoud(log));
    retrieval.mayRetry = false;
    download.skip = false;
    download.reply = {};
    download.bytesReceived = 0;
    bytesReceived = 0;
    downloadTransferRate = 0;
    // Set again only at the very end, when data was to come and fell short. A refused RETR is a
    // failure but no partial transfer.
    state.change([](State& current) { current.partialTransfer = false; });
    StringBuffer path(retrieval.remotePath);
    path.trimTrailingCRLFs();
    // Checked after trimming, so a path of nothing but line ends is refused here too.
    if (path.isEmpty()) return fail(log, "Filename name is empty or NULL");
    if (!ensureCorrectMode(io, log)) return false;
    if (isLoud(log)) {
        log.LogDataBool("modeZ", m_isModeZ);
        log.LogDataBool("binaryMode", settings.binary);
        if (!settings.binary) log.LogDataLong("crlfMode", settings.crlfMode);
    }

    DataChannel channel;
    if (!openDataChannel(channel, "Failed to setup data connection for download.", io, log)) {
        download.skip = channel.refusedPort;
        return false;
    }
    // A later attempt asks for the same.
    if (retrieval.restartAt == 0 && settings.nextDownloadStart >= 0)
        retrieval.restartAt = std::exchange(settings.nextDownloadStart, -1);
    // REST has to come right before RETR, so it waits until the commands for the data connection
    // are through.
    if (retrieval.restartAt > 0 && !restart(retrieval.restartAt, io, log)) return false;
    if (!startTransfer("RETR", path, channel, io, log)) return false;
    download.reply = *channel.first;
    // startTransfer only promises that a reply came. One that isn't preliminary means that no data
    // will follow.
    if (!channel.first->isPreliminary()) {
        const StringBuffer& text = channel.first->text;
        // A port still in use frees itself after a while, so this refusal alone is worth another
        // attempt. Case is ignored, since servers write the words differently.
        retrieval.mayRetry = text.beginsWith("425") && text.containsNoCase(addressInUse);
        // These two statuses concern the one file, so a caller with many can go on to the next.
        download.skip = channel.first->status == 450 || channel.first->status == 550;
        closeData(channel, 50, io, log);
        log.LogError("Failed due to status code.");
        log.LogDataLong("statusCode", channel.first->status);
        log.LogDataMax("statusReply", text, 2000);
        return false;
    }

    const AnnouncedSize size = parseIntermediateRetrReply(
        channel.first->text, {greeting(), m_server.syst, m_server.ignoreIntermediateByteCount || m_isModeZ,
                              m_listingFormat == FtpListingFormat::openVms});
    announceSize(size, retrieval.restartAt, download, io, log);
    DownloadEnd end;
    // Only in binary without MODE Z does the server's count match the bytes that arrive. Otherwise
    // line ends or compression change it, and no expected count is set.
    const bool exact = size.isExact && settings.binary && !m_isModeZ;
    const std::optional<uint64_t> whole = size.bytes               ? size.bytes
                                          : download.knownSize > 0 ? std::optional(uint64_t(download.knownSize))
                                                                   : std::nullopt;
    if (exact && whole) {
        // This server tells what is left.
        const uint64_t had = m_server.proFtpd && size.bytes ? 0 : uint64_t(retrieval.restartAt);
        // With 1000 bytes in all and a restart at 300, 700 are expected. ProFTPD says 700 itself,
        // so nothing is taken off. The minimum keeps a restart at 1200 from wrapping below zero:
        // it expects 0.
        end.expected = *whole - std::min(had, *whole);
    }
    // What was there before stays until data can come.
    if (!convertDataConnToSsl(channel, false, io, log) || !retrieval.begin()) {
        // RETR has been accepted by now, so the data connection is dropped and the control
        // connection settled before the session can take another command.
        if (channel.connection) channel.connection->sockCloseNoLog(Socket2::Closing::abortive, 100);
        m_control.settle(io, log);
        return false;
    }

    OutputPipeCrlf lineEnds(&retrieval.out, settings.crlfMode);
    const bool convertsLineEnds = !settings.binary && settings.crlfMode != 0;
    // The comparison holds only where the server named a size of zero. An unknown size doesn't
    // count as empty.
    receiveData(channel, size.bytes == 0u, convertsLineEnds ? lineEnds : retrieval.out, end, io, log);
    download.bytesReceived = end.received;
    // The data connection has parameters of its own, so the caller's must be told of the abort
    // here.
    if (end.data == DownloadEnd::aborted) io.found.aborted = true;
    const bool wasCutHere = end.data == DownloadEnd::notWritten || end.data == DownloadEnd::notInflated;
    // The last status must be in place before whyIncomplete judges. It keeps its initial value
    // where finishTransfer fails.
    if (finishTransfer(channel, io, log, wasCutHere)) end.lastStatus = channel.last->status;
    const char* why = whyIncomplete(end);
    // The part that was there may be longer than the whole. This figure alone doesn't tell: it may be what is left.
    const bool mayBeginBehind = size.bytes && int64_t(*size.bytes) < retrieval.restartAt;
    // SIZE costs a command, so it is asked only in doubt: when the named size is below the restart
    // position, or when TLS ended without its closing message and no count was expected. ProFTPD
    // may name 300 after a restart at 1200. SIZE then says 1500, and 1200 + 300 reaches it.
    if (!why && settings.binary && !m_isModeZ && (mayBeginBehind || (end.endsUnsigned && !end.expected)))
        why = compareWithSize(path, retrieval.restartAt, end, io, log);
    if (!why) return true;

    download.skip = end.lastStatus == 550;
    log.LogError(why);
    log.LogDataLong("statusCode", end.lastStatus);
    log.LogDataInt64("downloadedByteCount", int64_t(end.received));
    if (end.expected) log.LogDataInt64("expectedByteCount", int64_t(*end.expected));
    state.change([](State& current) { current.partialTransfer = true; });
    return false;
}

// Null where all is there, or the server doesn't tell.
const char* _qvFtp2::compareWithSize(TextView path, int64_t restartAt, const DownloadEnd& end, const SocketParams& io,
                                     LogBase& log) {
    StringBuffer text;
    if (!sizeCmdInner(path, text, io, log) || !text.isDecimalNumber(false)) return nullptr;
    const int64_t size = text.int64Value();
    log.LogDataInt64("remoteFileSize", size);
    if (size < restartAt) return "The remote file is shorter than what is there already.";
    // A restart at 400 and 500 bytes received make 900, too few for a size of 1000. More than the
    // size is accepted.
    return restartAt + int64_t(end.received) < size ? "Downloaded byte count less than expected byte count." : nullptr;
}

// Percentages count against the whole file, of which a part may be there.
void _qvFtp2::announceSize(const AnnouncedSize& size, int64_t restartAt, const Download& download,
                           const SocketParams& io, LogBase& log) {
    // The server's number goes first, then the one from the settings, then what was known before.
    // Zero means unknown.
    int64_t total = size.bytes ? int64_t(*size.bytes) : settings.progressMonSize;
    if (total <= 0) total = std::max<int64_t>(download.knownSize, 0);
    // ProFTPD names what is left, so 700 after a restart at 300 becomes 1000 again.
    if (size.bytes && m_server.proFtpd) total += restartAt;
    if (log.isVerbose()) {
        log.LogDataInt64("expectedSize64", total);
        if (total == 0) {
            LogContextExitor context(log, "NoPercentCompleteEventsPossible");
            log.LogInfo("The remote file size is not known.");
            log.LogInfo("If percent progress monitoring events are needed,");
            log.LogInfo("set the AutoGetSizeForProgress property = true");
            log.LogInfo("or explicitly set the ProgressMonSize property");
        }
    }
    // downloadEnd suspends the accounting, so its transfers stop here and leave the monitor's
    // figures alone.
    if (total == 0 || !io.monitor() || io.monitor()->accountingSuspended) return;
    io.monitor()->progressReset(total);
    // The part that is there counts as done: a restart at 300 of 1000 begins at 30 percent.
    if (restartAt > 0) io.monitor()->consumeProgressNoAbort(restartAt, log);
}

void _qvFtp2::receiveData(DataChannel& channel, bool saysEmpty, _qvOutput& out, DownloadEnd& end,
                          const SocketParams& io, LogBase& log) {
    // In active mode there may be no connection, if the server never made one. end keeps its
    // initial values then.
    if (!channel.connection) return;
    Socket2& connection = *channel.connection;
    // Shares only the monitor with the caller's parameters, so that found below tells of the data
    // connection alone.
    const SocketParams dataIo(io.monitor());
    // Some servers forget to close where there is nothing to send.
    while (saysEmpty && !connection.waitReadable(50, dataIo, log) && !dataIo.hasNonTimeoutError())
        if (channel.last || m_control.hasNews(io, log)) {
            // The final reply can overtake the data on its separate connection, so the data gets
            // one more chance before the file is taken as empty.
            if (connection.waitReadable(50, dataIo, log)) break;
            return closeData(channel, 50, io, log);
        }

    LogContextExitor context(log, "receiveDataToOutput", isLoud(log));
    const uint32_t start = ProgressMonitor::clock();
    m_control.startKeepAlive();
    DownloadSink sink(out, bytesReceived, downloadTransferRate, m_control, io, log);
    bool success, wasWritten = true;
    if (m_isModeZ) {
        CompressedSource compressed(connection, dataIo);
        // The compressed source is silent towards the monitor, so the sink has to report progress
        // by what it writes.
        sink.progressByCount = true;
        success = inflateFromSource(compressed, sink, DeflateForm::zlib, settings.readTimeoutMs, dataIo, log);
        wasWritten = !sink.hasFailed();
    } else {
        Socket2::Transfer transfer;
        // Errors of the read are kept quiet here, since the reason is worked out below and logged
        // once by downloadToOutput2.
        const SilentLog silence(log);
        success = connection.readToOutput(0, receiveSize, sink, transfer, &m_receiveRate, settings.readTimeoutMs,
                                          dataIo, log);
        wasWritten = !transfer.writeFailed;
    }
    // Stands after the block, where SilentLog is gone, so that the output's own reason can reach
    // the log.
    if (!wasWritten) sink.failure.failed();
    end.received = sink.total;
    // A TLS connection that ends without close_notify may have been cut, though the read itself
    // succeeded. This is a doubt, not yet a failure, and downloadToOutput2 resolves it by the
    // expected count or by SIZE.
    end.endsUnsigned = success && channel.isPrivate && !dataIo.found.closeNotify;
    // The order matters, as one cause brings others along: an abort or a failed write also ends
    // the read. In MODE Z, a failure with none of the socket's causes means that the data could
    // not be inflated.
    if (!success)
        end.data = dataIo.found.aborted || io.queryAbort(log) ? DownloadEnd::aborted
                   : !wasWritten                              ? DownloadEnd::notWritten
                   : dataIo.found.timedOut                    ? DownloadEnd::timedOut
                   : dataIo.found.fatal                       ? DownloadEnd::broken
                   : m_isModeZ                                ? DownloadEnd::notInflated
                                                              : DownloadEnd::broken;
    if (isLoud(log)) {
        log.LogDataUint32("downloadRate", downloadTransferRate);
        log.LogDataInt64("totalNumBytesReceived", int64_t(bytesReceived));
        log.LogElapsedMs("receiveTimeMs", start);
    }
    if (end.data == DownloadEnd::timedOut) {
        log.LogError("Timeout while receiving data to output.");
        log.LogDataUint32("readTimeoutMs", settings.readTimeoutMs);
    }
    // A server that is still sending learns so that nobody listens.
    if (!success) connection.sockCloseNoLog(Socket2::Closing::abortive, 100);
    // Comes after the abortive close, and with the idle timeout instead of 50 ms, since a server
    // that has just sent a file may need time for its final reply.
    closeData(channel, settings.idleTimeoutMs, io, log);
}

// Resets the monitors that carry over from one transfer to the next. The public rates stay, and
// downloadTransferRate starts again at 0 with each attempt.
void _qvFtp2::resetTransferRates() {
    m_sendRate.resetPerformanceMon();
    m_receiveRate.resetPerformanceMon();
}

}  // namespace quarvel
