#include "pki/api/Asn.h"

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/AsnXml.h"
#include "xml/api/Xml.h"

namespace quarvel {

bool ClsAsn::hasContent(LogBase& log) const {
    if (m_root) return true;
    return fail(log, "No ASN.1 is loaded.");
}

bool ClsAsn::LoadEncoded(const XString& text, const XString& encoding) {
    MethodFrame frame(*this, "LoadEncoded");
    m_root.reset();
    SecretBytes der;
    size_t consumed = 0;
    if (!text.getUtf8Sb().decodeBinary(encoding, der, frame.log())) return frame.finish(false);
    m_root = DecodeToAsn(der.bytes(), &consumed, frame.log());
    if (m_root && consumed < der.getSize()) {
        frame.log().LogError("Other data follow the ASN.1.");
        frame.log().LogDataLong("numBytes", int64_t(der.getSize() - consumed));
        m_root.reset();
    }
    return frame.finish(m_root != nullptr);
}

bool ClsAsn::LoadXml(const XString& text) {
    MethodFrame frame(*this, "LoadXml");
    auto xml = ClsXml::createNewCls();
    m_root = xml->loadXmlSb(text.getUtf8Sb(), false, frame.log()) ? xml_to_asn(*xml, frame.log()) : nullptr;
    return frame.finish(m_root != nullptr);
}

bool ClsAsn::AsnToXml(XString& out) {
    MethodFrame frame(*this, "AsnToXml");
    StringBuffer xml;
    out.clear();
    if (!hasContent(frame.log())) return frame.finish(false);
    m_root->toXml(xml);
    return frame.finish(out.takeUtf8Sb(xml));
}

bool ClsAsn::GetEncodedDer(const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEncodedDer");
    SecretBytes der;
    StringBuffer text;
    out.clear();
    return frame.finish(hasContent(frame.log()) && m_root->EncodeToDer(der, frame.log()) &&
                        der.encodeDB(encoding, text) && out.takeUtf8Sb(text));
}

}  // namespace quarvel
