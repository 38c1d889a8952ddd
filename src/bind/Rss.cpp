#include "http/api/Rss.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsRss::get_NumChannels>("NumChannels"),
    property<&ClsRss::get_NumItems>("NumItems"),
    method<&ClsRss::AddNewChannel>("AddNewChannel"),
    method<&ClsRss::AddNewImage>("AddNewImage"),
    method<&ClsRss::AddNewItem>("AddNewItem"),
    method<&ClsRss::DownloadRss>("DownloadRss", withAsync),
    method<&ClsRss::GetAttr>("GetAttr"),
    method<&ClsRss::GetChannel>("GetChannel"),
    method<&ClsRss::GetCount>("GetCount"),
    method<&ClsRss::GetDateStr>("GetDateStr"),
    method<&ClsRss::GetImage>("GetImage"),
    method<&ClsRss::GetInt>("GetInt"),
    method<&ClsRss::GetItem>("GetItem"),
    method<&ClsRss::GetString>("GetString"),
    method<&ClsRss::LoadRssFile>("LoadRssFile"),
    method<&ClsRss::LoadRssString>("LoadRssString"),
    method<&ClsRss::MGetAttr>("MGetAttr"),
    method<&ClsRss::MGetString>("MGetString"),
    method<&ClsRss::MSetAttr>("MSetAttr"),
    method<&ClsRss::MSetString>("MSetString"),
    method<&ClsRss::NewRss>("NewRss"),
    method<&ClsRss::Remove>("Remove"),
    method<&ClsRss::SetAttr>("SetAttr"),
    method<&ClsRss::SetDateNow>("SetDateNow"),
    method<&ClsRss::SetDateStr>("SetDateStr"),
    method<&ClsRss::SetInt>("SetInt"),
    method<&ClsRss::SetString>("SetString"),
    method<&ClsRss::ToXmlString>("ToXmlString"),
};

extern constinit const ClassBinding rssBinding = classBinding<ClsRss>("Rss", members, withEvents | withTaskCaller);

}  // namespace quarvel
