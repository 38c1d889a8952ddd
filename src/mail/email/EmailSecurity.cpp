// Signed and encrypted forms of a mail (RFC 8551), and bodies that a password encrypts.

#include <algorithm>

#include "core/Ascii.h"
#include "core/Crc32.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "crypto/cipher/CryptAes.h"
#include "mail/email/Email2.h"
#include "mail/mime/MimeSealing.h"
#include "pki/cms/Enveloping.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

// Mail systems take off blanks at the end of a line, and write ">From" for "From". A signature would break.
bool isFragile(std::string_view text) {
    for (std::string_view sign : {" \r\n", "\t\r\n", " \n", "\t\n", "\nFrom "})
        if (text.find(sign) != text.npos) return true;
    return text.starts_with("From ") || text.ends_with(' ') || text.ends_with('\t');
}

void protect(MimeMessage2& part, LogBase& log) {
    if (part.hasValidRawMime()) return;
    for (int i = 0; i < part.getNumParts(); ++i) protect(*part.getPart(i), log);
    const StringBuffer& encoding = part.getTransferEncoding();
    bool isPlain = !encoding.equalsNoCase("base64") && !encoding.equalsNoCase("quoted-printable");
    bool hasOwnEncodings = part.isMultipart() || part.getContentType().beginsWith("message/");
    if (isPlain && !hasOwnEncodings && isFragile(part.getBodyDb().text()))
        part.setTransferEncoding("quoted-printable", log);
}

}  // namespace

// Of all texts and files, in whatever order and places. Header fields and encodings also change when a mail is written.
static uint64_t sumOf(const MimeMessage2& part) {
    constexpr uint64_t prime = 0x100000001B3;
    const DataBuffer& body = part.getBodyDb();
    uint64_t sum = part.getNumParts() > 0
                       ? 0
                       : (uint64_t(body.getSize()) << 32 | crc32(0, body.getData(), body.getSize())) * prime + 1;
    for (int i = 0; i < part.getNumParts(); ++i) sum += sumOf(*part.getPart(i));
    return sum;
}

uint64_t Email2::sumOfContent() const { return sumOf(*m_root); }

bool Email2::saysWhatWasSigned() const {
    return common.security.numSignedLayers > 0 && common.signedContent == sumOfContent();
}

// What is signed or encrypted is ready to be sent, and a copy: this mail stays as it is.
Email2::Mail Email2::copyToSeal(MimeSealing& how, LogBase& log) {
    Mail copy = clone_v3();
    copy->prepareTransferEncodings(log);
    protect(copy->root(), log);
    how.fields = MimeSealing::outside;
    how.writing = copy->writerSettings("QVX-");
    return copy;
}

bool Email2::findSigner(SystemCerts& store, const char* noneMessage, LogBase& log) {
    if (common.signingCert) {
        log.LogInfo("Using pre-specified certificate.");
        return true;
    }
    StringBuffer address;
    getFromAddress(address);
    log.LogInfo("Searching for certificate based on email address..");
    common.signingCert = store.findByEmailAddr(address, SystemCerts::MailRole::signer, log);
    if (common.signingCert) return true;
    log.LogError(noneMessage);
    log.LogDataSb("email_address", address);
    return false;
}

Email2::Mail Email2::createMultipartSigned(const MimeSealing& settings, SystemCerts& store, LogBase& log) {
    LogContextExitor context(log, "createMultipartSigned");
    if (!findSigner(store, "Failed to find certificate for detached digital signature", log)) return nullptr;
    MimeSealing how(settings);
    Mail mail = copyToSeal(how, log);
    const bool hasAttachments = getNumAttachments(mail->root(), log) > 0;
    mail->removeHeaderField("Disposition-Notification-To");
    if (!how.signBeside(mail->root(), common.signingCert, store, nullptr, log)) {
        log.LogError("Failed to create digitally signed email.");
        return nullptr;
    }
    // Nobody can see them from outside.
    if (hasAttachments) mail->root().setHeaderField("X-MS-Has-Attach", "yes", log);
    return mail;
}

Email2::Mail Email2::createSignedData(const MimeSealing& settings, SystemCerts& store, LogBase& log) {
    LogContextExitor context(log, "createSignedData");
    if (!findSigner(store, "Failed to find certificate for digital signature", log)) return nullptr;
    MimeSealing how(settings);
    Mail mail = copyToSeal(how, log);
    if (how.signAround(mail->root(), common.signingCert, store, nullptr, log)) return mail;
    log.LogError("Failed to create digitally signed email.");
    return nullptr;
}

bool Email2::findRecipientCerts(SystemCerts& store, std::vector<Ref<Certificate>>& found, LogBase& log) const {
    if (!common.encryptCerts.empty()) {
        log.LogInfo("Using explicit certificates for encryption.");
        found = common.encryptCerts;
        return true;
    }
    log.LogInfo("Searching for encryption certificates based on recipient email addresses.");
    constexpr struct {
        Kind kind;
        const char *address, *certificate;
    } lists[] = {{to, "toAddr", "to_certDN"}, {cc, "ccAddr", "cc_certDN"}, {bcc, "bccAddr", "bcc_certDN"}};
    bool isComplete = true;
    for (auto& list : lists) {
        for (auto& recipient : recipients(list.kind)) {
            if (recipient->address.isEmpty()) continue;
            log.LogDataX(list.address, recipient->address);
            LogNull quiet;
            Ref<Certificate> certificate =
                store.findByEmailAddr(recipient->address, SystemCerts::MailRole::recipient, quiet);
            if (!certificate) {
                log.LogDataX("NoCertificateFound", recipient->address);
                isComplete = false;
                continue;
            }
            XString name;
            certificate->getSubjectDN(name, quiet);
            log.LogDataX(list.certificate, name);
            found.push_back(std::move(certificate));
        }
    }
    if (!isComplete) return fail(log, "Failed to find one or more certificates for encryption");
    return !found.empty() || fail(log, "No recipients for encryption.");
}

Email2::Mail Email2::createPkcs7Mime(const MimeSealing& settings, SystemCerts& store, LogBase& log) {
    LogContextExitor context(log, "createPkcs7Mime");
    std::vector<Ref<Certificate>> certificates;
    if (!findRecipientCerts(store, certificates, log)) return nullptr;
    MimeSealing how(settings);
    if (log.hasOption("MsLegacyEncrypt") && !chooseLegacyEnvelope(certificates, how.envelope, log)) return nullptr;
    Mail mail = copyToSeal(how, log);
    if (how.encrypt(mail->root(), certificates, nullptr, log)) return mail;
    log.LogError("Failed to encrypt message");
    return nullptr;
}

bool Email2::isSigned() const {
    const StringBuffer& type = root().getContentType();
    return common.security.numSignedLayers > 0 || type.contains("pkcs7-signature") ||
           type.equals("application/pkcs7") || root().isSignedData();
}

bool Email2::isEncrypted() const {
    return common.security.numEncryptedLayers > 0 ||
           (root().getContentType().contains("pkcs7-mime") && !root().isSignedData());
}

// Encryption by a password. Stored mails rely on this form: AES with 128 bits, CBC, an IV of zeros, base64 in lines,
// and a field that says how the part was written before.

namespace {

constexpr char formerEncoding[] = "x-original-encoding";

template <class Action>
void forEachBody(MimeMessage2& part, Action action) {
    if (!part.getBodyDb().isEmpty()) action(part);
    for (int i = 0; i < part.getNumParts(); ++i) forEachBody(*part.getPart(i), action);
}

_qvSymSettings settingsFor(TextView password) {
    _qvSymSettings settings;
    settings.setKeyLength(128, CipherId::aes);
    settings.setKeyFromPassword(password);
    return settings;
}

bool isRubbish(std::string_view text) {
    auto isControl = [](char c) { return uint8_t(c) < ' ' && !isBlank(uint8_t(c)) && c != '\f' && c != '\x1B'; };
    return !isValidUtf8Text(text) && std::any_of(text.begin(), text.end(), isControl);
}

// False for another password. It shows in the padding, but for one of 256, and then in the text.
bool decryptBody(const MimeMessage2& part, bool legacy, _qvSymSettings& settings, DataBuffer& out, LogBase& log) {
    const DataBuffer& body = part.getBodyDb();
    const bool isBase64 = !legacy && ContentCoding::isBase64Text(body.text());
    DataBuffer decoded;
    if (isBase64) ContentCoding::decodeBase64ToDb(body.text(), decoded);
    const DataBuffer& encrypted = isBase64 ? decoded : body;
    return _qvCryptAes2().decryptAll(settings, encrypted, out, log) && out.getSize() < encrypted.getSize() &&
           !(part.isText() && !part.isAttachment() && isRubbish(out.text()));
}

}  // namespace

bool Email2::email_aesEncrypt(const XString& password, LogBase& log) {
    _qvSymSettings settings = settingsFor(password);
    std::vector<std::pair<MimeMessage2*, StringBuffer>> bodies;
    bool isGood = true;
    forEachBody(root(), [&](MimeMessage2& part) {
        DataBuffer encrypted;
        StringBuffer text;
        isGood = isGood && _qvCryptAes2().encryptAll(settings, part.getBodyDb(), encrypted, log);
        ContentCoding().encodeBase64(encrypted.getData(), encrypted.getSize(), text);
        bodies.emplace_back(&part, std::move(text));
    });
    if (!isGood) return false;
    for (auto& [part, text] : bodies) {
        part->getBodyDb().takeSb(text);
        part->changeHeaderField(formerEncoding, part->getTransferEncoding(), {.allowEmpty = true}, log);
        part->setTransferEncoding("base64", log);
    }
    return true;
}

bool Email2::email_aesDecrypt(const XString& password, bool legacy, LogBase& log) {
    LogContextExitor context(log, "email_aesDecrypt");
    std::vector<std::pair<MimeMessage2*, DataBuffer>> bodies;
    auto decryptAll = [&](TextView key) {
        _qvSymSettings settings = settingsFor(key);
        bodies.clear();
        bool isGood = true;
        forEachBody(root(), [&](MimeMessage2& part) {
            if (!isGood) return;
            DataBuffer text;
            isGood = decryptBody(part, legacy, settings, text, log);
            bodies.emplace_back(&part, std::move(text));
        });
        return isGood;
    };
    // Mails from elsewhere may have been encrypted with the password in another charset.
    DataBuffer inLegacyCharset;
    bool isGood =
        decryptAll(password) ||
        (!password.is7bit() && EncodingConvert::convertWithoutLoss(legacyCodePage(), password, inLegacyCharset) &&
         decryptAll(inLegacyCharset.text()));
    inLegacyCharset.secureClear();
    if (!isGood) return fail(log, "The password is wrong, or not everything in this mail was encrypted.");
    for (auto& [part, text] : bodies) {
        StringBuffer encoding;
        part->header().getMimeFieldUtf8(formerEncoding, encoding);
        part->getBodyDb().takeDb(text);
        part->setTransferEncoding(encoding, log);
        part->removeHeaderField(formerEncoding, true);
    }
    return true;
}

}  // namespace quarvel
