#include "ssh/api/Scp.h"

#include <algorithm>
#include <charconv>

#include "api/BinData.h"
#include "io/FileDataSource.h"
#include "io/Output.h"
#include "json/api/JsonObject.h"
#include "ssh/api/Ssh.h"
#include "ssh/transport/SshCarrier.h"

namespace quarvel {

// The frame of a transfer, with the remote program that it runs. One transfer of an object follows the other.
class ClsScp::Call : public PeerCall {
public:
    Call(ClsScp& object, TextView method, ProgressEvent* progress, int64_t total = 0)
        : PeerCall(object, method, progress, total), m_object(object) {}

    // False: no Ssh object, or stopped before its turn came.
    bool begin() {
        m_ssh = m_object.m_ssh.snapshot();
        if (!m_ssh) return fail(log(), "No SSH object has been set.  Must call UseSsh first.");
        return takeTurn(m_object.m_turn);
    }
    // Runs the remote program, in place of one that ran before.
    bool start(TextView options, const XString& path) {
        const std::optional<std::vector<ClsSsh::Variable>> variables = environment();
        m_carrier = variables ? m_ssh->startCommand(scpCommand(options, path), *variables, io, log()) : nullptr;
        const auto readMs = uint32_t(m_ssh->get_ReadTimeoutMs()), idleMs = uint32_t(m_ssh->get_IdleTimeoutMs());
        const bool hasBoth = readMs && idleMs;  // 0: hours
        const uint32_t contentMs = hasBoth ? std::min(readMs, idleMs) : std::max(readMs, idleMs);
        if (m_carrier) m_talk.emplace(m_carrier, ScpTalk::Patience{readMs, contentMs}, io, log());
        return bool(m_carrier);
    }
    ScpTalk& talk() { return *m_talk; }
    // Ends the remote program's channel, and tells what it wrote for its user. False where that did not succeed.
    bool end(bool success) {
        if (!m_carrier) return false;
        SshChannel& channel = m_carrier->channel();
        if (success)
            success = channel.close(uint32_t(m_ssh->get_ReadTimeoutMs()), io, log()) ||
                      fail(log(), "SCP failed to receive until channel close.");
        else
            channel.sendClose(log());
        DataBuffer errors;
        if (channel.takeErrors(errors)) log().LogData("scp_errors", errors.text());
        m_carrier = nullptr;
        return success;
    }
    const ClsSsh& ssh() const { return *m_ssh; }

private:
    std::optional<std::vector<ClsSsh::Variable>> environment() {
        std::vector<ClsSsh::Variable> variables;
        XString json;
        m_object.get_SendEnv(json);
        const auto object = makeRef<ClsJsonObject>();
        if (json.isEmpty() || !object->Load(json)) return variables;
        for (int i = 0; i < object->get_Size(); ++i) {
            ClsSsh::Variable variable;
            object->NameAt(i, variable.name);
            variable.name.trim2();
            object->StringAt(i, variable.value);
            if (!variable.name.isEmpty()) variables.push_back(std::move(variable));
        }
        return variables;
    }

    ClsScp& m_object;
    Ref<ClsSsh> m_ssh;
    Ref<SshCarrier> m_carrier;
    std::optional<ScpTalk> m_talk;
};

ClsScp::ClsScp() = default;
ClsScp::~ClsScp() = default;

// Properties

void ClsScp::get_SyncedFiles(XString& out) const {
    out = m_syncedFiles.snapshot();
    out.trim2();
}

void ClsScp::put_UnixPermOverride(const XString& permissions) {
    XString digits(permissions);
    digits.trim2();
    if (digits.view().find_first_not_of("01234567 ") != std::string_view::npos) digits.clear();
    set(m_permissions, digits);
}

std::optional<uint32_t> ClsScp::permissions() const {
    const XString digits = m_permissions.snapshot();
    uint32_t value;
    const std::string_view text = digits.view();
    if (std::from_chars(text.data(), text.data() + text.size(), value, 8).ec != std::errc()) return {};
    return value;
}

bool ClsScp::UseSsh(ClsSsh& ssh) {
    MethodFrame frame(*this, "UseSsh", MethodFrame::waiting);
    m_ssh.change([&](Ref<ClsSsh>& held) { held = Ref(&ssh); });
    return frame.finish(true);
}

// Downloads

// The file that the remote side offers. It sends one, and no directory.
static bool receiveOffer(ScpTalk& talk, ScpFileInfo& info, ProgressMonitor& monitor, LogBase& log) {
    if (!talk.accept() || talk.receiveFileInfo(info) != ScpTalk::Heard::item) return false;
    if (info.kind != ScpFileInfo::file) return fail(log, "The remote side sends a directory.");
    monitor.progressReset(int64_t(info.size));
    return talk.accept();
}

bool ClsScp::download(Call& call, const XString& remotePath, DataBuffer& out) {
    call.log().LogDataX("remotePath", remotePath);
    if (!call.begin()) return false;
    ScpFileInfo info;
    OutputDataBuffer output(out);
    output.progressByCount = true;
    const bool success = call.start("-pf", remotePath) && receiveOffer(call.talk(), info, call.monitor(), call.log()) &&
                         call.talk().receiveFileData(info, output) == ScpTalk::Heard::item && call.talk().accept();
    if (!call.end(success)) return false;
    call.monitor().consumeRemaining(call.log());
    return true;
}

bool ClsScp::DownloadFile(const XString& remotePath, const XString& localPath, ProgressEvent* progress) {
    Call call(*this, "DownloadFile", progress);
    call.log().LogDataX("remotePath", remotePath);
    call.log().LogDataX("localPath", localPath);
    if (!call.begin()) return call.finish(false);
    ScpFileInfo info;
    const bool success = call.start("-pf", remotePath) && receiveOffer(call.talk(), info, call.monitor(), call.log()) &&
                         receiveScpFile(call.talk(), info, localPath, call.log()) == ScpTalk::Heard::item &&
                         call.talk().accept();
    const bool isEnded = call.end(success);
    if (isEnded) call.monitor().consumeRemaining(call.log());
    return call.finish(isEnded);
}

bool ClsScp::DownloadBinary(const XString& remotePath, DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, "DownloadBinary", progress);
    out.clear();
    return call.finish(download(call, remotePath, out));
}

bool ClsScp::DownloadBd(const XString& remotePath, ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "DownloadBd", progress);
    DataBuffer bytes;
    const bool success = download(call, remotePath, bytes);
    return call.finish(out.append(bytes) && success);
}

bool ClsScp::DownloadBinaryEncoded(const XString& remotePath, const XString& encoding, XString& out,
                                   ProgressEvent* progress) {
    Call call(*this, "DownloadBinaryEncoded", progress);
    out.clear();
    DataBuffer bytes;
    StringBuffer text;
    if (!download(call, remotePath, bytes)) return call.finish(false);
    if (!bytes.encodeDB(encoding, text)) bytes.encodeDB("base64", text);
    return call.finish(out.takeUtf8Sb(text));
}

bool ClsScp::DownloadString(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* progress) {
    Call call(*this, "DownloadString", progress);
    out.clear();
    DataBuffer bytes;
    if (!download(call, remotePath, bytes)) return call.finish(false);
    return call.finish(bytesToTextByCharsetName(charset, bytes, out, call.log()) ||
                       fail(call.log(), "Failed to convert received bytes from the indicated charset."));
}

// Uploads

// To the directory of the remote path, under its last name.
bool ClsScp::send(Call& call, const XString& remotePath, ScpFileInfo& info, _qvDataSource& source) {
    LogBase& log = call.log();
    const std::string_view path = remotePath.view();
    const std::string_view name = info.filename.view();
    XString directory(path.substr(0, path.size() - name.size()));
    if (directory.isEmpty()) directory = ".";
    log.LogDataX("remoteDir", directory);
    log.LogDataX("remoteFilename", info.filename);
    if (name.empty()) return fail(log, "The remote path has no file name.");
    const bool isBare = log.hasOption("FilenameOnly");
    // One that ends in a backslash is a directory to some servers. Others would make it the file's name.
    const char* const options = !isBare && directory.view().ends_with('\\') ? "-td" : "-t";
    const bool success = call.start(options, isBare ? info.filename : directory) &&
                         call.talk().sendFile(info, source) && call.talk().waitForReady();
    if (!call.end(success)) return false;
    call.monitor().consumeRemaining(log);
    return true;
}

static XString lastName(const XString& remotePath) {
    const std::string_view path = remotePath.view();
    return XString(path.substr(path.find_last_of("/\\") + 1));
}

bool ClsScp::UploadFile(const XString& localPath, const XString& remotePath, ProgressEvent* progress) {
    Call call(*this, "UploadFile", progress);
    LogBase& log = call.log();
    if (!call.begin()) return call.finish(false);
    call.ssh().logServerVersion(log);
    log.LogDataX("localFilePath", localPath);
    log.LogDataX("remoteFilePath", remotePath);
    if (remotePath.view().find('\\') != std::string_view::npos)
        log.LogError(
            "Warning: Remote directory paths should typically use forward slash characters and not backslashes.");
    _qvFileDataSource source;
    ScpFileInfo info;
    if (!openForScp(localPath, lastName(remotePath), permissions(), source, info, log)) return call.finish(false);
    call.monitor().progressReset(int64_t(info.size));
    return call.finish(send(call, remotePath, info, source));
}

bool ClsScp::upload(Call& call, const XString& remotePath, std::span<const uint8_t> data) {
    call.log().LogDataX("remoteFilePath", remotePath);
    call.log().LogDataInt64("numBytesToUpload", int64_t(data.size()));
    if (!call.begin()) return false;
    ScpFileInfo info;
    info.filename = lastName(remotePath);
    if (!info.hasSendableName()) return fail(call.log(), "A name with a line end cannot be sent.");
    info.size = data.size();
    info.permissions = permissions().value_or(info.permissions);
    FileTime64 now;
    now.setFromCurrentTime();
    info.hasTimes = true;
    info.lastModTime = info.lastAccessTime = now.unixSeconds;
    _qvMemoryDataSource source(data);
    call.monitor().progressReset(int64_t(data.size()));
    return send(call, remotePath, info, source);
}

bool ClsScp::UploadBinary(const XString& remotePath, const DataBuffer& data, ProgressEvent* progress) {
    Call call(*this, "UploadBinary", progress);
    return call.finish(upload(call, remotePath, data.bytes()));
}

bool ClsScp::UploadBd(const XString& remotePath, ClsBinData& data, ProgressEvent* progress) {
    Call call(*this, "UploadBd", progress);
    return call.finish(upload(call, remotePath, data.copy().bytes()));
}

bool ClsScp::UploadBinaryEncoded(const XString& remotePath, const XString& text, const XString& encoding,
                                 ProgressEvent* progress) {
    Call call(*this, "UploadBinaryEncoded", progress);
    DataBuffer bytes;
    return call.finish((bytes.appendEncoded(text, encoding) || fail(call.log(), "The text cannot be decoded.")) &&
                       upload(call, remotePath, bytes.bytes()));
}

bool ClsScp::UploadString(const XString& remotePath, const XString& text, const XString& charset,
                          ProgressEvent* progress) {
    Call call(*this, "UploadString", progress);
    DataBuffer bytes;
    return call.finish(convertToBytesByCharsetName(charset, text, bytes, false, call.log()) &&
                       upload(call, remotePath, bytes.bytes()));
}

// Trees

void ClsScp::fillTreeSettings(ScpTrees::Settings& settings) {
    get_SyncMustMatch(settings.patterns.mustMatch);
    get_SyncMustMatchDir(settings.patterns.mustMatchDir);
    get_SyncMustNotMatch(settings.patterns.mustNotMatch);
    get_SyncMustNotMatchDir(settings.patterns.mustNotMatchDir);
    settings.patterns.parsePatterns();
    settings.permissions = permissions();
    settings.done = [this](TextView path) {
        m_syncedFiles.change([&](XString& all) { (all.appendUtf8(path), all.appendUtf8("\r\n")); });
    };
    set(m_syncedFiles, XString());
}

bool ClsScp::SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int mode, bool recurse,
                              ProgressEvent* progress) {
    Call call(*this, "SyncTreeDownload", progress);
    LogBase& log = call.log();
    log.LogDataX("remoteDirRoot", remoteRoot);
    log.LogDataX("localDirRoot", localRoot);
    log.LogDataLong("mode", mode);
    if (!call.begin()) return call.finish(false);
    ScpTrees::Settings settings;
    fillTreeSettings(settings);
    ScpTrees trees(settings, call.io, log);
    if (progress) {
        ScpTrees::Cost cost;
        if (!call.end(call.start("-rpf", remoteRoot) &&
                      trees.measureRemote(call.talk(), localRoot, mode, recurse, cost)))
            return call.finish(fail(log, "Failed to get total size of what needs to be downloaded."));
        call.monitor().progressReset(cost.total());
    }
    const bool success =
        call.end(call.start("-rpf", remoteRoot) && trees.download(call.talk(), localRoot, mode, recurse));
    if (success) call.monitor().consumeRemaining(log);
    return call.finish(success);
}

bool ClsScp::SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int mode, bool recurse,
                            ProgressEvent* progress) {
    Call call(*this, "SyncTreeUpload", progress);
    LogBase& log = call.log();
    XString local(localRoot), remote(remoteRoot);
    local.replaceChar('\\', '/');
    remote.replaceChar('\\', '/');
    log.LogDataX("localDirRoot", local);
    log.LogDataX("remoteDirRoot", remote);
    log.LogDataLong("mode", mode);
    if (!call.begin()) return call.finish(false);
    ScpTrees::Settings settings;
    fillTreeSettings(settings);
    ScpTrees trees(settings, call.io, log);
    ScpTrees::Files files;
    if (mode != 0 && !call.end(call.start("-rpf", remote) && trees.listRemote(call.talk(), recurse, files)))
        return call.finish(fail(log, "Initial remote traverse to identify existing files failed."));
    if (progress) {
        ScpTrees::Cost cost;
        if (!trees.measureLocal(local, mode, recurse, files, cost))
            return call.finish(fail(log, "local traverse to compute total cost failed."));
        call.monitor().progressReset(cost.total());
    }
    // Into a directory that is there: else each file would be written over the last.
    const bool success =
        call.end(call.start("-rptd", remote) && trees.upload(call.talk(), local, mode, recurse, files));
    if (success) call.monitor().consumeRemaining(log);
    return call.finish(success);
}

}  // namespace quarvel
