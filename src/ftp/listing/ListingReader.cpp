#include "ftp/listing/ListingReader.h"

#include <algorithm>
#include <charconv>

namespace quarvel {

namespace {

constexpr std::string_view whiteSpace = " \t\r\n";

}  // namespace

FileTime64 ListingTime::toFileTime(bool unknownZone) const {
    QuarvelSysTime time;
    time.year = uint16_t(std::clamp(year, 0, 9999));
    time.month = uint16_t(std::clamp(month, 1, 12));
    time.day = uint16_t(std::clamp(day, 1, 31));
    time.hour = uint16_t(std::clamp(hour, 0, 23));
    time.minute = uint16_t(std::clamp(minute, 0, 59));
    time.second = uint16_t(std::clamp(second, 0, 59));
    time.m_bLocal = true;
    time.m_fromUnknownTimezone = unknownZone;
    FileTime64 instant;
    time.toFileTime64(instant);
    instant.m_isDayOnly = hour < 0;
    return instant;
}

qvFileInfo& ListingReader::addFile(std::string_view name, int64_t size, FileTime64 time) const {
    qvFileInfo entry;
    entry.path.setString(name);
    entry.size = uint64_t(std::max<int64_t>(size, 0));
    entry.isRegularFile = true;
    entry.lastModified = entry.created = entry.lastAccess = time;
    return out.addEntry(std::move(entry));
}

ListingTime ListingReader::recentTime(std::string_view month, std::string_view day, std::string_view yearOrTime) const {
    ListingTime time;
    time.month = monthFromName(month);
    time.day = int(numberOf(day));
    if (yearOrTime.find(':') == std::string_view::npos) {
        time.year = int(numberOf(yearOrTime));
        return time;
    }
    // Where the server's clock is ahead of ours, it may be tomorrow there.
    QuarvelSysTime last = now;
    last.addDays(1);
    const bool isToCome = time.month > last.month || (time.month == last.month && time.day > last.day);
    time.year = last.year - isToCome;
    if (!scan(yearOrTime, "%d:%d", time.hour, time.minute)) time.forgetTimeOfDay();
    return time;
}

int monthFromName(std::string_view name) {
    std::string text(name.substr(0, 3));
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    // The first that fits. Three languages have months here.
    constexpr std::pair<std::string_view, int> months[] = {
        {"jun", 6}, {"ju", 7}, {"f", 2}, {"may", 5}, {"mai", 5}, {"ma", 3},
        {"au", 8},  {"a", 4},  {"s", 9}, {"o", 10},  {"n", 11},  {"d", 12},
    };
    for (const auto& [begins, month] : months)
        if (text.starts_with(begins)) return month;
    return 1;
}

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(whiteSpace);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(whiteSpace) - first + 1);
}

std::string collapsed(std::string_view text) {
    std::string out;
    for (const char c : text) {
        const bool isBlank = whiteSpace.find(c) != std::string_view::npos;
        if (!isBlank)
            out += c;
        else if (!out.ends_with(' '))
            out += ' ';
    }
    return out;
}

std::vector<std::string_view> fieldsOf(std::string_view text, bool quotes) {
    std::vector<std::string_view> fields;
    size_t start = 0;
    bool isQuoted = false;
    for (size_t i = 0; i <= text.size(); ++i) {
        if (i < text.size() && quotes && text[i] == '"') isQuoted = !isQuoted;
        if (i < text.size() && (isQuoted || text[i] != ' ')) continue;
        fields.push_back(text.substr(start, i - start));
        start = i + 1;
    }
    return fields;
}

int64_t numberOf(std::string_view text) {
    text = trimmed(text);
    int64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

bool isNumber(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

std::string_view takeUntil(std::string_view& rest, std::string_view set) {
    const size_t end = std::min(rest.find_first_of(set), rest.size());
    const std::string_view taken = rest.substr(0, end);
    rest.remove_prefix(end);
    return taken;
}

void skip(std::string_view& rest, std::string_view set) {
    rest.remove_prefix(std::min(rest.find_first_not_of(set), rest.size()));
}

}  // namespace quarvel
