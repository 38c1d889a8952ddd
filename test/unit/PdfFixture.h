#pragma once

#include <cstdio>
#include <string>
#include <vector>

// A file with these objects, numbered from 1. The first is the catalog, the second has what is told about the document.
inline std::string makePdf(const std::vector<std::string>& objects, const std::string& trailer = "") {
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

inline std::string pdfStream(const std::string& data, const std::string& entries = "") {
    return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

inline std::string pdfPage(const std::string& parent, const std::string& contents) {
    return "<</Type/Page/Parent " + parent + "/MediaBox[0 0 300 200]/Resources<</Font<</F1 4 0 R>>>>/Contents " +
           contents + ">>";
}

inline const std::string teaMetadata = "<x:xmpmeta xmlns:x='adobe:ns:meta/'><a>Tea & more</a></x:xmpmeta>";

// Three pages, one of them in a branch.
inline std::string teaPdf() {
    const auto text = [](const char* line) {
        return pdfStream("BT /F1 12 Tf 20 100 Td (" + std::string(line) + ") Tj ET");
    };
    return makePdf({"<</Type/Catalog/Pages 3 0 R/Metadata 12 0 R>>",
                    "<</Title(Tea \\(green\\) \\344)/Author<FEFF005A006F00EB>/Odd[(one)(two)]>>",
                    "<</Type/Pages/Count 3/Kids[5 0 R 6 0 R]>>", "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
                    pdfPage("3 0 R", "9 0 R"), "<</Type/Pages/Parent 3 0 R/Count 2/Kids[7 0 R 8 0 R]>>",
                    pdfPage("6 0 R", "10 0 R"), pdfPage("6 0 R", "11 0 R"), text("first leaf"), text("second leaf"),
                    text("third leaf) Tj ( endobj "), pdfStream(teaMetadata, "/Type/Metadata/Subtype/XML")},
                   "/ID[<00112233445566778899AABBCCDDEEFF><00112233445566778899AABBCCDDEEFF>]");
}
