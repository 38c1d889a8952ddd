#pragma once

#include "mail/mime/ExpressionToken.h"

namespace quarvel {

// A filter for mails: From contains "@example.com" and not (Subject like "*offer*")
//
// Names are those of header fields, or "body". "and" and "or" have one rank and group from the left; "not" is for the
// one term or the parentheses behind it. Texts are compared without regard to case, numbers as texts. A filter that
// makes no sense is evaluated as far as it does, and an empty one is false.
class _qvExpression {
public:
    explicit _qvExpression(TextView text) : m_text(text) {}

    bool evaluate(ExpressionTermSource& source) const;

private:
    StringBuffer m_text;
};

}  // namespace quarvel
