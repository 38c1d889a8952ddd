#include "xmldsig/XmlSignature.h"

#include "crypto/Secrets.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "io/FileDataSource.h"
#include "text/ContentCoding.h"
#include "xml/Canon.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// Documents of Chile's tax authority are signed by themselves, then put into an envelope, whose namespaces the
// signatures inside don't know.
std::string_view signedPart(std::string_view document, SignaturePlace& place, const CheckingProfile& profile) {
    if (!profile.isChileTax) return document;
    // An element, not just its text: that could begin inside a comment, and so hide what the signature covers.
    // What a DTD declares would hold for the part as well.
    if (contains(document, "<!DOCTYPE")) return document;
    LogNull quiet;
    const TextRange part = findAround(document, "<DTE ", place.element.start, quiet);
    if (part.isEmpty()) return document;
    for (TextRange* range : {&place.element, &place.signedInfo, &place.signatureValue, &place.keyInfo, &place.object})
        if (!range->isEmpty()) range->start -= part.start;
    return part.in(document);
}

bool isDigest(const DataBuffer& digest, const SignedReference& reference, LogBase& log) {
    StringBuffer text;
    ContentCoding::encodeBase64NoCrLf(digest.getData(), digest.getSize(), text);
    log.LogDataSb("calculatedDigest", text);
    log.LogData("storedRefDigest", reference.digestValue);
    return text.view() == reference.digestValue;
}

// Equal for references that cover the same bytes.
std::string digestKey(const SignedReference& reference, const ReferenceData::Variant& variant) {
    std::string key = std::to_string(reference.hashId());
    for (const bool flag :
         {reference.hasUri, variant.sortsAttributes, variant.keepsComments, variant.leavesOutFollowing})
        key += flag ? '1' : '0';
    const auto add = [&](const std::string& text) { key.append(std::to_string(text.size())).append(":").append(text); };
    add(reference.uri);
    for (const auto& transform : reference.transforms) {
        add(transform.algorithm);
        add(transform.prefixList);
        key += std::to_string(transform.xpaths.size()) + 'x';
        for (const std::string& xpath : transform.xpaths) add(xpath);
    }
    return key;
}

bool hasDigest(const DataBuffer& data, const SignedReference& reference, LogBase& log) {
    DataBuffer digest;
    doHashToDb(data.getData(), data.getSize(), digest, reference.hashId());
    return isDigest(digest, reference, log);
}

}  // namespace

XmlSignature::XmlSignature(std::string_view document, const SignaturePlace& place, const CheckingProfile& profile,
                           const std::shared_ptr<ReferenceData::Index>& index)
    : m_place(place),
      m_document(signedPart(document, m_place, profile)),
      m_envelope(document),
      m_profile(profile),
      m_data(m_document, m_place,
             m_document.size() == document.size() ? index : std::make_shared<ReferenceData::Index>()),
      m_envelopeData(document, place, index),
      m_sortsAttributes(profile.sortsAttributes) {}

bool XmlSignature::canonicalizeSignedInfo(bool sortsAttributes, StringBuffer& out, LogBase& log) {
    SignedInfo written;
    if (!written.parse(m_place.signedInfo.in(m_document), log)) return false;
    if (written.canonicalization.empty()) return fail(log, "Unable to get SignedInfo CanonicalizationMethod.");
    const CanonicalMethod method(written.canonicalization);
    if (!method.method) {
        log.LogError("Unrecognized canonicalization method.");
        log.LogData("canonicalizationMethod", written.canonicalization);
    }
    XmlCanon canon;
    canon.method = method.method ? method.method : XmlCanon::inclusive;
    canon.withComments = method.withComments;
    canon.forSignature = true;
    canon.legacyAttrSort = sortsAttributes;
    canon.emitNamespaceDecls = !m_profile.isSkXml;
    canon.inclusivePrefixes = splitAtBlanks(written.prefixList);
    out.clear();
    return canon.xmlCanonicalize(m_document, "", m_place.signedInfo.start, out, log) ||
           fail(log, "Failed to canonicalize SignedInfo fragment.");
}

const SignedInfo& XmlSignature::signedInfo(LogBase& log) {
    StringBuffer canonical;
    if (!std::exchange(m_isRead, true) && canonicalizeSignedInfo(false, canonical, log))
        m_info.parse(canonical.view(), log);
    return m_info;
}

// References

XmlSignature::Reason XmlSignature::checkReference(size_t index, const ExternalData* external,
                                                  const std::function<bool()>& isSigned, LogBase& log) {
    LogContextExitor context(log, "verifyReferenceDigest");
    log.LogDataLong("index", int64_t(index));
    const SignedInfo& info = signedInfo(log);
    if (index >= info.references.size()) {
        log.LogError("No Reference at index");
        return noReference;
    }
    const SignedReference& reference = info.references[index];
    const auto mayTryMore = [&] { return index <= m_firstFailed && isSigned(); };
    const Reason reason =
        reference.isExternal() ? checkExternal(reference, external, log) : checkInternal(reference, mayTryMore, log);
    if (reason != matches && !reference.isExternal())
        m_firstFailed = std::min(m_firstFailed, index);
    else if (index == m_firstFailed)
        m_firstFailed = size_t(-1);
    if (reason != matches) log.LogDataLong("invalidDigestReason", reason);
    return reason;
}

ReferenceData::Failure XmlSignature::digest(ReferenceData& source, const SignedReference& reference,
                                            const ReferenceData::Variant& variant, DataBuffer& out, LogBase& log) {
    DataBuffer& known = m_digests[digestKey(reference, variant)];
    if (known.isEmpty()) {
        DataBuffer data;
        const auto failure = source.get(reference, variant, data, log);
        if (failure != ReferenceData::Failure::none) return failure;
        doHashToDb(data.getData(), data.getSize(), known, reference.hashId());
    }
    out.borrowData(known.getData(), known.getSize());
    return ReferenceData::Failure::none;
}

XmlSignature::Reason XmlSignature::checkInternal(const SignedReference& reference,
                                                 const std::function<bool()>& mayTryMore, LogBase& log) {
    if (reference.uri.empty())
        log.LogInfo("URI is the entire XML document.");
    else
        log.LogData("sameDocumentUri", reference.uri.substr(1));

    // What was put into an envelope is found by its Id. Without one, the envelope is meant as well.
    const std::string_view id = std::string_view(reference.uri).substr(reference.uri.empty() ? 0 : 1);
    ReferenceData& source = id.empty() ? m_envelopeData : m_data;
    if (source.hasReadMuch() && !mayTryMore()) {
        log.LogError(ReferenceData::tooMany);
        return notCanonicalized;
    }
    if (!id.empty() && m_envelope.size() != m_document.size() && !m_envelopeData.hasOneElement(id, log))
        return notCanonicalized;

    bool namesComments = false, isEnveloped = false;
    for (const auto& transform : reference.transforms) {
        namesComments |= CanonicalMethod(transform.algorithm).withComments;
        isEnveloped |= contains(transform.algorithm, "enveloped-signature");
    }
    const size_t end = m_place.element.end();
    const std::string_view behind = m_document.substr(end);
    const bool isFollowed = isEnveloped && behind.starts_with('<') && !behind.starts_with("</");
    const bool canSortOtherwise = !m_profile.alwaysSortsAttributes && !m_profile.isChileTax;

    // First as the standards have it, then as some signers do.
    for (const bool otherSort : {false, true}) {
        if (otherSort && (!canSortOtherwise || !mayTryMore())) break;
        const bool sorts = m_sortsAttributes != otherSort;
        if (otherSort)
            log.LogInfo(sorts ? "Retry with duplication of common XML canonicalization attribute sorting bug..."
                              : "Retry without duplication of common XML canonicalization attribute sorting bug...");
        for (const bool leavesOutFollowing : {false, true})
            for (const bool keepsComments : {false, true}) {
                if ((leavesOutFollowing && !isFollowed) || (keepsComments && !namesComments)) continue;
                if ((leavesOutFollowing || keepsComments) && !mayTryMore()) return otherDigest;
                DataBuffer found;
                switch (digest(source, reference, {sorts, keepsComments, leavesOutFollowing}, found, log)) {
                    case ReferenceData::Failure::none:
                        break;
                    case ReferenceData::Failure::noSignature:
                        return noSignature;
                    case ReferenceData::Failure::notCanonicalized:
                        return notCanonicalized;
                }
                if (!isDigest(found, reference, log)) continue;
                if (otherSort && sorts)
                    log.LogInfo("This signature was produced by software having the attribute sorting bug.");
                m_sortsAttributes = sorts;
                return matches;
            }
    }
    return otherDigest;
}

XmlSignature::Reason XmlSignature::checkExternal(const SignedReference& reference, const ExternalData* external,
                                                 LogBase& log) {
    log.LogData("externalUri", reference.uri);
    if (!external) return noExternalData;
    const bool hasOwnLineEnds = contains(reference.uri, documentMarker::polishEHealth);
    DataBuffer data;
    if (!external->isFile) {
        if (!external->bytes.isEmpty()) data.borrowData(external->bytes.getData(), external->bytes.getSize());
    } else if (!hasOwnLineEnds) {
        // It may be larger than the memory.
        _qvFileDataSource file;
        DataBuffer digest;
        if (!file.openDataSourceFile(external->path, log)) return notChecked;
        if (!hashDataSource(file, digest, nullptr, reference.hashId(), nullptr, log)) {
            log.LogError("Failed to hash the external file data.");
            return noExternalData;
        }
        if (isDigest(digest, reference, log)) return matches;
    }
    const auto load = [&] { return !data.isEmpty() || !external->isFile || data.loadFileUtf8(external->path, log); };
    if (hasOwnLineEnds) {
        if (!load()) return notChecked;
        StringBuffer text(data.text());
        text.crlfToLf();
        data.clear();
        data.appendSb(text);
    }
    if ((!data.isEmpty() || !external->isFile) && hasDigest(data, reference, log)) return matches;

    // XML may have been signed in its canonical form.
    for (const auto& transform : reference.transforms) {
        const CanonicalMethod method(transform.algorithm);
        if (!method.method) continue;
        XmlCanon canon;
        canon.method = method.method;
        canon.forSignature = true;
        canon.withComments = method.withComments;
        StringBuffer canonical;
        if (!load() || !canon.xmlCanonicalize(data.text(), "", 0, canonical, log)) break;
        data.clear();
        data.appendSb(canonical);
        if (hasDigest(data, reference, log)) return matches;
        break;
    }
    return otherDigest;
}

// The signature's value

struct XmlSignature::Method {
    enum Key { unknownKey, rsa, dsa, ecdsa, hmac };
    int hashId = 0;
    Key key = unknownKey;
    bool isPss = false;

    explicit Method(std::string_view uri) {
        const auto has = [&](const std::string& part) { return contains(uri, part); };
        static constexpr std::pair<const char*, int> hashes[] = {{"sha256", HashId::sha256},
                                                                 {"sha1", HashId::sha1},
                                                                 {"sha384", HashId::sha384},
                                                                 {"sha512", HashId::sha512},
                                                                 {"ripemd160", HashId::ripemd160},
                                                                 {"ripemd128", HashId::ripemd128},
                                                                 {"md5", HashId::md5},
                                                                 {"md2", HashId::md2}};
        for (const auto& [name, id] : hashes)
            if (!hashId && (has(std::string("-") + name) || has(std::string("#") + name))) hashId = id;
        key = has("#dsa-")                                   ? dsa
              : has("#rsa-") || has("-rsa-") || has("/rsa-") ? rsa
              : has("#hmac-")                                ? hmac
              : has("#ecdsa-")                               ? ecdsa
                                                             : unknownKey;
        isPss = has("MGF1");
    }
};

bool XmlSignature::verifyValue(const Keys& keys, LogBase& log, size_t* signer) {
    const SignedInfo& info = signedInfo(log);
    if (info.references.empty()) return fail(log, "There are no references.");
    log.LogData("SignatureMethod", info.signatureMethod);
    const Method method(info.signatureMethod);
    if (!method.hashId) return fail(log, "Hash algorithm not implemented yet by Quarvel.");
    if (!method.key) return fail(log, "Key type not implemented yet by Quarvel.");

    const auto value = TreeNode::parseXml(m_place.signatureValue.in(m_document), {});
    StringBuffer text;
    DataBuffer signature;
    if (value) value->root().copyDecodedContent(text);
    if (text.isEmpty()) return fail(log, "Unable to find the SignatureValue element.");
    if (!ContentCoding::decodeBase64ToDb(text, signature)) return fail(log, "Failed to decode base64 SignatureValue.");

    StringBuffer canonical, other;
    if (!canonicalizeSignedInfo(m_sortsAttributes, canonical, log)) return false;
    if (log.isVerbose()) log.LogDataSb("canonicalizedSignedInfo", canonical);
    if (verifyText(method, canonical, signature, keys, log, signer)) return true;
    // Not every signer that sorts attributes otherwise shows it in a reference, nor the other way round.
    return !m_profile.alwaysSortsAttributes && canonicalizeSignedInfo(!m_sortsAttributes, other, log) &&
           other.view() != canonical.view() && verifyText(method, other, signature, keys, log, signer);
}

bool XmlSignature::verifyText(const Method& method, TextView canonical, const DataBuffer& signature, const Keys& keys,
                              LogBase& log, size_t* signer) const {
    if (method.key == Method::hmac) {
        if (keys.hmacKey.empty()) return fail(log, "No HMAC key available to verify signature.");
        DataBuffer mac;
        if (!Hmac::doHmacToDb(canonical.data(), canonical.size(), keys.hmacKey.data(), keys.hmacKey.size(),
                              method.hashId, mac))
            return fail(log, "HMAC verify failed.");
        return (mac.getSize() == signature.getSize() &&
                equalInConstantTime(mac.getData(), signature.getData(), mac.getSize())) ||
               fail(log, "HMAC validation failed.");
    }
    if (keys.publicKeys.empty()) return fail(log, "No public key available to verify signature.");
    DataBuffer hash;
    doHashToDb(canonical.data(), canonical.size(), hash, method.hashId);
    const auto bytes = signature.bytes();
    bool hasKind = false;
    for (const _qvPublicKey& key : keys.publicKeys) {
        bool valid = false;
        if (const rsa_key* rsa = method.key == Method::rsa ? key.rsaKey() : nullptr) {
            hasKind = true;
            RsaSignature settings{.hashId = method.hashId, .mgfHash = method.hashId};
            if (method.isPss) settings.padding = RsaPadding::pss;
            if (!Rsa2::verifyHash(bytes, hash.bytes(), *rsa, RsaHalf::publicKey, valid, settings, log))
                log.LogInfo("Not the correct key.");
        } else if (const dsa_key* dsa = method.key == Method::dsa ? key.dsaKey() : nullptr) {
            hasKind = true;
            if (bytes.empty() || bytes.size() % 2) continue;
            MpInt r, s;
            mpIntFromBytes(bytes.first(bytes.size() / 2), r);
            mpIntFromBytes(bytes.subspan(bytes.size() / 2), s);
            if (!dsaVerifyHashRaw(r, s, hash.bytes(), *dsa, valid, log)) valid = false;
        } else if (const _qvEccKey* ecc = method.key == Method::ecdsa ? key.eccKey() : nullptr) {
            hasKind = true;
            if (bytes.size() % 2 || !ecc->eccVerifyHash(bytes, bytes.size() / 2, hash.bytes(), valid, log))
                valid = false;
        }
        if (!valid) continue;
        if (signer) *signer = size_t(&key - keys.publicKeys.data());
        return true;
    }
    static constexpr const char* kinds[] = {"", "RSA", "DSA", "ECDSA"};
    if (!hasKind) {
        log.LogError(std::string("No key here is an ") + kinds[method.key] + " key.");
        return false;
    }
    return fail(log, std::string(kinds[method.key]) + " verify hash found the signature to be invalid.");
}

}  // namespace quarvel
