// The HTML text with its images: in itself, as files, as a web archive.

#include "core/MethodFrame.h"
#include "io/EnsureDir.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "mail/api/Email.h"
#include "mail/email/InlineImages.h"
#include "mail/mht/MhtmlUnpack.h"

namespace quarvel {

namespace {

XString trimmed(const XString& text) {
    XString result(text);
    result.trim2();
    return result;
}

// The mail's text for a web page, whatever kind of text it is
void getTextAsHtml(Email2& mail, StringBuffer& out, LogBase& log) {
    if (!getPlainTextBody(mail.root(), out, log)) {
        out.append(getLeaf(mail.root()).getBodyDb().text());
        out.replaceChar(0, ' ');
    }
    out.encodeXmlSpecialKeepEntities();
}

// For a page on a web server. A whole one is written, a part of one goes to the output.
struct WebPage {
    const XString prefix, saveDir, urlPath;
    const bool cleanFiles;

    WebPage(const XString& prefix, const XString& saveDir, const XString& urlPath, bool cleanFiles)
        : prefix(trimmed(prefix)), saveDir(trimmed(saveDir)), urlPath(trimmed(urlPath)), cleanFiles(cleanFiles) {}

    bool unpack(Email2& mail, DataBuffer* part, LogBase& log) const {
        log.LogDataX("prefix", prefix);
        log.LogDataX("saveDir", saveDir);
        log.LogDataX("urlPath", urlPath);
        log.LogDataBool("cleanFiles", cleanFiles);
        if (saveDir.isEmpty()) return fail(log, "No save directory");
        if (cleanFiles) {
            XString pattern;
            FileSys::combinePaths(saveDir, std::string(prefix.view()) + "*.*", pattern);
            log.LogDataX("deletePattern", pattern);
            FileSys::deleteMatching(pattern, false, log);
        }
        const std::string filename = std::string(prefix.view()) + "Email.html";
        if (findAlternative(mail.root(), "text/html")) {
            MhtmlUnpack unpacker;
            unpacker.unpackDir = saveDir;
            unpacker.htmlFilename.setFromUtf8(filename);
            unpacker.partsUrl = urlPath;
            unpacker.namePrefix = prefix;
            unpacker.writeHtmlFile = unpacker.keepWholeDocument = !part;
            return unpacker.unpackMessage(mail.root(), part, log) || fail(log, "Unpack failed.");
        }
        StringBuffer text;
        getTextAsHtml(mail, text, log);
        if (part) return part->appendStr("<pre>") && part->appendSb(text) && part->appendStr("</pre>");
        StringBuffer page(
            "<html><head><meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\" /></head><body><pre>");
        page.append2(text, "</pre></body></html>");
        XString path;
        FileSys::combinePaths(saveDir, filename, path);
        return ensureFileUtf8(path, log) && page.saveToFile(path, &log);
    }
};

}  // namespace

bool ClsEmail::get_UnpackUseRelPaths() const { return setting(&Settings::unpackUseRelPaths); }
void ClsEmail::put_UnpackUseRelPaths(bool relative) {
    m_settings.change([&](auto& settings) { settings.unpackUseRelPaths = relative; });
}

bool ClsEmail::ConvertInlineImages() {
    MethodFrame frame(*this, "ConvertInlineImages");
    int numMoved;
    const bool success = moveInlineImages(getEmail2(), numMoved, frame.log());
    frame.log().LogDataLong("numImagesMoved", numMoved);
    return frame.finish(success);
}

bool ClsEmail::UnpackHtml(const XString& unpackDir, const XString& htmlFilename, const XString& partsSubdir) {
    MethodFrame frame(*this, "UnpackHtml");
    LogBase& log = frame.log();
    MhtmlUnpack unpacker;
    unpacker.unpackDir = unpackDir;
    unpacker.partsDir = partsSubdir;
    for (XString* directory : {&unpacker.unpackDir, &unpacker.partsDir}) {
        directory->removeDoubleQuotes();
        directory->trim2();
    }
    unpacker.htmlFilename = trimmed(htmlFilename);
    unpacker.relativeUrls = get_UnpackUseRelPaths();
    log.LogDataX("unpackDir", unpacker.unpackDir);
    log.LogDataX("htmlFilename", unpacker.htmlFilename);
    log.LogDataX("partsDir", unpacker.partsDir);
    log.LogDataBool("useRelativePaths", unpacker.relativeUrls);
    if (!findAlternative(m_mail->root(), "text/html"))
        return frame.finish(fail(log, "This email does not have an HTML body!"));
    if (unpacker.htmlFilename.isEmpty()) return frame.finish(fail(log, "HTML filename argument is empty."));
    if (unpacker.partsDir.isEmpty()) unpacker.partsDir.setFromUtf8("html_parts");
    return frame.finish(unpacker.unpackMessage(m_mail->root(), nullptr, log));
}

bool ClsEmail::AspUnpack(const XString& prefix, const XString& saveDir, const XString& urlPath, bool cleanFiles) {
    MethodFrame frame(*this, "AspUnpack");
    return frame.finish(WebPage(prefix, saveDir, urlPath, cleanFiles).unpack(*m_mail, nullptr, frame.log()));
}

bool ClsEmail::AspUnpack2(const XString& prefix, const XString& saveDir, const XString& urlPath, bool cleanFiles,
                          DataBuffer& html) {
    MethodFrame frame(*this, "AspUnpack2");
    return frame.finish(WebPage(prefix, saveDir, urlPath, cleanFiles).unpack(*m_mail, &html, frame.log()));
}

bool ClsEmail::CreateTempMht(const XString& path, XString& writtenPath) {
    MethodFrame frame(*this, "CreateTempMht");
    LogBase& log = frame.log();
    log.LogDataX("inPath", path);
    XString target(path);
    if (path.isEmpty() && !FileSys::getTempFilenameInTempDir("tmpMht.mht", target, log))
        return frame.finish(fail(log, "Failed to get temp path for MHT"));
    StringBuffer html;
    getHtmlBody(m_mail->root(), html, log);
    DataBuffer mime;
    m_mail->cloneToMht2(html, log)->getMimeDb(mime, nullptr, log);
    log.LogDataX("outPath", target);
    // Everybody can look into the directory for temporary files.
    if (!(path.isEmpty() ? writeSecretFile(target, mime.bytes(), log) : FileSys::writeFileDb(target, mime, log)))
        return frame.finish(false);
    writtenPath.takeX(target);
    return frame.finish(true);
}

}  // namespace quarvel
