#include "mail/mime/ExpressionToken.h"

#include <algorithm>

namespace quarvel {

namespace {

// "0", "+000 EUR", " -0"
bool beginsWithZero(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    return digits > 0 && text.substr(0, digits).find_first_not_of('0') == std::string_view::npos;
}

}  // namespace

void ExpressionToken::appendValue(ExpressionTermSource& source, StringBuffer& out) const {
    if (m_kind == isLiteral)
        out.append(m_text);
    else if (m_kind == isTerm)
        source.appendTerm(m_text, out);
    else
        out.append(m_kind == isTrue ? "1" : "0");
}

bool ExpressionToken::evalBool(ExpressionTermSource& source) const {
    if (m_kind != isTerm) return m_kind == isTrue;
    StringBuffer value;
    source.appendTerm(m_text, value);
    return !value.isEmpty() && !beginsWithZero(value.view());
}

}  // namespace quarvel
