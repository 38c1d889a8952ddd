#pragma once

#include "io/SysTime.h"

namespace quarvel {

// The texts that the module reads and writes times in. Output is appended.
class _qvDateParser {
public:
    // Reading. Mail dates come back in UTC; a text that is none gives the current local time and false.
    static bool parseRfc822Date(TextView text, QuarvelSysTime& out, LogBase& log);
    // Failures: 1 date, 2 no "T", 3 time, 4 zone.
    static bool parseIso8601(TextView text, QuarvelSysTime& out, int* failure = nullptr);

    // Writing
    static void sysTimeToRfc822(const QuarvelSysTime& time, StringBuffer& out);
    static void toIso8601(const QuarvelSysTime& time, bool local, bool milliseconds, StringBuffer& out,
                          bool seconds = true);
    static void generateCurrentGmtDateRFC822(StringBuffer& out);
    static void generateCurrentLocalDateRFC822(StringBuffer& out);
    static void generateCurrentLocalIso8601(StringBuffer& out);
    static void toPdfDate(const QuarvelSysTime& time, StringBuffer& out);
    static void toPdfDisplayDate1(const QuarvelSysTime& time, StringBuffer& out);
    static void toPdfDisplayDate2(const QuarvelSysTime& time, StringBuffer& out);
    static void formatFileTime(const FileTime64& time, StringBuffer& out);
    // The directives of strftime, always in English.
    static void formatDateTime(TextView format, const QuarvelSysTime& time, StringBuffer& out);
    static void offsetText(int minutes, StringBuffer& out);       // +0200
    static void offsetTextColon(int minutes, StringBuffer& out);  // +02:00

    // The calendar
    static int dayOfWeek(int year, int month, int day);
    static bool isLeapYear(int year);
    static int daysInMonth(const QuarvelSysTime& time);
    static int daysInMonth(int year, int month);
    static int currentUtcOffsetSeconds();
    // Replaces fields out of range by those of the current time. Returns the day.
    static int repairSysTime(QuarvelSysTime& time);
};

}  // namespace quarvel
