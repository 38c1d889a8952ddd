#pragma once

#include <memory>

#include "core/DataBuffer.h"
#include "mail/imap/ImapFlags.h"
#include "mail/imap/ImapResponse.h"

namespace quarvel {

// A part of a message, as the server describes it. The outermost one has no number, the others have "1" or "2.1".
struct ImapMsgPart {
    StringBuffer partNumber, type, subType, disposition, encoding;
    StringBuffer filename, filenameExact;  // encoded words stay; exact is one that the disposition has
    uint32_t size = 0;                     // as it is transferred
};

// What a FETCH line tells of a message: whichever items there are, in any order.
class ImapMsgSummary {
public:
    uint32_t sequenceNumber = 0, uid = 0;
    uint32_t totalSize = 0;
    bool hasFlags = false;
    ImapFlags flags;
    StringBuffer internalDate;
    std::vector<ImapMsgPart> parts;        // each multipart before what is in it; none: the server didn't tell
    std::vector<ImapMsgPart> attachments;  // of these, what counts as one

    // What another line tells of the same message
    void add(ImapMsgSummary&& more);

    // What stands under "BODY[" and this; null where there is none. The content is the caller's to take.
    DataBuffer* getBody(TextView section);

    const ImapMsgPart* findPartByNumber(TextView number) const;
    // The first text, or what encloses it
    const ImapMsgPart* findTextBodyPart() const;
    void logParts(LogBase& log) const;

private:
    friend class ImapFetchReader;
    class StructureReader;
    struct Body {
        StringBuffer section;
        DataBuffer bytes;
    };
    std::vector<Body> m_bodies;
};

// Reads the FETCH lines of an answer, each as it comes. Bodies go straight into memory of their own.
//
//     ImapResultSet answer;
//     ImapFetchReader reader(answer, [&](ImapMsgSummary&& message) { … }, log);
//     session.exchange(command, answer, io, log);
class ImapFetchReader {
public:
    using Take = std::function<void(ImapMsgSummary&&)>;
    // The answer must not outlive it.
    ImapFetchReader(ImapResultSet& answer, Take take, LogBase& log);

    // Hears how large a body is before it comes.
    std::function<void(uint64_t size)> bodyBegins;

private:
    _qvOutput* beginBody(const ImapLine& line, uint64_t size);
    void read(const ImapLine& line);

    const Take m_take;
    LogBase& m_log;
    struct Held {
        size_t literal;  // which one of its line
        DataBuffer bytes;
        OutputDataBuffer output{bytes};
    };
    std::vector<std::unique_ptr<Held>> m_held;
};

}  // namespace quarvel
