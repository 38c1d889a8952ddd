#include "text/CharsetChoice.h"

#include "core/Ascii.h"

namespace quarvel {

bool _qvCharset::setByName(TextView name) {
    std::string_view rest = name.empty() ? "ansi" : name.view();
    auto takePrefix = [&](std::string_view prefix, int choice) {
        if (!rest.starts_with(prefix)) return false;
        rest.remove_prefix(prefix.size());
        m_bomChoice = choice;
        return true;
    };
    takePrefix("bom-", withBom) || takePrefix("bom:", withBom) || takePrefix("no-bom-", withoutBom) ||
        takePrefix("no-bom:", withoutBom);
    clear();
    if (rest == "default" || rest == "x-user-defined") return true;
    if (equalIgnoringCase(rest, "ansi")) return (setByCodePage(codepage::ansi), true);
    if (equalIgnoringCase(rest, "oem")) return (setByCodePage(codepage::oem), true);
    int codePage = charsetNameToCodePageStr(rest);
    if (codePage == 0) return false;
    m_codePage = codePage;
    codePageToCharsetName(codePage, m_name);
    return true;
}

void _qvCharset::setByCodePage(int codePage) { m_codePage = codePageToCharsetName(codePage, m_name) ? codePage : 0; }

void _qvCharset::clear() {
    m_codePage = 0;
    m_name.weakClear();
}

}  // namespace quarvel
