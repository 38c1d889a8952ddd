#include "http/api/Atom.h"

#include "api/DateTime.h"
#include "bind/base.h"

namespace quarvel {

// An Atom feed to read or to write. DownloadAtom fetches one; GetEntry gives its entries, each an Atom of its own. For
// a new one, NewFeed, then AddEntry with the XML of an entry (NewEntry).
static constexpr Member members[] = {
    abortCurrent,
    property<&ClsAtom::get_NumEntries>("NumEntries"),
    // Gives the number of the new element among those with that tag: the first is 0. -1: it failed.
    method<&ClsAtom::AddElement>("AddElement", succeedsUnlessNegative),
    // As AddElement, with a time as in "Thu, 02 Sep 2021 13:15:00 +0200".
    method<&ClsAtom::AddElementDateStr>("AddElementDateStr", succeedsUnlessNegative),
    // As AddElement, with a time.
    method<&ClsAtom::AddElementDt>("AddElementDt", succeedsUnlessNegative),
    // As AddElement, with HTML, which readers show as a page.
    method<&ClsAtom::AddElementHtml>("AddElementHtml", succeedsUnlessNegative),
    // As AddElement, with HTML that is XML. For text take AddElementHtml: here, `Pay <b>not</b> 100` becomes
    // `Pay 100<b>not</b>`.
    method<&ClsAtom::AddElementXHtml>("AddElementXHtml", succeedsUnlessNegative),
    // As AddElement, with XML.
    method<&ClsAtom::AddElementXml>("AddElementXml", succeedsUnlessNegative),
    // The XML of an entry, as ToXmlString gives it after NewEntry.
    method<&ClsAtom::AddEntry>("AddEntry"),
    // rel is "alternate" for the page itself, "self" for the feed. title and type may be empty.
    method<&ClsAtom::AddLink>("AddLink"),
    // tag is "author" or "contributor". What is empty is left out.
    method<&ClsAtom::AddPerson>("AddPerson"),
    // The first with that tag is 0.
    method<&ClsAtom::DeleteElement>("DeleteElement"),
    method<&ClsAtom::DeleteElementAttr>("DeleteElementAttr"),
    // The first with that tag is 0.
    method<&ClsAtom::DeletePerson>("DeletePerson"),
    // Any XML will do. What was here is replaced, also when it fails. A stranger's feed may have no end: there, fetch
    // the text by an Http with a MaxResponseSize, and take LoadXml.
    method<&ClsAtom::DownloadAtom>("DownloadAtom", withAsync),
    // The text of "title", "summary", "content" and so on. The first with that tag is 0. null: there is none. In XHTML,
    // text between elements comes before them.
    method<&ClsAtom::GetElement>("GetElement"),
    // The first element with that tag is 0. null: there is none.
    method<&ClsAtom::GetElementAttr>("GetElementAttr"),
    method<&ClsAtom::GetElementCount>("GetElementCount"),
    // As in "Thu, 02 Sep 2021 13:15:00 +0200". null: there is none.
    method<&ClsAtom::GetElementDateStr>("GetElementDateStr"),
    // Now, when there is none.
    method<&ClsAtom::GetElementDt>("GetElementDt"),
    // The first is 0. null: there are not so many. What you change there stands in the feed.
    method<&ClsAtom::GetEntry>("GetEntry"),
    // rel is "alternate" for the page itself. null: there is none.
    method<&ClsAtom::GetLinkHref>("GetLinkHref"),
    // tag is "author" or "contributor", and the first is 0. childTag is "name", "uri" or "email".
    method<&ClsAtom::GetPersonInfo>("GetPersonInfo"),
    // Of the feed's or entry's own element, as in "xml:lang".
    method<&ClsAtom::GetTopAttr>("GetTopAttr"),
    method<&ClsAtom::HasElement>("HasElement"),
    // Any XML will do.
    method<&ClsAtom::LoadXml>("LoadXml"),
    // Begins anew, with an entry for AddEntry of a feed.
    method<&ClsAtom::NewEntry>("NewEntry"),
    // Begins anew.
    method<&ClsAtom::NewFeed>("NewFeed"),
    method<&ClsAtom::SetElementAttr>("SetElementAttr"),
    method<&ClsAtom::SetTopAttr>("SetTopAttr"),
    method<&ClsAtom::ToXmlString>("ToXmlString"),
    // The first with that tag is 0, and is made when there is none.
    method<&ClsAtom::UpdateElement>("UpdateElement"),
    // As UpdateElement, with a time as in "Thu, 02 Sep 2021 13:15:00 +0200".
    method<&ClsAtom::UpdateElementDateStr>("UpdateElementDateStr"),
    method<&ClsAtom::UpdateElementDt>("UpdateElementDt"),
    method<&ClsAtom::UpdateElementHtml>("UpdateElementHtml"),
    method<&ClsAtom::UpdateElementXHtml>("UpdateElementXHtml"),
    method<&ClsAtom::UpdateElementXml>("UpdateElementXml"),
    // The first with that tag is 0, and must be there.
    method<&ClsAtom::UpdatePerson>("UpdatePerson"),
};

extern constinit const ClassBinding atomBinding = classBinding<ClsAtom>("Atom", members, withEvents | withTaskCaller);

}  // namespace quarvel
