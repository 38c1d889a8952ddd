#pragma once

#include <vector>

#include "core/StringBuffer.h"
#include "io/SysTime.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

// What is to be seen of a signature: lines of text, with an image beside or behind them. It is given the wishes of the
// application, lays them out, and writes what a page draws. Lengths are points.
class _qvPdfN2 {
public:
    // Wishes
    std::vector<StringBuffer> textLines;  // with placeholders such as "cert_cn"
    bool autoWidth = true, autoHeight = true;
    double fontSize = 12;  // when both are automatic
    bool useMyriadWidths = false;
    enum class Placement { left, right, center };  // of the image, to the text; in the center it is behind it
    bool hasImage = false;
    Placement placement = Placement::left;
    int opacity = 100;      // in percent
    StringBuffer iconName;  // one of the built-in icons, else the image resource Im0
    uint32_t aspectWidth = 0, aspectHeight = 0;

    // The size: the most that the box may have, until it is laid out.
    double boxWidth = 0, boxHeight = 0;

    // Puts values in place of the placeholders, and finds out which letters there are.
    void doTextSubstitutions(const QuarvelSysTime& time, const Certificate& signer, LogBase& log);
    bool isNonAscii() const { return m_isNonAscii; }
    int codePage() const { return m_codePage; }  // of a text that is not ASCII; 0 where no code page has it all

    void doN2Calcs(LogBase& log);

    // The drawings append to the text: the layer with the image, and the one with the text.
    void generateN0Ops(StringBuffer& out, LogBase& log) const;
    void generateN2Ops(StringBuffer& out, LogBase& log) const;

private:
    void replaceMissingLetters(StringBuffer& line, LogBase& log) const;
    void layoutAtFontSize(double size, double height);
    bool isSpaced() const;
    double maxLineWidth(double size) const;
    void appendLine(const StringBuffer& line, StringBuffer& out, LogBase& log) const;

    std::vector<StringBuffer> m_lines;
    bool m_isNonAscii = false;
    int m_codePage = 0;
    double m_lineHeight = 0, m_imageWidth = 0, m_textX = 0, m_textWidth = 0;
};

// Numbers as drawings and rectangles have them, cut to these decimals.
void appendPdfNumbers(std::initializer_list<double> numbers, int decimals, StringBuffer& out);

}  // namespace quarvel
