/*
 * Finds an icon by name and writes it as PDF path operators. findPdfIcon looks it up in a fixed
 * table, and drawPdfIcon chooses the shapes by its name and puts them together with Drawing, which
 * scales them to the icon's height. Shapes gather in one path until fill() paints them, so a
 * colour must be set before the fill, and holes must be in the same path as what they cut. The y
 * axis runs downwards here, so the caller's matrix has to flip it for an upright icon.
 */
#include "pdf/PdfIcons.h"

#include <algorithm>
#include <vector>

#include "core/Ascii.h"
#include "pdf/PdfLayout.h"

namespace quarvel {

namespace {

// The names also steer drawPdfIcon, by the whole name or by its start and end. A new name that
// fits no case there becomes a sheet of paper with a cross.
constexpr PdfIcon icons[] = {{"green-check-green-circle", 88.29, 492, 492},
                             {"application-approved", 92.16, 430, 512},
                             {"application-rejected", 92.16, 430, 512},
                             {"document-accepted", 92.16, 454, 512},
                             {"approved", 73.14, 512, 408},
                             {"blue-check-mark", 82.32, 512, 458},
                             {"green-check-mark", 82.32, 512, 458},
                             {"green-check-grey-circle", 92.1525, 512, 512},
                             {"red-x-grey-circle", 92.1525, 512, 512},
                             {"red-x-red-circle", 92.159, 512, 512},
                             {"rejected", 84.615, 512, 472},
                             {"result-failure", 92.16, 402, 512},
                             {"result-pass", 92.16, 402, 512},
                             {"signature", 80.9625, 512, 450},
                             {"document-check", 92.16, 438, 512},
                             {"document-x", 92.16, 438, 512}};

// A finished path in final units, which does not go through Drawing: its height of 82.32 is the
// one that the table gives for both check marks. The leading blank parts it from the "rg" before
// it.
constexpr char checkMark[] =
    " 0 39.66 m 17.012 39.434 l 23.578 43.223 29.461 48.129 34.523 54.328 c 47.617"
    " 32.617 62.664 14.828 79.199 0 c 92.16 0 l 69.039 25.688 50.168 53.191 35.078"
    " 82.32 c 27.008 65.016 15.719 50.453 0 39.66 c h"
    " 0 39.66 m f*\n";

struct Point {
    double x, y;
};
using Points = std::vector<Point>;

// Draws in hundredths of the icon's height. Holes go round the other way than what they are cut out of, so they are
// holes by either rule of filling.
class Drawing {
public:
    // The width is in the same hundredths as the height. For 430 by 512 it is about 84, and at a
    // height of 92.16 one unit is 0.9216, which makes the icon about 77.4 wide.
    Drawing(const PdfIcon& icon, StringBuffer& out) : m_out(out), m_unit(icon.height / 100) {
        width = 100.0 * icon.aspectWidth / icon.aspectHeight;
    }

    double width;

    void color(TextView rgb) { m_out.append2(rgb, " rg\n"); }
    // Paints all shapes since the last fill. "f" goes by the winding direction, "f*" by the
    // even-odd rule.
    void fill(TextView how = "f") { m_out.append2(how, "\n"); }

    // Outlines are listed clockwise as seen on the page, and a hole is reversed here. A new shape
    // must keep to that, or its holes are filled under "f".
    void polygon(Points points, bool isHole = false) {
        if (isHole) std::ranges::reverse(points);
        for (const Point& point : points) to({point}, &point == &points[0] ? "m" : "l");
        m_out.append("h\n");
    }
    // A shape in a square of 100, moved and scaled
    void shape(Points points, Point at, double size, bool isHole = false) {
        // With the corner at 22 and a size of 56, the point {100, 23} comes to {78, 34.88}.
        for (Point& point : points) point = {at.x + point.x * size / 100, at.y + point.y * size / 100};
        polygon(std::move(points), isHole);
    }
    void check(Point at, double size, bool isHole = false) {
        shape({{0, 56}, {13, 42}, {38, 64}, {86, 10}, {100, 23}, {39, 92}}, at, size, isHole);
    }
    void cross(Point at, double size) {
        shape({{14, 0},
               {50, 36},
               {86, 0},
               {100, 14},
               {64, 50},
               {100, 86},
               {86, 100},
               {50, 64},
               {14, 100},
               {0, 86},
               {36, 50},
               {0, 14}},
              at, size);
    }
    void rectangle(double left, double top, double right, double bottom, bool isHole = false) {
        polygon({{left, top}, {right, top}, {right, bottom}, {left, bottom}}, isHole);
    }
    // The inner rectangle is a hole, so only a border is painted: a top of 8 and a line of 6 leave
    // 14 to 94 open.
    void frame(double top, double line) {
        rectangle(0, top, width, 100);
        rectangle(line, top + line, width - line, 100 - line, true);
    }
    // A sheet of paper with a corner turned down
    void page() {
        const double fold = 25, line = 6;
        polygon({{0, 0}, {width - fold, 0}, {width, fold}, {width, 100}, {0, 100}});
        // The 2 keeps the slanted edge nearly as thick as the others: the two slants are 8 apart
        // along x, which is about 5.7 across, against a line of 6.
        polygon({{line, line},
                 {width - fold - 2, line},
                 {width - line, fold + 2},
                 {width - line, 100 - line},
                 {line, 100 - line}},
                true);
    }
    // Bars 5 high, one every 11: from 34, two of them cover 34 to 39 and 45 to 50.
    void lines(double top, int count, double right) {
        for (int i = 0; i < count; ++i) rectangle(15, top + 11 * i, right, top + 11 * i + 5);
    }
    // Four Bézier curves, one for each quarter; 0.5523 is the usual factor to bring them close to
    // a circle. A negative way runs them in the other direction, for holes. The icons that use it
    // are as wide as high, so a radius of 50 just fits.
    void circle(double radius, bool isHole = false) {
        const double k = 0.5523 * radius, r = radius, x = width / 2, y = 50, way = isHole ? -1 : 1;
        to({{x + r, y}}, "m");
        to({{x + r, y + way * k}, {x + k, y + way * r}, {x, y + way * r}}, "c");
        to({{x - k, y + way * r}, {x - r, y + way * k}, {x - r, y}}, "c");
        to({{x - r, y - way * k}, {x - k, y - way * r}, {x, y - way * r}}, "c");
        to({{x + k, y - way * r}, {x + r, y - way * k}, {x + r, y}}, "c");
        m_out.append("h\n");
    }
    void ring() {
        circle(50);
        circle(43, true);
    }

private:
    // PDF wants the operands before the operator: one point for "m" and "l", three for "c".
    void to(std::initializer_list<Point> points, TextView how) {
        for (const Point& point : points) {
            appendPdfNumbers({point.x * m_unit, point.y * m_unit}, 2, m_out);
            m_out.appendChar(' ');
        }
        m_out.append2(how, "\n");
    }

    StringBuffer& m_out;
    const double m_unit;
};

constexpr char black[] = "0 0 0", green[] = "0.00392157 0.65098 0.00392157", grey[] = "0.235294 0.235294 0.235294";

}  // namespace

// The case of the name does not matter. The result points into the static table, so nobody has to
// free it; it is null for an unknown name.
const PdfIcon* findPdfIcon(TextView name) {
    const auto found = std::ranges::find_if(icons, [name](auto& icon) { return equalIgnoringCase(icon.name, name); });
    return found == std::end(icons) ? nullptr : found;
}

// The fill colour is set without saving the graphics state, so it still holds for what the caller
// writes afterwards.
void drawPdfIcon(const PdfIcon& icon, StringBuffer& out) {
    const std::string_view name = icon.name;
    Drawing drawing(icon, out);
    const double width = drawing.width;
    if (name == "blue-check-mark" || name == "green-check-mark") {
        out.append3(name == "blue-check-mark" ? "0.203922 0.572549 0.964706" : green, " rg", checkMark);
    } else if (name == "green-check-green-circle") {
        drawing.color(green);
        drawing.circle(50);
        // The mark is cut out of the disc, so what lies beneath the icon shows through it.
        drawing.check({22, 22}, 56, true);
        drawing.fill();
    } else if (name == "green-check-grey-circle") {
        drawing.color("0.223529 0.709804 0.290196");
        drawing.check({22, 22}, 56);
        drawing.fill();
        // A second colour needs a path of its own, so the mark has to be filled before the ring
        // begins.
        drawing.color(grey);
        drawing.ring();
        drawing.fill();
    } else if (name == "red-x-grey-circle") {
        drawing.color("1 0 0");
        drawing.polygon({{25, 33}, {33, 25}, {75, 67}, {67, 75}});
        drawing.fill();
        drawing.polygon({{67, 25}, {75, 33}, {33, 75}, {25, 67}});
        drawing.fill();
        drawing.color(grey);
        drawing.ring();
        drawing.fill();
    } else if (name == "red-x-red-circle") {
        drawing.color("1 0.254902 0.254902");
        drawing.ring();
        drawing.cross({27, 27}, 46);
        drawing.fill();
    } else if (name == "approved" || name == "rejected") {
        const bool good = name == "approved";
        drawing.color(good ? "0.227451 0.686275 0.235294" : "0.937255 0.254902 0.211765");
        drawing.frame(0, 8);
        if (good)
            drawing.check({width / 2 - 32, 18}, 64);
        else
            drawing.cross({width / 2 - 30, 20}, 60);
        drawing.fill("f*");
    } else if (name == "signature") {
        // A pen above the line on which somebody signs
        drawing.color(black);
        drawing.polygon({{width - 16, 0}, {width, 16}, {44, 74}, {22, 82}, {30, 60}});
        drawing.polygon({{34, 64}, {40, 70}, {29, 75}}, true);
        drawing.rectangle(0, 92, width, 100);
        drawing.fill("f*");
    } else {
        // Papers of several kinds, with a verdict
        const bool good = name.ends_with("approved") || name.ends_with("accepted") || name.ends_with("pass") ||
                          name.ends_with("check");
        drawing.color(black);
        if (name.starts_with("result")) {
            drawing.frame(8, 6);
            // A tab that sits on the upper edge of the frame, which starts at 8.
            drawing.rectangle(width / 2 - 14, 0, width / 2 + 14, 8);
        } else {
            drawing.page();
        }
        const bool isForm = name.starts_with("application");
        if (isForm) drawing.lines(34, 2, width - 15);
        // Under the two bars of an application, which end at 50, the mark takes 60 to 90. On the
        // other papers it has more room and takes 36 to 80.
        const double size = isForm ? 30 : 44, top = isForm ? 60 : 36;
        if (good)
            drawing.check({(width - size) / 2, top}, size);
        else
            drawing.cross({(width - size) / 2, top}, size);
        drawing.fill(name.starts_with("application") || name == "document-accepted" ? "f*" : "f");
    }
}

}  // namespace quarvel
