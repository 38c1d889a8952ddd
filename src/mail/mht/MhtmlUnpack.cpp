/*
 * Splits a MIME message that holds a web page into files. It picks the HTML part and the multipart
 * around it, names the parts, rewrites the page's references to those names, and then writes the
 * parts and last the page. The parts are named, and the reference index is built, before the first
 * file is written, because the parts' own references are rewritten with the same index. Without
 * rewriting, the content stays as it is and each part's place comes from its Content-Location.
 */
#include "mail/mht/MhtmlUnpack.h"

#include <algorithm>
#include <atomic>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "io/EnsureDir.h"
#include "io/FileSys.h"
#include "io/IoParams.h"
#include "io/OutputFile.h"
#include "mail/mht/PageReferences.h"
#include "mail/mime/MimeMessage2.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"

namespace quarvel {

namespace {

struct Page {
    MimeMessage2* html;
    MimeMessage2* related;  // the enclosure with all that belongs to it
};

// Looks for the multipart/related first and for the HTML within it. The fallbacks then search the
// whole message, and in the end its first part is taken for the page, whatever its type.
Page findPage(MimeMessage2& message, LogBase& log) {
    MimeMessage2* related = &message;
    if (message.isMultipartMixed() || message.isMultipartAlternative()) {
        if (message.getNumParts() > 0 && message.getPart(0)->isMultipartRelated())
            related = message.getPart(0);
        else if (MimeMessage2* found = message.findMultipartRelated())
            related = found;
        else if (log.isVerbose())
            log.LogInfo("Assuming multipart/related part is topmost MIME part.");
    }
    // A nested one is preferred, as it stands closer around the page; this goes one step only.
    if (MimeMessage2* inner = related->findMultipartRelated()) {
        log.LogInfo("Found multipart/related under higher-level multipart/related.");
        related = inner;
    }
    if (MimeMessage2* html = related->findHtmlBody()) return {html, related};
    if (log.isVerbose()) log.LogInfo("Assuming HTML is the 1st part...");
    // A message without parts is the page itself.
    if (message.getNumParts() == 0) return {&message, related};
    if (message.getPart(0)->getContentType().equals("text/html")) return {message.getPart(0), related};
    MimeMessage2* parent = nullptr;
    // The part's parent takes the place of the enclosure, so that the page's neighbours count as
    // its parts.
    if (MimeMessage2* html = message.findPartByContentType("text/html", &parent)) return {html, parent};
    return {message.getPart(0), related};
}

// Three cases: with a body tag, what follows it; with only a head, the text around the head; with
// neither, everything. Each ends at "</body", if there is one. So "<html><head></head><p>a"
// becomes "<html><p>a".
void keepBodyContent(StringBuffer& html) {
    std::string_view text = html.view();
    const size_t head = findIgnoringCase(text, "<head");
    const size_t headEnd = head == text.npos ? head : findIgnoringCase(text, "</head>", head);
    // The search begins behind the head, where a script may have "<body" in a string.
    const size_t body = findIgnoringCase(text, "<body", headEnd == text.npos ? 0 : headEnd);
    const size_t bodyStart = body == text.npos ? body : text.find('>', body);
    // The text is a view into html, so the result is built apart and put in its place at the end.
    StringBuffer content;
    if (bodyStart != text.npos) {
        text.remove_prefix(bodyStart + 1);
    } else if (headEnd != text.npos) {
        content.append(text.substr(0, head));
        text.remove_prefix(headEnd + 7);
    }
    content.append(text.substr(0, findIgnoringCase(text, "</body")));
    html.takeSb(content);
}

// A page says in which charset it is; so it becomes that, or says something else.
void writeInItsCharset(StringBuffer& html, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "convertHtmlToUtf8");
    StringBuffer charset;
    _qvHtmlHelp::getCharset(html, charset);
    log.LogDataSb("htmlCharset", charset);
    const int codePage = charset.isEmpty() ? 0 : charsetNameToCodePageStr(charset);
    constexpr int utf7 = 65000;
    if (codePage != codepage::utf8) {
        log.LogDataLong("toCodePage", codePage);
        // The page keeps its charset only if all its characters exist there. One that says
        // windows-1252 but has Greek letters stays UTF-8, and its charset tag is replaced to
        // match.
        if (codePage != 0 && codePage != utf7 && EncodingConvert::convertWithoutLoss(codePage, html, out)) return;
        _qvHtmlHelp::removeCharsetMeta(html, log);
        _qvHtmlHelp::addCharsetMetaTag(html, "utf-8", log);
    }
    out.appendSb(html);
}

// What would end a reference, or mean something in it
void appendUrlName(std::string_view name, std::string& out) {
    for (char c : name) {
        // strchr also matches the end of its own string, so a NUL needs the second check. "a
        // b#1.png" becomes "a b%231.png": blanks stay, and are dealt with where the reference is
        // written.
        if (strchr("%#\"'<>&():", c) && c)
            out.append({'%', upperHexDigits[uint8_t(c) >> 4], upperHexDigits[c & 15]});
        else
            out += c == '*' || c == '?' ? '_' : c == '\\' ? '/' : c;
    }
}

bool isHere(const XString& directory) { return directory.isEmpty() || directory.equalsUtf8("."); }

}  // namespace

bool MhtmlUnpack::unpackFile(const XString& path, LogBase& log) {
    DataBuffer mime;
    return mime.loadFileX(path, log) && unpackMime(mime, nullptr, log);
}

bool MhtmlUnpack::unpackMime(const DataBuffer& mime, DataBuffer* html, LogBase& log) {
    if (mime.isEmpty()) return fail(log, "MHT is empty.");
    MimeMessage2 message;
    return message.loadMimeDb(mime, log) && unpackMessage(message, html, log);
}

bool MhtmlUnpack::unpackText(const XString& mime, LogBase& log) {
    MimeMessage2 message;
    return message.loadMimeText(mime, !mime.getUtf8Sb().is7bit(), log) && unpackMessage(message, nullptr, log);
}

bool MhtmlUnpack::unpackMessage(MimeMessage2& message, DataBuffer* html, LogBase& log) {
    LogContextExitor context(log, "unpackMime");
    if (unpackDir.isEmpty()) unpackDir.setFromUtf8(".");
    if (!ensureDirUtf8(unpackDir, log)) return fail(log, "Unpack directory does not exist.");
    m_folder.copyFromX(unpackDir);
    // Without rewriting, partsDir has no effect, as the locations of the parts decide.
    if (rewriteHtml && !isHere(partsDir)) {
        FileSys::combinePaths(unpackDir, partsDir, m_folder);
        log.LogDataX("creatingPartsDir", m_folder);
        if (!ensureDirUtf8(m_folder, log)) return false;
    }

    const Page page = findPage(message, log);
    log.LogDataLong("numRelatedParts", page.related->getNumParts());
    // PageReferences keeps pointers into this vector, so it must be complete before getPage and
    // must not grow afterwards. Nested multiparts are left out, together with what they hold.
    std::vector<PartLink> parts;
    for (int i = 0; i < page.related->getNumParts(); ++i)
        if (MimeMessage2* part = page.related->getPart(i); part != page.html && !part->isMultipart())
            parts.push_back({part});
    DataBuffer content;
    // This must come before the loop, which needs the names and the reference index made here.
    getPage(*page.html, parts, content, log);

    bool success = true;
    for (const PartLink& part : parts) {
        LogContextExitor partContext(log, "part_" + std::to_string(&part - parts.data()));
        XString path;
        // A part without a place, or one that can't be written, is passed over, and the rest still
        // comes out; the result is false in the end.
        if (!placeOf(part, path, log)) {
            success = false;
            continue;
        }
        // The count includes references from parts written before this one, but not from those
        // still to come.
        if (rewriteHtml && part.numReplaced == 0) log.LogData("nothingReplacedFor", part.url);
        log.LogDataX("writingPartFile", path);
        if (!ensureFileUtf8(path, log)) return false;
        if (!writePartFile(path, *part.part, log)) success = fail(log, "Failed to write part file.");
    }
    if (writeHtmlFile) {
        XString path;
        FileSys::resolvePath(unpackDir, htmlFilename, path);
        log.LogDataX("writingHtmlFile", path);
        if (!FileSys::writeFileDb(path, content, log)) return fail(log, "Failed to write HTML output file.");
    }
    if (html) html->append(content.bytes());
    log.LogDataLong("success", success);
    return success;
}

// Frames and style sheets have references, too.
bool MhtmlUnpack::writePartFile(const XString& path, const MimeMessage2& part, LogBase& log) const {
    DataBuffer content;
    part.getFileContent(content);
    const TextView type = part.getContentType();
    // The part's own Content-Location is the base for its references. Other types are written just
    // as they are decoded.
    if (m_references && (equalIgnoringCase(type, "text/css") || equalIgnoringCase(type, "text/html"))) {
        StringBuffer location, text;
        part.header().getMimeFieldUtf8("Content-Location", location);
        m_references->rewritePart(content.text(), location, text);
        content.clear();
        content.appendSb(text);
    }
    int reason;
    auto file = OutputFile::createForExtract(path, false, reason, log);
    // The close counts as well, since buffered data may fail to be written only then.
    return file && file->writeDb(content, _qvIoParams(), log) && file->closeFile();
}

// The page as it is written, and, unless it stays as it is, names for the parts.
void MhtmlUnpack::getPage(const MimeMessage2& html, std::vector<PartLink>& parts, DataBuffer& out, LogBase& log) {
    // The parts then get no names or URLs, and keepWholeDocument has no effect.
    if (!rewriteHtml) return html.getFileContent(out);
    XString path, folder;
    FileSys::resolvePath(unpackDir, htmlFilename, path);
    FileSys::getFullPathname(path, path);
    FileSys::combinePaths(m_folder, "x", folder);
    FileSys::getFullPathname(folder, folder);
    FileSys::toDirectoryPart(folder);
    // If the page lies in the folder of the parts, its name is taken from the start. A part that
    // is called "index.html" like the page then becomes "index_1.html" instead of sharing its
    // file.
    if (path.beginsWithUtf8(folder, false)) m_taken.emplace(path.view().substr(folder.getSizeUtf8()));

    for (PartLink& part : parts) {
        part.filename = uniqueName(*part.part, log);
        part.url = urlOf(part.filename);
        StringBuffer sibling;
        ContentCoding::urlEncodeRfc3986(part.filename.data(), part.filename.size(), sibling);
        // Parts stand beside each other, so they call one another by the encoded name alone, while
        // the page may need a directory before it.
        part.siblingUrl = sibling.view();
    }
    StringBuffer location, text;
    html.header().getMimeFieldUtf8("Content-Location", location);
    log.LogDataLong("htmlSize", int64_t(html.getBodyDb().getSize()));
    m_references = std::make_shared<PageReferences>(location, parts);
    m_references->rewritePage(html.getBodyDb().text(), text);
    text.toCRLF();
    if (keepWholeDocument) return writeInItsCharset(text, out, log);
    // A body alone has no charset tag to agree with, so it is left in UTF-8.
    keepBodyContent(text);
    out.appendSb(text);
}

// The name that the part brings, without directories, or one made for it
std::string MhtmlUnpack::uniqueName(const MimeMessage2& part, LogBase& log) {
    StringBuffer name(part.getName());
    if (name.isEmpty()) {
        part.header().getMimeFieldUtf8("Content-Location", name);
        name.chopAtFirstChar('#');
        name.chopAtFirstChar('?');
        if (name.beginsWithNoCase("cid:")) name.clear();  // browsers give such ones to what had no address
    }
    auto tidy = [&] {
        // Encoded words are decoded first, because they may hold slashes or NULs that the next
        // steps have to see.
        name.decodeMimeWordsIfPresent(log);
        name.removeCharOccurrences(0);
        name.stripDirectory();
        name.trim();
        return !name.isEmpty() && !name.equals(".") && !name.equals("..");
    };
    if (!tidy()) {
        name.setString(part.getFilename());
        if (!tidy()) {
            // The counter is shared by all objects, so made-up names go on counting from one run
            // to the next. A part of type "image/png" may become "qvContent_1.png".
            static std::atomic<int> lastNumber{0};
            std::string_view type = part.getContentType().view();
            const size_t slash = type.find('/');
            name.setString("qvContent_" + std::to_string(++lastNumber) + ".");
            name.append(slash == type.npos ? "dat" : type.substr(slash + 1));
            name.replaceChar('/', '_');
        }
    }
    std::string whole(namePrefix.view());
    whole += name.view();
    for (char& c : whole)
        if (c == '*' || c == '?') c = '_';
    // Shortening comes before the check for duplicates, as it can make two different names equal.
    whole = FileSys::shortenName(whole);
    // "a.tar.gz", "a_1.tar.gz"
    const size_t dot = std::min(whole.find('.', namePrefix.getSizeUtf8()), whole.size());
    std::string unique = whole;
    // One counter serves all names: two "a.png" and two "b.png" become "a.png", "a_1.png", "b.png"
    // and "b_2.png".
    while (!m_taken.insert(unique).second)
        unique = whole.substr(0, dot) + '_' + std::to_string(++m_lastNumber) + whole.substr(dot);
    return unique;
}

std::string MhtmlUnpack::urlOf(const std::string& name) const {
    std::string url;
    if (!partsUrl.isEmpty()) {
        // This is a URL already and isn't escaped again, while the directories below are paths and
        // are: "img#1" becomes "img%231/".
        url = partsUrl.equalsUtf8(".") ? "" : partsUrl.view();
        std::replace(url.begin(), url.end(), '\\', '/');
    } else if (!relativeUrls) {
        XString path;
        FileSys::getFullPathname(m_folder, path);
        appendUrlName(path.view(), url);
    } else if (!isHere(partsDir)) {
        appendUrlName(partsDir.view(), url);
    }
    if (!url.empty() && !url.ends_with('/')) url += '/';
    appendUrlName(name, url);
    return url;
}

// False when it has none.
bool MhtmlUnpack::placeOf(const PartLink& part, XString& path, LogBase& log) const {
    // The names are free of directories and differ from each other by now, so they need no further
    // check.
    if (rewriteHtml) {
        FileSys::combinePaths(m_folder, part.filename, path);
        return true;
    }
    StringBuffer location;
    part.part->header().getMimeFieldUtf8("Content-Location", location);
    location.trim();
    for (const char* scheme : {"http://", "https://", "file:/"}) {
        if (!location.beginsWithNoCase(scheme)) continue;
        log.LogError("Cannot unpack in this mode when Content-Location contains URLs.");
        return fail(log, "content location is empty.");
    }
    log.LogDataSb("content-location", location);
    // Relative ones stand below this in documents that browsers shall open (RFC 2557).
    constexpr std::string_view ownRoot = "thismessage:/";
    if (location.beginsWithNoCase(ownRoot)) location.removeChunk(0, ownRoot.size());
    // The cuts come before the decoding, so that an escaped "?" stays in the name: "a%3Fb.png"
    // becomes "a_b.png".
    location.chopAtFirstChar('#');
    location.chopAtFirstChar('?');
    ContentCoding::urlDecodePath(location);
    location.replaceChar('*', '_');
    location.replaceChar('?', '_');
    // Backslashes are turned before the leading slashes go, so both kinds are removed there.
    location.replaceChar('\\', '/');
    while (location.charAt(0) == '/') location.removeChunk(0, 1);
    if (location.isEmpty()) return fail(log, "content location is empty.");
    // This comes after the decoding, which may bring out a ".." that was escaped.
    if (!FileSys::combineInside(unpackDir, location, path))
        return fail(log, "Content-Location leads out of the unpack directory.");
    XString page, own;
    FileSys::resolvePath(unpackDir, htmlFilename, page);
    // Full paths are compared, since one file can be spelled in several ways. The page is written
    // after the parts and would replace a part in the same file.
    FileSys::getFullPathname(page, page);
    FileSys::getFullPathname(path, own);
    return !writeHtmlFile || own.view() != page.view() ||
           fail(log, "Content-Location is the name of the HTML file. Choose another one for that.");
}

}  // namespace quarvel
