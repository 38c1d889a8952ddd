// Names that no other mail has.

#include <atomic>

#include "core/Ascii.h"
#include "core/Hex.h"
#include "core/LogBase.h"
#include "crypto/random/Random.h"
#include "mail/email/Email2.h"
#include "platform/Clock.h"
#include "platform/Identity.h"

namespace quarvel {

namespace {

// Builds names from random values so that those of two mails don't meet: the Message-ID of a mail,
// the Content-ID of a part and a file name for saving. Both IDs end in the computer's name, in
// which each character other than a letter or digit becomes "0", as in "my-pc" to "my0pc"; without
// a name it is "unknown". They reach the header only once the random part is there, so a failure
// leaves the old field in place. The file name uses the mail's date instead of the host and
// touches no header.
void appendHost(StringBuffer& out) {
    const std::string& host = platform::computerName();
    if (host.empty()) out.append("unknown");
    for (char c : host) out.appendChar(isAlnum(uint8_t(c)) ? uint8_t(c) : uint8_t('0'));
}

}  // namespace

// The 20 random bytes give 40 hex digits before the "@".
bool Email2::generateMessageId(LogBase& log) {
    uint8_t bytes[20];
    if (!fillRandomBytes(sizeof bytes, bytes)) return fail(log, "Failed to generate random bytes for email Message-ID");
    StringBuffer id("<");
    id.appendHexBytes(bytes, sizeof bytes, false);
    id.appendChar('@');
    appendHost(id);
    id.appendChar('>');
    root().setHeaderField("Message-ID", id, log);
    return true;
}

// The angle brackets belong to the field's value; HTML refers to the part by "cid:" and the ID
// without them.
bool generateContentId(MimeMessage2& part, LogBase& log) {
    StringBuffer uuid, id("<CID-");
    if (!generateUuid(uuid)) return false;
    id.append2(uuid, "@");
    appendHost(id);
    id.appendChar('>');
    log.LogDataSb("generatedContentId", id);
    part.setHeaderField("Content-ID", id, log);
    return true;
}

// e_20261224_010203_5f00a1000_1A2B3C4D.eml
void Email2::generateEmlFilename(StringBuffer& out) const {
    constexpr uint32_t counterEnd = 1000;
    // Shared by all mails of the process, and atomic so that two threads never get the same count.
    static std::atomic<uint32_t> counter{0};
    char name[64];
    // In the example above, 5f00a1 are the low 24 bits of the tick count and 000 is the counter.
    // The counter stays below 1000, which is 3e7 at most, so three hex digits always suffice. With
    // a four-digit year the name has 40 characters and fits the buffer.
    snprintf(name, sizeof name, "e_%04u%02u%02u_%02u%02u%02u_%06x%03x_%08X.eml", m_date.year, m_date.month, m_date.day,
             m_date.hour, m_date.minute, m_date.second, platform::tickCount() & 0xFFFFFF, counter++ % counterEnd,
             randomUint32());
    out.append(name);
}

}  // namespace quarvel
