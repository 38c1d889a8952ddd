#pragma once

#include <limits>

#include "core/LogBase.h"
#include "core/StringBuffer.h"
#include "core/XString.h"

namespace quarvel {

class QuarvelSysTime;

// An instant: seconds since 1970-01-01 00:00:00 UTC, negative before.
class FileTime64 {
public:
    FileTime64() = default;
    explicit FileTime64(int64_t unixSeconds) : unixSeconds(unixSeconds) {}

    int64_t unixSeconds = 0;
    bool m_fromUnknownTimezone = false;
    bool m_isDayOnly = false;  // a listing told no time of day

    void setFromCurrentTime();
    void setFromUnixTimeNs(int64_t seconds, int64_t /*nanoseconds*/) { *this = FileTime64(seconds); }
    void toSystemTime(QuarvelSysTime& out) const;  // in UTC
    int64_t getUnixTime64() const { return unixSeconds; }
    uint32_t getUnixTime32() const { return uint32_t(unixSeconds); }
    static int compare(const FileTime64& a, const FileTime64& b) {
        return (a.unixSeconds > b.unixSeconds) - (a.unixSeconds < b.unixSeconds);
    }
    static int compareUnixTime32(const FileTime64& a, const FileTime64& b) {
        return (a.getUnixTime32() > b.getUnixTime32()) - (a.getUnixTime32() < b.getUnixTime32());
    }

    // In units of 100 ns since 1601, as archives and protocols of Windows carry times
    void setFromFileTime(uint64_t fileTime);
    void setFromFileTimeParts(uint32_t low, uint32_t high) { setFromFileTime(uint64_t(high) << 32 | low); }
    uint64_t toFileTime() const;
    uint32_t getFileTimeLow() const { return uint32_t(toFileTime()); }
    uint32_t getFileTimeHigh() const { return uint32_t(toFileTime() >> 32); }
    // In units of 100 ns since the year 1
    void setFromDotNetTicks(int64_t ticks);
    int64_t toDotNetTicks() const;

    // Replaces the instant by its local time, counted as if that were UTC.
    void shiftToLocal();
    void logTime(LogBase& log, TextView tag) const;
};

// A calendar time, in UTC or in the machine's local time. A value that was converted to local time stays the
// same instant when it is converted back, also in the hour that comes twice when daylight saving ends.
class QuarvelSysTime {
public:
    uint16_t year = 0;
    uint16_t month = 0;      // 1 to 12
    uint16_t dayOfWeek = 0;  // 0 is Sunday
    uint16_t day = 0;
    uint16_t hour = 0;
    uint16_t minute = 0;
    uint16_t second = 0;
    uint16_t milliseconds = 0;
    bool m_bLocal = false;
    bool m_fromUnknownTimezone = false;  // it came from a place that names no zone, such as a zip archive

    void clear() { *this = {}; }
    void copyFrom(const QuarvelSysTime& other) { *this = other; }

    // The clock
    void getCurrentGmt();
    void getCurrentLocal();
    int daysUntilNow() const;  // in local calendar days

    // The instant
    void toFileTime64(FileTime64& out) const;
    int64_t getUnixTime64() const;
    uint32_t getUnixTime32() const { return uint32_t(getUnixTime64()); }
    void setFromUnixTime64(bool local, int64_t seconds);  // UTC fields, then marked local when asked
    void setFromUnixTime32(bool local, uint32_t seconds) { setFromUnixTime64(local, seconds); }
    bool isAfter(const QuarvelSysTime& other) const { return getUnixTime64() > other.getUnixTime64(); }

    // How dates come from JavaScript and go there.
    static QuarvelSysTime fromUnixSeconds(int64_t seconds);
    int64_t toUnixSeconds() const { return getUnixTime64(); }

    // The same instant in the other form; local time comes without milliseconds
    void toGmtTime();
    void toLocalTime();
    int getUtcOffsetSeconds() const;  // local time minus UTC at this instant
    bool isDst() const;

    // Arithmetic. Seconds give UTC, days local time, at the same hour. A time since 1970 stops there when
    // seconds are taken off.
    bool addSeconds(int64_t seconds);
    bool addDays(int days);
    void addOneSecond();

    // As zip archives keep it, to two seconds and without a zone
    void setFromDosDateTime(uint16_t date, uint16_t time);
    void toDosDateTime(bool convertToLocal, uint16_t& date, uint16_t& time) const;

    // Days since 1899-12-30, the fraction being the time of day. False, and unchanged, when out of range
    bool toOleDate(double& out) const;  // of the local time
    bool getAsOleDate(bool local, double& out) const;
    bool setFromOleDate(bool local, double date);
    void fromOleDate(double date);  // local time; the current time when the date is out of range

    // Texts; the others are in DateParser.h
    bool setFromUtcTime12(TextView text);
    bool setFromAsn1Time(TextView text, bool fourDigitYear);
    bool setFromRfc822String(TextView text, LogBase& log);
    bool setFromDateText(TextView text);
    void getRfc822String(StringBuffer& out) const;
    void getRfc822StringX(XString& out) const;
    void getIsoBasicUtc(StringBuffer& out) const;
    void logTime(LogBase& log, TextView tag) const;

private:
    // The zone's offset when the local fields were made from an instant. It tells the two 2:30s of an autumn
    // night apart, and counts only where it fits the fields, which anybody may change.
    int m_offsetHint = std::numeric_limits<int>::min();
};

// Local time counted as if it were UTC.
int64_t localUnixFromUtc(int64_t unixSeconds);

// The current time as Windows protocols send it: eight bytes, the lowest first.
void currentFileTimeBytes(uint8_t out[8]);

}  // namespace quarvel
