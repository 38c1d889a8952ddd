// S/MIME messages: signatures are checked, envelopes opened, and their content takes their place.

#include <algorithm>
#include <iterator>

#include "core/LogBase.h"
#include "header/FileTypes.h"
#include "mail/mime/MimeMessage2.h"
#include "mail/mime/UnwrapInfo.h"
#include "pki/cms/Cades.h"
#include "pki/cms/ExpectedSigners.h"
#include "pki/cms/Pkcs7.h"

namespace quarvel {

void UnwrapInfo::logOutcome(LogBase& log) const {
    const bool isSigned = numSignedLayers > 0, isEncrypted = numEncryptedLayers > 0;
    if (!signaturesValid)
        log.LogError("Not all signatures were valid");
    else if (isSigned)
        log.LogInfo("All signatures are valid");
    if (!decryptOk)
        log.LogError("Not all data was decrypted");
    else if (isEncrypted)
        log.LogInfo("All data successfully decrypted");
    if (isSigned) log.LogDataLong("num_parts_signed", numSignedLayers);
    if (isEncrypted) log.LogDataLong("num_parts_encrypted", numEncryptedLayers);
}

namespace {

class Unwrapper {
public:
    // What became of a part's outermost layer.
    enum Outcome { none, opened, failed };

    Unwrapper(UnwrapInfo& info, const _clsCades& cades, SystemCerts& certs, LogBase& log)
        : m_info(info), m_cades(cades), m_certs(certs), m_log(log) {}

    bool unwrapAll(MimeMessage2& part) {
        m_takesAll = true;
        LogContextExitor context(m_log, "unwrapInner2");
        constexpr int mostLayers = 30;
        for (int layers = 0;; ++layers) {
            if (layers > mostLayers) return fail(m_log, "There are too many layers of signatures and encryption.");
            Outcome outcome = unwrapLayer(part);
            if (outcome == failed) return true;
            if (outcome == none) break;
        }
        if (m_info.stopAtMultipartMixed && part.isMultipartMixed()) return true;
        bool isWhole = true;
        for (int i = 0; i < part.getNumParts(); ++i) isWhole &= unwrapDeeper(*part.getPart(i));
        return isWhole;
    }

    Outcome unwrapLayer(MimeMessage2& part) {
        if (part.isMultipartSigned()) return m_info.skipSigned ? none : unwrapMultipartSigned(part);
        if (part.isSignedData() || part.isEnvelopedPkcs7()) return unwrapPkcs7(part);
        return none;
    }

private:
    bool unwrapDeeper(MimeMessage2& part) {
        UnwrapInfo info;
        info.stopAtMultipartMixed = m_info.stopAtMultipartMixed;
        info.skipEncrypted = m_info.skipEncrypted;
        info.skipSigned = m_info.skipSigned;
        info.expectedSigners = m_info.expectedSigners;
        info.part = &part;
        bool isWhole = Unwrapper(info, m_cades, m_certs, m_log).unwrapAll(part);
        auto deeper = std::move(info.deeper);
        if (info.unwrapAttempted) m_info.deeper.push_back(std::move(info));
        std::move(deeper.begin(), deeper.end(), std::back_inserter(m_info.deeper));
        return isWhole;
    }

    Outcome signatureFails(TextView reason) {
        m_log.LogError(reason);
        m_info.signaturesValid = false;
        return failed;
    }
    Outcome envelopeFails(TextView reason) {
        m_log.LogError(reason);
        m_info.decryptOk = false;
        return failed;
    }

    // The content, and a signature beside it. What cannot be checked is not good, and stays as it is.
    Outcome unwrapMultipartSigned(MimeMessage2& part) {
        LogContextExitor context(m_log, "unwrapMultipartSigned");
        ++m_info.numSignedLayers;
        m_info.unwrapAttempted = true;
        if (part.getNumParts() != 2) {
            m_log.LogDataLong("num_parts", part.getNumParts());
            return signatureFails("unwrap multipart/signed: number of parts is not equal to 2");
        }
        auto isSignature = [](const MimeMessage2& one) {
            return one.getContentType().equals("application/pkcs7-signature") ||
                   one.getContentType().equals("application/x-pkcs7-signature");
        };
        const int place = isSignature(*part.getPart(0)) ? 0 : 1;
        const MimeMessage2& signature = *part.getPart(place);
        if (!isSignature(signature)) {
            m_log.LogDataSb("content_type", signature.getContentType());
            return signatureFails("unwrap multipart/signed: unexpected content type");
        }
        Pkcs7 message;
        if (!message.loadPkcs7Der(signature.getBodyDb(), Pkcs7::signedDataType, &m_certs, m_log) ||
            message.contentType() != Pkcs7::signedDataType)
            return signatureFails("Failed to create PKCS7 from DER.");
        bool isGood = isSignatureOf(message, part.getPart(1 - place)->getRawMimeDb().text()) &&
                      isByExpectedSigner(message, m_info.expectedSigners, m_log);
        recordSigners(message);
        if (!isGood) signatureFails("Failed to verify detached digital signature");
        auto inner = part.detachPart(1 - place);
        // A bad signature ends the work on this part, but not on what it holds.
        if (m_takesAll && !isGood) unwrapAll(*inner);
        part.replaceContentBy(*inner, m_log);
        return isGood ? opened : failed;
    }

    static constexpr const char* timestampIsNone = "A time stamp is no signature of a message.";

    // What is signed has CR LF at its line ends (RFC 8551, 3.1.1). It may have lost them on its way, and some programs
    // sign what has others.
    bool isSignatureOf(Pkcs7& message, std::string_view content) {
        if (message.isTimestamp()) return fail(m_log, timestampIsNone);
        const size_t numRecorded = m_log.countLastJsonData("");
        auto verify = [&](std::string_view text) {
            m_log.shortenLastJsonData(numRecorded);
            _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
            return message.verifyDetachedSignature(source, cades(), nullptr, m_log);
        };
        if (verify(content)) return true;
        SilentLog silent(m_log);
        StringBuffer other(content);
        other.toCRLF();
        if (other.view() != content && verify(other.view())) return true;
        other.replaceAllOccurrences("\r\n", "\n");
        return other.view() != content && verify(other.view());
    }

    // A CMS message for a body. What it is, it says itself; what the header says counts when it cannot be read.
    Outcome unwrapPkcs7(MimeMessage2& part) {
        LogContextExitor context(m_log, "unwrapMime");
        const bool isCalledSigned = part.isSignedData();
        Pkcs7 message;
        auto bareType = isCalledSigned ? Pkcs7::signedDataType : Pkcs7::envelopedDataType;
        bool isLoaded = message.loadPkcs7Der(part.getBodyDb(), bareType, &m_certs, m_log);
        if (isLoaded && message.contentType() == Pkcs7::signedDataType) return unwrapSignedData(part, message);
        if (isLoaded && message.contentType() == Pkcs7::envelopedDataType) return unwrapEnvelope(part, message);
        if (isCalledSigned ? m_info.skipSigned : m_info.skipEncrypted) return none;
        m_info.unwrapAttempted = true;
        ++(isCalledSigned ? m_info.numSignedLayers : m_info.numEncryptedLayers);
        return isCalledSigned ? signatureFails("Failed to create PKCS7 from DER..") : envelopeFails("Not PKCS7 DER");
    }

    Outcome unwrapSignedData(MimeMessage2& part, Pkcs7& message) {
        const Pkcs7_SignedData& data = *message.signedData();
        // A message may just bring certificates.
        if (m_info.skipSigned || (!part.isSignedData() && !data.hasContent && data.signers.empty())) return none;
        ++m_info.numSignedLayers;
        m_info.unwrapAttempted = true;
        if (!data.hasContent) return signatureFails("The signature has no content.");
        if (message.isTimestamp()) return signatureFails(timestampIsNone);
        DataBuffer content;
        bool isGood = message.verifyOpaqueSignature(content, cades(), nullptr, m_log) &&
                      isByExpectedSigner(message, m_info.expectedSigners, m_log);
        recordSigners(message);
        if (!isGood) signatureFails("Failed to verify signature (Unwrap Signed Data)");
        if (!replaceBy(part, content)) return signatureFails(tooDeep);
        return isGood ? opened : failed;
    }

    Outcome unwrapEnvelope(MimeMessage2& part, Pkcs7& message) {
        if (m_info.skipEncrypted) return none;
        ++m_info.numEncryptedLayers;
        m_info.unwrapAttempted = true;
        DataBuffer content, der;
        bool notExportable = false;
        if (!message.unEnvelopeEncrypted(m_certs, content, der, notExportable, m_log))
            return envelopeFails("Failed to unenvelope message");
        if (auto certificate = der.isEmpty() ? nullptr : Certificate::createFromDer(der.bytes(), m_log)) {
            XString issuer, subject;
            certificate->getIssuerDnValues(issuer, m_log);
            certificate->getSubjectDnValues(subject, m_log);
            m_log.LogDataX("cert_issuer", issuer);
            m_log.LogDataX("cert_subject", subject);
            m_info.decryptCerts.push_back(std::move(certificate));
        }
        m_log.LogDataInt64("unenvelopedDataSize", int64_t(content.getSize()));
        return replaceBy(part, content) ? opened : envelopeFails(tooDeep);
    }

    // Some programs ask for the system's verifier, which knows none of the options.
    const _clsCades& cades() const {
        static const _clsCades none;
        return m_log.hasOption("MsLegacyVerify") ? none : m_cades;
    }

    void recordSigners(const Pkcs7& message) {
        for (int i = 0; i < message.getNumSignerCerts(); ++i) {
            UnwrapInfo::Signer signer{message.getSignerCert(i), {}, message.store()};
            message.getSignerSigningTime(i, signer.signingTime);
            if (signer.certificate) m_info.signers.push_back(std::move(signer));
        }
    }

    // False, and nothing changes, for a message that nests without end in signatures.
    bool replaceBy(MimeMessage2& part, const DataBuffer& content) {
        LogContextExitor context(m_log, "replaceWithUnenveloped");
        auto inner = MimeMessage2::createNewObject();
        // "report.pdf.p7m" holds no message but a file.
        StringBuffer name(part.getName()), type;
        if (name.endsWithNoCase(".p7m")) name.shorten(4);
        contentTypeForFilename(name, type);
        if (type.isEmpty() || type.contains("mime")) {
            inner->loadMimeComplete(content.text(), true, false, m_log);
        } else {
            m_log.LogInfo("Unwrapped non-MIME document.");
            m_log.LogDataSb("name", name);
            m_log.LogDataSb("contentType", type);
            inner->setContentType(type, true, m_log);
            inner->setTransferEncoding("base64", m_log);
            inner->setDisposition("attachment", name, m_log);
            inner->setBodyRaw(content.bytes());
        }
        if (part.getLevel() + inner->getHeight() > MimeMessage2::maxDepth) return false;
        part.replaceContentBy(*inner, m_log);
        return true;
    }

    static constexpr const char* tooDeep = "The parts are nested too deeply.";
    bool m_takesAll = false;
    UnwrapInfo& m_info;
    const _clsCades& m_cades;
    SystemCerts& m_certs;
    LogBase& m_log;
};

}  // namespace

bool MimeMessage2::unwrapSecurity(UnwrapInfo& info, const _clsCades& cades, SystemCerts& certs, LogBase& log) {
    info.resetOutcome();
    return Unwrapper(info, cades, certs, log).unwrapAll(*this);
}

void MimeMessage2::unwrapOneLayer(UnwrapInfo& info, const _clsCades& cades, SystemCerts& certs, LogBase& log) {
    info.resetOutcome();
    Unwrapper(info, cades, certs, log).unwrapLayer(*this);
}

}  // namespace quarvel
