/*
 * Turns the FETCH lines of a server into message summaries with flags, bodies and the tree of
 * parts. ImapFetchReader puts two callbacks into the answer: beginBody gives a body its buffer
 * while the line is still coming, and read then walks the tokens of the whole line, moves the held
 * buffers into the summary and hands it on. StructureReader fills parts and attachments from the
 * same tokens, so its methods must leave them right behind what they have read.
 */
#include "mail/imap/ImapMsgSummary.h"

#include <algorithm>

#include "core/LogBase.h"
#include "header/ParamPieces.h"
#include "text/ContentCoding.h"

namespace quarvel {

// Of "\Seen \Draft" the first flag goes from 0 to 5 and the next begins at 6. Behind the last one
// find gives npos, which min turns into the size, and that ends the loop.
void ImapFlags::setFromText(TextView text) {
    clear();
    const std::string_view all = text;
    for (size_t at = 0; (at = all.find_first_not_of(' ', at)) != all.npos;) {
        const size_t end = std::min(all.find(' ', at), all.size());
        addFlag(all.substr(at, end - at));
        at = end;
    }
}

void ImapFlags::toText(StringBuffer& out) const {
    for (const StringBuffer& name : m_names) {
        if (&name != &m_names.front()) out.append(" ");
        out.append(name);
    }
}

void ImapMsgSummary::add(ImapMsgSummary&& more) {
    if (more.uid) uid = more.uid;
    if (more.totalSize) totalSize = more.totalSize;
    // That a message has no flags is news too, so hasFlags decides: "FLAGS ()" clears the old
    // ones.
    if (more.hasFlags) {
        hasFlags = true;
        flags = std::move(more.flags);
    }
    if (!more.internalDate.isEmpty()) internalDate.takeSb(more.internalDate);
    // The attachments were chosen from these parts and go with them, even if there are none now;
    // old ones could name parts that are gone.
    if (!more.parts.empty()) {
        parts = std::move(more.parts);
        attachments = std::move(more.attachments);
    }
    std::ranges::move(more.m_bodies, std::back_inserter(m_bodies));
}

DataBuffer* ImapMsgSummary::getBody(TextView section) {
    for (Body& body : m_bodies)
        if (body.section.equalsNoCase(section)) return &body.bytes;
    return nullptr;
}

const ImapMsgPart* ImapMsgSummary::findPartByNumber(TextView number) const {
    const auto found = std::ranges::find_if(parts, [&](auto& part) { return part.partNumber.equals(number); });
    return found == parts.end() ? nullptr : &*found;
}

// Begins at 1, since the first entry is the message itself; a single part gives null. With mixed,
// alternative, plain, html, pdf as parts, the alternative is found before its texts.
const ImapMsgPart* ImapMsgSummary::findTextBodyPart() const {
    for (size_t i = 1; i < parts.size(); ++i) {
        const ImapMsgPart& part = parts[i];
        if (part.type.equalsNoCase("text") ||
            (part.type.equalsNoCase("multipart") &&
             (part.subType.equalsNoCase("related") || part.subType.equalsNoCase("alternative"))))
            return &part;
    }
    return nullptr;
}

void ImapMsgSummary::logParts(LogBase& log) const {
    const LogContextExitor context(log, "ImapMsgParts");
    for (const ImapMsgPart& part : parts) {
        StringBuffer line(part.type);
        line.append3("/", part.subType, " (");
        line.append2(part.partNumber, ")");
        log.LogInfo(line);
    }
}

// Reads a BODYSTRUCTURE (RFC 3501, 7.4.2). What a server leaves out reads as empty.
class ImapMsgSummary::StructureReader {
public:
    StructureReader(ImapTokens& tokens, ImapMsgSummary& summary, LogBase& log)
        : m_tokens(tokens), m_summary(summary), m_log(log) {}

    // Behind the "(" of a body, up to its ")". Of what nests too deeply only the outer parts are known: the sender must
    // not be able to hide the message.
    void read(const std::string& number, int depth, ImapMsgPart& part) {
        // The message itself has depth 0, so 41 levels are read. A body below them becomes a
        // multipart without content, which skipList passes over in a loop, and the recursion stays
        // bounded.
        constexpr int deepest = 40;
        part.partNumber.setString(number);
        if (depth > deepest) {
            m_log.LogDataLong("parseBodyStructureError", 5);
            part.type.setString("multipart");
        } else if (m_tokens.peek() == ImapTokens::open)
            readMultipart(number, depth, part);
        else
            readSingle(part);
        // Passes over whatever the branches left unread, together with the ")", so that the caller
        // can go on with the next sibling.
        m_tokens.skipList();
    }

    // The message is a single part. It may be nothing but a file, as scanners send them. Of an encrypted one, what is
    // in it counts.
    void takeWhole(ImapMsgPart& part) {
        // The copy goes in before the number is set: among the parts the whole message has none,
        // among the attachments it is "1".
        m_summary.parts.push_back(part);
        if (part.subType.endsWithNoCase("pkcs7-mime") || !isFile(part)) return;
        part.partNumber.setString("1");
        m_summary.attachments.push_back(std::move(part));
    }

private:
    static constexpr size_t mostChildren = 500;

    // Looks at the ")" without taking it. Fields at the end of a body may be missing, and skipList
    // in read still needs that ")" to stop at the right level.
    bool isAtEnd() const {
        const ImapTokens::Kind next = m_tokens.peek();
        return next == ImapTokens::close || next == ImapTokens::end;
    }
    void take(StringBuffer& out) {
        out.clear();
        if (isAtEnd()) return;
        if (m_tokens.next() == ImapTokens::open)
            m_tokens.skipList();
        else if (!m_tokens.isNil())
            out.setString(m_tokens.text());
    }
    void skip() {
        if (!isAtEnd()) m_tokens.skipValue();
    }

    // File names are read from the parameters. There may be a whole one and one in pieces: whole mails prefer the
    // latter in a type, and the former in a disposition.
    void readName(const char* wanted, bool prefersPieces, StringBuffer& out) {
        if (m_tokens.peek() != ImapTokens::open) return skip();
        m_tokens.next();
        const std::string prefix = std::string(wanted) + '*';
        ParamPieces pieces;
        for (StringBuffer key, value; !isAtEnd();) {
            take(key);
            take(value);
            if (key.equalsNoCase(wanted) && out.isEmpty()) out.setString(value);
            if (key.beginsWithNoCase(prefix)) pieces.add(key.view(), value.view());
        }
        m_tokens.next();
        if (!pieces.isEmpty() && (prefersPieces || out.isEmpty())) pieces.decode(out, m_log);
    }

    void readSingle(ImapMsgPart& part) {
        take(part.type);
        // A "(" in the place of the subtype shows that the string before it was the subtype
        // already, as in ("mixed" ("boundary" "x")).
        if (m_tokens.peek() == ImapTokens::open) {  // a multipart with nothing in it
            part.subType.takeSb(part.type);
            part.type.setString("multipart");
            return;
        }
        StringBuffer name, size;
        take(part.subType);
        readName("name", true, name);
        skip();  // its id
        skip();  // its description
        take(part.encoding);
        take(size);
        part.size = size.uintValue();
        if (part.type.equalsNoCase("text")) skip();  // lines
        // These three stand before the digest. Where the server leaves them out, no "(" follows,
        // and skipping three would swallow the disposition. Parts of the inner mail are not
        // listed.
        if (part.type.equalsNoCase("message") && part.subType.equalsNoCase("rfc822") &&
            m_tokens.peek() == ImapTokens::open)
            for (int i = 0; i < 3; ++i) skip();  // what is in the mail, and lines
        skip();                                  // digest
        if (m_tokens.peek() == ImapTokens::open) {
            m_tokens.next();
            take(part.disposition);
            readName("filename", false, part.filenameExact);
            m_tokens.skipList();
        } else
            take(part.disposition);
        // The name in the disposition goes before the one in the type. Blanks between two encoded
        // words don't belong to the text.
        part.filename = part.filenameExact.isEmpty() ? name : part.filenameExact;
        if (part.filenameExact.isEmpty()) part.filename.replaceAllOccurrences("?=  =?", "?==?");
        if (part.filenameExact.isEmpty()) part.filename.replaceAllOccurrences("?= =?", "?==?");
    }

    void readMultipart(const std::string& number, int depth, ImapMsgPart& part) {
        // An index, since the children make the vector grow and a reference would dangle. The
        // empty entry keeps the place before them until the subtype is known, which comes behind
        // them.
        const size_t place = m_summary.parts.size();
        m_summary.parts.emplace_back();
        std::vector<ImapMsgPart> children;
        while (m_tokens.peek() == ImapTokens::open) {
            m_tokens.next();
            if (children.size() == mostChildren) {
                m_tokens.skipList();
                continue;
            }
            const std::string own = (number.empty() ? "" : number + ".") + std::to_string(children.size() + 1);
            const size_t childPlace = m_summary.parts.size();
            ImapMsgPart& child = children.emplace_back();
            read(own, depth + 1, child);
            // A multipart with parts has entered itself, which shows in the size. Others, also an
            // empty or too deep one, are entered here.
            if (!isMultipartWithParts(childPlace)) m_summary.parts.push_back(child);
        }
        part.type.setString("multipart");
        take(part.subType);
        m_summary.parts[place] = part;
        // Runs after the children are read, so attachments of inner multiparts come before those
        // of the outer one, wherever they stand.
        chooseAttachments(children, part.subType);
    }
    // A multipart has put itself before its parts.
    bool isMultipartWithParts(size_t place) const { return m_summary.parts.size() > place; }

    // A text behind an alternative or related counts as an attachment in a mixed one. Of two plain
    // texts in a row, the second doesn't by this rule.
    void chooseAttachments(const std::vector<ImapMsgPart>& children, const StringBuffer& parent) {
        bool followsText = false;
        for (size_t i = 0; i < children.size(); ++i) {
            const ImapMsgPart& child = children[i];
            if (child.subType.equalsNoCase("alternative") || child.subType.equalsNoCase("related"))
                followsText = true;
            else if (isAttachment(child, followsText && i > 0, parent))
                m_summary.attachments.push_back(child);
        }
    }

    // By the rules for whole mails
    static bool isFile(const ImapMsgPart& message) {
        if (message.type.equalsNoCase("multipart") || message.type.equalsNoCase("message")) return false;
        if (message.type.equalsNoCase("application") || message.disposition.equalsNoCase("attachment")) return true;
        // A name alone is not enough: "a.txt" as text in 7bit without a disposition is no file,
        // but in base64 it is.
        return !message.filename.isEmpty() &&
               (message.disposition.equalsNoCase("inline") || message.encoding.equalsNoCase("base64"));
    }

    // The first rule that decides
    static bool isAttachment(const ImapMsgPart& part, bool followsText, const StringBuffer& parent) {
        const auto is = [&](std::initializer_list<const char*> types) {
            return std::ranges::any_of(types, [&](const char* type) { return part.type.equalsNoCase(type); });
        };
        if (is({"multipart", "message"})) return false;
        const bool isMixed = parent.equalsNoCase("mixed"), isRelated = parent.equalsNoCase("related");
        if (isMixed && (followsText || !is({"text"}))) return true;
        if (part.disposition.equalsNoCase("attachment")) return true;
        // Comes after the disposition was asked, so a "logo.png" that calls itself an attachment
        // remains one, while an inline one doesn't count.
        if (isRelated)
            for (const char* end : {".jpg", ".js", ".png", ".gif"})
                if (part.filename.endsWithNoCase(end)) return false;
        if (!isRelated && is({"application", "audio", "video", "fax"})) return true;
        return part.disposition.equalsNoCase("inline") && !part.filenameExact.isEmpty();
    }

    ImapTokens& m_tokens;
    ImapMsgSummary& m_summary;
    LogBase& m_log;
};

ImapFetchReader::ImapFetchReader(ImapResultSet& answer, Take take, LogBase& log) : m_take(std::move(take)), m_log(log) {
    answer.literalTarget = [this](const ImapLine& line, uint64_t size) { return beginBody(line, size); };
    answer.reader = [this](const ImapLine& line) { read(line); };
}

// Only what stands behind "BODY[…]" is one: a literal may also be a name.
_qvOutput* ImapFetchReader::beginBody(const ImapLine& line, uint64_t size) {
    constexpr uint64_t mostReserved = 1 << 30;  // the server only says how much comes
    // Cuts a line that ends with "BODY[1] {2048}" back to the "]". A ">" ends a partial body, such
    // as "BODY[1]<0>".
    std::string_view before = line.text.view();
    before = before.substr(0, before.rfind('{'));
    before = before.substr(0, before.find_last_not_of(' ') + 1);
    if (!before.ends_with(']') && !before.ends_with('>')) return nullptr;
    // Each has its own allocation, because output refers to the bytes beside it and the returned
    // pointer must hold while m_held grows.
    Held& held = *m_held.emplace_back(std::make_unique<Held>());
    // The count of literals so far is the index that this one gets, and read finds the body by it.
    held.literal = line.literals.size();
    held.bytes.ensureBuffer(size_t(std::min(size, mostReserved)));
    if (bodyBegins) bodyBegins(size);
    return &held.output;
}

void ImapFetchReader::read(const ImapLine& line) {
    // Taken out first, also for lines that are dropped below: the indexes hold for this line, and
    // a leftover could match a literal of the next.
    const auto held = std::exchange(m_held, {});
    ImapMsgSummary message;
    TextView rest;
    if (!line.getNumbered(message.sequenceNumber, rest) ||
        !StringBuffer(rest.view().substr(0, 6)).equalsNoCase("FETCH "))
        return;
    // The difference is the offset of rest in the line. In "* 12 FETCH (" it is 5, and with the 6
    // of "FETCH " the tokens begin at the "(".
    ImapTokens tokens(line, size_t(rest.data() - line.text.getString()) + 6);
    if (tokens.next() != ImapTokens::open) return;
    // Names and values alternate, so each branch must use up its whole value; what it left would
    // be read as the next name.
    while (tokens.next() == ImapTokens::atom) {
        const StringBuffer item(tokens.text());
        const auto isItem = [&](const char* name) { return item.equalsNoCase(name); };
        const auto number = [&] {
            tokens.next();
            return StringBuffer(tokens.text()).uintValue();
        };
        if (isItem("UID"))
            message.uid = number();
        else if (isItem("RFC822.SIZE"))
            message.totalSize = number();
        else if (isItem("INTERNALDATE")) {
            tokens.next();
            message.internalDate.setString(tokens.text());
            message.internalDate.trim();
        } else if (isItem("FLAGS") && tokens.peek() == ImapTokens::open) {
            tokens.next();
            message.flags.clear();
            message.hasFlags = true;
            while (tokens.next() == ImapTokens::atom) message.flags.addFlag(tokens.text());
        } else if (isItem("BODYSTRUCTURE") && tokens.peek() == ImapTokens::open) {
            tokens.next();
            ImapMsgPart whole;
            ImapMsgSummary::StructureReader reader(tokens, message, m_log);
            reader.read("", 0, whole);
            if (message.parts.empty()) reader.takeWhole(whole);
        } else if (item.beginsWithNoCase("BODY[")) {
            auto& body = message.m_bodies.emplace_back();
            body.section.setString(item.view().substr(5, item.view().find(']') - 5));
            const ImapTokens::Kind kind = tokens.next();
            if (kind == ImapTokens::open) tokens.skipList();
            if (kind == ImapTokens::atom && tokens.text().view().starts_with('{')) {  // no size, and so no body
                message.m_bodies.pop_back();
                continue;
            }
            for (auto& own : held)
                if (kind == ImapTokens::literal && own->literal == tokens.literalIndex()) body.bytes.takeDb(own->bytes);
            // A short body may come as a quoted string in the line itself. After NIL an empty body
            // stays, so getBody doesn't give null.
            if (body.bytes.isEmpty() && !tokens.isNil()) body.bytes.append(tokens.text().data(), tokens.text().size());
        } else
            tokens.skipValue();
    }
    m_take(std::move(message));
}

}  // namespace quarvel
