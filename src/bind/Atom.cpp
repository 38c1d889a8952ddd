#include "http/api/Atom.h"

#include "api/DateTime.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    abortCurrent,
    property<&ClsAtom::get_NumEntries>("NumEntries"),
    method<&ClsAtom::AddElement>("AddElement", succeedsUnlessNegative),
    method<&ClsAtom::AddElementDateStr>("AddElementDateStr", succeedsUnlessNegative),
    method<&ClsAtom::AddElementDt>("AddElementDt", succeedsUnlessNegative),
    method<&ClsAtom::AddElementHtml>("AddElementHtml", succeedsUnlessNegative),
    method<&ClsAtom::AddElementXHtml>("AddElementXHtml", succeedsUnlessNegative),
    method<&ClsAtom::AddElementXml>("AddElementXml", succeedsUnlessNegative),
    method<&ClsAtom::AddEntry>("AddEntry"),
    method<&ClsAtom::AddLink>("AddLink"),
    method<&ClsAtom::AddPerson>("AddPerson"),
    method<&ClsAtom::DeleteElement>("DeleteElement"),
    method<&ClsAtom::DeleteElementAttr>("DeleteElementAttr"),
    method<&ClsAtom::DeletePerson>("DeletePerson"),
    method<&ClsAtom::DownloadAtom>("DownloadAtom", withAsync),
    method<&ClsAtom::GetElement>("GetElement"),
    method<&ClsAtom::GetElementAttr>("GetElementAttr"),
    method<&ClsAtom::GetElementCount>("GetElementCount"),
    method<&ClsAtom::GetElementDateStr>("GetElementDateStr"),
    method<&ClsAtom::GetElementDt>("GetElementDt"),
    method<&ClsAtom::GetEntry>("GetEntry"),
    method<&ClsAtom::GetLinkHref>("GetLinkHref"),
    method<&ClsAtom::GetPersonInfo>("GetPersonInfo"),
    method<&ClsAtom::GetTopAttr>("GetTopAttr"),
    method<&ClsAtom::HasElement>("HasElement"),
    method<&ClsAtom::LoadXml>("LoadXml"),
    method<&ClsAtom::NewEntry>("NewEntry"),
    method<&ClsAtom::NewFeed>("NewFeed"),
    method<&ClsAtom::SetElementAttr>("SetElementAttr"),
    method<&ClsAtom::SetTopAttr>("SetTopAttr"),
    method<&ClsAtom::ToXmlString>("ToXmlString"),
    method<&ClsAtom::UpdateElement>("UpdateElement"),
    method<&ClsAtom::UpdateElementDateStr>("UpdateElementDateStr"),
    method<&ClsAtom::UpdateElementDt>("UpdateElementDt"),
    method<&ClsAtom::UpdateElementHtml>("UpdateElementHtml"),
    method<&ClsAtom::UpdateElementXHtml>("UpdateElementXHtml"),
    method<&ClsAtom::UpdateElementXml>("UpdateElementXml"),
    method<&ClsAtom::UpdatePerson>("UpdatePerson"),
};

extern constinit const ClassBinding atomBinding = classBinding<ClsAtom>("Atom", members, withEvents | withTaskCaller);

}  // namespace quarvel
