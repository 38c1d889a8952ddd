#include "api/DateTime.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsDateTime::get_IsDst>("IsDst"),
    property<&ClsDateTime::get_UtcOffset>("UtcOffset"),
    method<&ClsDateTime::AddDays>("AddDays"),
    method<&ClsDateTime::AddSeconds>("AddSeconds"),
    method<&ClsDateTime::DeSerialize>("DeSerialize"),
    method<&ClsDateTime::DiffSeconds>("DiffSeconds"),
    method<&ClsDateTime::ExpiresWithin>("ExpiresWithin"),
    method<&ClsDateTime::GetAsDateTime>("GetAsDateTime"),
    method<&ClsDateTime::GetAsDateTimeTicks>("GetAsDateTimeTicks"),
    method<&ClsDateTime::GetAsDosDate>("GetAsDosDate"),
    method<&ClsDateTime::GetAsIso8601>("GetAsIso8601"),
    method<&ClsDateTime::GetAsOleDate>("GetAsOleDate"),
    method<&ClsDateTime::GetAsRfc822>("GetAsRfc822"),
    method<&ClsDateTime::GetAsTimestamp>("GetAsTimestamp"),
    method<&ClsDateTime::GetAsUnixTime>("GetAsUnixTime"),
    method<&ClsDateTime::GetAsUnixTime>("GetAsUnixTime64"),
    method<&ClsDateTime::GetAsUnixTimeStr>("GetAsUnixTimeStr"),
    method<&ClsDateTime::GetDtObj>("GetDtObj"),
    method<&ClsDateTime::OlderThan>("OlderThan"),
    method<&ClsDateTime::Serialize>("Serialize"),
    method<&ClsDateTime::SetFromCurrentSystemTime>("SetFromCurrentSystemTime"),
    method<&ClsDateTime::SetFromDateTime>("SetFromDateTime"),
    method<&ClsDateTime::SetFromDateTimeTicks>("SetFromDateTimeTicks"),
    method<&ClsDateTime::SetFromDosDate>("SetFromDosDate"),
    method<&ClsDateTime::SetFromDtObj>("SetFromDtObj"),
    method<&ClsDateTime::SetFromNtpTime>("SetFromNtpTime"),
    method<&ClsDateTime::SetFromOleDate>("SetFromOleDate"),
    method<&ClsDateTime::SetFromRfc822>("SetFromRfc822"),
    method<&ClsDateTime::SetFromTimestamp>("SetFromTimestamp"),
    method<&ClsDateTime::SetFromUnixTime>("SetFromUnixTime"),
    method<&ClsDateTime::SetFromUnixTime>("SetFromUnixTime64"),
};

extern constinit const ClassBinding qvDateTimeBinding =
    classBinding<ClsDateTime>("QvDateTime", members, withTaskResult);

}  // namespace quarvel
