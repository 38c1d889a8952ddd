#pragma once

#include <algorithm>

#include "core/ClsBase.h"
#include "core/GlobalSettings.h"

namespace quarvel {

// Defaults for the whole process. Every object of this class shows the same values.
class ClsGlobal final : public ClsBase {
public:
    int get_AnsiCodePage() const;
    void put_AnsiCodePage(int) {}  // it is the same everywhere
    int get_DefaultNtlmVersion() const { return globalSettings().defaultNtlmVersion; }
    void put_DefaultNtlmVersion(int version) { globalSettings().defaultNtlmVersion = version; }
    bool get_DefaultUtf8() const { return globalSettings().defaultUtf8; }
    void put_DefaultUtf8(bool utf8) { globalSettings().defaultUtf8 = utf8; }
    int get_DnsTimeToLive() const { return int(globalSettings().dnsTimeToLive); }
    void put_DnsTimeToLive(int ms) { globalSettings().dnsTimeToLive = uint32_t(ms); }
    bool get_EnableDnsCaching() const { return globalSettings().enableDnsCaching; }
    void put_EnableDnsCaching(bool enable) { globalSettings().enableDnsCaching = enable; }
    int get_MaxThreads() const { return globalSettings().maxThreads; }
    void put_MaxThreads(int count) { globalSettings().maxThreads = std::clamp(count, 1, 500); }
    bool get_PreferIpv6() const { return globalSettings().preferIpv6; }
    void put_PreferIpv6(bool prefer) { globalSettings().preferIpv6 = prefer; }
    void get_ThreadPoolLogPath(XString& out) const;
    void put_ThreadPoolLogPath(const XString& path);
    bool get_UsePkcsConstructedEncoding() const { return globalSettings().usePkcsConstructedEncoding; }
    void put_UsePkcsConstructedEncoding(bool use) { globalSettings().usePkcsConstructedEncoding = use; }
    bool get_VerboseTls() const { return globalSettings().verboseTls; }
    void put_VerboseTls(bool verbose) { globalSettings().verboseTls = verbose; }

    bool DnsClearCache();
    bool FinalizeThreadPool();
    bool ThreadPoolLogLine(const XString& text);
};

}  // namespace quarvel
