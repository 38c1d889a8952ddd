#pragma once

#include <cstdio>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ftp/listing/FtpListing.h"

namespace quarvel {

// A date as a listing shows it: in the server's local time, which nobody knows, so ours is taken.
struct ListingTime {
    int year = 0, month = 1, day = 1, hour = -1, minute = 0, second = 0;  // hour -1: no time of day is told

    ListingTime() = default;
    explicit ListingTime(const QuarvelSysTime& time)
        : year(time.year),
          month(time.month),
          day(time.day),
          hour(time.hour),
          minute(time.minute),
          second(time.second) {}
    FileTime64 toFileTime(bool unknownZone = true) const;
    void forgetTimeOfDay() { hour = -1, minute = second = 0; }
};

// What a parser is given, and where its entries go.
struct ListingReader {
    std::span<const std::string_view> lines;  // split at LF; a CR may be left
    const QuarvelSysTime& now;                // in local time
    FtpListing& out;
    std::string_view filter;    // the pattern that was asked for
    bool onlyMatching = false;  // the server has listed more than that

    // Adds a file. More may be set in what is given back, until the next one is added.
    qvFileInfo& addFile(std::string_view name, int64_t size, FileTime64 time) const;
    // A date without a year is the last one that there was.
    ListingTime recentTime(std::string_view month, std::string_view day, std::string_view yearOrTime) const;
};

// "jan", "Mai", "Okt" …; anything else is January.
int monthFromName(std::string_view name);

// Pieces of lines
std::string_view trimmed(std::string_view text);
std::string collapsed(std::string_view text);  // each run of white space is one blank
// The pieces between single blanks, empty ones too. Double quotes hide blanks.
std::vector<std::string_view> fieldsOf(std::string_view text, bool quotes = false);
int64_t numberOf(std::string_view text);  // 0 where there is none
bool isNumber(std::string_view text);
// Up to the first of these characters, which is left.
std::string_view takeUntil(std::string_view& rest, std::string_view set);
void skip(std::string_view& rest, std::string_view set);
// Reads numbers as sscanf does. True when all were there.
template <class... Numbers>
bool scan(std::string_view text, const char* format, Numbers&... numbers) {
    return std::sscanf(std::string(text).c_str(), format, &numbers...) == int(sizeof...(numbers));
}
inline int century(int year, int first) { return year < first ? year + 2000 : year < 100 ? year + 1900 : year; }

}  // namespace quarvel
