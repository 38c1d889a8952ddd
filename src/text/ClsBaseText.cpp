#include "core/ClsBase.h"
#include "text/CharsetChoice.h"
#include "text/Encode.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

// Programs that say ISO-8859-1 mean the characters of Windows.
int codePageToWrite(int codePage) { return codePage == codepage::latin1 ? codepage::windows1252 : codePage; }

// Takes "bom:" out of a charset's name and tells whether it was there.
bool takeBomPrefix(TextView name, _qvCharset& charset) {
    StringBuffer rest(name);
    rest.toLowerCase();
    const bool wantsBom = rest.replaceFirstOccurrence("bom:", "", false);
    charset.setByName(rest);
    return wantsBom;
}

bool writesBom(const _qvCharset& charset, bool wantBom) {
    return charset.getBomChoice() == _qvCharset::withBom || (wantBom && charset.getBomChoice() == _qvCharset::open);
}

}  // namespace

bool ClsBase::prepInputString(const _qvCharset& charset, const XString& text, DataBuffer& out, bool wantBom, bool hint,
                              LogBase& log) {
    out.setSecure(true);
    const int codePage = charset.getCodePage();
    const bool converted = writesBom(charset, wantBom) ? text.getConvertedWithPreamble(codePage, out)
                                                       : text.getConverted(codePageToWrite(codePage), out);
    if (converted && !EncodingConvert::needsLookAlikes(codePageToWrite(codePage), text)) return true;
    log.LogError("Character encoding conversion failed.");
    log.LogData("Charset", charset.getName());
    log.LogDataInt64("ConvertedToNumBytes", int64_t(out.getSize()));
    if (hint) log.LogInfo("Set the Charset property equal to an appropriate charset (such as utf-8).");
    return false;
}

bool ClsBase::convertToBytesByCharsetName(TextView name, const XString& text, DataBuffer& out, bool hint,
                                          LogBase& log) {
    _qvCharset charset;
    const bool wantBom = takeBomPrefix(name, charset);
    return prepInputString(charset, text, out, wantBom, hint, log);
}

bool ClsBase::convertToBytesByCharsetNameBom(TextView name, const XString& text, DataBuffer& out, LogBase& log) {
    _qvCharset charset;
    const bool wantBom = takeBomPrefix(name, charset);
    return convertToBytesCp(charset.getCodePage(), writesBom(charset, wantBom), text, out, log);
}

bool ClsBase::convertToBytesCp(int codePage, bool preamble, const XString& text, DataBuffer& out, LogBase& log) {
    out.clear();
    const bool converted =
        preamble ? text.getConvertedWithPreamble(codePage, out) : text.getConverted(codePageToWrite(codePage), out);
    if (!converted && log.isVerbose()) {
        log.LogError("Warning: Character encoding conversion not completely successful.");
        log.LogDataLong("codePage", codePage);
        log.LogDataInt64("szUtf8", int64_t(text.getSizeUtf8()));
        log.LogDataInt64("outSize", int64_t(out.getSize()));
    }
    return converted;
}

bool ClsBase::bytesToTextByCharsetName(TextView name, const DataBuffer& bytes, XString& out, LogBase& log) {
    _qvCharset charset;
    takeBomPrefix(name, charset);
    return bytesToTextCp(charset.getCodePage(), bytes, out, log);
}

bool ClsBase::bytesToTextCp(int codePage, const DataBuffer& bytes, XString& out, LogBase& log) {
    if (codePage >= 1 && codePage <= 99 && codePage != 37)
        return _clsEncode::encodeById(codePage, bytes.bytes(), out.getUtf8SbRw());
    if (codePage == codepage::utf8) return out.appendUtf8(bytes.text());
    DataBuffer utf8;
    const bool converted =
        EncodingConvert().EncConvert(codePage, codepage::utf8, bytes.getData(), bytes.getSize(), utf8, log);
    std::string_view text = utf8.text();
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    out.appendUtf8(text);
    return converted;
}

}  // namespace quarvel
