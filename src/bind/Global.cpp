#include "api/Global.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsGlobal::get_AnsiCodePage, &ClsGlobal::put_AnsiCodePage>("AnsiCodePage"),
    property<&ClsGlobal::get_DefaultNtlmVersion, &ClsGlobal::put_DefaultNtlmVersion>("DefaultNtlmVersion"),
    property<&ClsGlobal::get_DefaultUtf8, &ClsGlobal::put_DefaultUtf8>("DefaultUtf8"),
    property<&ClsGlobal::get_DnsTimeToLive, &ClsGlobal::put_DnsTimeToLive>("DnsTimeToLive"),
    property<&ClsGlobal::get_EnableDnsCaching, &ClsGlobal::put_EnableDnsCaching>("EnableDnsCaching"),
    property<&ClsGlobal::get_MaxThreads, &ClsGlobal::put_MaxThreads>("MaxThreads"),
    property<&ClsGlobal::get_PreferIpv6, &ClsGlobal::put_PreferIpv6>("PreferIpv6"),
    property<&ClsGlobal::get_ThreadPoolLogPath, &ClsGlobal::put_ThreadPoolLogPath>("ThreadPoolLogPath"),
    property<&ClsGlobal::get_UsePkcsConstructedEncoding, &ClsGlobal::put_UsePkcsConstructedEncoding>(
        "UsePkcsConstructedEncoding"),
    property<&ClsGlobal::get_VerboseTls, &ClsGlobal::put_VerboseTls>("VerboseTls"),
    method<&ClsGlobal::DnsClearCache>("DnsClearCache"),
    method<&ClsGlobal::FinalizeThreadPool>("FinalizeThreadPool"),
    method<&ClsGlobal::ThreadPoolLogLine>("ThreadPoolLogLine"),
};

extern constinit const ClassBinding globalBinding = classBinding<ClsGlobal>("Global", members);

}  // namespace quarvel
