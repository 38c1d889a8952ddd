#include "mail/email/EmailRepairs.h"

#include <algorithm>
#include <set>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "mail/email/Email2.h"
#include "text/EncodingConvert.h"
#include "text/Uuencode.h"
#include "xml/html/HtmlTextLayout.h"

namespace quarvel {

using Part = MimeMessage2::Part;

// The whole

void giveEmptyText(MimeMessage2& root, LogBase& log) {
    root.wrapContent("multipart/mixed", log);
    root.clearCharset(log);
    auto text = MimeMessage2::createNewObject();
    text->setContentType("text/plain", true, log);
    root.prependPart(std::move(text));
}

bool isAttachmentAlone(const MimeMessage2& root) {
    const StringBuffer& type = root.getContentType();
    return root.getDisposition().equals("attachment") && !root.isMultipart() && !type.contains("pkcs7") &&
           !type.contains("edifact");
}

static int findText(const MimeMessage2& mixed, TextView type) {
    for (int i = 0; i < mixed.getNumParts(); ++i) {
        const MimeMessage2& part = *mixed.getPart(i);
        const StringBuffer& own = part.getContentType();
        const bool isOfType = own.isEmpty() ? type.view() == "text/plain" : own.equals(type);
        if (isOfType && !part.isAttachment() && part.getFilename().isEmpty()) return i;
    }
    return -1;
}

namespace {

// Takes the next word off a text; empty at the end. Where scripts have no blanks, each sign is one.
std::string_view takeWord(std::string_view& text) {
    constexpr uint8_t firstOfThem = 0xE3;  // in UTF-8
    const auto isInWord = [](char c) { return isAlnum(uint8_t(c)) || uint8_t(c) >= 0x80; };
    text.remove_prefix(size_t(std::ranges::find_if(text, isInWord) - text.begin()));
    size_t size = text.empty() ? 0 : 1;
    while (size < text.size() && isInWord(text[size]) && uint8_t(text[size]) < firstOfThem) ++size;
    const std::string_view word = text.substr(0, size);
    text.remove_prefix(size);
    return word;
}

// Each word with the one before it. Addresses of links are passed over: HTML has them in its tags.
template <class Use>
void forEachPair(std::string_view text, Use use) {
    std::string_view before;
    for (std::string_view word; !(word = takeWord(text)).empty();) {
        if (text.starts_with("://"))
            text.remove_prefix(std::min(text.size(), text.find_first_of(" \r\n")));
        else
            use(std::pair(std::exchange(before, word), word));
    }
}

// Whether the HTML says most of what the plain text says. A footer has some of its words, in another order.
bool isSameText(const MimeMessage2& plain, const MimeMessage2& html) {
    constexpr size_t enough = 20000;
    StringBuffer text(plain.getBodyDb().text().substr(0, enough)), page;
    HtmlTextLayout{.rightMargin = 0, .suppressLinks = true}.toText(html.getBodyDb().text(), page);
    text.trim();
    text.toLowerCase();
    page.toLowerCase();
    std::set<std::pair<std::string_view, std::string_view>> missing;
    forEachPair(text.view(), [&](auto pair) { missing.insert(pair); });
    const size_t all = missing.size();
    if (all == 0) return text.isEmpty();  // or a link alone, which a footer lacks
    forEachPair(page.view(), [&](auto pair) { missing.erase(pair); });
    return missing.size() <= all / 2;
}

}  // namespace

// Two forms of one text beside each other, which readers would show twice. A footer is none: alone it would hide the
// text. Nor are both behind the texts of a mail that has them in place.
static void makeAlternativeFromMixed(MimeMessage2& mixed, LogBase& log) {
    const int plain = findText(mixed, "text/plain"), html = findText(mixed, "text/html");
    if (plain < 0 || html < plain) return;
    for (int i = 0; i < html; ++i)
        if (isEnclosure(*mixed.getPart(i), Enclosure::related) ||
            findEnclosure(*mixed.getPart(i), Enclosure::alternative))
            return;
    if (!isSameText(*mixed.getPart(plain), *mixed.getPart(html))) return;
    if (mixed.getNumParts() == 2) return mixed.setContentType("multipart/alternative", true, log);
    LogContextExitor context(log, "makeAlternativeFromMixed");
    auto texts = MimeMessage2::createNewObject();
    texts->newMultipartAlternative(log);
    Part second = mixed.detachPart(html);
    texts->addPart(mixed.detachPart(plain));
    texts->addPart(std::move(second));
    mixed.prependPart(std::move(texts));
}

void arrangeMail(MimeMessage2& root, LogBase& log) {
    LogContextExitor context(log, "loadFromMimeTextProcessing");
    for (const char* name : {"to", "cc", "bcc"}) root.collapseHeaderField(name, log);
    // Anybody may have written it, and no stranger chooses a file of recipients.
    root.removeHeaderField("QVX-FileDistList", true);
    if (isAttachmentAlone(root)) giveEmptyText(root, log);
    if (root.isMultipartMixed()) makeAlternativeFromMixed(root, log);
}

void joinRelated(MimeMessage2& root) {
    if (isEnclosure(root, Enclosure::related)) return;
    MimeMessage2* first = findRelatedEnclosure(root);
    if (!first) return;
    MimeMessage2& parent = *first->getParent();
    std::vector<MimeMessage2*> others;
    for (int i = indexInParent(*first) + 1; i < parent.getNumParts(); ++i) {
        MimeMessage2& other = *parent.getPart(i);
        const MimeMessage2* start = isEnclosure(other, Enclosure::related) ? other.getPart(0) : nullptr;
        // One with a text of its own would vanish behind the first one's.
        if (start && !start->isMultipart() && (!start->isText() || start->isAttachment())) others.push_back(&other);
    }
    for (MimeMessage2* other : others)
        for (Part& item : detachParts(*other)) first->addPart(std::move(item));
    for (auto other = others.rbegin(); other != others.rend(); ++other) detachFromParent(**other);
}

// Single parts

namespace {

bool isText(const MimeMessage2& part) { return part.isText() || part.getContentType().isEmpty(); }

// Text that nobody converted: its charset is not named, or wrong.
class TextMender {
public:
    TextMender(_qvCharset& mailCharset, int headerCodePage, LogBase& log)
        : m_mailCharset(mailCharset), m_headerCodePage(headerCodePage), m_log(log) {}

    void mend(MimeMessage2& part) {
        const bool isHtml = part.getContentType().equals("text/html");
        if (part.isText() && !part.isAttachment() && part.getCodePage() == 0) readInCharset(part);
        if (part.isText()) mendWide(part, isHtml);
        if (isHtml && part.getDisposition().equals("attachment") && part.getFilename().endsWithNoCase(".pdf"))
            part.setContentType("application/pdf", true, m_log);
        if (!part.isAttachment() && isText(part) && part.getCodePage() == 0) findCharset(part);
        // What says nothing of itself is plain text (RFC 2045, 5.2), if it can be. Its header stays as it is.
        if (part.getContentType().isEmpty() &&
            std::as_const(part).getBodyDb().text().find('\0') == std::string_view::npos)
            part.setContentType("text/plain", false, m_log);
    }

private:
    // A stray zero byte makes the parser take a text for something else.
    void readInCharset(MimeMessage2& part) {
        const _qvCharset charset = part.fileCharset();
        if (charset.getCodePage() == 0) return;
        part.setFileCharset({}, m_log);
        part.setBodyBytes(std::as_const(part).getBodyDb().bytes(), charset, true, m_log);
        part.setCharset(charset, m_log);
    }

    void convert(MimeMessage2& part, int codePage, TextView message) {
        m_log.LogInfo(message);
        DataBuffer utf8;
        EncodingConvert().EncConvert(codePage, codepage::utf8, part.getBodyDb().getData(), part.getBodyDb().getSize(),
                                     utf8, m_log);
        part.getBodyDb().takeDb(utf8);
    }

    void mendWide(MimeMessage2& part, bool isHtml) {
        const std::string_view body = std::as_const(part).getBodyDb().text();
        if (part.isAttachment()) return;
        if (body.size() > 2 && body.starts_with("\xFF\xFE")) {
            convert(part, codepage::utf16, "Converting text email body from utf16 to utf-8...");
        } else if (isHtml && m_mailCharset.getCodePage() == 0 && isWideHtml(part, body)) {
            m_mailCharset.setByCodePage(codepage::utf8);
            convert(part, codepage::utf16, "Converting email body from utf-16 to utf-8...");
        } else if (m_mailCharset.getCodePage() == codepage::utf8 && body.find('\0') != body.npos) {
            part.getBodyDb().replaceChar(0, ' ');
        }
    }

    bool isWideHtml(const MimeMessage2& part, std::string_view body) const {
        StringBuffer name;
        constexpr std::string_view opening("<\0", 2), closing(">\0", 2);
        if (body.find(opening) == body.npos || body.find(closing) == body.npos) return false;
        getFilename(part, name, m_log);
        return !name.containsNoCase(".doc") && !name.containsNoCase(".pdf");
    }

    // The parser has told that of texts without an encoding.
    void findCharset(MimeMessage2& part) {
        const std::string_view body = std::as_const(part).getBodyDb().text();
        if (asciiRun(body) == body.size() || body.find('\0') != body.npos) return;
        LogContextExitor context(m_log, "detectAndSetCharset");
        const int codePage = isValidUtf8Text(body) ? int(codepage::utf8) : toUtf8(part);
        if (m_mailCharset.getCodePage() == 0) m_mailCharset.setByCodePage(codePage);
    }

    int toUtf8(MimeMessage2& part) {
        const DataBuffer& body = std::as_const(part).getBodyDb();
        DataBuffer utf8;
        EncodingConvert converter;
        if (m_headerCodePage > 0 && m_headerCodePage != codepage::utf8 &&
            converter.EncConvert(m_headerCodePage, codepage::utf8, body.getData(), body.getSize(), utf8, m_log) &&
            !converter.hadErrors()) {
            part.getBodyDb().takeDb(utf8);
            return m_headerCodePage;
        }
        return part.setBodyBytes(body.bytes(), {}, true, m_log);
    }

    _qvCharset& m_mailCharset;
    const int m_headerCodePage;
    LogBase& m_log;
};

class PartMender {
public:
    PartMender(Email2& mail, LogBase& log)
        : m_mail(mail), m_texts(mail.common.charset, mail.root().getHeaderCodePage(), log), m_log(log) {}

    void mend(MimeMessage2& part, bool isKept = false) {
        chooseCharset(part);
        // What somebody signed is written as it came. Files stay in it.
        isKept |= !part.getRawMimeDb().isEmpty();
        if (part.getNumParts() == 0 && !part.isMultipart()) {
            if (!isKept) takeUuencodedFiles(part);
            if (part.mayBeFile()) part.keepSentBytes();
            m_texts.mend(part);
            if (part.keepsSentBytes()) m_maybeFiles.push_back(&part);
        }
        for (int i = 0; i < part.getNumParts(); ++i) {
            // A file with its Macintosh attributes
            if (Part file = part.getPart(i)->extractAppleDoubleDataFork()) {
                file->setDispositionValue("attachment", m_log);
                part.replacePart(i, std::move(file));
            }
            part.getPart(i)->decodeUuencodedBody(m_log);
            mend(*part.getPart(i), isKept);
        }
        if (!part.getRawMimeDb().isEmpty()) part.watchForChanges();
    }

    // The texts of the mail are written in its charset, and files as they came.
    void settleFiles() {
        if (m_maybeFiles.empty()) return;
        LogNull quiet;
        const auto found = collectAttachments(m_mail.root(), quiet);
        const std::unordered_set<const MimeMessage2*> files(found.begin(), found.end());
        for (MimeMessage2* part : m_maybeFiles) part->settleSentBytes(files.contains(part), m_log);
    }

    void attachFiles() {
        for (Uu::File& file : m_files)
            m_mail.addAttachmentPart(createAttachmentFromData(file.name, nullptr, file.data.bytes(), m_log), m_log);
    }

private:
    // That of the first part which names one, and is no file.
    void chooseCharset(const MimeMessage2& part) {
        _qvCharset& charset = m_mail.common.charset;
        LogNull quiet;
        if (charset.getCodePage() == 0 && part.getCodePage() != 0 && !isStrictAttachment(part, quiet))
            charset = part.getCharset();
    }

    // In a text. What stands around them stays.
    void takeUuencodedFiles(MimeMessage2& part) {
        const std::string_view body = std::as_const(part).getBodyDb().text();
        const StringBuffer& type = part.getContentType();
        const bool isPlain = type.isEmpty() || type.equals("text/plain");
        if (!isPlain || part.isAttachment() || body.find("begin ") == body.npos) return;
        // Each becomes a part, which takes much more memory than its text.
        constexpr int mostFiles = 1000;
        StringBuffer rest;
        std::vector<Uu::File> files;
        const int count = Uu::uuDecodeAll(body, files, rest);
        if (count == 0 || count > mostFiles - int(m_files.size())) return;
        std::move(files.begin(), files.end(), std::back_inserter(m_files));
        if (m_log.isVerbose()) m_log.LogInfo("UU decoding MIME body and adding as attachment...");
        part.getBodyDb().takeSb(rest);
    }

    Email2& m_mail;
    TextMender m_texts;
    LogBase& m_log;
    std::vector<Uu::File> m_files;
    std::vector<MimeMessage2*> m_maybeFiles;
};

}  // namespace

void mendParts(Email2& mail, LogBase& log) {
    PartMender mender(mail, log);
    mender.mend(mail.root());
    mender.settleFiles();
    mender.attachFiles();
}

}  // namespace quarvel
