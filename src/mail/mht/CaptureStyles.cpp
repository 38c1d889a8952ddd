// Style sheets: those that pages link to come into the page, with what they import and the images behind its text.

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "mail/mht/CaptureDocument.h"
#include "text/UrlObject.h"
#include "xml/html/HtmlBytes.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

std::string_view trim(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n\f";
    // For a text of blanks alone, the first search is capped to the size and the second gives
    // npos, which wraps to 0 when 1 is added: the result is empty.
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

bool begins(std::string_view text, std::string_view start) {
    return equalIgnoringCase(text.substr(0, start.size()), start);
}

// Reads "url(a)", "url('a')", or "'a'" from the start of a text, and gives where it ends; 0 for what is none of these.
size_t readReference(std::string_view text, std::string_view& reference) {
    const bool isUrl = begins(text, "url(");
    size_t at = isUrl ? 4 : 0;
    while (isUrl && at < text.size() && isBlank(uint8_t(text[at]))) ++at;
    if (at >= text.size()) return 0;
    const char quote = text[at];
    if (quote == '"' || quote == '\'') {
        // A line break ends the search as well, so a quote that isn't closed on its own line makes
        // the reference unreadable.
        const size_t end = text.find_first_of(quote == '"' ? "\"\n" : "'\n", at + 1);
        if (end == npos || text[end] == '\n') return 0;
        reference = text.substr(at + 1, end - at - 1);
        at = end + 1;
        while (isUrl && at < text.size() && isBlank(uint8_t(text[at]))) ++at;
        // Within url(), a ")" must follow the closing quote: "url( 'a.png' )" gives "a.png" and
        // 14. A bare string ends right behind its quote.
        return !isUrl ? at : at < text.size() && text[at] == ')' ? at + 1 : 0;
    }
    // Without quotes only url() counts, and a line break, a quote or another "(" ahead of the ")"
    // makes it unreadable.
    const size_t end = isUrl ? text.find_first_of(")\n\"'(", at) : npos;
    if (end == npos || text[end] != ')') return 0;
    reference = trim(text.substr(at, end - at));
    return end + 1;
}

void writeUrl(std::string_view url, std::string& out) {
    const bool isPlain = url.find_first_of("()' ") == npos;
    out.append(isPlain ? "url(" : "url(\"").append(url).append(isPlain ? ")" : "\")");
}

// Tags that a sheet has by mistake would end the element that it comes to be in. A blank keeps apart what stood around
// them: it could be such a tag itself.
void removeStyleTags(std::string& css) {
    for (std::string_view tag : {"<style", "</style"}) {
        std::string out;
        size_t done = 0;
        for (size_t at; (at = findIgnoringCase(css, tag, done)) != npos;) {
            out.append(css, done, at - done);
            // A tag without ">" takes the rest of the sheet with it: npos is capped to the last
            // byte, and done becomes the size.
            done = std::min(css.find('>', at), css.size() - 1) + 1;
            if (done < css.size()) out += ' ';
        }
        css = out.append(css, done);
    }
}

std::string textOf(const CaptureSource::Answer& answer, LogBase& log) {
    StringBuffer text, charset;
    decodeHtmlBytes(answer.bytes, answer.charset, text, charset, log);
    std::string css(text.view());
    // This comes before the search for tags, or a NUL within "<style" would hide the tag until the
    // NUL is gone.
    std::erase(css, '\0');
    removeStyleTags(css);
    return css;
}

}  // namespace

std::string CaptureDocument::styleElement(const Target& target, std::string_view startTag) {
    CaptureSource::Answer answer;
    CapturePlace place;
    LogContextExitor context(log, "downloadStyle");
    log.LogData("urlOrFilepath", QuarvelUrl::forLog(target.location));
    if (!target || !fetch(target, answer, place)) {
        log.LogError("Failed to download style sheet");
        return {};
    }
    std::string element = "\n";
    // The sheet leaves its own location for that of the page, so it is rewritten as moved:
    // references that stay outside the document are written out whole.
    element.append(startTag).append("\n<!--\n").append(rewriteStyle(textOf(answer, log), place, true));
    return element.append("\n-->\n</style>\n");
}

// A single pass stops at the signs that matter. Text is copied in runs from done on, so what no
// case replaces stays as it was. Imported sheets come through here again, one level deeper and
// with their own place.
std::string CaptureDocument::rewriteStyle(std::string_view css, const CapturePlace& place, bool wasMoved, int depth) {
    constexpr int deepestImport = 5;
    std::string out;
    size_t done = 0, declaration = 0;  // where the last property's name begins
    auto copyTo = [&](size_t end) {
        out.append(css, done, end - done);
        done = end;
    };
    for (size_t at = 0; (at = css.find_first_of("/\"'{};@uU", at)) != npos;) {
        const std::string_view rest = css.substr(at);
        std::string_view reference;
        switch (rest[0]) {
            case '{':
            case '}':
            case ';':
                declaration = ++at;
                continue;
            case '/':
                at = rest.starts_with("/*") ? std::min(css.find("*/", at + 2), css.size()) : at + 1;
                continue;
            case '"':
            case '\'':
                // With neither a closing quote nor a line break, npos plus 1 wraps to 0, which the
                // next line turns into the end of the sheet. A stray quote otherwise costs only
                // the rest of its line.
                at = std::max(css.find_first_of(rest[0] == '"' ? "\"\n" : "'\n", at + 1), at) + 1;
                if (at == 0) at = css.size();
                continue;
            case '@': {
                constexpr std::string_view keyword = "@import";
                // Sheets down to depth 5 may import. A break here leaves the rule in the text,
                // where the scan goes on within it and may still find its url().
                if (!begins(rest, keyword) || depth > deepestImport) break;
                const size_t start = rest.find_first_not_of(" \t\r\n", keyword.size());
                if (start == npos) break;
                const size_t size = readReference(rest.substr(start), reference);
                const size_t end = size ? css.find(';', at + start + size) : npos;
                if (end == npos) break;
                // For "@import url(a.css) print;" this is "print", and the imported text is then
                // wrapped in "@media print { }".
                const std::string_view media = trim(css.substr(at + start + size, end - at - start - size));
                copyTo(at);
                if (!trim(css.substr(declaration, at - declaration)).empty()) out += ' ';  // as where tags were
                // The rule is gone from here on, even if its sheet can't be had or came in before.
                done = at = declaration = end + 1;
                const Target target = resolve(reference, place);
                log.LogData("importedStyle", QuarvelUrl::forLog(target.location));
                CaptureSource::Answer answer;
                CapturePlace importPlace;
                // The source is noted before it is fetched. So sheets that import each other come
                // to an end, and one that failed isn't tried again.
                if (!target || !m_imported.insert(target.source).second || !fetch(target, answer, importPlace))
                    continue;
                const std::string imported = rewriteStyle(textOf(answer, log), importPlace, true, depth + 1);
                if (!media.empty()) out.append("@media ").append(media).append(" {\n");
                out.append(imported).append(media.empty() ? "\n" : "\n}\n");
                continue;
            }
            default: {
                const size_t size = begins(rest, "url(") ? readReference(rest, reference) : 0;
                if (!size || !settings.isMht) break;
                // What stands between the property's start and the url(), as "background-image:"
                // or "background: red".
                const std::string_view before = trim(css.substr(declaration, at - declaration));
                const bool isBackground = begins(before, "background");
                const Target target = resolve(reference, place);
                if (target && (isBackground || wasMoved)) {
                    copyTo(at);
                    if (before.ends_with(':')) out.resize(out.find_last_not_of(" \t\r\n") + 1);
                    // Images of backgrounds can become parts of the document. Other references,
                    // such as those of fonts, only become whole addresses, and only in a sheet
                    // that was moved.
                    const bool isEmbedded = isBackground && shouldEmbed(target);
                    writeUrl(isEmbedded ? embed(target, place) : wasMoved ? target.location : target.reference, out);
                    done = at + size;
                }
                at += size;
                continue;
            }
        }
        ++at;
    }
    copyTo(css.size());
    return out;
}

}  // namespace quarvel
