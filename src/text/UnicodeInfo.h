#pragma once

#include <array>
#include <string_view>

#include "text/CharsetChoice.h"

namespace quarvel {

class LogBase;

// Counts the characters of a text by script, to tell its language or the narrowest charset that can carry it.
class UnicodeInfo {
public:
    enum Script {
        latin1,
        greek,
        hebrew,
        arabic,
        japanese,
        korean,
        chinese,
        thai,
        cyrillic,
        centralEuropean,
        ascii,
        vietnamese,
        devanagari,
        lao = 22,
        tibetan,
        myanmar,
        georgian,
        turkish,
        baltic,
        unknown,
        scripts
    };

    void countChars(std::u16string_view text);
    uint32_t getCount(int script) const { return script >= 0 && script < scripts ? m_counts[size_t(script)] : 0; }
    // For the text that was counted. An empty charset means that it is all ASCII.
    void suggestCharset(_qvCharset& charset, TextView preferred, TextView utf8, LogBase& log) const;

private:
    std::array<uint32_t, scripts> m_counts{};
    size_t m_total = 0;
};

}  // namespace quarvel
