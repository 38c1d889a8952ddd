#pragma once

#include <string>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"
#include "ssh/transport/SshAlgorithms.h"

namespace quarvel {

class LogBase;
class SshSessionLog;

// What an application chooses for a connection. The server's version may tell better.
struct SshSettings {
    StringBuffer hostname;
    int port = 22;
    StringBuffer clientIdentifier = "SSH-2.0-PuTTY_Release_0.70";
    StringBuffer forceCipher;  // names of ciphers in place of our own list
    bool allowCompression = false;
    bool compressesLater = false;  // for servers that insist on it when keys are renewed
    bool preferRsaHostKeyAlgorithm = true;
    bool preferCtrCiphers = true;
    bool useOldGexRequest = false;
};

// The names that our KEXINIT offers, each list in the order in which we like them.
struct SshOffer {
    std::string kexMethods, hostKeyTypes, ciphers, macs, compressions;
    bool allowsCompression;

    SshOffer(const SshSettings& settings, TextView serverVersion, LogBase& log, bool isFirst = true);
    // Our KEXINIT, with a new cookie. Replaces the output.
    bool build_kexInit(DataBuffer& payload, LogBase& log) const;
};

// What both sides agree on: the first of ours that the server has, too.
struct SshAgreement {
    struct Direction {
        const SshCipher* cipher = nullptr;
        const SshMac* mac = nullptr;
        SshCompression compression = SshCompression::none;
    };
    const SshKexMethod* kexMethod = nullptr;
    const SshHostKeyType* hostKeyType = nullptr;
    Direction outgoing, incoming;
    bool isStrict = false;  // the server knows strict key exchange, too

    // Reads the server's KEXINIT and chooses. On failure wantsCompression tells whether compression, which we did not
    // offer, was the last thing that was missing.
    bool serverKex(const SshOffer& offer, std::span<const uint8_t> payload, bool& wantsCompression,
                   SshSessionLog& sessionLog, LogBase& log);
};

}  // namespace quarvel
