// The page itself: one walk over its tags, which writes it anew.

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "mail/mht/CaptureDocument.h"
#include "text/HtmlTag.h"
#include "text/UrlObject.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

// substr clamps, so a text shorter than the start compares unequal rather than failing.
bool begins(std::string_view text, std::string_view start) {
    return equalIgnoringCase(text.substr(0, start.size()), start);
}

bool containsAny(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::any_of(words.begin(), words.end(),
                       [&](std::string_view word) { return findIgnoringCase(text, word) != npos; });
}

// Handlers share a cursor and an output: what lies before m_at has been written to m_out or
// dropped. Before a handler runs, m_at already stands behind its tag, so returning without writing
// drops the tag, and moving m_at further drops or replaces what follows. The object keeps views of
// the page and the charset and a reference to the place, so all three must outlive it.
class PageRewriter {
public:
    PageRewriter(CaptureDocument& document, std::string_view html, const CapturePlace& place, std::string_view charset)
        : m_document(document),
          m_settings(document.settings),
          m_log(document.log),
          m_html(html),
          m_place(place),
          m_newCharset(charset),
          m_keepsScripts(document.settings.isMht && !document.dropsScripts(html)) {}

    // Text between tags is copied byte for byte. The output is moved out at the end, so an object
    // serves for one run.
    std::string run() {
        ensureDoctype();
        while (m_at < m_html.size()) {
            // With no tag left this is the size of the page, and the rest is copied as text.
            const size_t next = std::min(HtmlTag::find(m_html, m_at), m_html.size());
            copyTo(next);
            if (next == m_html.size()) break;
            if (m_html.substr(next).starts_with("<!")) {
                readDeclaration();
                continue;
            }
            const size_t end = m_tag.read(m_html, next);
            // A tag that breaks off at the end of the page leaves m_at at its '<', so the last
            // copyTo keeps it as it stands.
            if (end == npos) break;
            m_start = m_at;
            m_at = end;
            if (m_settings.logTags) m_log.LogData("cleaning_tag", tagText());
            handleTag();
        }
        copyTo(m_html.size());
        return std::move(m_out);
    }

private:
    // The end must not lie before m_at, or the unsigned length would wrap round and copy the whole
    // rest.
    void copyTo(size_t end) {
        m_out.append(m_html, m_at, end - m_at);
        m_at = end;
    }
    // This is the tag only until a handler moves m_at, so keepTag has to come before any skipping
    // or copying of the content.
    std::string_view tagText() const { return m_html.substr(m_start, m_at - m_start); }
    void keepTag() { m_out += tagText(); }
    void writeTag() { m_out += textOf(m_tag); }
    static std::string textOf(const HtmlTag& tag) {
        StringBuffer text;
        tag.write(text);
        return std::string(text.view());
    }

    // Where an element ends whose text has just begun; npos, at once from the second time, where it doesn't.
    size_t findEnd(std::string_view endTag, bool& isMissing) {
        // m_at never goes back, so an end tag that was once missing stays missing. Remembering
        // that spares a page with many unclosed elements a search to its end for each of them.
        const size_t end = isMissing ? npos : findIgnoringCase(m_html, endTag, m_at);
        isMissing = end == npos;
        return end;
    }
    // Without a '>' this gives the size of the page: in 10 characters, min(npos, 9) + 1 is 10,
    // while a '>' at 4 gives 5.
    size_t behindTag(size_t at) const { return std::min(m_html.find('>', at), m_html.size() - 1) + 1; }

    // This assigns to m_out instead of appending, so it has to run before anything is written.
    // Frames and MHT documents get no doctype.
    void ensureDoctype() {
        const std::string_view start = m_html.substr(std::min(m_html.find_first_not_of(" \t\r\n"), m_html.size()));
        if (!m_settings.isMht && m_place.depth == 0 && !begins(start, "<!DOCTYPE"))
            m_out = "<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.0 Transitional//EN\">";
    }

    // Comments go, but for conditional ones, whose content some programs show.
    void readDeclaration() {
        const std::string_view rest = m_html.substr(m_at);
        // Of what is kept, just the part up to the next '>' is copied. For <!--[if mso]> that is
        // 13 characters; the content behind it is then walked like the rest of the page, so its
        // references are handled too.
        const bool isKept = !rest.starts_with("<!--") || rest.starts_with("<!--[if") || rest.starts_with("<!-->") ||
                            rest.starts_with("<!-- -->") || rest.starts_with("<!--<![endif]");
        bool isMissing = m_noCommentEnd;
        const size_t end = isKept ? npos : findEnd("-->", isMissing);
        if (!isKept) m_noCommentEnd = isMissing;
        // For a comment that never ends, the last branch writes just its "<!" and the walk goes on
        // behind it, so tags further on are still handled.
        if (end != npos)
            m_at = end + 3;
        else if (isKept)
            copyTo(behindTag(m_at));
        else
            copyTo(m_at + 2);
    }

    // The order matters: script, style, noscript and removed iframes are settled before end tags
    // in general. When scripts are dropped, the noscript tags go but their content stays, as that
    // is what a reader without scripts should see.
    void handleTag() {
        if (m_tag.is("script")) return handleScript();
        if (m_tag.is("style") && !m_tag.isEnd) return handleStyle();
        if (m_tag.is("noscript") && !m_keepsScripts) return;
        if (m_tag.is("iframe") && !m_settings.isMht) return removeFrame();
        if (m_tag.isEnd) return handleEndTag();
        m_inPicture |= m_tag.is("picture");

        // Event handlers go along with the scripts: "onload" is removed, while "one" is too short
        // and "on-x" has no letter in third place. This also resets m_isChanged for the tag at
        // hand.
        m_isChanged = !m_keepsScripts && std::erase_if(m_tag.attributes, [](const HtmlTag::Attribute& each) {
            return each.name.size() > 3 && begins(each.name, "on") && isLetter(uint8_t(each.name[2]));
        });
        if (m_tag.is("frame") || m_tag.is("iframe")) {
            if (!handleFrame()) return;
        } else if (m_tag.is("img") || m_tag.is("image") || begins(m_tag.name, "v:")) {
            if (!handleImage()) return;
        } else if (m_tag.is("source")) {
            // Where the tag lands in the output is noted, since only a later img of the same
            // picture shows whether it has to be taken out again.
            const size_t start = m_out.size();
            m_isChanged ? writeTag() : keepTag();
            if (m_inPicture) m_sources.emplace_back(start, m_out.size() - start);
            return;
        } else if (m_tag.is("link")) {
            if (!handleLink()) return;
        } else if (m_tag.is("meta")) {
            // A policy made for the page in its old place could forbid the inline styles and
            // embedded parts it has now.
            if (equalIgnoringCase(m_tag.value("http-equiv"), "Content-Security-Policy")) return;
        } else if (m_tag.is("input")) {
            embedAttribute("src", false);
        } else if (m_tag.is("a")) {
            makeWhole("href");
            if (m_keepsScripts) handleMouseOver();
        } else if (m_tag.is("area")) {
            makeWhole("href");
        } else if (m_tag.is("embed")) {
            makeWhole("src");
        } else if (m_tag.is("form")) {
            makeWhole("action");
        } else if (m_tag.is("body") || m_tag.is("table") || m_tag.is("td")) {
            handleBackground();
        }
        // An untouched tag keeps its exact spelling; only a changed one is put together anew from
        // its attributes.
        m_isChanged ? writeTag() : keepTag();
    }

    void handleEndTag() {
        if (m_tag.is("picture")) {
            m_inPicture = false;
            // Forgotten here, so that an image behind this picture can't erase sources that belong
            // to it.
            m_sources.clear();
        }
        // Only the first </head> counts, so the style sheets are added once, just before it.
        if (m_tag.is("head") && !m_hadHeadEnd) {
            m_hadHeadEnd = true;
            addStyleSheets();
        }
        keepTag();
        if (m_tag.is("title") && !m_newCharset.empty()) {
            m_out.append("<META http-equiv=\"Content-Type\" content=\"text/html;charset=")
                .append(m_newCharset)
                .append("\">");
            // Emptied once written, so a second title, such as one within an SVG, adds no further
            // META.
            m_newCharset = {};
        }
    }

    // Of the application, whatever the page is
    void addStyleSheets() {
        if (m_place.depth > 0) return;
        CapturePlace place = m_place;
        // The sheets come from the settings, not from the page, so they may name files even where
        // the page may not.
        place.fromWeb = false;
        for (const StringBuffer& each : m_settings.styleSheets) {
            // For a page from the web, a sheet such as "css/a.css" counts as local and is looked
            // up below thismessage:/, not beside the page.
            place.isLocal = m_place.isLocal || !containsAny(each.view(), {"http:", "https:"});
            if (!m_place.isLocal) place.url = CaptureDocument::ownRoot;
            m_out += m_document.styleElement(m_document.resolve(each.view(), place), "<style type=\"text/css\">");
        }
    }

    // Elements with text of their own

    void handleScript() {
        // The content of a script is never walked for tags, as a '<' in it may be a comparison or
        // part of a string.
        const bool isDropped = !m_keepsScripts;
        if (m_tag.isEnd) return isDropped ? void() : keepTag();
        const size_t end = findEnd("</script", m_noScriptEnd);
        if (end == npos) m_log.LogError("Unclosed SCRIPT tag!");
        if (isDropped) {
            // A dropped script without an end tag is taken to reach to the next "-->". If there is
            // none either, just its start tag goes and what follows is treated as page.
            const size_t comment = end == npos ? findEnd("-->", m_noCommentEnd) : npos;
            if (end != npos)
                m_at = behindTag(end);
            else if (comment != npos)
                m_at = comment + 3;
            return;
        }
        // handleTag branches off to here before it resets this, so it may still hold the answer
        // for an earlier tag.
        m_isChanged = false;
        // A source is embedded only when its URL looks like that of a script; otherwise the
        // reference stays as written.
        if (const auto target = m_document.resolve(m_tag.value("src"), m_place);
            target && containsAny(target.location, {".js", ".cfm", ".htm", ".vbs", ".asp"}))
            embedAttribute("src", false);
        m_isChanged ? writeTag() : keepTag();
        if (end != npos) copyTo(behindTag(end));
    }

    void handleStyle() {
        keepTag();
        const size_t end = findEnd("</style", m_noStyleEnd);
        if (end == npos) return m_log.LogError("Unclosed STYLE tag!");
        // The sheet stays within its page, so it doesn't count as moved. Setting m_at to the end
        // then skips the old text, and the end tag is copied.
        m_out += m_document.rewriteStyle(m_html.substr(m_at, end - m_at), m_place, false);
        m_at = end;
        copyTo(behindTag(end));
    }

    void removeFrame() {
        // A lone end tag vanishes; that of a whole iframe was already skipped along with its
        // content.
        if (m_tag.isEnd) return;
        const size_t end = findEnd("</iframe", m_noFrameEnd);
        if (end != npos) {
            m_at = behindTag(end);
        } else {
            m_log.LogError("Unclosed IFRAME!");
            keepTag();
        }
    }

    // References. False: the tag goes.

    void setReference(std::string_view attribute, const std::string& reference) {
        // An equal value doesn't mark the tag as changed, so it is still copied verbatim.
        if (m_tag.value(attribute) == reference) return;
        m_tag.set(attribute, reference);
        m_isChanged = true;
    }

    // Where nothing can be resolved, the attribute keeps its value.
    bool embedAttribute(std::string_view attribute, bool isFrame) {
        const auto target = m_document.resolve(m_tag.value(attribute), m_place);
        if (target) setReference(attribute, m_document.embed(target, m_place, isFrame));
        return bool(target);
    }

    bool handleFrame() {
        const std::string source = m_tag.value("src");
        // The rule for an empty source concerns frame here, since without MHT an iframe never gets
        // this far.
        if (source == "\\" || (source.empty() && !m_settings.isMht)) return false;
        embedAttribute("src", true);
        return true;
    }

    bool handleImage() {
        const std::string source = m_tag.value("src");
        // Renamed before the check below, so an image tag without a source is dropped like an img;
        // "v:" tags are not.
        if (m_tag.is("image")) {
            m_tag.name = "img";
            m_isChanged = true;
        }
        if (source == "\\" || (source.empty() && !m_settings.isMht && m_tag.is("img"))) return false;
        const auto target = m_document.resolve(source, m_place);
        // An image that isn't to be embedded stays, with its reference as the page wrote it.
        if (!m_document.shouldEmbed(target)) return true;
        setReference("src", m_document.embed(target, m_place));
        // Else browsers would choose among images that aren't there.
        if (m_tag.find("srcset")) {
            m_tag.remove("srcset");
            m_tag.remove("sizes");
            m_isChanged = true;
        }
        // Erased from the last to the first, so the earlier positions stay right: with sources at
        // 100 and 120, removing the one at 120 doesn't move the one at 100.
        for (; !m_sources.empty(); m_sources.pop_back()) m_out.erase(m_sources.back().first, m_sources.back().second);
        return true;
    }

    void handleBackground() {
        const auto target = m_document.resolve(m_tag.value("background"), m_place);
        if (!target) return;
        setReference("background",
                     m_document.shouldEmbed(target) ? m_document.embed(target, m_place) : target.reference);
    }

    bool handleLink() {
        std::string kind = m_tag.value("type");
        // rel counts only where type is empty. The comparison is with the whole value, so
        // "alternate stylesheet" without a type is an ordinary link whose href is made whole.
        if (kind.empty()) kind = m_tag.value("rel");
        if (!equalIgnoringCase(kind, "text/css") && !equalIgnoringCase(kind, "stylesheet")) {
            makeWhole("href");
            return true;
        }
        const auto target = m_document.resolve(m_tag.value("href"), m_place);
        if (!target) {
            m_log.LogError("Cannot find href in link tag");
            m_log.LogData("link_tag", tagText());
            return true;
        }
        const std::string media = m_tag.value("media");
        // A sheet for other media goes altogether: "print" is dropped, while "(max-width: 600px)"
        // passes because of its bracket.
        if (!media.empty() && !containsAny(media, {"screen", "all", "("})) return false;
        HtmlTag style;
        style.name = "style";
        style.set("type", "text/css");
        for (std::string_view name : {"media", "scoped", "title"}) {
            StringBuffer value(m_tag.value(name));
            value.toLowerCase();
            if (!value.isEmpty()) style.set(name, value.view());
        }
        const std::string element = m_document.styleElement(target, textOf(style));
        m_out += element;
        // The style element takes the place of the link. If the sheet couldn't be had, the element
        // is empty and the link stays.
        return element.empty();
    }

    // Unlike embedAttribute this makes no part: a web target gets its full URL, and a local one
    // stays as written.
    void makeWhole(std::string_view attribute) {
        const std::string value = m_tag.value(attribute);
        if (begins(value, "javascript:")) {
            // The script it would call is gone, so the link is left leading nowhere.
            if (!m_keepsScripts) setReference(attribute, "#");
            return;
        }
        const auto target = m_document.resolve(value, m_place);
        if (!target) return;
        // The fragment is taken from the old value and put back: in "a.htm#top" the hash is at 5,
        // so "#top" is appended to the location.
        const size_t hash = value.find('#');
        if (target.isWeb) setReference(attribute, target.location + (hash == npos ? "" : value.substr(hash)));
    }

    // Images that a script puts there: 'on.gif'
    void handleMouseOver() {
        const HtmlTag::Attribute* handler = m_tag.find("onmouseover");
        if (!handler) return;
        std::string text;
        const std::string script = m_tag.value("onmouseover");
        size_t done = 0;
        // Goes from one quoted string to the next. In x.src='on.gif' the quotes are at 6 and 13:
        // the first 7 characters are copied, then the new name and a quote, and done becomes 14. A
        // quote without a partner ends the loop, and the rest is copied below.
        for (size_t start; (start = script.find('\'', done)) != npos;) {
            const size_t end = script.find('\'', start + 1);
            if (end == npos) break;
            const std::string name = script.substr(start + 1, end - start - 1);
            text.append(script, done, start + 1 - done);
            // The last four characters, or nothing for names shorter than five: "a.gif" gives
            // ".gif", but a bare ".gif" gives an empty text and is no image.
            const std::string_view extension =
                std::string_view(name).substr(name.size() < 5 ? name.size() : name.size() - 4);
            const auto target = m_document.resolve(name, m_place);
            const bool isImage =
                target && !extension.empty() && containsAny(extension, {".gif", ".jpg", ".bmp", ".png"});
            text.append(isImage ? m_document.embed(target, m_place) : name).append("'");
            done = end + 1;
        }
        text.append(script, done);
        setReference("onmouseover", text);
    }

    CaptureDocument& m_document;
    const CaptureSettings& m_settings;
    LogBase& m_log;
    const std::string_view m_html;
    const CapturePlace& m_place;
    std::string_view m_newCharset;
    const bool m_keepsScripts;

    std::string m_out;
    size_t m_at = 0, m_start = 0;
    HtmlTag m_tag;
    bool m_isChanged = false, m_hadHeadEnd = false;
    // Once set, these stay set for the page. The last one serves both comments and dropped scripts
    // that have no end tag.
    bool m_noScriptEnd = false, m_noStyleEnd = false, m_noFrameEnd = false, m_noCommentEnd = false;
    bool m_inPicture = false;
    std::vector<std::pair<size_t, size_t>> m_sources;  // in it, as they stand in the output
};

}  // namespace

std::string CaptureDocument::rewritePage(std::string html, const CapturePlace& given, std::string_view newCharset) {
    // One character replaces another, so the length stays the same; html is a copy, and the
    // caller's text isn't touched.
    if (!settings.isMht) std::replace(html.begin(), html.end(), '\r', ' ');
    // A page may say what its references are relative to.
    CapturePlace place = given;
    HtmlTag tag;
    // Only the first base tag counts, and only if it leads to the web; then even a local page has
    // its references resolved against that URL. Otherwise the given place holds.
    const size_t base = findIgnoringCase(html, "<base ");
    if (base != npos && tag.read(html, base) != npos)
        if (const auto target = resolve(tag.value("href"), place); target && target.isWeb) {
            place.url = target.location;
            place.isLocal = false;
        }
    // Embedding a frame may rewrite another page while this one is at work. Each starts with an
    // empty set of imported sheets, and the outer page gets its own back afterwards.
    const auto outer = std::exchange(m_imported, {});
    std::string out = PageRewriter(*this, html, place, newCharset).run();
    m_imported = outer;
    return out;
}

}  // namespace quarvel
