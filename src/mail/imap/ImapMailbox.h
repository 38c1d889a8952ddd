#pragma once

#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

// A mailbox that a server has listed
struct ImapMailbox {
    StringBuffer name;
    std::vector<StringBuffer> flags;  // each once, as the server wrote them

    bool hasFlag(TextView flag) const {
        for (const StringBuffer& own : flags)
            if (own.equalsNoCase(flag)) return true;
        return false;
    }
};

}  // namespace quarvel
