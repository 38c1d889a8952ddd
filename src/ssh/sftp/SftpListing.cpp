#include "ssh/sftp/SftpListing.h"

#include "core/FileMatchingSpec.h"
#include "core/LogBase.h"
#include "crypto/pk/SshWire.h"

namespace quarvel {

namespace {

bool isDotDir(const StringBuffer& name) { return name.view() == "." || name.view() == ".."; }

// The number of an entry that cannot be read, and what the server sent.
bool failAt(const char* reason, uint32_t index, const ByteReader& message, LogBase& log) {
    log.LogError(reason);
    log.LogDataUint32("index", index);
    log.LogDataHex("msgData", message.rest().data(), std::min<size_t>(message.left(), 4096));
    return false;
}

}  // namespace

bool loadSshFxpName(ByteReader fields, int version, TextView charset, const SftpNameFilter& filter,
                    std::vector<SftpEntry>& out, uint32_t& count, LogBase& log) {
    const LogContextExitor context(log, "loadSshFxpName");
    const ByteReader message = fields;
    if (!parseSshUint32(fields, count)) return fail(log, "Failed to parse count in FXP Name message.");
    if (log.isVerbose()) log.LogDataUint32("count", count);
    FileMatchingSpec patterns;
    patterns.mustMatch = filter.mustMatch;
    patterns.mustNotMatch = filter.mustNotMatch;
    patterns.parsePatterns();

    for (uint32_t i = 0; i < count; ++i) {
        const LogContextExitor entryContext(log, "dirEntry");
        SftpEntry entry;
        StringBuffer name, longName;
        if (!parseSshString(fields, name))
            return failAt("Failed to parse Nth filename in FXP Name message", i, message, log);
        if (log.isVerbose()) log.LogDataSb("filename", name);
        if (version < 4 && !parseSshString(fields, longName))
            return failAt("Failed to parse Nth long filename in FXP Name message.", i, message, log);
        if (!entry.attributes.unpackFileAttr(version, fields, log))
            return failAt("Failed to unpack Nth ATTRS in FXP Name message.", i, message, log);
        if (patterns.skipFile(name)) {
            if (log.isVerbose()) log.LogInfo("Skipping because of must-match or must-not-match pattern.");
            continue;
        }
        if (!filter.includeDotDirs && isDotDir(name)) continue;
        if (charset.empty())
            entry.filename.setFromSbUtf8(name);
        else
            entry.filename.appendFromCharset(name, charset);
        out.push_back(std::move(entry));
    }
    return true;
}

}  // namespace quarvel
