#include "mail/api/Mht.h"

#include <optional>

#include "archive/zip/BasicZip.h"
#include "core/Ascii.h"
#include "io/FileSys.h"
#include "mail/mht/MhtmlUnpack.h"
#include "net/transport/api/PeerCall.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

namespace quarvel {

namespace {

bool isWebUrl(TextView text) {
    return equalIgnoringCase(text.view().substr(0, 5), "http:") ||
           equalIgnoringCase(text.view().substr(0, 6), "https:");
}

// "file:///home/a.html" and "file:///C:/a.html" name files, "%20" in them a blank, unless a file is really called so.
XString withoutFileScheme(const XString& urlOrPath) {
    std::string_view text = urlOrPath.view();
    constexpr std::string_view small = "file:///", large = "FILE:///";
    const bool isFileUrl = text.starts_with(small) || text.starts_with(large);
    if (isFileUrl) {
        const bool hasDrive = text.size() > small.size() + 1 && text[small.size() + 1] == ':';
        text.remove_prefix(small.size() - !hasDrive);
    }
    XString path(text);
    path.trim2();
    LogNull silent;
    if (isFileUrl && !FileSys::fileExists(path, nullptr, silent)) ContentCoding::urlDecodePath(path.getUtf8SbRw());
    return path;
}

bool isPathWithoutQuery(const XString& path, LogBase& log) {
    return path.view().find('?') == std::string_view::npos ||
           fail(log, "Windows does not allow filenames containing a question mark.");
}

}  // namespace

ClsMht::ClsMht() {
    put_UncommonOptions("TlsAllowSniLocalhost");
    m_options.change([](HttpControl& options) {
        LogNull log;
        options.keepsPlus = true;
        MimeHeader& headers = options.defaultHeaders;
        headers.replaceMimeFieldUtf8(
            "User-Agent", "Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:91.0) Gecko/20100101 Firefox/91.0", log);
        static constexpr std::pair<const char*, const char*> others[] = {
            {"Accept-Language", "en-US,en;q=0.5"}, {"Connection", "keep-alive"}, {"Upgrade-Insecure-Requests", "1"}};
        for (auto& [name, value] : others)
            if (!headers.hasField(name)) headers.appendMimeField(name, value, log);
        options.cookieDir.setString("memory");
        options.allowCookieResponseCaching = true;
        options.cacheControl.updateCache = options.cacheControl.fetchFromCache = false;
        options.maxUrlLen = 1024;
    });
}

// What a capture fetches, with options of its own: nothing that is made for one document reaches the next.
class ClsMht::Web final : public CaptureSource {
public:
    Web(ClsMht& mht, const PeerCall& call, TextView pageOrBase)
        : m_mht(mht), m_options(mht.m_options.snapshot()), m_connection(mht.settings()), m_io(call.io) {
        if (!isWebUrl(pageOrBase)) return;
        LogNull log;
        UrlObject url;
        QuarvelUrl::crackUrl(pageOrBase, url);
        m_options.takeCredentials(url, log);
        // Any site that lends an image may ask for a login.
        if (m_options.loginHost.isEmpty()) m_options.loginHost.setStringSb(url.host);
    }

    bool fetch(TextView url, bool isPage, Answer& out, LogBase& log) override {
        const std::string shown = QuarvelUrl::forLog(url);
        if (m_io.monitor()) m_io.monitor()->progressInfo("DownloadingUrl", shown.c_str());
        log.LogData("fetching_mht_url", shown);
        HttpControl options = m_options;
        UrlObject parts;
        QuarvelUrl::crackUrl(url, parts);
        options.takeCredentials(parts, log);
        if (isPage) options.cacheControl.fetchFromCache = false;
        if (options.cache->getNumRoots() > 0) options.cacheControl.updateCache = true;
        HttpResult result;
        // Of a hundred images, only the outcome is told.
        std::optional<SilentLog> silent;
        if (!isPage && !log.isVerbose()) silent.emplace(log);
        const bool success =
            m_mht.m_client.quickRequest("GET", url, out.bytes, result, options, m_connection, m_io, log);
        silent.reset();
        if (result.status()) log.LogDataLong("HttpResponseCode", result.status());
        result.response.getCharset(out.charset);
        result.response.getField("Content-Type", out.contentType);
        out.contentType.chopAtFirstChar(';');
        out.contentType.trim();
        if (result.wasRedirected) out.redirectedTo.setStringSb(result.finalRedirectUrl);
        return success && result.status() >= 200 && result.status() <= 299;
    }
    bool isAborted(LogBase& log) const override { return m_io.monitor() && m_io.monitor()->abortCheck(log); }

private:
    ClsMht& m_mht;
    HttpControl m_options;
    const ConnectionSettings m_connection;
    const SocketParams& m_io;
};

// The frame of what makes a document.
class ClsMht::Capture : public PeerCall {
public:
    Capture(ClsMht& mht, TextView method, ProgressEvent* progress, bool isMht)
        : PeerCall(mht, method, progress), m_mht(mht), m_settings(mht.m_settings.snapshot()) {
        m_settings.isMht = isMht;
        if (!isMht) m_settings.preferScripts = false;
        LogContextExitor context(log(), "propSettings");
        log().LogDataLong("EmbedLocalOnly", m_settings.embedLocalOnly);
        log().LogDataLong("EmbedImages", m_settings.embedImages);
        log().LogDataLong("UseCids", m_settings.useCids);
        log().LogDataLong("UseFilename", m_settings.useFilename);
        log().LogDataLong("UseInline", m_settings.useInline);
        log().LogDataLong("NoScripts", m_settings.noScripts);
        log().LogData("BaseUrl", QuarvelUrl::forLog(m_settings.baseUrl));
    }

    void markUnsent() { m_settings.isUnsent = !m_settings.isMht; }

    bool get(const XString& urlOrPath, StringBuffer& out) {
        if (!takeTurn(m_mht.m_turn)) return false;
        const XString target = withoutFileScheme(urlOrPath);
        const bool isWeb = isWebUrl(target);
        Web web(m_mht, *this, isWeb ? target : m_settings.baseUrl);
        Mhtml mhtml(m_settings, web);
        return isWeb ? mhtml.convertUrl(target, out, log()) : mhtml.convertFile(target, m_settings.baseUrl, out, log());
    }
    bool convert(const XString& html, StringBuffer& out) {
        if (!takeTurn(m_mht.m_turn)) return false;
        Web web(m_mht, *this, m_settings.baseUrl);
        return Mhtml(m_settings, web).convertHtml(html, m_settings.baseUrl, out, log());
    }
    bool save(const XString& path, const StringBuffer& document) {
        return FileSys::writeFileX(path, document.getString(), document.getSize(), log());
    }

private:
    ClsMht& m_mht;
    Settings m_settings;
};

// Captures

bool ClsMht::GetMHT(const XString& urlOrPath, XString& out, ProgressEvent* progress) {
    Capture capture(*this, "GetMHT", progress, true);
    StringBuffer document;
    return capture.finish(capture.get(urlOrPath, document) && out.takeUtf8Sb(document));
}

bool ClsMht::GetEML(const XString& urlOrPath, XString& out, ProgressEvent* progress) {
    Capture capture(*this, "GetEML", progress, false);
    capture.markUnsent();
    capture.log().LogData("UrlOrFilename", QuarvelUrl::forLog(urlOrPath));
    StringBuffer document;
    return capture.finish(capture.get(urlOrPath, document) && out.takeUtf8Sb(document));
}

bool ClsMht::GetAndSaveMHT(const XString& urlOrPath, const XString& path, ProgressEvent* progress) {
    return save("GetAndSaveMHT", true, urlOrPath, path, progress);
}

bool ClsMht::GetAndSaveEML(const XString& urlOrPath, const XString& path, ProgressEvent* progress) {
    return save("GetAndSaveEML", false, urlOrPath, path, progress);
}

bool ClsMht::save(TextView method, bool isMht, const XString& urlOrPath, const XString& path, ProgressEvent* progress) {
    Capture capture(*this, method, progress, isMht);
    capture.markUnsent();
    capture.log().LogData("url", QuarvelUrl::forLog(urlOrPath));
    capture.log().LogDataX("filename", path);
    StringBuffer document;
    return capture.finish(isPathWithoutQuery(path, capture.log()) && capture.get(urlOrPath, document) &&
                          capture.save(path, document));
}

bool ClsMht::GetAndZipMHT(const XString& urlOrPath, const XString& entry, const XString& path,
                          ProgressEvent* progress) {
    return zip("GetAndZipMHT", true, urlOrPath, entry, path, progress);
}

bool ClsMht::GetAndZipEML(const XString& urlOrPath, const XString& entry, const XString& path,
                          ProgressEvent* progress) {
    return zip("GetAndZipEML", false, urlOrPath, entry, path, progress);
}

bool ClsMht::zip(TextView method, bool isMht, const XString& urlOrPath, const XString& entry, const XString& path,
                 ProgressEvent* progress) {
    Capture capture(*this, method, progress, isMht);
    _qvLogger& log = capture.log();
    if (!isPathWithoutQuery(path, log)) return capture.finish(false);
    log.LogData("url", QuarvelUrl::forLog(urlOrPath));
    log.LogDataX("zipEntryFilename", entry);
    log.LogDataX("zipFilename", path);
    // Whatever else a file holds isn't to be lost.
    BasicZip archive;
    LogNull silent;
    bool isKnown = false;
    const bool isNew =
        !FileSys::fileExists(path, nullptr, silent) || (FileSys::fileSize64(path, isKnown, silent) == 0 && isKnown);
    if (isNew) {
        archive.setZipPath(path);
    } else if (!archive.openZipFile(path, capture.io, log)) {
        log.LogError("Failed to open or create Zip file");
        log.LogDataX("zip_filename", path);
        return capture.finish(false);
    }
    StringBuffer document;
    if (!capture.get(urlOrPath, document)) return capture.finish(false);
    const auto* bytes = reinterpret_cast<const uint8_t*>(document.getString());
    if (!archive.appendData(entry, {bytes, document.getSize()}, log)) {
        log.LogError("Failed to append data to Zip");
        return capture.finish(false);
    }
    return capture.finish(archive.writeZipFile(capture.io, log));
}

bool ClsMht::HtmlToMHT(const XString& html, XString& out, ProgressEvent* progress) {
    Capture capture(*this, "HtmlToMHT", progress, true);
    StringBuffer document;
    return capture.finish(capture.convert(html, document) && out.takeUtf8Sb(document));
}

bool ClsMht::HtmlToEML(const XString& html, XString& out, ProgressEvent* progress) {
    Capture capture(*this, "HtmlToEML", progress, false);
    capture.markUnsent();
    StringBuffer document;
    return capture.finish(capture.convert(html, document) && out.takeUtf8Sb(document));
}

bool ClsMht::HtmlToMHTFile(const XString& html, const XString& path, ProgressEvent* progress) {
    Capture capture(*this, "HtmlToMHTFile", progress, true);
    StringBuffer document;
    return capture.finish(capture.convert(html, document) && capture.save(path, document));
}

bool ClsMht::HtmlToEMLFile(const XString& html, const XString& path, ProgressEvent* progress) {
    Capture capture(*this, "HtmlToEMLFile", progress, false);
    capture.markUnsent();
    StringBuffer document;
    return capture.finish(capture.convert(html, document) && capture.save(path, document));
}

// Unpacking

bool ClsMht::prepareUnpack(MhtmlUnpack& unpack, const XString& directory, const XString& htmlFilename,
                           const XString& partsDir, LogBase& log) const {
    log.LogDataX("UnpackDir", directory);
    log.LogDataX("HtmlFilename", htmlFilename);
    log.LogDataX("PartsDir", partsDir);
    if (htmlFilename.isEmpty()) return fail(log, "HTML filename parameter is empty.");
    const Settings settings = m_settings.snapshot();
    unpack.unpackDir = directory.isEmpty() ? XString(".") : directory;
    unpack.htmlFilename = htmlFilename;
    unpack.partsDir = partsDir.isEmpty() ? XString("html_parts") : partsDir;
    unpack.relativeUrls = settings.unpackUseRelPaths;
    unpack.rewriteHtml = !settings.unpackDirect;
    return true;
}

bool ClsMht::UnpackMHT(const XString& pathOrMht, const XString& directory, const XString& htmlFilename,
                       const XString& partsDir) {
    constexpr size_t longestPath = 512;
    if (pathOrMht.getSizeUtf8() > longestPath) return UnpackMHTString(pathOrMht, directory, htmlFilename, partsDir);
    MethodFrame frame(*this, "UnpackMHT");
    _qvLogger& log = frame.log();
    log.LogDataLong("UnpackUseRelPaths", get_UnpackUseRelPaths());
    log.LogDataX("MhtFilename", pathOrMht);
    MhtmlUnpack unpack;
    if (pathOrMht.isEmpty()) return frame.finish(fail(log, "MHT path parameter is empty."));
    return frame.finish(prepareUnpack(unpack, directory, htmlFilename, partsDir, log) &&
                        unpack.unpackFile(pathOrMht, log));
}

bool ClsMht::UnpackMHTString(const XString& mht, const XString& directory, const XString& htmlFilename,
                             const XString& partsDir) {
    MethodFrame frame(*this, "UnpackMHTString");
    _qvLogger& log = frame.log();
    log.LogDataLong("UnpackUseRelPaths", get_UnpackUseRelPaths());
    if (mht.isEmpty()) return frame.finish(fail(log, "MHT String is empty"));
    log.LogDataLong("MhtStringLen", int64_t(mht.getSizeUtf8()));
    MhtmlUnpack unpack;
    return frame.finish(prepareUnpack(unpack, directory, htmlFilename, partsDir, log) && unpack.unpackText(mht, log));
}

// Settings

void ClsMht::AddCustomHeader(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddCustomHeader", MethodFrame::brief);
    StringBuffer field(name);
    field.trim();
    if (field.isEmpty() || field.equalsNoCase("Content-Length") || field.equalsNoCase("Authorization")) return;
    const bool isSingle = field.equalsNoCase("Accept-Language") || field.equalsNoCase("User-Agent");
    m_options.change([&](HttpControl& options) {
        isSingle ? options.defaultHeaders.replaceMimeFieldUtf8(field, value, frame.log())
                 : options.defaultHeaders.appendMimeField(field, value, frame.log());
    });
}

void ClsMht::RemoveCustomHeader(const XString& name) {
    m_options.change([&](HttpControl& options) { options.defaultHeaders.removeMimeField(name, true); });
}

void ClsMht::ClearCustomHeaders() {
    m_options.change([&](HttpControl& options) { options.defaultHeaders.clear(); });
}

void ClsMht::RestoreDefaults() {
    m_settings.change([](Settings& settings) {
        settings.preferScripts = settings.embedImages = true;
        settings.noScripts = settings.embedLocalOnly = false;
        settings.styleSheets.clear();
        settings.excludedImages.clear();
    });
}

void ClsMht::put_BaseUrl(const XString& url) {
    StringBuffer text(url);
    text.trim();
    text.chopAtFirstChar('#');
    text.chopAtFirstChar('?');
    setSetting<&Settings::baseUrl>(XString(text));
}

void ClsMht::put_Proxy(const XString& hostAndPort) {
    setSetting<&Settings::proxy>(hostAndPort);
    const std::string_view text = hostAndPort.view();
    const size_t colon = text.find(':');
    const int port = colon == text.npos ? 0 : StringBuffer(text.substr(colon + 1)).intValue();
    put_HttpProxyHostname(XString(text.substr(0, colon)));
    put_HttpProxyPort(port > 0 ? port : 80);
}

bool ClsMht::get_NtlmAuth() const {
    return m_options.read([](const HttpControl& options) { return options.authMethod.equals("ntlm"); });
}
void ClsMht::put_NtlmAuth(bool ntlm) {
    m_options.change([&](HttpControl& options) { options.authMethod.setString(ntlm ? "ntlm" : ""); });
}

bool ClsMht::get_IgnoreMustRevalidate() const {
    return m_options.read([](const HttpControl& options) { return options.cacheControl.ignoreMustRevalidate; });
}
void ClsMht::put_IgnoreMustRevalidate(bool ignore) {
    m_options.change([&](HttpControl& options) { options.cacheControl.ignoreMustRevalidate = ignore; });
}

bool ClsMht::get_IgnoreNoCache() const {
    return m_options.read([](const HttpControl& options) { return options.cacheControl.ignoreNoCache; });
}
void ClsMht::put_IgnoreNoCache(bool ignore) {
    m_options.change([&](HttpControl& options) { options.cacheControl.ignoreNoCache = ignore; });
}

}  // namespace quarvel
