#pragma once

#include "http/api/HttpBase.h"
#include "mail/mht/Mhtml.h"
#include "net/transport/Turn.h"

namespace quarvel {

class MhtmlUnpack;

// Web pages with all that belongs to them as one document, a web archive (MHT) or a mail (EML), and back.
class ClsMht final : public _clsHttp {
public:
    void keepSettings(KeptSettings& kept) const override { _clsHttp::keepSettings(kept.keep(m_settings)); }
    ClsMht();

    bool GetMHT(const XString& urlOrPath, XString& out, ProgressEvent* progress);
    bool GetEML(const XString& urlOrPath, XString& out, ProgressEvent* progress);
    bool GetAndSaveMHT(const XString& urlOrPath, const XString& path, ProgressEvent* progress);
    bool GetAndSaveEML(const XString& urlOrPath, const XString& path, ProgressEvent* progress);
    bool GetAndZipMHT(const XString& urlOrPath, const XString& entry, const XString& path, ProgressEvent* progress);
    bool GetAndZipEML(const XString& urlOrPath, const XString& entry, const XString& path, ProgressEvent* progress);
    bool HtmlToMHT(const XString& html, XString& out, ProgressEvent* progress);
    bool HtmlToEML(const XString& html, XString& out, ProgressEvent* progress);
    bool HtmlToMHTFile(const XString& html, const XString& path, ProgressEvent* progress);
    bool HtmlToEMLFile(const XString& html, const XString& path, ProgressEvent* progress);
    bool UnpackMHT(const XString& pathOrMht, const XString& directory, const XString& htmlFilename,
                   const XString& partsDir);
    bool UnpackMHTString(const XString& mht, const XString& directory, const XString& htmlFilename,
                         const XString& partsDir);

    void AddCustomHeader(const XString& name, const XString& value);
    void RemoveCustomHeader(const XString& name);
    void ClearCustomHeaders();
    void AddExternalStyleSheet(const XString& urlOrPath) { add(&Settings::styleSheets, urlOrPath); }
    void ExcludeImagesMatching(const XString& pattern) { add(&Settings::excludedImages, pattern); }
    void RestoreDefaults();

    // The settings of captures by name: mht.setting<&CaptureSettings::useCids>()
    template <auto field>
    auto setting() const {
        return m_settings.read([](const Settings& settings) { return settings.*field; });
    }
    template <auto field, class Value>
    void setSetting(const Value& value) {
        m_settings.change([&](Settings& settings) { settings.*field = value; });
    }
    bool get_EmbedImages() const { return setting<&Settings::embedImages>(); }
    void put_EmbedImages(bool embed) { setSetting<&Settings::embedImages>(embed); }
    bool get_EmbedLocalOnly() const { return setting<&Settings::embedLocalOnly>(); }
    void put_EmbedLocalOnly(bool only) { setSetting<&Settings::embedLocalOnly>(only); }
    bool get_NoScripts() const { return setting<&Settings::noScripts>(); }
    void put_NoScripts(bool none) { setSetting<&Settings::noScripts>(none); }
    bool get_PreferMHTScripts() const { return setting<&Settings::preferScripts>(); }
    void put_PreferMHTScripts(bool prefer) { setSetting<&Settings::preferScripts>(prefer); }
    bool get_UseCids() const { return setting<&Settings::useCids>(); }
    void put_UseCids(bool use) { setSetting<&Settings::useCids>(use); }
    bool get_UseFilename() const { return setting<&Settings::useFilename>(); }
    void put_UseFilename(bool use) { setSetting<&Settings::useFilename>(use); }
    bool get_UseInline() const { return setting<&Settings::useInline>(); }
    void put_UseInline(bool use) { setSetting<&Settings::useInline>(use); }
    bool get_DebugTagCleaning() const { return setting<&Settings::logTags>(); }
    void put_DebugTagCleaning(bool log) { setSetting<&Settings::logTags>(log); }
    void get_DebugHtmlBefore(XString& out) const { out = setting<&Settings::debugHtmlBefore>(); }
    void put_DebugHtmlBefore(const XString& path) { setSetting<&Settings::debugHtmlBefore>(path); }
    void get_DebugHtmlAfter(XString& out) const { out = setting<&Settings::debugHtmlAfter>(); }
    void put_DebugHtmlAfter(const XString& path) { setSetting<&Settings::debugHtmlAfter>(path); }

    void get_BaseUrl(XString& out) const { out = setting<&Settings::baseUrl>(); }
    void put_BaseUrl(const XString& url);
    void get_Proxy(XString& out) const { out = setting<&Settings::proxy>(); }
    void put_Proxy(const XString& hostAndPort);
    bool get_UnpackDirect() const { return setting<&Settings::unpackDirect>(); }
    void put_UnpackDirect(bool direct) { setSetting<&Settings::unpackDirect>(direct); }
    bool get_UnpackUseRelPaths() const { return setting<&Settings::unpackUseRelPaths>(); }
    void put_UnpackUseRelPaths(bool use) { setSetting<&Settings::unpackUseRelPaths>(use); }

    bool get_NtlmAuth() const;
    void put_NtlmAuth(bool ntlm);
    bool get_IgnoreMustRevalidate() const;
    void put_IgnoreMustRevalidate(bool ignore);
    bool get_IgnoreNoCache() const;
    void put_IgnoreNoCache(bool ignore);

private:
    struct Settings : CaptureSettings {
        XString baseUrl, proxy;
        bool unpackDirect = false, unpackUseRelPaths = true;
    };
    class Web;
    class Capture;

    void add(std::vector<StringBuffer> CaptureSettings::*list, const XString& text) {
        m_settings.change([&](Settings& settings) { (settings.*list).emplace_back(text); });
    }
    bool save(TextView method, bool isMht, const XString& urlOrPath, const XString& path, ProgressEvent* progress);
    bool zip(TextView method, bool isMht, const XString& urlOrPath, const XString& entry, const XString& path,
             ProgressEvent* progress);
    bool prepareUnpack(MhtmlUnpack& unpack, const XString& directory, const XString& htmlFilename,
                       const XString& partsDir, LogBase& log) const;

    Guarded<Settings> m_settings;
    TurnLine m_turn;  // one capture at a time
};

}  // namespace quarvel
