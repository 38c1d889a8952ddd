#include "fuzz.h"
#include "text/UrlObject.h"

// Seed: printf 'https://joe:secret@www.Example.org:81/a/../b?c=d e#f\n../x/./y?z'
// Seed: printf 'http://[::1]/\n//host/path'

// A page's URL, and on the next line a link in it.
void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    const std::string_view text = textOf(input), page = text.substr(0, text.find('\n')),
                           link = text.substr(std::min(text.size(), page.size() + 1));
    UrlObject url;
    StringBuffer out;
    url.urlObject_loadUrl(page, log);
    url.getPathWithQuery(out);
    QuarvelUrl::joinUrl(page, link, out);
    QuarvelUrl::normalizeUrl(page, out);
    QuarvelUrl::oauthBaseUrl(page, out);
    QuarvelUrl::forLog(page);
}
