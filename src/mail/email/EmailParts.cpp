#include "mail/email/EmailParts.h"

#include <algorithm>

#include "core/LogBase.h"

namespace quarvel {

// What nobody knows is read as "mixed" (RFC 2046, 5.1.3).
static bool isUnknown(const StringBuffer& type) {
    constexpr std::string_view start = "multipart/";
    static constexpr std::string_view known[] = {"alternative", "related",    "digest",      "report",
                                                 "signed",      "encrypted",  "appledouble", "voice-message",
                                                 "*",           "fax-message"};
    return type.beginsWith(start) && std::ranges::find(known, type.view().substr(start.size())) == std::end(known);
}

bool isEnclosure(const MimeMessage2& part, Enclosure kind) {
    const StringBuffer& type = part.getContentType();
    switch (kind) {
        case Enclosure::mixed:
            return type.equals("multipart/mixed") || type.equals("multipart/x-mixed-replace") || isUnknown(type);
        case Enclosure::alternative:
            return type.equals("multipart/alternative");
        case Enclosure::related:
            return type.equals("multipart/related");
        case Enclosure::digest:
            return type.equals("multipart/digest");
        case Enclosure::report:
            return type.equals("multipart/report");
    }
    return false;
}

bool isMixedLike(const MimeMessage2& part) {
    const StringBuffer& type = part.getContentType();
    return isEnclosure(part, Enclosure::mixed) || type.equals("multipart/encrypted") || type.equals("multipart/*") ||
           type.equals("multipart/voice-message");
}

MimeMessage2* findEnclosure(MimeMessage2& part, Enclosure kind, int depth) {
    constexpr int deepest = 3;
    if (isEnclosure(part, kind)) return &part;
    if (depth > deepest) return nullptr;
    for (int i = 0; i < part.getNumParts(); ++i)
        if (isEnclosure(*part.getPart(i), kind)) return part.getPart(i);
    for (int i = 0; i < part.getNumParts(); ++i) {
        if (part.getPart(i)->getNumParts() == 0) continue;
        if (MimeMessage2* found = findEnclosure(*part.getPart(i), kind, depth + 1)) return found;
    }
    return nullptr;
}

int indexInParent(const MimeMessage2& part) {
    const MimeMessage2* parent = part.getParent();
    // From the end: whoever takes out many begins there.
    int index = parent ? parent->getNumParts() - 1 : -1;
    while (index >= 0 && parent->getPart(index) != &part) --index;
    return index;
}

int firstUnattached(const MimeMessage2& enclosure) {
    int index = 0;
    while (index < enclosure.getNumParts() && enclosure.getPart(index)->isAttachment()) ++index;
    return index;
}

MimeMessage2::Part detachFromParent(MimeMessage2& part) {
    return part.getParent() ? part.getParent()->detachPart(indexInParent(part)) : nullptr;
}

std::vector<MimeMessage2::Part> detachParts(MimeMessage2& enclosure) {
    std::vector<MimeMessage2::Part> parts;
    while (enclosure.getNumParts() > 0) parts.push_back(enclosure.detachPart(enclosure.getNumParts() - 1));
    std::reverse(parts.begin(), parts.end());
    return parts;
}

std::vector<MimeMessage2::Part> detachAttachments(MimeMessage2& enclosure) {
    std::vector<MimeMessage2::Part> found;
    for (int i = 0; i < enclosure.getNumParts();) {
        MimeMessage2& part = *enclosure.getPart(i);
        if (part.isAttachment() && !part.isMultipart()) {
            found.push_back(enclosure.detachPart(i));
            continue;
        }
        for (auto& inner : detachAttachments(part)) found.push_back(std::move(inner));
        ++i;
    }
    return found;
}

void swapEnclosures(MimeMessage2& a, MimeMessage2& b, LogBase& log) {
    auto fromA = detachParts(a), fromB = detachParts(b);
    for (auto& part : fromA) b.addPart(std::move(part));
    for (auto& part : fromB) a.addPart(std::move(part));
    StringBuffer typeOfA, typeOfB;
    a.header().getMimeFieldUtf8("Content-Type", typeOfA);
    b.header().getMimeFieldUtf8("Content-Type", typeOfB);
    a.setHeaderField("Content-Type", typeOfB, log);
    b.setHeaderField("Content-Type", typeOfA, log);
}

// The HTML text stands first.
static int firstRelatedItem(const MimeMessage2& related) {
    return related.getNumParts() > 0 && related.getPart(0)->getContentType().equals("text/html") ? 1 : 0;
}

int getNumRelatedItems(MimeMessage2& root) {
    const MimeMessage2* related = findRelatedEnclosure(root);
    return related ? related->getNumParts() - firstRelatedItem(*related) : 0;
}

MimeMessage2* getRelatedItem(MimeMessage2& root, int index) {
    const MimeMessage2* related = findRelatedEnclosure(root);
    const bool isThere = index >= 0 && index < getNumRelatedItems(root);
    return isThere ? related->getPart(index + firstRelatedItem(*related)) : nullptr;
}

}  // namespace quarvel
