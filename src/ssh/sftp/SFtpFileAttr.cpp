/*
 * Converts the attributes of a file between their SFTP wire form and the fields of SFtpFileAttr. A
 * word of flags comes first and tells which fields follow; they have no marks of their own, so
 * reading and writing must go through them in exactly the same order. Up to version 3 the layout
 * is short, with 32-bit times and numeric owners; later versions share a second layout that grows
 * with the version. Extended pairs of type and data close both layouts.
 */
#include "ssh/sftp/SFtpFileAttr.h"

#include <algorithm>
#include <charconv>

#include "crypto/pk/SshWire.h"
#include "io/SysTime.h"

namespace quarvel {

namespace {

// Bounds the loop in unpackExtended, whose count comes from the other side: 400 pairs pass, 401
// are refused.
constexpr uint32_t mostExtended = 400;

// Looks only at the top four of the low 16 bits. 0x41ED gives 0x4000, a directory; 0x81A4 gives
// 0x8000, which has no case and ends as regular, as do permissions without any type bits.
uint8_t typeFromPermissions(uint32_t permissions) {
    switch (permissions & 0xF000) {
        case 0x4000:
            return SFtpFileAttr::directory;
        case 0xA000:
            return SFtpFileAttr::symbolicLink;
        case 0x6000:
            return SFtpFileAttr::blockDevice;
        case 0x2000:
            return SFtpFileAttr::charDevice;
        case 0x1000:
            return SFtpFileAttr::fifo;
        case 0xC000:
            return SFtpFileAttr::socket;
        case 0x9000:
            return SFtpFileAttr::unknown;
    }
    return SFtpFileAttr::regular;
}

void logPermissions(uint32_t permissions, LogBase& log) {
    log.LogHex("permissions", permissions);
    logOctalPermissions(permissions, log);
}

TextView contextName(int version) {
    return version < 4 ? "FileAttr_v3" : version == 4 ? "FileAttr_v4" : version == 5 ? "FileAttr_v5" : "FileAttr_v6";
}

}  // namespace

// The largest 32-bit value has 11 octal digits, so 12 characters suffice and to_chars cannot fail.
// It writes no terminator, hence the explicit length. 0x1ED is logged as 755.
void logOctalPermissions(uint32_t permissions, LogBase& log) {
    char digits[12];
    const auto end = std::to_chars(digits, digits + sizeof digits, permissions, 8).ptr;
    log.LogData("octalPermissions", TextView(digits, size_t(end - digits)));
}

// Reading

bool SFtpFileAttr::unpackFileAttr(int version, ByteReader& in, LogBase& log) {
    *this = {};
    // All fields were reset above, so nothing of an earlier file remains. On false the object may
    // be partly filled and the reader stands somewhere inside the attributes.
    if (!parseSshUint32(in, validFlags)) return false;
    if (version > 3) return unpackLater(version, in, log) && (!has(hasExtended) || unpackExtended(in, log));

    if (has(hasSize) && !parseSshUint64(in, size)) return false;
    if (has(hasUidGid) && !(parseSshUint32(in, uid) && parseSshUint32(in, gid))) return false;
    if (has(hasPermissions)) {
        if (!parseSshUint32(in, permissions)) return false;
        if (log.isVerbose()) logPermissions(permissions, log);
        // This layout has no type byte, so the type comes from the permissions. If they are
        // absent, fileType keeps its default.
        fileType = typeFromPermissions(permissions);
    }
    if (has(hasAccessTime)) {
        uint32_t accessed, modified;
        // One flag covers both times here, and the access time comes first.
        if (!parseSshUint32(in, accessed) || !parseSshUint32(in, modified)) return false;
        lastAccessTime = Time{accessed};
        // There is no creation time in this layout; the modification time stands in for it.
        createTime = lastModifiedTime = Time{modified};
    }
    return !has(hasExtended) || unpackExtended(in, log);
}

// Reads what lies between the flags and the extended pairs from version 4 on. The caller has read
// the flags already and reads the pairs afterwards.
bool SFtpFileAttr::unpackLater(int version, ByteReader& in, LogBase& log) {
    const auto readTime = [&](Flag flag, std::optional<Time>& out) {
        if (!has(flag)) return true;
        uint64_t seconds;
        Time time;
        // With subseconds, every time that is present has its own nanoseconds directly behind its
        // seconds. Out is set only after both were read, so a time cut short stays empty.
        if (!parseSshUint64(in, seconds) || (has(hasSubseconds) && !parseSshUint32(in, time.nanoseconds))) return false;
        time.seconds = int64_t(seconds);
        out = time;
        return true;
    };
    // A server that sets a flag of a later version also sends what it announces.
    if (!parseSshByte(in, fileType)) return false;
    if (has(hasSize) && !parseSshUint64(in, size)) return false;
    if (has(hasAllocationSize) && !parseSshUint64(in, allocSize)) return false;
    if (has(hasOwnerGroup) && !(parseSshStringUtf8(in, owner) && parseSshStringUtf8(in, group))) return false;
    if (has(hasPermissions)) {
        if (!parseSshUint32(in, permissions)) return false;
        if (log.isVerbose()) logPermissions(permissions, log);
    }
    if (!readTime(hasAccessTime, lastAccessTime) || !readTime(hasCreateTime, createTime) ||
        !readTime(hasModifyTime, lastModifiedTime) || !readTime(hasChangeTime, changeTime))
        return false;
    if (has(hasAcl) && !parseSshString(in, acl)) return false;
    if (has(hasBits)) {
        // Before version 6 no mask of valid bits is sent, so all of them count as valid. From 6 on
        // the mask follows the bits and replaces this value.
        attribBitsValid = 0xFFFFFFFF;
        if (!parseSshUint32(in, attribBits) || (version > 5 && !parseSshUint32(in, attribBitsValid))) return false;
    }
    // The && chain also fixes the order of reading. A field whose flag is missing counts as read
    // and takes no bytes.
    return (!has(hasTextHint) || parseSshByte(in, textHint)) && (!has(hasMimeType) || parseSshString(in, mimeType)) &&
           (!has(hasLinkCount) || parseSshUint32(in, linkCount)) &&
           (!has(hasUntranslatedName) || parseSshString(in, untranslatedName));
}

bool SFtpFileAttr::unpackExtended(ByteReader& in, LogBase& log) {
    uint32_t count;
    if (!parseSshUint32(in, count)) return fail(log, "Failed to parse extended attr count.");
    if (count > mostExtended) return fail(log, "invalid extended attribute count.");
    for (uint32_t i = 0; i < count; ++i) {
        // The references hold only until the next emplace_back, which may move the whole list;
        // they are bound anew in each round. A pair that fails to parse stays in the list, but the
        // result is false.
        auto& [type, data] = extended.emplace_back();
        if (!parseSshString(in, type)) return fail(log, "Failed to parse extended attribute type.");
        if (!parseSshString(in, data)) return fail(log, "Failed to parse extended attribute data.");
        if (!log.isVerbose()) continue;
        log.LogDataSb("extAttrType", type);
        log.LogDataSb("extAttrData", data);
    }
    return true;
}

// Writing

void SFtpFileAttr::packFileAttr(int version, DataBuffer& out, LogBase& log) const {
    const LogContextExitor context(log, contextName(version));
    const auto secondsOf = [](const std::optional<Time>& time) { return time ? time->seconds : 0; };
    const auto writeTime = [&](Flag flag, const std::optional<Time>& time) {
        // The flag decides, not whether a time is set: the flags are already written, so a missing
        // time must still fill its place, as 0.
        if (!has(flag)) return;
        packSshUint64(uint64_t(secondsOf(time)), out);
        if (has(hasSubseconds)) packSshUint32(time ? time->nanoseconds : 0, out);
    };
    const bool isOld = version<4, isLatest = version> 5;
    // The flags go out unchanged, while fields are chosen by version as well. They must therefore
    // name only fields that this version has, or the reader would look for bytes that are not
    // there.
    packSshUint32(validFlags, out);
    if (!isOld) out.appendChar(fileType);
    if (has(hasSize)) packSshUint64(size, out);
    if (isOld) {
        if (has(hasUidGid)) {
            packSshUint32(uid, out);
            packSshUint32(gid, out);
        }
        if (has(hasPermissions)) packSshUint32(permissions, out);
        if (has(hasAccessTime)) {
            // Both times depend on the access flag alone, as in reading. Clamping keeps a time
            // from wrapping in 32 bits: -5 becomes 0, and 5000000000 becomes 4294967295.
            for (const auto& time : {lastAccessTime, lastModifiedTime})
                packSshUint32(uint32_t(std::clamp<int64_t>(secondsOf(time), 0, UINT32_MAX)), out);
        }
    } else {
        // Stands directly behind the size, where unpackLater expects it.
        if (isLatest && has(hasAllocationSize)) packSshUint64(allocSize, out);
        if (has(hasOwnerGroup)) {
            packSshCString(owner, out);
            packSshCString(group, out);
        }
        if (has(hasPermissions)) packSshUint32(permissions, out);
        writeTime(hasAccessTime, lastAccessTime);
        writeTime(hasCreateTime, createTime);
        writeTime(hasModifyTime, lastModifiedTime);
        if (isLatest) writeTime(hasChangeTime, changeTime);
        if (has(hasAcl)) packSshStringSb(acl, out);
        // The bits exist from version 5 on, their mask from version 6 on, which matches the
        // reading side.
        if (version > 4 && has(hasBits)) {
            packSshUint32(attribBits, out);
            if (isLatest) packSshUint32(attribBitsValid, out);
        }
        if (isLatest) {
            if (has(hasTextHint)) out.appendChar(textHint);
            if (has(hasMimeType)) packSshStringSb(mimeType, out);
            if (has(hasLinkCount)) packSshUint32(linkCount, out);
            if (has(hasUntranslatedName)) packSshStringSb(untranslatedName, out);
        }
    }
    // Pairs in the list are not sent without the flag. With the flag and an empty list, a count of
    // 0 is still written, because the reader expects one.
    if (!has(hasExtended)) return;
    packSshUint32(uint32_t(extended.size()), out);
    for (auto& [type, data] : extended) {
        packSshStringSb(type, out);
        packSshStringSb(data, out);
    }
}

// Times

bool SFtpFileAttr::give(const std::optional<Time>& time, QuarvelSysTime& out) {
    // Out is filled either way: without a time it gets the current one, and only the result tells
    // the two apart. Nanoseconds are not passed on.
    if (time)
        out.setFromUnixTime64(false, time->seconds);
    else
        out.getCurrentGmt();
    return time.has_value();
}

}  // namespace quarvel
