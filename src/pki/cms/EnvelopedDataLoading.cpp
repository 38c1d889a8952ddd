#include "pki/cms/AsnParts.h"
#include "pki/cms/MessageLoading.h"

namespace quarvel {

namespace {

bool loadRecipient(Asn1& info, RecipientInfo& out, LogBase& log) {
    if (info.numAsnParts() != 4) return fail(log, "Expected 4 parts in RecipientInfo");
    const Asn1* identifier = info.getAsnPart(1);
    if (isContext(identifier, 0)) {
        DataBuffer keyId;
        identifier->getAsnContent(keyId);
        keyId.encodeDB("base64", out.subjectKeyId);
        log.LogDataSb("subjectKeyIdentifier", out.subjectKeyId);
    } else if (!loadIssuerAndSerial(*identifier, out.issuerAndSerial, log)) {
        return fail(log, "No IssuerAndSerialNumber");
    }
    if (!out.keyEncryption.loadAsn(*info.getAsnPart(2), log))
        return fail(log, "Failed to load the algorithm identifier XML.");
    Asn1* key = info.getAsnPart(3);
    if (isUniversal(key, Asn1::Tag::octetString)) takeOctets(*key, out.encryptedKey);
    if (out.encryptedKey.isEmpty()) return fail(log, "The encrypted key is missing.");
    log.LogDataInt64("encryptedKeyNumBytes", int64_t(out.encryptedKey.getSize()));
    return true;
}

bool loadEncryptedContent(Asn1& info, Pkcs7_EnvelopedData& out, LogBase& log) {
    if (info.numAsnParts() != 3) return fail(log, "EncryptedContentInfo not complete.");
    if (!out.contentEncryption.loadAsn(*info.getAsnPart(1), log))
        return fail(log, "Invalid or unsupported AlgorithmIdentifier");
    Asn1& content = *info.getAsnPart(2);
    if (!isContext(&content, 0) && !isUniversal(&content, Asn1::Tag::octetString))
        return fail(log, "Unrecognized encrypted content ASN.1");
    if (!content.isConstructed()) return takeOctets(content, out.encryptedContent);
    // In pieces, each of which is given up as soon as it is copied
    size_t total = 0;
    for (int i = 0; i < content.numAsnParts(); ++i) total += content.getAsnPart(i)->content().size();
    out.encryptedContent.ensureBuffer(total);
    for (int i = 0; i < content.numAsnParts(); ++i) {
        Asn1* piece = content.getAsnPart(i);
        DataBuffer bytes;
        if (!isUniversal(piece, Asn1::Tag::octetString)) return fail(log, "Unrecognized encrypted content ASN.1");
        takeOctets(*piece, bytes);
        out.encryptedContent.appendDb(bytes);
    }
    return true;
}

}  // namespace

bool loadEnvelopedData(Asn1& envelopedData, Pkcs7_EnvelopedData& out, LogBase& log) {
    LogContextExitor context(log, "Pkcs7_EnvelopedData");
    // Information about the sender may stand in front of the recipients.
    const int place = isContext(envelopedData.getAsnPart(1), 0) ? 2 : 1;
    Asn1 *recipients = envelopedData.getAsnPart(place), *content = envelopedData.getAsnPart(place + 1);
    if (!isUniversal(recipients, Asn1::Tag::set)) return fail(log, "Failed to find XML path to RecipientInfos");
    if (!content) return fail(log, "No EncryptedContentInfo found.");
    if (!loadEncryptedContent(*content, out, log)) return false;

    log.LogDataLong("numRecipients", recipients->numAsnParts());
    for (int i = 0; i < recipients->numAsnParts(); ++i) {
        LogContextExitor one(log, "RecipientInfo");
        Asn1& info = *recipients->getAsnPart(i);
        RecipientInfo recipient;
        // Others have a tag of their own: they agree on a key by elliptic curves, or know a password.
        if (!isUniversal(&info, Asn1::Tag::sequence))
            log.LogInfo("This kind of recipient is passed over.");
        else if (loadRecipient(info, recipient, log))
            out.recipients.push_back(std::move(recipient));
    }
    return !out.recipients.empty() || !recipients->numAsnParts() || fail(log, "Some RecipientInfos are not valid.");
}

}  // namespace quarvel
