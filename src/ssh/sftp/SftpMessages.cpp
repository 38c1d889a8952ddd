#include "ssh/sftp/SftpMessages.h"

#include <iterator>

#include "core/LogBase.h"

namespace quarvel {

const char* fxpMessageTypeName(SftpMessage type) {
    // In the order of their numbers
    static constexpr const char* requests[] = {
        "SSH_FXP_INIT",     "SSH_FXP_VERSION", "SSH_FXP_OPEN",    "SSH_FXP_CLOSE",    "SSH_FXP_READ",
        "SSH_FXP_WRITE",    "SSH_FXP_LSTAT",   "SSH_FXP_FSTAT",   "SSH_FXP_SETSTAT",  "SSH_FXP_FSETSTAT",
        "SSH_FXP_OPENDIR",  "SSH_FXP_READDIR", "SSH_FXP_REMOVE",  "SSH_FXP_MKDIR",    "SSH_FXP_RMDIR",
        "SSH_FXP_REALPATH", "SSH_FXP_STAT",    "SSH_FXP_RENAME",  "SSH_FXP_READLINK", "SSH_FXP_SYMLINK",
        "SSH_FXP_LINK",     "SSH_FXP_BLOCK",   "SSH_FXP_UNBLOCK",
    };
    static constexpr const char* answers[] = {"SSH_FXP_STATUS", "SSH_FXP_HANDLE", "SSH_FXP_DATA", "SSH_FXP_NAME",
                                              "SSH_FXP_ATTRS"};
    const auto number = uint8_t(type);
    if (number >= 1 && number <= std::size(requests)) return requests[number - 1];
    if (number >= 101 && number <= 105) return answers[number - 101];
    return type == SftpMessage::extended        ? "SSH_FXP_EXTENDED"
           : type == SftpMessage::extendedReply ? "SSH_FXP_EXTENDED_REPLY"
                                                : "UNKNOWN";
}

void logFxStatusName(uint32_t code, LogBase& log) {
    static constexpr const char* names[] = {
        "SSH_FX_OK",
        "SSH_FX_EOF",
        "SSH_FX_NO_SUCH_FILE",
        "SSH_FX_PERMISSION_DENIED",
        "SSH_FX_FAILURE",
        "SSH_FX_BAD_MESSAGE",
        "SSH_FX_NO_CONNECTION",
        "SSH_FX_CONNECTION_LOST",
        "SSH_FX_OP_UNSUPPORTED",
        "SSH_FX_INVALID_HANDLE",
        "SSH_FX_NO_SUCH_PATH",
        "SSH_FX_FILE_ALREADY_EXISTS",
        "SSH_FX_WRITE_PROTECT",
        "SSH_FX_NO_MEDIA",
        "SSH_FX_NO_SPACE_ON_FILESYSTEM",
        "SSH_FX_QUOTA_EXCEEDED",
        "SSH_FX_UNKNOWN_PRINCIPAL",
        "SSH_FX_LOCK_CONFLICT",
        "SSH_FX_DIR_NOT_EMPTY",
        "SSH_FX_NOT_A_DIRECTORY",
        "SSH_FX_INVALID_FILENAME",
        "SSH_FX_LINK_LOOP",
        "SSH_FX_CANNOT_DELETE",
        "SSH_FX_INVALID_PARAMETER",
        "SSH_FX_FILE_IS_A_DIRECTORY",
        "SSH_FX_BYTE_RANGE_LOCK_CONFLICT",
        "SSH_FX_BYTE_RANGE_LOCK_REFUSED",
        "SSH_FX_DELETE_PENDING",
        "SSH_FX_FILE_CORRUPT",
        "SSH_FX_OWNER_INVALID",
        "SSH_FX_GROUP_INVALID",
        "SSH_FX_NO_MATCHING_BYTE_RANGE_LOCK",
    };
    if (code < std::size(names))
        log.LogData("fx_status", names[code]);
    else
        log.LogDataUint32("fx_status", code);
}

}  // namespace quarvel
