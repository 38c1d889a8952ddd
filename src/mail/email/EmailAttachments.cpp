// Which parts of a mail are attachments.

#include "core/LogBase.h"
#include "mail/email/EmailParts.h"

namespace quarvel {

namespace {

struct Decision {
    bool isAttachment;
    const char* reason;
};

bool beginsWithAny(const StringBuffer& text, std::initializer_list<const char*> starts) {
    for (const char* start : starts)
        if (text.beginsWith(start)) return true;
    return false;
}

bool isWebArchive(const MimeMessage2& part) { return part.isAttachment() && part.getFilename().endsWithNoCase(".mht"); }

Decision decideInline(const MimeMessage2& part, bool inMixed) {
    const StringBuffer& type = part.getContentType();
    if (!part.getFilename().isEmpty()) return {true, "Yes, inline AND has filename"};
    if (inMixed && beginsWithAny(type, {"image/", "application/", "audio/", "video/"}))
        return {true, "Yes, under multipart-mixed AND image/application/audio/video"};
    if (type.beginsWith("image/") && type.contains("-tiff")) return {true, "Yes, image/*-tiff"};
    return {false, "No, inline AND no filename"};
}

Decision decide(const MimeMessage2& part, bool inMixed) {
    const StringBuffer &type = part.getContentType(), &name = part.getName();
    if (part.isMultipart()) return {false, "No (multipart enclosure)"};
    if (type.equals("message/rfc822"))
        return isWebArchive(part) ? Decision{true, "Yes (MHT)"} : Decision{false, "No (message/rfc822)"};
    if (type.contains("pkcs7-signature"))
        return part.isAttachment() ? Decision{true, "Yes (pkcs7-signature AND disposition=attachment)"}
                                   : Decision{false, "No (pkcs7-signature)"};
    if (part.isAttachment()) return {true, "Yes (disposition=attachment)"};
    if (type.beginsWith("application/")) return {true, "Yes (content-type=application)"};
    if (part.getDisposition().equalsNoCase("inline")) return decideInline(part, inMixed);
    if (inMixed && type.equals("text/plain") &&
        part.header().fieldValueMatches("Content-Class", "*content-classes:message*", true))
        return {true, "Yes, because of Content-Class header."};
    if (!name.isEmpty() && part.getTransferEncoding().equalsNoCase("base64"))
        return {true, "Yes, has name attribute and base64 encoding."};
    if (name.endsWithNoCase(".pem") || name.endsWithNoCase(".pmi") || name.endsWithNoCase(".gtr"))
        return {true, "Yes, special name file suffixes: pem, pmi, gtr"};
    return {false, "No, attachment is not indicated."};
}

void logReason(const MimeMessage2& part, const char* reason, LogBase& log) {
    if (!log.isVerbose()) return;
    LogContextExitor context(log, "attachmentReason");
    log.LogDataSb("contentType", part.getContentType());
    StringBuffer subject, from;
    if (part.header().getMimeFieldUtf8("Subject", subject)) log.LogDataSb("subject", subject);
    if (part.header().getMimeFieldUtf8("From", from)) log.LogDataSb("from", from);
    const std::pair<const char*, const StringBuffer&> names[] = {
        {"disposition", part.getDisposition()}, {"filename", part.getFilename()}, {"name", part.getName()}};
    for (auto& [tag, text] : names)
        if (!text.isEmpty()) log.LogDataSb(tag, text);
    log.LogInfo(reason);
}

bool isFax(const MimeMessage2& part) { return part.getContentType().equals("multipart/fax-message"); }

class Collector {
public:
    Collector(std::vector<MimeMessage2*>& found, LogBase& log) : m_found(found), m_log(log) {}

    void collect(MimeMessage2& part, bool inMixed) {
        if (!part.isMultipart() && isEmailAttachment(part, inMixed, m_log)) {
            m_found.push_back(&part);
            return;
        }
        const bool isMixed = isMixedLike(part);
        const bool isRelated = isEnclosure(part, Enclosure::related) || isFax(part);
        const bool isAlternative = isEnclosure(part, Enclosure::alternative);
        const bool isSigned = part.getContentType().equals("multipart/signed");
        const bool isOther = part.isMultipart() && !isMixed && !isAlternative && !isSigned;
        bool textIsOver = false;  // what follows the texts is no text
        for (int i = 0; i < part.getNumParts(); ++i) {
            MimeMessage2& inner = *part.getPart(i);
            const bool innerIsAlternative = isEnclosure(inner, Enclosure::alternative);
            const bool innerIsRelated = isEnclosure(inner, Enclosure::related);
            if (isMixed && textIsOver && !inner.isMultipart() && !inner.getContentType().equals("message/rfc822")) {
                take(inner, "Yes (follows multipart/mixed)");
                continue;
            }
            textIsOver |= innerIsAlternative || innerIsRelated;
            if (isMixed && isEmailAttachment(inner, true, m_log)) {
                m_found.push_back(&inner);
                continue;
            }
            LogNull quiet;
            const bool isReport = inner.getContentType().beginsWith("message/");
            if ((isRelated || (isOther && !isReport)) && isStrictAttachment(inner, quiet)) {
                take(inner, "Yes (multipart related/fax AND strict attachment)");
                continue;
            }
            if (isAlternative || isSigned || inner.isMultipart()) collect(inner, isMixed);
        }
    }

private:
    void take(MimeMessage2& part, const char* reason) {
        logReason(part, reason, m_log);
        m_found.push_back(&part);
    }

    std::vector<MimeMessage2*>& m_found;
    LogBase& m_log;
};

}  // namespace

bool isEmailAttachment(const MimeMessage2& part, bool inMixed, LogBase& log) {
    LogContextExitor context(log, "isEmailAttachment", log.isVerbose());
    Decision decision = decide(part, inMixed);
    logReason(part, decision.reason, log);
    return decision.isAttachment;
}

bool isStrictAttachment(const MimeMessage2& part, LogBase& log) {
    if (part.isMultipart() || part.getContentType().equals("message/rfc822")) return false;
    if (!part.getContentType().beginsWith("application/")) {
        if (!part.isAttachment() && log.isVerbose())
            log.LogInfo("Not strict attachment because 'attachment' keyword not found in disposition.");
        return part.isAttachment();
    }
    // The address of a script, not a name
    bool isQuery = part.getName().containsChar('?') && part.getName().containsChar('&');
    if (isQuery && log.isVerbose()) log.LogInfo("Not strict attachment because of special chars in name attribute.");
    return !isQuery;
}

std::vector<MimeMessage2*> collectAttachments(MimeMessage2& root, LogBase& log) {
    std::vector<MimeMessage2*> found;
    Collector(found, log).collect(root, isMixedLike(root));
    return found;
}

int getNumAttachments(MimeMessage2& root, LogBase& log) { return int(collectAttachments(root, log).size()); }

MimeMessage2* getAttachment(MimeMessage2& root, int index) {
    LogNull log;
    return elementAt(collectAttachments(root, log), index);
}

}  // namespace quarvel
