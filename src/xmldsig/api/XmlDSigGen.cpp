/*
 * Gathers what a signature shall cover, the embedded objects, the namespaces and the keys in one
 * settings object, then signs documents with it. The calls that add or set something change
 * m_settings in short steps. Signing passes through run, which works on a copy and takes back only
 * a few fields. References are shared between such copies and never altered in place, so a change
 * puts a new one into the list. References, objects and keys have to be set before the call that
 * signs, and they stay for the next document.
 */
#include "xmldsig/api/XmlDSigGen.h"

#include <algorithm>

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "text/Encode.h"
#include "xmldsig/DocumentProfiles.h"

namespace quarvel {

namespace {

std::string text(const XString& value) { return std::string(value.view()); }

SignerReference newReference(SignerReference::Kind kind, const XString& uri, const XString& digestMethod,
                             const XString& refType) {
    // Fills in just what all kinds have in common. The caller adds the data or path, the
    // canonicalization and the charset where its kind has them.
    SignerReference reference;
    reference.kind = kind;
    reference.uri = uri.view();
    reference.digestMethod = digestMethod.view();
    reference.type = refType.view();
    return reference;
}

// In place of an older one with its Id.
void keepObject(XmlSignerSettings& settings, SignerObject object) {
    // An empty Id matches nothing, so objects without one are always added. A second object "a"
    // takes the first one's position in the list, and the order stays.
    const auto isSame = [&](const SignerObject& other) { return !object.id.empty() && other.id == object.id; };
    const auto older = std::ranges::find_if(settings.objects, isSame);
    if (older == settings.objects.end())
        settings.objects.push_back(std::move(object));
    else
        *older = std::move(object);
}

}  // namespace

void ClsXmlDSigGen::put_CustomKeyInfoXml(const XString& xml) {
    put_Trimmed<&Settings::customKeyInfoXml>(xml);
    // This mark calls for the certificate's base64 without line breaks. Nothing here takes that
    // back when other XML is set later.
    if (xml.containsSubstringUtf8("SecurityTokenReference")) setBase64CertNoCrLf();
}

// References

// A reference to an object takes the place of an older one to an object of the same Id.
bool ClsXmlDSigGen::addReference(SignerReference reference) {
    // Const and shared: copies of the settings that a signing run holds point to the same
    // reference.
    const auto added = std::make_shared<const SignerReference>(std::move(reference));
    m_settings.change([&](Settings& settings) {
        // Only references to objects replace each other. Two of the same document with the same
        // URI both stay, since they may differ in their canonicalization or type.
        const auto isSame = [&](const auto& other) {
            return added->kind == SignerReference::object && other->kind == added->kind && other->uri == added->uri;
        };
        const auto older = std::ranges::find_if(settings.references, isSame);
        if (older == settings.references.end())
            settings.references.push_back(added);
        else
            *older = added;
    });
    return true;
}

bool ClsXmlDSigGen::AddSameDocRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                                  const XString& prefixList, const XString& refType) {
    MethodFrame frame(*this, "AddSameDocRef", MethodFrame::brief);
    XString trimmed(id);
    // Trimmed before the comparisons below, so blanks around a special name don't hide it.
    trimmed.trim2();
    auto reference = newReference(SignerReference::sameDocument, trimmed, digestMethod, refType);
    if (reference.uri == "_OMIT_") {
        // With the URI cleared, the flag is all that tells this reference from one whose Id was
        // empty from the start.
        reference.uri.clear();
        reference.omitsUri = true;
    }
    // Compared as a whole and with its case, so "ebics" is an ordinary Id. Unlike "_OMIT_", the
    // text stays in the URI.
    reference.isEbics = reference.uri == "EBICS";
    reference.canonMethod = canonMethod.view();
    reference.prefixList = prefixList.view();
    return addReference(std::move(reference));
}

bool ClsXmlDSigGen::AddObjectRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                                 const XString& prefixList, const XString& refType) {
    MethodFrame frame(*this, "AddObjectRef", MethodFrame::brief);
    auto reference = newReference(SignerReference::object, id, digestMethod, refType);
    reference.canonMethod = canonMethod.view();
    reference.prefixList = prefixList.view();
    return addReference(std::move(reference));
}

bool ClsXmlDSigGen::AddEnvelopedRef(const XString& id, ClsStringBuilder& content, const XString& digestMethod,
                                    const XString& canonMethod, const XString& refType) {
    MethodFrame frame(*this, "AddEnvelopedRef", MethodFrame::brief);
    SignerObject object{.id = text(id), .mimeType = {}, .encoding = {}, .content = text(content.copy())};
    // The object goes in ahead of the reference that points to it. Calling again with the same Id
    // replaces both, so neither piles up.
    m_settings.change([&](Settings& settings) { keepObject(settings, std::move(object)); });
    auto reference = newReference(SignerReference::object, id, digestMethod, refType);
    reference.canonMethod = canonMethod.view();
    return addReference(std::move(reference));
}

// Where the line ends don't count, only LF is digested.
bool ClsXmlDSigGen::addExternal(SignerReference reference, LogBase& log) {
    // Either the URI holds the marker or the setting asks for it. The kind doesn't matter, so
    // binary data is treated as text here as well.
    const bool isText = reference.uri.find(documentMarker::polishEHealth) != std::string::npos ||
                        m_settings.read([](const Settings& settings) { return settings.has("ConvertExternalToLF"); });
    if (isText) {
        // Other kinds bring their data along, while a file has to be read now to change its line
        // ends. If that fails, no reference is added. Without the conversion, only the path is
        // kept.
        if (reference.kind == SignerReference::externalFile && !reference.data.loadFileUtf8(reference.path, log))
            return false;
        StringBuffer lines(reference.data.text());
        // The two lines "a\r\nb" shrink from 4 bytes to 3, so the digest differs from that of the
        // original bytes.
        lines.crlfToLf();
        reference.data.clear();
        reference.data.appendSb(lines);
        // Files, binary data and XML go on as text from here, because the changed bytes are in
        // data and the path must not be used again. What was text already keeps the charset that
        // the caller named.
        if (reference.kind != SignerReference::externalText) {
            reference.kind = SignerReference::externalText;
            reference.charset = "utf-8";
        }
    }
    return addReference(std::move(reference));
}

bool ClsXmlDSigGen::AddExternalBinaryRef(const XString& uri, ClsBinData& data, const XString& digestMethod,
                                         const XString& refType) {
    MethodFrame frame(*this, "AddExternalBinaryRef", MethodFrame::brief);
    auto reference = newReference(SignerReference::externalBinary, uri, digestMethod, refType);
    // A copy, so what the caller does to his object afterwards doesn't change what gets signed.
    reference.data = data.copy();
    return addExternal(std::move(reference), frame.log());
}

bool ClsXmlDSigGen::AddExternalFileRef(const XString& uri, const XString& path, const XString& digestMethod,
                                       const XString& refType) {
    MethodFrame frame(*this, "AddExternalFileRef", MethodFrame::brief);
    auto reference = newReference(SignerReference::externalFile, uri, digestMethod, refType);
    // The file isn't opened by this call unless addExternal has to convert its line ends.
    reference.path = path;
    return addExternal(std::move(reference), frame.log());
}

bool ClsXmlDSigGen::AddExternalTextRef(const XString& uri, ClsStringBuilder& content, const XString& charset,
                                       bool includeBom, const XString& digestMethod, const XString& refType) {
    MethodFrame frame(*this, "AddExternalTextRef", MethodFrame::brief);
    auto reference = newReference(SignerReference::externalText, uri, digestMethod, refType);
    reference.data.appendStr(content.copy());
    // Just the name is kept; the text isn't converted at this point.
    reference.charset = charset.view();
    reference.hasBom = includeBom;
    return addExternal(std::move(reference), frame.log());
}

bool ClsXmlDSigGen::AddExternalXmlRef(const XString& uri, ClsStringBuilder& content, const XString& digestMethod,
                                      const XString& canonMethod, const XString& refType) {
    MethodFrame frame(*this, "AddExternalXmlRef", MethodFrame::brief);
    auto reference = newReference(SignerReference::externalXml, uri, digestMethod, refType);
    reference.data.appendStr(content.copy());
    reference.canonMethod = canonMethod.view();
    return addExternal(std::move(reference), frame.log());
}

bool ClsXmlDSigGen::SetRefIdAttr(const XString& uri, const XString& id) {
    MethodFrame frame(*this, "SetRefIdAttr", MethodFrame::brief);
    return m_settings.change([&](Settings& settings) {
        // Stops at the first reference with this URI, so of two with the same one only the earlier
        // gets the attribute. Without a match, nothing changes and the result is false.
        for (auto& reference : settings.references) {
            if (reference->uri != uri.view()) continue;
            // Changed as a copy that then takes the old one's place: a signing run may be reading
            // the old one through its own settings.
            auto changed = std::make_shared<SignerReference>(*reference);
            changed->idAttribute = id.view();
            reference = std::move(changed);
            return true;
        }
        return false;
    });
}

bool ClsXmlDSigGen::AddObject(const XString& id, const XString& content, const XString& mimeType,
                              const XString& encoding) {
    MethodFrame frame(*this, "AddObject", MethodFrame::brief);
    // Trims its own copy of the value, then converts it. The content doesn't pass through here, as
    // blanks in it are part of what is signed.
    const auto trimmed = [](XString value) { return (value.trim2(), text(value)); };
    Settings settings = m_settings.snapshot();
    // Works on a copy of the settings and has to leave the new object last in its list, where the
    // next step picks it up. Only that object, isCompact and behaviors go back into the kept
    // settings, and keepObject sees to an older one of the same Id.
    addSignerObject({trimmed(id), trimmed(mimeType), trimmed(encoding), text(content)}, settings, frame.log());
    m_settings.change([&](Settings& kept) {
        keepObject(kept, std::move(settings.objects.back()));
        kept.isCompact = settings.isCompact;
        kept.behaviors = settings.behaviors;
    });
    return true;
}

bool ClsXmlDSigGen::AddSignatureNamespace(const XString& nsPrefix, const XString& nsUri) {
    MethodFrame frame(*this, "AddSignatureNamespace", MethodFrame::brief);
    XString prefix(nsPrefix), uri(nsUri);
    // Cuts off the 6 characters of "xmlns:", so "xmlns:ds" and "ds" name the same prefix.
    if (prefix.beginsWithUtf8("xmlns:", false)) prefix.setFromUtf8(text(prefix).substr(6));
    prefix.trim2();
    uri.trim2();
    m_settings.change([&](Settings& settings) {
        // The namespace of XML signatures sets the prefix of the signature itself. Any other URI
        // either goes to that prefix, if it is the same one, or to the extra namespaces.
        if (uri.equalsIgnoreCaseUsAscii("http://www.w3.org/2000/09/xmldsig#")) {
            settings.sigNamespacePrefix = prefix.view();
            settings.sigNamespaceUri = uri.view();
        } else if (settings.sigNamespacePrefix == prefix.view()) {
            settings.sigNamespaceUri = uri.view();
        } else {
            // A known prefix gets the new URI, and the return leaves the whole function, so no
            // prefix is declared twice.
            for (auto& [known, itsUri] : settings.extraNamespaces)
                if (known == prefix.view()) return void(itsUri = uri.view());
            settings.extraNamespaces.emplace_back(prefix.view(), uri.view());
        }
    });
    return true;
}

// Keys

bool ClsXmlDSigGen::SetPrivateKey(ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetPrivateKey");
    auto copy = std::make_shared<_qvPublicKey>();
    const bool copied = key.copyPrivateKeyTo(*copy, frame.log());
    // If copying fails, the older key goes as well: signing must not go on with a key that the
    // caller meant to replace.
    m_settings.change([&](Settings& settings) { settings.privateKey = copied ? std::move(copy) : nullptr; });
    return frame.finish(copied);
}

bool ClsXmlDSigGen::setX509Cert(ClsCert& cert, bool usePrivateKey, LogBase& log) {
    log.LogDataBool("usePrivateKey", usePrivateKey);
    const Ref<Certificate> certificate = cert.getCertPtr();
    // Dropped before the checks, so that a failure below leaves no certificate instead of the
    // former one.
    m_settings.change([](Settings& settings) { settings.certificate = nullptr; });
    if (!certificate) return fail(log, "There is no certificate.");
    std::shared_ptr<_qvPublicKey> key;
    if (usePrivateKey) {
        if (!certificate->hasPrivateKey(log)) return fail(log, "Certificate does not have a private key.");
        // Such a key can't be copied out, so key stays null and the certificate is kept as the way
        // to it.
        if (certificate->pkcs11Link().session || certificate->privateKeyNotExportable()) {
            log.LogInfo("The private key stays on its token, which will do the signing.");
        } else {
            key = std::make_shared<_qvPublicKey>();
            if (!certificate->copyPrivateKeyTo(*key, log)) return fail(log, "Cannot export the cert's private key.");
        }
    }
    // One step for all three, so a copy taken by another call never has the new certificate with
    // the old store or key.
    m_settings.change([&](Settings& settings) {
        settings.certificate = certificate;
        settings.store = cert.getSystemCerts();
        if (key) settings.privateKey = std::move(key);
    });
    return true;
}

bool ClsXmlDSigGen::SetX509Cert(ClsCert& cert, bool usePrivateKey) {
    MethodFrame frame(*this, "SetX509Cert");
    return frame.finish(setX509Cert(cert, usePrivateKey, frame.log()));
}

bool ClsXmlDSigGen::SetHmacKey(const XBurnAfterUsing& key, const XString& encoding) {
    MethodFrame frame(*this, "SetHmacKey");
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    DataBuffer bytes;
    // Marked before the decoding, so the key's bytes are never in an unmarked buffer.
    bytes.setSecure(true);
    const bool decoded = encode.decodeString(key, bytes, false, frame.log());
    // The former key is replaced whether or not the decoding succeeded; the result tells the
    // caller which it was.
    m_settings.change([&](Settings& settings) {
        settings.hmacKey.setSecure(true);
        settings.hmacKey.takeDb(bytes);
    });
    return frame.finish(decoded);
}

// Signing

bool ClsXmlDSigGen::run(Sign sign, std::string_view document, std::string& out, LogBase& log) {
    // Signing may adapt its settings to the document. It does so on a copy, so most of that ends
    // with this run and doesn't affect the next document.
    Settings settings = m_settings.snapshot();
    const bool signedNow = sign(document, settings, out, log);
    // Carried over even when signing failed. isCompact can only be switched on here: if it was set
    // before or during the run, it stays set.
    m_settings.change([&](Settings& kept) {
        kept.incNamespacePrefix = settings.incNamespacePrefix;
        kept.signedInfoCanonAlg = settings.signedInfoCanonAlg;
        kept.isCompact |= settings.isCompact;
    });
    return signedNow;
}

bool ClsXmlDSigGen::CreateXmlDSig(const XString& xml, XString& out) {
    MethodFrame frame(*this, "CreateXmlDSig");
    std::string result;
    // The output is touched only after signing succeeded.
    return frame.finish(run(signXml, xml.view(), result, frame.log()) && out.setFromUtf8(result));
}

bool ClsXmlDSigGen::CreateXmlDSigSb(ClsStringBuilder& xml) {
    MethodFrame frame(*this, "CreateXmlDSigSb");
    std::string result;
    // On failure the caller's document stays as it was, because it is replaced only at the end.
    if (!run(signXml, xml.copy().view(), result, frame.log())) return frame.finish(false);
    XString signedXml(result);
    xml.replace(signedXml);
    return frame.finish(true);
}

bool ClsXmlDSigGen::ConstructSignedInfo(ClsStringBuilder& xml, XString& out) {
    MethodFrame frame(*this, "ConstructSignedInfo");
    std::string result;
    // Takes the same path as signing, so the fields that run carries over are updated by this
    // call, too. The document in xml is only read.
    return frame.finish(run(constructSignedInfo, xml.copy().view(), result, frame.log()) && out.setFromUtf8(result));
}

}  // namespace quarvel
