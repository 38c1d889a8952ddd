#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/DataBuffer.h"
#include "crypto/pk/KeyHolder.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

// What a signature is to cover.
struct SignerReference {
    enum Kind { sameDocument, object, externalFile, externalText, externalBinary, externalXml };
    Kind kind = sameDocument;
    std::string uri;  // of what is external; else the Id of an element, or nothing for the whole document
    bool omitsUri = false;
    bool isEbics = false;  // all elements that are marked by "authenticate"

    XString path;     // of a file
    DataBuffer data;  // bytes, or a text in UTF-8
    std::string charset;
    bool hasBom = false;

    std::string digestMethod, canonMethod, prefixList, type;
    std::string idAttribute;

    bool isExternal() const { return kind >= externalFile; }
};

struct SignerObject {
    std::string id, mimeType, encoding, content;
};

// How a signature is made, and with what.
struct XmlSignerSettings {
    std::string behaviors;  // keywords
    bool has(const char* keyword) const;

    std::string sigLocation;
    int sigLocationMod = 0;  // 0 inside the element, 1 behind it, 2 before it
    std::string sigId, sigValueId, signedInfoId;
    std::string sigNamespacePrefix = "ds", sigNamespaceUri = "http://www.w3.org/2000/09/xmldsig#";
    std::string incNamespacePrefix = "ec", incNamespaceUri = "http://www.w3.org/2001/10/xml-exc-c14n#";
    std::string signedInfoCanonAlg = "EXCL_C14N", signedInfoDigestMethod = "sha256", signedInfoPrefixList;
    std::string signingAlg = "PKCS1-v1_5";
    std::string keyInfoType = "KeyValue", keyInfoId, keyInfoKeyName, customKeyInfoXml, x509Type = "Certificate";

    std::vector<std::shared_ptr<const SignerReference>> references;
    std::vector<SignerObject> objects;
    std::vector<std::pair<std::string, std::string>> extraNamespaces;
    bool isCompact = false;  // Polish e-government wants everything so

    std::shared_ptr<const _qvPublicKey> privateKey;
    Ref<Certificate> certificate;
    Ref<SystemCerts> store;  // with its issuers
    DataBuffer hmacKey;
};

// Signs an XML document. The document is changed as a text, at places that were found by one walk through it: so
// everything else in it stays as it is.
//
// The settings keep what the document's profile asks for and the next one is to have as well.
bool signXml(std::string_view document, XmlSignerSettings& settings, std::string& out, LogBase& log);
// The canonical form of what would be signed.
bool constructSignedInfo(std::string_view document, XmlSignerSettings& settings, std::string& out, LogBase& log);

// An "Object" as it is kept: without its XML declaration, and compact where the authority wants that.
void addSignerObject(SignerObject object, XmlSignerSettings& settings, LogBase& log);

}  // namespace quarvel
