#include "text/UrlObject.h"

#include <algorithm>
#include <array>
#include <vector>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Numbers.h"

namespace quarvel {
namespace {

bool beginsWithNoCase(std::string_view text, std::string_view prefix) {
    return text.size() >= prefix.size() && equalIgnoringCase(text.substr(0, prefix.size()), prefix);
}

struct Scheme {
    std::string_view prefix;
    int port = 80;
};

Scheme cutScheme(std::string_view& text) {
    static constexpr Scheme schemes[] = {{"http://"}, {"https://", 443}, {"file:///"},
                                         {"ftp://"},  {"ws://"},         {"wss://", 443}};
    for (auto& scheme : schemes)
        if (beginsWithNoCase(text, scheme.prefix)) {
            text.remove_prefix(scheme.prefix.size());
            return scheme;
        }
    return {};
}

// An authority without its user info. A drive letter, as in "C:/file", is no host.
void readHostAndPort(std::string_view authority, bool mayBeDrive, UrlObject& out) {
    out.ipv6 = authority.starts_with('[');
    size_t colon = authority.find(':', out.ipv6 ? std::min(authority.find(']'), authority.size()) : 0);
    if (colon == 1 && mayBeDrive) return;
    if (colon != authority.npos) {
        int port = parseDecimalInt(authority.substr(colon + 1));
        if (port > 0) out.port = port;
    }
    StringBuffer host(authority.substr(0, colon));
    if (out.ipv6) {
        host.removeCharOccurrences('[');
        host.removeCharOccurrences(']');
        host.chopAtFirstChar('%');  // the zone
    }
    // What no host has, such as "&", stays: cut off, it would leave another host than a program has checked.
    host.trim();
    while (host.endsWith("%20")) host.shorten(3);
    host.toLowerCase();
    out.host.takeSb(host);
}

// What follows the authority. A "#" inside the query counts as its end only when no more parameters follow.
void readPath(std::string_view text, UrlObject& out) {
    size_t question = text.find('?'), hash = text.find('#');
    if (hash < question) {
        if (question == text.npos) hash = text.rfind('#');
        out.fragment.setString(text.substr(hash + 1));
        text = text.substr(0, hash);
        question = text.npos;
    }
    out.path.setString(text.substr(0, question));
    out.path.trim();
    if (out.path.beginsWith("\\")) out.path.replaceChar('\\', '/');
    if (question == text.npos) return;
    auto query = text.substr(question + 1);
    hash = query.rfind('#');
    if (hash != query.npos && query.find('&', hash) == query.npos) {
        out.fragment.setString(query.substr(hash + 1));
        query = query.substr(0, hash);
    }
    out.query.setString(query);
}

// A backslash counts as a slash, as in browsers and in Node's URL: what is checked there is the host that we go to.
size_t authorityEnd(std::string_view text) { return std::min(text.find_first_of("/\\?#"), text.size()); }

// The "@" behind a login, which may have a backslash.
size_t loginEnd(std::string_view text) { return text.substr(0, text.find_first_of("/?#")).rfind('@'); }

void appendSite(const UrlObject& url, StringBuffer& out) {
    out.append(url.tls ? "https://" : "http://");
    url.ipv6 ? out.append3("[", url.host, "]") : out.append(url.host);
    if (url.port != (url.tls ? 443 : 80)) {
        out.appendChar(':');
        out.appendInt(url.port);
    }
}

// RFC 3986, 5.2.4
std::string withoutDotSegments(std::string_view path) {
    std::vector<std::string_view> kept;
    bool rooted = path.starts_with('/');
    if (rooted) path.remove_prefix(1);
    for (bool more = true; more;) {
        size_t slash = path.find('/');
        more = slash != path.npos;
        auto segment = path.substr(0, slash);
        path.remove_prefix(more ? slash + 1 : path.size());
        bool up = segment == "..";
        if (up && !kept.empty()) kept.pop_back();
        if (!up && segment != ".")
            kept.push_back(segment);
        else if (!more)
            kept.push_back({});
    }
    std::string out = rooted ? "/" : "";
    for (size_t i = 0; i < kept.size(); ++i) (out += i ? "/" : "") += kept[i];
    return out;
}

bool hasScheme(std::string_view link) {
    size_t end = link.find_first_of(":/?#");
    if (end == 0 || end == link.npos || link[end] != ':') return false;
    return isLetter(uint8_t(link[0])) && std::all_of(link.begin(), link.begin() + end, [](char c) {
               return isAlnum(uint8_t(c)) || c == '+' || c == '-' || c == '.';
           });
}

bool isIpv4(std::string_view host) {
    return host.find_first_not_of("0123456789.") == host.npos && std::count(host.begin(), host.end(), '.') == 3;
}

template <size_t n>
bool isOneOf(std::string_view label, const std::array<std::string_view, n>& names) {
    return std::find(names.begin(), names.end(), label) != names.end();
}

// How many labels of a host name, from its end, a site registers. There are three at least.
size_t registeredLabels(const std::vector<std::string_view>& labels) {
    static constexpr auto generic = std::to_array<std::string_view>(
        {"com", "org", "edu", "net", "mil", "biz", "info", "coop", "name", "aero", "museum"});
    static constexpr auto hosting = std::to_array<std::string_view>(
        {"blogspot", "typepad", "blogs", "weblogs", "tripod", "f2s", "geocities", "wordpress", "lockergnome"});
    static constexpr auto provinces = std::to_array<std::string_view>(
        {"ah", "bj", "cq", "fj", "gd", "gs", "gz", "gx", "ha", "hb", "he", "hi", "hl", "hn", "jl", "js",
         "jx", "ln", "nm", "nx", "qh", "sc", "sd", "sh", "sn", "sx", "tj", "xj", "xz", "yn", "zj"});
    static constexpr auto secondLevel = std::to_array<std::string_view>({"co", "com", "edu", "org", "net"});

    auto top = labels.back(), second = labels[labels.size() - 2], third = labels[labels.size() - 3];
    if (isOneOf(top, generic))
        return labels.size() == 3 && (top == "com" || top == "net") && isOneOf(second, hosting) ? 3 : 2;
    if (top == "us") {
        if (second.size() != 2 && second != "dni" && second != "fed") return 2;
        return labels.size() - (labels.front() == "www" ? 1 : 0);
    }
    if (top == "cn" && isOneOf(second, provinces)) return 3;
    if (isOneOf(second, secondLevel)) return 3;
    return second == "gov" && top.size() == 2 && !third.empty() ? 3 : 2;
}

}  // namespace

std::string QuarvelUrl::forLog(TextView url) {
    static constexpr auto secrets = std::to_array<std::string_view>(
        {"x-amz-signature", "x-amz-security-token", "signature", "sig", "access_token", "refresh_token",
         "oauth_signature", "client_secret", "password", "api_key", "apikey", "key", "token", "code"});
    std::string_view rest = url;
    auto scheme = cutScheme(rest).prefix;
    size_t at = loginEnd(rest);
    if (at != rest.npos) rest.remove_prefix(at + 1);
    std::string out(url.view().substr(0, scheme.size()));
    for (size_t start = 0; start < rest.size();) {
        size_t end = std::min(rest.find_first_of("?&#", start), rest.size());
        auto piece = rest.substr(start, end - start);
        size_t equals = piece.find('=');
        if (start && equals != piece.npos && isOneOf(inSmallLetters(piece.substr(0, equals)), secrets)) {
            // Other text may follow the URL.
            out.append(piece.substr(0, equals + 1)).append("***");
            piece.remove_prefix(std::min(piece.find_first_of(" \r\n"), piece.size()));
        }
        out += piece;
        if (end < rest.size()) out += rest[end];
        start = end + 1;
    }
    return out;
}

bool UrlObject::urlObject_loadUrl(TextView text, LogBase& log) {
    LogContextExitor context(log, "urlObject_loadUrl");
    StringBuffer loaded(text);
    loaded.trim();
    loaded.replaceAllOccurrences(" ", "%20");
    if (text.isNone() || !QuarvelUrl::crackUrl(loaded, *this)) {
        log.LogError("Unable to parse URL");
        return false;
    }
    url.takeSb(loaded);
    std::string_view rest = url.view();
    cutScheme(rest);
    size_t at = loginEnd(rest);
    if (at != rest.npos) url.removeChunk(size_t(rest.data() - url.getString()), at + 1);
    if (host.isEmpty()) {
        log.LogError("No domain in URL");
        if (text.view().find('\\') != std::string_view::npos) log.LogInfo("In a login, a backslash is \"%5C\".");
        log.LogData("url", QuarvelUrl::forLog(url));
        return false;
    }
    if (path.isEmpty()) path.setString("/");
    return true;
}

void UrlObject::getPathWithQuery(StringBuffer& out) const {
    out.setString(path);
    if (!query.isEmpty()) out.append2("?", query);
}

bool QuarvelUrl::crackUrl(TextView url, UrlObject& out, LogBase* log) {
    out.clear();
    if (url.isNone()) return false;
    std::string_view text = url;
    auto scheme = cutScheme(text);
    out.port = scheme.port;
    out.tls = scheme.prefix == "https://";
    std::string_view userInfo;
    if (size_t at = loginEnd(text); at != text.npos) {
        userInfo = text.substr(0, at);
        text.remove_prefix(at + 1);
    }
    size_t end = authorityEnd(text), colon = userInfo.find(':');
    // "DOMAIN\joe:pw@host" is a login to some, and to browsers a host and a path: neither host gets the password.
    if (userInfo.find('\\') == userInfo.npos) {
        if (colon != userInfo.npos) {
            out.login.setString(userInfo.substr(0, colon));
            out.password.setSecure(true);
            out.password.setString(userInfo.substr(colon + 1));
        }
        readHostAndPort(text.substr(0, end), scheme.prefix.empty() || scheme.prefix == "file:///", out);
    }
    readPath(text.substr(end), out);
    if (out.path.isEmpty()) out.path.setString("/");
    if (log && log->isVerbose()) {
        LogContextExitor context(*log, "crackUrl");
        log->LogDataSb("host", out.host);
        log->LogDataSb("path", out.path);
    }
    return true;
}

// RFC 3986, 5.2.2, where the base is a web page
void QuarvelUrl::joinUrl(TextView baseText, TextView linkText, StringBuffer& out) {
    StringBuffer trimmed(linkText);
    trimmed.trim();
    std::string_view link = trimmed.view();
    if (link.empty() || baseText.empty() || hasScheme(link)) {
        StringBuffer result(link.empty() ? baseText : TextView(link));
        out.takeSb(result);
        return;
    }
    UrlObject base;
    crackUrl(baseText, base);
    StringBuffer result;
    if (link.starts_with("//")) {
        result.append2(base.tls ? "https:" : "http:", link);
        removeDotSegments(result);
        out.takeSb(result);
        return;
    }
    appendSite(base, result);
    size_t pathEnd = std::min(link.find_first_of("?#"), link.size());
    auto path = link.substr(0, pathEnd);
    if (path.empty()) {
        result.append(base.path);
        if (!link.starts_with('?') && !base.query.isEmpty()) result.append2("?", base.query);
    } else if (path.starts_with('/')) {
        result.append(withoutDotSegments(path));
    } else {
        auto folder = base.path.view().substr(0, base.path.view().rfind('/') + 1);
        result.append(withoutDotSegments(std::string(folder.empty() ? "/" : folder) + std::string(path)));
    }
    result.append(link.substr(pathEnd));
    out.takeSb(result);
}

void QuarvelUrl::removeDotSegments(StringBuffer& url) {
    auto text = url.view();
    size_t start = text.find("//");
    start = start == text.npos ? 0 : start + 2 + authorityEnd(text.substr(start + 2));
    size_t end = std::min(text.find_first_of("?#", start), text.size());
    if (start == end) return;
    std::string result(text.substr(0, start));
    result += withoutDotSegments(text.substr(start, end - start));
    result += text.substr(end);
    url.setString(result);
}

bool QuarvelUrl::normalizeUrl(TextView text, StringBuffer& out) {
    UrlObject url;
    out.clear();
    if (!crackUrl(text, url)) return false;
    // A fragment may have a "#" of its own.
    url.path.chopAtFirstChar('#');
    const size_t hash = url.query.view().find('#');
    if (hash != std::string_view::npos && url.query.view().find('&', hash) == std::string_view::npos)
        url.query.truncateTo(hash);
    appendSite(url, out);
    out.append(withoutDotSegments(url.path.view()));
    if (!url.query.isEmpty()) out.append2("?", url.query);
    return true;
}

bool QuarvelUrl::oauthBaseUrl(TextView text, StringBuffer& out) {
    UrlObject url;
    out.clear();
    if (!beginsWithNoCase(text, "https:") && !beginsWithNoCase(text, "http:")) return false;
    if (!crackUrl(text, url)) return false;
    appendSite(url, out);
    out.append(url.path);
    return true;
}

void QuarvelUrl::getBaseDomain(TextView text, StringBuffer& out) {
    StringBuffer host(text);
    host.trim();
    host.truncateTo(std::min(host.view().find_first_of("%&?= "), host.getSize()));
    host.trim();
    std::vector<std::string_view> labels;
    for (size_t start = 0; start <= host.getSize();) {
        size_t dot = std::min(host.view().find('.', start), host.getSize());
        labels.push_back(host.view().substr(start, dot - start));
        start = dot + 1;
    }
    size_t kept = labels.size() < 3 || isIpv4(host.view()) ? labels.size() : registeredLabels(labels);
    out.setString(host.view().substr(size_t(labels[labels.size() - kept].data() - host.getString())));
}

bool QuarvelUrl::getHostFromUrl(TextView text, StringBuffer& out) {
    UrlObject url;
    bool ok = crackUrl(text, url);
    out.takeSb(url.host);
    return ok;
}

bool QuarvelUrl::getPathFromUrl(TextView text, StringBuffer& out) {
    UrlObject url;
    bool ok = crackUrl(text, url);
    out.takeSb(url.path);
    return ok;
}

bool QuarvelUrl::hasNoLetters(TextView text) {
    return std::none_of(text.begin(), text.end(), [](char c) { return isLetter(uint8_t(c)); });
}

}  // namespace quarvel
