#pragma once

#include <span>

namespace quarvel {

// The phrases by which bounces, automatic answers and their like are known.
enum class BounceList {
    virus,
    block,
    mailboxFull,
    transient,
    connection,
    delay,
    challenge,
    abuse,
    unsubscribeBody,
    unsubscribeSubject,
    limits,
    autoReplyBody,
    autoReplySubject,
    senderPatterns,
    subjectPatterns,
    recipientMarkers,
};
// Markers stand before the address that a bounce is about. "[text]marker" counts where the text is there as well, and
// "[[text]marker" is looked for behind it.
std::span<const char* const> bouncePhrases(BounceList list);

}  // namespace quarvel
