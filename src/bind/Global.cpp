#include "api/Global.h"

#include "bind/binding.h"

namespace quarvel {

// Settings that hold for the whole program, whichever object sets them.
static constexpr Member members[] = {
    // What "ansi" means as a charset: always 65001, which is UTF-8. Setting it has no effect.
    property<&ClsGlobal::get_AnsiCodePage, &ClsGlobal::put_AnsiCodePage>("AnsiCodePage"),
    // For NTLM logins at servers and proxies: 2, as at first, or 1 for very old ones.
    property<&ClsGlobal::get_DefaultNtlmVersion, &ClsGlobal::put_DefaultNtlmVersion>("DefaultNtlmVersion"),
    // Has no effect.
    property<&ClsGlobal::get_DefaultUtf8, &ClsGlobal::put_DefaultUtf8>("DefaultUtf8"),
    // Milliseconds for which a host's address is remembered while EnableDnsCaching is true. 0, as at first: until
    // DnsClearCache.
    property<&ClsGlobal::get_DnsTimeToLive, &ClsGlobal::put_DnsTimeToLive>("DnsTimeToLive"),
    // True remembers the addresses of hosts. False at first.
    property<&ClsGlobal::get_EnableDnsCaching, &ClsGlobal::put_EnableDnsCaching>("EnableDnsCaching"),
    // Has no effect: tasks work on Node's threads, whose number the environment variable UV_THREADPOOL_SIZE says.
    property<&ClsGlobal::get_MaxThreads, &ClsGlobal::put_MaxThreads>("MaxThreads"),
    // What PreferIpv6 of objects is that are made from then on.
    property<&ClsGlobal::get_PreferIpv6, &ClsGlobal::put_PreferIpv6>("PreferIpv6"),
    // The file for ThreadPoolLogLine.
    property<&ClsGlobal::get_ThreadPoolLogPath, &ClsGlobal::put_ThreadPoolLogPath>("ThreadPoolLogPath"),
    // True writes signed and encrypted messages in many pieces, for the few readers that want it so.
    property<&ClsGlobal::get_UsePkcsConstructedEncoding, &ClsGlobal::put_UsePkcsConstructedEncoding>(
        "UsePkcsConstructedEncoding"),
    // True has logs say more of TLS.
    property<&ClsGlobal::get_VerboseTls, &ClsGlobal::put_VerboseTls>("VerboseTls"),
    // Forgets the addresses of hosts.
    method<&ClsGlobal::DnsClearCache>("DnsClearCache"),
    // Has no effect: it waits a tenth of a second.
    method<&ClsGlobal::FinalizeThreadPool>("FinalizeThreadPool"),
    // Adds a line with the time to the file of ThreadPoolLogPath. False without one.
    method<&ClsGlobal::ThreadPoolLogLine>("ThreadPoolLogLine"),
};

extern constinit const ClassBinding globalBinding = classBinding<ClsGlobal>("Global", members);

}  // namespace quarvel
