#include "text/CharsetNames.h"

#include <algorithm>

#include "text/Encode.h"

namespace quarvel {

namespace {

struct CharsetAlias {
    std::string_view name;
    int codePage;
};
struct CharsetName {
    int codePage;
    std::string_view name;
};
#include "text/CharsetNames.inc"

}  // namespace

int charsetNameToCodePage(StringBuffer& name) {
    name.trim();
    name.toLowerCase();
    name.replaceChar('_', '-');
    if (!name.replaceFirstOccurrence("no-bom-", "", false)) name.replaceFirstOccurrence("bom-", "", false);
    name.removeCharOccurrences('"');
    name.removeCharOccurrences('\'');

    std::string_view wanted = name.view();
    auto at = std::lower_bound(std::begin(aliases), std::end(aliases), wanted,
                               [](const CharsetAlias& alias, std::string_view one) { return alias.name < one; });
    if (at != std::end(aliases) && at->name == wanted) return at->codePage;
    if (wanted.starts_with("hex-lower") || wanted.starts_with("hexlower")) return 25;
    if (wanted.starts_with("hex")) return 3;
    if (wanted.starts_with("quoted")) return 2;
    return wanted.size() < 3 || wanted == "ansi" ? codepage::ansi : 0;
}

int charsetNameToCodePageStr(TextView name) {
    StringBuffer copy(name);
    return charsetNameToCodePage(copy);
}

bool codePageToCharsetName(int codePage, StringBuffer& name) {
    name.weakClear();
    if (codePage >= 1 && codePage <= 99 && codePage != 37) return name.append(_clsEncode::encodingIdToName(codePage));
    auto at = std::lower_bound(std::begin(names), std::end(names), codePage,
                               [](const CharsetName& one, int wanted) { return one.codePage < wanted; });
    return at != std::end(names) && at->codePage == codePage && name.append(at->name);
}

}  // namespace quarvel
