#include <gtest/gtest.h>

#include "TestCertificate.h"
#include "core/LogBase.h"
#include "pdf/PdfLayout.h"

using namespace quarvel;

namespace {

class PdfLayoutTest : public testing::Test {
protected:
    std::string textLayer(std::vector<StringBuffer> lines) {
        look.textLines = std::move(lines);
        look.doTextSubstitutions(time, *signer, log);
        look.doN2Calcs(log);
        StringBuffer out;
        look.generateN2Ops(out, log);
        return std::string(out.view());
    }
    LogNull log;
    QuarvelSysTime time = QuarvelSysTime::fromUnixSeconds(1630570830);
    Ref<Certificate> signer =
        Certificate::createFromDer(TestCertificate{.subject = "CN=Test Client"}.der().bytes(), log);
    _qvPdfN2 look;
};

}  // namespace

TEST_F(PdfLayoutTest, PutsLinesBelowEachOther) {
    EXPECT_EQ(textLayer({"A", "B"}),
              "q 0 0 8.33 31.79 re W n BT\n/T1_0 12.00 Tf\n0 g\n0 17.39 Td\n(A) Tj\n0 -14.39 Td\n(B) Tj\nET\nQ\n");
}

TEST_F(PdfLayoutTest, TakesNoMoreThanItsBox) {
    look.autoWidth = look.autoHeight = false;
    for (const auto& [width, height] : {std::pair(200.0, 50.0), {60.0, 50.0}, {20.0, 300.0}, {60.0, 792.0}}) {
        look.boxWidth = width;
        look.boxHeight = height;
        textLayer({"Two lines", "of text"});
        EXPECT_LE(look.boxWidth, width + 0.01);
        EXPECT_LE(look.boxHeight, height + 0.01);
        EXPECT_GT(look.fontSize, 1);
    }
}

TEST_F(PdfLayoutTest, WritesLettersInTheirCodePage) {
    const struct {
        const char* text;
        int codePage;
        const char* written;
    } cases[] = {{"cert_cn (\\)", 0, "(Test Client \\(\\\\\\)) Tj"},
                 {"é", 1252, "(\xE9) Tj"},
                 {"Чай", 1251, "(\xD7 \xE0 \xE9 ) Tj"},
                 {"Rīga Šiauliai, Nguyễn, 日", 1258, "(Riga Siauliai, Nguyen, ?) Tj"},
                 {"τσάι", 1253, "(\xF4 \xF3 \xDC \xE9 ) Tj"}};
    for (const auto& [text, codePage, written] : cases) {
        const std::string layer = textLayer({text});
        EXPECT_EQ(look.codePage(), codePage) << text;
        EXPECT_NE(layer.find(written), std::string::npos) << text << layer;
    }
}
