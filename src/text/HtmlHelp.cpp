#include "text/HtmlHelp.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view blanks = " \t\r\n";

bool isWide(int codePage) {
    return codePage == codepage::utf16 || codePage == codepage::utf16BE || codePage == codepage::utf32 ||
           codePage == codepage::utf32BE;
}

// Reads one tag's text.
class TagReader {
public:
    explicit TagReader(std::string_view text) : m_rest(text) {}

    bool atEnd() const { return m_rest.empty(); }
    char next() const { return m_rest.empty() ? 0 : m_rest[0]; }
    char take() {
        char c = next();
        skip(1);
        return c;
    }
    void skip(size_t count) { m_rest.remove_prefix(std::min(count, m_rest.size())); }
    void skipAny(std::string_view set) { skip(std::min(m_rest.find_first_not_of(set), m_rest.size())); }
    std::string_view takeTo(std::string_view set) {
        std::string_view taken = m_rest.substr(0, m_rest.find_first_of(set));
        skip(taken.size());
        return taken;
    }
    std::string_view takeToQuote(char quote) {
        size_t end = 0;
        while (end < m_rest.size() && (m_rest[end] != quote || (end && m_rest[end - 1] == '\\'))) ++end;
        std::string_view taken = m_rest.substr(0, end);
        skip(end + 1);
        return taken;
    }

private:
    std::string_view m_rest;
};

constexpr int maxAttributes = 101;

void cleanTagInto(std::string_view text, std::string& out) {
    TagReader tag(text);
    tag.takeTo("<");
    if (tag.atEnd()) return;
    out += tag.take();
    tag.skipAny(blanks);
    out += tag.takeTo(blanks);
    tag.skipAny(blanks);
    if (tag.next() == '>') {
        out += '>';
        return;
    }
    for (int values = 0; !tag.atEnd() && values < maxAttributes;) {
        tag.skipAny("\"'");
        std::string_view name = tag.takeTo(" \t\r\n>=");
        tag.skipAny(blanks);
        char c = tag.next();
        if (c == '=') {
            out.append(" ").append(name).append("=");
            tag.skip(1);
            tag.skipAny(blanks);
            if (tag.next() == '\\') tag.skip(1);
            char quote = tag.next();
            std::string value;
            if (quote == '"' || quote == '\'') {
                tag.skip(1);
                value = tag.takeToQuote(quote);
            } else {
                value = tag.takeTo("\r\n >");
                quote = value.find('"') == npos ? '"' : '\'';
            }
            for (size_t at; (at = value.find("\\\"")) != npos;) value.replace(at, 2, "&quot;");
            if (value.ends_with('\\')) value.pop_back();
            out += quote;
            out += value;
            out += quote;
            ++values;
            tag.skipAny(blanks);
            if (tag.next() != '>') continue;
        } else if (!name.empty()) {
            out.append(" ").append(name);
            if (c != '>' && !tag.atEnd()) continue;
        } else if (c != '>' && !tag.atEnd()) {
            tag.skip(1);
            continue;
        }
        break;
    }
    if (!out.ends_with('>')) out += '>';
    std::erase(out, '\r');
    std::replace(out.begin(), out.end(), '\n', ' ');
}

// Calls a function with every META tag, cleaned, and its place, until it returns false.
template <class Function>
void forEachMeta(std::string_view html, Function function) {
    for (size_t start = 0; (start = findIgnoringCase(html, "<meta", start)) != npos;) {
        char quote = 0;
        size_t end = start;
        for (; end < html.size() && (quote || html[end] != '>'); ++end) {
            char c = html[end];
            if (quote ? c == quote : c == '"' || c == '\'') quote = quote ? 0 : c;
        }
        if (end == html.size()) return;
        StringBuffer tag;
        _qvHtmlHelp::cleanTag(html.substr(start, end + 1 - start), tag);
        if (!function(tag, start, end + 1)) return;
        start = end + 1;
    }
}

bool isContentType(const StringBuffer& tag, StringBuffer& content) {
    StringBuffer kind;
    _qvHtmlHelp::getAttributeValue(tag, "HTTP-EQUIV", kind);
    _qvHtmlHelp::getAttributeValue(tag, "content", content);
    return kind.equalsNoCase("content-type") && !content.isEmpty();
}

// What follows a marker in a META tag's content; false without the marker.
bool valueInContent(const StringBuffer& content, TextView marker, StringBuffer& out) {
    std::string_view text = content.view();
    size_t at = findIgnoringCase(text, marker);
    if (at == npos) return false;
    text.remove_prefix(at + marker.size());
    for (char end : {'"', ';', ' '})
        if (size_t found = text.find(end); found != npos) {
            text = text.substr(0, found);
            break;
        }
    return out.setString(text);
}

void charsetOfMeta(const StringBuffer& tag, StringBuffer& out) {
    StringBuffer content;
    _qvHtmlHelp::getAttributeValue(tag, "charset", out);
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

void _qvHtmlHelp::cleanTag(TextView tag, StringBuffer& out) {
    std::string cleaned;
    cleanTagInto(tag, cleaned);
    out.setString(cleaned);
}

void _qvHtmlHelp::getAttributeValue(TextView tag, TextView name, StringBuffer& out) {
    out.clear();
    for (char quote : {'"', '\''}) {
        std::string marker(name);
        marker.append({'=', quote});
        size_t start = findIgnoringCase(tag, marker);
        if (start == npos) continue;
        start += marker.size();
        size_t end = std::string_view(tag).find(quote, start);
        if (end == npos) return;
        out.setString(std::string_view(tag).substr(start, end - start));
        out.trim();
        out.replaceChar('\\', '/');
        return;
    }
}

void _qvHtmlHelp::stripMarkup(StringBuffer& html) {
    const std::string_view text = html.view();
    StringBuffer kept;
    size_t at = 0;
    for (size_t start; (start = text.find('<', at)) != npos;) {
        char quote = 0;
        size_t end = start + 1;
        for (; end < text.size() && (quote || text[end] != '>'); ++end) {
            const char c = text[end];
            if (c == '\\')
                ++end;
            else if (quote ? c == quote : c == '"' || c == '\'')
                quote = quote ? 0 : c;
        }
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
    forEachMeta(html, [&](const StringBuffer& tag, size_t, size_t) {
        charsetOfMeta(tag, name);
        if (!name.isEmpty() && !isWide(charsetNameToCodePageStr(name))) out.setStringSb(name);
        return out.isEmpty();
    });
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
    forEachMeta(html, [&](const StringBuffer& tag, size_t, size_t) {
        getAttributeValue(tag, "NAME", is);
        if (!is.equalsNoCase(name)) getAttributeValue(tag, "HTTP-EQUIV", is);
        if (!is.equalsNoCase(name)) return true;
        getAttributeValue(tag, "content", content);
        out.setStringSb(content);
        return content.isEmpty();
    });
}

bool _qvHtmlHelp::getMetaRefreshUrl(TextView html, StringBuffer& out) {
    out.clear();
    bool found = false;
    forEachMeta(html, [&](const StringBuffer& tag, size_t, size_t) {
        StringBuffer kind, content;
        getAttributeValue(tag, "HTTP-EQUIV", kind);
        getAttributeValue(tag, "content", content);
        if (!kind.equalsNoCase("refresh") || content.isEmpty()) return true;
        content.decodeHtmlEntities();  // the ";" of one is no end
        found = valueInContent(content, "URL=", out);
        return false;
    });
    return found;
}

bool _qvHtmlHelp::ensureHtmlHeadBody(StringBuffer& html) {
    auto replace = [&](TextView find, TextView by) { html.replaceFirstOccurrence(find, by, false); };
    bool changed = false;
    if (!html.containsNoCase("<html")) {
        html.prepend("<html>");
        changed = true;
    }
    if (!html.containsNoCase("</html>")) {
        html.append("</html>");
        changed = true;
    }
    if (findHead(html.view()) == npos) {
        replace("<HTML>", "<html>");
        const size_t start = html.view().find('>', findIgnoringCase(html.view(), "<html"));
        if (start != npos) html.insertSbAt("<head>", start + 1);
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
    forEachMeta(text, [&](const StringBuffer& tag, size_t start, size_t end) {
        getAttributeValue(tag, "charset", charset);
        if (charset.isEmpty() && !isContentType(tag, content)) return true;
        kept.append(text.substr(copied, start - copied));
        copied = end;
        return true;
    });
    if (!copied) return;
    kept.append(text.substr(copied));
    html.takeSb(kept);
}

void _qvHtmlHelp::addCharsetMetaTag(StringBuffer& html, TextView charset, LogBase& log) {
    LogContextExitor context(log, "addCharsetMetaTag", log.isVerbose());
    if (log.isVerbose()) log.LogData("charset", charset);
    ensureHtmlHeadBody(html);
    std::string_view text = html.view();
    size_t start = findHead(text), end = start == npos ? npos : text.find('>', start);
    if (end == npos) {
        if (log.isVerbose()) log.LogError("Failed to replace HTML head tag.");
        return;
    }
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
        convert.setErrorAction(EncodingConvert::writeReference);
        convert.EncConvert(first, between, utf8.getData(), utf8.getSize(), converted, log);
        text.clear();
        text.append(converted.text());
    }
    removeCharsetMeta(text, log);
    addCharsetMetaTag(text, toCharset, log);
    html.clear();
    if (between == to)
        html.appendSb(text);
    else
        convert.EncConvert(between, to, text.getString(), text.getSize(), html, log);
    return true;
}

}  // namespace quarvel
