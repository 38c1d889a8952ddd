// Which parts of a mail are its texts.

#include <algorithm>
#include <unordered_set>

#include "core/LogBase.h"
#include "core/TextHash.h"
#include "mail/email/EmailParts.h"

namespace quarvel {

namespace {

// What nobody means as a text of the mail, whatever its type says.
bool isNoText(const MimeMessage2& part) {
    // The order of the tests matters: an enclosure is not ruled out here, and an attached message
    // is settled by its file name before the general rule for attachments could catch it. The
    // caller decides what to do with an enclosure.
    const StringBuffer &type = part.getContentType(), &name = part.getName();
    if (part.isMultipart()) return false;
    if (type.equals("message/rfc822")) return part.isAttachment() && part.getFilename().endsWithNoCase(".mht");
    // A part without an attachment disposition still counts as a file when it has a name and is in
    // base64. So an inline "a.txt" in base64 is no text, while the same part in quoted-printable
    // is one.
    return part.isAttachment() || (!name.isEmpty() && part.getTransferEncoding().equalsNoCase("base64")) ||
           name.endsWithNoCase(".pem") || type.equals("application/edifact") || type.equals("application/smil");
}

bool isSigned(const MimeMessage2& part) { return part.getContentType().equals("multipart/signed"); }

// Walks a mail and lists at most one part for each content type, the first that it meets. The
// order in which enclosures are visited therefore decides which of two parts of the same type is
// found.
class AlternativeCollector {
public:
    AlternativeCollector(const MimeMessage2& top, std::vector<MimeMessage2*>& found) : m_top(top), m_found(found) {}

    void collect(MimeMessage2& part) {
        // A top part without type and disposition is taken as it is, without the tests of addText,
        // so that a bare mail still has a text.
        if (&part == &m_top && part.getContentType().isEmpty() && part.getDisposition().isEmpty()) {
            add(part);
        } else if (isEnclosure(part, Enclosure::mixed)) {
            // Three passes over the same children, so that a text in an inner enclosure beats one
            // that lies beside it. In mixed[text/plain, alternative[text/plain, text/html]] the
            // plain text of the alternative is listed, and the outer one is dropped as a second
            // text/plain.
            for (Enclosure kind : {Enclosure::related, Enclosure::alternative, Enclosure::mixed})
                collectIn(part, [&](auto& inner) { return isEnclosure(inner, kind); });
            collectIn(part, isSigned);  // with the footer of a mailing list behind it
            for (int i = 0; i < part.getNumParts(); ++i) addText(*part.getPart(i));
        } else if (isSigned(part)) {
            // Only the first child that is no pkcs7 part is entered. What follows it, such as a
            // signature of another kind, is not looked at.
            for (int i = 0; i < part.getNumParts(); ++i) {
                if (part.getPart(i)->getContentType().contains("pkcs7")) continue;
                collect(*part.getPart(i));
                break;
            }
        } else if (part.getNumParts() > 0) {
            collectFromEnclosure(part);
        } else {
            addText(part);
        }
    }

private:
    void collectFromEnclosure(MimeMessage2& part) {
        const bool isAlternative = isEnclosure(part, Enclosure::alternative);
        // Enclosures of other kinds add nothing to the list.
        if (!isAlternative && !isEnclosure(part, Enclosure::related)) return;
        for (int i = 0; i < part.getNumParts(); ++i) {
            MimeMessage2& inner = *part.getPart(i);
            if (isEnclosure(inner, Enclosure::alternative) || isEnclosure(inner, Enclosure::related))
                collect(inner);
            else
                addText(inner);
        }
        // A mixed enclosure among the alternatives was refused by addText in the loop above,
        // because it is a multipart. It is entered last, so that it adds only types which the
        // direct alternatives lack.
        if (isAlternative) collectIn(part, [](auto& inner) { return isEnclosure(inner, Enclosure::mixed); });
    }

    template <class Wanted>
    void collectIn(MimeMessage2& part, Wanted isWanted) {
        for (int i = 0; i < part.getNumParts(); ++i)
            if (isWanted(*part.getPart(i))) collect(*part.getPart(i));
    }

    void addText(MimeMessage2& part) {
        if (!part.isMultipart() && part.isText() && !isNoText(part)) add(part);
    }
    void add(MimeMessage2& part) {
        // The set holds views, not copies, of the content types, so the parts must not change
        // while the collector runs. insert() reports false for a type that is there already, and
        // then the part is skipped.
        if (m_types.insert(part.getContentType().view()).second) m_found.push_back(&part);
    }

    const MimeMessage2& m_top;
    std::vector<MimeMessage2*>& m_found;
    std::unordered_set<std::string_view, TextHash> m_types;
};

// Where a reader looks first: the alternatives, or one part. None in an enclosure of files alone.
MimeMessage2* firstAlternativeOrLeaf(MimeMessage2& root) {
    // Steps down one level at a time until it meets an alternative, a part that is no multipart,
    // or an empty multipart. When firstUnattached names no child, getPart gives null, which ends
    // the loop and is the result.
    MimeMessage2* at = &root;
    while (at && at->isMultipart() && !isEnclosure(*at, Enclosure::alternative) && at->getNumParts() > 0)
        at = at->getPart(firstUnattached(*at));
    return at;
}

// Reads into a buffer of its own, so that out is left as it was when there is no part or no body.
bool appendBody(MimeMessage2* part, StringBuffer& out) {
    DataBuffer body;
    if (!part || !getBodyData(*part, body)) return false;
    out.append(body.text());
    return true;
}

}  // namespace

// The pointers refer to parts which the tree of root still owns. They are good only as long as
// those parts stay in it.
std::vector<MimeMessage2*> collectAlternatives(MimeMessage2& root) {
    std::vector<MimeMessage2*> found;
    AlternativeCollector(root, found).collect(root);
    return found;
}

// The list is collected anew for each call, so an index from getAlternativeIndex holds only while
// the mail is unchanged.
MimeMessage2* getAlternative(MimeMessage2& root, int index) { return elementAt(collectAlternatives(root), index); }

int getAlternativeIndex(MimeMessage2& root, TextView mediaType) {
    auto found = collectAlternatives(root);
    // The position counts in the order of collection, which may differ from the order of the parts
    // in the mail.
    auto at = std::find_if(found.begin(), found.end(),
                           [&](const MimeMessage2* part) { return part->getContentType().equalsNoCase(mediaType); });
    return at == found.end() ? -1 : int(at - found.begin());
}

MimeMessage2* findAlternative(MimeMessage2& root, TextView mediaType) {
    // A type that is not there gives the index -1, and elementAt then has to answer with null, for
    // which the callers test.
    return getAlternative(root, getAlternativeIndex(root, mediaType));
}

// Unlike findAlternative on the root, this looks only where firstAlternativeOrLeaf ends. HTML in
// another branch of the mail is not found.
MimeMessage2* getHtmlBodyPart(MimeMessage2& root) {
    MimeMessage2* at = firstAlternativeOrLeaf(root);
    if (at && isEnclosure(*at, Enclosure::alternative)) return findAlternative(*at, "text/html");
    return at && at->getContentType().equals("text/html") ? at : nullptr;
}

bool hasFilesAlone(MimeMessage2& root) { return !firstAlternativeOrLeaf(root); }

bool hasTextBody(MimeMessage2& root, TextView mediaType) {
    MimeMessage2* at = firstAlternativeOrLeaf(root);
    if (at && isEnclosure(*at, Enclosure::alternative)) return getAlternativeIndex(*at, mediaType) >= 0;
    return at && at->getContentType().equalsNoCase(mediaType);
}

MimeMessage2& getLeaf(MimeMessage2& part) {
    MimeMessage2* at = &part;
    while (at->getNumParts() > 0) at = at->getPart(0);
    return *at;
}

MimeMessage2* findBodyPart(MimeMessage2& part) {
    MimeMessage2* at = &part;
    while (at->getNumParts() > 0) {
        // With a single child, second is null and the first is followed. With an attached file
        // before a text, isNoText holds for the first child only, so the step goes to the second.
        MimeMessage2 *first = at->getPart(0), *second = at->getPart(1);
        at = second && isNoText(*first) && !isNoText(*second) ? second : first;
    }
    // The leaf that was reached may still be a file. Its main type then turns it down, while a
    // leaf without a type passes.
    for (const char* type : {"application", "image", "video", "audio"})
        if (at->getContentType().beginsWith(type)) return nullptr;
    return at;
}

bool getBodyData(MimeMessage2& part, DataBuffer& out) {
    const MimeMessage2* body = findBodyPart(part);
    return body && out.appendDb(body->getBodyDb());
}

bool getHtmlBody(MimeMessage2& root, StringBuffer& out, LogBase&) {
    return appendBody(root.getContentType().equals("text/html") ? &root : findAlternative(root, "text/html"), out);
}

bool getPlainTextBody(MimeMessage2& root, StringBuffer& out, LogBase&) {
    // The first part of a report is the one written for people, so it is taken without a search by
    // type.
    if (isEnclosure(root, Enclosure::report)) return appendBody(root.getPart(0), out);
    return appendBody(root.getContentType().equals("text/plain") ? &root : findAlternative(root, "text/plain"), out);
}

std::vector<MimeMessage2*> findPartsOfType(MimeMessage2& root, const PartsOfType& which) {
    std::vector<MimeMessage2*> found, queue{&root};
    // Goes through the mail level by level. The queue grows inside the loop, which is why it is
    // read by index: push_back may move its storage, but part refers to the message itself and
    // stays good.
    for (size_t next = 0; next < queue.size(); ++next) {
        MimeMessage2& part = *queue[next];
        for (int i = 0; i < part.getNumParts(); ++i) queue.push_back(part.getPart(i));
        // Parts with children are only passed through, even if their type matches. For the others
        // inlineOnly comes before noAttachments, which counts only when inlineOnly is off.
        if (part.getNumParts() > 0 || !part.getContentType().equalsNoCase(which.mediaType)) continue;
        // A mail of one part is what it is.
        bool isWanted = &part == &root || (which.inlineOnly ? part.getDisposition().equalsNoCase("inline")
                                                            : !which.noAttachments || !part.isAttachment());
        if (isWanted) found.push_back(&part);
    }
    return found;
}

// True when no line begins or ends with a space or tab. Empty lines and an empty text pass.
bool mayFlow(std::string_view text) {
    auto isSpace = [](char c) { return c == ' ' || c == '\t'; };
    for (size_t at = 0, end; at < text.size(); at = end + 1) {
        // The last line may lack its line feed; find() then gives npos, and min() cuts it to the
        // size of the text.
        end = std::min(text.find('\n', at), text.size());
        std::string_view line = text.substr(at, end - at);
        // The carriage return goes first, since otherwise "word \r\n" would seem to end in
        // something other than a space.
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (!line.empty() && (isSpace(line.front()) || isSpace(line.back()))) return false;
    }
    return true;
}

}  // namespace quarvel
