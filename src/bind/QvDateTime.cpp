#include "api/DateTime.h"
#include "bind/binding.h"

namespace quarvel {

// A point in time, in whole seconds: at first that of now. It comes from and goes to all forms that files, mails,
// certificates and services write times in. Where a member takes local, true means the time on the clock here, false
// UTC.
static constexpr Member members[] = {
    // 1 when summer time holds here at that time, else 0.
    property<&ClsDateTime::get_IsDst>("IsDst"),
    // Seconds that the clock here is ahead of UTC at that time.
    property<&ClsDateTime::get_UtcOffset>("UtcOffset"),
    method<&ClsDateTime::AddDays>("AddDays"),
    // A negative number goes back, but from a time since 1970 no further than to its first second. AddDays does.
    method<&ClsDateTime::AddSeconds>("AddSeconds"),
    // Takes what Serialize gave.
    method<&ClsDateTime::DeSerialize>("DeSerialize"),
    // How much later this time is than the other one. 0, too, when it is more than 68 years.
    method<&ClsDateTime::DiffSeconds>("DiffSeconds"),
    // Whether the time comes within so many "seconds", "minutes", "hours" or "days", or is over. Any other word means
    // seconds, also "h".
    method<&ClsDateTime::ExpiresWithin>("ExpiresWithin"),
    // local changes nothing: a Date is the same everywhere.
    method<&ClsDateTime::GetAsDateTime>("GetAsDateTime"),
    // Steps of 100 nanoseconds since the year 1. Numbers of JavaScript hold them to some microseconds only.
    method<&ClsDateTime::GetAsDateTimeTicks>("GetAsDateTimeTicks"),
    // As zip archives have it, in steps of two seconds. Times before 1980 can't be told.
    method<&ClsDateTime::GetAsDosDate>("GetAsDosDate"),
    // Replaces "YYYY", "MM", "DD", "hh", "mm", "ss" and "TZD" in a format such as "YYYY-MM-DDThh:mm:ssTZD". The zone
    // comes as "Z" or "+0200".
    method<&ClsDateTime::GetAsIso8601>("GetAsIso8601"),
    // Days since 30 December 1899, with the time behind the point, as spreadsheets count.
    method<&ClsDateTime::GetAsOleDate>("GetAsOleDate"),
    // As mails have it: "Thu, 02 Sep 2021 13:15:00 +0200".
    method<&ClsDateTime::GetAsRfc822>("GetAsRfc822"),
    // As in "2021-09-02T13:15:00+02:00", or with "Z" for UTC.
    method<&ClsDateTime::GetAsTimestamp>("GetAsTimestamp"),
    // Seconds since 1970. With local, those of the clock here, which no other program expects.
    method<&ClsDateTime::GetAsUnixTime>("GetAsUnixTime"),
    // As GetAsUnixTime.
    method<&ClsDateTime::GetAsUnixTime>("GetAsUnixTime64"),
    // As GetAsUnixTime.
    method<&ClsDateTime::GetAsUnixTimeStr>("GetAsUnixTimeStr"),
    // Year, month and so on as single numbers.
    method<&ClsDateTime::GetDtObj>("GetDtObj"),
    // Whether the time was more than so many "seconds", "minutes", "hours" or "days" ago. Any other word means seconds,
    // also "h".
    method<&ClsDateTime::OlderThan>("OlderThan"),
    // A text for DeSerialize.
    method<&ClsDateTime::Serialize>("Serialize"),
    method<&ClsDateTime::SetFromCurrentSystemTime>("SetFromCurrentSystemTime"),
    // local changes nothing: a Date is the same everywhere.
    method<&ClsDateTime::SetFromDateTime>("SetFromDateTime"),
    // See GetAsDateTimeTicks.
    method<&ClsDateTime::SetFromDateTimeTicks>("SetFromDateTimeTicks"),
    // See GetAsDosDate.
    method<&ClsDateTime::SetFromDosDate>("SetFromDosDate"),
    // Its Utc says which clock the numbers are of. What is out of range goes over to the next: a month 13 is January of
    // the year after.
    method<&ClsDateTime::SetFromDtObj>("SetFromDtObj"),
    // Seconds since 1900.
    method<&ClsDateTime::SetFromNtpTime>("SetFromNtpTime"),
    // See GetAsOleDate.
    method<&ClsDateTime::SetFromOleDate>("SetFromOleDate"),
    // Takes most forms that mails and web servers write dates in. Without a zone it is UTC. When it fails, the time is
    // that of now.
    method<&ClsDateTime::SetFromRfc822>("SetFromRfc822"),
    // Takes "2021-09-02T13:15:00+02:00", also without a zone, which means UTC, and the short form of certificates,
    // "210902111500Z". A date alone is refused. When it fails, the object has no time.
    method<&ClsDateTime::SetFromTimestamp>("SetFromTimestamp"),
    // Seconds since 1970. local as in GetAsUnixTime.
    method<&ClsDateTime::SetFromUnixTime>("SetFromUnixTime"),
    // As SetFromUnixTime.
    method<&ClsDateTime::SetFromUnixTime>("SetFromUnixTime64"),
};

extern constinit const ClassBinding qvDateTimeBinding =
    classBinding<ClsDateTime>("QvDateTime", members, withTaskResult);

}  // namespace quarvel
