#include "http/api/Rss.h"

#include "bind/binding.h"

namespace quarvel {

// An RSS feed to read or to write. DownloadRss fetches one; GetChannel(0) is its head, and that one's GetItem the news.
// Each is an Rss of its own, a part of the same feed: what you change there stands in the whole. For a new one, NewRss,
// then AddNewChannel.
static constexpr Member members[] = {
    property<&ClsRss::get_NumChannels>("NumChannels"),
    // Of a channel.
    property<&ClsRss::get_NumItems>("NumItems"),
    method<&ClsRss::AddNewChannel>("AddNewChannel"),
    // Gives the new element, for SetString('url', …) and so on.
    method<&ClsRss::AddNewImage>("AddNewImage"),
    // Gives the new element, for SetString('title', …) and so on.
    method<&ClsRss::AddNewItem>("AddNewItem"),
    // Any XML will do. What was here is replaced. A stranger's feed may have no end: there, fetch the text by an Http
    // with a MaxResponseSize, and take LoadRssString.
    method<&ClsRss::DownloadRss>("DownloadRss", withAsync),
    // Of the first element with that tag. Empty when there is none.
    method<&ClsRss::GetAttr>("GetAttr"),
    // The first is 0. null: there are not so many.
    method<&ClsRss::GetChannel>("GetChannel"),
    // How many elements have that tag.
    method<&ClsRss::GetCount>("GetCount"),
    // As in "Thu, 02 Sep 2021 13:15:00 +0200". null: there is none.
    method<&ClsRss::GetDateStr>("GetDateStr"),
    // null: there is none.
    method<&ClsRss::GetImage>("GetImage"),
    // 0 when there is no number, too.
    method<&ClsRss::GetInt>("GetInt"),
    // The first is 0. null: there are not so many.
    method<&ClsRss::GetItem>("GetItem"),
    // The text of the first element with that tag: "title", "link", "description", "pubDate". Empty when there is none.
    method<&ClsRss::GetString>("GetString"),
    method<&ClsRss::LoadRssFile>("LoadRssFile"),
    // Any XML will do.
    method<&ClsRss::LoadRssString>("LoadRssString"),
    // As GetAttr, where a tag comes several times: the first is 0. null: there is none.
    method<&ClsRss::MGetAttr>("MGetAttr"),
    // As GetString, where a tag comes several times: the first is 0. null: there is none.
    method<&ClsRss::MGetString>("MGetString"),
    // As SetAttr, where a tag comes several times: the first is 0.
    method<&ClsRss::MSetAttr>("MSetAttr"),
    // As SetString, where a tag comes several times: the first is 0, and the next free number adds one.
    method<&ClsRss::MSetString>("MSetString"),
    method<&ClsRss::NewRss>("NewRss"),
    // All elements with that tag.
    method<&ClsRss::Remove>("Remove"),
    // Of the first element with that tag, which must be there.
    method<&ClsRss::SetAttr>("SetAttr"),
    method<&ClsRss::SetDateNow>("SetDateNow"),
    // As in "Thu, 02 Sep 2021 13:15:00 +0200". What is no date means now.
    method<&ClsRss::SetDateStr>("SetDateStr"),
    method<&ClsRss::SetInt>("SetInt"),
    // Makes the element when there is none.
    method<&ClsRss::SetString>("SetString"),
    method<&ClsRss::ToXmlString>("ToXmlString"),
};

extern constinit const ClassBinding rssBinding = classBinding<ClsRss>("Rss", members, withEvents | withTaskCaller);

}  // namespace quarvel
