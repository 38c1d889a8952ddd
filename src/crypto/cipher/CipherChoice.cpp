#include "crypto/cipher/CipherChoice.h"

#include "core/LogBase.h"
#include "crypto/cipher/Crypt.h"

namespace quarvel {

void CipherChoice::choose(const XString& name) {
    bool known;
    id = cryptAlgorithmNameToId(name, &known);
    if (!known) id = CipherId::unknown;
    unknown.copyFromX(name);
}

void CipherChoice::getName(XString& out) const {
    if (id == CipherId::unknown) return out.copyFromX(unknown);
    StringBuffer name;
    cryptAlgorithmIdToName(id, name);
    out.takeUtf8Sb(name);
}

bool CipherChoice::isKnown(TextView property, LogBase& log) const {
    if (id != CipherId::unknown) return true;
    StringBuffer text(property);
    text.append(" is not a cipher that is known. There are aes, 3des, des, rc2 and arc4.");
    log.LogError(text.getString());
    log.LogDataX(property, unknown);
    return false;
}

}  // namespace quarvel
