/*
 * Evaluates a filter text against one source of values and answers true or false. The text is cut
 * into tokens, missing parentheses are added, and the tokens are then pushed one by one onto a
 * stack which folds its top whenever that makes sense. What lies at the bottom at the end is the
 * result. Values are asked from the source only during folding, when a comparison or a truth test
 * needs them. All working state is local to one evaluation, so the expression itself holds nothing
 * but its text.
 */
#include "mail/email/Expression.h"

#include <algorithm>
#include <string>
#include <vector>

#include "core/Ascii.h"

namespace quarvel {

namespace {

using Tokens = std::vector<ExpressionToken>;

bool endsTerm(char c) { return isBlank(uint8_t(c)) || c == '(' || c == ')'; }

class Tokenizer {
public:
    explicit Tokenizer(std::string_view text) : m_text(text) {}

    // Gives the next token, or false at the end of the text. A quote is tested first, so that
    // "and" in quotes is a literal. A sign comes before a term, and 0 from sign() means that none
    // stands here.
    bool next(ExpressionToken& token) {
        while (m_at < m_text.size() && isBlank(uint8_t(m_text[m_at]))) ++m_at;
        if (m_at == m_text.size()) return false;
        if (m_text[m_at] == '"') {
            ++m_at;
            token.set(ExpressionToken::isLiteral, literal());
        } else if (int kind = sign()) {
            token.set(kind, nullptr);
        } else {
            token.set(ExpressionToken::isTerm, term());
        }
        return true;
    }

private:
    // Moves m_at only when something matches, so that a term can be read from the same place
    // otherwise.
    int sign() {
        struct Sign {
            std::string_view text;
            int kind;
        };
        // The longer ones first
        constexpr Sign signs[] = {
            {"(", ExpressionToken::isOpening},  {")", ExpressionToken::isClosing},  {"||", ExpressionToken::isOr},
            {"&&", ExpressionToken::isAnd},     {"<=", ExpressionToken::isAtMost},  {">=", ExpressionToken::isAtLeast},
            {"!=", ExpressionToken::isUnequal}, {"<>", ExpressionToken::isUnequal}, {"!", ExpressionToken::isNot},
            {"=", ExpressionToken::isEqual},    {">", ExpressionToken::isGreater},  {"<", ExpressionToken::isLess}};
        constexpr Sign words[] = {{"like", ExpressionToken::isLike},
                                  {"contains", ExpressionToken::isContaining},
                                  {"not", ExpressionToken::isNot},
                                  {"or", ExpressionToken::isOr},
                                  {"and", ExpressionToken::isAnd}};
        std::string_view rest = m_text.substr(m_at);
        for (auto& sign : signs)
            if (rest.starts_with(sign.text)) return (m_at += sign.text.size(), sign.kind);
        // A field may begin like a word: "Organization".
        for (auto& word : words) {
            // A word counts only if no letter, digit, hyphen or underscore follows. "not(a)"
            // begins with the word, while "and-b" is read as a term.
            const size_t size = word.text.size();
            bool isWhole =
                rest.size() <= size || !(isAlnum(uint8_t(rest[size])) || rest[size] == '-' || rest[size] == '_');
            if (isWhole && equalIgnoringCase(rest.substr(0, size), word.text)) return (m_at += size, word.kind);
        }
        return 0;
    }

    // A backslash makes the next character an ordinary one.
    std::string literal() {
        std::string text;
        while (m_at < m_text.size() && m_text[m_at] != '"') {
            if (m_text[m_at] == '\\' && m_at + 1 < m_text.size()) ++m_at;
            text += m_text[m_at++];
        }
        // Steps over the closing quote. A literal that is never closed runs to the end of the
        // text, and min() keeps m_at from passing it.
        m_at = std::min(m_at + 1, m_text.size());
        return text;
    }
    std::string term() {
        std::string text;
        // Only a blank or a parenthesis ends a term; signs inside it are not looked for. So "a =
        // b" makes three tokens, and "a=b" is a single term.
        while (m_at < m_text.size() && !endsTerm(m_text[m_at])) {
            // The backslash itself is dropped. Before a blank or parenthesis the term ends there
            // all the same, and a backslash at the very end adds nothing. Since m_at has moved
            // past the backslash in each case, the tokenizer always gets on, even with an empty
            // term.
            if (m_text[m_at] == '\\' && ++m_at < m_text.size() && endsTerm(m_text[m_at])) break;
            if (m_at < m_text.size()) text += m_text[m_at++];
        }
        return text;
    }

    std::string_view m_text;
    size_t m_at = 0;
};

// What is missing of parentheses, at the beginning or at the end
void balance(Tokens& tokens) {
    // Counts the surplus of opening over closing ones. "(a and (b" gives 2 and gets two closing
    // ones at the end; "a) or b" gives -1 and gets an opening one in front. At 0 nothing is
    // inserted, whatever the order of the parentheses.
    ptrdiff_t open = 0;
    for (auto& token : tokens)
        open += (token.kind() == ExpressionToken::isOpening) - (token.kind() == ExpressionToken::isClosing);
    ExpressionToken missing;
    missing.set(open > 0 ? ExpressionToken::isClosing : ExpressionToken::isOpening, nullptr);
    tokens.insert(open > 0 ? tokens.end() : tokens.begin(), size_t(std::abs(open)), missing);
}

bool compare(const ExpressionToken& left, int comparison, const ExpressionToken& right, ExpressionTermSource& source) {
    // Both sides become text before they are compared, so "10" is less than "9".
    StringBuffer a, b;
    left.appendValue(source, a);
    right.appendValue(source, b);
    const int order = a.compareNoCase(b);
    switch (comparison) {
        case ExpressionToken::isLike:
            // The star works as a wildcard only in a quoted text on the right. Without one, or
            // with the value of a field there, "like" means equal.
            return right.kind() == ExpressionToken::isLiteral && b.containsChar('*') ? a.matchesWildcard(b, false)
                                                                                     : order == 0;
        case ExpressionToken::isContaining:
            return a.containsNoCase(b);
        case ExpressionToken::isEqual:
            return order == 0;
        case ExpressionToken::isUnequal:
            return order != 0;
        case ExpressionToken::isGreater:
            return order > 0;
        case ExpressionToken::isLess:
            return order < 0;
        case ExpressionToken::isAtMost:
            return order <= 0;
        // Only isAtLeast is left for this case.
        default:
            return order >= 0;
    }
}

// Puts tokens on a stack, and joins those on its top as soon as they mean something together.
class Reducer {
public:
    explicit Reducer(ExpressionTermSource& source) : m_source(source) {}

    void push(const ExpressionToken& token) {
        m_stack.push_back(token);
        // One token can set off several folds. With not ( a = b on the stack, b turns the
        // comparison into a bool; the closing parenthesis then leaves that bool alone, and the
        // waiting "not" turns it round at once.
        while (reduce()) {
        }
    }
    // Only the bottom token counts, and whatever could not be folded above it is ignored.
    bool result() const { return !m_stack.empty() && m_stack.front().evalBool(m_source); }

private:
    static bool hasValue(const ExpressionToken& token) { return token.isBoolValue() || token.isOperand(); }

    bool reduce() {
        const size_t size = m_stack.size();
        if (size < 2) return false;
        ExpressionToken &top = m_stack[size - 1], &second = m_stack[size - 2];
        if (size >= 3 && reduceThree(m_stack[size - 3], second, top)) {
            // The result has been written into the third token from the top, so the two above it
            // can go.
            m_stack.resize(size - 2);
            return true;
        }
        // This happens as soon as a value lies on "not", before a comparison behind it is seen. In
        // not a = b it therefore takes a alone; not (a = b) turns the whole comparison round.
        if (second.kind() == ExpressionToken::isNot && hasValue(top)) {
            setBool(second, !top.evalBool(m_source));
            m_stack.pop_back();
            return true;
        }
        if (top.kind() == ExpressionToken::isOpening && second.kind() == ExpressionToken::isClosing)
            m_stack.resize(size - 2);
        return false;
    }

    // The first one becomes what the three mean.
    bool reduceThree(ExpressionToken& first, const ExpressionToken& second, const ExpressionToken& third) {
        if (first.kind() == ExpressionToken::isOpening && third.kind() == ExpressionToken::isClosing &&
            hasValue(second)) {
            // The content moves down unchanged, so a field in parentheses is still an operand and
            // can be compared.
            first = second;
            return true;
        }
        // Both sides must be bools already, which makes an unfinished comparison wait: in a = b
        // and c = d, the "and" is folded only after d has completed the second one. As there is no
        // look ahead, true or false and false becomes (true or false) and false, which is false.
        if (first.isBoolValue() && second.isLogical() && third.isBoolValue()) {
            const bool a = first.evalBool(m_source), b = third.evalBool(m_source);
            setBool(first, second.kind() == ExpressionToken::isAnd ? a && b : a || b);
            return true;
        }
        if (!first.isOperand() || !second.isComparison() || !third.isOperand()) return false;
        setBool(first, compare(first, second.kind(), third, m_source));
        return true;
    }

    // The bool is passed as the kind of the token, in the place where the other callers pass their
    // constants.
    static void setBool(ExpressionToken& token, bool value) { token.set(value, nullptr); }

    ExpressionTermSource& m_source;
    Tokens m_stack;
};

}  // namespace

bool _qvExpression::evaluate(ExpressionTermSource& source) const {
    Tokens tokens;
    Tokenizer tokenizer(m_text.view());
    for (ExpressionToken token; tokenizer.next(token);) tokens.push_back(token);
    // All tokens must be known before the first is pushed, because the missing parentheses may
    // belong in front.
    balance(tokens);
    Reducer reducer(source);
    for (auto& token : tokens) reducer.push(token);
    return reducer.result();
}

}  // namespace quarvel
