#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

// Knows the values of the names in a filter expression: an e-mail and its fields.
class ExpressionTermSource {
public:
    virtual ~ExpressionTermSource() = default;
    virtual void appendTerm(TextView name, StringBuffer& out) = 0;
};

// A word or sign of a filter expression: subject like "offer*" and size > 1000
class ExpressionToken {
public:
    enum Kind {
        isFalse = 0,
        isTrue = 1,
        isNot = 3,
        isAnd = 4,
        isOr = 5,
        isLike = 6,
        isEqual = 7,
        isGreater = 8,
        isLess = 9,
        isAtMost = 10,
        isAtLeast = 11,
        isUnequal = 12,
        isLiteral = 13,  // the text itself
        isTerm = 14,     // the text names it
        isOpening = 15,
        isClosing = 16,
        isContaining = 17,
    };

    void set(int kind, TextView text) { (m_kind = kind, m_text.setString(StringBuffer(text))); }
    int kind() const { return m_kind; }
    const StringBuffer& text() const { return m_text; }

    bool isBoolValue() const { return m_kind == isFalse || m_kind == isTrue; }
    bool isLogical() const { return m_kind == isAnd || m_kind == isOr; }
    bool isComparison() const { return (m_kind >= isLike && m_kind <= isUnequal) || m_kind == isContaining; }
    bool isOperand() const { return m_kind == isLiteral || m_kind == isTerm; }

    void appendValue(ExpressionTermSource& source, StringBuffer& out) const;
    // Of a term: whether it has a value other than the number 0.
    bool evalBool(ExpressionTermSource& source) const;

private:
    int m_kind = isFalse;
    StringBuffer m_text;
};

}  // namespace quarvel
