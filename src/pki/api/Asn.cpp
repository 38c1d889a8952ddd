#include "pki/api/Asn.h"

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/AsnXml.h"
#include "xml/api/Xml.h"

namespace quarvel {

static size_t heapSizeOf(const Asn1& node) {
    size_t size = sizeof node + node.content().size();
    for (int i = 0; i < node.numAsnParts(); ++i) size += sizeof(Asn1::Node) + heapSizeOf(*node.getAsnPart(i));
    return size;
}

bool ClsAsn::keep(Asn1::Node root) {
    m_root = std::move(root);
    m_heapSize = m_root ? heapSizeOf(*m_root) : 0;
    return bool(m_root);
}

bool ClsAsn::hasContent(LogBase& log) const {
    if (m_root) return true;
    return fail(log, "No ASN.1 is loaded.");
}

bool ClsAsn::LoadEncoded(const XString& text, const XString& encoding) {
    MethodFrame frame(*this, "LoadEncoded");
    keep(nullptr);
    SecretBytes der;
    size_t consumed = 0;
    if (!text.getUtf8Sb().decodeBinary(encoding, der, frame.log())) return frame.finish(false);
    auto root = DecodeToAsn(der.bytes(), &consumed, frame.log());
    if (root && consumed < der.getSize()) {
        frame.log().LogError("Other data follow the ASN.1.");
        frame.log().LogDataLong("numBytes", int64_t(der.getSize() - consumed));
        root.reset();
    }
    return frame.finish(keep(std::move(root)));
}

bool ClsAsn::LoadXml(const XString& text) {
    MethodFrame frame(*this, "LoadXml");
    auto xml = ClsXml::createNewCls();
    const bool isXml = xml->loadXmlSb(text.getUtf8Sb(), false, frame.log());
    if (!isXml) frame.log().LogError("This is no XML.");
    return frame.finish(keep(isXml ? xml_to_asn(*xml, frame.log()) : nullptr));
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
