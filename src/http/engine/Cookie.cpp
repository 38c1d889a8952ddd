#include "http/engine/Cookie.h"

#include <algorithm>
#include <limits>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Memory.h"
#include "core/ProgressMonitor.h"
#include "core/PtrArray.h"
#include "header/MimeHeader.h"
#include "io/DateParser.h"
#include "text/UrlObject.h"
#include "xml/api/Xml.h"

namespace quarvel {
namespace {

bool isAddress(std::string_view host) {
    return host.find(':') != host.npos || host.find_first_not_of("0123456789.") == host.npos;
}

std::string_view withoutDot(const StringBuffer& domain) {
    auto text = domain.view();
    return text.starts_with('.') ? text.substr(1) : text;
}

// A domain belongs to itself and to the hosts below it, an address to itself alone.
bool isInDomain(std::string_view host, std::string_view domain) {
    if (equalIgnoringCase(host, domain)) return true;
    if (domain.empty() || isAddress(host) || host.size() <= domain.size()) return false;
    const size_t at = host.size() - domain.size();
    return host[at - 1] == '.' && equalIgnoringCase(host.substr(at), domain);
}

// A path belongs to itself and to those below it: "/shop" has no say over "/shopping".
bool isBelow(std::string_view path, std::string_view folder) {
    if (!path.starts_with(folder)) return false;
    return folder.empty() || folder.ends_with('/') || path.size() == folder.size() ||
           std::string_view("/?").find(path[folder.size()]) != std::string_view::npos;
}

bool cookieMatches(const _qvCookie& cookie, TextView hostName, TextView path) {
    StringBuffer host(hostName);
    normalizeCookieDomain(host);
    if (!isInDomain(host.view(), withoutDot(cookie.domain))) return false;
    return path.isNone() || isBelow(path.view(), cookie.path.view());
}

}  // namespace

void normalizeCookieDomain(StringBuffer& domain) {
    domain.trim();
    domain.toLowerCase();
    for (auto scheme : {"http://", "https://"})
        if (domain.beginsWith(scheme)) domain.removeChunk(0, std::string_view(scheme).size());
    if (domain.beginsWith(".www.")) domain.removeChunk(0, 4);
    if (domain.countCharOccurrences(':') == 1) domain.chopAtFirstChar(':');
}

void _qvCookie::setDomain(TextView text) {
    domain.setString(text);
    normalizeCookieDomain(domain);
}

void _qvCookie::loadCookieFromMimeField(const MimeField& field, int fieldVersion, LogBase& log) {
    LogContextExitor context(log, "loadCookieFromMimeField");
    clear();
    version = fieldVersion;
    ExtPtrArraySb parts;
    field.value().splitAndTrim(parts, ';', true, true);
    for (auto& part : parts) {
        if (part->isEmpty()) continue;
        const size_t equals = part->view().find('=');
        StringBuffer attribute(part->view().substr(0, equals));
        StringBuffer text(equals == std::string_view::npos ? std::string_view() : part->view().substr(equals + 1));
        attribute.trim();
        text.trim();
        if (name.isEmpty()) {
            if (attribute.isEmpty()) return;
            name = attribute;
            value.setString(text);
            continue;
        }
        text.removeCharOccurrences('"');
        const auto is = [&](const char* known) { return attribute.equalsNoCase(known); };
        if (is("domain"))
            setDomain(text);
        else if (is("path") && text.beginsWith("/"))  // any other says nothing (RFC 6265, 5.2.4)
            path = text;
        else if (is("expires"))
            expire = text;
        else if (is("priority"))
            priority = text;
        else if (is("samesite"))
            sameSite = text;
        else if (is("secure"))
            secure = true;
        else if (is("httponly"))
            httpOnly = true;
        else if (is("discard"))
            discard = true;
        else if (is("version") && (text.equals("0") || text.equals("1")))
            version = text.intValue();
        else if (is("max-age") && !text.isEmpty()) {
            hasMaxAge = true;
            maxAge = int(std::clamp<int64_t>(text.int64Value(), 0, std::numeric_limits<int>::max()));
        }
    }
    if (!hasMaxAge) return;
    // It counts before the date (RFC 6265, 5.3), which is what is stored.
    QuarvelSysTime end;
    end.getCurrentGmt();
    end.addSeconds(maxAge > 0 ? maxAge : -86400);
    expire.clear();
    _qvDateParser::sysTimeToRfc822(end, expire);
}

bool _qvCookie::isExpired(LogBase& log) const {
    if (expire.isEmpty()) return false;
    QuarvelSysTime end, now;
    now.getCurrentGmt();
    return _qvDateParser::parseRfc822Date(expire, end, log) && now.isAfter(end);
}

void _qvCookie::logCookie(LogBase& log) const {
    LogContextExitor context(log, "Cookie");
    log.LogDataSb("Name", name);
    log.LogData("Value", "***");
    log.LogDataSb("Domain", domain);
    log.LogDataSb("Path", path);
    log.LogDataSb("Expire", expire);
    log.LogDataSb("Priority", priority);
}

void _qvCookie::reportSavingCookie(TextView cookieDir, ProgressMonitor* monitor) const {
    if (!monitor) return;
    auto xml = ClsXml::createNewCls();
    xml->setTagUtf8("SavingCookie");
    const std::pair<const char*, TextView> fields[] = {{"CookieDir", cookieDir}, {"Name", name}, {"Value", value},
                                                       {"Domain", domain},       {"Path", path}, {"Expire", expire},
                                                       {"Priority", priority}};
    for (auto& [tag, text] : fields) xml->newChild2Utf8(tag, text);
    LogNull log;
    StringBuffer text;
    xml->emitXmlSb(false, text, log);
    monitor->progressInfo("SavingCookie", text.getString());
}

void _qvCookieJar::getCookieHeaderValue(TextView host, bool tls, TextView path, StringBuffer& out) const {
    out.clear();
    std::vector<std::string_view> names;
    for (auto& cookie : cookies) {
        if (!cookieMatches(cookie, host, path) || (cookie.secure && !tls)) continue;
        if (std::find(names.begin(), names.end(), cookie.name.view()) != names.end()) continue;
        if (!names.empty()) out.append("; ");
        names.push_back(cookie.name.view());
        out.append3(cookie.name, "=", cookie.value);
    }
}

void getCookies(const MimeHeader& answer, TextView answeringHost, std::vector<_qvCookie>& out, LogBase& log) {
    LogContextExitor context(log, "getCookies");
    StringBuffer host(answeringHost);
    normalizeCookieDomain(host);
    for (int i = 0; i < answer.getNumFields(); ++i) {
        auto& field = *answer.getFieldAt(i);
        const bool isSecond = field.nameEquals("Set-Cookie2");
        if (!isSecond && !field.nameEquals("Set-Cookie")) continue;
        _qvCookie cookie;
        cookie.loadCookieFromMimeField(field, isSecond ? 1 : 0, log);
        if (cookie.name.isEmpty()) continue;
        if (cookie.domain.isEmpty()) cookie.domain = host;
        if (cookie.domain.isEmpty()) continue;
        if (!host.isEmpty() && !isInDomain(host.view(), withoutDot(cookie.domain))) {
            log.LogInfo("Ignoring a cookie for a domain that is not the server's.");
            log.LogDataSb("cookieDomain", cookie.domain);
            continue;
        }
        out.push_back(std::move(cookie));
    }
}

}  // namespace quarvel
