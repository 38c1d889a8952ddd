#pragma once

#include <cstdint>

#include "core/DataBuffer.h"

namespace quarvel {

// The numbers of SSH's messages. Those from 30 to 49 and from 60 to 79 mean what the key exchange or the login under
// way says; the names are those of the most usual meaning.
struct SshMessage {
    enum : uint8_t {
        disconnect = 1,
        ignore = 2,
        unimplemented = 3,
        debug = 4,
        serviceRequest = 5,
        serviceAccept = 6,
        kexInit = 20,
        newKeys = 21,
        kexDhInit = 30,
        kexDhReply = 31,
        kexDhGexInit = 32,
        kexDhGexReply = 33,
        userauthRequest = 50,
        userauthFailure = 51,
        userauthSuccess = 52,
        userauthBanner = 53,
        userauthPkOk = 60,
        userauthInfoResponse = 61,
        globalRequest = 80,
        requestSuccess = 81,
        requestFailure = 82,
        channelOpen = 90,
        channelOpenConfirmation = 91,
        channelOpenFailure = 92,
        channelWindowAdjust = 93,
        channelData = 94,
        channelExtendedData = 95,
        channelEof = 96,
        channelClose = 97,
        channelRequest = 98,
        channelSuccess = 99,
        channelFailure = 100
    };
};

constexpr uint32_t noSshMessage = 999999;

// The first byte of a payload; noSshMessage for an empty one.
inline uint32_t sshMessageType(const DataBuffer& payload) {
    return payload.isEmpty() ? noSshMessage : payload.firstByte();
}
// The name for logs, or the number. Replaces the output.
void sshMessageName(uint32_t type, StringBuffer& out);
// Whether the message is for one of our channels; CHANNEL_OPEN is not.
constexpr bool isChannelMessage(uint32_t type) { return type > SshMessage::channelOpen && type <= 100; }

}  // namespace quarvel
