#include "mail/mht/PageReferences.h"

#include <algorithm>
#include <unordered_map>

#include "core/Ascii.h"
#include "mail/mime/MimeMessage2.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view scheme = "cid:";

bool isQuote(char c) { return c == '"' || c == '\''; }

// All spellings of a location have one form, which serves for comparing alone.
std::string comparable(TextView location) {
    StringBuffer text(location);
    text.trim();
    text.replaceAllNoCase("&amp;", "&");
    ContentCoding::urlDecodeSb(text);
    text.replaceChar('\\', '/');
    text.toLowerCase();
    return std::string(text.view());
}

// The location of a part as seen from the page, in comparable form
class Locations {
public:
    explicit Locations(std::string_view page) : m_page(comparable(page)) {
        m_isWeb = m_page.starts_with("http:") || m_page.starts_with("https:");
        m_folder = m_page.substr(0, m_page.rfind('/') + 1);
    }

    std::string resolve(TextView location) const {
        std::string text = comparable(location);
        if (text.empty() || m_page.empty()) return text;
        if (m_isWeb) {
            StringBuffer whole;
            QuarvelUrl::joinUrl(m_page, text, whole);
            return comparable(whole.view());  // it may have "%20" now
        }
        size_t colon = text.find(':');
        if (colon != npos && text.find('/') > colon) return text;  // it has a scheme, or a drive
        // Nothing leads out of a location's root: "thismessage:/"
        const size_t root = m_folder.find(":/") == npos ? 0 : m_folder.find(":/") + 1;
        StringBuffer path(std::string_view(m_folder).substr(root));
        path.append(text);
        QuarvelUrl::removeDotSegments(path);
        return m_folder.substr(0, root) + std::string(path.view());
    }

    // By which a page calls a part that lies elsewhere than the page says: its path on the server, or its file's name.
    static std::string shortForm(TextView location) {
        std::string text = comparable(location);
        size_t start = 0;
        if (text.starts_with("http:") || text.starts_with("https:"))
            start = text.find('/', std::min(text.find("//") + 2, text.size()));
        else
            start = text.rfind('/') + 1;
        return start < text.size() ? text.substr(start) : std::string();
    }

private:
    std::string m_page, m_folder;
    bool m_isWeb;
};

class Rewriter {
public:
    Rewriter(std::string_view html, TextView pageLocation, std::vector<PartLink>& links)
        : m_html(html), m_locations(pageLocation), m_links(links) {
        for (PartLink& link : links) {
            if (!link.part->getBareContentId().empty()) m_byId.emplace(link.part->getBareContentId(), &link);
            StringBuffer location;
            link.part->header().getMimeFieldUtf8("Content-Location", location);
            if (location.isEmpty()) continue;
            m_byLocation.emplace(m_locations.resolve(location), &link);
            m_byShortForm.emplace(Locations::shortForm(location), &link);
        }
    }

    void run(StringBuffer& out) {
        findAll();
        for (Place& place : m_places) {
            place.link = place.isId ? findById(place) : findByLocation(place);
            if (place.link) ++place.link->numReplaced;
        }
        findByName();
        size_t copied = 0;
        for (const Place& place : m_places) {
            if (!place.link || place.start < copied) continue;
            out.append(m_html.substr(copied, place.start - copied));
            writeUrl(place, out);
            copied = place.end;
        }
        out.append(m_html.substr(copied));
    }

private:
    struct Place {
        size_t start, end;
        bool isId, isSource;
        PartLink* link = nullptr;
    };
    using Index = std::unordered_map<std::string, PartLink*>;

    std::string_view textOf(const Place& place) const { return m_html.substr(place.start, place.end - place.start); }

    void findAll() {
        for (size_t at = 0; (at = m_html.find_first_of("=:", at)) != npos;) {
            if (m_html[at] == ':') {
                if (at >= 3 && (at == 3 || !StringBuffer::isWordChar(uint8_t(m_html[at - 4])))) addIfId(at - 3);
                ++at;
            } else {
                at = findAttribute(at);
            }
        }
        // One with an id in it comes after the attribute that it stands in.
        std::stable_sort(m_places.begin(), m_places.end(), [](auto& a, auto& b) { return a.start < b.start; });
    }

    void addIfId(size_t start) {
        constexpr size_t longestId = 300;
        if (!equalIgnoringCase(m_html.substr(start, scheme.size()), scheme)) return;
        std::string_view id = m_html.substr(start + scheme.size(), longestId);
        size_t size = std::min(id.find_first_of(" \t\r\n\"'<>"), id.size());
        m_places.push_back({start, start + scheme.size() + size, true, false});
    }

    // The result is where to go on. Each byte is looked at a few times at most, whatever the page.
    size_t findAttribute(size_t equalSign) {
        const size_t next = equalSign + 1;
        const size_t nameEnd = equalSign == 0 ? 0 : m_html.find_last_not_of(blanks, equalSign - 1) + 1;
        auto isNamed = [&](std::string_view name) {
            return nameEnd >= name.size() && equalIgnoringCase(m_html.substr(nameEnd - name.size(), name.size()), name);
        };
        const bool isSource = isNamed("src");
        size_t start = m_html.find_first_not_of(blanks, next);
        if (start == npos || (!isSource && !isNamed("href") && !isNamed("background"))) return next;
        if (!isQuote(m_html[start])) {
            const size_t end = std::min(m_html.find_first_of(" \t\r\n>", start), m_html.size());
            addAttribute(start, end, isSource);
            addIfId(start);
            return end;
        }
        const size_t end = m_html.find(m_html[start], start + 1);
        if (end != npos) addAttribute(start + 1, end, isSource);
        return start + 1;  // there may be an id further on
    }

    void addAttribute(size_t start, size_t end, bool isSource) {
        constexpr std::string_view embedded = "data:";  // may be as long as any file
        if (start < end && !equalIgnoringCase(m_html.substr(start, embedded.size()), embedded))
            m_places.push_back({start, end, false, isSource});
    }

    // What follows an id may belong to it or not: the longest one counts that is known.
    PartLink* findById(Place& place) const {
        std::string_view id = textOf(place).substr(scheme.size());
        for (size_t size = id.size(); size > 0; --size) {
            if (size < id.size() && StringBuffer::isWordChar(uint8_t(id[size]))) continue;
            auto found = m_byId.find(std::string(id.substr(0, size)));
            if (found == m_byId.end()) continue;
            place.end = place.start + scheme.size() + size;
            return found->second;
        }
        // As URLs have it: "%40" for "@"
        StringBuffer decoded(id.substr(0, id.find_first_of("&);")));
        const size_t size = decoded.getSize();
        ContentCoding::urlDecodeSb(decoded);
        auto found = m_byId.find(std::string(decoded.view()));
        if (found == m_byId.end()) return nullptr;
        place.end = place.start + scheme.size() + size;
        return found->second;
    }

    PartLink* findByLocation(const Place& place) const {
        auto find = [](const Index& index, const std::string& location) {
            auto found = location.empty() ? index.end() : index.find(location);
            return found == index.end() ? nullptr : found->second;
        };
        if (PartLink* link = find(m_byLocation, m_locations.resolve(textOf(place)))) return link;
        return find(m_byShortForm, comparable(textOf(place)));
    }

    void findByName() {
        Index byName;
        for (PartLink& link : m_links)
            if (link.numReplaced == 0 && !link.part->getName().isEmpty())
                byName.emplace(comparable(link.part->getName().view()), &link);
        if (byName.empty()) return;
        for (Place& place : m_places) {
            if (place.link || !place.isSource) continue;
            auto found = byName.find(comparable(textOf(place)));
            if (found == byName.end()) continue;
            place.link = found->second;
            ++place.link->numReplaced;
        }
    }

    void writeUrl(const Place& place, StringBuffer& out) const {
        const std::string& url = place.link->url;
        const char before = place.start > 0 ? m_html[place.start - 1] : ' ';
        if (isQuote(before) || url.find(' ') == url.npos) {
            out.append(url);
        } else if (before == '=') {
            out.append3("\"", url, "\"");
        } else {
            StringBuffer escaped(url);  // in a style, whose quotes, if any, may be escaped themselves
            escaped.replaceAllOccurrences(" ", "%20");
            out.append(escaped);
        }
    }

    const std::string_view m_html;
    const Locations m_locations;
    std::vector<PartLink>& m_links;
    Index m_byId, m_byLocation, m_byShortForm;
    std::vector<Place> m_places;
};

}  // namespace

void rewriteReferences(std::string_view html, TextView pageLocation, std::vector<PartLink>& links, StringBuffer& out) {
    Rewriter(html, pageLocation, links).run(out);
}

}  // namespace quarvel
