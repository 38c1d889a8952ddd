#pragma once

#include <memory>

#include "core/TextHash.h"
#include "crypto/hash/Digest.h"
#include "pki/cms/Pkcs7.h"

namespace quarvel {

// The digests of one content, computed together in one pass. Messages can ask for six kinds.
class ContentDigests {
public:
    using Bytes = std::span<const uint8_t>;

    static bool isKnown(int hashId);
    bool start(int hashId, LogBase& log);  // false when it runs already, or isn't known
    bool digestAll(_qvDataSource& content, const _qvIoParams& io, LogBase& log);
    Bytes of(int hashId) const;  // empty for one that was never started
    bool contentIsAttributes() const;

private:
    struct Running {
        int hashId;
        std::unique_ptr<Digest> digest;
        uint8_t result[Digest::maxDigestSize];
    };
    std::vector<Running> m_running;
    DataBuffer m_start;  // of the content
    uint64_t m_total = 0;
};

// One check of signed data: who signed, and whether the content is what was signed.
class SignatureCheck {
public:
    using Bytes = std::span<const uint8_t>;

    SignatureCheck(Pkcs7_SignedData& signedData, TextView jsonPath, const _clsCades& options, LogBase& log)
        : m_data(signedData), m_jsonPath(jsonPath), m_options(options), m_log(log) {}

    bool verifySignature(_qvDataSource& content, const _qvIoParams& io);

private:
    void startAnnouncedDigests();
    bool startSignersDigests();
    bool contentFits(const SignerInfo& signer);
    bool isStampOfContent(const SignerInfo& signer, int hashId);

    bool checkSigner(const SignerInfo& signer);
    std::string listSigner(const SignerInfo& signer);
    const CertificateIndex::List& findCertificates(const SignerInfo& signer);
    bool isSignatureGood(const SignerInfo& signer, const _qvPublicKey& key);
    bool isRsaSignatureGood(const SignerInfo& signer, const rsa_key& key);
    Bytes signedDigest(const SignerInfo& signer, int hashId, uint8_t* buffer);
    bool checkUnsignedAttributes(size_t index, const std::string& path, LogBase& log);

    Pkcs7_SignedData& m_data;
    const std::string m_jsonPath;
    const _clsCades& m_options;
    LogBase& m_log;
    size_t m_numListed = 0;  // signers in LastJsonData
    ContentDigests m_digests;
    // Found so far, by what signers say
    std::unordered_map<std::string, CertificateIndex::List, TextHash> m_certificates;
};

Ref<Certificate> getSignerInfoCert(const SignerInfo& signer, SystemCerts& store, LogBase& log);

// What a PKCS#1 v1.5 signature says: the digest, and which it is. Nothing else may stand in it: what a signer could
// choose freely would be enough to forge a signature.
bool unsignSignature(const SignerInfo& signer, const rsa_key& key, int& hashId, DataBuffer& digest, LogBase& log);

// What LastJsonData says of a signer, below a path such as "pkcs7.verify.signerInfo[0].".
void addSignerToLastJson(const SignerInfo& signer, const std::string& path, LogBase& log);

}  // namespace quarvel
