#include "net/transport/api/Ntlm.h"

#include "bind/binding.h"

namespace quarvel {

// Both sides of a login by NTLM, for protocols that this module doesn't speak; Http, MailMan and others log in by
// themselves. The client sends GenType1, the server answers by GenType2, the client sends GenType3, and the server
// compares that with its own.
static constexpr Member members[] = {
    // 8 bytes, encoded. Empty, as at first: random ones.
    property<&ClsNtlm::get_ClientChallenge, &ClsNtlm::put_ClientChallenge>("ClientChallenge"),
    // Of the server, for GenType2.
    property<&ClsNtlm::get_DnsComputerName, &ClsNtlm::put_DnsComputerName>("DnsComputerName"),
    // Of the server, for GenType2.
    property<&ClsNtlm::get_DnsDomainName, &ClsNtlm::put_DnsDomainName>("DnsDomainName"),
    // The user's.
    property<&ClsNtlm::get_Domain, &ClsNtlm::put_Domain>("Domain"),
    // How messages and challenges are written: "base64" at first, "hex" and so on.
    property<&ClsNtlm::get_EncodingMode, &ClsNtlm::put_EncodingMode>("EncodingMode"),
    // What the sides agree on, with a letter for each flag of the protocol. "ABCHMQ" at first. "T" announces the names
    // of the server, which GenType2 sends.
    property<&ClsNtlm::get_Flags, &ClsNtlm::put_Flags>("Flags"),
    // Of the server. GenType2 needs it.
    property<&ClsNtlm::get_NetBiosComputerName, &ClsNtlm::put_NetBiosComputerName>("NetBiosComputerName"),
    // Of the server. GenType2 needs it.
    property<&ClsNtlm::get_NetBiosDomainName, &ClsNtlm::put_NetBiosDomainName>("NetBiosDomainName"),
    // 1 at first. Set it to 2: version 1 is easily broken.
    property<&ClsNtlm::get_NtlmVersion, &ClsNtlm::put_NtlmVersion>("NtlmVersion"),
    // For very old peers, which don't know Unicode.
    property<&ClsNtlm::get_OemCodePage, &ClsNtlm::put_OemCodePage>("OemCodePage"),
    property<&ClsNtlm::get_Password, &ClsNtlm::put_Password>("Password"),
    // 8 bytes, encoded. Empty, as at first: random ones.
    property<&ClsNtlm::get_ServerChallenge, &ClsNtlm::put_ServerChallenge>("ServerChallenge"),
    // Of the server or its domain. GenType2 needs it.
    property<&ClsNtlm::get_TargetName, &ClsNtlm::put_TargetName>("TargetName"),
    property<&ClsNtlm::get_UserName, &ClsNtlm::put_UserName>("UserName"),
    // The name of the client's machine, if the server wants it.
    property<&ClsNtlm::get_Workstation, &ClsNtlm::put_Workstation>("Workstation"),
    // For servers: whether the client's message and the one that you have made from the user's password prove the same.
    method<&ClsNtlm::CompareType3>("CompareType3"),
    // The client's first message.
    method<&ClsNtlm::GenType1>("GenType1"),
    // The server's answer to the first message.
    method<&ClsNtlm::GenType2>("GenType2"),
    // The client's second message, with UserName and Password.
    method<&ClsNtlm::GenType3>("GenType3"),
    // For servers: takes the user's name and all else from the client's second message. Then set Password and call
    // GenType3 with your own answer, for CompareType3.
    method<&ClsNtlm::LoadType3>("LoadType3"),
    // The message as XML.
    method<&ClsNtlm::ParseType1>("ParseType1"),
    // The message as XML.
    method<&ClsNtlm::ParseType2>("ParseType2"),
    // The message as XML.
    method<&ClsNtlm::ParseType3>("ParseType3"),
    // One letter of Flags.
    method<&ClsNtlm::SetFlag>("SetFlag"),
};

extern constinit const ClassBinding ntlmBinding = classBinding<ClsNtlm>("Ntlm", members);

}  // namespace quarvel
