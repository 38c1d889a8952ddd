#include "io/UniqueNames.h"

#include <algorithm>

namespace quarvel {

std::string UniqueNames::add(const std::string& name) {
    size_t dot = name.rfind('.');
    if (dot == std::string::npos || dot == 0) dot = name.size();
    int& number = m_lastNumbers[name];
    std::string candidate = name;
    while (!m_taken.insert(candidate).second) {
        number = std::max(number, 1) + 1;
        candidate = name.substr(0, dot) + '_' + std::to_string(number) + name.substr(dot);
    }
    return candidate;
}

}  // namespace quarvel
