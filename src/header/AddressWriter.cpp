// Writes e-mail addresses as header fields hold them.

#include <algorithm>

#include "core/LogBase.h"
#include "header/EmailAddress.h"
#include "header/HeaderCodePage.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

// Names come from outside: no character of theirs may end the quotes or the line.
void appendQuoted(std::string_view name, StringBuffer& out) {
    // Escapes quotes and backslashes only. Line breaks would pass through, so a caller must rule
    // them out first, as emitOneAsMimeField does with its test for a plain name.
    out.appendChar('"');
    for (char c : name) {
        if (c == '"' || c == '\\') out.appendChar('\\');
        out.appendChar(uint8_t(c));
    }
    out.appendChar('"');
}

bool isLineControl(char c) { return c == '\r' || c == '\n' || c == 0; }

// Drops CR, LF and NUL without a substitute: "a\r\nb" comes out as "ab".
void appendOnOneLine(std::string_view text, StringBuffer& out) {
    for (char c : text)
        if (!isLineControl(c)) out.appendChar(uint8_t(c));
}

// Long ones in several words, between which a line may break
void appendEncodedName(const StringBuffer& name, int codePage, bool useQ, StringBuffer& out, LogBase& log) {
    DataBuffer converted;
    StringBuffer charset;
    // This may change the code page, so the charset is named afterwards, from the one really used.
    codePage = codePageOfWords(codePage, name);
    // A code page without a charset name and a conversion that loses characters both end in UTF-8,
    // which the name is in already.
    if (!codePageToCharsetName(codePage, charset) || !EncodingConvert::convertWithoutLoss(codePage, name, converted)) {
        codePage = codepage::utf8;
        charset.setString("utf-8");
        converted.clear();
        converted.appendSb(name);
    }
    ContentCoding coding;
    coding.qAlsoEncoded = ContentCoding::addressSpecials;
    if (useQ || name.is7bit())
        coding.encodeRfc2047QFolded(converted.getData(), converted.getSize(), true, codePage, charset, out, log);
    else
        coding.encodeRfc2047BFolded(converted.getData(), converted.getSize(), true, codePage, charset, out, log);
}

}  // namespace

bool readsWellAsQ(int codePage) {
    constexpr int others[] = {932, 936, 949, 950, 874, 1361, 52936, 1200, 1201, 28596, 1256, 20866, 21866};
    // 1252 passes; 51932 fails by the range, 932 by the list; 65001 lies above the range and
    // passes.
    return (codePage < 50001 || codePage > 64999) &&
           std::find(std::begin(others), std::end(others), codePage) == std::end(others);
}

bool _qvEmailAddress::emitOneAsMimeField(StringBuffer& out, const Form& form, LogBase& log) const {
    if (displayName.isEmpty()) {
        appendOnOneLine(address.view(), out);
        return true;
    }
    StringBuffer name(displayName.getUtf8Sb());
    // As it came; in quotes nobody would decode it, nor where other text touches it.
    size_t words = ContentCoding::encodedWordsAtStart(name.view());
    // Encoded words must fill the whole name. "=?utf-8?Q?a?= b" fails here and is decoded next, to
    // be quoted or encoded again as one text.
    bool inWords = words != 0 && words == name.getSize() && name.is7bit();
    if (!inWords && form.encodeNames && name.contains("=?")) ContentCoding::QB_DecodeToUtf8(name, log);
    constexpr size_t longestPlain = 500;  // one in quotes stands on one line
    // Measured after the decoding, which can change both the length and the characters.
    const bool plain = name.is7bit() && !name.containsAnyOf("\t\r\n"), isLong = name.getSize() > longestPlain;
    // 501 plain characters are encoded too, because encoded words can be folded. Length alone
    // doesn't force this on a name already in words.
    if ((!plain || (isLong && !inWords)) && form.encodeNames) {
        appendEncodedName(name, form.codePage ? form.codePage : codepage::utf8, form.useQ, out, log);
    } else if (inWords) {
        // RFC 2047 wants white space between neighbouring encoded words.
        name.replaceAllOccurrences("?==?", "?= =?");
        StringBuffer line;
        appendOnOneLine(name.view(), line);
        // The breaks must go in after appendOnOneLine, which would remove them.
        if (isLong) line.replaceAllOccurrences("?= =?", "?=\r\n =?");
        out.appendSb(line);
    } else if (plain && form.quoteNames && !address.isEmpty() && name.containsAnyOf(" ()<>@,;:\\\".[]")) {
        appendQuoted(name.view(), out);
    } else {
        // Also for names with no address after them and those the form keeps from being quoted or
        // encoded; they may still hold line breaks, which go here.
        appendOnOneLine(name.view(), out);
    }
    if (!address.isEmpty()) {
        out.append(" <");
        appendOnOneLine(address.view(), out);
        out.appendChar('>');
    }
    return true;
}

void _qvEmailAddress::emitAsMimeField(const List& list, StringBuffer& out, const Form& form, LogBase& log) {
    LogContextExitor context(log, "emitAsMimeField");
    constexpr size_t longestLine = 68;
    size_t column = 0;
    StringBuffer text;
    bool isFirst = true;
    for (auto& item : list) {
        text.weakClear();
        item->emitOneAsMimeField(text, form, log);
        // An item without any text gets no comma either.
        if (text.isWhitespaceOnly()) continue;
        size_t size = text.getSize();
        // With items of 30 characters, the second fits (32 + 30 = 62), and the third (64 + 30 =
        // 94) begins a new line. Items are not split here, so a longer one simply has a line to
        // itself.
        if (!isFirst && column + size > longestLine) {
            out.append(",\r\n ");
            column = 0;
        } else if (!isFirst) {
            out.append(", ");
        }
        out.appendSb(text);
        column += size + 2;
        isFirst = false;
    }
}

}  // namespace quarvel
