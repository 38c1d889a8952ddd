#include "crypto/api/WholeText.h"

#include "crypto/asn1/PemBlocks.h"
#include "text/Encode.h"

namespace quarvel {

bool decodeWholeText(const XString& text, const XString& encoding, DataBuffer& out) {
    const char* name = _clsEncode::encodingIdToName(_clsEncode::encodingIdFromName(encoding));
    if (!name || !StringBuffer(name).beginsWith("base64")) return out.appendEncoded(text, encoding);
    StringBuffer standard(text);
    if (StringBuffer(name).equals("base64url")) standard.base64UrlToStd();
    return decodeWholeBase64(standard, out);
}

}  // namespace quarvel
