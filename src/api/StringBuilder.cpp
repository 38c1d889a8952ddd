#include "api/StringBuilder.h"

namespace quarvel {

bool ClsStringBuilder::toString(XString& out) { return GetAsString(out); }

int ClsStringBuilder::get_Length() const {
    CritSecExitor lock(*this);
    return int(m_content.getNumChars());
}

bool ClsStringBuilder::Append(const XString& value) {
    CritSecExitor lock(*this);
    return m_content.appendX(value);
}

bool ClsStringBuilder::AppendSb(ClsStringBuilder& other) {
    CritSecPairExitor lock(*this, other);
    return m_content.appendX(other.m_content);
}

bool ClsStringBuilder::GetAsString(XString& out) const {
    CritSecExitor lock(*this);
    out.copyFromX(m_content);
    return true;
}

}  // namespace quarvel
