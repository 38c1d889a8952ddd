#include "core/LogBase.h"
#include "mail/email/EmailParts.h"
#include "mail/email/EmailRepairs.h"

namespace quarvel {

namespace {

// A text, or what it stands in.
int findHtml(MimeMessage2& enclosure) {
    for (int i = 0; i < enclosure.getNumParts(); ++i)
        if (enclosure.getPart(i)->getContentType().equals("text/html")) return i;
    for (int i = 0; i < enclosure.getNumParts(); ++i)
        if (enclosure.getPart(i)->findHtmlBody()) return i;
    return -1;
}

// What somebody signed is written as it came, as long as nobody changes it.
bool isInSigned(const MimeMessage2& part) {
    for (const MimeMessage2* at = &part; at; at = at->getParent())
        if (!at->getRawMimeDb().isEmpty()) return true;
    return false;
}

//     related[alternative[plain, html], image]  →  alternative[plain, related[html, image]]
//     related[mixed[html, file], image]         →  mixed[related[html, image], file]
bool turnInsideOut(MimeMessage2& root, Enclosure kind, LogBase& log) {
    MimeMessage2 *related = findRelatedEnclosure(root), *inner = nullptr;
    for (int i = 0; related && !inner && i < related->getNumParts(); ++i)
        if (isEnclosure(*related->getPart(i), kind)) inner = related->getPart(i);
    if (!inner || isInSigned(*related)) return false;
    log.LogDataLong(kind == Enclosure::mixed ? "mixDepth" : "altDepth", inner->getLevel());
    log.LogDataLong("relDepth", related->getLevel());

    MimeMessage2::Part outer = detachFromParent(*inner);
    if (int html = findHtml(*outer); html >= 0) related->prependPart(outer->detachPart(html));
    auto addTo = [&](MimeMessage2& enclosure, MimeMessage2::Part part) {
        if (kind == Enclosure::mixed)
            enclosure.prependPart(std::move(part));
        else
            enclosure.addPart(std::move(part));
    };
    if (related == &root) {
        swapEnclosures(root, *outer, log);
        addTo(root, std::move(outer));
        return true;
    }
    MimeMessage2& parent = *related->getParent();
    const int place = indexInParent(*related);
    MimeMessage2& taken = *outer;
    addTo(taken, parent.replacePart(place, std::move(outer)));
    return true;
}

}  // namespace

void untangleRelated(MimeMessage2& root, LogBase& log) {
    LogContextExitor context(log, "untangleRelated", log.isVerbose());
    // One may bring out the other.
    constexpr int mostTurns = 4;
    for (int i = 0; i < mostTurns; ++i)
        if (!turnInsideOut(root, Enclosure::alternative, log) && !turnInsideOut(root, Enclosure::mixed, log)) return;
}

}  // namespace quarvel
