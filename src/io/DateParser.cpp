#include "io/DateParser.h"

#include "core/Ascii.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace quarvel {

namespace {

constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view daysRead = "sun mon tue wed thu fri sat ";
constexpr std::string_view monthsRead = "jan feb mar apr may jun jul aug sep oct nov dec ";
constexpr std::string_view monthsReadToo = "ian fev mar apr mai jun jul aug set okt nov dez ";

struct Zone {
    std::string_view name;
    int hours;
};
constexpr Zone zones[] = {{"est", -5}, {"edt", -4}, {"cst", -6}, {"cdt", -5}, {"mst", -7}, {"mdt", -6},
                          {"pst", -8}, {"pdt", -7}, {"a", -1},   {"m", -12},  {"n", 1},    {"y", 12}};
constexpr Zone longZones[] = {{"eastern standard time", -5},  {"central standard time", -6},
                              {"mountain standard time", -7}, {"pacific standard time", -8},
                              {"eastern daylight time", -4},  {"central daylight time", -5},
                              {"mountain daylight time", -6}, {"pacific daylight time", -7}};

// Reads a text from its front.
class Reader {
public:
    explicit Reader(std::string_view text) : m_rest(text) {}

    std::string_view rest() const { return m_rest; }
    bool atEnd() const { return m_rest.empty(); }
    bool atDigit() const { return !atEnd() && isDigit(m_rest[0]); }
    void skip(std::string_view set) { m_rest.remove_prefix(std::min(m_rest.find_first_not_of(set), m_rest.size())); }
    bool take(char c) {
        if (atEnd() || m_rest[0] != c) return false;
        m_rest.remove_prefix(1);
        return true;
    }
    std::string_view wordUntil(std::string_view ends) {
        size_t size = std::min(m_rest.find_first_of(ends), m_rest.size());
        std::string_view word = m_rest.substr(0, size);
        m_rest.remove_prefix(size);
        return word;
    }
    // False when no digit stands here, or more than there may be.
    bool number(size_t maxDigits, int& out) {
        size_t size = 0;
        while (size < m_rest.size() && isDigit(m_rest[size])) ++size;
        if (size == 0 || size > maxDigits) return false;
        out = atoi(std::string(m_rest.substr(0, size)).c_str());
        m_rest.remove_prefix(size);
        return true;
    }

private:
    std::string_view m_rest;
};

// The number of the name that a text begins with, from 1 on, or 0.
int findName(std::string_view names, std::string_view text) {
    if (text.size() < 3) return 0;
    size_t at = names.find(std::string(text.substr(0, 3)) + ' ');
    return at != names.npos && at % 4 == 0 ? int(at / 4) + 1 : 0;
}

int findMonth(std::string_view word) {
    int month = findName(monthsRead, word);
    return month ? month : findName(monthsReadToo, word);
}

// Hours and minutes, as 0530, 05:30 or 5; in minutes.
bool readOffset(std::string_view text, int& minutes) {
    Reader in(text);
    int hours, rest = 0;
    if (!in.number(4, hours)) return false;
    if (text.size() - in.rest().size() > 2) {
        rest = hours % 100;
        hours /= 100;
    } else if (in.take(':') && !in.number(2, rest)) {
        return false;
    }
    minutes = hours * 60 + rest;
    return rest < 60;
}

// Minutes east of UTC; a name that is not known counts as UTC.
int readZone(Reader in, bool& failed) {
    if (in.take('+')) in.skip(blanks);
    for (const Zone& zone : longZones)
        if (in.rest().substr(0, in.rest().find_last_not_of(blanks) + 1) == zone.name) return zone.hours * 60;
    std::string_view word = in.wordUntil(blanks);
    // "GMT+0200", as JavaScript writes it, is an offset too.
    for (std::string_view prefix : {"gmt", "utc", "ut"})
        if (word.size() > prefix.size() && word.starts_with(prefix) && strchr("+-", word[prefix.size()])) {
            word.remove_prefix(prefix.size());
            break;
        }
    bool west = word.starts_with('-');
    if (west || word.starts_with('+')) word.remove_prefix(1);
    if (west || (!word.empty() && isDigit(word[0]))) {
        int minutes = 0;
        failed = !readOffset(word, minutes);
        return west ? -minutes : minutes;
    }
    for (const Zone& zone : zones)
        if (word == zone.name) return zone.hours * 60;
    return 0;
}

// Of 24 hours or 12
bool readTimeOfDay(Reader& in, QuarvelSysTime& time) {
    int hour = 0, minute = 0, second = 0;
    if (!in.number(2, hour) || !in.take(':') || !in.number(2, minute) || (in.take(':') && !in.number(2, second)) ||
        hour > 23 || minute > 59 || second > 60)
        return false;
    if (in.take('.')) in.skip("0123456789");
    in.skip(blanks);
    const bool afternoon = in.rest().starts_with("pm"), morning = in.rest().starts_with("am");
    if (afternoon || morning) in.wordUntil(blanks);
    if (afternoon && hour < 12) hour += 12;
    if (morning && hour == 12) hour = 0;
    time.hour = uint16_t(hour);
    time.minute = uint16_t(minute);
    time.second = uint16_t(second);
    return true;
}

const char* readMailDate(Reader in, QuarvelSysTime& time, int64_t& instant, StringBuffer& badMonth) {
    constexpr std::string_view separators = " \t-";
    int day = 0, year = 0;
    std::string_view month;
    auto readDay = [&]() -> const char* {
        if (!in.number(3, day) || (!in.atEnd() && separators.find(in.rest()[0]) == separators.npos))
            return "parseRfc822Date: day part contains non-numeric chars";
        if (day < 1 || day > 31) return "parseRfc822Date: day out of range (1-31)";
        in.skip(separators);
        return nullptr;
    };
    auto readMonth = [&] {
        month = in.wordUntil(" \t\n-");
        in.skip(separators);
        return month.size() <= 5;
    };
    bool dayFirst = in.atDigit();
    if (dayFirst)
        if (auto error = readDay()) return error;
    if (!readMonth()) return "parseRfc822Date: month string is too long";
    if (!dayFirst)
        if (auto error = readDay()) return error;
    // C's asctime and others write the year behind the time: "sep  2 13:15:00 2021".
    Reader ahead = in;
    const bool yearLast = ahead.wordUntil(separators).find(':') != std::string_view::npos;
    if (yearLast)
        for (ahead.skip(blanks); !ahead.atEnd() && !ahead.atDigit(); ahead.skip(blanks)) ahead.wordUntil(blanks);
    if (!(yearLast ? ahead : in).number(6, year)) return "parseRfc822Date: year string is too long";
    if (year < 1000) year += year < 50 ? 2000 : 1900;
    int monthNumber = findMonth(month);
    if (monthNumber == 0) {
        badMonth.setString(month);
        return "parseRfc822Date: invalid month abbreviation";
    }

    in.skip(separators);
    if (!readTimeOfDay(in, time)) return "parseRfc822Date: HH:MM:SS not found";
    in.skip(blanks);
    if (yearLast && in.atDigit()) {
        in.wordUntil(blanks);
        in.skip(blanks);
    }
    bool failed = false;
    const int offset = readZone(in, failed);
    if (failed) return "parseRfc822Date: invalid timezone";

    time.year = uint16_t(std::min(year, 65535));
    time.month = uint16_t(monthNumber);
    if (day > _qvDateParser::daysInMonth(time)) return "parseRfc822Date: day out of range (1-31)";
    time.day = uint16_t(day);
    instant = time.getUnixTime64() - offset * 60;
    return nullptr;
}

}  // namespace

bool _qvDateParser::parseRfc822Date(TextView text, QuarvelSysTime& out, LogBase& log) {
    const char* error = "parseRfc822Date: empty string";
    StringBuffer badMonth;
    if (!text.empty()) {
        if (log.isVerbose()) log.LogData("parseRfc822Date", text);
        std::string copy(text.view().substr(0, 199));
        if (copy[0] == '"') std::erase(copy, '"');
        if (copy.size() > 10 && copy[10] == 'T' && copy[4] == '-' && copy[7] == '-') return parseIso8601(copy, out);
        copy = inSmallLetters(copy);

        Reader in(copy);
        in.skip(" \t");
        if (findName(daysRead, in.rest())) {
            in.wordUntil(" \t,");
            in.skip(" \t");
            in.take(',');
            in.skip(" \t");
        }
        if (in.atEnd()) return false;
        QuarvelSysTime time;
        int64_t instant = 0;
        error = readMailDate(in, time, instant, badMonth);
        if (!error) {
            out.setFromUnixTime64(false, instant);
            return true;
        }
    }
    if (log.isVerbose() && !badMonth.isEmpty()) log.LogDataSb("monthAbbrev", badMonth);
    log.LogError(error);
    log.LogError("Returning current date/time");
    out.getCurrentLocal();
    return false;
}

bool _qvDateParser::parseIso8601(TextView text, QuarvelSysTime& out, int* failure) {
    auto fail = [&](int code) {
        if (failure) *failure = code;
        return false;
    };
    // Three numbers with a separator between them, or run together.
    auto three = [](std::string_view part, char separator, size_t firstDigits, std::array<int, 3>& out) {
        Reader in(part);
        in.skip(" ");
        if (in.number(firstDigits, out[0]) && in.take(separator)) {
            in.skip(" ");
            return in.number(2, out[1]) && in.take(separator) && in.number(2, out[2]);
        }
        Reader whole(part);
        int together;
        if (!whole.number(firstDigits + 4, together) || part.size() - whole.rest().size() != firstDigits + 4)
            return false;
        out = {together / 10000, together / 100 % 100, together % 100};
        return true;
    };

    std::string_view all = text;
    size_t cut = all.find('T');
    std::array<int, 3> date, clock;
    QuarvelSysTime time;
    if (!three(all.substr(0, cut), '-', 4, date) || date[1] < 1 || date[1] > 12) return fail(1);
    time.year = uint16_t(date[0]);
    time.month = uint16_t(date[1]);
    if (date[2] < 1 || date[2] > daysInMonth(time)) return fail(1);
    time.day = uint16_t(date[2]);
    if (cut == all.npos) return fail(2);

    std::string_view rest = all.substr(cut + 1);
    if (!three(rest.substr(0, rest.find_first_of("+-Z")), ':', 2, clock) || clock[0] > 24 || clock[1] > 59 ||
        clock[2] > 60)
        return fail(3);
    time.hour = uint16_t(clock[0]);
    time.minute = uint16_t(clock[1]);
    time.second = uint16_t(clock[2]);

    int minutes = 0;
    if (size_t sign = rest.find_first_of("+-"); sign != rest.npos) {
        if (!readOffset(rest.substr(sign + 1), minutes)) return fail(4);
        if (rest[sign] == '-') minutes = -minutes;
    }
    out.setFromUnixTime64(false, time.getUnixTime64() - minutes * 60);
    return true;
}

bool QuarvelSysTime::setFromDateText(TextView text) {
    StringBuffer copy(text);
    copy.trim();
    std::string_view all = copy.view();
    // A date in JSON: /Date(1577934245000+0100)/
    if (size_t at = all.find("Date("); at != all.npos && all.find('/') != all.npos) {
        std::string number(all.substr(at + 5));
        std::erase(number, ' ');
        char* end = nullptr;
        int64_t ms = strtoll(number.c_str(), &end, 10);
        int minutes = 0;
        if (*end == '+' || *end == '-') {
            readOffset(end + 1, minutes);
            if (*end == '-') minutes = -minutes;
        }
        setFromUnixTime64(false, ms / 1000 - (ms % 1000 < 0) - minutes * 60);
        return true;
    }
    size_t colons = copy.countCharOccurrences(':'), dashes = copy.countCharOccurrences('-');
    if (copy.containsChar('T') && colons == 2 && dashes >= 2 && _qvDateParser::parseIso8601(copy, *this)) return true;
    if (copy.isEmpty() || StringBuffer(all.substr(all.starts_with('-'))).isDecimalNumber(true)) {
        setFromUnixTime64(false, copy.int64Value());
        return true;
    }
    if (copy.lastChar() == 'Z' && colons == 0 && dashes == 0) {
        if (copy.getSize() == 13) return setFromAsn1Time(copy, false);
        if (copy.getSize() == 15) return setFromAsn1Time(copy, true);
    }
    LogNull log;
    return _qvDateParser::parseRfc822Date(copy, *this, log);
}

int _qvDateParser::dayOfWeek(int year, int month, int day) {
    constexpr int monthShift[] = {0, 3, 2, 5, 0, 3, 5, 1, 4, 6, 2, 4};
    month = std::clamp(month, 1, 12);
    year -= month < 3;
    return ((year + year / 4 - year / 100 + year / 400 + monthShift[month - 1] + day) % 7 + 7) % 7;
}

bool _qvDateParser::isLeapYear(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

int _qvDateParser::daysInMonth(const QuarvelSysTime& time) {
    return daysInMonth(time.year, std::clamp<int>(time.month, 1, 12));
}

int _qvDateParser::daysInMonth(int year, int month) {
    constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return days[month - 1] + (month == 2 && isLeapYear(year));
}

int _qvDateParser::currentUtcOffsetSeconds() {
    QuarvelSysTime now;
    now.getCurrentGmt();
    return now.getUtcOffsetSeconds();
}

int _qvDateParser::repairSysTime(QuarvelSysTime& time) {
    QuarvelSysTime now;
    now.getCurrentGmt();
    if (time.year < 1960 || time.year > 5000) time.year = now.year;
    if (time.month < 1 || time.month > 12) time.month = now.month;
    if (time.dayOfWeek > 6) time.dayOfWeek = now.dayOfWeek;
    if (time.hour > 23) time.hour = now.hour;
    if (time.minute > 59) time.minute = now.minute;
    if (time.second > 59) time.second = now.second;
    if (time.milliseconds > 9999) time.milliseconds = now.milliseconds;
    if (time.day < 1 || time.day > daysInMonth(time)) time.day = 1;
    return time.day;
}

}  // namespace quarvel
