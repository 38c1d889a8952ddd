#include "mail/mht/CaptureDocument.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "core/Wildcard.h"
#include "crypto/random/Random.h"
#include "header/FileTypes.h"
#include "io/FileSys.h"
#include "io/SysTime.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"
#include "text/UrlObject.h"
#include "xml/html/HtmlBytes.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view script = "application/x-javascript", bytes = "application/octet-stream";

bool begins(std::string_view text, std::string_view start) {
    return equalIgnoringCase(text.substr(0, start.size()), start);
}

// The scheme of a URL, or the letter of a drive.
std::string_view schemeOf(std::string_view text) {
    const size_t end = text.find_first_of(":/?#\\");
    if (end == npos || end == 0 || text[end] != ':' || !isLetter(uint8_t(text[0]))) return {};
    const std::string_view scheme = text.substr(0, end);
    const bool isName = std::all_of(scheme.begin(), scheme.end(),
                                    [](char c) { return isAlnum(uint8_t(c)) || c == '+' || c == '-' || c == '.'; });
    return isName ? scheme : std::string_view();
}

// As browsers write it: what they look for are these very bytes.
std::string encoded(std::string_view url) {
    std::string out;
    for (char c : url) {
        const auto byte = uint8_t(c);
        if (byte <= ' ' || byte >= 0x7F || std::string_view("\"<>`{}").find(c) != npos)
            out.append({'%', upperHexDigits[byte >> 4], upperHexDigits[byte & 15]});
        else
            out += c;
    }
    return out;
}

std::string_view pathOf(std::string_view url) { return url.substr(0, url.find_first_of("?#")); }

std::string extensionOf(std::string_view location) {
    const std::string_view path = pathOf(location), name = path.substr(path.rfind('/') + 1);
    const size_t dot = name.rfind('.');
    StringBuffer extension(dot == npos ? "" : name.substr(dot + 1));
    extension.toLowerCase();
    return std::string(extension.view());
}

// The path of a file that a reference means: as it stands, or decoded, or without a query. The directory is no part of
// that.
std::string existingFile(const std::string& directory, std::string_view reference) {
    LogNull silent;
    XString path;
    for (std::string_view each : {reference, reference.substr(0, reference.find('?'))}) {
        StringBuffer decoded(each);
        ContentCoding::urlDecodePath(decoded);
        for (std::string_view candidate : {each, decoded.view()}) {
            FileSys::resolvePath(directory, candidate, path);
            if (FileSys::fileExists(path, nullptr, silent)) return std::string(path.view());
        }
    }
    FileSys::resolvePath(directory, reference, path);
    return std::string(path.view());
}

// A part's name is that of its file, with the extension of an image's type.
std::string nameOf(std::string_view location, std::string_view type) {
    const std::string_view path = pathOf(location);
    StringBuffer decoded(path.substr(path.rfind('/') + 1));
    ContentCoding::urlDecodePath(decoded);
    std::string name(decoded.view());
    std::erase_if(name, [](char c) { return c == ';' || c == '='; });
    static constexpr std::pair<std::string_view, std::string_view> images[] = {
        {"image/gif", ".gif"}, {"image/jpeg", ".jpg"}, {"image/png", ".png"}, {"image/bmp", ".bmp"}};
    for (auto& [image, extension] : images) {
        if (type != image) continue;
        const size_t dot = name.find('.');
        const bool isNamed = dot != npos;
        name.resize(std::min(dot, name.size()));
        name += !isNamed && type == "image/jpeg" ? ".jpeg" : extension;
    }
    return name;
}

bool isXmlDocument(std::string_view html) {
    html.remove_prefix(std::min(html.find_first_not_of(" \t\r\n"), html.size()));
    return html.starts_with("<?xml ") && html.find("<!DOCTYPE html") == npos;
}

}  // namespace

bool CaptureDocument::dropsScripts(std::string_view html) const {
    return settings.noScripts || (!settings.preferScripts && findIgnoringCase(html, "<noscript>") != npos);
}

// References

CaptureDocument::Target CaptureDocument::resolve(std::string_view reference, const CapturePlace& from) const {
    StringBuffer trimmed(reference);
    trimmed.trim();
    std::string_view text = trimmed.view();
    if (text.empty() || text[0] == '#') return {};
    text = text.substr(0, text.find('#'));
    const std::string_view scheme = schemeOf(text);
    const bool isWeb = equalIgnoringCase(scheme, "http") || equalIgnoringCase(scheme, "https");
    const bool isFile = equalIgnoringCase(scheme, "file"), hasDrive = scheme.size() == 1;
    if (!scheme.empty() && !isWeb && !isFile && !hasDrive) return {};

    Target target;
    if (isWeb || (scheme.empty() && (!from.isLocal || text.starts_with("//")))) {
        StringBuffer url;
        std::string link(text);
        std::replace(link.begin(), link.begin() + ptrdiff_t(pathOf(text).size()), '\\', '/');
        QuarvelUrl::joinUrl(from.isLocal ? "http://localhost/" : TextView(from.url), link, url);
        QuarvelUrl::removeDotSegments(url);
        target.isWeb = true;
        target.source = encoded(url.view());
        LogNull silent;
        UrlObject parts;
        parts.urlObject_loadUrl(target.source, silent);
        target.location = parts.url.view();
        target.reference = target.location;
        return target;
    }

    if (from.fromWeb) {
        log.LogInfo("A page from the web names a file, which stays outside.");
        return {};
    }
    std::string path(text);
    std::replace(path.begin(), path.end(), '\\', '/');
    if (isFile) path.erase(0, begins(path, "file://") ? 7 : 5);
    if (path.starts_with('/') && schemeOf(std::string_view(path).substr(1)).size() == 1) path.erase(0, 1);
    XString whole;
    FileSys::resolvePath(from.directory, path, whole);
    target.source = whole.view();
    target.directory = from.directory;
    target.file = path;
    const bool isAbsolute = path.starts_with('/') || hasDrive || isFile;
    const std::string_view base = std::string_view(from.url).substr(std::min(ownRoot.size(), from.url.size()));
    StringBuffer location("/");
    if (!isAbsolute) location.append(base.substr(0, base.rfind('/') + 1));
    location.append(path.substr(path.starts_with('/')));
    QuarvelUrl::removeDotSegments(location);
    // Browsers resolve the reference against the page's location, and find the part there. Mail programs compare texts.
    const std::string root(settings.isMht ? ownRoot : "");
    target.location = root + encoded(location.view().substr(1));
    const auto taken = m_ownLocations.find(target.location);
    const bool isTaken = taken != m_ownLocations.end() && taken->second != target.source;
    if (isTaken) target.location = root + std::to_string(m_ownLocations.size()) + "/" + nameOf(path, "");
    const bool isFound = settings.isMht && scheme.empty() && text.find('\\') == npos && !isTaken;
    target.reference = isFound ? std::string(text) : target.location;
    return target;
}

bool CaptureDocument::fetch(const Target& target, CaptureSource::Answer& out, CapturePlace& place) {
    constexpr int mostFetched = 10'000;
    if (m_numFetched >= mostFetched) return fail(log, "The document has too many resources.");
    if (m_source.isAborted(log)) return false;
    ++m_numFetched;
    if (target.isWeb) {
        if (!m_source.fetch(target.source, false, out, log)) return false;
        place.url = out.redirectedTo.isEmpty() ? target.location : std::string(out.redirectedTo.view());
        place.isLocal = false;
        place.fromWeb = true;
        return true;
    }
    const std::string path = existingFile(target.directory, target.file);
    log.LogData("filePath", path);
    XString directory(path);
    FileSys::toDirectoryPart(directory);
    place.url = std::string(settings.isMht ? "" : ownRoot) + target.location;
    place.directory = directory.view();
    place.isLocal = true;
    place.fromWeb = false;
    return out.bytes.loadFileUtf8(path, log);
}

// Parts

std::string CaptureDocument::embed(const Target& target, const CapturePlace& from, bool isFrame) {
    constexpr int deepestFrame = 8;
    auto [entry, isNew] = m_embedded.try_emplace(target.source);
    Embedded& embedded = entry->second;  // stays where it is while others come
    if (!isNew) return referenceTo(target, embedded);

    LogContextExitor context(log, "externalContent");
    log.LogData("contentLocation", QuarvelUrl::forLog(target.location));
    const bool isExcluded =
        std::any_of(settings.excludedImages.begin(), settings.excludedImages.end(), [&](auto& each) {
            return matchesWildcard(target.location, each, false) || target.location.find(each.view()) != npos;
        });
    if (isExcluded) {
        log.LogInfo("Skipping because explicitly excluded.");
        return target.reference;
    }
    if (isFrame && from.depth >= deepestFrame) {
        log.LogInfo("Frames are nested too deeply.");
        return target.reference;
    }
    CaptureSource::Answer answer;
    CapturePlace place;
    if (!fetch(target, answer, place)) {
        log.LogError("Failed to download or include external content.");
        return target.reference;
    }
    std::string type = typeOf(target, answer, isFrame);
    if (type == script) {
        if (!settings.isMht || settings.noScripts) {
            log.LogInfo("Not including because this is a script.");
            return target.reference;
        }
        type = bytes;
    }
    StringBuffer id;
    generateUuid(id);
    embedded.contentId = "CID-" + std::string(id.view());
    embedded.location = target.location;
    if (!target.isWeb) m_ownLocations.emplace(target.location, target.source);

    Part part = makePart(target, embedded, type);
    const std::string extension = extensionOf(target.location);
    if (isFrame && type == "text/html") {
        PageText page = readPage(answer, log);
        place.depth = from.depth + 1;
        const int number = ++m_numFrames;
        auto debug = [&](const char* name) {
            if (!settings.debugHtmlAfter.isEmpty())
                writeDebugFile(XString(name + std::to_string(number) + ".html"), page.html);
        };
        debug("beforeFrame_");
        page.html = rewritePage(std::move(page.html), place, page.isDeclared ? "" : page.charset.view());
        debug("afterFrame_");
        setText(*part, page);
    } else if (extension == "css") {
        const bool isUtf8 = isValidUtf8Text(answer.bytes.text());
        part->setCharsetName(isUtf8 ? "utf-8" : "iso-8859-1", log);
        part->setBodyBytes({answer.bytes.getData(), answer.bytes.getSize()}, part->getCharset(), true, log);
        part->setTransferEncoding("quoted-printable", log);
    } else {
        part->setBodyRaw({answer.bytes.getData(), answer.bytes.getSize()});
        part->setTransferEncoding(extension.starts_with("js") ? "quoted-printable" : "base64", log);
    }
    log.LogInfo("Successfully added content (2)");
    log.LogData("content_type", type);
    m_parts.push_back(std::move(part));
    return referenceTo(target, embedded);
}

// A file may have been reached by another path before.
std::string CaptureDocument::referenceTo(const Target& target, const Embedded& embedded) const {
    if (embedded.location.empty()) return target.reference;
    if (settings.useCids) return "cid:" + embedded.contentId;
    return embedded.location == target.location ? target.reference : embedded.location;
}

std::string CaptureDocument::typeOf(const Target& target, const CaptureSource::Answer& answer, bool isFrame) const {
    static constexpr std::pair<std::string_view, const char*> starts[] = {
        {"GIF8", "image/gif"}, {"\xFF\xD8\xFF", "image/jpeg"}, {"\x89PNG", "image/png"}, {"%PDF-", "application/pdf"}};
    const std::string_view content = answer.bytes.text();
    for (auto& [start, type] : starts)
        if (content.starts_with(start)) return type;
    if (content.starts_with("BM") && content.find('\0') != npos) return "image/bmp";
    // Only the server knows what an address without an extension gives.
    if (answer.contentType.beginsWithNoCase("image/")) return std::string(answer.contentType.view());
    if (isFrame && answer.contentType.containsNoCase("html")) return "text/html";
    const std::string extension = extensionOf(target.location);
    StringBuffer type;
    contentTypeForExtension(extension, type);
    if (extension == "js") type.setString(script);
    if (type.isEmpty() || pathOf(target.location).ends_with('/'))
        type.setString(target.isWeb ? std::string_view("text/html") : bytes);
    return std::string(type.view());
}

MimeMessage2::Part CaptureDocument::makePart(const Target& target, const Embedded& embedded,
                                             const std::string& type) const {
    Part part = MimeMessage2::createNewObject();
    const std::string name = nameOf(target.location, type);
    part->setNewContentType({.type = type, .name = name}, log);
    if (settings.useInline || settings.useFilename)
        part->setDisposition("inline", settings.useFilename ? name : std::string(), log);
    if (settings.useCids)
        part->setHeaderField("Content-ID", "<" + embedded.contentId + ">", log);
    else
        part->addHeaderField("Content-Location", target.location, log);
    return part;
}

// Text

CaptureDocument::PageText CaptureDocument::readPage(CaptureSource::Answer& answer, LogBase& log) {
    PageText page;
    DataBuffer& content = answer.bytes;
    const int codePage = answer.charset.isEmpty() ? 0 : charsetNameToCodePageStr(answer.charset);
    StringBuffer text;
    const bool hasMark = content.text().starts_with("\xFF\xFE") || content.text().starts_with("\xFE\xFF") ||
                         content.text().starts_with("\xEF\xBB\xBF");
    if (!hasMark && !MimeMessage2::isWide(codePage)) {  // else zero bytes are damage
        if (content.text().starts_with('\0'))
            content.removeChunk(0, std::min(content.text().find('<'), content.getSize()));
        content.replaceChar(0, ' ');
    }
    if (codePage && !hasMark) {
        DataBuffer utf8;
        EncodingConvert().EncConvert(codePage, codepage::utf8, content.getData(), content.getSize(), utf8, log);
        text.takeDataBuffer(utf8);
        _qvHtmlHelp::getCharset(text, page.charset);
        page.isDeclared = !page.charset.isEmpty();
        if (!page.isDeclared || !charsetNameToCodePageStr(page.charset)) page.charset.setStringSb(answer.charset);
    } else {
        decodeHtmlBytes(content, {}, text, page.charset, log);
        StringBuffer declared;
        _qvHtmlHelp::getCharset(text, declared);
        if (declared.isEmpty() && text.is7bit()) page.charset.clear();
    }
    page.html = text.view();
    return page;
}

// A text that its charset can't hold becomes UTF-8, and says so.
void CaptureDocument::setText(MimeMessage2& part, PageText& page) const {
    const int codePage = page.charset.isEmpty() ? 0 : charsetNameToCodePageStr(page.charset);
    DataBuffer converted;
    const bool isAscii = asciiRun(page.html) == page.html.size();
    if (codePage && (MimeMessage2::isWide(codePage) ||
                     (!isAscii && !EncodingConvert::convertWithoutLoss(codePage, page.html, converted)))) {
        StringBuffer html(page.html);
        _qvHtmlHelp::removeCharsetMeta(html, log);
        _qvHtmlHelp::addCharsetMetaTag(html, "utf-8", log);
        page.html = html.view();
        page.charset.setString("utf-8");
    }
    if (page.charset.isEmpty() && !isAscii) page.charset.setString("utf-8");
    if (!page.charset.isEmpty()) part.setCharsetName(page.charset, log);
    part.setBodyRaw({reinterpret_cast<const uint8_t*>(page.html.data()), page.html.size()});
    part.setTransferEncoding("quoted-printable", log);
}

void CaptureDocument::writeDebugFile(const XString& path, std::string_view html) const {
    if (!path.isEmpty() && !FileSys::writeFileX(path, html.data(), html.size(), log))
        log.LogInfo("The page could not be written for debugging.");
}

bool CaptureDocument::makeDocument(PageText page, const CapturePlace& place, StringBuffer& out) {
    writeDebugFile(settings.debugHtmlBefore, page.html);
    const char* type = isXmlDocument(page.html) ? "text/xml" : "text/html";
    page.html = rewritePage(std::move(page.html), place, page.isDeclared ? "" : page.charset.view());
    writeDebugFile(settings.debugHtmlAfter, page.html);
    if (m_source.isAborted(log)) return fail(log, "Aborted by the application.");

    Part root = MimeMessage2::createNewObject(), html;
    MimeMessage2* text = root.get();
    if (!m_parts.empty()) {
        root->newMultipartRelated(log);
        // The parameter by which readers find the page (RFC 2387)
        const std::string field = std::string("multipart/related; type=\"") + type + "\"; boundary=\"" +
                                  std::string(root->getBoundary().view()) + "\"";
        root->setHeaderField("Content-Type", field, log);
        html = MimeMessage2::createNewObject();
        text = html.get();
    }
    text->setNewContentType({.type = type}, log);
    setText(*text, page);
    if (html) {
        if (!page.location.empty()) html->addHeaderField("Content-Location", page.location, log);
        root->addPart(std::move(html));
        for (Part& part : m_parts) root->addPart(std::move(part));
    }
    root->setHeaderField("MIME-Version", "1.0", log);
    if (settings.isUnsent) root->setHeaderField("X-Unsent", "1", log);
    if (!settings.isMht) {
        QuarvelSysTime now;
        now.getCurrentLocal();
        StringBuffer date;
        now.getRfc822String(date);
        root->setHeaderField("Date", date, log);
    }
    root->getMimeTextSb(out, false, log);
    return true;
}

}  // namespace quarvel
