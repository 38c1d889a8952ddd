#pragma once

#include <functional>
#include <map>

#include "core/DataBuffer.h"
#include "crypto/pk/KeyHolder.h"
#include "xmldsig/DocumentProfiles.h"
#include "xmldsig/SignedInfo.h"

namespace quarvel {

// One signature of a document, to be checked. All that it says is read from the canonical text that was signed.
class XmlSignature {
public:
    // The document stays the caller's, and has one index for all its signatures.
    XmlSignature(std::string_view document, const SignaturePlace& place, const CheckingProfile& profile,
                 const std::shared_ptr<ReferenceData::Index>& index);

    const SignedInfo& signedInfo(LogBase& log);  // empty when it can't be read

    // Data from outside the document, for one reference
    struct ExternalData {
        DataBuffer bytes;
        XString path;
        bool isFile = false;  // the bytes may be none
    };
    enum Reason {
        matches = 0,
        otherDigest = 1,
        noExternalData = 2,
        noReference = 3,
        noSignature = 4,
        notCanonicalized = 5,
        notChecked = 99,
    };
    // Some signers make digests in other ways than the standards have it. Trying them takes long, and anybody can write
    // thousands of references: so they are tried only where isSigned says that the signature's value is good, and no
    // reference before has failed. In other signatures there is also an earlier end to what references may read.
    Reason checkReference(size_t index, const ExternalData* external, const std::function<bool()>& isSigned,
                          LogBase& log);

    // With the application's key alone where it has set one, else with those of the document.
    struct Keys {
        std::vector<_qvPublicKey> publicKeys;
        std::span<const uint8_t> hmacKey;
    };
    // Tells also which of the public keys it was.
    bool verifyValue(const Keys& keys, LogBase& log, size_t* signer = nullptr);

private:
    struct Method;

    bool canonicalizeSignedInfo(bool sortsAttributes, StringBuffer& out, LogBase& log);
    Reason checkInternal(const SignedReference& reference, const std::function<bool()>& mayTryMore, LogBase& log);
    ReferenceData::Failure digest(ReferenceData& source, const SignedReference& reference,
                                  const ReferenceData::Variant& variant, DataBuffer& out, LogBase& log);
    Reason checkExternal(const SignedReference& reference, const ExternalData* external, LogBase& log);
    bool verifyText(const Method& method, TextView canonical, const DataBuffer& signature, const Keys& keys,
                    LogBase& log, size_t* signer) const;

    SignaturePlace m_place;
    const std::string_view m_document;  // of Chile's tax authority: the part that was signed by itself
    const std::string_view m_envelope;  // all of the document
    const CheckingProfile m_profile;
    ReferenceData m_data, m_envelopeData;
    bool m_isRead = false;
    SignedInfo m_info;
    bool m_sortsAttributes;  // as the last reference showed
    size_t m_firstFailed = size_t(-1);
    std::map<std::string, DataBuffer> m_digests;  // by what they are of, and how
};

}  // namespace quarvel
