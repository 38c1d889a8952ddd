#include "text/UnicodeInfo.h"

#include <algorithm>

#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr int uncounted = -1;

bool among(char16_t c, std::u16string_view set) { return set.find(c) != std::u16string_view::npos; }

int scriptOf(char16_t c) {
    using U = UnicodeInfo;
    struct Range {
        char16_t first, last;
        int script;
    };
    static constexpr Range ranges[] = {
        {0x0000, 0x007F, U::ascii},    {0x0080, 0x00FF, U::latin1},   {0x0100, 0x02FF, U::centralEuropean},
        {0x0300, 0x0323, uncounted},   {0x0370, 0x03FF, U::greek},    {0x0400, 0x04FF, U::cyrillic},
        {0x0590, 0x05FF, U::hebrew},   {0x0600, 0x06FF, U::arabic},   {0x0E00, 0x0E7F, U::thai},
        {0x0E80, 0x0EFF, U::lao},      {0x0F00, 0x0FFF, U::tibetan},  {0x1000, 0x109F, U::myanmar},
        {0x10A0, 0x10FF, U::georgian}, {0x1100, 0x11FF, U::korean},   {0x1E00, 0x1EFF, U::vietnamese},
        {0x25A0, 0x26FF, uncounted},   {0x2F00, 0x2FDF, U::japanese}, {0x3000, 0x303F, uncounted},
        {0x3040, 0x30FF, U::japanese}, {0x3200, 0x32FF, uncounted},   {0x3400, 0x4DBF, U::chinese},
        {0x4E00, 0x9FAF, U::chinese},  {0xAC00, 0xD7AF, U::korean},   {0xFE20, 0xFE6F, uncounted},
        {0xFF00, 0xFFEF, uncounted}};
    static constexpr std::u16string_view latin1Others = u"ŒœŠšŸƒˆ˜™–—‘’‚“”„†‡•…‰‹›",
                                         balticLetters = u"ĀāĄąČčĒēĖėĢģĪīĮįĶķĻļŁłŃńŅņŌōŚśŪūŲųŹźŻżŽž",
                                         vietnameseMarks = u"\u0300\u0301\u0303\u0309\u0323";
    if (c < 0x80) return U::ascii;
    if (among(c, latin1Others)) return U::latin1;
    if (c == 0x11E || c == 0x11F) return U::turkish;
    if (among(c, balticLetters)) return U::baltic;
    if (among(c, vietnameseMarks)) return U::vietnamese;
    if (c >= 0x0900 && c < 0x0E00) return U::devanagari + (c - 0x0900) / 0x80;
    for (auto& range : ranges)
        if (c >= range.first && c <= range.last) return range.script;
    return U::unknown;
}

}  // namespace

void UnicodeInfo::countChars(std::u16string_view text) {
    m_counts.fill(0);
    m_total = text.size();
    for (char16_t c : text)
        if (int script = scriptOf(c); script != uncounted) ++m_counts[size_t(script)];
}

void UnicodeInfo::suggestCharset(_qvCharset& charset, TextView preferred, TextView utf8, LogBase& log) const {
    if (!preferred.isNone()) {
        _qvCharset wanted;
        wanted.setByName(preferred);
        log.LogData("preferredCharset", preferred);
        log.LogDataLong("preferredCodePage", wanted.getCodePage());
        DataBuffer ignored;
        if (wanted.getCodePage() && EncodingConvert().EncConvert(codepage::utf8, wanted.getCodePage(), utf8.data(),
                                                                 utf8.size(), ignored, log)) {
            charset.setByCodePage(wanted.getCodePage());
            return;
        }
    }
    const uint32_t plain = getCount(ascii), western = getCount(latin1), central = getCount(centralEuropean);
    if (plain == m_total) return charset.clear();
    // The counts only tell the language: a charset may still lack one of its letters.
    auto suggest = [&](int codePage) {
        DataBuffer ignored;
        bool fits = EncodingConvert().EncConvert(codepage::utf8, codePage, utf8.data(), utf8.size(), ignored, log);
        charset.setByCodePage(fits ? codePage : codepage::utf8);
    };
    if (plain + western == m_total) return suggest(28591);
    if (plain + western + central == m_total) return suggest(28592);

    struct Choice {
        Script script;
        int codePage;
    };
    static constexpr Choice choices[] = {{japanese, 932}, {korean, 949},     {chinese, 936}, {hebrew, 28598},
                                         {arabic, 28596}, {cyrillic, 28595}, {greek, 28597}, {thai, 874}};
    auto present = [&](const Choice& choice) { return getCount(choice.script) > 0; };
    // Japanese is written with Chinese characters too.
    auto many = std::count_if(std::begin(choices), std::end(choices),
                              [&](const Choice& choice) { return choice.script != chinese && present(choice); });
    auto first = std::find_if(std::begin(choices), std::end(choices), present);
    bool fits = many <= 1 && first != std::end(choices) && western == 0 && central == 0;
    suggest(fits ? first->codePage : codepage::utf8);
}

}  // namespace quarvel
