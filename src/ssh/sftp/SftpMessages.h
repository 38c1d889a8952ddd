#pragma once

#include <cstdint>

namespace quarvel {

class LogBase;

// The messages of SFTP, by the names that logs show.
enum class SftpMessage : uint8_t {
    init = 1,
    version = 2,
    open = 3,
    close = 4,
    read = 5,
    write = 6,
    lstat = 7,
    fstat = 8,
    setStat = 9,
    fsetStat = 10,
    openDir = 11,
    readDir = 12,
    remove = 13,
    makeDir = 14,
    removeDir = 15,
    realPath = 16,
    stat = 17,
    rename = 18,
    readLink = 19,
    symLink = 20,
    status = 101,
    handle = 102,
    data = 103,
    name = 104,
    attrs = 105,
    extended = 200,
    extendedReply = 201,
};
const char* fxpMessageTypeName(SftpMessage type);

// Codes of a STATUS on which the client acts. The others, up to 31, only have names.
struct SftpStatus {
    static constexpr uint32_t ok = 0, eof = 1, noSuchFile = 2, permissionDenied = 3, failure = 4, noSuchPath = 10;
};
void logFxStatusName(uint32_t code, LogBase& log);

}  // namespace quarvel
