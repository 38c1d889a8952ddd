#include "net/transport/SystemProxy.h"

#include "core/Ascii.h"
#include "io/SystemSettings.h"
#include "net/names/IpAddress.h"
#include "platform/Settings.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

using platform::NetworkAddress;

bool parseAddress(std::string_view text, NetworkAddress& out) {
    if (text.starts_with('[') && text.ends_with(']')) text = text.substr(1, text.size() - 2);
    return parseIpv4(text, out) || parseIpv6(text, out);
}

bool isInNet(const NetworkAddress& address, std::string_view net) {
    const size_t slash = net.find('/');
    NetworkAddress start;
    if (!parseAddress(net.substr(0, slash), start) || start.ipv6 != address.ipv6) return false;
    const int most = address.ipv6 ? 128 : 32;
    const int bits = slash == net.npos ? most : StringBuffer(net.substr(slash + 1)).intValue();
    if (bits < 0 || bits > most) return false;
    for (int bit = 0; bit < bits; ++bit)
        if ((address.bytes[size_t(bit / 8)] ^ start.bytes[size_t(bit / 8)]) & (0x80 >> bit % 8)) return false;
    return true;
}

bool isBelow(std::string_view host, std::string_view name) {
    if (name.starts_with('*')) name.remove_prefix(1);
    if (name.starts_with('.')) name.remove_prefix(1);
    if (name.empty() || host.size() < name.size()) return false;
    const size_t before = host.size() - name.size();
    return equalIgnoringCase(host.substr(before), name) && (before == 0 || host[before - 1] == '.');
}

// Small letters first, as other programs do. What a web server hands to a script as HTTP_PROXY is a field of somebody's
// request.
std::string variable(const char* name, const char* inCapitals) {
    const std::string value = platform::environmentVariable(name);
    const bool isOfRequest =
        std::string_view(name) == "http_proxy" && !platform::environmentVariable("REQUEST_METHOD").empty();
    return value.empty() && !isOfRequest ? platform::environmentVariable(inCapitals) : value;
}

bool findInEnvironment(TextView host, bool tls, ConnectionSettings::HttpProxy& proxy, LogBase& log) {
    std::string named = tls ? variable("https_proxy", "HTTPS_PROXY") : variable("http_proxy", "HTTP_PROXY");
    if (named.empty() || isOnNoProxyList(host, variable("no_proxy", "NO_PROXY"))) return false;
    if (named.find("://") == named.npos) named.insert(0, "http://");
    StringBuffer text(named);
    text.replaceAllOccurrences("\\", "%5C");  // of a Windows domain
    UrlObject url;
    if (!url.urlObject_loadUrl(text, log)) return false;
    proxy.hostname.setFromUtf8(url.host);
    proxy.port = url.port;
    if (url.login.isEmpty()) return true;
    url.password.setSecure(true);
    for (StringBuffer* part : {&url.login, &url.password}) ContentCoding::urlDecodePath(*part);
    proxy.username.setFromUtf8(url.login);
    proxy.password.setFromUtf8(url.password);
    if (proxy.authMethod.isEmpty()) proxy.authMethod.setFromUtf8("Basic");
    return true;
}

}  // namespace

bool isOnNoProxyList(TextView host, TextView list) {
    constexpr const char* separators = ", \t";
    std::string_view name = host;
    if (name.ends_with('.')) name.remove_suffix(1);
    NetworkAddress address;
    const bool isAddress = parseAddress(name, address);
    for (std::string_view rest = list; !rest.empty();) {
        const size_t end = std::min(rest.find_first_of(separators), rest.size());
        const std::string_view item = rest.substr(0, end);
        rest.remove_prefix(std::min(end + 1, rest.size()));
        if (item == "*" || (isAddress ? isInNet(address, item) : isBelow(name, item))) return true;
    }
    return false;
}

bool findSystemProxy(TextView host, bool tls, ConnectionSettings::HttpProxy& proxy, LogBase& log) {
    LogContextExitor context(log, "GetIEProxySetting");
    StringBuffer found;
    bool enabled = false;
    LogNull quiet;
    LogBase& reading = log.isVerbose() ? log : quiet;
    if (!readIeProxy(tls ? "https" : "http", found, enabled, reading)) return findInEnvironment(host, tls, proxy, log);
    if (log.isVerbose()) {
        log.LogDataSb("IE_Proxy", found);
        log.LogDataBool("IE_ProxyEnabled", enabled);
    }
    if (enabled && !found.isEmpty()) proxy.setHttpProxyFromText(found);
    return enabled && !found.isEmpty();
}

}  // namespace quarvel
