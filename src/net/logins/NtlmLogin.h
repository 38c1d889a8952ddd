#pragma once

#include "net/logins/NtlmMessages.h"

namespace quarvel {

// One side of a login with NTLM: the client says hello (type 1), the server answers with a challenge (type 2), the
// client proves that it knows the password (type 3).
//
// A server checks the proof by making the one that it expects: it loads the client's type 3, puts in the password that
// it knows, and lets genType3 answer its own challenge.
class NtlmLogin {
public:
    NtlmLogin() = default;
    // A client as the protocols have it: of the process-wide version, on this computer.
    NtlmLogin(const XString& userName, const XString& password, const XString& domain);

    uint32_t flags = 0x00088207;
    int version = 1;
    int oemCodePage = 437;
    XString domain, workstation, userName;
    XBurnAfterUsing password;
    XString targetName;
    NtlmTarget target;
    DataBuffer serverChallenge, clientChallenge;  // 8 bytes; random ones where they are empty

    // These append a message. The flags follow what is known: whether a domain was given, and the like.
    bool genType1(DataBuffer& out, LogBase& log);
    bool genType2(std::span<const uint8_t> type1, DataBuffer& out, LogBase& log);
    bool genType3(std::span<const uint8_t> type2, DataBuffer& out, LogBase& log) const;
    bool loadType3(std::span<const uint8_t> type3, LogBase& log);
    static bool compareType3(std::span<const uint8_t> a, std::span<const uint8_t> b, LogBase& log);

    // In base64, as protocols carry them
    bool genType1Base64(StringBuffer& out, LogBase& log);
    bool genType3Base64(TextView type2, StringBuffer& out, LogBase& log) const;

    // Forgets whose proof was loaded.
    void forgetClient();

private:
    bool chooseClientChallenge(DataBuffer& out, LogBase& log) const;

    DataBuffer m_clientBlock;  // of a loaded proof of the second version
    bool m_emptyLmResponse = false;
};

}  // namespace quarvel
