#include "pdf/api/Pdf.h"
#include "api/BinData.h"
#include "fuzz.h"
#include "json/api/JsonObject.h"

// Seed: node -e "process.stdout.write(require('./test/js/pdfs.js').tea)"

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const auto pdf = makeRef<ClsPdf>();
    const auto file = makeRef<ClsBinData>();
    const auto json = makeRef<ClsJsonObject>();
    file->append(DataBuffer(input));
    if (pdf->LoadBd(*file)) {
        pdf->GetDss(*json);
        if (pdf->get_NumSignatures() > 0) pdf->VerifySignature(0, *json, nullptr);
    }

    _qvPdf document, again;
    DataBuffer text(input), written;
    if (!document.initFromMemory(text, log)) return;
    for (uint32_t number = 1; number < 20; ++number) document.fetchPdfObject({number, 0}, log);
    if (choice & 1 ? document.writeOriginalWithUpdates(written, log)
                   : document.writeWithConsolidatedXref(_qvPdf::XrefForm::likeDocument, written, log))
        require(again.initFromMemory(written, log), "What was written can be read.");
}
