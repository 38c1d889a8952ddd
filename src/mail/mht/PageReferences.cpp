/*
 * Changes the references in a page, and in the frames and style sheets that came with it, so that
 * they name the files of its parts. The parts are indexed once by Content-ID and by location, as
 * seen from the page. For each text a Rewriter then collects the places that may be references,
 * matches them with the index, and copies the text with the matches replaced. The count of
 * replacements in each PartLink is shared by all texts: the page uses it to try names for parts
 * that nothing has called yet.
 */
#include "mail/mht/PageReferences.h"

#include <algorithm>
#include <unordered_map>

#include "core/Ascii.h"
#include "core/TextHash.h"
#include "mail/mime/MimeMessage2.h"
#include "text/ContentCoding.h"
#include "text/HtmlTag.h"
#include "text/UrlObject.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view scheme = "cid:";

bool isQuote(char c) { return c == '"' || c == '\''; }

// All spellings of a location have one form, which serves for comparing alone. The exact one tells letter case apart.
enum class Form { exact, loose };
constexpr Form forms[] = {Form::exact, Form::loose};

// "A%20b.PNG" becomes "A b.PNG" in the exact form and "a b.png" in the loose one. Decoding loses
// what was escaped, so the result must not be written into a text.
std::string comparable(TextView location, Form form) {
    StringBuffer text(location);
    text.trim();
    text.replaceAllNoCase("&amp;", "&");
    form == Form::exact ? ContentCoding::urlDecodePath(text) : ContentCoding::urlDecodeSb(text);
    text.replaceChar('\\', '/');
    if (form == Form::loose) text.toLowerCase();
    return std::string(text.view());
}

// The location of a part as seen from the page, in comparable form
class Locations {
public:
    Locations(std::string_view page, Form form) : m_form(form), m_page(comparable(page, form)) {
        m_isWeb = m_page.starts_with("http:") || m_page.starts_with("https:");
        // Without a slash, npos plus 1 wraps to 0 and the folder is empty.
        m_folder = m_page.substr(0, m_page.rfind('/') + 1);
    }

    std::string resolve(TextView location) const {
        std::string text = comparable(location, m_form);
        // An empty text stays empty, which lookUp never finds. Without a page location there is
        // nothing to resolve against, and locations are compared as they stand.
        if (text.empty() || m_page.empty()) return text;
        if (m_isWeb) {
            StringBuffer whole;
            QuarvelUrl::joinUrl(m_page, text, whole);
            return comparable(whole.view(), m_form);  // it may have "%20" now
        }
        size_t colon = text.find(':');
        // The colon must come before the first slash: "c:/a.png" is whole, "a/b:c.png" is
        // relative.
        if (colon != npos && text.find('/') > colon) return text;  // it has a scheme, or a drive
        // Nothing leads out of a location's root: "thismessage:/"
        const size_t root = m_folder.find(":/") == npos ? 0 : m_folder.find(":/") + 1;
        StringBuffer path(std::string_view(m_folder).substr(root));
        path.append(text);
        QuarvelUrl::removeDotSegments(path);
        return m_folder.substr(0, root) + std::string(path.view());
    }

    // By which a page calls a part that lies elsewhere than the page says: its path on the server, or its file's name.
    static std::string shortForm(TextView location, Form form) {
        std::string text = comparable(location, form);
        size_t start = 0;
        if (text.starts_with("http:") || text.starts_with("https:"))
            start = text.find('/', std::min(text.find("//") + 2, text.size()));
        else
            start = text.rfind('/') + 1;
        return start < text.size() ? text.substr(start) : std::string();
    }

private:
    Form m_form;
    std::string m_page, m_folder;
    bool m_isWeb;
};

using Index = std::unordered_map<std::string, PartLink*, TextHash>;

PartLink* lookUp(const Index& index, const std::string& key) {
    // Parts without a short form are indexed under an empty key; this keeps an empty reference
    // from finding them.
    const auto found = key.empty() ? index.end() : index.find(key);
    return found == index.end() ? nullptr : found->second;
}

}  // namespace

// The parts by all that texts may call them by
struct PageReferences::Parts {
    // emplace keeps what is there, so of several parts with the same key the first one counts. The
    // indexes point into the caller's vector, which has to stay where it is.
    Parts(std::vector<PartLink>& all, std::string_view page) : links(all) {
        for (const Form form : forms) {
            const Locations locations(page, form);
            for (PartLink& link : all) {
                StringBuffer location;
                link.part->header().getMimeFieldUtf8("Content-Location", location);
                if (location.isEmpty()) continue;
                byLocation[int(form)].emplace(locations.resolve(location), &link);
                byShortForm[int(form)].emplace(Locations::shortForm(location, form), &link);
            }
        }
        for (PartLink& link : all)
            if (!link.part->getBareContentId().empty()) byId.emplace(link.part->getBareContentId(), &link);
    }

    std::vector<PartLink>& links;
    Index byId, byLocation[2], byShortForm[2];
};

class PageReferences::Rewriter {
public:
    Rewriter(std::string_view text, TextView location, Parts& parts, bool isPage)
        : m_html(text),
          m_base(findBase(location)),
          m_locations{{m_base, Form::exact}, {m_base, Form::loose}},
          m_parts(parts),
          m_isPage(isPage) {}

    // Finds the places, matches each with a part, then copies the text in runs between those that
    // change. A place without a part is left alone, unless the page's base goes away.
    void run(StringBuffer& out) {
        findAll();
        for (Place& place : m_places) {
            place.link = place.isId ? findById(place) : findByLocation(place);
            if (place.link) ++place.link->numReplaced;
        }
        // This has to wait until the other matches are counted, as it takes only parts that have
        // none.
        if (m_isPage) findByName();
        // Files are found from where the page is now. What stays on the web says so.
        const bool losesBase =
            m_baseTag.size > 0 && std::any_of(m_places.begin(), m_places.end(), [](auto& each) { return each.link; });
        size_t copied = 0;
        for (const Place& place : m_places) {
            StringBuffer whole;
            // The places are in order, so one that starts within what was just replaced, such as
            // an id in an attribute, is passed over.
            if (place.start < copied || (!place.link && !(losesBase && makeWhole(place, whole)))) continue;
            out.append(m_html.substr(copied, place.start - copied));
            place.link ? writeUrl(place, out) : void(out.append(whole));
            copied = place.end;
        }
        out.append(m_html.substr(copied));
    }

private:
    struct Place {
        size_t start, end;
        bool isId = false, isSource = false;
        bool isInList = false;  // of several with blanks and commas between them
        PartLink* link = nullptr;
    };

    // What the page says that its references are relative to
    std::string findBase(TextView location) {
        HtmlTag tag;
        const size_t start = findIgnoringCase(m_html, "<base ");
        const size_t end = start == npos ? npos : tag.read(m_html, start);
        const std::string target = end == npos ? std::string() : tag.value("href");
        // Without a base tag, or with one that has no address, the text's own location is the base
        // and m_baseTag stays empty.
        if (target.empty()) return std::string(location.view());
        m_baseTag = {start, end - start};
        StringBuffer whole;
        // The tag's address may itself be relative to the location.
        QuarvelUrl::joinUrl(location, target, whole);
        return std::string(whole.view());
    }

    bool makeWhole(const Place& place, StringBuffer& out) const {
        const std::string_view text = textOf(place);
        // For a place ahead of the tag the difference wraps to a huge number, so one comparison
        // checks both ends. The tag's own address becomes the folder of the page.
        if (place.start - m_baseTag.start < m_baseTag.size) return out.setString(".");
        const size_t end = text.find_first_of(":/?#");
        // Ids, fragments and addresses with a scheme don't depend on the base. A colon counts as a
        // scheme's only if no slash, "?" or "#" comes before it.
        if (place.isId || text.starts_with('#') || (end != npos && text[end] == ':')) return false;
        QuarvelUrl::joinUrl(m_base, text, out);
        return true;
    }

    std::string_view textOf(const Place& place) const { return m_html.substr(place.start, place.end - place.start); }

    void findAll() {
        for (size_t at = 0; (at = m_html.find_first_of("=:(@", at)) != npos;) {
            const char found = m_html[at];
            if (found == '=') {
                at = findAttribute(at);
                continue;
            }
            // From here on the position is behind the sign, so "cid:" would start 4 bytes back. A
            // word character before that rules it out, as in "acid:".
            ++at;
            constexpr std::string_view import = "import";
            if (found == ':' && at >= 4 && (at == 4 || !StringBuffer::isWordChar(uint8_t(m_html[at - 5]))))
                addIfId(at - 4);
            else if (found == '(' && at >= 4 && equalIgnoringCase(m_html.substr(at - 4, 3), "url"))
                addStyleUrl(at, ')');
            else if (found == '@' && equalIgnoringCase(m_html.substr(at, import.size()), import))
                addStyleUrl(at + import.size(), ';');
        }
        // One with an id in it comes after the attribute that it stands in.
        std::stable_sort(m_places.begin(), m_places.end(), [](auto& a, auto& b) { return a.start < b.start; });
    }

    void addIfId(size_t start) {
        // The limit bounds the search for an end, and with it the number of lengths that findById
        // tries.
        constexpr size_t longestId = 300;
        if (!equalIgnoringCase(m_html.substr(start, scheme.size()), scheme)) return;
        std::string_view id = m_html.substr(start + scheme.size(), longestId);
        // This may take in too much, such as the ")" of a style; findById moves the end back.
        size_t size = std::min(id.find_first_of(" \t\r\n\"'<>"), id.size());
        m_places.push_back({.start = start, .end = start + scheme.size() + size, .isId = true});
    }

    // Of url(…) and @import "…"; in attributes, quotes are escaped.
    void addStyleUrl(size_t start, char finish) {
        constexpr size_t longest = 4000;
        const std::string_view text = m_html.substr(start, longest);
        size_t begin = std::min(text.find_first_not_of(blanks), text.size());
        size_t end = npos;
        for (std::string_view quote : {"\"", "'", "&quot;", "&#34;", "&#39;", "&apos;"}) {
            if (!text.substr(begin).starts_with(quote)) continue;
            begin += quote.size();
            end = text.find(quote, begin);
            // A quote that isn't closed within the limit makes no reference.
            if (end == npos) return;
            break;
        }
        // Only url() may go without quotes. An @import of a url() is left to the "(" that follows.
        if (end == npos && finish == ')') end = text.find_first_of("()\"'<>", begin);
        if (end == npos || end <= begin) return;
        while (isBlank(uint8_t(text[end - 1])) && end > begin) --end;
        addReference(start + begin, start + end);
    }

    // The result is where to go on. Each byte is looked at a few times at most, whatever the page.
    size_t findAttribute(size_t equalSign) {
        const size_t next = equalSign + 1;
        // Blanks may stand between the name and the sign. At the start of the text the name is
        // empty.
        const size_t nameEnd = equalSign == 0 ? 0 : m_html.find_last_not_of(blanks, equalSign - 1) + 1;
        // Only the end of the name is compared, so "data-src" and "xlink:href" count, too.
        auto isNamed = [&](std::string_view name) {
            return nameEnd >= name.size() && equalIgnoringCase(m_html.substr(nameEnd - name.size(), name.size()), name);
        };
        const bool isList = isNamed("srcset"), isSource = isList || isNamed("src");
        size_t start = m_html.find_first_not_of(blanks, next);
        const bool isReference =
            isSource || isNamed("href") || isNamed("background") || isNamed("poster") || isNamed("data");
        // Going on right behind the sign lets the scan still find ids and url() within other
        // attributes, such as style.
        if (start == npos || !isReference) return next;
        const auto add = [&](size_t begin, size_t end) {
            isList ? addList(begin, end) : addReference(begin, end, isSource);
        };
        if (!isQuote(m_html[start])) {
            const size_t end = std::min(m_html.find_first_of(" \t\r\n>", start), m_html.size());
            add(start, end);
            // The scan goes on behind the value, so an id at its start has to be noted here.
            addIfId(start);
            return end;
        }
        const size_t end = m_html.find(m_html[start], start + 1);
        if (end != npos) add(start + 1, end);
        return start + 1;  // there may be an id further on
    }

    void addReference(size_t start, size_t end, bool isSource = false) {
        constexpr std::string_view embedded = "data:";  // may be as long as any file
        if (start < end && !equalIgnoringCase(m_html.substr(start, embedded.size()), embedded))
            m_places.push_back({.start = start, .end = end, .isSource = isSource});
    }

    // "a.png, b.png 2x": a comma ends an entry, unless it is within an address.
    void addList(size_t start, size_t end) {
        const std::string_view text = m_html.substr(0, end);
        // In "a.png, b.png 2x" the comma ends the first address, and the next entry starts right
        // there. The second ends at a blank, so its "2x" is skipped up to the next comma or the
        // end.
        for (size_t at = start; (at = text.find_first_not_of(" \t\r\n,", at)) != npos;) {
            const size_t size = m_places.size(), next = std::min(text.find_first_of(blanks, at), end);
            const size_t last = text.find_last_not_of(',', next - 1) + 1;
            addReference(at, last, true);
            if (m_places.size() > size) m_places.back().isInList = true;
            at = last < next ? next : std::min(text.find(',', next), end);
        }
    }

    // What follows an id may belong to it or not: the longest one counts that is known.
    PartLink* findById(Place& place) const {
        std::string_view id = textOf(place).substr(scheme.size());
        // For "img1.png)" the whole is tried, then "img1.png". Lengths that would cut a word are
        // passed over, so "img12" can't match a part called "img1".
        for (size_t size = id.size(); size > 0; --size) {
            if (size < id.size() && StringBuffer::isWordChar(uint8_t(id[size]))) continue;
            PartLink* const found = lookUp(m_parts.byId, std::string(id.substr(0, size)));
            if (!found) continue;
            place.end = place.start + scheme.size() + size;
            return found;
        }
        // As URLs have it: "%40" for "@"
        StringBuffer decoded(id.substr(0, id.find_first_of("&);")));
        // The size is taken before the decoding, because the place's end counts bytes of the text
        // as it stands: "a%40b" has 5, though "a@b" is looked up.
        const size_t size = decoded.getSize();
        ContentCoding::urlDecodeSb(decoded);
        PartLink* const found = lookUp(m_parts.byId, std::string(decoded.view()));
        if (found) place.end = place.start + scheme.size() + size;
        return found;
    }

    PartLink* findByLocation(const Place& place) const {
        // A whole location in either form goes before any short form, which different parts may
        // share.
        for (const Form form : forms)
            if (PartLink* link = lookUp(m_parts.byLocation[int(form)], m_locations[int(form)].resolve(textOf(place))))
                return link;
        for (const Form form : forms)
            if (PartLink* link = lookUp(m_parts.byShortForm[int(form)], comparable(textOf(place), form))) return link;
        return nullptr;
    }

    void findByName() {
        Index byName[2];
        for (const Form form : forms)
            for (PartLink& link : m_parts.links)
                if (link.numReplaced == 0 && !link.part->getName().isEmpty())
                    byName[int(form)].emplace(comparable(link.part->getName().view(), form), &link);
        // Both indexes are filled from the same parts, so one being empty means that the other is,
        // too.
        if (byName[0].empty()) return;
        for (Place& place : m_places) {
            if (place.link || !place.isSource) continue;
            // The exact form is tried first. Several places may find the same part, as the index
            // doesn't change when the counts do.
            for (const Form form : forms)
                if (!place.link) place.link = lookUp(byName[int(form)], comparable(textOf(place), form));
            if (place.link) ++place.link->numReplaced;
        }
    }

    void writeUrl(const Place& place, StringBuffer& out) const {
        if (!m_isPage) return void(out.append(place.link->siblingUrl));
        const std::string& url = place.link->url;
        const char before = place.start > 0 ? m_html[place.start - 1] : ' ';
        // Blanks are harmless within quotes, except in a list, where they and commas separate the
        // entries.
        if (url.find_first_of(" ,") == url.npos || (isQuote(before) && !place.isInList)) {
            out.append(url);
        } else if (before == '=' && !place.isInList) {
            // The value had no quotes, so it gets them: src=a.png becomes src="my pic.png". In
            // url(a.png) the result is url(my%20pic.png) instead.
            out.append3("\"", url, "\"");
        } else {
            StringBuffer escaped(url);  // in a style, whose quotes, if any, may be escaped themselves
            escaped.replaceAllOccurrences(" ", "%20");
            if (place.isInList) escaped.replaceAllOccurrences(",", "%2C");
            out.append(escaped);
        }
    }

    const std::string_view m_html;
    // The order of these members matters: findBase reads the text and fills this one while m_base
    // is set up, and m_locations needs the base. Declared after m_base, this would be reset to
    // zero again.
    struct {
        size_t start = 0, size = 0;
    } m_baseTag;
    const std::string m_base;
    const Locations m_locations[2];
    Parts& m_parts;
    const bool m_isPage;
    std::vector<Place> m_places;
};

PageReferences::PageReferences(TextView pageLocation, std::vector<PartLink>& links)
    : m_page(pageLocation.view()), m_parts(std::make_unique<Parts>(links, m_page)) {}
// It stands here because the unique_ptr needs the complete type of Parts to delete it.
PageReferences::~PageReferences() = default;

void PageReferences::rewritePage(std::string_view html, StringBuffer& out) {
    Rewriter(html, m_page, *m_parts, true).run(out);
}

// Browsers call a page's own styles by an id. Their references are the page's.
void PageReferences::rewritePart(std::string_view text, TextView location, StringBuffer& out) {
    const bool isOwn = location.empty() || equalIgnoringCase(location.view().substr(0, scheme.size()), scheme);
    // A part calls others by their sibling URLs, and nothing in it is matched by name alone.
    Rewriter(text, isOwn ? TextView(m_page) : location, *m_parts, false).run(out);
}

}  // namespace quarvel
