/*
 * Gathers the text behind each "cid:" of an HTML page in sorted order, so that a binary search can
 * tell whether the page refers to a MIME part.
 */
#include "mail/email/ContentIds.h"

#include <algorithm>

#include "core/Ascii.h"
#include "mail/mime/MimeMessage2.h"

namespace quarvel {

static constexpr size_t longestId = 300;

ContentIds::ContentIds(std::string_view html) {
    constexpr std::string_view scheme = "cid:";
    for (size_t at = 0; (at = findIgnoringCase(html, scheme, at)) != html.npos;) {
        at += scheme.size();
        m_starts.push_back(html.substr(at, longestId));
    }
    std::sort(m_starts.begin(), m_starts.end());
}

bool ContentIds::include(const MimeMessage2& part) const {
    // Cut like the stored texts, or a longer id could not match.
    const std::string_view id = part.getBareContentId().substr(0, longestId);
    if (id.empty()) return false;
    // Texts that begin with the id sort directly from its place on, so looking at the first one is
    // enough.
    auto found = std::lower_bound(m_starts.begin(), m_starts.end(), id);
    return found != m_starts.end() && found->starts_with(id);
}

}  // namespace quarvel
