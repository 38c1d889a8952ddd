// Members of the core's texts that read and write files in a charset.

#include "core/TextBlock.h"
#include "io/FileSys.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"

namespace quarvel {

bool StringBuffer::loadFromFile(const XString& path, LogBase* log) {
    LogNull silent;
    DataBuffer data;
    if (!data.loadFileX(path, log ? *log : silent)) return false;
    append(data.text());
    if (beginsWith("\xFF\xFE")) return convertEncoding(codepage::utf16, codepage::utf8, log);
    if (beginsWith("\xFE\xFF")) return convertEncoding(codepage::utf16BE, codepage::utf8, log);
    if (beginsWith("\xEF\xBB\xBF")) removeChunk(0, 3);
    return true;
}

bool StringBuffer::saveToFile(TextView path, LogBase* log) const {
    LogNull silent;
    return FileSys::writeFileUtf8(path, getString(), getSize(), log ? *log : silent);
}

bool XString::loadFileCharset(TextView path, TextView charset, LogBase& log) {
    clear();
    DataBuffer data;
    if (!data.loadFileUtf8(path, log)) return false;
    std::string_view name = charset;
    if (name.ends_with("-verify")) {
        name.remove_suffix(7);
        int codePage = charsetNameToCodePageStr(name);
        if (codePage == codepage::utf8) {
            if (!StringBuffer(data.text()).isValidUtf8()) return fail(log, "Is not valid utf-8.");
        } else if (codePage) {
            EncodingConvert convert;
            DataBuffer converted;
            if (!convert.EncConvert(codePage, codepage::utf32, data.getData(), data.getSize(), converted, log) ||
                convert.hadErrors()) {
                log.LogError("Bytes are not valid for the charset.");
                log.LogData("charset", name);
                return false;
            }
        }
    }
    return setFromEncodedByName(name, data, &log);
}

namespace {

bool charsetLacks(TextView charset, LogBase& log) {
    log.LogData("charset", charset);
    log.LogError("The text has characters that the charset lacks.");
    return false;
}

bool convertForFile(const XString& text, TextView charset, bool withBom, DataBuffer& out, LogBase& log) {
    if (charset.isNone() || StringBuffer(charset).equalsNoCase("ansi")) return out.appendStr(text);
    const int codePage = charsetNameToCodePageStr(charset);
    if (!EncodingConvert::needsLookAlikes(codePage, text) && text.getConvertedByNameBom(charset, withBom, out))
        return true;
    return charsetLacks(charset, log);
}

}  // namespace

bool XString::writeFile(TextView path, TextView charset, bool withBom, LogBase* log) const {
    LogNull silent;
    DataBuffer data;
    return convertForFile(*this, charset, withBom, data, log ? *log : silent) &&
           FileSys::writeFileDb(path, data, log ? *log : silent);
}

bool XString::writeFileIfModified(TextView path, TextView charset, bool withBom) const {
    LogNull log;
    DataBuffer data, present;
    if (!convertForFile(*this, charset, withBom, data, log)) return false;
    bool known;
    if (FileSys::fileSize64(path, known, log) == data.getSize() && known && present.loadFileUtf8(path, log) &&
        present.equals(data))
        return true;
    return FileSys::writeFileDb(path, data, log);
}

bool XString::saveToFile(const XString& path, const XString& charset, LogBase* log) const {
    LogNull silent;
    int codePage = charsetNameToCodePageStr(charset);
    if (codePage == 0 || codePage == codepage::utf8) return m_utf8.saveToFile(path, log);
    DataBuffer data;
    return !EncodingConvert::needsLookAlikes(codePage, m_utf8) && getConverted(codePage, data) &&
           data.saveToFileUtf8(path, log ? *log : silent);
}

namespace {

bool chooseCharset(_qvCharset& charset, TextView name, LogBase& log) {
    return charset.setByName(name) || (log.LogData("invalidCharsetName", name), false);
}

}  // namespace

bool _qvStringTable::appendFromFile(size_t maxLineLength, TextView charsetName, const XString& path, LogBase& log) {
    _qvCharset charset;
    DataBuffer data;
    if (!chooseCharset(charset, charsetName, log) || !data.loadFileX(path, log)) return false;
    if (maxLineLength < 2) return true;
    // A mark tells that a file is in UTF-16, but zeros in it do not: some logs have one after each line.
    const bool isMarked = data.beginsWith("\xFF\xFE", 2) || data.beginsWith("\xFE\xFF", 2);
    const bool isUtf8 = charset.getCodePage() == codepage::utf8 && !StringBuffer(charsetName).equalsNoCase("ansi");
    XString all;
    isUtf8 && !isMarked ? all.takeUtf8Db(data) : all.setFromEncodedByName(charsetName, data, nullptr);
    std::string_view text = all.view();
    while (!text.empty()) {
        // A line that with its end is longer gives several entries, each of whole characters.
        size_t size = std::min(text.find('\n'), text.size()), next = std::min(size + 1, text.size());
        if (next >= maxLineLength) {
            auto isInside = [&](size_t at) { return at < text.size() && (uint8_t(text[at]) & 0xC0) == 0x80; };
            next = size = std::min(size, maxLineLength - 1);
            while (size > 0 && isInside(size)) --size;
            if (size == 0)
                for (size = next; isInside(size); ++size) continue;
            next = size;
        }
        std::string_view line = text.substr(0, size);
        while (line.ends_with('\r')) line.remove_suffix(1);
        appendStr(true, line);
        text.remove_prefix(std::min(next, text.size()));
    }
    return true;
}

bool _qvStringTable::saveStToFile(TextView charsetName, bool crlf, const XString& path, LogBase& log) const {
    LogContextExitor context(log, "saveStToFile");
    _qvCharset charset;
    StringBuffer text;
    if (!chooseCharset(charset, charsetName, log)) return false;
    toSb(text, crlf);
    if (EncodingConvert::needsLookAlikes(charset.getCodePage(), text) ||
        !text.convertEncoding(codepage::utf8, charset.getCodePage(), &log))
        return charsetLacks(charsetName, log);
    if (text.saveToFile(path, &log)) return true;
    log.LogError("Failed to open output file.");
    return false;
}

}  // namespace quarvel
