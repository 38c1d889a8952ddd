// Reads e-mail addresses from what header fields hold.

#include <algorithm>

#include "core/LogBase.h"
#include "header/EmailAddress.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view blanks = " \t\r\n";
// Bounds the recursion between readList and loadSingleEmailAddr, since encoded words may decode to
// further encoded words.
constexpr int deepest = 32;

enum class Token { word, quoted, encodedWord, open, close, comma, end };

bool isEncodedWordKind(char c) { return c == 'q' || c == 'Q' || c == 'b' || c == 'B'; }

class Tokenizer {
public:
    explicit Tokenizer(std::string_view text) : m_text(text) {}

    std::string text;  // of the last word, quoted string or encoded word

    // Behind an address there may be comments, and the end of a group, with which some programs part addresses.
    bool isGroupOver() {
        while (skipComment()) continue;
        // Comments skipped above stay skipped even if no semicolon follows, so next() goes on
        // behind them. A run such as ";; ;" counts as one end.
        const size_t from = m_text.find_first_not_of(blanks, m_at);
        if (from == npos || m_text[from] != ';') return false;
        m_at = m_text.find_first_not_of("; \t\r\n", from);
        return true;
    }

    Token next() {
        m_at = std::min(m_text.find_first_not_of(blanks, m_at), m_text.size());
        if (m_at == m_text.size()) return Token::end;
        switch (m_text[m_at]) {
            case '<':
                return (++m_at, Token::open);
            case '>':
                return (++m_at, Token::close);
            case ',':
                return (++m_at, Token::comma);
            case '"':
                return quoted();
            default:
                return encodedWord() ? Token::encodedWord : word(m_at);
        }
    }

private:
    // It may have others in it.
    bool skipComment() {
        const size_t from = m_text.find_first_not_of(blanks, m_at);
        if (m_noMoreComments || from == npos || m_text[from] != '(') return false;
        int depth = 0;
        for (size_t i = from; i < m_text.size(); ++i) {
            if (m_text[i] == '\\')
                ++i;
            else if (m_text[i] == '(')
                ++depth;
            else if (m_text[i] == ')' && --depth == 0)
                return (m_at = i + 1, true);
        }
        // The rest of the text was searched in vain. From here on parentheses are read as words,
        // which spares another search to the end behind each address.
        m_noMoreComments = true;
        return false;
    }

    // What begins like an encoded word and is none is a word like others: addresses may follow it.
    bool encodedWord() {
        if (m_noMoreWords || m_text.substr(m_at, 2) != "=?") return false;
        size_t kind = m_text.find('?', m_at + 2);
        if (kind == npos || kind + 2 >= m_text.size() || !isEncodedWordKind(m_text[kind + 1]) ||
            m_text[kind + 2] != '?')
            return false;
        // The search starts behind the third question mark: in "=?utf-8?Q?=41?=" that mark and the
        // "=" of "=41" would otherwise pass for the end.
        size_t end = m_text.find("?=", kind + 3);
        if (end == npos) {
            // No "?=" lies ahead, so no later encoded word can end either, and looking again would
            // only cost time.
            m_noMoreWords = true;
            return false;
        }
        text = m_text.substr(m_at, end + 2 - m_at);
        m_at = end + 2;
        return true;
    }

    Token word(size_t from) {
        const auto goTo = [this](std::string_view ends) {
            m_at = std::min(m_text.find_first_of(ends, m_at), m_text.size());
            return m_at < m_text.size() && m_text[m_at] == '@';
        };
        // What isGroupOver looks for may follow a host at once.
        if (goTo({" \t\r\n\0<>\",@", 10})) goTo({" \t\r\n\0<>\",(;", 11});
        // Without this step the position would stand still, and readList would get empty words
        // forever.
        if (m_at == from) ++m_at;  // a zero byte
        text = m_text.substr(from, m_at - from);
        return Token::word;
    }

    // Returns the content without quotes and with escapes resolved. An unclosed quote takes
    // everything up to the end of the text.
    Token quoted() {
        size_t from = m_at++;
        text.clear();
        for (; m_at < m_text.size() && m_text[m_at] != '"'; ++m_at) {
            if (m_text[m_at] == '\\' && ++m_at == m_text.size()) break;
            text += m_text[m_at];
        }
        m_at = std::min(m_at + 1, m_text.size());
        // "john doe"@example.com: the local part of an address, which keeps its quotes.
        return m_at < m_text.size() && m_text[m_at] == '@' ? word(from) : Token::quoted;
    }

    std::string_view m_text;
    size_t m_at = 0;
    bool m_noMoreWords = false, m_noMoreComments = false;
};

// Directory names such as "CN=Joe" count as addresses although they have no "@". Case matters
// here.
bool isAddress(std::string_view word) {
    return word.find('@') != npos || word.find("CN=") != npos || word.find("PN=") != npos;
}

// Takes the index of the opening quote. An escape at the very end can carry the index past the
// text, hence the check before it is returned.
size_t closingQuote(std::string_view text, size_t open) {
    size_t at = open + 1;
    while (at < text.size() && text[at] != '"') at += text[at] == '\\' ? 2 : 1;
    return at < text.size() ? at : npos;
}

// What stands for a character that would mislead the list's reader.
constexpr std::pair<char, char> protectedChars[] = {{'@', 1}, {'<', 2}, {'>', 3}, {',', 4}, {'"', 5}};

// Swaps characters one for one in [from, to), so indexes found earlier stay valid.
void protect(std::string& text, size_t from, size_t to, std::string_view which) {
    for (size_t i = from; i < to; ++i)
        for (auto [plain, mark] : protectedChars)
            if (text[i] == plain && which.find(plain) != npos) text[i] = mark;
}

void unprotect(XString& text) {
    for (auto [plain, mark] : protectedChars)
        if (text.getUtf8Sb().containsChar(uint8_t(mark))) text.getUtf8SbRw().replaceChar(uint8_t(mark), uint8_t(plain));
}

// From each "(" to the ")" that closes it, in order. One that is never closed begins no comment.
std::vector<std::pair<size_t, size_t>> findComments(std::string_view text) {
    std::vector<size_t> opened;
    std::vector<std::pair<size_t, size_t>> found;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\\') {
            ++i;
        } else if (text[i] == '(') {
            opened.push_back(i);
        } else if (text[i] == ')' && !opened.empty()) {
            found.emplace_back(opened.back(), i);
            opened.pop_back();
        }
    }
    // Inner comments close first: "(a(b))" yields (2,4), then (0,5). Sorting by start puts the
    // outer one in front, as protectAsides needs it.
    std::ranges::sort(found);
    return found;
}

// Quotes and comments hold no sender, whatever they look like. A quote in a comment is none, nor the other way round.
void protectAsides(std::string& text) {
    const auto comments = findComments(text);
    auto comment = comments.begin();
    for (size_t i = 0; i < text.size(); ++i) {
        while (comment != comments.end() && comment->first < i) ++comment;
        const bool isComment = comment != comments.end() && comment->first == i;
        const size_t close = isComment ? comment->second : text[i] == '"' ? closingQuote(text, i) : npos;
        if (close != npos) {
            protect(text, i, close, isComment ? "@<>,\"" : "@<>,");
            // Jumping to the end passes over whatever the aside contains; the loop at the top then
            // drops comments that began inside it.
            i = close;
        } else if (text[i] == '\\') {
            ++i;
        }
    }
}

std::string_view trimmed(std::string_view text) {
    size_t from = text.find_first_not_of(blanks);
    return from == npos ? std::string_view() : text.substr(from, text.find_last_not_of(blanks) + 1 - from);
}

}  // namespace

// Appends up to maxItems addresses to the list. True means that the text was read, not that it
// held an address: callers check the size of the list.
bool _qvEmailAddress::readList(TextView text, List& list, int maxItems, int depth, LogBase& log) {
    if (text.isNone() || depth > deepest) return false;
    LogContextExitor context(log, "parseEmailAddressList");
    enum { start, afterAngle, inAngle, afterAddress, inName } state = start;
    auto item = createNewObject();
    auto finish = [&] {
        list.appendObject(std::move(item));
        item = createNewObject();
    };
    // A name without an address is one, or holds one in its encoded words.
    auto finishName = [&] {
        if (item->displayName.isEmpty()) return;
        StringBuffer name(item->displayName.getUtf8Sb());
        item->displayName.clear();
        StringBuffer decoded(name);
        if (name.contains("?B?") || name.contains("?Q?")) ContentCoding::QB_DecodeToUtf8(decoded, log);
        // Decoded text may hold a name and an address of its own, so it is read anew. The name was
        // copied first because this call clears the item.
        if (decoded.view() != name.view())
            item->loadSingleEmailAddr(decoded, depth, log);
        else
            item->address.setFromSbUtf8(name);
        finish();
    };
    Tokenizer tokens(text);
    for (Token previous = Token::end; list.getSize() < maxItems;) {
        const bool isBehindAddress = state == afterAddress || state == inAngle;
        // Only behind an address do semicolons and comments have a meaning of their own; elsewhere
        // they belong to words.
        Token token = isBehindAddress && tokens.isGroupOver() ? Token::comma : tokens.next();
        bool isText = token == Token::word || token == Token::quoted || token == Token::encodedWord;
        if (token == Token::end) {
            finishName();
            break;
        }
        // A quoted string with "@" in it is a name, so only plain words are tested. The form with
        // a quoted local part also arrives as a word.
        if (token == Token::word && isAddress(tokens.text)) {
            item->address.setFromUtf8(tokens.text);
            finish();
            state = state == afterAngle ? inAngle : afterAddress;
        } else if (isText) {
            // Blanks between encoded words are none; before and after them they part names.
            bool isParted = previous == Token::word || (previous == Token::encodedWord && token == Token::word);
            if (state == inName && isParted) item->displayName.appendUtf8(" ");
            item->displayName.appendUtf8(tokens.text);
            state = inName;
        } else if (token == Token::open) {
            // joe@x.com <joe@x.com>: what looked like an address was the name.
            if (previous == Token::word && state == afterAddress) {
                item = list.popLast();
                item->displayName.appendUtf8(item->displayName.isEmpty() ? "" : " ");
                item->displayName.appendX(item->address);
                item->address.clear();
            }
            state = afterAngle;
        } else if (token == Token::close && state == inAngle) {
            state = afterAddress;
        } else {
            // A stray ">" keeps the name collected so far, so "Joe <>" still ends as the address
            // "Joe".
            if (token == Token::comma) finishName();
            state = start;
        }
        previous = token;
    }
    return true;
}

bool _qvEmailAddress::parseEmailAddressList(TextView text, List& list, int depth, LogBase& log) {
    return readList(text, list, INT32_MAX, depth, log);
}

// The text must not point into this object, as clear() runs before it is copied. On false the
// object holds no result.
bool _qvEmailAddress::loadSingleEmailAddr(TextView given, int depth, LogBase& log) {
    LogContextExitor context(log, "loadSingleEmailAddr");
    clear();
    std::string text(given.view());
    // Bytes 1 to 5 serve as marks below; any that came with the input would turn into punctuation
    // in unprotect.
    std::erase_if(text, [](char c) { return c >= 1 && c <= 5; });
    protectAsides(text);

    size_t open = text.find('<');
    size_t close = open == npos ? npos : text.find('>', open);
    // An "@" before or after the angle brackets belongs to the name.
    if (close != npos && std::count(text.begin(), text.end(), '@') > 1) {
        protect(text, 0, open, "@");
        protect(text, close, text.size(), "@");
    }
    if (open != npos && text.find(',') != npos) {
        std::string name(trimmed(std::string_view(text).substr(0, open))), rest = text.substr(open);
        bool isQuoted = name.starts_with('"') && closingQuote(name, 0) == name.size() - 1;
        if (!isQuoted) {
            std::erase(name, '"');
            name = '"' + name + '"';
        }
        size_t from = std::min(rest.find_first_not_of(' ', 1), rest.size());
        rest.erase(1, from - 1);
        // Commas behind the "<" belong to the address, so "<CN=Joe,O=X>" stays one word and gets
        // its comma back from unprotect.
        protect(rest, 0, rest.size(), ",");
        text = (name == "\"\"" ? "" : name + ' ') + rest;
    }

    List list;
    if (!readList(text, list, 1, depth + 1, log) || list.getSize() == 0) return false;
    *this = std::move(*list.elementAt(0));
    // Must come before unprotect, after which an "@" from an aside looks like any other.
    const bool hasAddress = address.containsSubstringUtf8("@");  // outside of quotes and comments
    unprotect(displayName);
    unprotect(address);
    if (!hasAddress && displayName.isEmpty() && address.containsSubstringUtf8("<") &&
        address.containsSubstringUtf8(">") && !address.beginsWithUtf8("\"", false)) {
        List inside;
        if (readList(address, inside, 1, depth + 1, log) && inside.getSize()) *this = std::move(*inside.elementAt(0));
    }
    return true;
}

}  // namespace quarvel
