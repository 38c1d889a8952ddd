// The members of _qvDateParser that write times.

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "io/DateParser.h"

namespace quarvel {

namespace {

constexpr const char* dayNames[] = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};
constexpr const char* monthNames[] = {"January", "February", "March",     "April",   "May",      "June",
                                      "July",    "August",   "September", "October", "November", "December"};

void append(StringBuffer& out, const char* format, int value) {
    char text[24];
    out.append(TextView(text, size_t(snprintf(text, sizeof text, format, value))));
}

// The ISO 8601 week, which belongs to the year that has most of its days.
int isoWeek(int year, int dayOfYear, int weekday, int& weekYear) {
    int week = (dayOfYear - (weekday + 6) % 7 + 10) / 7;
    auto weeksIn = [](int year) {
        int first = _qvDateParser::dayOfWeek(year, 1, 1);
        return first == 4 || (first == 3 && _qvDateParser::isLeapYear(year)) ? 53 : 52;
    };
    weekYear = year;
    if (week < 1) return weeksIn(--weekYear);
    if (week > weeksIn(year)) return (++weekYear, 1);
    return week;
}

}  // namespace

void _qvDateParser::sysTimeToRfc822(const QuarvelSysTime& time, StringBuffer& out) {
    formatDateTime("%a, %d %b %Y %H:%M:%S ", time, out);
    int offset = time.m_bLocal ? time.getUtcOffsetSeconds() : 0;
    offset == 0 ? void(out.append("GMT")) : offsetText(offset / 60, out);
}

void _qvDateParser::toIso8601(const QuarvelSysTime& time, bool local, bool milliseconds, StringBuffer& out,
                              bool seconds) {
    QuarvelSysTime shown = time;
    if (!local) {
        shown.toGmtTime();
        formatDateTime("%Y-%m-%dT%H:%M:%SZ", shown, out);
        return;
    }
    shown.toLocalTime();
    formatDateTime(seconds ? "%Y-%m-%dT%H:%M:%S" : "%Y-%m-%dT%H:%M", shown, out);
    if (milliseconds) append(out, ".%03d", shown.milliseconds);
    offsetTextColon(shown.getUtcOffsetSeconds() / 60, out);
}

void _qvDateParser::generateCurrentGmtDateRFC822(StringBuffer& out) {
    QuarvelSysTime now;
    now.getCurrentGmt();
    sysTimeToRfc822(now, out);
}

void _qvDateParser::generateCurrentLocalDateRFC822(StringBuffer& out) {
    QuarvelSysTime now;
    now.getCurrentLocal();
    formatDateTime("%a, %d %b %Y %H:%M:%S %z", now, out);
}

void _qvDateParser::generateCurrentLocalIso8601(StringBuffer& out) {
    QuarvelSysTime now;
    now.getCurrentLocal();
    formatDateTime("%Y-%m-%dT%H:%M:%S%z", now, out);
}

namespace {

// +01'00'
void appendPdfOffset(const QuarvelSysTime& local, StringBuffer& out) {
    int minutes = local.getUtcOffsetSeconds() / 60;
    out.appendChar(minutes < 0 ? '-' : '+');
    append(out, "%02d'", abs(minutes) / 60);
    append(out, "%02d'", abs(minutes) % 60);
}

}  // namespace

void _qvDateParser::toPdfDate(const QuarvelSysTime& time, StringBuffer& out) {
    QuarvelSysTime local = time;
    local.toLocalTime();
    formatDateTime("D:%Y%m%d%H%M%S", local, out);
    appendPdfOffset(local, out);
}

void _qvDateParser::toPdfDisplayDate1(const QuarvelSysTime& time, StringBuffer& out) {
    formatDateTime("%b ", time, out);
    append(out, "%d ", time.day);
    append(out, "%d ", time.year);
    formatDateTime("%H:%M:%S", time, out);
}

void _qvDateParser::toPdfDisplayDate2(const QuarvelSysTime& time, StringBuffer& out) {
    QuarvelSysTime local = time;
    local.toLocalTime();
    formatDateTime("%Y.%m.%d %H:%M:%S ", local, out);
    appendPdfOffset(local, out);
}

void _qvDateParser::formatFileTime(const FileTime64& time, StringBuffer& out) {
    QuarvelSysTime utc;
    time.toSystemTime(utc);
    formatDateTime("%m/%d/%Y %H:%M:%S", utc, out);
}

void _qvDateParser::formatDateTime(TextView format, const QuarvelSysTime& time, StringBuffer& out) {
    int month = std::clamp<int>(time.month, 1, 12), weekday = time.dayOfWeek < 7 ? time.dayOfWeek : 0;
    int dayOfYear = time.day - 1;
    for (int earlier = 1; earlier < month; ++earlier) dayOfYear += daysInMonth(time.year, earlier);
    int hour12 = time.hour % 12 ? time.hour % 12 : 12;
    int offset = time.m_bLocal ? time.getUtcOffsetSeconds() / 60 : 0;
    int weekYear = time.year;

    for (const char *at = format.begin(), *end = format.end(); at < end; ++at) {
        if (*at != '%' || at + 1 == end) {
            out.appendChar(uint8_t(*at));
            continue;
        }
        switch (char directive = *++at) {
            case 'a':
                out.append(TextView(dayNames[weekday], 3));
                break;
            case 'A':
                out.append(dayNames[weekday]);
                break;
            case 'b':
            case 'h':
                out.append(TextView(monthNames[month - 1], 3));
                break;
            case 'B':
                out.append(monthNames[month - 1]);
                break;
            case 'C':
                append(out, "%02d", time.year / 100);
                break;
            case 'd':
                append(out, "%02d", time.day);
                break;
            case 'e':
                append(out, "%2d", time.day);
                break;
            case 'H':
                append(out, "%02d", time.hour);
                break;
            case 'I':
                append(out, "%02d", hour12);
                break;
            case 'k':
                append(out, "%2d", time.hour);
                break;
            case 'l':
                append(out, "%2d", hour12);
                break;
            case 'j':
                append(out, "%03d", dayOfYear + 1);
                break;
            case 'm':
                append(out, "%02d", time.month);
                break;
            case 'M':
                append(out, "%02d", time.minute);
                break;
            case 'S':
                append(out, "%02d", time.second);
                break;
            case 'p':
                out.append(time.hour < 12 ? "am" : "pm");
                break;
            case 'y':
                append(out, "%02d", time.year % 100);
                break;
            case 'Y':
                append(out, "%04d", time.year);
                break;
            case 'G':
                (isoWeek(time.year, dayOfYear, weekday, weekYear), append(out, "%04d", weekYear));
                break;
            case 'g':
                (isoWeek(time.year, dayOfYear, weekday, weekYear), append(out, "%02d", weekYear % 100));
                break;
            case 'V':
                append(out, "%02d", isoWeek(time.year, dayOfYear, weekday, weekYear));
                break;
            case 'U':
                append(out, "%02d", (dayOfYear + 7 - weekday) / 7);
                break;
            case 'W':
                append(out, "%02d", (dayOfYear + 7 - (weekday + 6) % 7) / 7);
                break;
            case 'u':
                append(out, "%d", weekday ? weekday : 7);
                break;
            case 'w':
                append(out, "%d", weekday);
                break;
            case 's': {
                QuarvelSysTime local = time;
                local.m_bLocal = true;
                out.appendInt64(local.getUnixTime64());
                break;
            }
            case 'n':
                out.appendChar('\n');
                break;
            case 't':
                out.appendChar('\t');
                break;
            case 'Z':
                out.appendChar('?');
                break;
            case 'z':
                offsetText(offset, out);
                break;
            case 'c':
                formatDateTime("%a %b %e %H:%M:%S %Y", time, out);
                break;
            case 'D':
            case 'x':
                formatDateTime("%m/%d/%y", time, out);
                break;
            case 'F':
                formatDateTime("%Y-%m-%d", time, out);
                break;
            case 'R':
                formatDateTime("%H:%M", time, out);
                break;
            case 'r':
                formatDateTime("%I:%M:%S %p", time, out);
                break;
            case 'T':
            case 'X':
                formatDateTime("%H:%M:%S", time, out);
                break;
            case 'v':
                formatDateTime("%e-%b-%Y", time, out);
                break;
            case '+':
                formatDateTime("%a, %d %b %Y %H:%M:%S %z", time, out);
                break;
            default:
                out.appendChar(uint8_t(directive));
        }
    }
}

void _qvDateParser::offsetText(int minutes, StringBuffer& out) {
    out.appendChar(minutes < 0 ? '-' : '+');
    append(out, "%04d", abs(minutes) / 60 * 100 + abs(minutes) % 60);
}

void _qvDateParser::offsetTextColon(int minutes, StringBuffer& out) {
    out.appendChar(minutes < 0 ? '-' : '+');
    append(out, "%02d:", abs(minutes) / 60);
    append(out, "%02d", abs(minutes) % 60);
}

}  // namespace quarvel
