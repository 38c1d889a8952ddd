#include "net/transport/api/Ntlm.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsNtlm::get_ClientChallenge, &ClsNtlm::put_ClientChallenge>("ClientChallenge"),
    property<&ClsNtlm::get_DnsComputerName, &ClsNtlm::put_DnsComputerName>("DnsComputerName"),
    property<&ClsNtlm::get_DnsDomainName, &ClsNtlm::put_DnsDomainName>("DnsDomainName"),
    property<&ClsNtlm::get_Domain, &ClsNtlm::put_Domain>("Domain"),
    property<&ClsNtlm::get_EncodingMode, &ClsNtlm::put_EncodingMode>("EncodingMode"),
    property<&ClsNtlm::get_Flags, &ClsNtlm::put_Flags>("Flags"),
    property<&ClsNtlm::get_NetBiosComputerName, &ClsNtlm::put_NetBiosComputerName>("NetBiosComputerName"),
    property<&ClsNtlm::get_NetBiosDomainName, &ClsNtlm::put_NetBiosDomainName>("NetBiosDomainName"),
    property<&ClsNtlm::get_NtlmVersion, &ClsNtlm::put_NtlmVersion>("NtlmVersion"),
    property<&ClsNtlm::get_OemCodePage, &ClsNtlm::put_OemCodePage>("OemCodePage"),
    property<&ClsNtlm::get_Password, &ClsNtlm::put_Password>("Password"),
    property<&ClsNtlm::get_ServerChallenge, &ClsNtlm::put_ServerChallenge>("ServerChallenge"),
    property<&ClsNtlm::get_TargetName, &ClsNtlm::put_TargetName>("TargetName"),
    property<&ClsNtlm::get_UserName, &ClsNtlm::put_UserName>("UserName"),
    property<&ClsNtlm::get_Workstation, &ClsNtlm::put_Workstation>("Workstation"),
    method<&ClsNtlm::CompareType3>("CompareType3"),
    method<&ClsNtlm::GenType1>("GenType1"),
    method<&ClsNtlm::GenType2>("GenType2"),
    method<&ClsNtlm::GenType3>("GenType3"),
    method<&ClsNtlm::LoadType3>("LoadType3"),
    method<&ClsNtlm::ParseType1>("ParseType1"),
    method<&ClsNtlm::ParseType2>("ParseType2"),
    method<&ClsNtlm::ParseType3>("ParseType3"),
    method<&ClsNtlm::SetFlag>("SetFlag"),
};

extern constinit const ClassBinding ntlmBinding = classBinding<ClsNtlm>("Ntlm", members);

}  // namespace quarvel
