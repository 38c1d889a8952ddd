#include <algorithm>

#include "crypto/hash/HashDispatch.h"
#include "io/DateParser.h"
#include "pki/cms/SignedAttributes.h"
#include "xml/api/Xml.h"
#include "xmldsig/SigningProfile.h"
#include "xmldsig/XmlSax.h"

namespace quarvel {

namespace {

// Whether the markup is one element whose tags match.
class OneElement final : public XmlSax {
public:
    bool holds(std::string_view text, bool isDocument) {
        LogNull quiet;
        m_text = text;
        saxParse(text, quiet);
        constexpr std::string_view blanks = " \t\r\n";
        return m_numRoots == 1 && m_end != 0 && m_matches &&
               (isDocument || (text.substr(0, m_start).find_first_not_of(blanks) == text.npos &&
                               text.find_first_not_of(blanks, m_end) == text.npos));
    }

private:
    bool startElement(const Element& element) override {
        if (element.depth == 0) {
            ++m_numRoots;
            m_start = element.start;
            if (element.tag.isEmptyElement) m_end = element.tagEnd;
        }
        if (!element.tag.isEmptyElement) m_open.push_back(element.tag.qname);
        return true;
    }
    bool endElement(const End& end) override {
        std::string_view name = m_text.substr(end.start + 2, end.end - end.start - 3);
        name = name.substr(0, name.find_last_not_of(" \t\r\n") + 1);
        m_matches &= name == m_open.back();
        m_open.pop_back();
        if (end.depth == 0) m_end = end.end;
        return m_matches;
    }

    std::string_view m_text;
    std::vector<std::string_view> m_open;
    size_t m_start = 0, m_end = 0;
    int m_numRoots = 0;
    bool m_matches = true;
};

std::string digestByMethodName(const DataBuffer& data, const StringBuffer& method, LogBase& log) {
    static constexpr std::pair<const char*, int> known[] = {
        {"sha256", HashId::sha256}, {"sha1", HashId::sha1}, {"sha512", HashId::sha512},
        {"sha384", HashId::sha384}, {"md5", HashId::md5},   {"ripemd160", HashId::ripemd160}};
    for (const auto& [name, id] : known) {
        if (!method.containsNoCase(name)) continue;
        DataBuffer digest;
        StringBuffer text;
        doHashToDb(data.getData(), data.getSize(), digest, id);
        digest.encodeDB("base64", text);
        return std::string(text.view());
    }
    // What the program has put there is better than a digest by another method.
    log.LogError("Unsupported digest method");
    log.LogDataSb("digestMethod", method);
    return {};
}

class Properties {
public:
    Properties(ClsXml& xml, const XmlSignerSettings& settings, const SigningProfile& profile, LogBase& log)
        : m_xml(xml), m_settings(settings), m_profile(profile), m_log(log) {}

    void update() {
        if (!m_settings.has("KeepSigningTime")) signingTime();
        certificates("SigningCertificateV2");
        certificates("SigningCertificate");
    }

private:
    Ref<ClsXml> find(const std::string& name) {
        return m_xml.findChildUtf8("*:SignedProperties|*:SignedSignatureProperties|*:" + name);
    }

    // The seconds that follow a keyword
    int64_t adjustment(const char* keyword) const {
        const size_t at = m_settings.behaviors.find(keyword);
        return at == std::string::npos ? 0 : std::max(0, atoi(m_settings.behaviors.c_str() + at + strlen(keyword)));
    }

    void signingTime() {
        const auto element = find("SigningTime");
        if (!element) return;
        m_log.LogInfo("updating SigningTime...");
        const bool isFull = m_profile.isColombiaTax || m_settings.has("FullLocalSigningTime"),
                   isLocal = isFull || m_profile.hasLocalTime || m_settings.has("LocalSigningTime");
        QuarvelSysTime time;
        time.getCurrentGmt();
        time.addSeconds(adjustment("SigningTimeAdjust+") - adjustment("SigningTimeAdjust-"));
        if (isLocal) time.toLocalTime();
        StringBuffer text;
        _qvDateParser::toIso8601(time, isLocal, isFull, text);
        element->setContentUtf8(text);
    }

    // The signer's, and up to three issuers
    std::vector<Ref<Certificate>> chain() {
        std::vector<Ref<Certificate>> found{m_settings.certificate};
        while (found.size() < 4) {
            auto issuer = found.back()->isSelfSigned() ? found.back()
                                                       : m_settings.store->sysCertsFindIssuer(*found.back(), m_log);
            if (!issuer) break;
            found.push_back(std::move(issuer));
        }
        return found;
    }

    void certificates(const std::string& name) {
        const auto list = find(name);
        if (!list) return;
        if (!m_settings.certificate) {
            m_log.LogError("Warning: No certificate for signing has been set.  Cannot update " + name +
                           " XAdES values...");
            return;
        }
        m_log.LogInfo("updating " + name + "...");
        const auto signers = chain();
        for (size_t i = 0; i < signers.size(); ++i)
            if (const auto cert = list->getNthChildWithTagUtf8("*:Cert", int(i))) update(*cert, *signers[i]);
    }

    void update(ClsXml& element, const Certificate& certificate) {
        StringBuffer method;
        const auto methodElement = element.findChildUtf8("*:CertDigest|*:DigestMethod");
        if (methodElement && methodElement->getAttrValueUtf8("Algorithm", method)) {
            DataBuffer der;
            certificate.getDer(der);
            const std::string digest = digestByMethodName(der, method, m_log);
            if (!digest.empty()) setChild(*element.findChildUtf8("*:CertDigest"), "DigestValue", digest);
        }
        if (const auto serial = element.findChildUtf8("*:IssuerSerial")) {
            XString number;
            if (m_profile.hasSerialHex) {
                certificate.getSerialNumber(number, m_log);
                m_profile.isSerialUpperCase ? number.toUpperCase() : number.toLowerCase();
            } else {
                certificate.getSerialDecimal(number, m_log);
            }
            setChild(*serial, "X509IssuerName", nameText(certificate.x509()->issuer(), m_settings, m_profile));
            setChild(*serial, "X509SerialNumber", std::string(number.view()));
        }
        if (const auto serial = element.findChildUtf8("*:IssuerSerialV2")) {
            DataBuffer der;
            StringBuffer text;
            if (const auto node = createIssuerSerial(certificate, m_log)) node->EncodeToDer(der, m_log);
            der.encodeDB("base64", text);
            serial->setContentUtf8(text);
        }
    }

    // A child that is missing gets the prefix of its parent.
    static void setChild(ClsXml& parent, const std::string& name, const std::string& content) {
        if (const auto child = parent.findChildUtf8("*:" + name)) {
            child->setContentUtf8(content);
            return;
        }
        const std::string_view tag = parent.getTagPtr();
        parent.newChild2Utf8(std::string(tag.substr(0, tag.find(':') + 1)) + name, content);
    }

    ClsXml& m_xml;
    const XmlSignerSettings& m_settings;
    const SigningProfile& m_profile;
    LogBase& m_log;
};

}  // namespace

bool isOneElement(std::string_view text, bool isDocument) { return OneElement().holds(text, isDocument); }

bool compactXml(std::string& text, bool withDeclaration, LogBase& log) {
    const auto xml = ClsXml::createNewCls();
    xml->put_EmitXmlDecl(withDeclaration);
    StringBuffer out;
    if (!xml->loadXmlSb(StringBuffer(text), true, log) || !xml->emitXmlSb(true, out, log)) return false;
    text = out.view();
    return true;
}

bool xadesSubstitute(XmlSignerSettings& settings, const SigningProfile& profile, LogBase& log) {
    const bool isCompact = settings.isCompact || settings.has("CompactSignedXml");
    for (SignerObject& object : settings.objects) {
        LogContextExitor context(log, "xadesSubstitute");
        std::string& content = object.content;
        const bool hasProperties = content.find("QualifyingProperties") != content.npos;
        const size_t first = content.find_first_not_of(" \t\r\n");
        if (!hasProperties && (!isCompact || first == content.npos || content[first] != '<')) continue;
        if (!isOneElement(content, false)) return fail(log, "The content of an Object is no XML element.");
        const auto xml = ClsXml::createNewCls();
        xml->put_EmitXmlDecl(false);
        StringBuffer out;
        if (!xml->loadXmlSb(StringBuffer(content), true, log)) return false;
        if (hasProperties) Properties(*xml, settings, profile, log).update();
        if (!xml->emitXmlSb(isCompact, out, log)) return false;
        content = out.view();
    }
    return true;
}

}  // namespace quarvel
