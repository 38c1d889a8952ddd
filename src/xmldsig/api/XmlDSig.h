#pragma once

#include <map>
#include <optional>

#include "core/ClsBase.h"
#include "pki/x509/SystemCerts.h"
#include "xmldsig/XmlSignature.h"

namespace quarvel {

class ClsBinData;
class ClsPublicKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXml;
class ClsXmlCertVault;

// Checks the XML signatures of a document, one at a time: the one that Selector names.
//
// A valid signature says that the document is as it was signed. Whom to trust, the certificates tell.
class ClsXmlDSig final : public ClsBase, public SystemCertsHolder {
public:
    size_t getHeapSize() const override { return m_heapSize + getStoreHeapSize(); }

    void get_ExternalRefDirs(XString& out) const { out = m_externalRefDirs.snapshot(); }
    void put_ExternalRefDirs(const XString& directories);
    bool get_IgnoreExternalRefs() const { return m_ignoreExternalRefs; }
    void put_IgnoreExternalRefs(bool ignore) { m_ignoreExternalRefs = ignore; }
    int get_NumReferences();
    int get_NumSignatures() const { return m_numSignatures; }
    int get_RefFailReason() const { return m_refFailReason; }
    int get_Selector() const { return m_selector; }
    void put_Selector(int index);

    bool LoadSignature(const XString& xml);
    bool LoadSignatureBd(ClsBinData& data);
    bool LoadSignatureSb(ClsStringBuilder& text);

    bool VerifySignature(bool verifyReferenceDigests);
    bool VerifyReferenceDigest(int index);
    bool IsReferenceExternal(int index);
    bool ReferenceUri(int index, XString& out);

    Ref<ClsXml> GetKeyInfo();
    bool GetCerts(ClsStringArray& out);
    Ref<ClsPublicKey> GetPublicKey();
    bool SetPublicKey(ClsPublicKey& key);
    bool SetHmacKey(const XBurnAfterUsing& key, const XString& encoding);
    bool SetRefDataBd(int index, ClsBinData& data);
    bool SetRefDataFile(int index, const XString& path);
    bool SetRefDataSb(int index, ClsStringBuilder& text, const XString& charset);
    bool UseCertVault(ClsXmlCertVault& vault);

    bool CanonicalizeXml(const XString& xml, const XString& version, bool withComments, XString& out);
    bool CanonicalizeFragment(const XString& xml, const XString& fragmentId, const XString& version,
                              const XString& prefixList, bool withComments, XString& out);

private:
    bool load(StringBuffer& text, LogBase& log);
    // The selected one. None, with the reason in the log, where there is no document with signatures.
    XmlSignature* signature(LogBase& log);
    const SignedReference* reference(int index, LogBase& log);
    XmlSignature::Reason checkReference(int index, std::optional<bool>& isSigned, LogBase& log);
    bool findExternalFile(const std::string& uri, XString& out, LogBase& log) const;
    bool verify(bool verifyReferenceDigests, LogBase& log);
    XmlSignature::Keys checkingKeys(LogBase& log);
    std::vector<_qvPublicKey> documentKeys();
    Ref<ClsXml> keyInfo(LogBase& log);
    bool setRefData(int index, XmlSignature::ExternalData data, LogBase& log);

    std::atomic<bool> m_ignoreExternalRefs{false};
    std::atomic<int> m_numSignatures{0}, m_refFailReason{0}, m_selector{0};
    Guarded<XString> m_externalRefDirs;
    std::atomic<size_t> m_heapSize{0};

    StringBuffer m_document;
    CheckingProfile m_profile;
    std::vector<SignaturePlace> m_places;
    std::shared_ptr<ReferenceData::Index> m_index;
    std::map<int, std::unique_ptr<XmlSignature>> m_signatures;  // those that were looked at
    // By the signature's index, and by the reference's. A document that is loaded later finds the keys, too.
    std::map<int, _qvPublicKey> m_publicKeys;
    std::map<std::pair<int, int>, XmlSignature::ExternalData> m_externalData;
    bool m_isLoaded = false;
    DataBuffer m_hmacKey;
    bool m_hasUnreadHmacKey = false;
};

}  // namespace quarvel
