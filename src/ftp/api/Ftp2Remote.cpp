#include "api/DateTime.h"
#include "ftp/api/Ftp2Call.h"

// Single commands.

namespace quarvel {

namespace {

void logPath(LogBase& log, TextView tag, const XString& path) {
    log.LogDataX(tag, path);
    if (log.isVerbose()) log.LogDataQpStr("remotePathQP", path);
}

}  // namespace

bool ClsFtp2::ChangeRemoteDir(const XString& path, ProgressEvent* progress) {
    return run("ChangeRemoteDir", progress, [&](auto& engine, auto& io, auto& log) {
        logPath(log, "dir", path);
        return engine.changeRemoteDir(path, io, log);
    });
}

bool ClsFtp2::CreateRemoteDir(const XString& path, ProgressEvent* progress) {
    return run("CreateRemoteDir", progress, [&](auto& engine, auto& io, auto& log) {
        log.LogDataX("dir", path);
        return engine.createRemoteDir(path, io, log);
    });
}

bool ClsFtp2::RemoveRemoteDir(const XString& path, ProgressEvent* progress) {
    return run("RemoveRemoteDir", progress, [&](auto& engine, auto& io, auto& log) {
        log.LogBracketed("dir", path);
        return engine.removeRemoteDir(path, io, log);
    });
}

bool ClsFtp2::DeleteRemoteFile(const XString& path, ProgressEvent* progress) {
    return run("DeleteRemoteFile", progress, [&](auto& engine, auto& io, auto& log) {
        log.LogBracketed("filename", path);
        if (log.isVerbose()) log.LogDataQpStr("remotePathQP", path);
        return engine.deleteFile(path, io, log);
    });
}

bool ClsFtp2::RenameRemoteFile(const XString& from, const XString& to, ProgressEvent* progress) {
    return run("RenameRemoteFile", progress, [&](auto& engine, auto& io, auto& log) {
        log.LogDataX("existingFilename", from);
        log.LogDataX("newFilename", to);
        return engine.renameFile(from, to, io, log);
    });
}

bool ClsFtp2::GetCurrentRemoteDir(XString& directory, ProgressEvent* progress) {
    StringBuffer text;
    const bool success = run("GetCurrentRemoteDir", progress,
                             [&](auto& engine, auto& io, auto& log) { return engine.pwd(text, io, log); });
    directory.setFromUtf8(text);
    return success;
}

bool ClsFtp2::Quote(const XString& line, ProgressEvent* progress) {
    return run("Quote", progress, [&](auto& engine, auto& io, auto& log) { return engine.quote(line, io, log); });
}

bool ClsFtp2::Site(const XString& parameters, ProgressEvent* progress) {
    return run("Site", progress, [&](auto& engine, auto& io, auto& log) { return engine.site(parameters, io, log); });
}

// One word is meant for us: where the next download begins.
bool ClsFtp2::SendCommand(const XString& command, XString& reply, ProgressEvent* progress) {
    constexpr std::string_view startsAt = "NextDownloadStartLoc";
    Call call(*this, "SendCommand", progress);
    reply.clear();
    if (!call.hasTurn()) return false;
    StringBuffer line(command);
    line.trimTrailingCRLFs();
    if (line.beginsWith(startsAt)) {
        StringBuffer number(line.view().substr(startsAt.size()));
        number.trim();
        call.engine.settings.nextDownloadStart = std::max<int64_t>(number.int64Value(), 0);
        reply.setFromUtf8("OK");
        return true;
    }
    FtpReply answer;
    const bool success = call.engine.simpleCommand(line, {}, 200, 299, answer, call.io, call.log());
    reply.setFromAnsi(answer.text);
    call.log().LogDataLong("statusCode", answer.status);
    return call.finish(success);
}

bool ClsFtp2::Noop(ProgressEvent* progress) {
    Call call(*this, "Noop", progress);
    return call.hasTurn() && call.engine.noop(call.io, call.log());
}

bool ClsFtp2::Stat(XString& reply, ProgressEvent* progress) {
    Call call(*this, "Stat", progress);
    StringBuffer text;
    const bool success = call.hasTurn() && call.engine.stat(text, call.io, call.log());
    reply.setFromAnsi(text);
    return success;
}

bool ClsFtp2::Syst(XString& system, ProgressEvent* progress) {
    Call call(*this, "Syst", progress);
    StringBuffer text;
    const bool success = call.hasTurn() && call.engine.syst(text, call.io, call.log());
    system.setFromAnsi(text);
    return success;
}

bool ClsFtp2::Feat(XString& reply, ProgressEvent* progress) {
    Call call(*this, "Feat", progress);
    StringBuffer text;
    const bool success = call.hasTurn() && call.engine.feat(get_ProxyMethod() != 0, text, call.io, call.log());
    reply.setFromAnsi(text);
    return success;
}

bool ClsFtp2::SetModeZ(ProgressEvent* progress) {
    return run("SetModeZ", progress, [](auto& engine, auto& io, auto& log) { return engine.setMode('Z', io, log); });
}

bool ClsFtp2::SetTypeAscii(ProgressEvent* progress) {
    Call call(*this, "SetTypeAscii", progress);
    return call.hasTurn() && call.engine.setTransferMode(false, true, false, call.io, call.log());
}

bool ClsFtp2::SetTypeBinary(ProgressEvent* progress) {
    Call call(*this, "SetTypeBinary", progress);
    return call.hasTurn() && call.engine.setTransferMode(true, true, false, call.io, call.log());
}

bool ClsFtp2::setRemoteFileDateTime(Call& call, const QuarvelSysTime& time, const XString& path) {
    call.logServerInfo();
    call.log().LogDataSysTime("DateTime", time);
    return call.run(
        [&](auto& engine, auto& io, auto& log) { return engine.setRemoteFileDateTime(time, path, io, log); });
}

bool ClsFtp2::SetRemoteFileDateTimeStr(const XString& time, const XString& path, ProgressEvent* progress) {
    Call call(*this, "SetRemoteFileDateTimeStr", progress);
    QuarvelSysTime parsed;
    return parsed.setFromRfc822String(time, call.log()) && setRemoteFileDateTime(call, parsed, path);
}

bool ClsFtp2::SetRemoteFileDt(ClsDateTime& time, const XString& path, ProgressEvent* progress) {
    const QuarvelSysTime wanted = time.getSysTime();
    Call call(*this, "SetRemoteFileDt", progress);
    return setRemoteFileDateTime(call, wanted, path);
}

}  // namespace quarvel
