#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "io/DateParser.h"

using namespace quarvel;

namespace {

// The process's time zone, for a scope.
class Zone {
public:
    explicit Zone(const char* name) {
        setenv("TZ", name, 1);
        tzset();
    }
    ~Zone() {
        unsetenv("TZ");
        tzset();
    }
};

std::string iso(const QuarvelSysTime& time, bool local = false) {
    StringBuffer text;
    _qvDateParser::toIso8601(time, local, false, text);
    return text.getString();
}

QuarvelSysTime at(int64_t unixSeconds) {
    QuarvelSysTime time;
    time.setFromUnixTime64(false, unixSeconds);
    return time;
}

}  // namespace

TEST(SysTime, InstantsOfAllTimes) {
    Zone utc("UTC");
    const std::pair<int64_t, const char*> cases[] = {
        {1577934245, "2020-01-02T03:04:05Z"},   {0, "1970-01-01T00:00:00Z"},
        {-1, "1969-12-31T23:59:59Z"},           {-2203891200, "1900-03-01T00:00:00Z"},
        {951782400, "2000-02-29T00:00:00Z"},    {4294967296, "2106-02-07T06:28:16Z"},
        {-62135596800, "0001-01-01T00:00:00Z"}, {253402300799, "9999-12-31T23:59:59Z"},
    };
    for (auto [seconds, text] : cases) {
        QuarvelSysTime time = at(seconds);
        EXPECT_EQ(iso(time), text);
        EXPECT_EQ(time.getUnixTime64(), seconds);
        EXPECT_EQ(time.dayOfWeek, _qvDateParser::dayOfWeek(time.year, time.month, time.day));
        FileTime64 instant(seconds), back;
        back.setFromDotNetTicks(instant.toDotNetTicks());
        EXPECT_EQ(back.unixSeconds, seconds);
    }
}

// Berlin: 2021-03-28 01:00 UTC forward, 2021-10-31 01:00 UTC back.
TEST(SysTime, LocalTimeKeepsTheInstant) {
    for (const char* name : {"Europe/Berlin", "Asia/Kolkata", "America/New_York", "Australia/Lord_Howe"}) {
        Zone zone(name);
        for (int64_t from : {1616806800, 1635552000, 1617400000, 1633186800})
            for (int64_t seconds = from; seconds < from + 3 * 86400; seconds += 1800) {
                QuarvelSysTime time = at(seconds);
                time.toLocalTime();
                time_t plain = seconds;
                tm judge{};
                localtime_r(&plain, &judge);
                ASSERT_EQ(time.hour * 60 + time.minute, judge.tm_hour * 60 + judge.tm_min) << name << seconds;
                ASSERT_EQ(time.getUnixTime64(), seconds) << name;
                ASSERT_EQ(time.isDst(), judge.tm_isdst > 0);
            }
    }
    Zone berlin("Europe/Berlin");
    QuarvelSysTime typed;
    typed.year = 2021, typed.month = 10, typed.day = 31, typed.hour = 2, typed.minute = 30, typed.m_bLocal = true;
    EXPECT_EQ(typed.getUnixTime64(), 1635640200);  // the first of two
    typed.month = 3, typed.day = 28;
    EXPECT_EQ(typed.getUnixTime64(), 1616895000);  // left out by the clock: 03:30 in summer time
}

TEST(SysTime, Arithmetic) {
    Zone berlin("Europe/Berlin");
    QuarvelSysTime time = at(1616842800);  // the day before the change, 12:00
    time.addDays(1);
    EXPECT_EQ(iso(time, true), "2021-03-28T12:00:00+02:00");
    time = at(1616808600);  // 02:30, which the next day leaves out
    time.addDays(1);
    EXPECT_EQ(iso(time, true), "2021-03-28T03:30:00+02:00");
    time = at(30);
    time.addSeconds(-100);
    EXPECT_EQ(time.getUnixTime64(), 0);
    time = at(-30);
    time.addSeconds(-100);
    EXPECT_EQ(time.getUnixTime64(), -130);
    time = at(1582934399);
    time.addOneSecond();
    EXPECT_EQ(iso(time), "2020-02-29T00:00:00Z");
}

TEST(SysTime, DosAndOleDates) {
    Zone utc("UTC");
    QuarvelSysTime time;
    time.setFromDosDateTime(0x5322, 0x6B7E);
    EXPECT_EQ(iso(time), "2021-09-02T13:27:00Z");
    EXPECT_TRUE(time.m_fromUnknownTimezone);
    time.second = 59;
    uint16_t date, clock;
    time.toDosDateTime(false, date, clock);
    EXPECT_EQ(date, 0x5322);
    EXPECT_EQ(clock, 13 << 11 | 28 << 5);

    const std::pair<double, const char*> cases[] = {
        {44441.75, "2021-09-02T18:00:00Z"}, {0.0, "1899-12-30T00:00:00Z"}, {-1.5, "1899-12-29T12:00:00Z"}};
    for (auto [ole, text] : cases) {
        double back = 0;
        ASSERT_TRUE(time.setFromOleDate(false, ole));
        EXPECT_EQ(iso(time), text);
        EXPECT_TRUE(time.getAsOleDate(false, back));
        EXPECT_EQ(back, ole);
    }
    EXPECT_FALSE(time.setFromOleDate(false, 3000000.0));
}

TEST(DateParser, MailDates) {
    const std::pair<const char*, const char*> cases[] = {
        {"Thu, 02 Sep 2021 13:15:00 +0200", "2021-09-02T11:15:00Z"},
        {"2 Sep 21 13:15:00 -0500", "2021-09-02T18:15:00Z"},
        {"Sep 02 2021 13:15:00 PDT", "2021-09-02T20:15:00Z"},
        {"\"Thu,02-Sept-2021 13:15\"", "2021-09-02T13:15:00Z"},
        {"1 Dez 49 01:15:00 PM Eastern Standard Time", "2049-12-01T18:15:00Z"},
        {"1 Jan 50 12:15:00 AM", "1950-01-01T00:15:00Z"},
        {"Thu Sep 02 2021 13:15:00 GMT+0530 (IST)", "2021-09-02T07:45:00Z"},
        {"Thu, 02 Sep 2021 13:15:00 CET", "2021-09-02T13:15:00Z"},
        {"Thu Sep  2 13:15:00 2021", "2021-09-02T13:15:00Z"},
        {"Thu Sep 02 13:15:00 EDT 2021", "2021-09-02T17:15:00Z"},
        {"Thu Sep 2 13:15:00 2021 +0200", "2021-09-02T11:15:00Z"},
        {"Thu Sep 2 13:15:00-0400 2021", "2021-09-02T17:15:00Z"},
        {"02-Sep-2021-13:15:00 +0200", "2021-09-02T11:15:00Z"},
        {"Thu, 02 Sep 2021 13:15:00.500 +0200", "2021-09-02T11:15:00Z"},
        {"2021-09-02T23:30:00-01:00", "2021-09-03T00:30:00Z"},
    };
    LogNull log;
    for (auto [text, expected] : cases) {
        QuarvelSysTime time;
        EXPECT_TRUE(_qvDateParser::parseRfc822Date(text, time, log)) << text;
        EXPECT_EQ(iso(time), expected) << text;
    }
    for (const char* text : {"", "Thu, ", "32 Sep 2021 10:00:00", "31 Feb 2021 10:00:00", "2 September 2021 10:00:00",
                             "2 Xyz 2021 10:00:00", "2 Sep 2021", "2 Sep 2021 25:00:00", "2 Sep 2021 10:00:00 -x"}) {
        QuarvelSysTime time;
        EXPECT_FALSE(_qvDateParser::parseRfc822Date(text, time, log)) << text;
    }
}

TEST(DateParser, AnyDateText) {
    for (const char* text :
         {"1577934245", "200102030405Z", "20200102030405Z", "/Date(1577934245000)/", "/Date(1577954045000+0530)/",
          "2020-01-02T05:04:05.123+02:00", "20200102T030405Z", "2 Jan 2020 03:04:05"}) {
        QuarvelSysTime time;
        bool viaIso = strlen(text) == 16;
        EXPECT_TRUE(viaIso ? _qvDateParser::parseIso8601(text, time) : time.setFromDateText(text)) << text;
        EXPECT_EQ(time.getUnixTime64(), 1577934245) << text;
    }
    const std::pair<const char*, int> bad[] = {
        {"2021-13-02T10:00:00Z", 1}, {"2021-09-02", 2}, {"2021-09-02T10:00Z", 3}, {"2021-09-02T10:00:00+x", 4}};
    for (auto [text, code] : bad) {
        QuarvelSysTime time;
        int failure = 0;
        EXPECT_FALSE(_qvDateParser::parseIso8601(text, time, &failure));
        EXPECT_EQ(failure, code) << text;
    }
}

// The C library judges, for every day of several years.
TEST(DateParser, FormatsLikeStrftime) {
    Zone utc("UTC");
    const char* format = "%a %A %b %B %C %d %e %H %I %j %m %M %S %y %Y %G %g %V %U %W %u %w %s %D %F %R %T %% %z";
    for (int64_t seconds = 1230768000; seconds < 1230768000 + 12 * 366 * 86400ll; seconds += 86400 - 3607) {
        time_t plain = seconds;
        tm judge{};
        gmtime_r(&plain, &judge);
        char expected[256];
        strftime(expected, sizeof expected, format, &judge);
        StringBuffer text;
        QuarvelSysTime time = at(seconds);
        time.m_bLocal = true;
        _qvDateParser::formatDateTime(format, time, text);
        ASSERT_STREQ(text.getString(), expected);
    }
}
