#include "fuzz.h"
#include "http/api/Atom.h"
#include "http/api/Rss.h"

// Seed: printf '<rss><channel><title>a</title><item><pubDate>Thu, 02 Sep 2021 13:15:00 +0200</pubDate></item></channel></rss>'
// Seed: printf '<feed><entry><title type="html">a</title><link rel="self" href="b"/><updated>2021-09-02T13:15:00Z</updated></entry></feed>'

void quarvel::fuzz(Bytes input, unsigned, LogBase&) {
    const XString text(textOf(input));
    XString out;
    const auto rss = makeRef<ClsRss>();
    if (rss->LoadRssString(text) && rss->get_NumChannels() > 0)
        if (const auto item = rss->GetChannel(0)->GetItem(0)) item->GetDateStr("pubDate", out);
    const auto atom = makeRef<ClsAtom>();
    if (atom->LoadXml(text) && atom->get_NumEntries() > 0) {
        const auto entry = atom->GetEntry(0);
        entry->GetElementDateStr("updated", 0, out);
        entry->GetElement("title", 0, out);
        entry->GetLinkHref("self", out);
    }
}
