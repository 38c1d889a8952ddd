#pragma once

#include <vector>

#include "pki/cms/TimestampClient.h"

namespace quarvel {

// What an application asks of the CMS signatures that its object makes and checks: a plain value, of which a call takes
// a copy at its start.
class _clsCades {
public:
    bool cadesEnabled = false;  // the attributes of CAdES-BES, and with a policy those of CAdES-EPES
    XString sigPolicyId;        // an OID
    XString sigPolicyUri;
    XString sigPolicyHash;  // base64
    // JSON that names the attributes to make. An engine parses it; here it stays as it was set.
    XString signingAttributes{R"({ "contentType": 1, "signingTime": 1, "messageDigest": 1 })"};
    // Asks for time stamps. A class that signs sees to it that there is one.
    Ref<TimestampClient> timestampClient;

    // Material for checks in later years, which the signer of PDF files collects
    bool revocationArchival = false;  // allowed; "ltvOcsp" of the signing attributes wishes it
    CertificateIndex::List extraCertificates;
    std::vector<DataBuffer> ocspResponses;  // DER
    std::vector<DataBuffer> crls;           // DER

    // The options as JSON. A text that does not parse counts as {}, an empty one as none.
    void get_CmsOptions(XString& out) const { out = m_optionsJson; }
    void put_CmsOptions(const XString& json);
    bool getConstructedOctets() const { return m_constructedOctets; }
    bool getCanonicalizeItida() const { return m_canonicalizeItida; }
    bool getDigestData() const { return m_digestData; }
    bool getValidateTimestampTokens() const { return m_validateTimestampTokens; }
    // Whether identifiers of digests have NULL for their parameters. The log brings the object's UncommonOptions.
    bool getIncludeAlgIdNull(const LogBase& log) const;

    bool hasSigPolicy() const { return cadesEnabled && !sigPolicyUri.isEmpty() && !sigPolicyId.isEmpty(); }
    // Signatures for Brazil's public-key infrastructure have rules of their own.
    bool policyIsIcpBrasil() const { return sigPolicyUri.containsSubstringUtf8("icpbrasil"); }
    bool signingAttrsHaveIcpBrasil() const { return signingAttributes.containsSubstringUtf8("icpbrasil"); }

private:
    XString m_optionsJson;
    bool m_constructedOctets = false;
    bool m_canonicalizeItida = false;
    bool m_digestData = false;
    bool m_validateTimestampTokens = false;
    bool m_omitAlgorithmIdNull = false;
};

}  // namespace quarvel
