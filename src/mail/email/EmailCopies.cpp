// Copies of a mail for which texts are replaced, or that become a web archive.

#include "core/LogBase.h"
#include "mail/email/ContentIds.h"
#include "mail/email/Email2.h"
#include "text/HtmlHelp.h"

namespace quarvel {

// Placeholders: "Dear CUSTOMER_NAME"

Email2::Mail Email2::cloneAndReplace(const Replacements& texts, LogBase& log) {
    // The texts are replaced after cloning, so this mail keeps its placeholders and can serve for
    // the next copy.
    LogContextExitor context(log, "cloneAndReplace");
    Mail copy = clone_v3();
    copy->replaceStrings(texts, log);
    return copy;
}

// Applies one pair to a part and then to all parts below it.
static void replaceInPart(MimeMessage2& part, const StringPair& pair, LogBase& log) {
    const StringBuffer &find = pair.getKeySb(), &by = pair.getValueSb();
    // What doesn't change stays shared with other copies.
    if (part.getContentType().beginsWith("text") && std::as_const(part).getBodyDb().containsSubstring(find)) {
        // The reading overload of getBodyDb is used until it is certain that the text contains the
        // word. The writing one is called only to store the result.
        StringBuffer text(std::as_const(part).getBodyDb().text());
        text.replaceAllOccurrences(find, by);
        part.getBodyDb().takeSb(text);
    }
    // Fields are searched in parts of every type, not just in texts, so a word in the name of an
    // attached image is found too.
    part.replaceInFields(find, by, log);
    for (int i = 0; i < part.getNumParts(); ++i) replaceInPart(*part.getPart(i), pair, log);
}

// Each pair goes through the whole mail before the next one, so the order matters: with "A" to "B"
// and then "B" to "C", an "A" ends as "C".
void Email2::replaceStrings(const Replacements& texts, LogBase& log) {
    LogContextExitor context(log, "replaceStrings");
    for (auto& pair : texts) {
        const StringBuffer &find = pair->getKeySb(), &by = pair->getValueSb();
        // An empty key names no text to look for, so its pair is passed over.
        if (find.isEmpty()) continue;
        replaceInPart(root(), *pair, log);
        // The sender and the recipients are also kept as objects beside the header fields. Without
        // this they would still have the old words when the fields are written from them again.
        m_from.replaceInBoth(find, by);
        for (auto& list : m_recipients)
            for (auto& recipient : list) recipient->replaceInBoth(find, by);
    }
}

// Web archives

// Attachments that the HTML doesn't show have no place there.
static void removeUnreferencedAttachments(MimeMessage2& part, const ContentIds& shown, LogBase& log) {
    // Runs backwards because a removal moves the later parts down: when part 1 of 0, 1, 2 goes,
    // part 2 becomes 1, and it has been looked at already.
    for (int i = part.getNumParts() - 1; i >= 0; --i) {
        MimeMessage2& inner = *part.getPart(i);
        // Only related and mixed enclosures are entered. Parts inside an alternative are left as
        // they are.
        if (isEnclosure(inner, Enclosure::related) || isEnclosure(inner, Enclosure::mixed)) {
            removeUnreferencedAttachments(inner, shown, log);
        } else if (isStrictAttachment(inner, log)) {
            if (shown.include(inner)) {
                log.LogInfo("Not removing attachment because Content-ID is found in HTML body.");
                log.LogDataSb("contentId", inner.getContentId());
                continue;
            }
            LogContextExitor context(log, "removingStrictAttachment");
            // These fields are logged before the removal because inner refers to the very part
            // that goes.
            for (auto [tag, name] : {std::pair("contentType", "Content-Type"),
                                     {"contentDisposition", "Content-Disposition"},
                                     {"contentId", "Content-ID"},
                                     {"contentLocation", "Content-Location"}}) {
                StringBuffer value;
                inner.header().getMimeFieldUtf8(name, value);
                log.LogDataSb(tag, value);
            }
            part.removePart(i);
        }
    }
}

static void setHtmlFromPlainText(Email2& mail, const MimeMessage2& plain, LogBase& log) {
    // The text is copied before setBody runs, since plain can be the root of the same mail, whose
    // body is then replaced.
    StringBuffer text(plain.getBodyDb().text()), html("<html><head/><body><pre>");
    text.toCRLF();
    // Only the text is escaped, not the tags around it: "a < b" becomes "a &lt; b" and shows as it
    // was written. The pre element keeps its spaces and line breaks.
    html.appendXmlEscaped(text);
    html.append("</pre></body></html>");
    _qvHtmlHelp::addCharsetMetaTag(html, "utf-8", log);
    DataBuffer body;
    body.takeSb(html);
    mail.setBody(body, true, "text/html", log);
}

// The html argument serves only to find which Content-IDs are in use; it doesn't become the body.
// A copy is returned in every case. It gets an HTML text made from the plain one if its root is
// text/plain, or an alternative with text/plain but without text/html. Any other root only loses
// attachments.
Email2::Mail Email2::cloneToMht2(TextView html, LogBase& log) {
    Mail copy = clone_v3();
    LogContextExitor context(log, "cloneToMht2");
    removeUnreferencedAttachments(copy->root(), ContentIds(html), log);
    if (isEnclosure(copy->root(), Enclosure::alternative)) {
        LogContextExitor inner(log, "MultipartAlternative");
        const int htmlIndex = getAlternativeIndex(copy->root(), "text/html");
        log.LogDataLong("htmlAltIndex", htmlIndex);
        // An index below zero means that there is no such alternative. With HTML present nothing
        // has to be made.
        if (htmlIndex >= 0) return copy;
        const int plainIndex = getAlternativeIndex(copy->root(), "text/plain");
        log.LogDataLong("plainTextAltIndex", plainIndex);
        if (plainIndex >= 0) setHtmlFromPlainText(*copy, *getAlternative(copy->root(), plainIndex), log);
    } else {
        LogContextExitor inner(log, "NotMultipartAlternative");
        log.LogDataSb("contentType", copy->root().getContentType());
        if (copy->root().getContentType().equals("text/plain")) setHtmlFromPlainText(*copy, copy->root(), log);
    }
    return copy;
}

}  // namespace quarvel
