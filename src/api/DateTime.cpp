#include "api/DateTime.h"

#include <climits>

#include "core/MethodFrame.h"
#include "io/DateParser.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

int64_t secondsOf(int n, const XString& units) {
    StringBuffer unit(units);
    unit.trim();
    unit.toLowerCase();
    if (unit.lastChar() == 's') unit.shorten(1);
    return n * int64_t(unit.equals("minute") ? 60 : unit.equals("hour") ? 3600 : unit.equals("day") ? 86400 : 1);
}

int64_t now() { return platform::unixTimeMs() / 1000; }

}  // namespace

bool ClsDateTime::toString(XString& out) {
    GetAsTimestamp(true, out);
    return true;
}

QuarvelSysTime ClsDateTime::getSysTime() const {
    CritSecExitor lock(*this);
    return m_time;
}

void ClsDateTime::setFromSysTime(const QuarvelSysTime& time) {
    CritSecExitor lock(*this);
    m_time = time;
}

bool ClsDateTime::setFromDateText(TextView text) {
    CritSecExitor lock(*this);
    return m_time.setFromDateText(text);
}

void ClsDateTime::toFileTime64(FileTime64& out) const { getSysTime().toFileTime64(out); }

QuarvelSysTime ClsDateTime::inForm(bool local) const {
    QuarvelSysTime time = getSysTime();
    local ? time.toLocalTime() : time.toGmtTime();
    return time;
}

void ClsDateTime::sysTimeToDtObj(const QuarvelSysTime& time, bool local, ClsDtObj& out) {
    QuarvelSysTime shown = time;
    local ? shown.toLocalTime() : shown.toGmtTime();
    out.put_Year(shown.year);
    out.put_Month(shown.month);
    out.put_Day(shown.day);
    out.put_Hour(shown.hour);
    out.put_Minute(shown.minute);
    out.put_Second(shown.second);
    out.put_Utc(!local);
}

bool ClsDateTime::AddDays(int days) {
    CritSecExitor lock(*this);
    return m_time.addDays(days);
}

bool ClsDateTime::AddSeconds(int64_t seconds) {
    CritSecExitor lock(*this);
    return m_time.addSeconds(seconds);
}

int ClsDateTime::DiffSeconds(ClsDateTime& other) const {
    int64_t difference = getSysTime().getUnixTime64() - other.getSysTime().getUnixTime64();
    return difference >= INT_MIN && difference <= INT_MAX ? int(difference) : 0;
}

bool ClsDateTime::ExpiresWithin(int n, const XString& units) const {
    return getSysTime().getUnixTime64() <= now() + secondsOf(n, units);
}

bool ClsDateTime::OlderThan(int n, const XString& units) const {
    return getSysTime().getUnixTime64() < now() - secondsOf(n, units);
}

void ClsDateTime::GetAsDateTime(bool, QuarvelSysTime& out) const { out = getSysTime(); }

int64_t ClsDateTime::GetAsDateTimeTicks(bool local) const { return FileTime64(GetAsUnixTime(local)).toDotNetTicks(); }

int ClsDateTime::GetAsDosDate(bool local) {
    MethodFrame frame(*this, "GetAsDosDate");
    uint16_t date, time;
    inForm(local).toDosDateTime(false, date, time);
    return int(uint32_t(date) << 16 | time);
}

void ClsDateTime::GetAsIso8601(const XString& format, bool local, XString& out) const {
    QuarvelSysTime time = inForm(local);
    // Longer parts first: "YYYY" before "MM", and what a part became is never a part itself.
    constexpr std::pair<const char*, const char*> parts[] = {{"YYYY", "%Y"}, {"MM", "%m"}, {"DD", "%d"},
                                                             {"hh", "%H"},   {"mm", "%M"}, {"ss", "%S"}};
    StringBuffer text(format), value;
    for (auto [part, directive] : parts) {
        value.weakClear();
        _qvDateParser::formatDateTime(directive, time, value);
        text.replaceAllOccurrences(part, value);
    }
    value.weakClear();
    int offset = local ? time.getUtcOffsetSeconds() : 0;
    offset ? _qvDateParser::offsetText(offset / 60, value) : void(value.append("Z"));
    text.replaceAllOccurrences("TZD", value);
    out.takeUtf8Sb(text);
}

double ClsDateTime::GetAsOleDate(bool local) const {
    double date = 2.0;
    getSysTime().getAsOleDate(local, date);
    return date;
}

void ClsDateTime::GetAsRfc822(bool local, XString& out) const { inForm(local).getRfc822StringX(out); }

void ClsDateTime::GetAsTimestamp(bool local, XString& out) const {
    StringBuffer text;
    _qvDateParser::toIso8601(getSysTime(), local, false, text);
    out.takeUtf8Sb(text);
}

int64_t ClsDateTime::GetAsUnixTime(bool local) const {
    int64_t seconds = getSysTime().getUnixTime64();
    return local ? localUnixFromUtc(seconds) : seconds;
}

void ClsDateTime::GetAsUnixTimeStr(bool local, XString& out) const { out.appendInt64(GetAsUnixTime(local)); }

Ref<ClsDtObj> ClsDateTime::GetDtObj(bool local) const {
    auto object = makeRef<ClsDtObj>();
    sysTimeToDtObj(getSysTime(), local, *object);
    return object;
}

void ClsDateTime::Serialize(XString& out) const { GetDtObj(false)->Serialize(out); }

bool ClsDateTime::DeSerialize(const XString& text) {
    auto object = makeRef<ClsDtObj>();
    return object->DeSerialize(text) && SetFromDtObj(*object);
}

bool ClsDateTime::SetFromCurrentSystemTime() {
    CritSecExitor lock(*this);
    m_time.getCurrentGmt();
    return true;
}

bool ClsDateTime::SetFromDateTime(bool local, const QuarvelSysTime& date) {
    CritSecExitor lock(*this);
    m_time = date;
    if (local) m_time.toLocalTime();
    return true;
}

bool ClsDateTime::SetFromDateTimeTicks(bool local, int64_t ticks) {
    FileTime64 time;
    time.setFromDotNetTicks(ticks);
    return SetFromUnixTime(local, time.unixSeconds);
}

bool ClsDateTime::SetFromDosDate(bool local, uint32_t value) {
    CritSecExitor lock(*this);
    m_time.setFromDosDateTime(uint16_t(value >> 16), uint16_t(value));
    // What is no date means now, which has its zone.
    if (m_time.m_bLocal)
        m_time.m_bLocal = local;
    else if (local)
        m_time.toLocalTime();
    return true;
}

bool ClsDateTime::SetFromDtObj(ClsDtObj& from) {
    auto field = [](int value) { return uint16_t(value < 0 ? 0 : value > 65535 ? 65535 : value); };
    QuarvelSysTime time;
    time.year = field(from.get_Year());
    time.month = field(from.get_Month());
    time.day = field(from.get_Day());
    time.hour = field(from.get_Hour());
    time.minute = field(from.get_Minute());
    time.second = field(from.get_Second());
    time.m_bLocal = !from.get_Utc();
    // The object may hold a 31st of June: it is the next day here.
    return SetFromDateTime(time.m_bLocal, QuarvelSysTime::fromUnixSeconds(time.getUnixTime64()));
}

bool ClsDateTime::SetFromNtpTime(int64_t seconds) {
    // NTP counts in 32 bits from 1900; from 2036 on it has started anew.
    return SetFromUnixTime(false, uint32_t(seconds + 2085978496));
}

bool ClsDateTime::SetFromOleDate(bool local, double date) {
    CritSecExitor lock(*this);
    return m_time.setFromOleDate(local, date);
}

bool ClsDateTime::SetFromRfc822(const XString& text) {
    MethodFrame frame(*this, "SetFromRfc822");
    m_time.clear();
    return m_time.setFromRfc822String(text, frame.log());
}

bool ClsDateTime::SetFromTimestamp(const XString& text) {
    MethodFrame frame(*this, "SetFromTimestamp");
    // The time of a certificate: 210902111500Z
    StringBuffer compact(text);
    compact.trim();
    compact.removeCharOccurrences(':');
    if (compact.getSize() == 13 && !compact.containsChar('-') && m_time.setFromUtcTime12(compact)) {
        // Its two-digit years reach to 2070 here.
        if (m_time.year >= 1950 && m_time.year < 1971) {
            m_time.year = uint16_t(m_time.year + 100);
            m_time.dayOfWeek = uint16_t(_qvDateParser::dayOfWeek(m_time.year, m_time.month, m_time.day));
        }
        return true;
    }
    m_time.clear();
    return _qvDateParser::parseIso8601(text, m_time);
}

bool ClsDateTime::SetFromUnixTime(bool local, int64_t seconds) {
    CritSecExitor lock(*this);
    m_time.setFromUnixTime64(local, seconds);
    return true;
}

}  // namespace quarvel
