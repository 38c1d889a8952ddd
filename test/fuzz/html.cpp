#include "fuzz.h"
#include "xml/api/HtmlToText.h"
#include "xml/api/HtmlToXml.h"

// Seed: printf '<html><title>a</title><body bgcolor=red><p>b&nbsp;<ul><li>c</ul><table><tr><td>d<td><pre> e </pre>'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase&) {
    const XString page(textOf(input));
    XString out;
    const auto toXml = makeRef<ClsHtmlToXml>();
    toXml->put_Nbsp(choice & 3);
    toXml->put_DropCustomTags(choice & 4);
    toXml->put_Html(page);
    toXml->ToXml(out);

    const auto toText = makeRef<ClsHtmlToText>();
    toText->put_RightMargin(choice & 8 ? 20 : 0);
    toText->put_SuppressLinks(choice & 16);
    toText->ToText(page, out);
}
