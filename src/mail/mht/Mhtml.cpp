/*
 * Makes one document of a web page that is given as a URL, a file or a text. The three conversions
 * differ in how they get the page and in the CapturePlace they build, which says where its
 * references lead: to the web or to a directory. Each then hands both to a CaptureDocument of its
 * own, whose makeDocument writes the output. Includes are resolved only for pages from files,
 * after decoding and before the document is made.
 */
#include "mail/mht/Mhtml.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "io/FileSys.h"
#include "mail/mht/CaptureDocument.h"
#include "platform/Clock.h"
#include "text/CharsetNames.h"
#include "text/HtmlHelp.h"
#include "text/HtmlTag.h"
#include "text/UrlObject.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

bool isWebUrl(TextView text) {
    return equalIgnoringCase(text.view().substr(0, 5), "http:") ||
           equalIgnoringCase(text.view().substr(0, 6), "https:");
}

// Takes in what <!--#include file="..."--> names, as a web server would. What can't be read is left out.
std::string withIncludes(std::string_view html, const std::string& directory, int depth, LogBase& log) {
    constexpr std::string_view directive = "<!--#include", finish = "-->";
    constexpr int deepest = 8;
    std::string out;
    size_t done = 0;
    for (size_t at = 0; (at = findIgnoringCase(html, directive, at)) != npos;) {
        const size_t end = html.find(finish, at);
        // A directive that isn't closed stays in the text, with all that follows it.
        if (end == npos) break;
        out.append(html, done, at - done);
        HtmlTag tag;
        // The text is cut at the directive's end, so a missing quote can't make the tag run on
        // into the page.
        tag.read(html.substr(0, end + finish.size()), at);
        done = at = end + finish.size();
        XString path;
        // Nested includes get the same directory, so their paths count from the page and not from
        // the file that has them.
        FileSys::resolvePath(directory, tag.value("file"), path);
        log.LogDataX("loadingIncludeFile", path);
        CaptureSource::Answer included;
        // A file that includes itself comes in eight times; in the last copy the directive is just
        // dropped.
        if (depth < deepest && included.bytes.loadFileUtf8(path, log))
            out += withIncludes(CaptureDocument::readPage(included, log).html, directory, depth + 1, log);
    }
    return out.append(html.substr(done));
}

// Where the references of an application's page lead: the web, or a directory.
CapturePlace placeBelow(TextView baseUrl, const std::string& directory, TextView filename) {
    CapturePlace place;
    if (isWebUrl(baseUrl)) {
        place.url = baseUrl.view();
        if (!place.url.ends_with('/')) place.url += '/';
        place.directory = directory;
        return place;
    }
    XString whole;
    FileSys::resolvePath(directory, baseUrl, whole);
    place.isLocal = true;
    place.directory = whole.view();
    // The URL holds the file's name alone; the directory is kept beside it and doesn't show in the
    // URL.
    place.url = std::string(CaptureDocument::ownRoot) + std::string(filename.view());
    return place;
}

}  // namespace

bool Mhtml::convertUrl(TextView given, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "convertHttpGetUtf8");
    log.LogData("mht_get_url", QuarvelUrl::forLog(given));
    CaptureDocument document(m_settings, m_source, log);
    const CaptureDocument::Target page = document.resolve(given, {});
    CaptureSource::Answer answer;
    if (!page || !m_source.fetch(page.source, true, answer, log)) return false;
    // A server that is still making the page
    if (answer.bytes.text().find("<META HTTP-EQUIV=\"Refresh\" CONTENT=\"0.1\">") != npos) {
        log.LogInfo("Getting web page from META refresh...");
        // This is the 0.1 seconds that the page asks for. There is one more try, and its answer is
        // taken even if it asks again.
        platform::sleepMs(100);
        answer = {};
        if (!m_source.fetch(page.source, true, answer, log)) return false;
    }
    CapturePlace place;
    place.fromWeb = true;
    // After a redirect, references are relative to the address that the page came from in the end.
    place.url =
        answer.redirectedTo.isEmpty() ? page.location : document.resolve(answer.redirectedTo.view(), {}).location;
    CaptureDocument::PageText text = CaptureDocument::readPage(answer, log);
    text.location = place.url;
    return document.makeDocument(std::move(text), place, out);
}

bool Mhtml::convertFile(TextView path, TextView baseUrl, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "convertFileUtf8");
    log.LogData("filename", path);
    CaptureSource::Answer answer;
    if (!answer.bytes.loadFileUtf8(path, log)) return false;
    XString directory(path), name;
    FileSys::toDirectoryPart(directory);
    FileSys::getFilenamePart(path, name);
    log.LogDataX("baseDir", directory);
    log.LogData("baseUrl", QuarvelUrl::forLog(baseUrl));
    // The name becomes part of a URL in placeBelow, so it has to be encoded before that.
    name.getUtf8SbRw().percentEncodeUrlPath();
    CaptureDocument document(m_settings, m_source, log);
    CaptureDocument::PageText text = CaptureDocument::readPage(answer, log);
    text.html = withIncludes(text.html, std::string(directory.view()), 0, log);
    const CapturePlace place = placeBelow(baseUrl, std::string(directory.view()), name);
    if (place.isLocal && m_settings.isMht) text.location = place.url;
    return document.makeDocument(std::move(text), place, out);
}

bool Mhtml::convertHtml(TextView html, TextView base, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "convertHtml");
    StringBuffer text(html), charset;
    // NULs become blanks before the charset is looked for.
    text.replaceChar(0, ' ');
    _qvHtmlHelp::getCharset(text, charset);
    log.LogDataSb("HtmlCharset", charset);
    // A charset that is missing or unknown is replaced by UTF-8 in the page itself, so that the
    // tag and the charset handed on agree. A known one stays as declared.
    if (charset.isEmpty() || !charsetNameToCodePageStr(charset)) {
        _qvHtmlHelp::removeCharsetMeta(text, log);
        _qvHtmlHelp::addCharsetMetaTag(text, "utf-8", log);
        charset.setString("utf-8");
    }
    CaptureDocument document(m_settings, m_source, log);
    CaptureDocument::PageText page{std::string(text.view()), charset};
    const CapturePlace place = placeBelow(base, "", "");
    if (place.isLocal && m_settings.isMht) page.location = place.url;
    return document.makeDocument(std::move(page), place, out);
}

}  // namespace quarvel
