#pragma once

#include <functional>
#include <vector>

#include "core/StringBuffer.h"
#include "io/Output.h"

namespace quarvel {

// One line of an answer, with the literals in it: `* LIST () "/" {9}`, the nine bytes, and how the line goes on behind
// them.
struct ImapLine {
    struct Literal {
        size_t marker;      // where its "{" stands
        size_t begin, end;  // its bytes in the text; none of them where it went elsewhere
    };
    StringBuffer text;  // without the last line end
    std::vector<Literal> literals;

    // "* EXISTS" and the like begin with a number: `* 23 EXISTS`. False for other lines.
    bool getNumbered(uint32_t& number, TextView& rest) const;
    bool isUntagged() const { return text.beginsWith("*"); }
};

// Reads the words of a line, one after the other. What is not there reads as the end.
//
//     ImapTokens tokens(line, 7);
//     if (tokens.next() == ImapTokens::open)
//         while (tokens.next() == ImapTokens::atom) flags.push_back(tokens.text());
class ImapTokens {
public:
    enum Kind { end, atom, quoted, literal, open, close };

    explicit ImapTokens(const ImapLine& line, size_t from = 0) : m_line(line), m_at(from) {}

    Kind next();
    // What comes next, which stays there.
    Kind peek() const;
    Kind kind() const { return m_kind; }
    // Of the last token, without quotes and their backslashes. An item of a FETCH line comes with its brackets:
    // `BODY[HEADER.FIELDS (Subject)]`.
    TextView text() const { return m_text; }
    bool isNil() const { return m_kind == atom && StringBuffer(m_text).equalsNoCase("NIL"); }
    // Which one of its line it is: for those that went elsewhere
    size_t literalIndex() const { return m_literal; }
    // The rest of the list whose "(" was read last, with the lists in it.
    void skipList();
    // The next token or list
    void skipValue();
    // Where the next token is looked for
    size_t position() const { return m_at; }

private:
    size_t skipBlanks() const;
    const ImapLine::Literal* literalAt(size_t place) const;

    const ImapLine& m_line;
    size_t m_at, m_literal = 0;
    Kind m_kind = end;
    TextView m_text;
    StringBuffer m_unescaped;
};

// The answer to one command: every line up to the one that begins with the command's tag and says how it went.
class ImapResultSet {
public:
    StringBuffer tag;
    std::vector<ImapLine> lines;

    // Says of each literal, before it comes, where it goes: nowhere is into its line. The line is there up to the
    // literal.
    std::function<_qvOutput*(const ImapLine& line, uint64_t size)> literalTarget;
    // Sees each line as soon as it is complete.
    std::function<void(const ImapLine& line)> reader;

    // The line that ended the answer, or none.
    const ImapLine* getTaggedLine() const;
    bool isOK(bool logLine, LogBase& log) const;
    bool hasUntaggedNo() const;
    // Each line, and a line end between two
    void getText(StringBuffer& out) const;
};

}  // namespace quarvel
