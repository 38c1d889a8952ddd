#pragma once

#include <string_view>
#include <vector>

namespace quarvel {

class MimeMessage2;

// The parts that an HTML text shows by their ids: <img src="cid:…">. It keeps no copy of the text.
class ContentIds {
public:
    explicit ContentIds(std::string_view html);

    bool include(const MimeMessage2& part) const;

private:
    std::vector<std::string_view> m_starts;  // of the ids, and what follows them; sorted
};

}  // namespace quarvel
