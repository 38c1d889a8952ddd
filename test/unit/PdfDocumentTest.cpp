#include "pdf/PdfDocument.h"

#include <ctime>
#include <random>

#include "PdfFixture.h"
#include "Program.h"
#include "TempFolder.h"

using namespace quarvel;

namespace {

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
        EXPECT_EQ(runProgram("pdfinfo -meta " + folder + "plain.pdf"), teaMetadata + "\n") << what;
    }

    // Asks every object for everything.
    void fetchAll(uint32_t numbers) {
        for (uint32_t number = 0; number < numbers; ++number) {
            const auto object = pdf.fetchPdfObject({number, 0}, log);
            if (!object) continue;
            if (const auto* dictionary = object->loadDictionary(pdf, log))
                for (const auto& entry : dictionary->entries()) {
                    std::vector<PdfRef> refs;
                    std::vector<double> numbers;
                    dictionary->getDictArrayOfRefs(pdf, entry.key, refs, log);
                    dictionary->getDictArrayFloatValues(entry.key, 4, numbers, log);
                    dictionary->getKeyObj(pdf, entry.key, log);
                }
            const auto copy = object->cloneToIndirect(pdf, log);
            DataBuffer out;
            if (copy) copy->writeToDb3(pdf, _qvPdfIndirectObj3::Form::object, out, log);
        }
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
        EXPECT_EQ(contentOf(2), "BT /F1 12 Tf 20 100 Td (third leaf) Tj ( endobj ) Tj ET") << options;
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

// Word processors save files with a table for old readers, which calls free what only new readers find.
TEST_F(PdfDocumentTest, KeepsWhatATableHides) {
    const std::string place = "0000000000";
    std::string file = makePdf({"<</Type/Catalog/Pages 3 0 R/Hidden 5 0 R>>", "<<>>", "<</Type/Pages/Count 0/Kids[]>>",
                                pdfStream("5 0 (green tea)", "/Type/ObjStm/N 1/First 4"), "null",
                                pdfStream(std::string("\2\0\4\0", 4), "/Type/XRef/Size 6/Index[5 1]/W[1 2 1]")},
                               "/XRefStm " + place);
    std::string hidden = std::to_string(file.find("6 0 obj"));
    file.replace(file.find(place, file.find("/XRefStm")), 10, std::string(10 - hidden.size(), '0') + hidden);
    const size_t entry = file.find("xref\n0 7\n") + 9 + 5 * 20;
    file.replace(entry, 18, "0000000000 00000 f");

    ASSERT_TRUE(load(file));
    DataBuffer value, out;
    ASSERT_TRUE(pdf.fetchPdfObject({5, 0}, log));
    EXPECT_TRUE(pdf.fetchPdfObject({5, 0}, log)->getStringValue(pdf, value, log));
    EXPECT_EQ(value.text(), "green tea");
    for (const bool rewrites : {false, true}) {
        pdf.objectsToWrite = {pdf.newPdfDataObject(PdfKind::string, "(new)")};
        ASSERT_TRUE(rewrites ? pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::likeDocument, out, log)
                             : pdf.writeOriginalWithUpdates(out, log));
        EXPECT_EQ(out.text().starts_with(file), !rewrites);
        write("out.pdf", out.text());
        EXPECT_EQ(runProgram("qpdf --show-object=5 " + folder + "out.pdf"), "(green tea)\n") << rewrites;
        EXPECT_EQ(out.text().find("/XRefStm", file.size()), std::string_view::npos);
    }
    // In a damaged file, another object stands there.
    file.replace(file.find("5 0 (green"), 1, "1");
    ASSERT_TRUE(load(file));
    EXPECT_FALSE(pdf.fetchPdfObject({5, 0}, log));
}

// A program that updates a file need not write its cross-references as the last one did.
TEST_F(PdfDocumentTest, FollowsTablesAndStreamsInTurn) {
    ASSERT_TRUE(load(changed("--object-streams=generate")));
    DataBuffer rootText;
    ASSERT_TRUE(pdf.getTrailerEntryRawData("/Root", rootText, log));
    const std::string root = "/Root " + std::string(rootText.text()) + "/Prev ";
    std::string file(pdf.fileText());
    const auto start = [&file] { return std::to_string(std::stoul(file.substr(file.rfind("startxref") + 9))); };
    const auto end = [](size_t at) { return "startxref\n" + std::to_string(at) + "\n%%EOF\n"; };

    std::string previous = start();
    size_t object = file.size(), xref = object + 30;
    char line[32];
    std::snprintf(line, sizeof line, "%010zu 00000 n \n", object);
    std::string added = "90 0 obj\n(table)\nendobj\n";
    added.resize(30, ' ');
    file += added + "xref\n90 1\n" + line + "trailer<</Size 91" + root + previous + ">>\n" + end(xref);

    previous = start();
    object = file.size();
    std::string row = {1, char(object >> 8), char(object), 0};
    file += "91 0 obj\n(stream)\nendobj\n";
    xref = file.size();
    file += "92 0 obj\n" + pdfStream(row, "/Type/XRef/Size 93/Index[91 1]/W[1 2 1]" + root + previous) + "\nendobj\n" +
            end(xref);

    ASSERT_TRUE(load(file));
    EXPECT_EQ(pdf.getNumPages(log), 3u);
    for (uint32_t number : {90, 91}) {
        DataBuffer text;
        const auto added = pdf.fetchPdfObject({number, 0}, log);
        ASSERT_TRUE(added && added->getStringValue(pdf, text, log));
        EXPECT_EQ(text.text(), number == 90 ? "table" : "stream");
    }
}

// Nothing is lost when a file is not all understood.
TEST_F(PdfDocumentTest, LeavesWhatItCannotReadInPlace) {
    std::string file = teaPdf();
    const size_t font = file.find("<</Type/Font/");
    file.replace(font, 2, "{{");
    ASSERT_TRUE(load(file));
    DataBuffer out;
    pdf.objectsToWrite = {pdf.newPdfDataObject(PdfKind::string, "(new)")};
    ASSERT_TRUE(pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::stream, out, log));
    EXPECT_TRUE(out.text().starts_with(file));
    EXPECT_NE(out.text().find("(new)", file.size()), std::string_view::npos);
}

TEST_F(PdfDocumentTest, EncryptsWhatIsNewButSignatures) {
    for (const char* options : {"--encrypt '' owner 40 --", "--encrypt '' owner 128 --use-aes=y --",
                                "--encrypt '' owner 256 -- --object-streams=generate"}) {
        ASSERT_TRUE(load(changed(options)));
        // A value that moves from one object to another is encrypted anew, also in an array.
        _qvPdfDict info;
        ASSERT_TRUE(pdf.getTrailerDictionary("/Info", info, log));
        const auto moved = pdf.newPdfDataObject(PdfKind::dictionary, "<<>>");
        moved->loadDictionary(pdf, log)->setEntryText("/Odd", info.findEntry("/Odd")->value);
        const auto signature = pdf.newPdfDataObject(PdfKind::dictionary,
                                                    "<</ByteRange(place)/Contents<0102>/Reason(I like tea)/Type/Sig>>");
        pdf.objectsToWrite = {moved, signature};
        DataBuffer out;
        ASSERT_TRUE(pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::stream, out, log));
        EXPECT_NE(out.text().find("/ByteRange(place)/Contents<0102>"), std::string_view::npos);
        EXPECT_EQ(out.text().find("tea"), std::string_view::npos);
        write("out.pdf", out.text());
        const std::string show = "qpdf " + folder + "out.pdf --show-object=";
        EXPECT_EQ(runProgram(show + std::to_string(moved->ref.number)), "<< /Odd [ (one) (two) ] >>\n") << options;
        EXPECT_NE(runProgram(show + std::to_string(signature->ref.number)).find("(I like tea)"), std::string::npos);

        ASSERT_TRUE(load(std::string(out.text())));
        const auto written = pdf.fetchPdfObject(signature->ref, log);
        DataBuffer contents, reason;
        ASSERT_TRUE(written->loadDictionary(pdf, log)->getDictString("/Contents", contents, log));
        EXPECT_EQ(contents.text(), "\1\2");
        EXPECT_TRUE(written->loadDictionary(pdf, log)->getDictString("/Reason", reason, log));
        EXPECT_EQ(reason.text(), "I like tea");
    }
}

// Some documents have /Encrypt in the trailer itself, and leave out how long the key is.
TEST_F(PdfDocumentTest, FindsTheKeyOfTerseDocuments) {
    for (const char* options : {"--encrypt '' owner 40 --", "--encrypt '' owner 128 --use-aes=y --"}) {
        std::string file = changed(options);
        const size_t reference = file.find("/Encrypt ");
        const std::string number = std::to_string(std::atoi(&file[reference + 9]));
        const size_t start = file.find("\n" + number + " 0 obj") + number.size() + 7;
        std::string encrypt = file.substr(start, file.find("endobj", start) - start);
        const size_t length = encrypt.rfind("/Length ");
        ASSERT_NE(length, std::string::npos);
        encrypt.erase(length, encrypt.find_first_not_of("0123456789", length + 8) - length);
        file.replace(reference + 9, number.size() + 4, encrypt);
        ASSERT_TRUE(load(file)) << options;
        EXPECT_EQ(title(), "Tea (green) \xE4") << options;
    }
}

TEST_F(PdfDocumentTest, OpensOnlyWithThePassword) {
    for (const char* options : {"40 --", "128 --use-aes=n --", "128 --use-aes=y --", "256 --"}) {
        const std::string file = changed(std::string("--encrypt user owner ") + options);
        ASSERT_TRUE(load(file)) << options;
        EXPECT_TRUE(pdf.encryption.isLocked());
        EXPECT_EQ(pdf.getNumPages(log), 3u);
        EXPECT_NE(title(), "Tea (green) \xE4");
        DataBuffer out;
        pdf.objectsToWrite = {pdf.newPdfDataObject(PdfKind::string, "(new)")};
        EXPECT_FALSE(pdf.writeOriginalWithUpdates(out, log));
        EXPECT_FALSE(pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::stream, out, log));

        pdf.encryption.userPassword.appendStr("user");
        ASSERT_TRUE(load(file));
        EXPECT_EQ(title(), "Tea (green) \xE4") << options;
        pdf.encryption.userPassword.clear();
    }
    // The newest revision also opens for the owner.
    pdf.encryption.ownerPassword.appendStr("owner");
    ASSERT_TRUE(load(read("changed.pdf")));
    EXPECT_EQ(title(), "Tea (green) \xE4");
}

// Numbers in a file may say anything. Nothing keeps the reader busy, and what is sound is found all the same.
TEST_F(PdfDocumentTest, ComesToAnEndWithHostileFiles) {
    const auto repeated = [](size_t count, auto text) {
        std::string all;
        for (size_t i = 0; i < count; ++i) all += text(i);
        return all;
    };
    const std::string pages = "<</Type/Pages/Kids[4 0 R]>>", page = "<</Type/Page>>";
    const auto withObjects = [&](std::vector<std::string> more) {
        more.insert(more.begin(), {"<</Type/Catalog/Pages 3 0 R>>", "<<>>", pages, page});
        return makePdf(more);
    };
    // Forty nodes, each of which has the next one twice
    std::vector<std::string> nodes;
    for (int i = 5; i < 45; ++i) {
        const std::string next = std::to_string(i < 44 ? i + 1 : 4) + " 0 R ";
        nodes.push_back("<</Type/Pages/Kids[" + next + next + "]>>");
    }
    std::string doubling = withObjects(nodes);
    doubling.replace(doubling.find("Kids[4"), 6, "Kids[5");
    // Each stream needs the next one for its length.
    std::vector<std::string> lengths;
    for (int i = 0; i < 20000; ++i)
        lengths.push_back("<</Length " + std::to_string(i + 6) + " 0 R>>stream\nx\nendstream");
    // The same object begins at many places, and is as long as the file.
    std::string overlapping =
        repeated(20000, [](size_t) { return "9 0 %"; }) + "\nobj<</A" + std::string(200000, '/') + ">>endobj\n";
    std::string table = "xref\n10 20000\n";
    for (size_t i = 0; i < 20000; ++i) {
        char line[32];
        std::snprintf(line, sizeof line, "%010zu 00000 n \n", 9 + 5 * i);
        table += line;
    }
    overlapping = "%PDF-1.4\n" + overlapping + table + "trailer<</Root 10 0 R>>\nstartxref\n" +
                  std::to_string(9 + overlapping.size()) + "\n%%EOF\n";

    std::string circle = withObjects({});
    const std::string start = circle.substr(circle.rfind("startxref") + 10, 3);
    circle.insert(circle.find("/Root"), "/Prev " + start);

    const struct {
        const char* what;
        std::string file;
        size_t pages;
    } cases[] = {{"pages that double", doubling, 2},
                 {"a length that names its own stream", withObjects({"<</Length 5 0 R>>stream\nx\nendstream"}), 1},
                 {"lengths after lengths", withObjects(lengths), 1},
                 {"deep arrays", withObjects({std::string(1000000, '[')}), 1},
                 {"deep dictionaries", withObjects({repeated(300000, [](size_t) { return "<</A"; })}), 1},
                 {"open strings", withObjects({repeated(100000, [](size_t) { return "5 0 obj("; })}), 1},
                 {"objects that overlap", overlapping, 0},
                 {"sections in a circle", circle, 1}};
    for (const auto& [what, file, numPages] : cases) {
        const clock_t begin = std::clock();  // CPU time, whatever else the machine does
        ASSERT_TRUE(load(file)) << what;
        EXPECT_EQ(pdf.getNumPages(log), numPages) << what;
        fetchAll(20100);
        DataBuffer out;
        pdf.objectsToWrite = {pdf.newPdfDataObject(PdfKind::null, "null")};
        EXPECT_TRUE(pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::stream, out, log)) << what;
        EXPECT_LT(out.getSize(), 2 * file.size() + 1000) << what;
        EXPECT_LT(std::clock() - begin, 20 * CLOCKS_PER_SEC) << what;
    }
}

TEST_F(PdfDocumentTest, RefusesCrossReferencesThatCannotBe) {
    const auto withStream = [](const std::string& entries, const std::string& data = std::string(40, '\1')) {
        return "%PDF-1.5\n1 0 obj\n" + pdfStream(data, "/Type/XRef/Root 1 0 R" + entries) +
               "\nendobj\nstartxref\n9\n%%EOF\n";
    };
    EXPECT_TRUE(load(withStream("/Size 4/W[1 4 1]")));
    EXPECT_TRUE(load(withStream("/Size 4000000000/W[1 8 1]")));
    for (const char* entries :
         {"/Size 4/W[0 0 0]", "/Size 4/W[1 9 1]", "/Size 4/W[1 -1 1]", "/Size 4/W[1 2]", "/Size 4/W[1 null 1]",
          "/W[1 4 1]", "/Size 4/W[1 4 1]/Index[-5 4]", "/Size 4/W[1 4 1]/Index[4294967290 4]"})
        EXPECT_FALSE(load(withStream(entries))) << entries;
    EXPECT_FALSE(load(withStream("/Size 4/W[1 4 1]", std::string(40, '\3'))));

    std::string many = makePdf({"<</Type/Catalog>>", "<<>>"});
    many.replace(many.find("0 3\n"), 3, "0 4000000000");
    EXPECT_FALSE(load(many));

    // A file that is too large is not even read.
    write("large.pdf", "%PDF-1.4\n");
    std::filesystem::resize_file(folder + "large.pdf", uint64_t(1) << 32);
    EXPECT_FALSE(pdf.initFromFile(folder + "large.pdf", log));
    EXPECT_TRUE(pdf.fileBytes().empty());
}

// Whatever is damaged, the reader stays within the file and comes to an end.
TEST_F(PdfDocumentTest, SurvivesDamage) {
    const std::string files[] = {teaPdf(), changed("--object-streams=generate --compress-streams=n"),
                                 changed("--linearize"), changed("--encrypt '' owner 128 --use-aes=y --"),
                                 changed("--encrypt '' owner 256 -- --object-streams=generate")};
    const std::string pieces[] = {"(",       ")",  "<<",   ">>",    "[",     "]",      "/",    "%",
                                  "9",       "0",  "-1",   "1 0 R", "5 0 R", "stream", "obj",  "4294967295",
                                  "/Length", "\\", "\xFF", "\n",    "",      "endobj", "xref", "trailer"};
    std::mt19937 random(11);
    int loaded = 0;
    const int rounds = std::getenv("QUARVEL_FUZZ") ? std::atoi(std::getenv("QUARVEL_FUZZ")) : 2000;
    for (int round = 0; round < rounds; ++round) {
        std::string file = files[size_t(round) % std::size(files)];
        for (int changes = 1 + int(random() % 4); changes-- > 0;) {
            const std::string& piece = pieces[random() % std::size(pieces)];
            file.replace(random() % file.size(), random() % 3 ? piece.size() : random() % 20, piece);
        }
        if (!load(file)) continue;
        ++loaded;
        pdf.getNumPages(log);
        fetchAll(40);
        DataBuffer out;
        pdf.objectsToWrite = {pdf.newPdfDataObject(PdfKind::null, "null")};
        pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::likeDocument, out, log);
    }
    EXPECT_GT(loaded, rounds / 4);
}
