#pragma once

#include "core/ClsBase.h"
#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// A public key of any kind. It keeps no private half, whatever it is loaded from.
//
// Others get a copy of the key, never the key itself. A load that fails leaves the object without one.
class ClsPublicKey final : public ClsBase {
public:
    static Ref<ClsPublicKey> createNewCls() { return makeRef<ClsPublicKey>(); }

    // For other classes
    bool setPublicKey(const _qvPublicKey& key, LogBase& log);
    bool copyPublicKeyTo(_qvPublicKey& out, LogBase& log) const;
    bool loadAnyDer(const DataBuffer& der, LogBase& log);
    bool loadXml(TextView xml, LogBase& log);
    bool getXml(XString& out, LogBase& log) const;

    // From here on: what JavaScript sees.
    void get_KeyType(XString& out) const;

    bool LoadPem(const XString& text);
    bool LoadXml(const XString& xml);
    bool LoadAnyDer(const DataBuffer& der);
    bool GetPem(XString& out);
    bool GetXml(XString& out);

private:
    template <class Load>
    bool loadWith(LogBase& log, Load load);

    _qvPublicKey m_key;
};

}  // namespace quarvel
