// A mail as a web archive, and where its links lead.

#include <algorithm>

#include "core/LogBase.h"
#include "header/Boundary.h"
#include "mail/email/ContentIds.h"
#include "mail/email/Email2.h"
#include "mail/mime/HtmlLinks.h"
#include "text/HtmlHelp.h"

namespace quarvel {

namespace {

void removeUnreferencedAttachments(MimeMessage2& part, const ContentIds& shown, LogBase& log) {
    // Runs backwards, so that removing part i does not shift those still to be visited.
    for (int i = part.getNumParts(); i-- > 0;) {
        const MimeMessage2& inner = *part.getPart(i);
        if (!isStrictAttachment(inner, log)) continue;
        if (shown.include(inner)) {
            log.LogInfo("Not removing attachment because Content-ID is found in HTML body.");
            log.LogDataSb("contentId", inner.getContentId());
            continue;
        }
        // The header fields are logged before removePart, because inner refers to the part that
        // goes away there.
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
    // Only related and mixed enclosures are entered, so an attachment inside an alternative stays
    // where it is.
    for (int i = 0; i < part.getNumParts(); ++i)
        if (isEnclosure(*part.getPart(i), Enclosure::related) || isEnclosure(*part.getPart(i), Enclosure::mixed))
            removeUnreferencedAttachments(*part.getPart(i), shown, log);
}

void collectLeaves(MimeMessage2& part, std::vector<MimeMessage2*>& leaves) {
    if (!part.isMultipart()) leaves.push_back(&part);
    for (int i = 0; i < part.getNumParts(); ++i) collectLeaves(*part.getPart(i), leaves);
}

// Browsers show the first part of an archive, and find what that refers to only in the outermost enclosure.
void putHtmlFirst(MimeMessage2& root, LogBase& log) {
    MimeMessage2* html = findAlternative(root, "text/html");
    // Nothing moves when there is no HTML, when the mail is the HTML itself, or when the HTML
    // already leads an outermost related enclosure.
    if (!html || html == &root || (root.isMultipartRelated() && html == root.getPart(0))) return;
    std::vector<MimeMessage2*> leaves;
    // The leaves are gathered while the tree is whole, and the page is among them. A count of one
    // therefore means that the page is all there is, and the root simply becomes that page.
    collectLeaves(root, leaves);
    // Detaching hands over the ownership, but the part keeps its address. That is why html can
    // still be compared with the leaves further down, after page has been moved into the archive.
    MimeMessage2::Part page = detachFromParent(*html);
    if (leaves.size() == 1) return root.replaceContentBy(*page, log);
    MimeMessage2::Part archive = MimeMessage2::createNewObject();
    StringBuffer boundary;
    generateMimeBoundary(boundary);
    archive->setNewContentType({.type = "multipart/related", .boundary = boundary, .typeParam = "text/html"}, log);
    // The page goes in before the others, which follow in their old order. The enclosures that
    // held them are not carried over, so the archive is flat.
    archive->addPart(std::move(page));
    for (MimeMessage2* leaf : leaves)
        if (leaf != html) archive->addPart(detachFromParent(*leaf));
    root.replaceContentBy(*archive, log);
}

}  // namespace

Email2::Mail Email2::cloneToMht2(TextView html, LogBase& log) {
    LogContextExitor context(log, "cloneToMht2");
    // Everything below works on the clone, and this mail keeps its attachments and its body.
    Mail copy = clone_v3();
    removeUnreferencedAttachments(copy->root(), ContentIds(html), log);
    const MimeMessage2* plain = findAlternative(copy->root(), "text/plain");
    // A mail with only a plain text gets a page made from it. This comes before putHtmlFirst,
    // which does nothing without HTML.
    if (plain && !findAlternative(copy->root(), "text/html")) {
        StringBuffer text(plain->getBodyDb().text()), page("<html><head/><body><pre>");
        text.toCRLF();
        // Escaped before it is put between the tags, since a "<" in the text would otherwise begin
        // markup.
        text.encodeXmlSpecialKeepEntities();
        page.append2(text, "</pre></body></html>");
        _qvHtmlHelp::addCharsetMetaTag(page, "utf-8", log);
        DataBuffer body;
        body.takeSb(page);
        copy->setBody(body, true, "text/html", log);
    }
    putHtmlFirst(copy->root(), log);
    return copy;
}

void Email2::getLinkedDomains(ExtPtrArraySb& out) {
    // The leaf serves mails in which neither type is found. In a mail that is one text/plain part
    // the list is {p, null, p}.
    std::vector<const MimeMessage2*> texts{findAlternative(root(), "text/plain"), findAlternative(root(), "text/html"),
                                           &getLeaf(root())};
    for (auto text = texts.begin(); text != texts.end(); ++text) {
        // Skips missing texts and those that stand earlier in the list, so that no part is
        // searched twice. For {p, null, p} only the first entry is read.
        if (!*text || std::find(texts.begin(), text, *text) != text) continue;
        _qvHtml html;
        html.setHtml((*text)->getBodyDb().text());
        html.decodeAnchorTags();
        html.collectLinkDomains(out);
    }
}

}  // namespace quarvel
