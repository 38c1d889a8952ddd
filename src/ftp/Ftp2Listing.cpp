#include <cstdio>
#include <tuple>

#include "compress/Deflate.h"
#include "ftp/Ftp2Engine.h"
#include "ftp/listing/ListingFormats.h"

namespace quarvel {

namespace {

// Names for some millions of files
constexpr size_t longestListing = 512 << 20;
constexpr const char* xmlDeclaration = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n";

class ListingBuffer final : public _qvOutput {
public:
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) override {
        if (data.getSize() + count > longestListing) return fail(log, "The server lists without an end.");
        return data.append(bytes, count);
    }
    DataBuffer data;
};

// Some servers refuse where there is nothing to list.
bool findsNothing(const FtpReply& reply) {
    const auto says = [&](const char* words) { return reply.text.containsNoCase(words); };
    return (reply.status == 450 && (says("No such file") || says("No files found"))) ||
           (reply.status == 550 && (says("not exist") || says("cannot find")));
}

bool isDenied(const FtpReply& reply) {
    const auto says = [&](const char* words) { return reply.text.containsNoCase(words); };
    return (reply.status == 550 && (says("denied") || says("permission") || says("not permitted"))) ||
           says("failed to open directory");  // with a status of success
}

std::vector<std::string_view> linesOf(const StringBuffer& text) {
    std::vector<std::string_view> lines;
    const std::string_view all = text.view();
    for (size_t start = 0; start <= all.size();) {
        const size_t end = std::min(all.find('\n', start), all.size());
        lines.push_back(all.substr(start, end - start));
        start = end + 1;
    }
    return lines;
}

StringBuffer escaped(std::string_view text) {
    StringBuffer out(text);
    out.removeControlChars();
    out.replaceAllOccurrences("&", "&amp;");
    out.replaceAllOccurrences("<", "&lt;");
    out.replaceAllOccurrences(">", "&gt;");
    return out;
}

// In local time, whole and in its parts
std::string timeAttributes(const FileTime64& instant, const char* name) {
    QuarvelSysTime t;
    instant.toSystemTime(t);
    t.toLocalTime();
    char text[200];
    std::snprintf(
        text, sizeof text, "%s=\"%04d%02d%02d-%02d%02d%02d\" y=\"%d\" m=\"%d\" d=\"%d\" hh=\"%d\" mm=\"%d\" ss=\"%d\"",
        name, t.year, t.month, t.day, t.hour, t.minute, t.second, t.year, t.month, t.day, t.hour, t.minute, t.second);
    return text;
}

}  // namespace

bool _qvFtp2::isDirCacheFresh() const {
    StringBuffer pattern(settings.listPattern);
    pattern.trim();
    return m_listingIsFresh && m_listedPattern.equalsSb(pattern);
}

bool _qvFtp2::ensureDirCache(const SocketParams& io, LogBase& log) {
    if (isDirCacheFresh()) return true;
    if (log.isVerbose()) log.LogInfo("FTP directory cache not fresh.  Fetching dir listing...");
    StringBuffer text;
    return fetchDirListing(settings.listPattern, text, io, log);
}

bool _qvFtp2::fetchRawDirListing(TextView pattern, StringBuffer& listingText, const SocketParams& io, LogBase& log) {
    Listing listing{pattern, listingText, true};
    return chooseAndList(listing, io, log);
}

bool _qvFtp2::fetchDirListing(TextView pattern, StringBuffer& listingText, const SocketParams& io, LogBase& log) {
    Listing listing{pattern, listingText};
    return chooseAndList(listing, io, log);
}

// MLSD lists whole directories alone, LIST and NLST take a pattern, and some servers have their own ideas of it.
bool _qvFtp2::chooseAndList(Listing& listing, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "fetchDirListing", isLoud(log));
    if (!m_control.requireConnection(log)) return false;
    if (isLoud(log)) {
        log.LogData("pattern", listing.pattern);
        log.LogDataBool("supportsMLSD", m_server.mlsd);
    }
    StringBuffer pattern(listing.pattern);
    pattern.replaceAllOccurrences("**", "*");
    pattern.trim();
    const StringBuffer filter = pattern;
    const bool isAll = pattern.equals("*"), hasWildcard = pattern.containsChar('*');
    const char* const olderCommand = settings.preferNlst ? "NLST" : "LIST";
    bool usesMlsd = m_server.mlsd && settings.allowMlsd && !listing.isRaw && (hasWildcard || pattern.isEmpty());
    if (pattern.beginsWith("/"))
        log.LogInfo("Hint: It may be necessary to omit the leading / character in the pattern...");
    if (isAll && (greeting().contains("tnftpd") || m_server.syst.contains("tnftpd"))) {
        pattern.setString(".");
    } else if (m_server.bsd44 || isAll || pattern.equals("*.*")) {
        pattern.clear();
    } else if (hasWildcard && usesMlsd) {
        log.LogInfo("MLSD is only used for full directory listings.  Using LIST instead...");
        usesMlsd = false;
    }
    listing.filter = filter.view();
    const auto isUnknown = [&] { return listing.refusal == 500 || listing.refusal == 502; };
    if (!listOnce(usesMlsd ? "MLSD" : olderCommand, pattern, listing, io, log)) {
        if (!usesMlsd || !isUnknown() || !listOnce(olderCommand, pattern, listing, io, log)) return false;
        settings.allowMlsd = false;
    }
    // Some servers take a pattern for the name of a file that they don't have.
    const bool mayBeName = listing.refusal == 550 && pattern.containsChar('*') && !pattern.containsAnyOf("/?[");
    if (!mayBeName || listing.isRaw) return true;
    listing.filtersAll = true;
    const char* const command = m_server.mlsd && settings.allowMlsd ? "MLSD" : olderCommand;
    return listOnce(command, {}, listing, io, log);
}

bool _qvFtp2::listOnce(TextView command, const StringBuffer& pattern, Listing& listing, const SocketParams& io,
                       LogBase& log) {
    LogContextExitor context(log, "fetchDirListing2", isLoud(log));
    listing.refusal = 0;
    m_listing.clear();
    m_uploaded.clear();
    m_listingIsFresh = m_listingWasDenied = false;
    m_listedPattern.setString(listing.pattern);
    m_listedPattern.trim();
    listing.text.clear();
    FtpReply typeReply;
    if (!m_isBinary && !sendType(true, typeReply, io, log) && typeReply.status != 500) return false;

    const uint32_t start = ProgressMonitor::clock();
    DataChannel channel;
    if (!openDataChannel(channel, "Failed to setup data connection for dir listing.", io, log) ||
        !startTransfer(command, pattern, channel, io, log))
        return false;
    const FtpReply& first = *channel.first;
    if (!first.isPreliminary() && !first.isPositive()) {
        closeData(channel, 50, io, log);
        listing.refusal = first.status;
        // With a pattern, it may say the same where nothing matches.
        const bool cannotLook = pattern.isEmpty() && first.status == 550 && first.text.containsNoCase("can't");
        m_listingWasDenied = isDenied(first) || cannotLook;
        if (!m_listingWasDenied && (first.status == 550 || findsNothing(first))) return m_listingIsFresh = true;
        log.LogDataMax("ftpReply", first.text, 2000);
        return false;
    }
    if (!convertDataConnToSsl(channel, false, io, log)) {
        channel.connection->sockCloseNoLog(Socket2::Closing::abortive, 100);
        m_control.settle(io, log);
        return false;
    }
    if (!readListing(channel, listing.text, io, log)) {
        if (!finishTransfer(channel, io, log)) log.LogError("Failed to read control channel final reply.");
        return false;
    }
    if (!listing.isRaw) parseListing(command, listing, log);
    if (settings.dirListingCharset.equalsNoCase("utf-8")) joinAccents(listing.text);

    if (!finishTransfer(channel, io, log)) return fail(log, "Failed to read control channel final reply.");
    m_listingWasDenied = isDenied(*channel.last);
    if (m_listingWasDenied || (!channel.last->isPositive() && !findsNothing(*channel.last))) {
        log.LogError("Final reply indicates an error.");
        log.LogDataMax("ftpReply", channel.last->text, 2000);
        log.LogDataLong("statusCode2", channel.last->status);
        return false;
    }
    m_listingIsFresh = !listing.isRaw;
    if (isLoud(log)) log.LogElapsedMs("ListTimeMS", start);
    return true;
}

// All that comes counts, also where the connection breaks off: the last reply tells whether that was all.
bool _qvFtp2::readListing(DataChannel& channel, StringBuffer& text, const SocketParams& io, LogBase& log) {
    m_control.note("\r\n(DirListingCharset: ");
    m_control.note(settings.dirListingCharset);
    m_control.note(")\r\n");
    ListingBuffer listed;
    if (channel.connection) {
        LogContextExitor context(log, "readFtpDataChannel", isLoud(log));
        const SocketParams dataIo;  // what a listing has is no progress
        Socket2::Transfer transfer;
        // A server that is done already has nothing more to wait for.
        const uint32_t waitMs = channel.last ? std::min(settings.readTimeoutMs, 2000u) : settings.readTimeoutMs;
        const bool toEnd = channel.connection->readToOutput(0, 65536, listed, transfer, nullptr, waitMs, dataIo, log);
        const bool aborted = dataIo.found.aborted || io.queryAbort(log);
        if (!toEnd) channel.connection->sockCloseNoLog(Socket2::Closing::abortive, 100);
        closeData(channel, settings.idleTimeoutMs, io, log);
        if (transfer.writeFailed) return fail(log, "LIST output failed.");
        if (aborted) {
            io.found.aborted = true;
            return fail(log, "LIST aborted by application.");
        }
        if (!toEnd) log.LogInfo(dataIo.found.timedOut ? "LIST read timeout" : "LIST read fatal error");
    }
    DataBuffer& data = listed.data;
    if (isLoud(log)) log.LogDataInt64("dirListSize", int64_t(data.getSize()));
    m_control.note(("listing size = " + std::to_string(data.getSize()) + "\r\n").c_str());
    if (m_isModeZ && !data.isEmpty()) {
        m_control.note("Received a MODE Z compressed directory listing.\r\n");
        _qvMemoryDataSource compressed(data.bytes());
        ListingBuffer inflated;
        if (!inflateFromSource(compressed, inflated, DeflateForm::zlib, 0, io, log))
            return fail(log, "Decompress directory listing failed.");
        data = std::move(inflated.data);
    }
    data.replaceChar(0, ' ');
    if (log.isVerbose() && data.getSize() < 65536) log.LogDataQP("rawListingQP", data.getData(), data.getSize());
    decodeListing(data, text);
    if (text.getSize() < 512000)
        m_control.note(text);
    else
        m_control.note("RAW DIRECTORY LISTING TOO LARGE FOR THE SESSION LOG...\r\n");
    return true;
}

void _qvFtp2::decodeListing(DataBuffer& data, StringBuffer& text) {
    const StringBuffer& charset = settings.dirListingCharset;
    text.setString(data.text());
    const bool isUtf8 = text.isValidUtf8();
    // Names are sent back as they came. Those in plain ASCII say nothing of the others.
    if (!text.is7bit()) m_control.namesAre1252 = charset.equalsNoCase("ansi") && !isUtf8;
    if (charset.equalsNoCase("utf-8")) return;
    XString converted;
    if (charset.equalsNoCase("ansi"))
        converted.setFromAnsi(data.text());
    else
        converted.appendFromCharsetDb(data, charset);
    if (!converted.isEmpty()) text.setString(converted);
}

void _qvFtp2::parseListing(TextView command, const Listing& listing, LogBase& log) {
    const std::vector<std::string_view> lines = linesOf(listing.text);
    QuarvelSysTime now;
    now.getCurrentLocal();
    m_listingFormat = FtpListingFormat::common;
    const ListingReader in{lines, now, m_listing, listing.filter, m_server.bsd44};
    if (command.view() == "MLSD" && !listing.text.contains("IC Control#")) {
        if (isLoud(log)) {
            log.LogInfo("parsing MLSD listing...");
            log.LogDataInt64("NumDirListingLines", int64_t(lines.size()));
        }
        parseMlsdEntries(in, log);
    } else if (command.view() == "NLST") {
        parseNlstEntries(in, log);
    } else {
        m_listingFormat = parseDirListing(in, !isLoud(log), log);
    }
    if (!listing.filtersAll) return;
    FtpListing matching;
    for (const qvFileInfo& entry : m_listing.entries())
        if (withJoinedAccents(entry.path).matchesWildcard(listing.filter, true)) matching.addEntry(entry);
    m_listing = std::move(matching);
}

// Where another file has the joined name, both stay as they are.
void _qvFtp2::joinAccents(StringBuffer& text) {
    if (m_control.listedNames.empty() && !text.containsChar('\xCC')) return;
    text = withJoinedAccents(text);
    FtpListing joined;
    for (qvFileInfo entry : m_listing.entries()) {
        const StringBuffer name = withJoinedAccents(entry.path);
        const qvFileInfo* const other = m_listing.at(m_listing.findEntryIndex(name));
        if (!name.equals(entry.path) && !(other && other->path.equals(name))) {
            m_control.listedNames[name.getString()] = entry.path.getString();
            entry.path = name;
        } else {
            m_control.listedNames.erase(entry.path.getString());
        }
        joined.addEntry(std::move(entry));
    }
    m_listing = std::move(joined);
}

int64_t _qvFtp2::findSize(TextView name, const SocketParams& io, LogBase& log) {
    auto kept = std::tuple(m_listing, m_listingFormat, m_listingIsFresh, m_listedPattern, m_uploaded);
    StringBuffer text;
    int64_t size = -1;
    if (fetchDirListing("*", text, io, log))
        if (const qvFileInfo* const entry = m_listing.at(m_listing.findEntryIndex(name))) size = int64_t(entry->size);
    std::tie(m_listing, m_listingFormat, m_listingIsFresh, m_listedPattern, m_uploaded) = std::move(kept);
    return size;
}

bool _qvFtp2::probeEntry(int index, const SocketParams& io, LogBase& log) {
    qvFileInfo* const entry = m_listing.at(index);
    return entry && probeEntry(*entry, io, log);
}

bool _qvFtp2::probeEntry(qvFileInfo& entry, const SocketParams& io, LogBase& log) {
    if (entry.isDirectory || entry.isRegularFile) return true;
    if (entry.path.equals(".") || entry.path.equals("..")) return entry.isDirectory = true;
    LogContextExitor context(log, "probeEntry", isLoud(log));
    const bool wasFresh = m_listingIsFresh;
    StringBuffer before;
    if (!pwd(before, io, log)) before.clear();
    FtpReply reply;
    if (!simpleCommand("CWD", entry.path, 200, 299, reply, io, log)) {
        entry.isRegularFile = reply.isRefusal();
        return entry.isRegularFile;
    }
    entry.isDirectory = true;
    if (!leaveDirectory(before, io, log)) return false;
    m_listingIsFresh = wasFresh;
    return true;
}

bool _qvFtp2::leaveDirectory(const StringBuffer& before, const SocketParams& io, LogBase& log) {
    m_listingIsFresh = false;
    FtpReply reply;
    StringBuffer after;
    const bool wentUp = simpleCommand("CWD", "..", 200, 299, reply, io, log);
    if (wentUp && (before.isEmpty() || (pwd(after, io, log) && after.equalsSb(before)))) return true;
    return (!before.isEmpty() && simpleCommand("CWD", before, 200, 299, reply, io, log)) ||
           fail(log, "Failed to return to the directory before.");
}

bool _qvFtp2::buildXmlDirListing(TextView pattern, StringBuffer& xml, const SocketParams& io, LogBase& log) {
    StringBuffer text;
    bool success = fetchDirListing(pattern, text, io, log);
    xml.append2(xmlDeclaration, "<remoteDir>\r\n");
    for (int i = 0; const qvFileInfo* entry = m_listing.at(i); ++i) {
        if (success && !probeEntry(i, io, log)) success = false;
        const StringBuffer name = escaped(entry->path.view());
        if (entry->isDirectory) {
            if (entry->path.equals(".") || entry->path.equals("..")) continue;
            xml.append3("  <dir ", timeAttributes(entry->lastModified, "lastModTime"), ">");
            xml.append2(name, "</dir>\r\n");
            continue;
        }
        xml.append3("  <file>\r\n    <name>", name, "</name>\r\n    <size>");
        xml.appendUInt64(entry->size);
        xml.append3("</size>\r\n    <lastModTime ", timeAttributes(entry->lastModified, "full"),
                    " />\r\n  </file>\r\n");
    }
    xml.append("</remoteDir>\r\n");
    return success;
}

bool _qvFtp2::buildNlstXml(TextView pattern, StringBuffer& xml, const SocketParams& io, LogBase& log) {
    xml.clear();
    if (!m_control.requireConnection(log)) return false;
    StringBuffer text;
    Listing listing{pattern, text};
    listing.filter = pattern;
    if (!listOnce("NLST", pattern, listing, io, log)) return false;
    xml.append2(xmlDeclaration, "<nlst>\r\n");
    for (const std::string_view line : linesOf(text))
        if (const std::string_view name = trimmed(line); !name.empty()) xml.append3("<e>", escaped(name), "</e>\r\n");
    xml.append("</nlst>\r\n");
    return true;
}

}  // namespace quarvel
