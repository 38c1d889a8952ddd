#include "pdf/PdfDocument.h"

#include <map>

#include "Program.h"
#include "TempFolder.h"

using namespace quarvel;

namespace {

// A file with these objects, numbered from 1. The first is the catalog, the second has what is told about the document.
std::string makePdf(const std::vector<std::string>& objects, const std::string& trailer = "") {
    std::string file = "%PDF-1.4\n", xref = "0000000000 65535 f \n";
    for (size_t i = 0; i < objects.size(); ++i) {
        char line[32];
        std::snprintf(line, sizeof line, "%010zu 00000 n \n", file.size());
        xref += line;
        file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const std::string size = std::to_string(objects.size() + 1), start = std::to_string(file.size());
    return file + "xref\n0 " + size + "\n" + xref + "trailer\n<</Size " + size + "/Root 1 0 R/Info 2 0 R" + trailer +
           ">>\nstartxref\n" + start + "\n%%EOF\n";
}

std::string stream(const std::string& data, const std::string& entries = "") {
    return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

std::string page(const std::string& parent, const std::string& contents) {
    return "<</Type/Page/Parent " + parent + "/MediaBox[0 0 300 200]/Resources<</Font<</F1 4 0 R>>>>/Contents " +
           contents + ">>";
}

const std::string metadata = "<x:xmpmeta xmlns:x='adobe:ns:meta/'><a>Tea & more</a></x:xmpmeta>";

// Three pages, one of them in a branch.
std::string teaPdf() {
    const auto text = [](const char* line) {
        return stream("BT /F1 12 Tf 20 100 Td (" + std::string(line) + ") Tj ET");
    };
    return makePdf({"<</Type/Catalog/Pages 3 0 R/Metadata 12 0 R>>",
                    "<</Title(Tea \\(green\\) \\344)/Author<FEFF005A006F00EB>/Odd[(one)(two)]>>",
                    "<</Type/Pages/Count 3/Kids[5 0 R 6 0 R]>>", "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
                    page("3 0 R", "9 0 R"), "<</Type/Pages/Parent 3 0 R/Count 2/Kids[7 0 R 8 0 R]>>",
                    page("6 0 R", "10 0 R"), page("6 0 R", "11 0 R"), text("first leaf"), text("second leaf"),
                    text("third leaf"), stream(metadata, "/Type/Metadata/Subtype/XML")},
                   "/ID[<00112233445566778899AABBCCDDEEFF><00112233445566778899AABBCCDDEEFF>]");
}

class PdfDocumentTest : public TempFolder {
protected:
    bool load(const std::string& file) {
        DataBuffer bytes;
        bytes.appendStr(file);
        return pdf.initFromMemory(bytes, log);
    }
    // What qpdf makes of the document
    std::string changed(const std::string& options) {
        write("in.pdf", teaPdf());
        runProgram("qpdf --allow-weak-crypto " + options + " " + folder + "in.pdf " + folder + "changed.pdf");
        return read("changed.pdf");
    }
    std::string contentOf(int page) {
        const auto object = pdf.getPageObject(page, log);
        const auto* dictionary = object ? object->loadDictionary(pdf, log) : nullptr;
        const auto contents = dictionary ? dictionary->getKeyObj(pdf, "/Contents", log) : nullptr;
        DataBuffer buffer;
        std::span<const uint8_t> data;
        if (!contents || !contents->decodeStreamData2(pdf, PdfOtherFilters::refuse, buffer, data, log)) return "";
        return {data.begin(), data.end()};
    }
    std::string title() {
        _qvPdfDict info;
        DataBuffer title;
        return pdf.getTrailerDictionary("/Info", info, log) && info.getDictString("/Title", title, log)
                   ? std::string(title.text())
                   : "";
    }
    // Writes and lets others judge: no complaint, and nothing missing
    void expectSound(const DataBuffer& out, const std::string& title, const std::string& what) {
        write("out.pdf", out.text());
        const std::string path = folder + "out.pdf";
        const std::string check = runProgram("qpdf --check " + path + " 2>&1");
        EXPECT_NE(check.find("No syntax or stream encoding errors found"), std::string::npos) << what << check;
        EXPECT_EQ(check.find("WARNING"), std::string::npos) << what << check;
        const std::string text = runProgram("pdftotext " + path + " -");
        for (const char* line : {"first leaf", "second leaf", "third leaf"})
            EXPECT_NE(text.find(line), std::string::npos) << what << line;
        const std::string info = runProgram("pdfinfo " + path);
        for (const std::string& line : {title, std::string("Zoë"), std::string("Pages:           3")})
            EXPECT_NE(info.find(line), std::string::npos) << what << info;
        // Not every reader knows of metadata that are plain in an encrypted document.
        runProgram("qpdf --decrypt " + path + " " + folder + "plain.pdf");
        EXPECT_EQ(runProgram("pdfinfo -meta " + folder + "plain.pdf"), metadata + "\n") << what;
    }

    _qvPdf pdf;
};

}  // namespace

// What other programs write is read, and they read what is changed in it.
TEST_F(PdfDocumentTest, ReadsAndWritesWithOthers) {
    const std::string variants[] = {
        "--object-streams=disable",
        "--object-streams=generate",
        "--linearize",
        "--linearize --object-streams=generate",
        "--encrypt '' owner 40 --",
        "--encrypt '' owner 128 --use-aes=n --",
        "--encrypt '' owner 128 --use-aes=y --",
        "--encrypt '' owner 128 --use-aes=y --cleartext-metadata -- --object-streams=generate",
        "--encrypt '' owner 256 --",
        "--encrypt '' owner 256 --cleartext-metadata -- --object-streams=generate"};
    for (const std::string& options : variants) {
        ASSERT_TRUE(load(changed(options))) << options;
        EXPECT_EQ(pdf.getNumPages(log), 3u) << options;
        EXPECT_EQ(contentOf(2), "BT /F1 12 Tf 20 100 Td (third leaf) Tj ET") << options;
        EXPECT_EQ(title(), "Tea (green) \xE4") << options;

        const auto info = pdf.getTrailerIndirectObject("/Info", log)->cloneToIndirect(pdf, log);
        info->loadDictionary(pdf, log)->setEntryText("/Title", "(Tea \\(black\\))");
        const auto leaf = pdf.newStreamObject(pdf.fileBytes(), true);
        info->loadDictionary(pdf, log)->setEntryText("/Leaf", leaf->ref.text());
        pdf.objectsToWrite = {info, leaf};
        DataBuffer update, rewritten;
        EXPECT_TRUE(pdf.writeOriginalWithUpdates(update, log));
        EXPECT_TRUE(update.text().starts_with(pdf.fileText()));
        EXPECT_TRUE(pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::stream, rewritten, log));
        EXPECT_FALSE(rewritten.text().starts_with(pdf.fileText()));
        expectSound(update, "Tea (black)", options + " update ");
        expectSound(rewritten, "Tea (black)", options + " rewrite ");
        // And once more with what was written.
        ASSERT_TRUE(pdf.initFromMemory(rewritten, log)) << options;
        EXPECT_EQ(title(), "Tea (black)") << options;
        EXPECT_EQ(contentOf(0), "BT /F1 12 Tf 20 100 Td (first leaf) Tj ET") << options;
    }
}
