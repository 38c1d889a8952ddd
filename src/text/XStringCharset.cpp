// An XString from and to bytes in any charset, and other members that need the charsets and encodings.

#include "core/HashMap.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "core/XString.h"
#include "text/CharsetChoice.h"
#include "text/ContentCoding.h"
#include "text/Encode.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

bool isEncoding(int codePage) { return codePage >= 1 && codePage < 100 && codePage != 37; }

bool convertFrom(const XString& text, int codePage, bool preamble, DataBuffer& out) {
    LogNull log;
    // The numbers of encodings: the text is decoded, so that base64 text gives its bytes.
    if (isEncoding(codePage)) return _clsEncode::decodeById(codePage, text, out, true, log);
    EncodingConvert convert;
    const char* utf8 = text.getUtf8();
    size_t size = text.getSizeUtf8();
    return preamble ? convert.EncConvertWithBom(codepage::utf8, codePage, utf8, size, out, log)
                    : convert.EncConvert(codepage::utf8, codePage, utf8, size, out, log);
}

}  // namespace

void XString::getUtf16Db(bool withTerminator, DataBuffer& out) const {
    out.clear();
    convertFrom(*this, codepage::utf16, false, out);
    if (withTerminator) out.appendTwoBytes(0, 0);
}

void XString::getUtf16BEDb(bool withTerminator, DataBuffer& out) const {
    out.clear();
    convertFrom(*this, codepage::utf16BE, false, out);
    if (withTerminator) out.appendTwoBytes(0, 0);
}

bool XString::takeUtf8Db(DataBuffer& text) {
    StringBuffer taken;
    taken.takeDataBuffer(text);
    return takeUtf8Sb(taken);
}

bool XString::appendAnsi(TextView text) {
    DataBuffer utf8;
    LogNull log;
    EncodingConvert().convertFromAnsi(codepage::utf8, text.data(), text.size(), utf8, log);
    return appendUtf8(utf8.text());
}

bool XString::setFromAnsi(TextView text) {
    StringBuffer kept(text);
    clear();
    return appendAnsi(kept);
}

bool XString::takeAnsiDb(DataBuffer& text) {
    if (isValidUtf8Text(text.text())) return takeUtf8Db(text);
    return setFromAnsi(text.text());
}

bool XString::setFromEncoded(int codePage, const DataBuffer& data, LogBase* log) {
    LogNull silent;
    if (codePage == codepage::utf8) {
        int obvious = data.detectObviousCodePage();
        if (obvious <= 0 || obvious == codepage::utf8) return setFromUtf8(data.text());
        codePage = obvious;
    }
    DataBuffer utf8;
    bool converted = EncodingConvert().EncConvert(codePage, codepage::utf8, data.getData(), data.getSize(), utf8,
                                                  log ? *log : silent);
    return takeUtf8Db(utf8) && converted;
}

bool XString::setFromEncodedByName(TextView name, const DataBuffer& data, LogBase* log) {
    _qvCharset charset;
    charset.setByName(name);
    if (charset.getCodePage() == 0 || equalIgnoringUnicodeCase(name, "ansi")) return setFromAnsi(data.text());
    return setFromEncoded(charset.getCodePage(), data, log);
}

bool XString::takeFromEncodedDb(DataBuffer& data, TextView charset) {
    if (data.isEmpty()) return true;
    StringBuffer name(charset);
    name.trim();
    if (name.isEmpty() || name.equals("utf-8")) return takeUtf8Db(data);
    clear();
    return appendFromCharsetDb(data, name);
}

bool XString::appendFromCharset(TextView text, TextView charset) {
    return appendFromCharsetN(text.data(), text.size(), charset);
}

bool XString::appendFromCharsetDb(const DataBuffer& data, TextView charset, LogBase* log) {
    return appendFromCharsetN(data.getData(), data.getSize(), charset, log);
}

bool XString::appendFromCharsetN(const void* bytes, size_t count, TextView charset, LogBase* log) {
    StringBuffer name(charset);
    name.removeCharOccurrences('"');
    name.trim();
    TextView text(static_cast<const char*>(bytes), count);
    if (name.isEmpty() || name.equalsNoCase("utf-8")) return appendUtf8(text);
    if (name.equalsNoCase("ansi")) return appendAnsi(text);
    DataBuffer utf8;
    LogNull quiet;
    EncodingConvert().convertFromCharsetName(name, codepage::utf8, bytes, count, utf8, log ? *log : quiet);
    return appendUtf8(utf8.text());
}

bool XString::getConverted(int codePage, DataBuffer& out) const { return convertFrom(*this, codePage, false, out); }
bool XString::getConvertedWithPreamble(int codePage, DataBuffer& out) const {
    return convertFrom(*this, codePage, true, out);
}
bool XString::getConvertedCharset(const _qvCharset& charset, DataBuffer& out) const {
    return getConverted(charset.getCodePage(), out);
}
bool XString::getConvertedCharsetWithPreamble(const _qvCharset& charset, DataBuffer& out) const {
    return getConvertedWithPreamble(charset.getCodePage(), out);
}
bool XString::getConvertedByName(TextView name, DataBuffer& out) const {
    _qvCharset charset;
    charset.setByName(name);
    return getConverted(charset.getCodePage() ? charset.getCodePage() : codepage::utf8, out);
}
bool XString::getConvertedByNameWithPreamble(TextView name, DataBuffer& out) const {
    _qvCharset charset;
    charset.setByName(name);
    return getConvertedWithPreamble(charset.getCodePage() ? charset.getCodePage() : codepage::utf8, out);
}
bool XString::getConvertedByNameBom(TextView name, bool withBom, DataBuffer& out) const {
    return withBom ? getConvertedByNameWithPreamble(name, out) : getConvertedByName(name, out);
}

bool XString::takeConvertedByName(TextView charset, DataBuffer& out) {
    out.clear();
    bool converted = getConvertedByName(charset, out);
    clear();
    return converted;
}

void XString::entityDecode() { getUtf8SbRw().decodeHtmlEntities(); }

void XString::qbDecodeToUtf8() {
    LogNull log;
    ContentCoding::QB_DecodeToUtf8(getUtf8SbRw(), log);
}

void XString::replaceVariables(const _qvHashMap& values, int encodingId) {
    getUtf8SbRw().substituteVars(values, encodingId);
}

bool XString::recode(TextView fromEncoding, TextView toEncoding) {
    int from = _clsEncode::encodingIdFromName(fromEncoding), to = _clsEncode::encodingIdFromName(toEncoding);
    if (from == 0 || to == 0) return false;
    _clsEncode encode;
    LogNull log;
    DataBuffer bytes;
    encode.setEncodingId(from);
    if (!encode.decodeString(*this, bytes, false, log)) return false;
    encode.setEncodingId(to);
    return encode.encodeBinary(bytes, *this, false, log);
}

void XString::urlEncodeInCharset(TextView charset) {
    DataBuffer bytes;
    takeConvertedByName(charset, bytes);
    ContentCoding::urlEncodeRfc3986CommaDb(bytes, getUtf8SbRw());
}

}  // namespace quarvel
