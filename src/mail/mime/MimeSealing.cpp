#include "mail/mime/MimeSealing.h"

#include "crypto/random/Random.h"

namespace quarvel {

namespace {

// Whoever checks a signature sees text with CR LF at its line ends, and may not see other bytes as they are.
void makeCanonical(MimeMessage2& part, LogBase& log) {
    for (int i = 0; i < part.getNumParts(); ++i) makeCanonical(*part.getPart(i), log);
    const StringBuffer& encoding = part.getTransferEncoding();
    if (part.getNumParts() > 0 || encoding.equalsNoCase("base64") || encoding.equalsNoCase("quoted-printable")) return;
    if (!part.getBodyDb().hasBareLineEnding()) return;
    if (part.isInCharset() || part.getContentType().beginsWith("message/")) {
        StringBuffer text;
        text.takeDataBuffer(part.getBodyDb());
        text.toCRLF();
        part.getBodyDb().takeSb(text);
    } else {
        part.setTransferEncoding("base64", log);
    }
}

// ----=_NextPart_3f0_a12c_4be1b6d4.8f2a91c7
void makeSigningBoundary(StringBuffer& out) {
    StringBuffer uuid;
    generateUuid(uuid);
    std::string_view digits = uuid.view();
    out.setString("----=_NextPart_");
    out.append3(digits.substr(0, 3), "_", digits.substr(3, 4));
    out.append3("_", digits.substr(9, 4), digits.substr(14, 4));
    out.append2(".", digits.substr(24, 8));
}

TextView orElse(const std::optional<StringBuffer>& name, TextView other) { return name ? TextView(*name) : other; }

}  // namespace

void MimeSealing::choose(const Algorithms& algorithms) {
    m_chosen = algorithms;
    signing.hashId = algorithms.signingHash.id;
    envelope.cipherId = algorithms.cipher.id;
    envelope.oaepHash = algorithms.oaepHash.id;
    envelope.oaepMgfHash = algorithms.oaepMgfHash.id;
}

void MimeSealing::write(const MimeMessage2& part, DataBuffer& mime, LogBase& log) const {
    OutputDataBuffer out(mime);
    MimeWriter::Settings settings = writing;
    settings.contentFieldsOnly = fields == outside;
    MimeWriter(out, settings, nullptr, log).message(part, false);
}

bool MimeSealing::sign(const DataBuffer& mime, bool detached, const Ref<Certificate>& signer, SystemCerts& store,
                       DataBuffer& der, const _qvIoParams& io, LogBase& log) const {
    if (signing.hashId == HashId::none) return m_chosen.signingHash.isKnown("SigningHashAlg", log);
    CmsSigning settings = signing;
    settings.detached = detached;
    StringBuffer name;
    hashIdToName(signing.hashId, name);
    log.LogDataSb("digestAlgorithm", name);
    _qvMemoryDataSource source(mime.bytes());
    return createPkcs7Signature(source, {signer}, store, der, settings, cades, io, log);
}

// What is kept of a signed message around the part no longer holds.
void MimeSealing::becomePkcs7(MimeMessage2& part, DataBuffer& der, const char* smimeType, LogBase& log) const {
    part.removeAllParts();
    part.setDisposition("attachment", orElse(filename, "smime.p7m"), log);
    part.setTransferEncoding("base64", log);
    part.clearCharset(log);
    MimeMessage2::TypeFields type;
    type.type = xPkcs7 ? "application/x-pkcs7-mime" : "application/pkcs7-mime";
    type.name = "smime.p7m";
    type.smimeType = smimeType;
    type.protocol = type.micalg = type.typeParam = "";
    part.setContentTypeFields(type, log);
    part.getBodyDb().takeDb(der);
    for (MimeMessage2* outer = &part; outer; outer = outer->getParent()) outer->getRawMimeDb().clear();
}

bool MimeSealing::signBeside(MimeMessage2& part, const Ref<Certificate>& signer, SystemCerts& store,
                             const _qvIoParams& io, LogBase& log) const {
    auto content = part.clone();
    makeCanonical(*content, log);
    DataBuffer mime, der;
    write(*content, mime, log);
    if (mime.text().starts_with("\r\n\r\n")) mime.removeHead(2);  // a part without fields
    if (!sign(mime, true, signer, store, der, io, log)) return false;
    if (fields == outside) content->removeNonContentFields();
    content->setRawMime(mime.bytes());

    const char* signatureType = xPkcs7 ? "application/x-pkcs7-signature" : "application/pkcs7-signature";
    auto signature = MimeMessage2::createNewObject();
    signature->setTransferEncoding("base64", log);
    MimeMessage2::TypeFields type;
    type.type = signatureType;
    type.name = "smime.p7s";
    signature->setContentTypeFields(type, log);
    signature->setDisposition("attachment", orElse(filename, "smime.p7s"), log);
    signature->getBodyDb().takeDb(der);

    StringBuffer boundary, micalg;
    makeSigningBoundary(boundary);
    hashIdToName(signing.hashId, micalg);
    part.removeAllParts();
    part.clearBody();
    if (fields == inside) part.removeNonContentFields();
    part.clearCharset(log);
    for (const char* name : {"Content-Disposition", "Content-Transfer-Encoding"}) part.removeHeaderField(name, true);
    part.setContentTypeFields({.type = "multipart/signed",
                               .name = "",
                               .protocol = signatureType,
                               .micalg = micalg,
                               .boundary = boundary,
                               .smimeType = "",
                               .typeParam = ""},
                              log);
    part.addPart(std::move(content));
    part.addPart(std::move(signature));
    return true;
}

bool MimeSealing::signAround(MimeMessage2& part, const Ref<Certificate>& signer, SystemCerts& store,
                             const _qvIoParams& io, LogBase& log) const {
    DataBuffer mime, der;
    write(part, mime, log);
    if (!sign(mime, false, signer, store, der, io, log)) return false;
    becomePkcs7(part, der, "signed-data", log);
    return true;
}

bool MimeSealing::encrypt(MimeMessage2& part, const std::vector<Ref<Certificate>>& recipients, const _qvIoParams& io,
                          LogBase& log) const {
    if (envelope.cipherId == CipherId::unknown) return m_chosen.cipher.isKnown("Pkcs7CryptAlg", log);
    if (envelope.oaep &&
        !(m_chosen.oaepHash.isKnown("OaepHash", log) && m_chosen.oaepMgfHash.isKnown("OaepMgfHash", log)))
        return false;
    DataBuffer mime, der;
    write(part, mime, log);
    _qvMemoryDataSource source(mime.bytes());
    if (!createPkcs7Enveloped(source, recipients, der, envelope, io, log)) return false;
    becomePkcs7(part, der, "enveloped-data", log);
    return true;
}

}  // namespace quarvel
