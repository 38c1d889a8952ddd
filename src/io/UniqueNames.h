#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>

#include "core/TextHash.h"

namespace quarvel {

// Gives each of many files a name of its own: of three that are called "a.txt", the others become "a_2.txt" and
// "a_3.txt".
class UniqueNames {
public:
    std::string add(const std::string& name);

private:
    std::unordered_set<std::string, TextHash> m_taken;
    std::unordered_map<std::string, int, TextHash> m_lastNumbers;
};

}  // namespace quarvel
