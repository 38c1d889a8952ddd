/*
 * Lays out the text and image of a signature and writes them as PDF drawing operators. The order
 * of calls matters: doTextSubstitutions fills the lines and chooses one code page for them all,
 * doN2Calcs measures those lines and fixes font size, box and image width, and the two generators
 * only write down what these members hold. Widths are estimated from built-in tables. Measuring
 * and writing must therefore treat letters alike, above all the blanks that some code pages get.
 */
#include "pdf/PdfLayout.h"

#include <algorithm>
#include <functional>

#include "core/LogBase.h"
#include "core/Numbers.h"
#include "io/DateParser.h"
#include "pdf/PdfIcons.h"
#include "text/CharsetNames.h"
#include "text/EncodingConvert.h"
#include "text/UnicodeInfo.h"

namespace quarvel {

namespace {

// Widths of the characters from U+0020 to U+007E. What they are divided by gives parts of the font size.
struct WidthTable {
    // A Helvetica "A" has 25, so at 12 points it is 12 * 25 / 36 = 8.33 points wide.
    double divisor;
    uint8_t usual;  // of every other character
    // The index is the character less 0x20, so the first one is the blank.
    uint8_t widths[95];
};
constexpr WidthTable helvetica{
    36, 21, {15, 12, 13, 21, 21, 33, 25, 8,  13, 13, 15, 23, 11, 13, 11, 16, 21, 21, 21, 21, 21, 21, 21, 21,
             21, 21, 11, 11, 22, 21, 22, 21, 38, 25, 25, 26, 26, 25, 23, 28, 26, 10, 18, 25, 20, 30, 26, 28,
             25, 28, 26, 25, 22, 26, 25, 35, 24, 24, 23, 11, 15, 11, 17, 21, 14, 20, 20, 18, 20, 20, 10, 20,
             20, 8,  8,  18, 8,  30, 20, 20, 20, 20, 12, 18, 10, 20, 18, 26, 18, 18, 18, 9,  10, 9,  21}};
constexpr WidthTable myriad{
    30, 20, {15, 7,  11, 15, 16, 24, 19, 6,  9,  9,  13, 18, 7,  10, 6,  11, 16, 16, 16, 16, 16, 16, 16, 16,
             16, 16, 7,  7,  18, 18, 18, 13, 23, 19, 17, 18, 21, 15, 15, 20, 20, 8,  12, 17, 15, 25, 20, 21,
             16, 21, 17, 15, 15, 20, 17, 26, 18, 17, 17, 9,  11, 9,  18, 16, 10, 15, 17, 14, 17, 15, 9,  17,
             17, 7,  8,  14, 7,  26, 17, 17, 17, 17, 10, 12, 10, 17, 15, 22, 14, 14, 13, 9,  9,  9,  18}};

// Code pages in the order in which their letters decide.
constexpr struct {
    int script, codePage;
} codePages[] = {{UnicodeInfo::turkish, 1254},  {UnicodeInfo::vietnamese, 1258}, {UnicodeInfo::centralEuropean, 1250},
                 {UnicodeInfo::cyrillic, 1251}, {UnicodeInfo::greek, 1253},      {UnicodeInfo::hebrew, 1255},
                 {UnicodeInfo::arabic, 1256},   {UnicodeInfo::baltic, 1257},     {UnicodeInfo::latin1, 1252}};

// The letters from U+00C0 to U+024F and from U+1E00 to U+1EFF without their marks; "?" for those that have no such.
constexpr std::string_view latinBases =
    "AAAAAA?CEEEEIIIIDNOOOOO?OUUUUY??aaaaaa?ceeeeiiiidnooooo?ouuuuy?yAaAaAaCcCcCcCcDdDdEeEeEeEeEeGgGgGgGg"
    "HhHhIiIiIiIiIiIiJjKkkLlLlLlLlLlNnNnNnnNnOoOoOoOoRrRrRrSsSsSsSsTtTtTtUuUuUuUuUuUuWwYyYZzZzZzsb???????"
    "???????A??f????I????????Oo?????????????Uu????Zz??????????????????????AaIiOoUuUuUuUuUu?AaAaAaGgGgKkOo"
    "Oo??j???Gg??NnAaAaOoAaAaEeEeIiIiOoOoRrRrUuUuSsTt??Hh??????AaEeOoOoOoOoYy???j????????????????????????";
// Found by position, like the table above: a character too many or too few would shift all letters
// after it.
constexpr std::string_view moreLatinBases =
    "AaBbBbBbCcDdDdDdDdDdEeEeEeEeEeFfGgHhHhHhHhHhIiIiKkKkKkLlLlLlLlMmMmMmNnNnNnNnOoOoOoOoPpPpRrRrRrRrSsSs"
    "SsSsSsTtTtTtTtUuUuUuUuUuVvVvWwWwWwWwWwXxXxYyZzZzZzhtwyas??S?AaAaAaAaAaAaAaAaAaAaAaAaEeEeEeEeEeEeEeEe"
    "IiIiOoOoOoOoOoOoOoOoOoOoOoOoUuUuUuUuUuUuUuYyYyYyYy??????";

// U+00C9 is 9 places after U+00C0 and gives "E". The lengths of the tables are the limits of the
// ranges, so all else, Greek for instance, gives "?".
char baseLetter(char16_t letter) {
    if (letter >= 0xC0 && letter < 0xC0 + latinBases.size()) return latinBases[letter - 0xC0u];
    if (letter >= 0x1E00 && letter < 0x1E00 + moreLatinBases.size()) return moreLatinBases[letter - 0x1E00u];
    return '?';
}

// Marks of the letter before them, and what is never seen.
bool isNoLetter(char16_t letter) {
    // Combining marks, characters of no width with the marks of direction, and the byte order
    // mark.
    return (letter >= 0x300 && letter <= 0x36F) || (letter >= 0x200B && letter <= 0x200F) || letter == 0xFEFF;
}

}  // namespace

// Always with fixed decimals, since PDF knows no exponents. Blanks stand only between the numbers,
// so callers add those around them. The loop must go by reference: the first number is known by
// its address.
void appendPdfNumbers(std::initializer_list<double> numbers, int decimals, StringBuffer& out) {
    for (const double& number : numbers) {
        if (&number != numbers.begin()) out.appendChar(' ');
        doubleToFixed(number, decimals, out);
    }
}

void _qvPdfN2::doTextSubstitutions(const QuarvelSysTime& time, const Certificate& signer, LogBase& log) {
    LogContextExitor context(log, "doTextSubstitutions");
    // A copy, because toGmtTime changes the time in place and the local one is needed as well.
    QuarvelSysTime utc = time;
    utc.toGmtTime();
    // Makes a writer of UTF-8 into one that fills an XString, which is what the table below takes.
    const auto date = [](auto write) {
        return [write](XString& out) {
            StringBuffer text;
            write(text);
            out.setFromUtf8(text);
        };
    };
    const auto monthFirst = date([&](StringBuffer& out) { _qvDateParser::toPdfDisplayDate1(time, out); });
    const auto subject = [&](const char* part) {
        return [&, part](XString& out) { signer.getSubjectPart(part, out, log); };
    };
    // Tried from top to bottom. No name is part of another; a new one that begins with an older
    // name must stand before it, or the shorter would be replaced within it.
    const std::pair<const char*, std::function<void(XString&)>> placeholders[] = {
        {"current_timestamp_gmt", date([&](StringBuffer& out) { _qvDateParser::toIso8601(utc, false, false, out); })},
        {"current_dt", date([&](StringBuffer& out) { _qvDateParser::toPdfDisplayDate2(time, out); })},
        {"current_datetime", monthFirst},
        {"current_dateTime", monthFirst},
        {"current_timestamp_local", date([&](StringBuffer& out) { _qvDateParser::toIso8601(time, true, false, out); })},
        {"current_rfc822_dt_local", date([&](StringBuffer& out) { _qvDateParser::sysTimeToRfc822(time, out); })},
        {"current_rfc822_dt_gmt", date([&](StringBuffer& out) { _qvDateParser::sysTimeToRfc822(utc, out); })},
        {"cert_san_rfc822name", [&](XString& out) { signer.getSanRfc822Names(out, log); }},
        {"cert_dn", [&](XString& out) { signer.getSubjectDnValues(out, log); }},
        {"cert_cn", subject("CN")},
        {"cert_org_id", subject("2.5.4.97")},
        {"cert_email", subject("E")},
        {"cert_organization", subject("O")},
        {"cert_ou", subject("OU")},
        {"cert_state", subject("S")},
        {"cert_country", subject("C")},
        {"cert_locality", subject("L")},
        {"cert_serial_hex", [&](XString& out) { signer.getSerialNumber(out, log); }},
        {"cert_serial_dec", [&](XString& out) { signer.getSerialDecimal(out, log); }},
        {"cert_thumbprint", [&](XString& out) { signer.getSha1ThumbprintHex(out, log); }},
        {"cert_issuer_cn", [&](XString& out) { signer.getIssuerPart("CN", out, log); }}};

    // Everything starts anew from textLines, which stay as they are, so this may be called again
    // for another signer.
    m_lines.clear();
    m_isNonAscii = false;
    m_codePage = 0;
    XString all;
    for (StringBuffer line : textLines) {
        for (const auto& [name, write] : placeholders) {
            // The certificate is asked only for what the line names.
            if (!line.contains(name)) continue;
            XString value;
            write(value);
            line.replaceAllOccurrences(name, value.view());
        }
        // Tested after the replacing, since a plain "cert_cn" may have become a name with accents.
        m_isNonAscii = m_isNonAscii || !line.is7bit();
        // Collected over all lines, because they share one font and so one code page.
        all.appendUtf8(line);
        m_lines.push_back(std::move(line));
    }
    if (!m_isNonAscii) return;
    UnicodeInfo letters;
    letters.countChars(all.getUtf16View());
    // One letter of a script is enough, and the first script found wins: text with Turkish and
    // Greek letters gets 1254.
    for (const auto& [script, codePage] : codePages) {
        if (letters.getCount(script) == 0) continue;
        m_codePage = codePage;
        break;
    }
    log.LogDataLong("choosingPdfCodePage", m_codePage);
    // Has to wait for the code page, which decides what is missing. Where none was found, 1252 is
    // used.
    for (StringBuffer& line : m_lines) replaceMissingLetters(line, log);
}

// One code page has the letters of few languages. Whoever has others in his name must be able to sign all the same.
void _qvPdfN2::replaceMissingLetters(StringBuffer& line, LogBase& log) const {
    // Tries the conversion on this one letter. A letter that fails is an expected answer here, so
    // nothing is logged.
    const auto has = [&](std::string_view letter) {
        DataBuffer bytes;
        LogNull quiet;
        EncodingConvert().EncConvert(codepage::utf8, m_codePage ? m_codePage : int(codepage::windows1252),
                                     letter.data(), letter.size(), bytes, quiet);
        // A zero byte counts as missing as well, since appendLine would end the line there.
        return !bytes.isEmpty() && bytes.firstByte() != 0;
    };
    const std::string_view text = line.view();
    std::string shown;
    StringBuffer missing;
    for (size_t at = 0, size = 0; at < text.size(); at += size) {
        // Bytes of the form 10xxxxxx continue a UTF-8 letter: C3 A9 is one letter of size 2. The
        // length is checked first, so a letter cut off at the end stays within the text.
        for (size = 1; at + size < text.size() && (uint8_t(text[at + size]) & 0xC0) == 0x80;) ++size;
        const std::string_view letter = text.substr(at, size);
        if (size == 1 || has(letter)) {
            shown += letter;
            continue;
        }
        const XString one(letter);
        // Beyond U+FFFF this is the first half of a surrogate pair. It is in neither table, so the
        // letter becomes a single "?".
        const char16_t unit = one.getUtf16View()[0];
        if (isNoLetter(unit)) continue;
        missing.append(letter);
        // A Polish "Ł" that the code page lacks is shown as "L".
        shown += baseLetter(unit);
    }
    if (missing.isEmpty()) return;
    log.LogInfo("The font of the signature has not all letters of its text.");
    log.LogDataSb("missingLetters", missing);
    line.setString(shown);
}

// In these code pages a blank follows each letter that is not ASCII.
bool _qvPdfN2::isSpaced() const {
    // Asked both when measuring and when writing. If the two differed, the box would not fit its
    // text.
    return m_codePage == 1250 || m_codePage == 1251 || m_codePage == 1253 || m_codePage == 1255 || m_codePage == 1256;
}

// The widest line in points, 0 if there are none. "AB" in Helvetica at 12 points gives 12 * (25 +
// 25) / 36 = 16.67.
double _qvPdfN2::maxLineWidth(double size) const {
    const WidthTable& table = useMyriadWidths ? myriad : helvetica;
    double widest = 0;
    for (const StringBuffer& line : m_lines) {
        XString text(line);
        unsigned sum = 0;
        // The added blanks must be counted before the marks are removed, as afterwards an accented
        // letter may be ASCII and no longer be recognized.
        if (isSpaced())
            for (const char16_t c : text.getUtf16View()) sum += c >= 0x80 ? table.widths[0] : 0;
        text.removeDiacritics();
        for (const char16_t c : text.getUtf16View())
            sum += c >= 0x20 && c <= 0x7E ? table.widths[c - 0x20] : table.usual;
        widest = std::max(widest, size * sum / table.divisor);
    }
    return widest;
}

// Writes the width that is needed into boxWidth, over any limit that stood there. Sizes below 1
// are measured as 1.
void _qvPdfN2::layoutAtFontSize(double size, double height) {
    boxWidth = maxLineWidth(std::max(size, 1.0));
    m_textX = 0;
    if (!hasImage) {
        m_textWidth = boxWidth;
        return;
    }
    // Keeps a missing aspect of 0 from being a divisor below.
    aspectWidth = std::max(aspectWidth, 10u);
    aspectHeight = std::max(aspectHeight, 10u);
    // An image of 200 by 100 beside a height of 50 becomes 100 wide. The limits keep extreme
    // shapes from taking up the box.
    m_imageWidth = std::clamp(double(aspectWidth) / aspectHeight, 0.1, 5.0) * height;
    // With 80 points of text and 40 of image, the box is 125 wide with 5 between them. On the
    // left, the image moves the text to 45; in the center it lies behind and adds nothing.
    if (placement != Placement::center) boxWidth += 5 + m_imageWidth;
    if (placement == Placement::left) m_textX = m_imageWidth + 5;
    m_textWidth = placement == Placement::right ? boxWidth - m_imageWidth - 5 : boxWidth - m_textX;
}

void _qvPdfN2::doN2Calcs(LogBase& log) {
    LogContextExitor context(log, "doN2Calcs");
    const auto lines = double(m_lines.size());
    // Three lines at 10 points need 36, and 2.5 below them: 38.5.
    const auto heightAt = [lines](double size) { return lines * 1.2 * size + 0.25 * size; };
    if (autoWidth && autoHeight) {
        fontSize = std::max(fontSize, 1.0);
        m_lineHeight = fontSize * 1.2;
        boxHeight = lines * m_lineHeight + fontSize * 0.25;
        layoutAtFontSize(fontSize, boxHeight);
        return;
    }
    // The box is as large as the text may become. Where its width is too small, the text shrinks: in steps of a
    // twentieth, and then back in steps of a hundredth.
    const double widest = boxWidth, largest = boxHeight / (lines * 1.2 + 0.25);
    layoutAtFontSize(largest, boxHeight);
    fontSize = largest;
    m_lineHeight = fontSize * 1.2;
    // The text fits at full height. The box keeps that height and is as wide as its content.
    if (widest >= boxWidth) return;
    // Each try also sets the members, so the last size tried is the one that stays, whether it
    // fits or not.
    const auto fits = [&](double size) {
        layoutAtFontSize(size, heightAt(size));
        fontSize = size;
        return widest >= boxWidth;
    };
    int step = 1;
    while (step <= 20 && !fits(largest - step * largest / 20)) ++step;
    if (step > 20) {
        // The twentieth step was size 0, which cannot stay. The nineteenth, a twentieth of the
        // largest, is laid out again even though it is too wide.
        fits(largest - 19 * largest / 20);
    } else {
        // Begins two steps above the size that fitted. With 20 as the largest and 15 fitting at
        // step 5, it goes from 17 down by 0.2, and the tenth try is 15 again.
        const double start = step <= 2 ? largest : largest - (step - 2) * largest / 20;
        for (int fine = 1; fine <= 10 && !fits(start - fine * largest / 100);) ++fine;
    }
    // In a high box the steps are too large for small letters. The width grows evenly with their size.
    if (fontSize < largest / 10) {
        // Two measurements give the straight line. Widths of 30 at 1 point and 55 at 2 points,
        // with 130 allowed, give 1 + 100 / 25 = 5 points.
        layoutAtFontSize(1, heightAt(1));
        const double smallest = boxWidth;
        layoutAtFontSize(2, heightAt(2));
        fits(std::max(1 + (widest - smallest) / (boxWidth - smallest), 1.0));
    }
    // The box shrinks to the height of the size found.
    m_lineHeight = fontSize * 1.2;
    boxHeight = lines * m_lineHeight + fontSize * 0.25;
}

void _qvPdfN2::generateN2Ops(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "generateN2Ops");
    if (m_lines.empty()) return;
    out.append("q ");
    // The text is clipped to its own part of the box, so that it cannot run over an image beside
    // it.
    if (hasImage) {
        appendPdfNumbers({m_textX}, 2, out);
        out.append(" 0 ");
        appendPdfNumbers({m_textWidth}, 2, out);
    } else {
        out.append("0 0 ");
        appendPdfNumbers({boxWidth}, 2, out);
    }
    out.appendChar(' ');
    appendPdfNumbers({boxHeight}, 2, out);
    // "W n" makes the rectangle the clipping path without painting it.
    out.append(" re W n BT\n/T1_0 ");
    appendPdfNumbers({fontSize}, 2, out);
    out.append(" Tf\n0 g\n");
    for (const StringBuffer& line : m_lines) {
        // Td counts from the start of the line before, so only the first line gets a position
        // within the box. With a height of 38.5 and lines of 12, the baselines are at 26.5, 14.5
        // and 2.5.
        if (&line != &m_lines[0]) {
            out.append("0 ");
            appendPdfNumbers({-m_lineHeight}, 2, out);
        } else {
            if (hasImage)
                appendPdfNumbers({m_textX}, 2, out);
            else
                out.appendChar('0');
            out.appendChar(' ');
            appendPdfNumbers({boxHeight - m_lineHeight}, 2, out);
        }
        out.append(" Td\n(");
        appendLine(line, out, log);
        out.append(") Tj\n");
    }
    out.append("ET\nQ\n");
    if (log.isVerbose()) log.LogDataSb("n2_ops", out);
}

void _qvPdfN2::appendLine(const StringBuffer& line, StringBuffer& out, LogBase& log) const {
    DataBuffer bytes;
    // The same choice of code page as in replaceMissingLetters, or letters tested there could be
    // lost here.
    if (m_isNonAscii)
        EncodingConvert().EncConvert(codepage::utf8, m_codePage ? m_codePage : int(codepage::windows1252),
                                     line.getString(), line.getSize(), bytes, log);
    else
        bytes.appendSb(line);
    for (const uint8_t byte : std::as_const(bytes).bytes()) {
        if (byte == 0) break;
        // Each character stands at the same place in both strings. Unescaped, a parenthesis or
        // backslash in a name could end the PDF string or change it.
        constexpr std::string_view special = "\\()\n\r\t", escaped = "\\()nrt";
        if (const size_t at = special.find(char(byte)); at != std::string_view::npos)
            out.appendChar2('\\', uint8_t(escaped[at]));
        else
            out.appendChar(byte);
        if (isSpaced() && byte >= 0x80) out.appendChar(' ');
    }
}

// Needs the sizes from doN2Calcs. Without an image only a PDF comment is written, which draws
// nothing.
void _qvPdfN2::generateN0Ops(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "generateN0Ops");
    if (!hasImage) {
        out.append("% DSBlank\n");
        return;
    }
    // The picture is 2 points lower than the box. An image behind the text may be wider than the
    // box, so the room is held at 0 or more.
    const double height = boxHeight - 2, room = std::max(boxWidth - m_imageWidth, 0.0);
    const double left = placement == Placement::left ? 0 : placement == Placement::right ? room : room / 2;
    const auto offset = [&] {
        if (placement == Placement::left)
            out.appendChar('0');
        else
            appendPdfNumbers({left}, 2, out);
    };
    out.append("q\n");
    offset();
    out.append(" 0 ");
    appendPdfNumbers({m_imageWidth, boxHeight}, 2, out);
    out.append(" re\nW* n\nq\n");
    const PdfIcon* const icon = findPdfIcon(iconName);
    // Icons have units of their own, while an image fills a square of 1 by 1 and needs its full
    // width as the scale. An icon's y axis points down, so it is flipped and moved up: in a box 52
    // high, an icon of height 100 is scaled by 0.5, and its upper edge comes to 50.
    const double scale = icon ? height / icon->height : double(aspectWidth) / aspectHeight * height;
    appendPdfNumbers({scale}, 2, out);
    out.append(icon ? " 0 0 -" : " 0 0 ");
    appendPdfNumbers({icon ? scale : height}, 2, out);
    out.appendChar(' ');
    offset();
    out.appendChar(' ');
    if (icon)
        appendPdfNumbers({height}, 2, out);
    else
        out.appendChar('0');
    out.append(" cm\n");
    // The state GS0 must be among the resources only when this is written. The inner Q ends its
    // effect.
    if (opacity < 100) out.append("/GS0 gs\n");
    if (icon)
        drawPdfIcon(*icon, out);
    else
        out.append("/Im0 Do\n");
    out.append("Q\nQ\n");
}

}  // namespace quarvel
