#pragma once

#include "core/ClsBase.h"
#include "xmldsig/XmlSigner.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsPrivateKey;
class ClsStringBuilder;

// Makes XML signatures. References, objects and namespaces that were added serve every later call.
class ClsXmlDSigGen final : public ClsBase {
public:
    using Settings = XmlSignerSettings;

    template <std::string Settings::*field>
    void get_Text(XString& out) const {
        m_settings.read([&](const Settings& settings) { out.setFromUtf8(settings.*field); });
    }
    template <std::string Settings::*field>
    void put_Text(const XString& text) {
        m_settings.change([&](Settings& settings) { settings.*field = text.view(); });
    }
    template <std::string Settings::*field>
    void put_Trimmed(const XString& text) {
        XString trimmed(text);
        trimmed.trim2();
        put_Text<field>(trimmed);
    }
    int get_SigLocationMod() const {
        return m_settings.read([](const Settings& settings) { return settings.sigLocationMod; });
    }
    void put_SigLocationMod(int mode) {
        m_settings.change([&](Settings& settings) { settings.sigLocationMod = mode < 0 || mode > 2 ? 0 : mode; });
    }
    void put_CustomKeyInfoXml(const XString& xml);

    bool AddSameDocRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                       const XString& prefixList, const XString& refType);
    bool AddObjectRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                      const XString& prefixList, const XString& refType);
    bool AddEnvelopedRef(const XString& id, ClsStringBuilder& content, const XString& digestMethod,
                         const XString& canonMethod, const XString& refType);
    bool AddExternalBinaryRef(const XString& uri, ClsBinData& data, const XString& digestMethod,
                              const XString& refType);
    bool AddExternalFileRef(const XString& uri, const XString& path, const XString& digestMethod,
                            const XString& refType);
    bool AddExternalTextRef(const XString& uri, ClsStringBuilder& content, const XString& charset, bool includeBom,
                            const XString& digestMethod, const XString& refType);
    bool AddExternalXmlRef(const XString& uri, ClsStringBuilder& content, const XString& digestMethod,
                           const XString& canonMethod, const XString& refType);
    bool AddObject(const XString& id, const XString& content, const XString& mimeType, const XString& encoding);
    bool AddSignatureNamespace(const XString& prefix, const XString& uri);
    bool SetRefIdAttr(const XString& uri, const XString& id);

    bool SetPrivateKey(ClsPrivateKey& key);
    bool SetX509Cert(ClsCert& cert, bool usePrivateKey);
    bool SetHmacKey(const XBurnAfterUsing& key, const XString& encoding);

    bool CreateXmlDSig(const XString& xml, XString& out);
    bool CreateXmlDSigSb(ClsStringBuilder& xml);
    bool ConstructSignedInfo(ClsStringBuilder& xml, XString& out);

private:
    bool addReference(SignerReference reference);
    bool addExternal(SignerReference reference, LogBase& log);
    using Sign = bool (*)(std::string_view document, Settings& settings, std::string& out, LogBase& log);
    bool run(Sign sign, std::string_view document, std::string& out, LogBase& log);
    bool setX509Cert(ClsCert& cert, bool usePrivateKey, LogBase& log);

    Guarded<Settings> m_settings;
};

}  // namespace quarvel
