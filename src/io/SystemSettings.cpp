#include "io/SystemSettings.h"

#include <algorithm>

#include "core/PtrArray.h"
#include "platform/Clock.h"
#include "platform/Settings.h"

namespace quarvel {

namespace {

bool readValue(const char* root, TextView key, TextView name, StringBuffer& out) {
    auto value = platform::readSetting(std::string(root) + '/' + std::string(key.view()), name);
    return value && out.append(*value);
}

}  // namespace

bool readHkcuValue(TextView key, TextView name, StringBuffer& out, LogBase& log) {
    if (readValue("CURRENT_USER", key, name, out)) return true;
    log.LogError("Failed to get key value");
    log.LogData("valueName", name);
    return false;
}

bool readHklmValue(TextView key, TextView name, StringBuffer& out, LogBase&) {
    return readValue("LOCAL_MACHINE", key, name, out);
}

bool readProductValue(TextView company, TextView product, TextView name, StringBuffer& out, LogBase& log) {
    out.weakClear();
    StringBuffer key("Software/");
    key.append3(company, "/", product);
    return readHklmValue(key, name, out, log);
}

bool readIeProxy(TextView protocol, StringBuffer& out, bool& enabled, LogBase& log) {
    constexpr const char* key = "Software/Microsoft/Windows/CurrentVersion/Internet Settings";
    enabled = false;
    out.weakClear();
    auto failToRead = [&](const char* root, const char* name) {
        StringBuffer message("Failed to read registry: ");
        message.append3(root, "/", key);
        message.append2("/", name);
        log.LogError(message);
        return false;
    };
    StringBuffer server, enable;
    if (readHkcuValue(key, "ProxyServer", server, log)) {
        if (!readHkcuValue(key, "ProxyEnable", enable, log)) return failToRead("CURRENT_USER", "ProxyEnable");
    } else {
        failToRead("CURRENT_USER", "ProxyServer");
        log.LogInfo("Retry with LOCAL_MACHINE...");
        if (!readHklmValue(key, "ProxyServer", server, log)) return fail(log, "Retry with LOCAL_MACHINE failed.");
        if (!readHklmValue(key, "ProxyEnable", enable, log)) return failToRead("LOCAL_MACHINE", "ProxyEnable");
    }
    enabled = enable.equals("1");
    if (!server.containsChar('=')) return out.append(server);
    ExtPtrArraySb entries;
    server.splitAndTrim(entries, ';', false, false);
    for (const auto& entry : entries) {
        StringBuffer name, value;
        if (entry->splitAtFirstChar('=', name, value) && name.equalsNoCase(protocol)) out.setString(value);
    }
    return true;
}

void sleepWithAbort(uint32_t ms, ProgressMonitor* monitor, LogBase& log) {
    if (!monitor) return platform::sleepMs(ms);
    while (ms > 0) {
        uint32_t step = std::min(ms, 50u);
        platform::sleepMs(step);
        if (monitor->abortCheck(log)) return;
        ms -= step;
    }
}

}  // namespace quarvel
