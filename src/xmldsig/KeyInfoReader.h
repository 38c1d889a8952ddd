#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/pk/KeyHolder.h"
#include "pki/x509/SystemCerts.h"
#include "xml/api/Xml.h"

namespace quarvel {

// Finds the keys and certificates that a "KeyInfo" holds, or names: those it names are looked for in a store, and in
// web-service messages elsewhere in the document.
class KeyInfoReader {
public:
    KeyInfoReader(std::string_view document, Ref<SystemCerts> store) : m_document(document), m_store(store) {}

    // These append. False when the reading ended early; what was found until then counts.
    bool publicKeyFromKeyInfo(ClsXml& keyInfo, std::vector<_qvPublicKey>& keys, LogBase& log);
    // Each certificate with its key, which is an empty one where it can't be read.
    bool certsFromKeyInfo(ClsXml& keyInfo, std::vector<std::string>& base64, std::vector<_qvPublicKey>& keys,
                          LogBase& log);

private:
    using Certs = std::vector<Ref<const QuarvelX509>>;

    void readX509Data(ClsXml& data, Certs& certs, LogBase& log);
    bool readTokenReference(ClsXml& reference, bool forKeys, Certs& certs, LogBase& log);
    bool readReferredToken(ClsXml& reference, bool forKeys, Certs& certs, LogBase& log);
    bool readTokenByThumbprint(ClsXml& identifier, Certs& certs, LogBase& log);
    // A certificate that was there already, carried or named, is taken once.
    void take(Ref<const QuarvelX509> cert, Certs& certs);
    Ref<const QuarvelX509> parse(StringBuffer& base64, LogBase& log) const;
    Ref<ClsXml> document(LogBase& log);

    const std::string_view m_document;
    const Ref<SystemCerts> m_store;
    Ref<ClsXml> m_tree;
    std::set<std::string> m_seen;
};

}  // namespace quarvel
