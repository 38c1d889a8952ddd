// PDF documents of 100 MB, one of large objects and one of small ones: loading them beside reading their files, and
// writing them anew beside copying their bytes.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "MustHold.h"
#include "core/LogBase.h"
#include "pdf/PdfDocument.h"

using namespace quarvel;

namespace {

LogNull noLog;

template <class Work>
double milliseconds(Work work) {
    double best = 1e12;
    for (int i = 0; i < 7; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best =
            std::min(best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

void writeDocument(const std::string& path, size_t objectSize) {
    const std::string data(objectSize, 'x');
    std::string file = "%PDF-1.4\n1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n";
    std::string xref = "0000000000 65535 f \n0000000009 00000 n \n";
    int count = 2;
    for (; file.size() < 100 << 20; ++count) {
        char line[32];
        std::snprintf(line, sizeof line, "%010zu 00000 n \n", file.size());
        xref += line;
        file += std::to_string(count) + " 0 obj\n<</Length " + std::to_string(data.size()) + ">>\nstream\n" + data +
                "\nendstream\nendobj\n";
    }
    const std::string start = std::to_string(file.size()), size = std::to_string(count);
    file += "xref\n0 " + size + "\n" + xref + "trailer\n<</Size " + size + "/Root 1 0 R>>\nstartxref\n" + start +
            "\n%%EOF\n";
    std::ofstream(path, std::ios::binary) << file;
}

}  // namespace

int main() {
    const std::string path = std::filesystem::temp_directory_path() / "quarvel-bench.pdf";
    for (size_t objectSize : {100000, 1000, 100}) {
        writeDocument(path, objectSize);
        const double reading = milliseconds([&] {
            DataBuffer file;
            mustHold(file.loadFileUtf8(path, noLog), "reading");
        });
        const double loading = milliseconds([&] {
            _qvPdf pdf;
            mustHold(pdf.initFromFile(path, noLog), "loading");
        });
        _qvPdf pdf;
        mustHold(pdf.initFromFile(path, noLog), "loading");
        pdf.objectsToWrite = {pdf.newPdfDataObject(PdfKind::null, "null")};
        const double copying = milliseconds([&] { DataBuffer copy(pdf.fileBytes()); });
        const double rewriting = milliseconds([&] {
            DataBuffer out;
            mustHold(pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::stream, out, noLog), "rewriting");
        });
        std::printf(
            "objects of %6zu bytes: loading %.0f ms, %.2f times reading; rewriting %.0f ms, %.2f times copying\n",
            objectSize, loading, loading / reading, rewriting, rewriting / copying);
    }
    std::filesystem::remove(path);
}
