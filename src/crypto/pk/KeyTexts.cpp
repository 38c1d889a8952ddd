// Keys from texts: PEM, XML, JWK, and the lines of SSH.

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/pk/EncryptedPem.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "crypto/pk/OpenSshKey.h"
#include "crypto/pk/PuttyKey.h"
#include "crypto/pk/SshBlobs.h"
#include "json/api/JsonObject.h"
#include "text/ContentCoding.h"
#include "xml/api/Xml.h"

namespace quarvel {

// PEM

bool _qvPublicKey::loadPem(TextView text, TextView password, bool wantPrivate, LogBase& log) {
    LogContextExitor context(log, "loadPem");
    clearPublicKey();
    _qvPublicKey firstPrivate;
    PemCoder pem(text);
    bool any = false;
    while (pem.next(log)) {
        any = true;
        const bool isPrivate = pem.label.contains("PRIVATE KEY");
        if (isPrivate ? !firstPrivate.isEmpty() : wantPrivate || !pem.label.contains("PUBLIC KEY")) continue;
        if (!loadPemBlock(pem, password, log)) continue;
        if (wantPrivate || !isPrivate) return true;
        firstPrivate = std::move(*this);
    }
    clearPublicKey();
    if (!any) return fail(log, "Failed to load PEM");
    if (!firstPrivate.isEmpty()) return (*this = std::move(firstPrivate), true);
    return fail(log, wantPrivate ? "Failed to find a valid private key." : "Failed to find a valid public key.");
}

// Whatever the label says, the content tells the format.
bool _qvPublicKey::loadPemBlock(const PemCoder& pem, TextView password, LogBase& log) {
    const bool wantPrivate = pem.label.contains("PRIVATE KEY");
    log.LogDataSb("pemLabel", pem.label);
    bool loaded = false;
    if (isOpenSshKeyV1(pem.der.bytes())) {
        loaded = loadOpenSshKeyV1(pem.der.bytes(), password, *this, log);
    } else if (pem.isEncrypted()) {
        loaded = decryptPemBlock(
            pem, password,
            [&](const DataBuffer& der, LogBase&) {
                LogNull quiet;
                return loadAnyDer(der.bytes(), quiet);
            },
            log);
    } else {
        loaded = loadProtectedDer(pem.der.bytes(), password, log);
    }
    if (loaded && wantPrivate && !isPrivateKey()) {
        log.LogError("This is a public key, not a private one.");
        loaded = false;
    }
    if (!loaded) return (clearPublicKey(), false);
    if (const char* attributes = pem.before.findSubstr("Bag Attributes")) {
        m_attributes.setBagAttributes({attributes, size_t(pem.before.view().end() - attributes)}, log);
    }
    return true;
}

// No key has larger numbers, and to write one as ASN.1 takes a time that grows with the square of its size.
static bool decodeNumber(TextView base64, mp_int& out) {
    constexpr size_t maxSize = 4096;
    SecretBytes bytes;
    if (!decodeWholeBase64(base64, bytes) || bytes.isEmpty() || bytes.getSize() > maxSize) return false;
    mpIntFromBytes(bytes.bytes(), out);
    return true;
}

// XML

bool readKeyXmlNumber(ClsXml& xml, TextView tag, mp_int& out, LogBase& log) {
    StringBuffer path("*:"), content;
    path.append(tag);
    content.setSecure(true);
    if (!xml.getChildContentUtf8(path, content, false)) {
        log.LogError("Transfer child content failed.");
        log.LogData("tag", tag);
        return false;
    }
    content.replaceAllOccurrences("&#13;", "");
    content.replaceAllOccurrences("&#xD;", "");
    if (decodeNumber(content, out)) return true;
    log.LogError("The number is no base64, or longer than that of any key.");
    log.LogData("tag", tag);
    return false;
}

bool _qvPublicKey::loadRsaXml(ClsXml& xml, LogBase& log) {
    initNewKey(rsa);
    rsa_key& key = *rsaKey();
    key.isPrivate = xml.hasChildWithTagUtf8("*:D");
    const std::pair<const char*, MpInt*> numbers[] = {{"Modulus", &key.n}, {"Exponent", &key.e},   {"D", &key.d},
                                                      {"P", &key.p},       {"Q", &key.q},          {"DP", &key.dP},
                                                      {"DQ", &key.dQ},     {"InverseQ", &key.qInv}};
    for (auto& [tag, number] : std::span(numbers).first(key.isPrivate ? std::size(numbers) : 2))
        if (!readKeyXmlNumber(xml, tag, *number, log)) return false;
    return key.isSound(log);
}

bool _qvPublicKey::loadAnyXml(ClsXml& xml, LogBase& log) {
    clearPublicKey();
    const std::string tag(xml.getTagPtr()), name = tag.substr(tag.find(':') + 1);
    bool loaded = false;
    if (name == "RSAKeyValue" || name == "RSAPublicKey") {
        loaded = loadRsaXml(xml, log);
    } else if (name == "DSAKeyValue" || name == "DSAPublicKey") {
        loaded = initNewKey(dsa) && dsaKey()->loadAnyXml(xml, log);
    } else if (name == "ECKeyValue" || name == "ECCKeyValue" || name == "ECCPublicKey") {
        loaded = initNewKey(ecc) && eccKey()->loadAnyXml(xml, log);
    } else {
        log.LogError("This XML is no key.");
        log.LogData("element", tag);
    }
    if (!loaded) clearPublicKey();
    return loaded;
}

// JWK

bool jwkGetMpInt(ClsJsonObject& jwk, TextView member, mp_int& out, LogBase& log) {
    StringBuffer text;
    text.setSecure(true);
    bool decoded = jwk.getStringOf(member, text, log);
    text.base64UrlToStd();
    if (decoded && decodeNumber(text, out)) return true;
    log.LogError("The JWK has no valid number of this name.");
    log.LogData("member", member);
    return false;
}

bool _qvPublicKey::loadRsaJwk(ClsJsonObject& jwk, LogBase& log) {
    initNewKey(rsa);
    rsa_key& key = *rsaKey();
    key.isPrivate = jwk.hasMember("d", log);
    if (key.isPrivate && !jwk.hasMember("p", log)) return fail(log, "RSA keys without their primes are not supported.");
    if (key.isPrivate && jwk.hasMember("oth", log))
        return fail(log, "RSA keys with more than two primes are not supported.");
    const std::pair<const char*, MpInt*> numbers[] = {{"n", &key.n},   {"e", &key.e},    {"d", &key.d},
                                                      {"p", &key.p},   {"q", &key.q},    {"dp", &key.dP},
                                                      {"dq", &key.dQ}, {"qi", &key.qInv}};
    for (auto& [member, number] : std::span(numbers).first(key.isPrivate ? std::size(numbers) : 2))
        if (!jwkGetMpInt(jwk, member, *number, log)) return false;
    return key.isSound(log);
}

bool _qvPublicKey::loadAnyJwk(ClsJsonObject& jwk, LogBase& log) {
    clearPublicKey();
    StringBuffer type;
    jwk.getStringOf("kty", type, log);
    bool loaded = false;
    if (type.equals("RSA")) {
        loaded = loadRsaJwk(jwk, log);
    } else if (type.equals("EC")) {
        loaded = initNewKey(ecc) && eccKey()->loadAnyJwk_ecc(jwk, log);
    } else {
        log.LogError("Only JWK of the types RSA and EC are supported.");
        log.LogDataSb("kty", type);
    }
    if (!loaded) clearPublicKey();
    return loaded;
}

// SSH

bool _qvPublicKey::loadOpenSshPublicKey(TextView text, XString& comment, LogBase& log) {
    clearPublicKey();
    comment.clear();
    StringBuffer line(text);
    if (line.contains("---- BEGIN")) return loadRfc4716PublicKey(text, comment, log);
    line.trim();
    line.chopAtFirstChar('\n');
    line.trim();
    const std::string_view all = line.view();
    const size_t blob = std::min(all.find_first_not_of(" \t", all.find_first_of(" \t")), all.size()),
                 blobEnd = std::min(all.find_first_of(" \t", blob), all.size());
    DataBuffer bytes;
    if (!decodeWholeBase64(all.substr(blob, blobEnd - blob), bytes) || bytes.isEmpty())
        return fail(log, "This is no public key of OpenSSH.");
    if (!puttyKeyBlobsToKey(bytes.bytes(), {}, true, *this, log)) return false;
    comment.setFromUtf8(all.substr(blobEnd));
    comment.trim2();
    return true;
}

// "Comment: " and a text, in quotes or not.
static void readSshHeader(const StringBuffer& line, XString& comment) {
    const size_t colon = line.view().find(':');
    StringBuffer name(line.view().substr(0, colon)), value(line.view().substr(colon + 1));
    name.trim();
    value.trim();
    if (!name.equalsNoCase("Comment")) return;
    std::string_view text = value.view();
    if (text.size() >= 2 && text.starts_with('"') && text.ends_with('"')) text = text.substr(1, text.size() - 2);
    comment.setFromUtf8(text);
}

bool _qvPublicKey::loadRfc4716PublicKey(TextView textOrPath, XString& comment, LogBase& log) {
    constexpr size_t longestPath = 100;
    clearPublicKey();
    comment.clear();
    StringBuffer text(textOrPath);
    if (!text.contains("BEGIN") && text.getSize() < longestPath && !text.loadFromFile(XString(textOrPath), &log))
        return false;
    ExtPtrArraySb lines;
    text.splitLinesAnyBreak(lines);

    enum { before, header, body, after } place = before;
    StringBuffer base64, headerLine;
    for (auto& line : lines) {
        line->trim();
        if (place == before) {
            if (line->beginsWith("---- BEGIN")) place = header;
            continue;
        }
        if (line->beginsWith("---- END")) {
            place = after;
            break;
        }
        const bool goesOn = !headerLine.isEmpty();
        if (place == header && (goesOn || line->containsChar(':'))) {
            headerLine.append(*line);
            if (headerLine.lastChar() == '\\') {
                headerLine.shorten(1);
                continue;
            }
            readSshHeader(headerLine, comment);
            headerLine.clear();
            continue;
        }
        place = body;
        base64.append(*line);
    }
    DataBuffer blob;
    if (place != after || !decodeWholeBase64(base64, blob) || blob.isEmpty())
        return fail(log, "This is no RFC 4716 public key.");
    return puttyKeyBlobsToKey(blob.bytes(), {}, true, *this, log);
}

// Any text

bool _qvPublicKey::loadAnyString(bool wantPrivate, TextView text, TextView password, LogBase& log) {
    LogContextExitor context(log, "loadAnyString");
    clearPublicKey();
    StringBuffer trimmed;
    trimmed.setSecure(true);
    trimmed.append(text);
    trimmed.trim();
    const std::string_view all = trimmed.view();
    XString comment;
    bool loaded = false;
    if (all.find("PuTTY-User-Key-File") != all.npos) {
        loaded = loadPuttyKey(all, password, *this, comment, log);
    } else if (all.find("-----BEGIN") != all.npos) {
        return loadPem(all, password, wantPrivate, log);
    } else if (all.find("---- BEGIN") != all.npos) {
        loaded = loadRfc4716PublicKey(all, comment, log);
    } else if (all.starts_with('{')) {
        auto jwk = makeRef<ClsJsonObject>();
        loaded = jwk->loadJson(all, log) && loadAnyJwk(*jwk, log);
    } else if (all.starts_with('<')) {
        auto xml = ClsXml::createNewCls();
        loaded = xml->loadXmlSb(trimmed, true, log) && loadAnyXml(*xml, log);
    } else if (all.starts_with("ssh-") || all.starts_with("ecdsa-")) {
        loaded = loadOpenSshPublicKey(all, comment, log);
    } else {
        SecretBytes bytes;
        constexpr uint8_t sequence = 0x30, pvk = 0x1E;
        if (decodeWholeBase64(all, bytes) && (bytes.firstByte() == sequence || bytes.firstByte() == pvk))
            loaded = loadAnyFormat(bytes, password, log);
        else
            log.LogError("This text is no key in any known format.");
    }
    if (loaded && wantPrivate && !isPrivateKey()) {
        log.LogError("This is a public key, not a private one.");
        loaded = false;
    }
    if (!loaded) clearPublicKey();
    return loaded;
}

}  // namespace quarvel
