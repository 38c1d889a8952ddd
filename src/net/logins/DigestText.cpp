#include "net/logins/DigestText.h"

#include "crypto/hash/Md5.h"

namespace quarvel {

StringBuffer md5Text(std::initializer_list<TextView> texts) {
    uint8_t digest[16];
    _qvMd5 md5;
    bool first = true;
    for (TextView text : texts) {
        if (!first) md5.update(":", 1);
        first = false;
        md5.update(text.data(), text.size());
    }
    md5.final(digest);
    StringBuffer hex;
    hex.setSecure(true);
    _qvMd5::toHexLower(digest, sizeof digest, hex);
    return hex;
}

void appendDirective(const char* name, TextView value, StringBuffer& out) {
    out.append2(name, "=\"");
    for (char c : value) {
        if (c == '"' || c == '\\') out.appendChar('\\');
        out.appendChar(uint8_t(c));
    }
    out.appendChar('"');
}

}  // namespace quarvel
