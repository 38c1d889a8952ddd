// Attachments, attached messages, and what belongs to an HTML text.

#include "core/LogBase.h"
#include "header/Boundary.h"
#include "mail/email/ContentIds.h"
#include "mail/email/Email2.h"

namespace quarvel {

// With the enclosure that it leaves empty: as an alternative, that would hide the texts beside it.
static bool removeFile(MimeMessage2& part) {
    // Has to be read first: once detached, the part no longer knows its parent.
    MimeMessage2* enclosure = part.getParent();
    if (!detachFromParent(part)) return false;
    // The root has no parent and therefore stays even when it is empty. Only the nearest enclosure
    // is looked at, not those further out.
    if (enclosure->getNumParts() == 0 && enclosure->getParent()) detachFromParent(*enclosure);
    return true;
}

// Attachments

void Email2::addAttachmentPart(Part part, LogBase& log) {
    if (!part) return;
    // After the first attachment the root is mixed, so later ones are added beside it without
    // another conversion.
    if (!isEnclosure(root(), Enclosure::mixed)) convertToMultipartX("multipart/mixed", log);
    root().addPart(std::move(part));
}

bool Email2::addDataAttachment(TextView filename, TextView mediaType, const _qvCharset& charset,
                               std::span<const uint8_t> bytes, StringBuffer* chosenType, LogBase& log) {
    LogNull quiet;
    Part part = createAttachmentFromData(filename, mediaType, bytes, quiet);
    if (charset.getCodePage() != 0) part->setFileCharset(charset, quiet);
    // Must be read before the part is moved into the mail, after which this pointer is empty.
    if (chosenType) chosenType->setString(part->getContentType());
    addAttachmentPart(std::move(part), log);
    return true;
}

// If the file can't be made into a part, the mail and chosenType stay as they were.
bool Email2::addFileAttachmentX(const XString& path, TextView mediaType, StringBuffer* chosenType, LogBase& log) {
    LogContextExitor context(log, "addFileAttachmentX");
    Part part = createEmailAttachmentFromFile(path, mediaType, log);
    if (!part) return fail(log, "Failed to create attachment from file.");
    if (chosenType) chosenType->setString(part->getContentType());
    addAttachmentPart(std::move(part), log);
    return true;
}

bool Email2::addAttachmentHeader(int index, TextView name, TextView value, LogBase& log) {
    MimeMessage2* part = getAttachment(root(), index);
    if (!part) return fail(log, "Failed to find attachment sub-part.");
    part->setHeaderField(name, value, log);
    return true;
}

// The index counts attachments as getAttachment does, so after a removal the later ones have to be
// looked up anew.
bool Email2::dropSingleAttachment(int index, LogBase& log) {
    LogContextExitor context(log, "dropSingleAttachment");
    MimeMessage2* part = getAttachment(root(), index);
    return (part && removeFile(*part)) || fail(log, "Internal error in iterating attachments.");
}

// All are collected before the first one goes, since removing changes the tree that is searched.
// Going backwards, a part listed after the one that holds it is removed while both still exist.
void Email2::dropAttachments(LogBase& log) {
    auto found = collectAttachments(root(), log);
    for (auto part = found.rbegin(); part != found.rend(); ++part) removeFile(**part);
}

void Email2::stripAttachmentPaths(LogBase& log) { root().stripPathsFromNames(log); }

// Attached messages

void Email2::attachMessage(std::span<const uint8_t> mime, LogBase& log) {
    // If no part can be made from the bytes, addAttachmentPart gets an empty one and adds nothing.
    addAttachmentPart(createMessagePart(mime, log), log);
}

// Unlike removeFile, this leaves an enclosure in place even if it becomes empty.
bool Email2::removeAttachedMessage(int index) {
    MimeMessage2* part = findAttachedMessage(root(), index);
    return part && detachFromParent(*part);
}

void Email2::removeAttachedMessages() {
    auto found = collectAttachedMessages(root());
    for (auto part = found.rbegin(); part != found.rend(); ++part) detachFromParent(**part);
}

// Related items

// The one that new images belong to. Readers would hide another that stood there with them.
static MimeMessage2* findShownText(const MimeMessage2& mixed) {
    // The first HTML text wins, and the first other text is the fallback. For a plain text
    // followed by an HTML text the HTML is returned. A multipart is searched only while there is
    // no fallback, so after a plain text its HTML isn't considered.
    LogNull quiet;
    MimeMessage2* first = nullptr;
    for (int i = 0; i < mixed.getNumParts(); ++i) {
        MimeMessage2& part = *mixed.getPart(i);
        if (!first && part.isMultipart()) {  // somebody may have signed it
            if (MimeMessage2* html = findAlternative(part, "text/html")) return html;
            first = findAlternative(part, "text/plain");
        }
        // A text file that is attached isn't what the reader sees as the mail, so it can't be the
        // one.
        if (!part.isText() || isEmailAttachment(part, true, quiet)) continue;
        if (part.getContentType().equals("text/html")) return &part;
        if (!first) first = &part;
    }
    return first;
}

// An existing related enclosure just takes the item. A root that is neither mixed nor holds an
// alternative becomes related itself. Otherwise the text is wrapped where it stands: alternative
// [plain, html] and an image give alternative [plain, related [html, image]].
void Email2::addRelatedItem(Part part, LogBase& log) {
    if (!part) return;
    if (MimeMessage2* related = findRelatedEnclosure(root())) return related->addPart(std::move(part));
    MimeMessage2* alternative = findEnclosure(root(), Enclosure::alternative);
    if (!alternative && !isEnclosure(root(), Enclosure::mixed)) {
        convertToMultipartX("multipart/related", log);
        return root().addPart(std::move(part));
    }
    Part related = MimeMessage2::createNewObject();
    StringBuffer boundary;
    generateMimeBoundary(boundary);
    related->setNewContentType({.type = "multipart/related", .boundary = boundary}, log);
    // The reference stays good when related is moved below, because only the owner of the object
    // changes. The pointer itself must not be used after that.
    MimeMessage2& images = *related;
    // In an alternative only the HTML counts. If there is none, the new enclosure is added with
    // the item alone and the plain text isn't wrapped.
    MimeMessage2* text = alternative ? findAlternative(*alternative, "text/html") : findShownText(root());
    if (text)
        images.addPart(text->getParent()->replacePart(indexInParent(*text), std::move(related)));
    else if (alternative)
        alternative->addPart(std::move(related));
    else
        root().prependPart(std::move(related));
    // Comes after the text, since the first part of a related enclosure is the one that is shown
    // and the other functions here count items from the second.
    images.addPart(std::move(part));
    // Readers show the last alternative that they can.
    if (alternative && images.getParent() == alternative) alternative->addPart(detachFromParent(images));
}

bool Email2::addRelatedHeader(int index, TextView name, TextView value, LogBase& log) {
    MimeMessage2* part = getRelatedItem(root(), index);
    if (!part) return fail(log, "Failed to find related sub-part.");
    part->setHeaderField(name, value, log);
    return true;
}

// The first part may be the mail's text, whatever its type.
void Email2::dropRelatedItem(int index) {
    // Index 0 is therefore part 1. With [html, a, b] the valid indexes are 0 and 1; others are
    // ignored.
    MimeMessage2* related = findRelatedEnclosure(root());
    if (related && index >= 0 && index < related->getNumParts() - 1) related->removePart(index + 1);
}

// Removes the images but saves real attachments that somebody put among them: these move to the
// mixed enclosure. The related enclosure remains, with the text alone.
void Email2::dropRelatedItems(LogBase& log) {
    MimeMessage2* related = findRelatedEnclosure(root());
    if (!related || related->getNumParts() < 2) return;
    // Taken out first, so that neither the search for attachments nor removeAllParts can reach the
    // text.
    Part text = related->detachPart(0);
    std::vector<Part> attachments = detachAttachments(*related);
    related->removeAllParts();
    related->addPart(std::move(text));
    // This may convert the root, which can be the related enclosure itself, so it comes after the
    // last use of that pointer.
    for (Part& attachment : attachments) addAttachmentPart(std::move(attachment), log);
}

// Moves attachments whose Content-ID the HTML uses into the related enclosure. Without HTML or
// attachments nothing changes, not even the enclosures.
void Email2::fixRelated(LogBase& log) {
    LogContextExitor context(log, "fixRelated");
    const MimeMessage2* html = getHtmlBodyPart(root());
    if (!html) return;
    auto attachments = collectAttachments(root(), log);
    if (attachments.empty()) return;
    const ContentIds shown(html->getBodyDb().text());
    // The HTML body itself must stay out of the list, or it would be detached from its place and
    // added as an item of its own.
    std::erase_if(attachments, [&](const MimeMessage2* part) { return part == html || !shown.include(*part); });
    for (auto part = attachments.rbegin(); part != attachments.rend(); ++part)
        addRelatedItem(detachFromParent(**part), log);

    // Once its attachments have moved, a mixed root may hold nothing but the alternative. Then
    // mixed [alternative [plain, related]] becomes alternative [plain, related].
    MimeMessage2* only = root().getNumParts() == 1 ? root().getPart(0) : nullptr;
    if (!only || !isEnclosure(root(), Enclosure::mixed) || !isEnclosure(*only, Enclosure::alternative)) return;
    // The root object stays, since it carries the header of the mail; only its parts and type
    // change. The detached enclosure is held here until its parts have been taken out.
    Part alternative = root().detachPart(0);
    for (Part& text : detachParts(*alternative)) root().addPart(std::move(text));
    root().setContentType("multipart/alternative", true, log);
}

}  // namespace quarvel
