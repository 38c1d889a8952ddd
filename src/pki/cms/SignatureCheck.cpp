#include "pki/cms/SignatureCheck.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "crypto/asn1/DerReader.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "pki/cms/AsnParts.h"
#include "pki/cms/Cades.h"
#include "pki/cms/Timestamps.h"

namespace quarvel {

namespace {

struct KnownDigest {
    int hashId;
    const char *jsonName, *name;
    bool canBeStamped;
};
constexpr KnownDigest knownDigests[] = {{HashId::sha1, "sha1", "SHA1", true},
                                        {HashId::md5, "md5", "MD5", false},
                                        {HashId::md2, "md2", "MD2", false},
                                        {HashId::sha256, "sha256", "SHA256", true},
                                        {HashId::sha384, "sha384", "SHA384", true},
                                        {HashId::sha512, "sha512", "SHA512", true},
                                        {HashId::sha3_224, "sha3-224", "SHA3-224", true},
                                        {HashId::sha3_256, "sha3-256", "SHA3-256", true},
                                        {HashId::sha3_384, "sha3-384", "SHA3-384", true},
                                        {HashId::sha3_512, "sha3-512", "SHA3-512", true}};

const KnownDigest* findDigest(int hashId) {
    const auto row = std::ranges::find(knownDigests, hashId, &KnownDigest::hashId);
    return row == std::end(knownDigests) ? nullptr : row;
}

int pssHash(const StringBuffer& oid) { return oid.isEmpty() ? int(HashId::sha1) : hashOidToId(oid); }

bool sameBytes(std::span<const uint8_t> a, std::span<const uint8_t> b) { return std::ranges::equal(a, b); }

}  // namespace

bool ContentDigests::isKnown(int hashId) { return findDigest(hashId); }

bool ContentDigests::start(int hashId, LogBase& log) {
    const KnownDigest* known = findDigest(hashId);
    if (!known || !of(hashId).empty()) return false;
    log.LogInfo("Computing " + std::string(known->name) + " message digest.");
    m_running.push_back({hashId, createDigest(hashId), {}});
    return true;
}

bool ContentDigests::digestAll(_qvDataSource& content, const _qvIoParams& io, LogBase& log) {
    constexpr size_t startSize = 64;
    std::vector<uint8_t> buffer(65536);
    for (bool end = content.endOfStream(); !end;) {
        size_t count = 0;
        if (!content.readSource(buffer.data(), buffer.size(), count, end, io, 0, log))
            return fail(log, "Failed to read the content that was signed.");
        for (Running& each : m_running) each.digest->update(buffer.data(), count);
        m_start.append(buffer.data(), std::min(count, startSize - m_start.getSize()));
        m_total += count;
        if (io.monitor() && io.monitor()->consumeProgress(int64_t(count), log)) return false;
    }
    for (Running& each : m_running) each.digest->final(each.result);
    log.LogDataInt64("numBytesDigested", int64_t(m_total));
    return true;
}

// Whether the content is a SET of attributes, from its first octet to its last.
bool ContentDigests::contentIsAttributes() const {
    ByteReader in(m_start.bytes());
    const auto readHeader = [&](uint8_t tag, uint64_t& length) {
        uint8_t octet = 0;
        if (!in.expect({tag}) || !in.u8(octet)) return false;
        length = octet;
        if (octet <= 0x80) return true;
        length = 0;
        for (int count = octet & 0x7F; count > 0; --count) {
            if (!in.u8(octet)) return false;
            length = length << 8 | octet;
        }
        return true;
    };
    uint64_t length = 0;
    Bytes oid;
    return readHeader(DerTag::set, length) && length == m_total - (m_start.getSize() - in.left()) &&
           readHeader(DerTag::sequence, length) && readHeader(DerTag::oid, length) && in.bytes(length, oid) &&
           in.expect({DerTag::set});
}

ContentDigests::Bytes ContentDigests::of(int hashId) const {
    const auto found = std::ranges::find(m_running, hashId, &Running::hashId);
    return found == m_running.end() ? Bytes() : Bytes(found->result, hashLen(hashId));
}

void SignatureCheck::startAnnouncedDigests() {
    // A message in a message goes on with the numbers of the outer one.
    const std::string list = m_jsonPath + "digestAlgorithms[";
    size_t next = m_log.countLastJsonData(list);
    const auto record = [&](TextView name) { m_log.updateLastJsonData(list + std::to_string(next++) + "]", name); };
    for (const AlgorithmIdentifier& algorithm : m_data.digestAlgorithms) {
        const int hashId = hashOidToId(algorithm.oid);
        if (m_digests.start(hashId, m_log)) record(findDigest(hashId)->jsonName);
        if (findDigest(hashId)) continue;
        record(algorithm.oid);
        m_log.LogError("Unsupported PKCS7 digest algorithm.");
        m_log.LogDataSb("digestOid", algorithm.oid);
    }
}

// Gives the path below which LastJsonData tells of him.
std::string SignatureCheck::listSigner(const SignerInfo& signer) {
    std::string path = m_jsonPath + "signerInfo[" + std::to_string(m_numListed++) + "].";
    addSignerToLastJson(signer, path, m_log);
    return path;
}

bool SignatureCheck::startSignersDigests() {
    for (const SignerInfo& signer : m_data.signers) {
        const int hashId = hashOidToId(signer.digestOid);
        m_digests.start(hashId, m_log);
        if (findDigest(hashId) || signer.messageDigest.isEmpty()) continue;
        m_log.LogInfo("Unrecognized sigInfo digest algorithm");
        m_log.LogDataSb("sigInfoDigestAlgOid", signer.digestOid);
        return false;
    }
    if (findDigest(m_data.imprintHashId)) m_digests.start(m_data.imprintHashId, m_log);
    return true;
}

// A time stamp counts for the data that were stamped, as long as it is the one that was signed, and signed as a stamp:
// else whoever signs texts of others would have signed whatever these name.
bool SignatureCheck::isStampOfContent(const SignerInfo& signer, int hashId) {
    const KnownDigest* imprint = findDigest(m_data.imprintHashId);
    if (!imprint || !imprint->canBeStamped || !signer.contentType.equals(CmsOid::tstInfo)) return false;
    if (!sameBytes(m_digests.of(imprint->hashId), m_data.timestampImprint.bytes())) return false;
    uint8_t digest[Digest::maxDigestSize];
    doHash(m_data.content.getData(), m_data.content.getSize(), digest, hashId);
    return signer.messageDigest.equalsBytes(digest, hashLen(hashId));
}

bool SignatureCheck::contentFits(const SignerInfo& signer) {
    m_log.LogDataSb("signerDigestAlgOid", signer.digestOid);
    m_log.LogDataInt64("messageDigestSize", int64_t(signer.messageDigest.getSize()));
    // Whoever asks for a time stamp writes a part of it, and the name of the content stands outside of the signature.
    if (signer.contentType.equals(CmsOid::tstInfo) && !m_data.contentTypeOid.equals(CmsOid::tstInfo))
        return fail(m_log, "What was signed is a time stamp.");
    if (signer.messageDigest.isEmpty()) {
        if (!signer.signedAttributes.isEmpty()) return fail(m_log, "SignerInfo message digest is empty.");
        // Without signed attributes the signature itself is about the content. So whoever takes the attributes out of
        // somebody's message could pass them off as a content that he signed.
        return !m_digests.contentIsAttributes() ||
               fail(m_log, "The content is the signed attributes of another message.");
    }
    const int hashId = hashOidToId(signer.digestOid);
    const Bytes computed = m_digests.of(hashId);
    if (sameBytes(computed, signer.messageDigest.bytes()) || isStampOfContent(signer, hashId)) return true;
    m_log.LogDataHex("computedHash", computed.data(), computed.size());
    m_log.LogDataHexDb("receivedHash", signer.messageDigest);
    return fail(m_log, std::string(findDigest(hashId)->name) + " message digest does not match.");
}

Ref<Certificate> getSignerInfoCert(const SignerInfo& signer, SystemCerts& store, LogBase& log) {
    LogContextExitor context(log, "getSignerInfoCert");
    if (!signer.subjectKeyId.isEmpty()) {
        log.LogInfo("Finding cert by the Subject Key Identifier...");
        log.LogDataSb("subjectKeyIdentifier", signer.subjectKeyId);
        if (auto found = store.findBySubjectKeyId(signer.subjectKeyId, log)) return found;
    }
    if (signer.issuerCN.isEmpty()) {
        log.LogInfo("Warning: Issuer CN is emtpy.");
        log.LogDataSb("issuerDN", signer.issuerDN);
    } else {
        log.LogDataSb("issuerCN", signer.issuerCN);
    }
    if (signer.serialNumber.isEmpty()) return (log.LogInfo("Serial number is emtpy."), nullptr);
    log.LogDataSb("serialNum", signer.serialNumber);
    auto found = store.findX509(signer.serialNumber, signer.issuerCN, signer.issuerDN, log);
    if (!found) log.LogInfo("Cannot find the signing certificate.");
    return found;
}

bool unsignSignature(const SignerInfo& signer, const rsa_key& key, int& hashId, DataBuffer& digest, LogBase& log) {
    LogContextExitor context(log, "unsignSignature");
    DataBuffer block, again;
    digest.clear();
    if (!Rsa2::rsa_unsign(signer.signature.bytes(), key, RsaHalf::publicKey, block, log))
        return fail(log, "Failed to RSA unsign digest.");
    size_t consumed = 0;
    const auto info = DecodeToAsn(block.bytes(), &consumed, log);
    if (!info) return fail(log, "Failed to decode digest ASN.1.");
    if (consumed != block.getSize()) {
        log.LogError("ASN.1 has additional data.");
        log.LogDataInt64("asnSize", int64_t(block.getSize()));
        log.LogDataInt64("numAsnBytesConsumed", int64_t(consumed));
    }
    StringBuffer oid;
    const Asn1 *algorithm = info->getAsnPart(0), *octets = info->getAsnPart(1);
    if (oidAt(algorithm, "1", oid) && isUniversal(octets, Asn1::Tag::octetString)) octets->getAsnContent(digest);
    hashId = hashOidToId(oid);
    AlgorithmIdentifier hash;
    hash.oid = oid;
    // Some signers lose a zero byte at the front.
    const size_t size = hashId ? hashLen(hashId) : 0;
    const bool fits = size && (digest.getSize() == size || digest.getSize() == size - 1);
    if (fits)
        sequenceOf(hash.hashAlgIdToAsn(algorithm->numAsnParts() > 1), Asn1::newOctetString(digest.bytes()))
            ->EncodeToDer(again, log);
    if (fits && again.equals(block)) return true;
    log.LogError("Invalid digest ASN.1");
    log.LogDataHexDb("ASN1_data", block);
    return false;
}

// The digest that the signature is about: that of the signed attributes, or without them that of the content.
SignatureCheck::Bytes SignatureCheck::signedDigest(const SignerInfo& signer, int hashId, uint8_t* buffer) {
    if (!findDigest(hashId)) {
        m_log.LogError("Unrecognized signature digest OID");
        m_log.LogDataSb("digestOID", signer.digestOid);
        return {};
    }
    if (signer.signedAttributes.isEmpty()) return m_digests.of(hashId);
    doHash(signer.signedAttributes.getData(), signer.signedAttributes.getSize(), buffer, hashId);
    return {buffer, hashLen(hashId)};
}

bool SignatureCheck::isRsaSignatureGood(const SignerInfo& signer, const rsa_key& key) {
    uint8_t buffer[Digest::maxDigestSize];
    const bool hasAttributes = !signer.signedAttributes.isEmpty();
    if (signer.signatureOid.equals(CmsOid::rsaPss)) {
        const int hashId = pssHash(signer.pssHashOid), maskHashId = pssHash(signer.pssMaskGenHashOid);
        const Bytes computed = signedDigest(signer, hashId, buffer);
        const bool good = !computed.empty() && maskHashId &&
                          Rsa2::verifyRsaPss(signer.signature.bytes(), computed, key, hashId, maskHashId, m_log);
        if (!hasAttributes) return good || fail(m_log, "RSASSA-PSS signature validation failed.");
        if (!good) return fail(m_log, "RSASSA-PSS signature of authenticated attributes is invalid.");
        m_log.LogInfo("RSASSA-PSS signature of authenticated attributes is valid.");
        return true;
    }

    int hashId = 0;
    DataBuffer digest;
    if (!unsignSignature(signer, key, hashId, digest, m_log)) {
        m_log.LogInfo("Failed to unsign digest.");
        return false;
    }
    Bytes computed = signedDigest(signer, hashId, buffer);
    if (computed.empty()) return false;
    const bool lostZero = computed.size() == digest.getSize() + 1 && computed[0] == 0;
    if (sameBytes(computed.subspan(lostZero && hasAttributes ? 1 : 0), digest.bytes())) {
        if (hasAttributes) m_log.LogInfo("Digest of authenticated attributes DER matches.");
        return true;
    }
    if (!hasAttributes) return fail(m_log, "Calculated digest does not match the decrypted digest.");
    m_log.LogError("Authenticated attributes DER digest does not match the decrypted digest.");
    m_log.LogDataHex("aaDigest", computed.data(), computed.size());
    m_log.LogDataHexDb("unsignedSignature", digest);
    return false;
}

bool SignatureCheck::isSignatureGood(const SignerInfo& signer, const _qvPublicKey& key) {
    const bool hasAttributes = !signer.signedAttributes.isEmpty();
    LogContextExitor context(m_log, hasAttributes ? "authenticatedAttributes" : "noAuthenticatedAttributes");
    if (key.isRsa()) return isRsaSignatureGood(signer, *key.rsaKey());
    if (!key.isEcc() && !key.isDsa()) return fail(m_log, "Unrecognized key");

    const std::string kind = key.isEcc() ? "ECC" : "DSA", end = hasAttributes ? "." : "..";
    m_log.LogInfo("Verifying " + kind + " signature...");
    m_log.LogDataSb("digestOid", signer.digestOid);
    uint8_t buffer[Digest::maxDigestSize];
    const Bytes computed = signedDigest(signer, hashOidToId(signer.digestOid), buffer),
                signature = signer.signature.bytes();
    if (computed.empty()) return false;
    bool good = false;
    if (!(key.isEcc() ? key.eccKey()->eccVerifyHash(signature, computed, good, m_log)
                      : dsaVerifyDerSig(signature, computed, *key.dsaKey(), good, m_log)))
        return fail(m_log, "Failed to verify " + kind + " signature" + end);
    if (!good) return fail(m_log, kind + " signature is invalid" + end);
    m_log.LogInfo(kind + " signature verified" + end);
    return true;
}

bool SignatureCheck::checkUnsignedAttributes(size_t index, const std::string& path, LogBase& log) {
    const SignerInfo& signer = m_data.signers[index];
    if (signer.unsignedAttributes.isEmpty()) return true;
    LogContextExitor context(log, "unauthenticatedAttributes");
    const auto attributes = DecodeToAsn(signer.unsignedAttributes.bytes(), nullptr, log);
    bool good = true;
    for (int i = 0; attributes && i < attributes->numAsnParts(); ++i) {
        const Asn1 *attribute = attributes->getAsnPart(i), *values = partAt(attribute, "2");
        StringBuffer oid;
        if (oidAt(attribute, "1", oid) && isUniversal(values, Asn1::Tag::set))
            good = processUnauthAttr(m_data, int(index), oid, *values, path, m_options, log) && good;
    }
    return good;
}

// Two authorities of one name give the same numbers, and a forger can give any: so those that came with the message go
// first, and the signature tells which of them it is.
const CertificateIndex::List& SignatureCheck::findCertificates(const SignerInfo& signer) {
    using Key = CertificateIndex::Key;
    const Key kind = signer.subjectKeyId.isEmpty() ? Key::issuerAndSerial : Key::keyId;
    const std::string value = kind == Key::keyId
                                  ? std::string(signer.subjectKeyId.view())
                                  : CertificateIndex::issuerAndSerialKey(signer.issuerKey, signer.serialNumber);
    const auto [place, isNew] = m_certificates.try_emplace(char(kind) + value);
    CertificateIndex::List& found = place->second;
    if (!isNew) return found;
    constexpr size_t maxTries = 3;
    m_data.store->brought().find(kind, value, found);
    if (found.size() > maxTries) found.resize(maxTries);
    auto stored = getSignerInfoCert(signer, *m_data.store, m_log);
    const auto isSame = [&](auto& each) { return sameBytes(each->x509()->der(), stored->x509()->der()); };
    if (stored && std::ranges::none_of(found, isSame)) found.push_back(std::move(stored));
    return found;
}

bool SignatureCheck::checkSigner(const SignerInfo& signer) {
    LogContextExitor context(m_log, "Signer");
    bool good = false;
    Ref<Certificate> certificate;
    for (const auto& each : findCertificates(signer)) {
        _qvPublicKey key;
        if (each->getCertPublicKey(key, m_log))
            good = isSignatureGood(signer, key);
        else
            m_log.LogInfo("Failed to get public key..");
        if (good || !certificate) certificate = each;
        if (good) break;
    }
    if (certificate)
        m_data.checkedSigners.push_back({std::move(certificate), signer.signingTime, good});
    else
        m_log.LogInfo("Cannot find the signing certificate.");
    return good;
}

bool SignatureCheck::verifySignature(_qvDataSource& content, const _qvIoParams& io) {
    LogContextExitor context(m_log, "verifySignature");
    m_data.checkedSigners.clear();
    m_data.timestampToken.reset();
    m_log.LogDataInt64("numSigners", int64_t(m_data.signers.size()));
    m_log.LogDataInt64("numDigestAlgorithms", int64_t(m_data.digestAlgorithms.size()));
    if (m_data.constructedContent) m_log.updateLastJsonBool(m_jsonPath + "useConstructedOctets", true);
    startAnnouncedDigests();
    if (!startSignersDigests() || !m_digests.digestAll(content, io, m_log)) {
        for (const SignerInfo& signer : m_data.signers) listSigner(signer);
        return false;
    }

    bool contentIsGood = true, anySigner = false, anyBadTimestamp = false;
    for (const SignerInfo& signer : m_data.signers) contentIsGood = contentFits(signer) && contentIsGood;
    std::vector<bool> good;
    for (const SignerInfo& signer : m_data.signers) {
        good.push_back(checkSigner(signer));
        anySigner = anySigner || good.back();
    }
    // A broken signer beside a good one could name anybody: he isn't reported, nor are his time stamps.
    const bool listsAll = !anySigner || !contentIsGood;
    LogNull quiet;
    quiet.setOptions(m_log.options());
    for (const bool isListed : {false, true}) {
        m_data.timestampToken.reset();
        for (size_t i = 0; i < m_data.signers.size(); ++i) {
            if ((listsAll || good[i]) != isListed) continue;
            const std::string path = isListed ? listSigner(m_data.signers[i]) : std::string();
            if (!checkUnsignedAttributes(i, path, isListed ? m_log : quiet)) anyBadTimestamp = true;
        }
    }
    if (contentIsGood)
        m_log.LogInfo("All digests verified.");
    else
        m_log.LogError("One more more digests did not match.");
    if (!anySigner || anyBadTimestamp) return fail(m_log, "Failed to verify signature.");
    if (!contentIsGood) return false;
    std::erase_if(m_data.checkedSigners, [](auto& each) { return !each.isGood; });
    return true;
}

bool Pkcs7::verifyOpaqueSignature(DataBuffer& content, const _clsCades& options, const _qvIoParams& io, LogBase& log) {
    content.clear();
    if (!m_signed) {
        log.LogError("Cannot verify opaque signature -- not a PKCS7 SignedData object.");
        log.LogDataLong("m_type", m_type);
        return false;
    }
    LogContextExitor context(log, "verifyOpaqueSignature");
    content.appendDb(m_signed->content);
    _qvMemoryDataSource source(m_signed->content.bytes());
    return SignatureCheck(*m_signed, m_jsonPath, options, log).verifySignature(source, io);
}

bool Pkcs7::verifyDetachedSignature(_qvDataSource& content, const _clsCades& options, const _qvIoParams& io,
                                    LogBase& log) {
    LogContextExitor context(log, "verifyDetachedSignature");
    if (!m_signed) {
        log.LogError("Cannot verify detached signature -- not a PKCS7 SignedData object.");
        log.LogDataLong("m_type", m_type);
        return false;
    }
    return SignatureCheck(*m_signed, m_jsonPath, options, log).verifySignature(content, io);
}

}  // namespace quarvel
