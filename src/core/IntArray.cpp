#include "core/IntArray.h"

#include <algorithm>

#include "core/Numbers.h"

namespace quarvel {

bool ExtIntArray::setAt(int index, int value) {
    if (index < 0) return false;
    if (index >= getSize()) m_values.resize(size_t(index) + 1);
    m_values[size_t(index)] = value;
    return true;
}

int ExtIntArray::popLast() {
    int value = lastElement();
    if (!m_values.empty()) m_values.pop_back();
    return value;
}

int ExtIntArray::findValueFrom(int value, int start) const {
    if (start < 0 || start >= getSize()) return -1;
    auto at = std::find(begin() + start, end(), value);
    return at == end() ? -1 : int(at - begin());
}

void ExtIntArray::loadDelimited(TextView text, uint8_t delimiter) {
    std::string_view rest = text;
    while (!rest.empty()) {
        size_t end = rest.find(char(delimiter));
        append(parseDecimalInt(rest.substr(0, end)));
        if (end == rest.npos) return;
        rest.remove_prefix(end + 1);
        if (rest.empty()) append(0);
    }
}

void ExtIntArray::toDelimited(StringBuffer& out, uint8_t delimiter) const {
    for (size_t i = 0; i < m_values.size(); ++i) {
        if (i) out.appendChar(delimiter);
        out.appendInt(m_values[i]);
    }
}

}  // namespace quarvel
