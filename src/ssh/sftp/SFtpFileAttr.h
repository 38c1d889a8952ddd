#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "core/ByteReader.h"
#include "core/DataBuffer.h"
#include "core/StringBuffer.h"
#include "core/XString.h"

namespace quarvel {

class LogBase;
class QuarvelSysTime;

// What is known of a remote file: the ATTRS of SFTP, in its versions 3 (also for lower numbers), 4, 5 and 6 (also for
// higher ones). What an answer did not tell is zero, empty or none.
//
// A request is made from a fresh record: set the fields, and the flags of those that go out.
class SFtpFileAttr {
public:
    enum Flag : uint32_t {
        hasSize = 0x1,
        hasUidGid = 0x2,  // version 3 only
        hasPermissions = 0x4,
        hasAccessTime = 0x8,  // in version 3 the access and the modification time
        hasCreateTime = 0x10,
        hasModifyTime = 0x20,
        hasAcl = 0x40,
        hasOwnerGroup = 0x80,
        hasSubseconds = 0x100,
        hasBits = 0x200,
        hasAllocationSize = 0x400,
        hasTextHint = 0x800,
        hasMimeType = 0x1000,
        hasLinkCount = 0x2000,
        hasUntranslatedName = 0x4000,
        hasChangeTime = 0x8000,
        hasExtended = 0x80000000,
    };
    enum Type : uint8_t {
        noType = 0,
        regular = 1,
        directory = 2,
        symbolicLink = 3,
        special = 4,
        unknown = 5,
        socket = 6,
        charDevice = 7,
        blockDevice = 8,
        fifo = 9,
    };
    enum Bit : uint32_t {  // of attribBits
        readOnly = 0x1,
        system = 0x2,
        hidden = 0x4,
        caseInsensitive = 0x8,
        archive = 0x10,
        encrypted = 0x20,
        compressed = 0x40,
        sparse = 0x80,
        appendOnly = 0x100,
        immutable = 0x200,
        sync = 0x400,
    };
    struct Time {
        int64_t seconds = 0;  // since 1970, UTC
        uint32_t nanoseconds = 0;
    };

    // Replaces all by what stands there, and moves the reader behind it. False when it is cut or malformed.
    [[nodiscard]] bool unpackFileAttr(int version, ByteReader& in, LogBase& log);
    void packFileAttr(int version, DataBuffer& out, LogBase& log) const;

    // In UTC. False, with the current time, where the server did not tell it.
    bool getCreateTime(QuarvelSysTime& out) const { return give(createTime, out); }
    bool getLastAccessTime(QuarvelSysTime& out) const { return give(lastAccessTime, out); }
    bool getLastModifiedTime(QuarvelSysTime& out) const { return give(lastModifiedTime, out); }

    bool has(Flag flag) const { return validFlags & flag; }
    bool isDirectory() const { return fileType == directory; }

    uint32_t validFlags = 0;
    uint8_t fileType = noType;  // version 3 knows it by the permissions
    uint64_t size = 0;
    uint32_t uid = 0, gid = 0;  // version 3
    uint32_t permissions = 0;   // with the bits of the file's type
    std::optional<Time> lastAccessTime, lastModifiedTime;
    std::optional<Time> createTime;  // in version 3 the modification time

    // From version 4 on
    XString owner, group;
    StringBuffer acl;
    uint32_t attribBits = 0, attribBitsValid = 0;
    // Version 6
    uint64_t allocSize = 0;
    std::optional<Time> changeTime;
    uint8_t textHint = 0;
    StringBuffer mimeType, untranslatedName;
    uint32_t linkCount = 0;

    std::vector<std::pair<StringBuffer, StringBuffer>> extended;  // types and data

private:
    bool unpackLater(int version, ByteReader& in, LogBase& log);
    bool unpackExtended(ByteReader& in, LogBase& log);
    static bool give(const std::optional<Time>& time, QuarvelSysTime& out);
};

void logOctalPermissions(uint32_t permissions, LogBase& log);

}  // namespace quarvel
