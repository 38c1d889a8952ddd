#include "pdf/PdfText.h"

#include "pdf/PdfScan.h"

namespace quarvel {

namespace {

StringBuffer escaped(const DataBuffer& bytes) {
    StringBuffer out("(");
    escapeLiteralString(bytes.text(), PdfEscapes::needed, out);
    out.appendChar(')');
    return out;
}

// Code page 1252 and PDF's own differ below A1 and at AD.
bool isCommonLatin1(const DataBuffer& utf16BigEndian) {
    const auto bytes = utf16BigEndian.bytes();
    for (size_t i = 0; i + 1 < bytes.size(); i += 2)
        if (bytes[i] || (bytes[i + 1] >= 0x80 && (bytes[i + 1] <= 0xA0 || bytes[i + 1] == 0xAD))) return false;
    return true;
}

}  // namespace

StringBuffer pdfTextToUtf8(std::string_view bytes) {
    XString text;
    if (bytes.starts_with("\xFE\xFF")) {
        DataBuffer units;
        units.append(bytes.data() + 2, bytes.size() - 2);
        text.setFromEncoded(1201, units, nullptr);
    } else {
        if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
        text.setFromAnsi(bytes);
    }
    return StringBuffer(text.view());
}

StringBuffer utf8ToPdfString(TextView text, PdfCharset charset) {
    const XString source(text);
    if (source.is7bit()) return utf8ToPdfString(text, "utf-8");
    DataBuffer units, marked;
    source.getUtf16BEDb(false, units);
    if (charset == PdfCharset::latin1 && isCommonLatin1(units)) return utf8ToPdfString(text, "windows-1252");
    marked.appendTwoBytes(0xFE, 0xFF);
    marked.appendDb(units);
    return escaped(marked);
}

StringBuffer utf8ToPdfString(TextView text, TextView charsetName) {
    DataBuffer bytes;
    XString(text).getConvertedByName(charsetName, bytes);
    return escaped(bytes);
}

}  // namespace quarvel
