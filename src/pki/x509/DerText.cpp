/*
 * Turns values from certificates into plainer forms: strings of the various ASN.1 types into UTF-8
 * text, and times into seconds in UTC. Both functions choose their way by the DER tag of the
 * value.
 */
#include "pki/x509/DerText.h"

#include "core/Numbers.h"
#include "crypto/asn1/Asn1.h"
#include "text/CharsetNames.h"

namespace quarvel {

namespace {

void appendConverted(const DerElement& value, int codePage, StringBuffer& out) {
    XString text;
    text.setFromEncoded(codePage, DataBuffer(value.content), nullptr);
    out.append(text);
}

}  // namespace

void appendDerText(const DerElement& value, StringBuffer& out) {
    using Tag = Asn1::Tag;
    constexpr uint32_t universalString = 28;
    const uint32_t tag = value.tag;
    if (tag == Tag::bmpString) return appendConverted(value, codepage::utf16BE, out);
    if (tag == universalString) return appendConverted(value, codepage::utf32BE, out);
    if (tag == Tag::t61String) return appendConverted(value, codepage::latin1, out);
    // UTF8String and the remaining tags from 18 to 27, bar UTCTime, are tried as UTF-8 first.
    // Bytes that aren't valid as such are read as Latin-1: a lone E9 becomes "é".
    if (tag == Tag::utf8String || (tag >= 18 && tag < universalString && tag != Tag::utcTime)) {
        const StringBuffer text{TextView(value.text())};
        text.isValidUtf8() ? void(out.append(text)) : appendConverted(value, codepage::latin1, out);
        return;
    }
    out.appendChar('#');
    out.appendHexBytes(value.whole.data(), value.whole.size(), false);
}

bool readDerTime(const DerElement& value, FileTime64& out) {
    const bool fourDigitYear = value.tag == DerTag::generalizedTime;
    const std::string_view text = value.text();
    QuarvelSysTime time;
    // On failure out is left untouched.
    if ((!fourDigitYear && value.tag != DerTag::utcTime) || !time.setFromAsn1Time(text, fourDigitYear)) return false;
    time.toFileTime64(out);
    const size_t sign = text.find_first_of("+-");
    if (sign == std::string_view::npos || text.size() < sign + 5) return true;
    size_t used = 0;
    const int64_t offset = 3600 * parseDecimalUIntN(text.substr(sign + 1, 2), 2, used) +
                           60 * parseDecimalUIntN(text.substr(sign + 3), 2, used);
    // Local time east of Greenwich is ahead, so a plus is subtracted: 12:00 with "+0130" has an
    // offset of 5400 seconds and becomes 10:30.
    out.unixSeconds += text[sign] == '-' ? offset : -offset;
    return true;
}

}  // namespace quarvel
