#pragma once

#include <memory>

#include "core/StringBuffer.h"
#include "crypto/pk/MpInt.h"

namespace quarvel {

class Asn1;
class LogBase;

// What keys of every kind carry along: the attributes of a PKCS#8 file.
class _qvKeyBase {
public:
    // True with nothing to append.
    bool appendPkcs8Attributes(Asn1& sequence, LogBase& log) const;

    std::unique_ptr<Asn1> pkcs8AttributesAsn() const;  // none when there are none
    // Keeps those of a PrivateKeyInfo.
    void takePkcs8Attributes(const Asn1& privateKeyInfo);

    StringBuffer pkcs8Attributes;  // DER as XML
};

}  // namespace quarvel
