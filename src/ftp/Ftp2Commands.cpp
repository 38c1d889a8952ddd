#include <cstdio>

#include "ftp/Ftp2Engine.h"

namespace quarvel {

namespace {

constexpr const char* noPath = "Remote path (filename or directory) is empty or NULL";

StringBuffer withoutLineEnd(TextView path) {
    StringBuffer out(path);
    out.trimTrailingCRLFs();
    return out;
}

}  // namespace

bool _qvFtp2::simpleCommand(TextView command, TextView argument, int lowest, int highest, FtpReply& reply,
                            const SocketParams& io, LogBase& log) {
    return m_control.simpleCommand(command, argument, lowest, highest, reply, io, log);
}

bool _qvFtp2::plainCommand(TextView context, TextView command, TextView argument, FtpReply& reply,
                           const SocketParams& io, LogBase& log) {
    LogContextExitor scope(log, context, isLoud(log));
    return m_control.requireConnection(log) && simpleCommand(command, argument, 200, 299, reply, io, log);
}

// Some servers know no paths from the root, and refuse a leading slash.
bool _qvFtp2::simplePathCommand(TextView command, TextView path, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "simplePathCommand", isLoud(log));
    StringBuffer name = withoutLineEnd(path);
    if (name.isEmpty()) return fail(log, noPath);
    if (!m_control.requireConnection(log)) return false;
    FtpReply reply;
    while (!simpleCommand(command, name, 200, 299, reply, io, log)) {
        if (command.view() == "MKD" && reply.text.containsNoCase("already exists")) return true;
        log.LogError("Simple path command failed.");
        if (reply.status) log.LogDataLong("statusCode", reply.status);
        if (!reply.text.isEmpty()) log.LogDataMax("reply", reply.text, 2000);
        io.logSocketResults("socketResults", log);
        if (reply.status != 550 || !name.beginsWith("/") || name.getSize() == 1) return false;
        // Elsewhere than in the root, the name without it is that of another file.
        const bool changesFiles = command.view() == "DELE" || command.view() == "RMD";
        if (changesFiles && !isAtRoot(io, log)) return false;
        log.LogInfo("Do not use the leading forward slash.");
        log.LogInfo("Retrying without forward slash.");
        name.removeChunk(0, 1);
    }
    return true;
}

bool _qvFtp2::isAtRoot(const SocketParams& io, LogBase& log) {
    StringBuffer directory;
    return pwd(directory, io, log) && directory.equals("/");
}

bool _qvFtp2::changeRemoteDir(TextView path, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "changeRemoteDir", isLoud(log));
    m_listingIsFresh = false;
    if (!simplePathCommand("CWD", path, io, log)) return false;
    m_control.listedNames.clear();
    return true;
}

bool _qvFtp2::createRemoteDir(TextView path, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "createRemoteDir", isLoud(log));
    return simplePathCommand("MKD", path, io, log);
}

bool _qvFtp2::removeRemoteDir(TextView path, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "removeRemoteDir", isLoud(log));
    return simplePathCommand("RMD", path, io, log);
}

bool _qvFtp2::deleteFile(TextView path, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "deleteFile", isLoud(log));
    return simplePathCommand("DELE", path, io, log);
}

bool _qvFtp2::renameFile(TextView from, TextView to, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "renameFile", isLoud(log));
    const StringBuffer source = withoutLineEnd(from);
    StringBuffer target = withoutLineEnd(to);
    if (source.isEmpty()) return fail(log, "From path (filename or directory) is empty or NULL");
    if (target.isEmpty()) return fail(log, noPath);
    if (!m_control.requireConnection(log)) return false;
    FtpReply reply;
    while (simpleCommand("RNFR", source, 300, 399, reply, io, log)) {
        if (simpleCommand("RNTO", target, 200, 299, reply, io, log)) return true;
        if (reply.status != 550 || !target.beginsWith("/") || target.getSize() == 1 || !isAtRoot(io, log)) break;
        log.LogInfo("Retrying without forward slash.");
        target.removeChunk(0, 1);
    }
    if (!reply.text.isEmpty()) log.LogDataMax("reply", reply.text, 2000);
    return fail(log, "Failed to rename the remote file.");
}

bool _qvFtp2::pwd(StringBuffer& directory, const SocketParams& io, LogBase& log) {
    directory.clear();
    FtpReply reply;
    if (!plainCommand("pwd", "PWD", {}, reply, io, log)) return false;
    // The name stands in quotes; one that belongs to it is doubled.
    const std::string_view text = reply.text.view();
    std::string name;
    size_t at = text.find('"');
    const bool begins = at != std::string_view::npos;
    bool ends = false;
    while (begins && !ends && ++at < text.size()) {
        if (text[at] == '"' && !(at + 1 < text.size() && text[at + 1] == '"'))
            ends = true;
        else
            name += text[text[at] == '"' ? at++ : at];
    }
    if (!ends) return fail(log, "Failed to parse response");
    XString converted;
    DataBuffer bytes;
    bytes.append(name.data(), name.size());
    if (settings.commandCharset.equalsNoCase("ansi"))
        converted.setFromAnsi(name);
    else
        converted.setFromEncodedByName(settings.commandCharset, bytes, &log);
    directory.setString(converted);
    return true;
}

bool _qvFtp2::quote(TextView line, const SocketParams& io, LogBase& log) {
    FtpReply reply;
    return plainCommand("quote", "QUOTE", line, reply, io, log);
}

bool _qvFtp2::site(TextView parameters, const SocketParams& io, LogBase& log) {
    FtpReply reply;
    return plainCommand("site", "SITE", parameters, reply, io, log);
}

bool _qvFtp2::noop(const SocketParams& io, LogBase& log) {
    FtpReply reply;
    return plainCommand("noop", "NOOP", {}, reply, io, log);
}

bool _qvFtp2::stat(StringBuffer& text, const SocketParams& io, LogBase& log) {
    FtpReply reply;
    const bool success = plainCommand("stat", "STAT", {}, reply, io, log);
    text = reply.text;
    return success;
}

bool _qvFtp2::syst(StringBuffer& system, const SocketParams& io, LogBase& log) {
    system.clear();
    m_server.syst.clear();
    FtpReply reply;
    if (!plainCommand("syst", "SYST", {}, reply, io, log)) return false;
    if (reply.text.containsNoCase("UNIX Type: L8 Version: BSD-44")) m_server.bsd44 = true;
    m_server.syst = system = reply.value();
    return true;
}

bool _qvFtp2::feat(bool throughProxyMethod, StringBuffer& text, const SocketParams& io, LogBase& log) {
    text.clear();
    FtpReply reply;
    if (!plainCommand("feat", "FEAT", {}, reply, io, log)) return false;
    parseFeatures(reply.text, throughProxyMethod);
    text = reply.text;
    return true;
}

void _qvFtp2::parseFeatures(const StringBuffer& features, bool throughProxyMethod) {
    const bool utf8 = features.containsNoCase("UTF8");
    m_server.feat = features;
    m_server.utf8 = m_server.utf8 || utf8;
    settings.dirListingCharset.setString(utf8 ? "utf-8" : "ansi");
    settings.commandCharset = settings.dirListingCharset;
    if (settings.autoSetUseEpsv && !settings.useEpsvSet && !throughProxyMethod && features.contains("EPSV"))
        settings.useEpsv = true;
    m_server.mdtm = features.contains("MDTM");
    m_server.mfmt = features.contains("MFMT");
    m_server.mlst = features.contains("MLST");
    m_server.mlsd = m_server.mlst || features.contains("MLSD");
    m_server.xcrc = features.contains("XCRC");
    m_server.restStream = features.contains("REST STREAM");
    m_server.size = features.contains("SIZE");
    state.change([&](State& current) { current.hasModeZ = features.contains("MODE Z"); });
}

bool _qvFtp2::sizeCmdInner(TextView path, StringBuffer& size, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sizeCmdInner", isLoud(log));
    size.clear();
    const StringBuffer name = withoutLineEnd(path);
    if (name.isEmpty()) return fail(log, noPath);
    FtpReply reply;
    if (!simpleCommand("SIZE", name, 200, 299, reply, io, log)) return false;
    size = reply.value();
    if (log.isVerbose()) log.LogDataSb("size", size);
    return true;
}

bool _qvFtp2::sizeCmd(TextView path, bool otherCharset, StringBuffer& size, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sizeCmd", isLoud(log));
    if (sizeCmdInner(path, size, io, log)) return true;
    if (!otherCharset || StringBuffer(path).is7bit(200) || !isConnected() || io.found.aborted) return false;
    const StringBuffer charset = settings.commandCharset;
    const bool wasUtf8 = charset.equalsNoCase("utf-8") || (charset.equalsNoCase("ansi") && !m_control.namesAre1252);
    log.LogInfo(wasUtf8 ? "Retry with ANSI charset.." : "Retry with utf-8 charset..");
    settings.commandCharset.setString(wasUtf8 ? "windows-1252" : "utf-8");
    const bool success = sizeCmdInner(path, size, io, log);
    settings.commandCharset = charset;
    return success;
}

bool _qvFtp2::mdtm(TextView path, StringBuffer& time, const SocketParams& io, LogBase& log) {
    time.clear();
    FtpReply reply;
    if (!plainCommand("mdtm", "MDTM", path, reply, io, log)) return false;
    time = reply.value();
    if (isLoud(log)) log.LogDataSb("mdtm", time);
    return true;
}

// YYYYMMDDHHMMSS, and nothing else is changed. What follows, such as a fraction, doesn't matter.
bool _qvFtp2::parseUtcTime(TextView text, QuarvelSysTime& time) {
    unsigned year, month, day, hour, minute, second;
    const std::string digits(text.view());
    if (std::sscanf(digits.c_str(), "%4u%2u%2u%2u%2u%2u", &year, &month, &day, &hour, &minute, &second) != 6)
        return false;
    time.year = uint16_t(year);
    time.month = uint16_t(month);
    time.day = uint16_t(day);
    time.hour = uint16_t(hour);
    time.minute = uint16_t(minute);
    time.second = uint16_t(second);
    return month >= 1 && month <= 12 && day >= 1 && day <= 31;
}

bool _qvFtp2::getMdtm(TextView path, QuarvelSysTime& time, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "getMdtm", isLoud(log));
    StringBuffer text;
    return mdtm(path, text, io, log) &&
           (parseUtcTime(text, time) || fail(log, "Failed to parse MDTM successful response."));
}

// There are three ways; a server that has accepted one is asked by no other.
bool _qvFtp2::setRemoteFileDateTime(const QuarvelSysTime& time, TextView path, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "setRemoteFileDateTime", isLoud(log));
    QuarvelSysTime utc = time;
    utc.toGmtTime();
    char digits[32];
    std::snprintf(digits, sizeof digits, "%04d%02d%02d%02d%02d%02d ", utc.year, utc.month, utc.day, utc.hour,
                  utc.minute, utc.second);
    StringBuffer argument(digits);
    argument.append(path);
    FtpReply reply;
    if (m_server.mfmt) {
        if (log.isVerbose()) log.LogInfo("Using MFMT...");
        return simpleCommand("MFMT", argument, 200, 299, reply, io, log);
    }
    if (m_timeSetting != TimeSetting::siteUtime) {
        if (log.isVerbose()) log.LogInfo("Trying MDTM...");
        if (simpleCommand("MDTM", argument, 200, 299, reply, io, log)) {
            m_timeSetting = TimeSetting::mdtm;
            return true;
        }
        if (reply.text.isEmpty() || m_timeSetting == TimeSetting::mdtm) return false;
    }
    argument.prepend("UTIME ");
    if (!simpleCommand("SITE", argument, 200, 299, reply, io, log)) return false;
    m_timeSetting = TimeSetting::siteUtime;
    return true;
}

bool _qvFtp2::sendType(bool binary, FtpReply& reply, const SocketParams& io, LogBase& log) {
    if (!simpleCommand("TYPE", binary ? "I" : "A", 200, 299, reply, io, log)) return false;
    m_isBinary = binary;
    return true;
}

bool _qvFtp2::setTransferMode(bool binary, bool remember, bool accept500, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "setTransferMode", isLoud(log));
    if (remember) settings.binary = binary;
    if (m_isModeZ && !setMode('S', io, log)) return fail(log, "The server still compresses transfers.");
    FtpReply reply;
    return sendType(binary, reply, io, log) || (reply.status == 500 && accept500);
}

bool _qvFtp2::ensureCorrectMode(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "ensureCorrectMode", log.isVerbose());
    FtpReply reply;
    return m_isModeZ || m_isBinary == settings.binary || sendType(settings.binary, reply, io, log);
}

bool _qvFtp2::setMode(char letter, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "setMode", isLoud(log));
    FtpReply reply;
    if (!simpleCommand("MODE", TextView(&letter, 1), 200, 299, reply, io, log)) return false;
    m_isModeZ = letter == 'Z';
    return true;
}

bool _qvFtp2::restart(int64_t offset, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "restart", isLoud(log));
    FtpReply reply;
    log.LogDataInt64("RestartPosition", offset);
    if (simpleCommand("REST", std::to_string(offset), 300, 399, reply, io, log)) return true;
    // Without its answer nobody knows where the next file would begin.
    if (m_control.hasRestartPosition() && !reply.status) m_control.end(io, log);
    return false;
}

bool _qvFtp2::xcrc(TextView path, StringBuffer& crc, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "xcrc", isLoud(log));
    StringBuffer name(path);
    if (name.containsAnyOf(" ,")) {
        name.prepend("\"");
        name.append("\"");
    }
    FtpReply reply;
    if (!simpleCommand("XCRC", name, 200, 299, reply, io, log)) return false;
    // Some tell first that they compute it.
    const std::string_view all = reply.text.view();
    FtpReply last;
    last.text.setString(all.substr(all.rfind('\n') + 1));
    crc = last.value();
    log.LogDataSb("remoteFileCrc", crc);
    return true;
}

}  // namespace quarvel
