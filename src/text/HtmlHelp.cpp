/*
 * Reads what an HTML document declares about itself and rewrites it for another charset, by
 * searching its text for tags. The readers go through the META tags one by one, and a function
 * given to forEachMeta decides when to stop. convertHtml joins the parts: it finds the charset,
 * converts the text, takes out the old declarations and writes a new one into the head, which is
 * created where there is none. Searches give views into the buffer, so changed text is built apart
 * and put in its place at the end.
 */
#include "text/HtmlHelp.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "text/EncodingConvert.h"
#include "text/HtmlTag.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

// In these, a character of ASCII takes two or four bytes, so tags can't be found or inserted as
// plain bytes.
bool isWide(int codePage) {
    return codePage == codepage::utf16 || codePage == codepage::utf16BE || codePage == codepage::utf32 ||
           codePage == codepage::utf32BE;
}

// Calls a function with every META tag and its place, until it returns false.
template <class Function>
void forEachMeta(std::string_view html, Function function) {
    HtmlTag tag;
    for (size_t start = 0; (start = findIgnoringCase(html, "<meta", start)) != npos;) {
        const size_t end = tag.read(html, start);
        // A tag without an end stops the whole search, as nothing behind it can be told apart from
        // it.
        if (end == npos || !function(tag, start, end)) return;
        start = end;
    }
}

void getValue(const HtmlTag& tag, std::string_view name, StringBuffer& out) {
    const HtmlTag::Attribute* attribute = tag.find(name);
    // A missing attribute and an empty one give the same result, an empty out.
    out.setString(attribute ? attribute->value : std::string_view());
    out.trim();
    out.replaceChar('\\', '/');
}

bool isContentType(const HtmlTag& tag, StringBuffer& content) {
    StringBuffer kind;
    getValue(tag, "HTTP-EQUIV", kind);
    // The content is filled in whatever the answer is.
    getValue(tag, "content", content);
    return kind.equalsNoCase("content-type") && !content.isEmpty();
}

// What follows a marker in a META tag's content; false without the marker.
bool valueInContent(const StringBuffer& content, TextView marker, StringBuffer& out) {
    std::string_view text = content.view();
    size_t at = findIgnoringCase(text, marker);
    if (at == npos) return false;
    text.remove_prefix(at + marker.size());
    // The ends are tried in this order, and the first one found anywhere cuts the text: a blank
    // counts only where there is neither a quote nor a ";". From "text/html; charset=utf-8; x"
    // this leaves "utf-8".
    for (char end : {'"', ';', ' '})
        if (size_t found = text.find(end); found != npos) {
            text = text.substr(0, found);
            break;
        }
    return out.setString(text);
}

void charsetOfMeta(const HtmlTag& tag, StringBuffer& out) {
    StringBuffer content;
    getValue(tag, "charset", out);
    // The charset attribute wins; the older form in content is read only without it.
    if (out.isEmpty() && isContentType(tag, content)) valueInContent(content, "charset=", out);
}

// "<head>" or "<head lang=de>", not "<header>"
size_t findHead(std::string_view html) {
    size_t at = 0;
    while ((at = findIgnoringCase(html, "<head", at)) != npos && html.substr(at + 5, 1) != ">" &&
           html.find_first_of(" \t\r\n/", at + 5) != at + 5)
        at += 5;
    return at;
}

}  // namespace

void _qvHtmlHelp::stripMarkup(StringBuffer& html) {
    const std::string_view text = html.view();
    StringBuffer kept;
    size_t at = 0;
    for (size_t start; (start = text.find('<', at)) != npos;) {
        char quote = 0;
        size_t end = start + 1;
        // A ">" inside quotes doesn't end the tag, and a backslash hides the character after it:
        // a<b title="x>y">c becomes "ac".
        for (; end < text.size() && (quote || text[end] != '>'); ++end) {
            const char c = text[end];
            if (c == '\\')
                ++end;
            else if (quote ? c == quote : c == '"' || c == '\'')
                quote = quote ? 0 : c;
        }
        // The skip behind a backslash can take end one past the size, hence ">=".
        if (end >= text.size()) break;
        kept.append(text.substr(at, start - at));
        at = end + 1;
    }
    kept.append(text.substr(at));
    html.takeSb(kept);
}

void _qvHtmlHelp::getCharset(TextView html, StringBuffer& out) {
    out.clear();
    StringBuffer name;
    forEachMeta(html, [&](const HtmlTag& tag, size_t, size_t) {
        charsetOfMeta(tag, name);
        // A wide charset is passed over and the search goes on with the next META tag. A name that
        // isn't known is not wide, so it is given as it stands.
        if (!name.isEmpty() && !isWide(charsetNameToCodePageStr(name))) out.setStringSb(name);
        return out.isEmpty();
    });
    // The XML declaration counts only when no META tag has named a charset.
    if (!out.isEmpty() || std::string_view(html).find("<?xml ") == npos) return;
    constexpr std::string_view marker = "encoding=\"";
    size_t start = std::string_view(html).find(marker);
    size_t end = start == npos ? npos : std::string_view(html).find('"', start + marker.size());
    if (end == npos) return;
    out.setString(std::string_view(html).substr(start + marker.size(), end - start - marker.size()));
    if (isWide(charsetNameToCodePageStr(out))) out.clear();
}

void _qvHtmlHelp::getTitle(TextView html, StringBuffer& out) {
    out.clear();
    const std::string_view text = html;
    size_t start = findIgnoringCase(text, "<title>");
    // The second search is for a title with attributes and leaves start at the ">" of its tag. The
    // search for ">" below then finds the same one again, or the one that ends a plain "<title>".
    if (start == npos && (start = findIgnoringCase(text, "<title")) != npos) start = text.find('>', start);
    if (start == npos) return;
    start = text.find('>', start) + 1;
    const size_t end = findIgnoringCase(text, "</title>", start);
    if (end == npos) return;
    out.setString(text.substr(start, end - start));
    out.trim();
}

void _qvHtmlHelp::getMetaContent(TextView html, TextView name, StringBuffer& out) {
    out.clear();
    StringBuffer is, content;
    forEachMeta(html, [&](const HtmlTag& tag, size_t, size_t) {
        getValue(tag, "NAME", is);
        // NAME is asked first, and HTTP-EQUIV only where it doesn't match.
        if (!is.equalsNoCase(name)) getValue(tag, "HTTP-EQUIV", is);
        if (!is.equalsNoCase(name)) return true;
        getValue(tag, "content", content);
        out.setStringSb(content);
        // A matching tag with empty content doesn't end the search; a later one may have more.
        return content.isEmpty();
    });
}

bool _qvHtmlHelp::getMetaRefreshUrl(TextView html, StringBuffer& out) {
    out.clear();
    bool found = false;
    forEachMeta(html, [&](const HtmlTag& tag, size_t, size_t) {
        StringBuffer kind, content;
        getValue(tag, "HTTP-EQUIV", kind);
        getValue(tag, "content", content);
        if (!kind.equalsNoCase("refresh") || content.isEmpty()) return true;
        // Left encoded, "0;URL=a?x=1&amp;y=2" would be cut to "a?x=1&amp".
        content.decodeHtmlEntities();  // the ";" of one is no end
        found = valueInContent(content, "URL=", out);
        // The first refresh tag decides, even if it names no URL.
        return false;
    });
    return found;
}

// Behind what must stand first: in front of a doctype, anything makes browsers forget what it says.
static size_t startOfElements(std::string_view html) {
    // "start" is the answer so far, and "at" is how far the text has been read. Comments move only
    // "at": in "<!-- a --><!DOCTYPE html><p>" the comment ends at 10 and the doctype at 25, so the
    // answer is 25. A comment behind the doctype leaves it there.
    size_t at = 0, start = 0;
    for (;;) {
        // The three bytes of a UTF-8 byte-order mark are skipped like blanks. At the end of the
        // text the place is held to the size, since substr throws beyond it.
        at = std::min(html.find_first_not_of(" \t\r\n\xEF\xBB\xBF", at), html.size());
        const std::string_view rest = html.substr(at);
        const bool isComment = rest.starts_with("<!--"), isInstruction = rest.starts_with("<?");
        const bool isDoctype = equalIgnoringCase(rest.substr(0, 9), "<!doctype");
        if (!isComment && !isInstruction && !isDoctype) return start;
        const std::string_view end = isComment ? "-->" : ">";
        const size_t found = rest.find(end);
        if (found == npos) return start;
        at += found + end.size();
        if (isDoctype || isInstruction) start = at;
    }
}

bool _qvHtmlHelp::ensureHtmlHeadBody(StringBuffer& html) {
    auto replace = [&](TextView find, TextView by) { html.replaceFirstOccurrence(find, by, false); };
    bool changed = false;
    // The order matters, as later steps put their tags next to those of earlier ones. "Hi" becomes
    // "<html>Hi</html>", then "<html><head></head>Hi</html>", then gets "<body>" behind "</head>"
    // and "</body>" in front of "</html>".
    if (!html.containsNoCase("<html")) {
        html.insertSbAt("<html>", startOfElements(html.view()));
        changed = true;
    }
    if (!html.containsNoCase("</html>")) {
        html.append("</html>");
        changed = true;
    }
    if (findHead(html.view()) == npos) {
        replace("<HTML>", "<html>");
        // The tag may have attributes, so the head goes behind its ">" and not behind a fixed
        // text.
        const size_t start = html.view().find('>', findIgnoringCase(html.view(), "<html"));
        if (start != npos) html.insertSbAt("<head>", start + 1);
        // A body that is there already marks where the new head has to end; otherwise the head is
        // closed at once and left empty.
        if (html.containsNoCase("<body")) {
            replace("<BODY", "<body");
            replace("<body", "</head><body");
        } else {
            replace("</HTML>", "</html>");
            replace("<head>", "<head></head>");
        }
        changed = true;
    }
    if (!html.containsNoCase("<body")) {
        replace("</HEAD>", "</head>");
        replace("</head>", "</head><body>");
        changed = true;
    }
    if (!html.containsNoCase("</body>")) {
        replace("</HTML>", "</html>");
        replace("</html>", "</body></html>");
        changed = true;
    }
    return changed;
}

void _qvHtmlHelp::removeCharsetMeta(StringBuffer& html, LogBase&) {
    StringBuffer kept, content, charset;
    std::string_view text = html.view();
    size_t copied = 0;
    forEachMeta(text, [&](const HtmlTag& tag, size_t start, size_t end) {
        getValue(tag, "charset", charset);
        // A content-type tag goes as a whole, whether or not its content names a charset.
        if (charset.isEmpty() && !isContentType(tag, content)) return true;
        kept.append(text.substr(copied, start - copied));
        copied = end;
        return true;
    });
    // Nothing was taken out, so the document stays untouched.
    if (!copied) return;
    kept.append(text.substr(copied));
    html.takeSb(kept);
}

void _qvHtmlHelp::addCharsetMetaTag(StringBuffer& html, TextView charset, LogBase& log) {
    LogContextExitor context(log, "addCharsetMetaTag", log.isVerbose());
    if (log.isVerbose()) log.LogData("charset", charset);
    ensureHtmlHeadBody(html);
    // The view is taken only now, because ensureHtmlHeadBody may have changed the buffer. It is
    // used until takeSb replaces the text.
    std::string_view text = html.view();
    size_t start = findHead(text), end = start == npos ? npos : text.find('>', start);
    if (end == npos) {
        if (log.isVerbose()) log.LogError("Failed to replace HTML head tag.");
        return;
    }
    // The ">" of the head tag is left off here and comes back with the new tag. "<head/>" loses
    // its slash too, or the META tag would stand behind a closed head.
    StringBuffer tagged(text.substr(0, end));
    if (text[end - 1] == '/') tagged.shorten(1);
    tagged.append("><META http-equiv=\"Content-Type\" content=\"text/html;charset=");
    tagged.append(charset);
    tagged.append("\">");
    tagged.append(text.substr(end + 1));
    html.takeSb(tagged);
}

bool _qvHtmlHelp::convertHtml(DataBuffer& html, TextView toCharset, TextView defaultFromCharset,
                              StringBuffer& fromCharset, LogBase& log) {
    LogContextExitor context(log, "convertHtml");
    StringBuffer text(html.text());
    // This is done in the copy, which is searched for tags; the conversion below reads the
    // document itself.
    text.replaceChar(0, ' ');
    getCharset(text, fromCharset);
    if (!fromCharset.isEmpty()) {
        log.LogDataSb("charsetIndicatedInHtml", fromCharset);
    } else if (!defaultFromCharset.empty()) {
        fromCharset.setString(defaultFromCharset);
        log.LogDataSb("defaultFromCharset", fromCharset);
    } else {
        fromCharset.setString("utf-8");
        log.LogInfo("Assuming the from charset is utf-8");
    }
    // The name is also an output, so the caller gets it in this form, whether it was declared or
    // assumed.
    fromCharset.trim();
    fromCharset.toLowerCase();

    const int from = charsetNameToCodePageStr(fromCharset), to = charsetNameToCodePageStr(toCharset);
    // The tag is written into a text in which it can be read.
    const int between = isWide(to) ? int(codepage::utf8) : to;
    EncodingConvert convert;
    if (from != to) {
        DataBuffer utf8, converted;
        const int first = from ? int(codepage::utf8) : between;  // text in an unknown charset stays as it is
        convert.EncConvert(from, first, html.getData(), html.getSize(), utf8, log);
        // Set only for the second step: bytes that mean nothing in the source are dropped in the
        // first, while a character that the target lacks becomes a reference. For iso-8859-1,
        // U+03A9 is written as "&#x3A9;".
        convert.setErrorAction(EncodingConvert::writeReference);
        convert.EncConvert(first, between, utf8.getData(), utf8.getSize(), converted, log);
        text.clear();
        text.append(converted.text());
    }
    // The old declarations go first, so that the new tag is the one that is left.
    removeCharsetMeta(text, log);
    addCharsetMetaTag(text, toCharset, log);
    // The conversion appends, so the old document has to be out of the buffer. For UTF-16 the text
    // with its new tag is still UTF-8 at this point and is converted as a whole.
    html.clear();
    if (between == to)
        html.appendSb(text);
    else
        convert.EncConvert(between, to, text.getString(), text.getSize(), html, log);
    return true;
}

}  // namespace quarvel
