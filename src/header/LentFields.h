#pragma once

#include <optional>
#include <string>
#include <vector>

#include "header/MimeHeader.h"

namespace quarvel {

// Fields that a header has for a while. Then comes back what was there before, save where the program has set or
// removed one meanwhile.
class LentFields {
public:
    void lend(MimeHeader& header, TextView name, TextView value);
    void takeBack(MimeHeader& header);
    bool isEmpty() const { return m_fields.empty(); }

private:
    struct Field {
        std::string name;
        StringBuffer value;
        std::optional<StringBuffer> before;
    };
    std::vector<Field> m_fields;
};

}  // namespace quarvel
