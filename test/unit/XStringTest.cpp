#include "core/XString.h"

#include <gtest/gtest.h>

using namespace quarvel;

TEST(XString, ChangesCaseInAllScripts) {
    XString text("Łódź żÓŁTY straße Ñandú ΑΒΓ ǅ");
    text.toUpperCase();
    EXPECT_EQ(text.view(), "ŁÓDŹ ŻÓŁTY STRAßE ÑANDÚ ΑΒΓ Ǆ");
    text.toLowerCase();
    EXPECT_EQ(text.view(), "łódź żółty straße ñandú αβγ ǆ");
    EXPECT_TRUE(XString("ÄBC").equalsIgnoreCaseUtf8("äbc"));
    EXPECT_FALSE(XString("A").equalsIgnoreCaseUtf8("Ä"));
    EXPECT_TRUE(XString("Éa").beginsWithUtf8("é", true));
    EXPECT_TRUE(XString("aÉ").endsWithUtf8("É", true));
}

TEST(XString, ReplacesIgnoringCase) {
    XString text("éÉx éy");
    EXPECT_EQ(text.replaceAllOccurancesUtf8("É", "e", true), 3u);
    EXPECT_EQ(text.view(), "eex ey");
}

TEST(XString, CountsCharactersAsJavaScriptDoes) {
    XString text("a😀é漢z"), cut;
    EXPECT_EQ(text.getNumChars(), 6u);
    EXPECT_EQ(text.indexOfUtf8("漢"), 4);
    text.moveRangeToX(1, 3, cut);
    EXPECT_EQ(cut.view(), "😀é");
    text.shortenNumChars(1);
    EXPECT_EQ(text.view(), "a漢");
    EXPECT_EQ(text.getUtf16View(), u"a漢");
}

TEST(XString, WordsEndWhereLettersOfAnyScriptEnd) {
    XString text("cat, caté żcat cat。");
    EXPECT_EQ(text.replaceWord("cat", "dog"), 2u);
    EXPECT_EQ(text.view(), "dog, caté żcat dog。");
    EXPECT_TRUE(text.containsWord("CATÉ", false));
}

TEST(XString, SkipsByteOrderMarksAndDropsAccents) {
    XString text(
        "\xEF\xBB\xBF"
        "Ångström Œ Őr ő");
    text.removeDiacritics();
    EXPECT_EQ(text.view(), "Angstrom Œ Őr o");
    text.setFromUtf8("\xEF\xBB");
    EXPECT_EQ(text.getSizeUtf8(), 2u);
}
