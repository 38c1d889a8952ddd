// What kind of part it is, and where others are.

#include <algorithm>

#include "mail/mime/MimeMessage2.h"

namespace quarvel {

namespace {

bool isPkcs7Mime(const MimeMessage2& part) {
    return part.getContentType().equals("application/pkcs7-mime") ||
           part.getContentType().equals("application/x-pkcs7-mime");
}

// GroupWise names no type. The third byte tells its signed data from encrypted ones.
bool isSignedByGroupWise(const MimeMessage2& part) {
    const MimeField* mailer = part.header().findField("X-Mailer");
    return mailer && mailer->value().containsNoCase("GroupWise") && part.getBodyDb().getSize() > 3 &&
           part.getBodyDb().byteAt(2) == '2';
}

}  // namespace

bool MimeMessage2::isInCharset() const {
    return isText() || getContentType().isEmpty() || (getContentType().equals("application/xml") && getCodePage() != 0);
}

bool MimeMessage2::isMultipartSigned() const {
    return getContentType().equals("multipart/signed") &&
           !m_contentType.m_protocol.equalsNoCase("application/pgp-signature");
}

bool MimeMessage2::isSignedData() const {
    return isPkcs7Mime(*this) && (isSignedByGroupWise(*this) || m_contentType.m_smimeType.equalsNoCase("signed-data") ||
                                  m_contentType.m_protocol.containsNoCase("signature"));
}

bool MimeMessage2::isEncrypted() const { return isPkcs7Mime(*this) && !isSignedData(); }

bool MimeMessage2::isEnvelopedPkcs7() const {
    return isPkcs7Mime(*this) && !isSignedByGroupWise(*this) && !m_contentType.m_smimeType.equalsNoCase("signed-data");
}

bool MimeMessage2::containsSignedParts() const {
    return isMultipartSigned() || isSignedData() ||
           std::any_of(m_parts.begin(), m_parts.end(), [](const Part& part) { return part->containsSignedParts(); });
}

bool MimeMessage2::containsEncryptedParts() const {
    return isEncrypted() ||
           std::any_of(m_parts.begin(), m_parts.end(), [](const Part& part) { return part->containsEncryptedParts(); });
}

MimeMessage2* MimeMessage2::findPartById(uint64_t id) {
    if (m_id == id) return this;
    for (Part& part : m_parts)
        if (MimeMessage2* found = part->findPartById(id)) return found;
    return nullptr;
}

MimeMessage2* MimeMessage2::findPartByContentType(TextView type, MimeMessage2** parent) {
    for (Part& part : m_parts) {
        if (part->getContentType().equalsNoCase(type)) {
            if (parent) *parent = this;
            return part.get();
        }
        if (!part->isMultipart()) continue;
        if (MimeMessage2* found = part->findPartByContentType(type, parent)) return found;
    }
    return nullptr;
}

MimeMessage2* MimeMessage2::findHtmlBody() {
    auto firstPart = [](MimeMessage2& of, auto matches) -> MimeMessage2* {
        auto found = std::find_if(of.m_parts.begin(), of.m_parts.end(), [&](Part& part) { return matches(*part); });
        return found == of.m_parts.end() ? nullptr : found->get();
    };
    auto isHtml = [](const MimeMessage2& part) { return part.getContentType().equals("text/html"); };
    auto isHtmlText = [&](const MimeMessage2& part) { return isHtml(part) && !part.isAttachment(); };

    MimeMessage2* at = this;
    while (!at->isMultipartAlternative() && at->getNumParts() > 0) {
        MimeMessage2* next =
            firstPart(*at, [&](auto& part) { return part.isMultipartAlternative() || isHtmlText(part); });
        if (next && !next->isMultipartAlternative()) return next;
        if (!next) next = firstPart(*at, [](auto& part) { return part.isMultipart(); });
        if (!next) return nullptr;
        at = next;
    }
    if (at->isMultipartAlternative()) return firstPart(*at, isHtmlText);
    return isHtml(*at) ? at : nullptr;
}

}  // namespace quarvel
