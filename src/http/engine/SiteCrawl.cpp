#include "http/engine/SiteCrawl.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Wildcard.h"
#include "text/ContentCoding.h"
#include "text/HtmlTag.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

using Urls = std::vector<StringBuffer>;

bool matchesAny(TextView url, const Urls& patterns) {
    return std::any_of(patterns.begin(), patterns.end(),
                       [&](auto& pattern) { return matchesWildcard(url, pattern, false); });
}

bool isFullUrl(TextView url) { return equalIgnoringCase(url.view().substr(0, 4), "http"); }

// The same page with http for https, or the other way round.
StringBuffer schemeTwin(const StringBuffer& url) {
    StringBuffer twin(url);
    const bool isHttps = url.beginsWith("https://");
    twin.replaceFirstOccurrence(isHttps ? "https://" : "http://", isHttps ? "http://" : "https://", false);
    return twin;
}

// The same page with "www.", or without.
StringBuffer wwwTwin(const StringBuffer& url) {
    StringBuffer twin(url);
    if (!twin.replaceFirstOccurrence("//www.", "//", false))
        twin.replaceFirstOccurrence("http://", "http://www.", false);
    return twin;
}

void unwrapRedirectLink(StringBuffer& link) {
    if (!link.beginsWith("/redir.php?")) return;
    const size_t at = link.view().find("url=");
    if (at == std::string_view::npos) return;
    link.removeChunk(0, at + 4);
    ContentCoding::urlDecodeSb(link);
}

bool isUnwantedLink(const StringBuffer& link) {
    for (auto start : {"mailto:", "ftp:", "javascript", "tel:", "sms:", "data:"})
        if (link.beginsWithNoCase(start)) return true;
    for (auto word : {"google", "overture", "doubleclick"})
        if (link.containsNoCase(word)) return true;
    for (std::string_view end :
         {".zip", ".exe", ".jpg", ".gif", ".jar", ".msi", ".doc", ".pdf", ".cab", ".psd", ".eps"})
        if (const size_t at = findIgnoringCase(link.view(), end);
            at != std::string_view::npos && at + end.size() == link.getSize())
            return true;
    return false;
}

// The paths that robots.txt forbids to everybody or to this robot, in small letters.
Urls forbiddenPaths(const XString& robots, const XString& robotName) {
    Urls paths;
    StringBuffer line;
    bool isForUs = true, inNames = false;  // rules stand behind the names of all robots that they are for
    std::string_view rest = robots.view();
    while (!rest.empty()) {
        const size_t end = std::min(rest.find('\n'), rest.size());
        line.setString(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
        line.chopAtFirstChar('#');
        const size_t colon = line.view().find(':');
        if (colon == std::string_view::npos) continue;
        StringBuffer value(line.view().substr(colon + 1));
        value.trim();
        const bool isName = line.containsNoCase("user-agent:");
        if (isName) {
            isForUs = (inNames && isForUs) || value.equals("*") || value.equalsNoCase(robotName);
        } else if (isForUs && line.containsNoCase("disallow:") && !value.isEmpty()) {
            value.toLowerCase();
            paths.push_back(std::move(value));
        }
        inNames = isName;
    }
    return paths;
}

bool isForbidden(TextView url, const Urls& paths) {
    StringBuffer path;
    QuarvelUrl::getPathFromUrl(url, path);
    path.toLowerCase();
    return std::any_of(paths.begin(), paths.end(), [&](auto& start) { return path.beginsWith(start); });
}

}  // namespace

// Takes the links out of one page and notes those that are new.
class SiteCrawl::PageReader {
public:
    PageReader(State& state, const Rules& rules, const Urls& forbidden, LogBase& log)
        : m_state(state), m_rules(rules), m_forbidden(forbidden), m_log(log) {}

    void processPage(TextView page, TextView html) {
        LogContextExitor context(m_log, "processPage");
        // A page may say what its links are relative to.
        StringBuffer base(page);
        HtmlTag tag;
        const size_t at = findIgnoringCase(html, "<base ");
        if (at != std::string_view::npos && tag.read(html, at) != std::string_view::npos)
            if (const std::string href = tag.value("href"); !href.empty()) QuarvelUrl::joinUrl(page, href, base);
        const auto visited = m_state.lists[spidered].size();
        m_addsNew = m_rules.windDownCount <= 0 || visited <= size_t(m_rules.windDownCount);
        const Urls links = collectHyperlinks(html);
        LogContextExitor inner(m_log, "processUrls");
        m_log.LogDataBool("bAddNewUnspidered", m_addsNew);
        for (const StringBuffer& link : links) processUrl(base, link);
    }

private:
    // Says why a link is left out.
    bool skip(TextView reason) {
        if (m_log.isVerbose()) m_log.LogInfo(reason);
        return false;
    }
    void note(TextView tag, const StringBuffer& url) {
        if (m_log.isVerbose()) m_log.LogData(tag, QuarvelUrl::forLog(url));
    }

    Urls collectHyperlinks(std::string_view html) {
        LogContextExitor context(m_log, "collectHyperlinks");
        Urls links;
        HtmlTag tag;
        for (size_t at = 0; (at = findIgnoringCase(html, "<a", at)) != html.npos;) {
            const size_t next = at + 2;
            if (next >= html.size() || !isBlank(uint8_t(html[next]))) {
                at = next;
                continue;
            }
            at = tag.read(html, at);
            if (at == html.npos) break;
            const HtmlTag::Attribute* href = tag.find("href");
            StringBuffer link(href ? href->value : "");
            link.trim();
            link.replaceChar('\\', '/');
            if (keepLink(link)) links.push_back(link);
        }
        return links;
    }

    bool keepLink(StringBuffer& link) {
        if (link.isEmpty() || link.beginsWith("#")) return false;
        link.decodeHtmlEntities();
        note("href_url", link);
        if (matchesAny(link, m_rules.avoid)) return skip("Excluded by avoid pattern.");
        if (link.containsNoCase("ftp:")) return skip("Skipping FTP links.");
        link.chopAtFirstChar('#');
        if (m_rules.chopAtQuery) link.chopAtFirstChar('?');
        if (m_rules.avoidHttps && link.containsNoCase("https:"))
            return skip("Skipping because of AvoidHttps property.");
        link.trim();
        if (link.isEmpty()) return false;
        unwrapRedirectLink(link);
        note("finalUrl", link);
        if (m_onPage.find(link.view()) != TextTable::none || m_onPage.find(schemeTwin(link).view()) != TextTable::none)
            return skip("URL already in hashmap.");
        m_onPage.insert(link.view());
        skip("Adding URL to hashmap.");
        return true;
    }

    bool processUrl(TextView base, const StringBuffer& link) {
        if (link.isEmpty() || link.beginsWith("#")) return false;
        skip("------------------");
        note("url", link);
        if (isUnwantedLink(link)) return skip("Skipping this URL..");
        StringBuffer full(link), url;
        if (!link.beginsWithNoCase("http:") && !link.beginsWithNoCase("https:")) QuarvelUrl::joinUrl(base, link, full);
        if (full.isEmpty()) return m_log.isVerbose() && fail(m_log, "Failed to get the full URL.");
        note("fullUrl", full);
        if (matchesAny(full, m_rules.avoid)) return skip("Excluded by avoid pattern.");
        if (!m_rules.mustMatch.empty() && !matchesAny(full, m_rules.mustMatch))
            return skip("Excluded by must-match pattern.");
        full.chopAtFirstChar('#');
        QuarvelUrl::normalizeUrl(full, url);
        if (m_state.hasVisited(url) || m_state.hasVisited(schemeTwin(url))) return skip("Already visited. Skipping...");
        m_state.visited.insert(url.view());
        if (m_state.isOutside(url)) {
            skip("This is an 'outside' URL.");
            if (matchesAny(url, m_rules.avoidOutbound)) return skip("Excluded by avoid-out pattern");
            skip("Adding to outside URLs list.");
            m_state.lists[outbound].push_back(std::move(url));
            return true;
        }
        if (isForbidden(url, m_forbidden)) return skip("Excluded by robots.txt");
        if (!m_addsNew) return false;
        if (const StringBuffer twin = wwwTwin(url); !twin.equals(url) && m_state.hasVisited(twin))
            return skip(url.contains("//www.") ? "URL already visited (1)" : "URL already visited (2)");
        note("urlToAdd", url);
        skip("Adding to unspidered list.");
        m_state.lists[unspidered].push_back(std::move(url));
        return true;
    }

    State& m_state;
    const Rules& m_rules;
    const Urls& m_forbidden;
    LogBase& m_log;
    TextTable m_onPage;
    bool m_addsNew = true;
};

// The site

bool SiteCrawl::State::hostIsInside(TextView host) const {
    const std::string_view all = host, site = domain.view();
    if (all.size() < site.size() || !equalIgnoringCase(all.substr(all.size() - site.size()), site)) return false;
    return all.size() == site.size() || all[all.size() - site.size() - 1] == '.';
}

bool SiteCrawl::State::isOutside(TextView url) const {
    StringBuffer host;
    return isFullUrl(url) && !(QuarvelUrl::getHostFromUrl(url, host) && hostIsInside(host));
}

StringBuffer SiteCrawl::State::urlOf(TextView path) const {
    StringBuffer page(firstPage), url;
    if (page.isEmpty()) page.append3("http://", domain, "/");
    QuarvelUrl::joinUrl(page, path, url);
    return url;
}

bool SiteCrawl::State::addUnspidered(TextView url) {
    StringBuffer host;
    QuarvelUrl::getHostFromUrl(url, host);
    host.trim();
    if (domain.isEmpty()) domain.setStringSb(host);
    if (!host.isEmpty() && !hostIsInside(host)) return false;
    if (firstPage.isEmpty() && host.equalsNoCase(domain)) firstPage.setString(url);
    lists[unspidered].emplace_back(url);
    visited.insert(url);
    if (StringBuffer asLinked; QuarvelUrl::normalizeUrl(url, asLinked)) visited.insert(asLinked.view());
    return true;
}

void SiteCrawl::initialize(TextView site) {
    m_state.change([&](State& state) {
        State fresh;
        fresh.number = state.number + 1;
        fresh.last = std::move(state.last);
        state = std::move(fresh);
        if (!isFullUrl(site)) {
            state.domain.setString(site);
            return;
        }
        QuarvelUrl::getHostFromUrl(site, state.domain);
        state.addUnspidered(site);
    });
}

bool SiteCrawl::addUnspidered(TextView url) {
    return m_state.change([&](State& state) {
        const bool isPath = url.view().starts_with('/') && !state.domain.isEmpty();
        StringBuffer normalized;
        QuarvelUrl::normalizeUrl(isPath ? state.urlOf(url) : StringBuffer(url), normalized);
        return state.addUnspidered(normalized);
    });
}

// Steps

bool SiteCrawl::fetchRobotsTxt(PageSource& source, XString& out, LogBase& log) {
    StringBuffer url;
    uint32_t number = 0;
    const bool isCached = m_state.change([&](State& state) {
        number = state.number;
        url = state.urlOf("/robots.txt");
        out = state.robots;
        return state.domain.isEmpty() || std::exchange(state.robotsFetched, true);
    });
    if (isCached) {
        log.LogInfo("Returning cached-in-memory robots.txt");
        return !out.isEmpty();
    }
    log.LogDataSb("robotsUrl", url);
    out.clear();
    const bool found = source.fetchRobots(url, out, log);
    if (!found) out.clear();
    log.LogInfo(found ? "Fetched robots.txt" : "No robots.txt found");
    const bool isKnown = found || !source.isAborted(log);
    m_state.change([&](State& state) {
        if (state.number != number) return;
        state.robots = out;
        state.robotsFetched = isKnown;
    });
    return found;
}

bool SiteCrawl::recrawlLast(PageSource& source, LogBase& log) {
    const bool added = m_state.change([](State& state) {
        if (state.last.url.isEmpty()) return false;
        state.addUnspidered(StringBuffer(state.last.url));
        return true;
    });
    return added ? crawl(true, source, log) : fail(log, "No URL to re-crawl");
}

bool SiteCrawl::crawl(bool last, PageSource& source, LogBase& log) {
    LogContextExitor context(log, "_crawl");
    m_state.change([](State& state) { state.last.html.clear(); });
    XString robots, name;
    fetchRobotsTxt(source, robots, log);
    source.getRobotName(name);
    const Urls forbidden = forbiddenPaths(robots, name);

    PageSource::Page page;
    StringBuffer url;
    uint32_t number = 0;
    for (bool fetched = false; !fetched;) {
        if (source.isAborted(log)) return fail(log, "Aborted by application");
        const bool hasNext = m_state.change([&](State& state) {
            auto& next = state.lists[unspidered];
            number = state.number;
            state.last.url.clear();
            state.last.modified.clear();
            if (next.empty()) return false;
            const auto at = last ? std::prev(next.end()) : next.begin();
            url.takeSb(*at);
            next.erase(at);
            state.last.url.setFromUtf8(url);
            return true;
        });
        if (!hasNext) return fail(log, "No unspidered URLs remaining.");
        log.LogData("url", QuarvelUrl::forLog(url));
        page = {};
        fetched = source.fetchPage(url, page, log);
        m_state.change([&](State& state) {
            if (state.number == number) state.lists[fetched ? spidered : failed].push_back(url);
        });
    }

    const Rules current = rules.snapshot();
    m_state.change([&](State& state) {
        state.last.modified.setFromUtf8(page.lastModified);
        if (state.number == number) {
            if (!page.redirectedTo.isEmpty() && state.isOutside(page.redirectedTo)) {
                if (!matchesAny(page.redirectedTo, current.avoidOutbound))
                    state.lists[outbound].push_back(page.redirectedTo);
            } else {
                const StringBuffer& base = page.redirectedTo.isEmpty() ? url : page.redirectedTo;
                PageReader(state, current, forbidden, log).processPage(base, page.text);
            }
        }
        state.last.html = std::move(page.text);
    });
    return true;
}

// The lists

int SiteCrawl::count(List list) const {
    return m_state.read([&](const State& state) { return int(state.lists[list].size()); });
}

bool SiteCrawl::getUrl(List list, int index, XString& out) const {
    return m_state.read([&](const State& state) {
        const auto& urls = state.lists[list];
        return index >= 0 && size_t(index) < urls.size() && out.setFromUtf8(urls[size_t(index)]);
    });
}

size_t SiteCrawl::getHeapSize() const {
    constexpr size_t usualUrl = 200;  // with its places in a list and in the table
    return m_state.read([](const State& state) {
        return state.last.html.getSizeUtf8() + state.robots.getSizeUtf8() + state.visited.getCount() * usualUrl;
    });
}

void SiteCrawl::clear(List list) {
    m_state.change([&](State& state) { state.lists[list].clear(); });
}

void SiteCrawl::skipUnspidered(int index) {
    m_state.change([&](State& state) {
        auto& urls = state.lists[unspidered];
        if (index >= 0 && size_t(index) < urls.size()) urls.erase(urls.begin() + index);
    });
}

void SiteCrawl::getDomain(XString& out) const {
    m_state.read([&](const State& state) { return out.setFromUtf8(state.domain); });
}

}  // namespace quarvel
