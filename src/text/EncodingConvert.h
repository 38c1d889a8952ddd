#pragma once

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "text/CharsetNames.h"

namespace quarvel {

// Converts bytes from one charset to another. What is converted is appended.
//
// Two answers are to be told apart. The result says whether the conversion as a whole worked: it is false where a
// charset has no converter and where a character is missing in the target. hadErrors() says whether anything was
// dropped or replaced, bytes that the source charset doesn't define included.
class EncodingConvert {
public:
    // What is written for a character that cannot be converted.
    enum ErrorAction {
        drop = 0,
        writeErrorBytes = 1,
        writeReference = 2,    // "&#xE9;"; for bytes that mean nothing, their hexadecimal digits
        convertElsewhere = 6,  // to the alternate code page
        keepBytes = 7,         // as they were in the source
        widenByte = 8,         // an undefined byte and a zero byte
    };

    void setErrorAction(int action) { m_errorAction = action; }
    void setAltToCodePage(int codePage) { m_altToCodePage = codePage; }
    void setErrorBytes(const void* bytes, int count);
    bool hadErrors() const { return m_hadErrors; }
    // What comes next goes on with a text: a byte-order mark in it is a character, "%PDF-1" no document.
    void setContinues() { m_continues = true; }

    bool EncConvert(int fromCodePage, int toCodePage, const void* bytes, size_t count, DataBuffer& out, LogBase& log);
    // Whether there is a converter at all.
    static bool canConvert(int fromCodePage, int toCodePage);
    // The same, with the target's byte-order mark in front.
    bool EncConvertWithBom(int fromCodePage, int toCodePage, const void* bytes, size_t count, DataBuffer& out,
                           LogBase& log);
    // Bytes without a label: what is valid UTF-8 is UTF-8, anything else code page 1252.
    bool convertFromAnsi(int toCodePage, const void* bytes, size_t count, DataBuffer& out, LogBase& log);
    bool convertToAnsi(int fromCodePage, const void* bytes, size_t count, DataBuffer& out, LogBase& log);
    // Whole UTF-8 text or none of it: false where the code page would need look-alikes for some characters.
    static bool convertWithoutLoss(int toCodePage, TextView utf8, DataBuffer& out);
    // Whether the code page would take another character for one of these: "e" for "\u00E9". What only looks different
    // by convention counts as the same: the no-break space and a blank, the yen sign and 5C in Japanese.
    static bool needsLookAlikes(int toCodePage, TextView utf8);
    // By name; an unknown one is taken as UTF-8.
    bool convertFromCharsetName(TextView fromCharset, int toCodePage, const void* bytes, size_t count, DataBuffer& out,
                                LogBase& log);
    bool convertFromCharsetSb(const StringBuffer& fromCharset, int toCodePage, const void* bytes, size_t count,
                              DataBuffer& out, LogBase& log) {
        return convertFromCharsetName(fromCharset, toCodePage, bytes, count, out, log);
    }
    bool convertToCharsetName(int fromCodePage, TextView toCharset, const void* bytes, size_t count, DataBuffer& out,
                              LogBase& log);
    bool convertToCharsetSb(int fromCodePage, const StringBuffer& toCharset, const void* bytes, size_t count,
                            DataBuffer& out, LogBase& log) {
        return convertToCharsetName(fromCodePage, toCharset, bytes, count, out, log);
    }
    bool convertToCharsetSbWithBom(int fromCodePage, const StringBuffer& toCharset, const void* bytes, size_t count,
                                   DataBuffer& out, LogBase& log);

private:
    using Bytes = std::span<const uint8_t>;
    class Errors;

    bool convert(int from, int to, Bytes bytes, DataBuffer& out, LogBase& log);
    template <class Reader>
    bool write(Reader reader, int to, Errors& errors, DataBuffer& out);
    template <class Reader, class Writer>
    bool run(Reader reader, Writer writer, Errors& errors, DataBuffer& out);

    int m_errorAction = drop;
    int m_altToCodePage = 0;
    DataBuffer m_errorBytes;
    bool m_hadErrors = false;
    bool m_continues = false;
};

}  // namespace quarvel
