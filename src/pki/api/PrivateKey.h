#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// A private key of any kind.
//
// Others get a copy of the key, never the key itself. A load that fails leaves the object without one, so that nobody
// goes on with the key from before.
class ClsPrivateKey final : public ClsBase {
public:
    static Ref<ClsPrivateKey> createNewCls() { return makeRef<ClsPrivateKey>(); }

    // The numbers of a key take about a byte for each of its bits.
    size_t getHeapSize() const override { return size_t(m_key.getBitLength()); }

    // For other classes
    bool setPrivateKey(const _qvPublicKey& key, LogBase& log);
    bool copyPrivateKeyTo(_qvPublicKey& out, LogBase& log) const;
    bool loadAnyDer(const DataBuffer& der, LogBase& log);
    bool loadPrivateKeyPem(TextView text, LogBase& log);                           // any text with a private key
    bool loadPrivateKey(const DataBuffer& data, TextView password, LogBase& log);  // protected DER, or any text
    bool loadPkcs8Encrypted(const DataBuffer& der, TextView password, LogBase& log);
    bool loadJwk(TextView jwk, LogBase& log);
    bool getJwk(XString& out, LogBase& log) const;
    bool getPrivateKeyDer(DataBuffer& out, LogBase& log) const;  // PKCS#1, SEC 1 …
    bool getPkcs8Der(DataBuffer& out, LogBase& log) const;
    bool toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log) const;
    bool getXml(XString& out, LogBase& log) const;

    // From here on: what JavaScript sees.
    void get_EncryptAlg(XString& out) const;
    void put_EncryptAlg(const XString& name);  // an unknown name changes nothing

    bool LoadPem(const XString& text);
    bool LoadEncryptedPem(const XString& text, const XBurnAfterUsing& password);
    bool LoadAnyDer(const DataBuffer& der);
    bool LoadPkcs8Encrypted(const DataBuffer& der, const XBurnAfterUsing& password);
    bool LoadJwk(const XString& jwk);
    bool GetPem(XString& out);
    bool GetEncryptedPem(const XBurnAfterUsing& password, XString& out);
    bool GetPkcs8Der(DataBuffer& out);
    bool GetJwk(XString& out);
    bool GetXml(XString& out);

private:
    // Replaces the key by what the function loads, when it is private.
    template <class Load>
    bool loadWith(LogBase& log, Load load);

    _qvPublicKey m_key;
    Guarded<StringBuffer> m_encryptAlg{StringBuffer("3des")};
};

}  // namespace quarvel
