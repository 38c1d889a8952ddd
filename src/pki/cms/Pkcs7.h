#pragma once

#include <memory>
#include <vector>

#include "core/XString.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class Pkcs7 {
public:
    struct SignerInfo {
        XString serial, issuerCN, issuerDN, subjectKeyId, digestOid, contentType, signingTime, signatureOid;
        DataBuffer messageDigest, signature;
        int pssSaltLength = 20;
    };
    struct SignedData {
        DataBuffer content, timestampImprint;
        std::unique_ptr<Pkcs7> timestampToken;
        std::vector<SignerInfo> signers;
        ExtPtrArrayRc<Certificate> signerCerts;
    };
    bool loadPkcs7Der(const DataBuffer& der, TextView password, int defaultType, SystemCerts* store, LogBase& log);
    bool loadPkcs7Asn(const Asn1& contentInfo, TextView password, LogBase& log);
    void getData(DataBuffer& out, LogBase& log) const;
    void clearContent();

private:
    std::unique_ptr<SignedData> m_signed;
    DataBuffer m_data;
};

}  // namespace quarvel
