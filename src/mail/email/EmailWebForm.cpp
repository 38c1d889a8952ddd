// A mail as a web archive, and where its links lead.

#include <algorithm>

#include "core/LogBase.h"
#include "mail/email/ContentIds.h"
#include "mail/email/Email2.h"
#include "mail/mime/HtmlLinks.h"
#include "text/HtmlHelp.h"

namespace quarvel {

namespace {

void removeUnreferencedAttachments(MimeMessage2& part, const ContentIds& shown, LogBase& log) {
    for (int i = part.getNumParts(); i-- > 0;) {
        const MimeMessage2& inner = *part.getPart(i);
        if (!isStrictAttachment(inner, log)) continue;
        if (shown.include(inner)) {
            log.LogInfo("Not removing attachment because Content-ID is found in HTML body.");
            log.LogDataSb("contentId", inner.getContentId());
            continue;
        }
        LogContextExitor context(log, "removingStrictAttachment");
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
    for (int i = 0; i < part.getNumParts(); ++i)
        if (isEnclosure(*part.getPart(i), Enclosure::related) || isEnclosure(*part.getPart(i), Enclosure::mixed))
            removeUnreferencedAttachments(*part.getPart(i), shown, log);
}

}  // namespace

Email2::Mail Email2::cloneToMht2(TextView html, LogBase& log) {
    LogContextExitor context(log, "cloneToMht2");
    Mail copy = clone_v3();
    removeUnreferencedAttachments(copy->root(), ContentIds(html), log);
    const bool isAlternative = isEnclosure(copy->root(), Enclosure::alternative);
    // A browser wants HTML.
    if (isAlternative && findAlternative(copy->root(), "text/html")) return copy;
    const MimeMessage2* plain = isAlternative ? findAlternative(copy->root(), "text/plain") : &copy->root();
    if (!plain || !plain->getContentType().equals("text/plain")) return copy;
    StringBuffer text(plain->getBodyDb().text()), page("<html><head/><body><pre>");
    text.toCRLF();
    text.encodeXmlSpecialKeepEntities();
    page.append2(text, "</pre></body></html>");
    _qvHtmlHelp::addCharsetMetaTag(page, "utf-8", log);
    DataBuffer body;
    body.takeSb(page);
    copy->setBody(body, true, "text/html", log);
    return copy;
}

void Email2::getLinkedDomains(ExtPtrArraySb& out) {
    std::vector<const MimeMessage2*> texts{findAlternative(root(), "text/plain"), findAlternative(root(), "text/html"),
                                           &getLeaf(root())};
    for (auto text = texts.begin(); text != texts.end(); ++text) {
        if (!*text || std::find(texts.begin(), text, *text) != text) continue;
        _qvHtml html;
        html.setHtml((*text)->getBodyDb().text());
        html.decodeAnchorTags();
        html.collectLinkDomains(out);
    }
}

}  // namespace quarvel
