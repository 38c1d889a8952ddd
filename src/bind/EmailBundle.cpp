#include "mail/api/EmailBundle.h"

#include "api/StringArray.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsEmailBundle::get_MessageCount>("MessageCount"),

    method<&ClsEmailBundle::AddEmail>("AddEmail"),
    method<&ClsEmailBundle::FindByHeader>("FindByHeader"),
    method<&ClsEmailBundle::GetEmail>("GetEmail"),
    method<&ClsEmailBundle::GetUidls>("GetUidls"),
    method<&ClsEmailBundle::GetXml>("GetXml"),
    method<&ClsEmailBundle::LoadXml>("LoadXml"),
    method<&ClsEmailBundle::LoadXmlString>("LoadXmlString"),
    method<&ClsEmailBundle::RemoveEmail>("RemoveEmail"),
    method<&ClsEmailBundle::RemoveEmailByIndex>("RemoveEmailByIndex"),
    method<&ClsEmailBundle::SaveXml>("SaveXml"),
    method<&ClsEmailBundle::SortByDate>("SortByDate"),
    method<&ClsEmailBundle::SortByRecipient>("SortByRecipient"),
    method<&ClsEmailBundle::SortBySender>("SortBySender"),
    method<&ClsEmailBundle::SortBySubject>("SortBySubject"),
};

extern constinit const ClassBinding emailBundleBinding =
    classBinding<ClsEmailBundle>("EmailBundle", members, withTaskResult);

}  // namespace quarvel
