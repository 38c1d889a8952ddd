#include "io/SysTime.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "io/DateParser.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

constexpr int64_t secondsPerDay = 86400;
constexpr int64_t fileTimeEpoch = 11644473600;              // seconds from 1601 to 1970
constexpr int64_t dotNetEpoch = 62135596800;                // and from the year 1
constexpr int oleEpoch = -25569;                            // 1899-12-30 in days since 1970
constexpr double oleFirst = -657434.0, oleEnd = 2958466.0;  // the years 100 to 9999

int64_t floorDivide(int64_t a, int64_t b) { return a / b - (a % b < 0); }

// Days since 1970 of a date in the Gregorian calendar, counted in years that begin in March, so that a leap
// day is the last of its year. A month out of range counts on into the years.
int64_t daysFromDate(int64_t year, int month, int64_t day) {
    year += floorDivide(month - 1, 12);
    month = int((month - 1) % 12 + 12) % 12 + 1;
    year -= month <= 2;
    int64_t era = floorDivide(year, 400), yearOfEra = year - era * 400;
    int64_t dayOfYear = (153 * (month + (month > 2 ? -3 : 9)) + 2) / 5 + day - 1;
    return era * 146097 + yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100 + dayOfYear - 719468;
}

// The fields taken as UTC.
int64_t countFields(const QuarvelSysTime& time) {
    return daysFromDate(time.year, time.month, time.day) * secondsPerDay + time.hour * 3600 + time.minute * 60 +
           time.second;
}

void setFields(QuarvelSysTime& time, int64_t seconds) {
    // The year is kept in 16 bits.
    seconds = std::clamp(seconds, -62167219200, 2005949145599);
    int64_t days = floorDivide(seconds, secondsPerDay), rest = seconds - days * secondsPerDay;
    time.dayOfWeek = uint16_t(((days + 4) % 7 + 7) % 7);
    days += 719468;
    int64_t era = floorDivide(days, 146097), dayOfEra = days - era * 146097;
    int64_t yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    int64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    int64_t month = (5 * dayOfYear + 2) / 153;
    time.day = uint16_t(dayOfYear - (153 * month + 2) / 5 + 1);
    time.month = uint16_t(month < 10 ? month + 3 : month - 9);
    time.year = uint16_t(yearOfEra + era * 400 + (time.month <= 2));
    time.hour = uint16_t(rest / 3600);
    time.minute = uint16_t(rest / 60 % 60);
    time.second = uint16_t(rest % 60);
    time.milliseconds = 0;
}

int offsetAt(int64_t unixSeconds) { return platform::zoneOffsetAt(unixSeconds).seconds; }

// The instant of a local time. A time that comes twice is the first of the two unless the hint says otherwise;
// one that a clock leaves out is read with the offset from before it was put forward. JavaScript does the same.
int64_t unixFromLocal(int64_t local, int offsetHint) {
    if (offsetHint != INT_MIN && offsetAt(local - offsetHint) == offsetHint) return local - offsetHint;
    int before = offsetAt(local - secondsPerDay - offsetAt(local));
    if (offsetAt(local - before) == before) return local - before;
    int after = offsetAt(local + secondsPerDay - before);
    return offsetAt(local - after) == after ? local - after : local - before;
}

double oleFromSeconds(int64_t seconds) {
    int64_t day = floorDivide(seconds, secondsPerDay) - oleEpoch;
    double time = double(seconds - (day + oleEpoch) * secondsPerDay) / secondsPerDay;
    return day >= 0 ? day + time : day - time;
}

bool readDigits(TextView text, size_t at, size_t count, uint16_t& out) {
    if (at + count > text.size()) return false;
    unsigned value = 0;
    for (size_t i = at; i < at + count; ++i) {
        unsigned digit = uint8_t(text.data()[i]) - '0';
        if (digit > 9) return false;
        value = value * 10 + digit;
    }
    out = uint16_t(value);
    return true;
}

}  // namespace

void FileTime64::setFromCurrentTime() { *this = FileTime64(floorDivide(platform::unixTimeMs(), 1000)); }

void FileTime64::toSystemTime(QuarvelSysTime& out) const {
    out.clear();
    setFields(out, unixSeconds);
    out.m_fromUnknownTimezone = m_fromUnknownTimezone;
}

void FileTime64::setFromFileTime(uint64_t fileTime) {
    *this = FileTime64(int64_t(fileTime / 10000000) - fileTimeEpoch);
}

uint64_t FileTime64::toFileTime() const {
    return uint64_t(std::clamp<int64_t>(unixSeconds, -fileTimeEpoch, INT64_MAX / 10000000 - fileTimeEpoch) +
                    fileTimeEpoch) *
           10000000;
}

void FileTime64::setFromDotNetTicks(int64_t ticks) { *this = FileTime64(floorDivide(ticks, 10000000) - dotNetEpoch); }

int64_t FileTime64::toDotNetTicks() const {
    constexpr int64_t limit = INT64_MAX / 10000000;
    return (std::clamp<int64_t>(unixSeconds, -limit, limit - dotNetEpoch) + dotNetEpoch) * 10000000;
}

void FileTime64::shiftToLocal() { unixSeconds = localUnixFromUtc(unixSeconds); }

void FileTime64::logTime(LogBase& log, TextView tag) const {
    QuarvelSysTime time;
    toSystemTime(time);
    time.logTime(log, tag);
}

void QuarvelSysTime::getCurrentGmt() {
    int64_t now = platform::unixTimeMs();
    clear();
    setFields(*this, floorDivide(now, 1000));
    milliseconds = uint16_t(now - floorDivide(now, 1000) * 1000);
}

void QuarvelSysTime::getCurrentLocal() {
    getCurrentGmt();
    uint16_t fraction = milliseconds;
    toLocalTime();
    milliseconds = fraction;
}

int QuarvelSysTime::daysUntilNow() const {
    QuarvelSysTime now, then = *this;
    now.getCurrentLocal();
    then.toLocalTime();
    return int(floorDivide(countFields(now), secondsPerDay) - floorDivide(countFields(then), secondsPerDay));
}

int64_t QuarvelSysTime::getUnixTime64() const {
    int64_t seconds = countFields(*this);
    return m_bLocal ? unixFromLocal(seconds, m_offsetHint) : seconds;
}

void QuarvelSysTime::toFileTime64(FileTime64& out) const {
    out = FileTime64(getUnixTime64());
    out.m_fromUnknownTimezone = m_fromUnknownTimezone;
}

void QuarvelSysTime::setFromUnixTime64(bool local, int64_t seconds) {
    clear();
    setFields(*this, seconds);
    m_bLocal = local;
}

QuarvelSysTime QuarvelSysTime::fromUnixSeconds(int64_t seconds) {
    QuarvelSysTime time;
    time.setFromUnixTime64(false, seconds);
    return time;
}

void QuarvelSysTime::toGmtTime() {
    if (!m_bLocal) return;
    uint16_t fraction = milliseconds;
    setFields(*this, getUnixTime64());
    milliseconds = fraction;
    m_bLocal = false;
}

void QuarvelSysTime::toLocalTime() {
    int64_t instant = getUnixTime64();
    int offset = offsetAt(instant);
    // A local time stays, but for one that the clock leaves out: it becomes what the clock shows instead.
    if (m_bLocal && countFields(*this) == instant + offset) return;
    m_offsetHint = offset;
    setFields(*this, instant + offset);
    m_bLocal = true;
}

int QuarvelSysTime::getUtcOffsetSeconds() const { return offsetAt(getUnixTime64()); }

bool QuarvelSysTime::isDst() const { return platform::zoneOffsetAt(getUnixTime64()).daylightSaving; }

bool QuarvelSysTime::addSeconds(int64_t seconds) {
    if (seconds == 0) return true;
    constexpr int64_t most = int64_t(1) << 62;
    const int64_t from = getUnixTime64(), to = from + std::clamp(seconds, -most, most);
    setFromUnixTime64(false, from >= 0 && to < 0 ? 0 : to);
    return true;
}

bool QuarvelSysTime::addDays(int days) {
    QuarvelSysTime moved = *this;
    moved.toLocalTime();
    int64_t seconds = countFields(moved) + days * secondsPerDay;
    double date = oleFromSeconds(seconds);
    if (date < oleFirst || date >= oleEnd) return false;
    setFromUnixTime64(true, seconds);
    return true;
}

void QuarvelSysTime::addOneSecond() {
    uint16_t fraction = milliseconds;
    setFields(*this, countFields(*this) + 1);
    milliseconds = fraction;
}

void QuarvelSysTime::setFromDosDateTime(uint16_t date, uint16_t time) {
    uint16_t dosDay = date & 31, dosMonth = date >> 5 & 15;
    if (dosDay == 0 || dosMonth == 0 || dosMonth > 12) return getCurrentGmt();
    clear();
    year = uint16_t(1980 + (date >> 9));
    month = dosMonth;
    if (dosDay > _qvDateParser::daysInMonth(*this)) return getCurrentGmt();
    day = dosDay;
    hour = time >> 11 < 24 ? time >> 11 : 0;
    minute = (time >> 5 & 63) < 60 ? time >> 5 & 63 : 0;
    second = (time & 31) < 30 ? uint16_t((time & 31) * 2) : 0;
    dayOfWeek = uint16_t(_qvDateParser::dayOfWeek(year, month, day));
    m_bLocal = true;
    m_fromUnknownTimezone = true;
}

void QuarvelSysTime::toDosDateTime(bool convertToLocal, uint16_t& date, uint16_t& time) const {
    QuarvelSysTime from = *this;
    if (convertToLocal) from.toLocalTime();
    from.year = std::clamp<uint16_t>(from.year, 1980, 2107);
    if (from.second >= 59) {  // rounds up to the next minute, in the last minute of 2107 down
        QuarvelSysTime next = from;
        next.addOneSecond();
        if (next.year <= 2107)
            from = next;
        else
            from.second = 58;
    }
    date = uint16_t(from.day | from.month << 5 | (from.year - 1980) << 9);
    time = uint16_t((from.second + 1) / 2 | from.minute << 5 | from.hour << 11);
}

bool QuarvelSysTime::getAsOleDate(bool local, double& out) const {
    QuarvelSysTime time = *this;
    local ? time.toLocalTime() : time.toGmtTime();
    double date = oleFromSeconds(countFields(time));
    if (date < oleFirst || date >= oleEnd) return false;
    out = date;
    return true;
}

bool QuarvelSysTime::toOleDate(double& out) const { return getAsOleDate(true, out); }

bool QuarvelSysTime::setFromOleDate(bool local, double date) {
    if (!(date >= oleFirst && date < oleEnd)) return false;
    double day = std::trunc(date);
    int64_t time = std::llround(std::abs(date - day) * secondsPerDay);
    setFromUnixTime64(local, (int64_t(day) + oleEpoch) * secondsPerDay + time);
    return true;
}

void QuarvelSysTime::fromOleDate(double date) {
    if (!setFromOleDate(true, date)) getCurrentGmt();
}

bool QuarvelSysTime::setFromAsn1Time(TextView text, bool fourDigitYear) {
    QuarvelSysTime read;
    size_t at = fourDigitYear ? 4 : 2;
    if (!readDigits(text, 0, at, read.year)) return false;
    if (!fourDigitYear) read.year = uint16_t(read.year + (read.year < 50 ? 2000 : 1900));
    for (uint16_t* field : {&read.month, &read.day, &read.hour, &read.minute, &read.second}) {
        // A time to the minute is allowed in certificates of old.
        if (!readDigits(text, at, 2, *field) && field != &read.second) return false;
        at += 2;
    }
    if (read.month < 1 || read.month > 12 || read.day < 1 || read.day > _qvDateParser::daysInMonth(read) ||
        read.hour > 23 || read.minute > 59 || read.second > 59)
        return false;
    read.dayOfWeek = uint16_t(_qvDateParser::dayOfWeek(read.year, read.month, read.day));
    *this = read;
    return true;
}

bool QuarvelSysTime::setFromUtcTime12(TextView text) { return setFromAsn1Time(text, false); }

bool QuarvelSysTime::setFromRfc822String(TextView text, LogBase& log) {
    return _qvDateParser::parseRfc822Date(text, *this, log);
}

void QuarvelSysTime::getRfc822String(StringBuffer& out) const { _qvDateParser::sysTimeToRfc822(*this, out); }

void QuarvelSysTime::getRfc822StringX(XString& out) const {
    StringBuffer text;
    getRfc822String(text);
    out.appendUtf8(text);
}

void QuarvelSysTime::getIsoBasicUtc(StringBuffer& out) const {
    QuarvelSysTime utc = *this;
    utc.toGmtTime();
    _qvDateParser::formatDateTime("%Y%m%dT%H%M%SZ", utc, out);
}

void QuarvelSysTime::logTime(LogBase& log, TextView tag) const {
    LogContextExitor context(log, tag);
    char text[64];
    snprintf(text, sizeof text, "%u/%u/%u %u:%02u:%02u", month, day, year, hour, minute, second);
    log.LogData(m_bLocal ? "localDateTime" : "gmtDateTime", text);
    if (m_fromUnknownTimezone) log.LogDataBool("fromUnknownTimezone", true);
}

int64_t localUnixFromUtc(int64_t unixSeconds) { return unixSeconds + offsetAt(unixSeconds); }

void currentFileTimeBytes(uint8_t out[8]) {
    uint64_t now = uint64_t(platform::unixTimeMs() + fileTimeEpoch * 1000) * 10000;
    for (int i = 0; i < 8; ++i) out[i] = uint8_t(now >> (8 * i));
}

}  // namespace quarvel
