#pragma once

#include "core/ClsBase.h"
#include "crypto/asn1/Asn1.h"

namespace quarvel {

// An ASN.1 element with all that is in it, between its encodings and XML.
class ClsAsn final : public ClsBase {
public:
    bool LoadEncoded(const XString& text, const XString& encoding);
    bool LoadXml(const XString& xml);
    bool AsnToXml(XString& out);
    bool GetEncodedDer(const XString& encoding, XString& out);

    size_t getHeapSize() const override { return m_heapSize; }

private:
    bool keep(Asn1::Node root);
    // Whether something is loaded; else the log says so.
    bool hasContent(LogBase& log) const;

    Asn1::Node m_root;
    size_t m_heapSize = 0;
};

}  // namespace quarvel
