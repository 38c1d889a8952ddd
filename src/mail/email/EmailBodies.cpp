// Puts texts in their place. A mail may be one part, or have alternatives, related items and attachments around it.

#include "core/LogBase.h"
#include "header/Boundary.h"
#include "mail/email/Email2.h"
#include "mail/mime/HtmlLinks.h"

namespace quarvel {

namespace {

void verbose(LogBase& log, TextView message) {
    if (log.isVerbose()) log.LogInfo(message);
}

StringBuffer typeForBody(TextView mediaType, bool isText, LogBase& log) {
    StringBuffer type(mediaType);
    type.trim();
    type.toLowerCase();
    if (!type.beginsWith("multipart/")) return type;
    log.LogError("Invalid body content type.");
    return StringBuffer(isText ? "text/plain" : "application/octet-stream");
}

// How a text in a charset is best written.
const char* encodingFor(int codePage) {
    if (codePage == codepage::ascii) return "7bit";
    bool isUnreadable = (codePage >= 932 && codePage <= 950) || (codePage >= 50220 && codePage <= 54936);
    return isUnreadable ? "base64" : "quoted-printable";
}

void replaceBody(MimeMessage2& part, DataBuffer& body, bool isText, const StringBuffer& type, const _qvCharset& charset,
                 LogBase& log) {
    LogContextExitor context(log, "replaceBody", log.isVerbose());
    if (!type.isEmpty()) part.setContentType(type, true, log);
    part.setFormatFlowed(type.equals("text/plain") && mayFlow(body.text()), log);
    if (!isText)
        part.setTransferEncoding("base64", log);
    else if (charset.getCodePage() != 0)
        part.setTransferEncoding(encodingFor(charset.getCodePage()), log);
    if (isText && charset.getCodePage() != 0) part.setCharset(charset, log);
    part.getBodyDb().takeDb(body);
}

MimeMessage2::Part createEnclosure(TextView type, LogBase& log) {
    auto part = MimeMessage2::createNewObject();
    StringBuffer boundary;
    generateMimeBoundary(boundary);
    part->setNewContentType({.type = type, .boundary = boundary}, log);
    return part;
}

// Some mail programs have a text among the files of an alternative.
MimeMessage2* findBodyOfType(MimeMessage2& enclosure, TextView type, LogBase& log) {
    if (isEnclosure(enclosure, Enclosure::alternative))
        if (MimeMessage2* text = findAlternative(enclosure, type)) return text;
    for (int i = 0; i < enclosure.getNumParts(); ++i) {
        MimeMessage2* part = enclosure.getPart(i);
        if (part->getContentType().equals(type) && !isStrictAttachment(*part, log)) return part;
    }
    return nullptr;
}

// The text that a new one replaces, if it has an enclosure of its own: somebody may have signed it.
MimeMessage2* findDeeperText(MimeMessage2& root, const MimeMessage2* first, TextView type) {
    if (isEnclosure(root, Enclosure::mixed) && !(first && first->isMultipart())) return nullptr;
    MimeMessage2* text = findAlternative(root, type);
    return text || type.view() != "text/html" ? text : findAlternative(root, "text/plain");
}

}  // namespace

MimeMessage2* Email2::setEnclosureBody(MimeMessage2& enclosure, DataBuffer& body, bool isText, const StringBuffer& type,
                                       LogBase& log) {
    if (MimeMessage2* there = findBodyOfType(enclosure, type, log)) {
        replaceBody(*there, body, isText, type, common.charset, log);
        return there;
    }
    auto part = MimeMessage2::createNewObject();
    MimeMessage2* added = part.get();
    replaceBody(*part, body, isText, type, common.charset, log);
    // Readers show the last alternative that they can, and take what stands first for the text elsewhere.
    bool isFirst =
        type.equals("text/plain") || (type.equals("text/html") && !isEnclosure(enclosure, Enclosure::alternative));
    isFirst ? enclosure.prependPart(std::move(part)) : enclosure.addPart(std::move(part));
    return added;
}

MimeMessage2* Email2::setBody(DataBuffer& body, bool isText, TextView mediaType, LogBase& log) {
    LogContextExitor context(log, "setBody");
    if (log.isVerbose()) {
        log.LogData("content-type", mediaType);
        log.LogDataBool("isText", isText);
    }
    if (isText) chooseCharsetIfNecessary(body.text(), log);
    const StringBuffer type = typeForBody(mediaType, isText, log);
    const bool isHtml = isText && type.equals("text/html");
    auto replace = [&](MimeMessage2& part) {
        replaceBody(part, body, isText, type, common.charset, log);
        return &part;
    };
    if (MimeMessage2* part = isHtml ? getHtmlBodyPart(root()) : nullptr) {
        verbose(log, "Found existing HTML body.");
        return replace(*part);
    }
    if (findEnclosure(root(), Enclosure::alternative)) {
        verbose(log, "Found multipart/alternative enclosure.");
        return addAlternativeBody(body, isText, type, log);
    }
    if (isText && findRelatedEnclosure(root())) {
        verbose(log, "Found multipart/related enclosure.");
        return addAlternativeBody(body, isText, type, log);
    }
    if (isHtml) prepHtmlBody(body, log);
    if (!root().isMultipart()) return replace(root());
    MimeMessage2* first = root().getPart(firstUnattached(root()));
    if (isHtml && root().isMultipartMixed() && first && first->getContentType().equals("text/plain") &&
        !isEmailAttachment(*first, true, log))
        return first->getBodyDb().isEmpty() ? replace(*first) : addAlternativeBody(body, isText, type, log);
    if (MimeMessage2* text = isText ? findDeeperText(root(), first, type) : nullptr) return replace(*text);
    verbose(log, "Inserting new MIME part...");
    return setEnclosureBody(root(), body, isText, type, log);
}

// Alternatives

// The text may stand with its images, and many mails don't say of what type that enclosure is.
static bool isTextOfType(const MimeMessage2& part, TextView mediaType) {
    const MimeMessage2* text = isEnclosure(part, Enclosure::related) ? part.getPart(0) : &part;
    return part.contentTypeFields().m_typeParam.equalsNoCase(mediaType) ||
           (text && text->getContentType().equalsNoCase(mediaType));
}

// In a mixed enclosure; none for a file.
static MimeMessage2* findHtmlText(const MimeMessage2& mixed, LogBase& log) {
    for (int i = 0; i < mixed.getNumParts(); ++i)
        if (isTextOfType(*mixed.getPart(i), "text/html") && !isEmailAttachment(*mixed.getPart(i), true, log))
            return mixed.getPart(i);
    return nullptr;
}

// In a mixed enclosure. Files may stand in front of it, and it may have an enclosure of its own.
static MimeMessage2* findTextWithImages(MimeMessage2& mixed, LogBase& log) {
    MimeMessage2* first = mixed.getPart(firstUnattached(mixed));
    if (first && first->isText() && !isEmailAttachment(*first, true, log)) return first;
    if (MimeMessage2* related = findRelatedEnclosure(mixed)) return related;
    if (!first || !first->isMultipart()) return nullptr;
    MimeMessage2* html = findAlternative(*first, "text/html");
    return html ? html : findAlternative(*first, "text/plain");
}

// The text that is there becomes one of them.
MimeMessage2& Email2::ensureAlternativeEnclosure(LogBase& log) {
    if (MimeMessage2* found = findEnclosure(root(), Enclosure::alternative)) return *found;
    LogContextExitor context(log, "addAlternativeEnclosure", log.isVerbose());
    verbose(log, "Adding an alternative MIME enclosure...");
    if (!isEnclosure(root(), Enclosure::mixed)) {
        convertToMultipartX("multipart/alternative", log);
        return root();
    }
    verbose(log, "Adding a new alternative MIME enclosure beneath the multipart/mixed");
    auto enclosure = createEnclosure("multipart/alternative", log);
    MimeMessage2* shown = findTextWithImages(root(), log);
    if (shown && shown->getParent() != &root()) {
        MimeMessage2& inner = *enclosure;
        inner.addPart(shown->getParent()->replacePart(indexInParent(*shown), std::move(enclosure)));
        return inner;
    }
    if (shown) enclosure->addPart(detachFromParent(*shown));
    // An HTML text beside the plain one would stay behind a new one.
    const MimeMessage2* text = enclosure->getPart(0);
    if (MimeMessage2* html = text && text->getContentType().equals("text/plain") ? findHtmlText(root(), log) : nullptr)
        enclosure->addPart(detachFromParent(*html));
    root().prependPart(std::move(enclosure));
    return *root().getPart(0);
}

MimeMessage2* Email2::addAlternativeBody(DataBuffer& body, bool isText, TextView mediaType, LogBase& log) {
    LogContextExitor context(log, "addAlternativeBody");
    const StringBuffer type = typeForBody(mediaType, isText, log);
    if (isText) chooseCharsetIfNecessary(body.text(), log);
    if (isText && type.equals("text/html")) {
        prepHtmlBody(body, log);
        if (MimeMessage2* related = findRelatedEnclosure(root())) {
            verbose(log, "Adding/replacing HTML body under pre-existing RELATED enclosure.");
            // The text that the images were added to stands beside the HTML text from now on.
            const MimeMessage2* first = related->getPart(0);
            const bool hasPlainText = first && first->getContentType().equals("text/plain") && !first->isAttachment() &&
                                      !findEnclosure(root(), Enclosure::alternative);
            Part plain = hasPlainText ? related->detachPart(0) : nullptr;
            MimeMessage2* html = setEnclosureBody(*related, body, isText, type, log);
            if (plain && !plain->getBodyDb().isEmpty()) ensureAlternativeEnclosure(log).prependPart(std::move(plain));
            return html;
        }
    }
    return setEnclosureBody(ensureAlternativeEnclosure(log), body, isText, type, log);
}

bool Email2::addAlternativePart(Part part, TextView mediaType, LogBase& log) {
    if (!part) return false;
    removeAlternative(mediaType, log);
    ensureAlternativeEnclosure(log).addPart(std::move(part));
    return true;
}

// Some mail programs have the files there, too, before or behind the text.
static const MimeMessage2* findTextAmongFiles(const MimeMessage2& mixed, LogBase& log) {
    for (int i = 0; i < mixed.getNumParts(); ++i)
        if (!isEmailAttachment(*mixed.getPart(i), true, log)) return mixed.getPart(i);
    return nullptr;
}

void Email2::removeAlternative(TextView mediaType, LogBase& log) {
    LogContextExitor context(log, "removeAlternative");
    if (mediaType.view() == "text/html" && isEnclosure(root(), Enclosure::mixed) && findHtmlText(root(), log))
        moveMtMixedPlainTextToAlt(log);
    MimeMessage2* enclosure = findEnclosure(root(), Enclosure::alternative);
    if (!enclosure) return verbose(log, "No alternative enclosure found.");
    for (int i = 0; i < enclosure->getNumParts(); ++i) {
        const MimeMessage2& part = *enclosure->getPart(i);
        const bool isMixed = isEnclosure(part, Enclosure::mixed);
        const MimeMessage2* text = isMixed ? findTextAmongFiles(part, log) : &part;
        if (!text || !isTextOfType(*text, mediaType)) continue;
        const Part removed = enclosure->detachPart(i);
        for (Part& attachment : detachAttachments(*removed)) addAttachmentPart(std::move(attachment), log);
        if (isMixed)
            for (Part& file : detachParts(*removed))
                if (isEmailAttachment(*file, true, log) || !isTextOfType(*file, mediaType))
                    addAttachmentPart(std::move(file), log);
        return;
    }
}

void Email2::moveMtMixedPlainTextToAlt(LogBase& log) {
    LogContextExitor context(log, "moveMtMixedPlainTextToAlt");
    const MimeMessage2* first = root().getPart(firstUnattached(root()));
    if (!isEnclosure(root(), Enclosure::mixed) || !first || findEnclosure(root(), Enclosure::alternative)) return;
    log.LogDataSb("sbCt", first->getContentType());
    if (first->getContentType().equals("text/plain") && !isEmailAttachment(*first, true, log))
        ensureAlternativeEnclosure(log);
}

void Email2::convertToMultipartX(TextView multipartType, LogBase& log) {
    LogContextExitor context(log, "convertToMultipartX");
    if (log.isVerbose()) {
        log.LogData("multipartContentType", multipartType);
        log.LogDataSb("m_contentType", root().getContentType());
    }
    root().wrapContent(multipartType, log);
    root().clearCharset(log);
    // A new mail begins with an empty text, which nobody misses.
    const MimeMessage2& inner = *root().getPart(0);
    if (inner.getContentType().equals("text/plain") && inner.getBodyDb().isEmpty() && !inner.isAttachment())
        root().removePart(0);
}

// Links

void Email2::unSpamify(LogBase& log) {
    const MimeMessage2* part = findAlternative(root(), "text/html");
    if (!part || part->getBodyDb().isEmpty()) return;
    _qvHtml html;
    html.setHtml(part->getBodyDb().text());
    html.decodeAnchorTags();
    DataBuffer body;
    body.appendSb(html.getHtml());
    setBody(body, true, "text/html", log);
}

}  // namespace quarvel
