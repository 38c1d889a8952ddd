#include "mail/imap/MailboxName.h"

#include <algorithm>

#include "core/XString.h"
#include "text/Utf7.h"

namespace quarvel {

static void toUtf7(std::string_view text, StringBuffer& out) {
    const XString wide{TextView(text)};
    DataBuffer utf16, utf7;
    utf16.append(wide.getUtf16(), wide.getSizeUtf16());
    utf16ToModifiedUtf7(utf16, utf7);
    out.append(utf7.text());
}

void encodeMailboxName(TextView name, TextView separator, StringBuffer& out) {
    StringBuffer escaped(name);
    escaped.replaceAllOccurrences("\\", "\\\\");
    escaped.replaceAllOccurrences("\"", "\\\"");
    const std::string_view all = escaped.view();
    const auto isPlain = [](char c) { return c >= ' ' && c < 0x7F && c != '&'; };
    if (std::ranges::all_of(all, isPlain)) return void(out.setStringSb(escaped));

    out.clear();
    const char between = separator.size() == 1 ? *separator.data() : '\0';
    for (size_t at = 0;;) {
        const size_t end = between ? std::min(all.find(between, at), all.size()) : all.size();
        toUtf7(all.substr(at, end - at), out);
        if (end == all.size()) return;
        out.appendChar(uint8_t(between));
        at = end + 1;
    }
}

void decodeMailboxName(TextView listed, StringBuffer& out) {
    std::string_view name = listed;
    if (name.ends_with('/')) name.remove_suffix(1);
    out.setString(name);
    if (!out.containsChar('&')) return;
    DataBuffer utf7, utf16;
    utf7.append(name.data(), name.size());
    modifiedUtf7ToUtf16(utf7, utf16);
    XString text;
    text.setFromUtf16N(reinterpret_cast<const char16_t*>(utf16.getData()), utf16.getSize() / 2);
    out.setString(text);
}

}  // namespace quarvel
