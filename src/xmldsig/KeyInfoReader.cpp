/*
 * Turns a KeyInfo element into public keys or certificates. Both entry points gather certificates
 * from an X509Data child and then from a SecurityTokenReference, and convert the gathered list at
 * the end, so a reference that fails still leaves what was found before it. Certificates carried
 * as base64 are parsed here, those that are only named are looked up in the store, and tokens are
 * searched for in the parsed document. The parsed document and the set of names already taken are
 * members and last as long as the reader.
 */
#include "xmldsig/KeyInfoReader.h"

#include "crypto/asn1/DerReader.h"
#include "crypto/hash/HashDispatch.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

bool containsText(const StringBuffer& text, const char* part) {
    return text.view().find(part) != std::string_view::npos;
}

StringBuffer childText(ClsXml& xml, const char* path) {
    StringBuffer text;
    xml.getChildContentUtf8(path, text, false);
    // Callers take empty text for an absent child, and trimming makes an element of mere blanks
    // count as absent too.
    text.trim();
    return text;
}

// Edits the text in place, so a caller that uses it again afterwards has the cleaned form. Empty
// output counts as failure, even where the decoder itself is content.
bool decodeBase64(StringBuffer& text, DataBuffer& out) {
    // Line ends that were escaped.
    for (const char* escaped : {"&#13;", "&#xD;"}) text.replaceAllOccurrences(escaped, "");
    return ContentCoding::decodeBase64ToDb(text, out) && !out.isEmpty();
}

// The word in front keeps these keys apart from those of serialKey, which share one set. Names
// from certificates and names from the XML both pass through here, so they are compared in the
// same form.
std::string subjectKey(TextView name) {
    StringBuffer normal;
    LogNull quiet;
    dnNormalize(name, normal, quiet);
    return "subject " + std::string(normal.view());
}

// Leading zeros and case don't count: issuer "CA" with "00a1" gives "serial CA:A1". For all zeros
// the search finds nothing, the minimum turns that into the length, and the number part is empty
// instead of substr throwing.
std::string serialKey(TextView issuerCN, TextView hex) {
    StringBuffer digits(hex);
    digits.toUpperCase();
    const std::string_view text = digits.view();
    return "serial " + std::string(issuerCN.view()) + ':' +
           std::string(text.substr(std::min(text.find_first_not_of('0'), text.size())));
}

// Of a path from a root to the signer.
bool lastOfPath(const DataBuffer& path, DataBuffer& out, LogBase& log) {
    DerReader list;
    DerElement certificate;
    if (!DerReader(path.bytes()).enter(DerTag::sequence, list) || list.atEnd())
        return fail(log, "Invalid binary security token content.");
    // Each round overwrites the element, so the last one is left after the loop. The list is known
    // not to be empty by then, and one unreadable element anywhere makes the whole path fail.
    while (!list.atEnd())
        if (!list.next(certificate)) return fail(log, "Invalid binary security token content.");
    log.LogInfo("Getting last cert from X509PKIPathv1...");
    out.clear();
    return out.append(certificate.whole);
}

}  // namespace

Ref<const QuarvelX509> KeyInfoReader::parse(StringBuffer& base64, LogBase& log) const {
    DataBuffer der;
    if (!decodeBase64(base64, der)) {
        log.LogError("Failed to decode base64 cert.");
        return nullptr;
    }
    auto cert = QuarvelX509::createFromDer(der.bytes(), log);
    if (!cert) log.LogError("Failed to parse X.509 certificate.");
    return cert;
}

void KeyInfoReader::take(Ref<const QuarvelX509> cert, Certs& certs) {
    // Accepting null lets callers hand over the result of parse directly; the error has been
    // logged there.
    if (!cert) return;
    StringBuffer issuer, serial, subject;
    LogNull quiet;
    cert->issuer().getPart("CN", issuer);
    cert->getSerialNumber(serial);
    cert->subject().toDnString(subject, quiet);
    // Recorded under both names, because readX509Data may meet the same certificate as issuer and
    // serial or as a subject, and asks this set before it searches the store.
    m_seen.insert(serialKey(issuer, serial));
    m_seen.insert(subjectKey(subject));
    certs.push_back(std::move(cert));
}

// The certificates first, then what only names one.
void KeyInfoReader::readX509Data(ClsXml& data, Certs& certs, LogBase& log) {
    const int count = data.numChildrenHavingTagUtf8("*:X509Certificate");
    log.LogDataLong("numX509Certificates", count);
    for (int i = 0; i < count; ++i) {
        const auto element = data.getNthChildWithTagUtf8("*:X509Certificate", i);
        StringBuffer text;
        if (element) element->getContentSb(text);
        // An empty element is passed over, and one that can't be parsed is logged and skipped;
        // neither keeps the others from being read.
        if (!text.isEmpty()) take(parse(text, log), certs);
    }
    const auto takeFound = [&](const Ref<Certificate>& found) {
        if (found) take(found->x509(), certs);
    };

    StringBuffer issuer = childText(data, "*:X509IssuerSerial|*:X509IssuerName"), issuerCN,
                 serial = childText(data, "*:X509IssuerSerial|*:X509SerialNumber"), hex;
    // The XML has the serial number in decimal, while the store and serialKey want hex: "161"
    // becomes A1. Issuer and serial name a certificate only together, so one without the other is
    // ignored.
    if (!issuer.isEmpty() && !serial.isEmpty()) {
        log.LogDataSb("sbSerialNumber_dec", serial);
        MpInt number;
        DataBuffer bytes;
        if (mp_read_radix(number, serial.getString(), 10) == MP_OKAY && mpIntToDb(number, bytes))
            hex.appendHexBytes(bytes.getData(), bytes.getSize(), false);
        log.LogDataSb("sbSerialNumber_hex", hex);
        dnGetPart(issuer, "CN", issuerCN);
        issuerCN.trim();
        // X509Data often names the very certificate it carries. That one was taken above, so it is
        // neither searched for nor added again.
        if (!m_seen.contains(serialKey(issuerCN, hex))) takeFound(m_store->findX509(hex, issuerCN, "", log));
    }
    const StringBuffer subject = childText(data, "*:X509SubjectName"), keyId = childText(data, "*:X509SKI");
    if (!subject.isEmpty() && !m_seen.contains(subjectKey(subject))) takeFound(m_store->findBySubjectDN(subject, log));
    // take records no key identifiers, so there is nothing to ask the set here.
    if (!keyId.isEmpty()) takeFound(m_store->findBySubjectKeyId(keyId, log));
}

// Tokens of web-service messages

Ref<ClsXml> KeyInfoReader::document(LogBase& log) {
    // Parsed at the first token that is looked for, then kept, since most of the work for a
    // KeyInfo without token references needs no tree.
    if (!m_tree) {
        m_tree = ClsXml::createNewCls();
        m_tree->loadXmlSb(StringBuffer(m_document), true, log);
    }
    return m_tree;
}

bool KeyInfoReader::readReferredToken(ClsXml& reference, bool forKeys, Certs& certs, LogBase& log) {
    StringBuffer uri, valueType;
    reference.getAttrValueUtf8("URI", uri);
    reference.getAttrValueUtf8("ValueType", valueType);
    // Called twice. The lambda holds valueType by reference, so the second call judges the type
    // read from the token when the reference had none.
    const auto isHandled = [&] {
        if (uri.beginsWith("#") && (valueType.isEmpty() || containsText(valueType, "#X509"))) return true;
        log.LogError("Unhandled security token reference.");
        log.LogDataSb("uri", uri);
        log.LogDataSb("valueType", valueType);
        return false;
    };
    if (!isHandled()) return false;
    log.LogInfo("Need to locate BinarySecurityToken within XML...");
    log.LogDataSb("URI", uri);
    const auto tree = document(log);
    // The check above made sure of the "#", so dropping one character is valid: "#cert1" looks for
    // the Id "cert1".
    auto token = tree->searchForAttributeUtf8(nullptr, "*:BinarySecurityToken", "*:Id", true, uri.view().substr(1));
    // This second search is for reading keys, and just for references that state a type.
    // certsFromKeyInfo fails here instead.
    if (!token && forKeys && !valueType.isEmpty()) {
        log.LogInfo(
            "Did not find a BinarySecurityToken with the specified URI.  Looking for any BinarySecurityToken...");
        token = tree->searchForTagUtf8(nullptr, "*:BinarySecurityToken");
    }
    if (!token) return fail(log, "Failed to find the wsse:BinarySecurityToken element");
    // Without a type of the reference, the token says what it is.
    if (valueType.isEmpty()) token->getAttrValueUtf8("ValueType", valueType);
    if (!isHandled()) return false;
    StringBuffer text;
    token->getContentSb(text);
    // A path is reduced to its last certificate and encoded again, so that parse below serves both
    // kinds of token.
    if (containsText(valueType, "X509PKIPathv1")) {
        DataBuffer path, last;
        if (!decodeBase64(text, path) || !lastOfPath(path, last, log)) return false;
        text.clear();
        ContentCoding::encodeBase64NoCrLf(last.getData(), last.getSize(), text);
    }
    auto cert = parse(text, log);
    if (!cert) return fail(log, "Failed to get public key from cert.");
    take(std::move(cert), certs);
    return true;
}

// The result tells whether reading may go on, not whether a certificate was found: another
// ValueType or a different thumbprint also gives true.
bool KeyInfoReader::readTokenByThumbprint(ClsXml& identifier, Certs& certs, LogBase& log) {
    log.LogInfo("We have a *:SecurityTokenReference/KeyIdentifier...");
    StringBuffer valueType, wanted, text;
    identifier.getAttrValueUtf8("ValueType", valueType);
    if (!containsText(valueType, "ThumbprintSHA1")) return true;
    identifier.getContentSb(wanted);
    wanted.trim();
    log.LogInfo("Need to find the cert from the binary security token with a given SHA1 thumbprint...");
    log.LogDataSb("sbKeyIdentData", wanted);
    const auto token =
        document(log)->searchForAttributeUtf8(nullptr, "*:BinarySecurityToken", "*:ValueType", true, "*#X509v3");
    if (!token) return fail(log, "Failed to find the wsse:BinarySecurityToken element");
    token->getContentSb(text);
    DataBuffer der;
    decodeBase64(text, der);
    uint8_t digest[20];
    // The thumbprint is the SHA-1 of the certificate's whole DER. Its 20 bytes make 28 characters
    // of base64, which are compared as text, case included.
    doHash(der.getData(), der.getSize(), digest, HashId::sha1);
    StringBuffer thumbprint;
    ContentCoding::encodeBase64NoCrLf(digest, sizeof digest, thumbprint);
    log.LogDataSb("sbSha1Base64", thumbprint);
    if (thumbprint.view() != wanted.view()) return true;
    auto cert = parse(text, log);
    if (!cert) return fail(log, "Failed to get public key from cert.");
    take(std::move(cert), certs);
    return true;
}

bool KeyInfoReader::readTokenReference(ClsXml& reference, bool forKeys, Certs& certs, LogBase& log) {
    const StringBuffer keyId = childText(reference, "*:KeyIdentifier");
    if (!keyId.isEmpty()) {
        LogNull quiet;  // it may be a thumbprint
        if (const auto found = m_store->findBySubjectKeyId(keyId, quiet)) take(found->x509(), certs);
    }
    if (const auto inner = reference.findChildUtf8("*:Reference"))
        if (!readReferredToken(*inner, forKeys, certs, log)) return false;
    // Thumbprints are followed for keys alone. For certificates the identifier stays null, which
    // ends the reading with success.
    const auto identifier = forKeys ? reference.findChildUtf8("*:KeyIdentifier") : nullptr;
    return !identifier || readTokenByThumbprint(*identifier, certs, log);
}

// Keys and certificates

bool KeyInfoReader::publicKeyFromKeyInfo(ClsXml& keyInfo, std::vector<_qvPublicKey>& keys, LogBase& log) {
    LogContextExitor context(log, "publicKeyFromKeyInfo");
    struct Kind {
        const char *path, *name;
    };
    // Plain key values go first, so they precede the keys of certificates in the output. One that
    // is there but can't be loaded ends the reading before any certificate is looked at.
    for (const Kind& kind : {Kind{"*:KeyValue|*:RSAKeyValue", "RSA"}, Kind{"*:KeyValue|*:DSAKeyValue", "DSA"},
                             Kind{"*:KeyValue|*:ECKeyValue", "ECDSA"}}) {
        const auto value = keyInfo.findChildUtf8(kind.path);
        if (!value) continue;
        _qvPublicKey key;
        if (!key.loadAnyXml(*value, log))
            return fail(log, std::string("Failed to parse public key ") + kind.name + " XML");
        log.LogInfo(std::string("Loaded public key from ") + kind.name + " XML in KeyInfo.");
        keys.push_back(std::move(key));
    }
    Certs certs;
    if (const auto data = keyInfo.findChildUtf8("*:X509Data")) readX509Data(*data, certs, log);
    const auto reference = keyInfo.findChildUtf8("*:SecurityTokenReference");
    // A failure is kept until the end and not returned at once, because the certificates gathered
    // so far still have to give their keys.
    const bool done = !reference || readTokenReference(*reference, true, certs, log);
    for (const auto& cert : certs) {
        _qvPublicKey key;
        // Unlike a broken key value, a certificate whose key can't be read is left out and the
        // rest go on.
        if (!key.loadAnyDer(cert->subjectPublicKeyInfo(), log)) {
            log.LogError("Failed to parse public key DER");
            continue;
        }
        log.LogInfo("Loaded public key from X.509 certificate in KeyInfo.");
        keys.push_back(std::move(key));
    }
    return done;
}

bool KeyInfoReader::certsFromKeyInfo(ClsXml& keyInfo, std::vector<std::string>& base64, std::vector<_qvPublicKey>& keys,
                                     LogBase& log) {
    LogContextExitor context(log, "certsFromKeyInfo");
    Certs certs;
    if (const auto data = keyInfo.findChildUtf8("*:X509Data")) readX509Data(*data, certs, log);
    const auto reference = keyInfo.findChildUtf8("*:SecurityTokenReference");
    const bool done = !reference || readTokenReference(*reference, false, certs, log);
    for (const auto& cert : certs) {
        StringBuffer text;
        ContentCoding::encodeBase64NoCrLf(cert->der().data(), cert->der().size(), text);
        base64.emplace_back(text.view());
        _qvPublicKey key;
        // Both lists grow by one for each certificate, so equal positions belong together. Leaving
        // out an unreadable key would shift all that follow, and the fresh object also drops
        // whatever a failed load left behind.
        if (!key.loadAnyDer(cert->subjectPublicKeyInfo(), log)) key = _qvPublicKey();
        keys.push_back(std::move(key));
    }
    return done;
}

}  // namespace quarvel
