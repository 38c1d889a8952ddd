#pragma once

#include "core/ClsBase.h"
#include "tokens/minidriver/CardContext.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsPrivateKey;
class ClsPublicKey;
class ClsStringTable;

// A smart card through its minidriver. An object has one card at a time; certificates from there go on without the
// object.
class ClsScMinidriver final : public ClsBase {
public:
    static Ref<ClsScMinidriver> createNewCls() { return makeRef<ClsScMinidriver>(); }

    void get_Atr(XString& out) const { out.copyFromX(card()->atr()); }
    void get_CardName(XString& out) const { out.copyFromX(card()->cardName()); }
    int get_MaxContainers() const { return card()->maxContainers(); }
    void get_RsaPaddingHash(XString& out) const { out = m_paddingHash.snapshot(); }
    void put_RsaPaddingHash(const XString& hash) {
        m_paddingHash.change([&](XString& own) { own.copyFromX(hash); });
    }
    void get_RsaPaddingScheme(XString& out) const { out = m_paddingScheme.snapshot(); }
    void put_RsaPaddingScheme(const XString& scheme) {
        m_paddingScheme.change([&](XString& own) { own.copyFromX(scheme); });
    }

    bool AcquireContext(const XString& readerName);
    bool DeleteContext();
    bool CardDeleteFile(const XString& dirName, const XString& fileName);
    bool EnumFiles(const XString& dirName, ClsStringTable& files);
    bool ReadFile(const XString& dirName, const XString& fileName, ClsBinData& content);
    bool WriteFile(const XString& dirName, const XString& fileName, ClsBinData& content);
    bool ListCerts(const XString& certPart, ClsStringTable& certs);
    bool GetCert(int containerIndex, const XString& keySpec, ClsCert& cert);
    bool FindCert(const XString& certPart, const XString& partValue, ClsCert& cert);
    bool ImportCert(ClsCert& cert, int containerIndex, const XString& keySpec, const XString& pinId);
    bool DeleteCert(ClsCert& cert, bool delPrivateKey);
    bool GetCspContainerMap(ClsJsonObject& json);
    bool GenerateKey(int containerIndex, const XString& keySpec, const XString& keyType, int keySize,
                     const XString& pinId);
    bool ImportKey(int containerIndex, const XString& keySpec, ClsPrivateKey& key, const XString& pinId);
    bool GetContainerKeys(int containerIndex, ClsPublicKey& sigKey, ClsPublicKey& kexKey);
    bool DeleteKeyContainer(int containerIndex);
    int PinAuthenticate(const XString& pinId, const XBurnAfterUsing& pin);
    int PinAuthenticateHex(const XString& pinId, const XBurnAfterUsing& pin);
    int PinChange(const XString& pinId, const XBurnAfterUsing& currentPin, const XBurnAfterUsing& newPin);
    bool PinDeauthenticate(const XString& pinId);
    bool SignData(int containerIndex, const XString& keySpec, const XString& hashAlg, ClsBinData& data,
                  ClsBinData& signature);
    bool GetCardProperties(ClsJsonObject& json);

private:
    class Call;
    Ref<CardContext> card() const { return m_card.snapshot(); }

    Guarded<Ref<CardContext>> m_card{makeRef<CardContext>()};  // there is always one, if only to say what is missing
    Guarded<XString> m_paddingHash{XString("SHA256")}, m_paddingScheme{XString("PSS")};
};

}  // namespace quarvel
