#include "pki/cms/Enveloping.h"

#include "core/GlobalSettings.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/random/Random.h"
#include "io/Output.h"
#include "pki/cms/AlgorithmIdentifier.h"
#include "pki/cms/AsnParts.h"
#include "pki/cms/CmsParts.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

namespace {

// The key as its cipher takes it. Of a DES key with 40 bits the rest is zeros.
bool makeContentKey(const AlgorithmIdentifier& algorithm, SecretBytes& key, LogBase& log) {
    if (!genRandomBytes(size_t(algorithm.keyLength) / 8, key, log)) return false;
    return !algorithm.oid.equals(CmsOid::des) || key.appendCharN(0, 8 - key.getSize());
}

Asn1::Node buildRecipient(const Certificate& certificate, const SecretBytes& contentKey,
                          const EnvelopeSettings& settings, LogBase& log) {
    LogContextExitor context(log, "buildOneRecipientInfo");
    auto identifier = createIssuerAndSerial(certificate, log);
    if (!identifier) return (fail(log, "Failed to create IssuerAndSerial ASN.1"), nullptr);

    AlgorithmIdentifier algorithm;
    algorithm.oid.setString(settings.oaep ? CmsOid::rsaOaep : CmsOid::rsa);
    algorithm.hashId = settings.oaepHash;
    algorithm.mgfHashId = settings.oaepMgfHash;
    auto algorithmAsn = algorithm.generateEncryptAsn(log);

    _qvPublicKey key;
    if (!certificate.getCertPublicKey(key, log)) return (log.LogInfo("Failed to get public key."), nullptr);
    RsaEncryption encryption;
    encryption.padding = settings.oaep ? RsaPadding::oaep : RsaPadding::pkcs1;
    encryption.oaepHash = settings.oaepHash;
    encryption.mgfHash = settings.oaepMgfHash;
    DataBuffer encryptedKey;
    if (!key.isRsa() ||
        !Rsa2::rsaEncrypt(contentKey.bytes(), *key.rsaKey(), RsaHalf::publicKey, encryptedKey, encryption, log))
        return (log.LogInfo("Failed to RSA encrypt symmetric key."), nullptr);
    return sequenceOf(Asn1::newInteger(0), std::move(identifier), std::move(algorithmAsn),
                      Asn1::newOctetString(encryptedKey.bytes()));
}

// None when there is one who could not open it.
Asn1::Node buildRecipients(const std::vector<Ref<Certificate>>& recipients, const SecretBytes& contentKey,
                           const EnvelopeSettings& settings, LogBase& log) {
    auto infos = Asn1::newSet();
    bool complete = true;
    for (const auto& certificate : recipients) {
        if (!certificate || infos->appendPart(buildRecipient(*certificate, contentKey, settings, log))) continue;
        log.LogError("Failed to build RecipientInfo ASN.1");
        complete = false;
    }
    return complete ? std::move(infos) : nullptr;
}

bool bulkEncryptData(_qvDataSource& content, const SecretBytes& key, DataBuffer& out,
                     const AlgorithmIdentifier& algorithm, int cipherId, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "bulkEncryptData");
    _qvSymSettings settings;
    settings.setKeyLength(int(key.getSize() * 8), cipherId);
    settings.rc2EffectiveKeyLength = algorithm.keyLength;
    settings.key.appendDb(key);
    settings.setIV(algorithm.iv);
    const auto cipher = createNewCrypt(cipherId);
    OutputDataBuffer output(out);
    if (!cipher->encryptSourceToOutput(settings, content, UINT64_MAX, output, io, log)) return false;
    // Of nothing at all there is the padding alone.
    return !out.isEmpty() || cipher->encryptAll(settings, DataBuffer(), out, log);
}

// [0], as one string or in pieces.
Asn1::Node encryptedContentAsn(DataBuffer& encrypted) {
    constexpr size_t pieceSize = 1000;
    const bool inPieces = globalSettings().usePkcsConstructedEncoding;
    auto node = inPieces ? Asn1::newContextConstructed(0) : Asn1::newContextPrimitive(0, {});
    if (!inPieces) return (node->setContent(encrypted), std::move(node));
    for (auto rest = encrypted.bytes(); !rest.empty(); rest = rest.subspan(std::min(pieceSize, rest.size())))
        node->appendPart(Asn1::newOctetString(rest.first(std::min(pieceSize, rest.size()))));
    encrypted.clearWithDeallocate();
    return node;
}

}  // namespace

bool chooseLegacyEnvelope(const std::vector<Ref<Certificate>>& recipients, EnvelopeSettings& settings, LogBase& log) {
    log.LogInfo("Using MS Crypto API for encryption...");
    LogContextExitor context(log, "msLegacyEncrypt");
    if (recipients.empty()) return fail(log, "Must encrypt with at least one certificate.");
    const auto key = recipients.front() ? recipients.front()->providerKey() : nullptr;
    StringBuffer oid;
    if (!key) return fail(log, "Unable to get the certificate's storage provider (CSP)");
    if (!key->chooseBestEncryptionAlg(oid, settings.keyBits, log)) return false;
    log.LogDataSb("encryptOid", oid);
    settings.cipherId = oid.equals(CmsOid::rc4)                                    ? CipherId::arc4
                        : oid.equals(CmsOid::rc2)                                  ? CipherId::rc2
                        : oid.equals(CmsOid::tripleDes) || oid.equals(CmsOid::des) ? CipherId::des
                                                                                   : CipherId::aes;
    settings.oaep = false;
    return true;
}

bool createPkcs7Enveloped(_qvDataSource& content, const std::vector<Ref<Certificate>>& recipients, DataBuffer& out,
                          const EnvelopeSettings& settings, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "createPkcs7Enveloped");
    out.clear();
    AlgorithmIdentifier algorithm;
    if (!algorithm.setContentEncryption(settings.cipherId, settings.keyBits, log))
        return fail(log, "Unsupported PKCS7 encryption algorithm");
    if (log.isVerbose()) algorithm.logAlgorithmIdentifier(log);
    auto algorithmAsn = algorithm.generateEncryptAsn(log);
    if (!algorithmAsn) return fail(log, "Unsupported encryption algorithm OID");

    SecretBytes key;
    if (!makeContentKey(algorithm, key, log)) return false;
    auto recipientInfos = buildRecipients(recipients, key, settings, log);
    if (!recipientInfos) return fail(log, "Failed to build PKCS7 enveloped.");
    DataBuffer encrypted;
    if (!bulkEncryptData(content, key, encrypted, algorithm, settings.cipherId, io, log))
        return fail(log, "Symmetric encryption of data failed.");
    log.LogDataInt64("symmetricEncryptedDataSize", int64_t(encrypted.getSize()));
    content.releaseSourceData();

    auto encryptedContent =
        sequenceOf(Asn1::newOid(CmsOid::data), std::move(algorithmAsn), encryptedContentAsn(encrypted));
    auto enveloped = sequenceOf(Asn1::newInteger(0), std::move(recipientInfos), std::move(encryptedContent));
    return createContentInfo(CmsOid::envelopedData, std::move(enveloped))->EncodeToDer(out, log);
}

}  // namespace quarvel
