#include "PdfFixture.h"
#include "Program.h"
#include "TempFolder.h"
#include "pdf/PdfDocument.h"
#include "pdf/PdfScan.h"

using namespace quarvel;

namespace {

class PdfSyntaxTest : public TempFolder {
protected:
    _qvPdfDict parse(std::string_view text) {
        _qvPdfDict dictionary;
        size_t at = 0;
        EXPECT_TRUE(dictionary.parseDictionary(text, at, log)) << text;
        return dictionary;
    }
    _qvPdf pdf;
};

}  // namespace

TEST_F(PdfSyntaxTest, DecodesStrings) {
    const struct {
        std::string_view token, value;
    } cases[] = {{"(a\\)b(c)\\\\)", "a)b(c)\\"},
                 {"(\\101\\60\\0z\\q)", std::string_view("A0\0zq", 5)},
                 {"(a\\\r\nb\\\nc\\nd)", "abc\nd"},  // a line that goes on, and a line end
                 {"<48 65\n6C6c6>", "Hell`"},
                 {"<>", ""},
                 {"()", ""}};
    for (const auto& [token, value] : cases) {
        DataBuffer out;
        EXPECT_TRUE(decodePdfString(token, out, log)) << token;
        EXPECT_EQ(out.text(), value) << token;
    }
    for (std::string_view token : {"(a", "(a\\", "<41", "a", ""}) {
        DataBuffer out;
        EXPECT_FALSE(decodePdfString(token, out, log)) << token;
    }
    StringBuffer escaped("(");
    escapeLiteralString("(a)\\\n\t\xE4", PdfEscapes::strict, escaped);
    EXPECT_EQ(escaped.view(), "(\\(a\\)\\\\\\n\\t\\344");
}

TEST_F(PdfSyntaxTest, KeepsValuesAsTheyAreWritten) {
    _qvPdfDict dictionary = parse(
        "<< /Type /Page % a comment >>\n/Kids [ 1 0 R null 2 0 R ]/Count "
        "-3/Name/Dir#20R/Text(a>>b)/Sub<</A<41>>>/Count 5 "
        "/Box[-1.5 +2 .5 4.]/Bad[1 /x]/Big 4294967292>>");
    DataBuffer out;
    EXPECT_TRUE(dictionary.dictWriteToDb(out, log));
    EXPECT_EQ(out.text(),
              "<</Type/Page/Kids[ 1 0 R null 2 0 R ]/Count -3/Name/Dir#20R/Text(a>>b)/Sub<</A<41>>>/Count 5"
              "/Box[-1.5 +2 .5 4.]/Bad[1 /x]/Big 4294967292>>");
    EXPECT_EQ(dictionary.getEntryType("/Name"), PdfKind::name);
    EXPECT_EQ(dictionary.getEntryType("/Sub"), PdfKind::dictionary);
    uint32_t number = 7;
    int32_t count = 0;
    EXPECT_TRUE(dictionary.getDictUInt(pdf, "/Count", number, log));
    EXPECT_TRUE(dictionary.getDictInt(pdf, "/Count", count, log));
    EXPECT_EQ(number, 0u);
    EXPECT_EQ(count, -3);
    EXPECT_TRUE(dictionary.getDictInt(pdf, "/Big", count, log));
    EXPECT_EQ(count, -4);
    std::vector<PdfRef> kids;
    EXPECT_TRUE(dictionary.getDictArrayOfRefs(pdf, "/Kids", kids, log));
    EXPECT_EQ(kids, (std::vector<PdfRef>{{1, 0}, {2, 0}}));
    std::vector<double> box;
    EXPECT_TRUE(dictionary.getDictArrayFloatValues("/Box", 4, box, log));
    EXPECT_EQ(box, (std::vector<double>{-1.5, 2, 0.5, 4}));
    std::vector<int64_t> integers;
    EXPECT_FALSE(dictionary.getDictArrayIntValues("/Bad", integers, log));

    const std::string names(2'000'002, '/'), many = "<<" + names + ">>";
    for (std::string_view text : {"<</A 1", "<</A>>", "<<A 1>>", "<</A {>>", "</A 1>", "<</A 1>", many.c_str()}) {
        _qvPdfDict broken;
        size_t at = 0;
        EXPECT_FALSE(broken.parseDictionary(text, at, log)) << text.substr(0, 9);
    }
    std::vector<Ref<_qvPdfIndirectObj3>> elements;
    EXPECT_FALSE(parseDirectArray("[" + names + "]", elements, log));
}

TEST_F(PdfSyntaxTest, AddsToArraysOfReferences) {
    const auto array = pdf.newPdfDataObject(PdfKind::array, "[ ]");
    EXPECT_TRUE(array->appendRefToArray({5, 0}, log));
    EXPECT_EQ(array->value.text(), "[5 0 R]");
    EXPECT_TRUE(array->appendRefToArray({70000, 3}, log));
    EXPECT_EQ(array->value.text(), "[5 0 R 70000 3 R]");
}

// Data may begin with white space of their own, and end without a line end.
TEST_F(PdfSyntaxTest, CutsStreamsExactly) {
    const std::string data = "\n\r \ttea";
    const std::string length = "<</Length 7>>stream";
    DataBuffer file;
    file.appendStr(makePdf({"<</Type/Catalog>>", length + "\n" + data + "endstream",
                            length + "\r\n" + data + "\nendstream", length + "  \n" + data + "\r\nendstream"}));
    ASSERT_TRUE(pdf.initFromMemory(file, log));
    for (uint32_t number : {2, 3, 4}) {
        const auto stream = pdf.fetchPdfObject({number, 0}, log);
        DataBuffer buffer;
        std::span<const uint8_t> found;
        ASSERT_TRUE(stream && stream->decodeStreamData2(pdf, PdfOtherFilters::refuse, buffer, found, log)) << number;
        EXPECT_EQ(std::string(found.begin(), found.end()), data) << number;
    }
}

// A changed stream is packed as the old one was, and one whose filter is not known stays packed.
TEST_F(PdfSyntaxTest, PacksStreamsAsTheyWere) {
    DataBuffer file, out;
    file.appendStr(teaPdf());
    ASSERT_TRUE(pdf.initFromMemory(file, log));
    const std::string data = "green teablack tea";
    const char* const ways[] = {"<</Filter/FlateDecode>>",
                                "<</Filter[/FlateDecode]/DecodeParms[<</Predictor 12/Columns 9>>]>>",
                                "<</Filter/ASCIIHexDecode>>", "<</Filter/FlateDecode/DecodeParms[<</Predictor 12>>]>>"};
    for (const char* way : ways) {
        const auto stream = pdf.newStreamObject({reinterpret_cast<const uint8_t*>(data.data()), data.size()}, false);
        stream->setDictionary(parse(way));
        pdf.objectsToWrite.push_back(stream);
    }
    ASSERT_TRUE(pdf.writeOriginalWithUpdates(out, log));
    write("out.pdf", out.text());
    for (size_t i : {0, 1})
        EXPECT_EQ(runProgram("qpdf " + folder + "out.pdf --filtered-stream-data --show-object=" +
                             std::to_string(pdf.objectsToWrite[i]->ref.number)),
                  data);
    const auto written = pdf.objectsToWrite;
    ASSERT_TRUE(pdf.initFromMemory(out, log));
    for (const auto& stream : written) {
        const auto copy = pdf.fetchPdfObject(stream->ref, log)->cloneToIndirect(pdf, log);
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->value.text(), data);
    }
}
