#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "io/DataSource.h"
#include "pdf/PdfDocument.h"
#include "pki/cms/LastSignerCerts.h"

namespace quarvel {

// A signature field of a document's form.
struct PdfSignatureField {
    PdfRef field;      // has its name and its value, or inherits them
    PdfRef widget;     // where it is to be seen; for most fields the same object
    PdfRef page;       // of the widget; number 0 when that does not say it
    PdfRef signature;  // the signature dictionary; number 0 while there is none
    std::string name;  // the full one, "order.signature", in UTF-8
};

// The signatures of a loaded document. Who loads another one makes new signatures, too.
//
// A valid signature says that its bytes are as they were signed, and by whom; not whether to trust him, and nothing of
// what was added behind those bytes.
class PdfSignatures {
public:
    explicit PdfSignatures(_qvPdf& pdf) : m_pdf(pdf) {}

    // Looks for the fields, at the first call.
    bool findPdfSignatures(LogBase& log);
    const std::vector<PdfSignatureField>& signedFields() const { return m_signed; }
    const std::vector<PdfSignatureField>& unsignedFields() const { return m_unsigned; }  // those that have a page
    // Whether the document must stay as it is, byte for byte. A signature may also stand under /Perms alone, or where
    // nothing leads to it.
    bool hasAnySignature() const { return m_mustStay || !m_signed.empty(); }
    bool hasFieldNamed(const std::string& fullName) const { return m_names.contains(fullName); }

    // The dictionary of a signed field. Null, with the reason in the log, when there is none.
    Ref<_qvPdfIndirectObj> getSignatureObject(int index, LogBase& log);
    // The store is where certificates are looked for that the signature does not bring. What is found goes to the log's
    // JSON data, and the dictionary as JSON to the text, which it replaces, whatever the verdict.
    bool verifySignature(int index, SystemCerts& store, StringBuffer& dictionaryJson, const _qvIoParams& io,
                         LogBase& log);
    // Who signed, as the last valid check of this one found it. Null when it was never checked.
    const _clsLastSignerCerts* signerCerts(int index) const;
    // The name of a signature in /VRI: "/" and the SHA-1 of its /Contents in hexadecimal.
    bool getVriKey(int index, StringBuffer& out, LogBase& log);

private:
    struct Inherited;
    bool visitFields(const std::vector<PdfRef>& refs, const Inherited& inherited, int depth, LogBase& log);
    bool visitField(PdfRef ref, const _qvPdfDict& field, Inherited inherited, int depth, LogBase& log);
    bool verifyPdfSignature(_qvPdfIndirectObj& signature, SystemCerts& store, _clsLastSignerCerts& signers,
                            const _qvIoParams& io, LogBase& log);
    bool verifyRsaSha1(const _qvPdfDict& signature, const DataBuffer& contents, _qvDataSource& covered,
                       SystemCerts& store, _clsLastSignerCerts& signers, LogBase& log);

    _qvPdf& m_pdf;
    bool m_searched = false, m_mustStay = false;
    std::vector<PdfSignatureField> m_signed, m_unsigned;
    std::set<std::string> m_names;  // of all fields, whatever they hold
    std::set<uint32_t> m_visited;   // fields, of which each is looked at once
    std::map<int, _clsLastSignerCerts> m_signers;
};

// What a signature covers: the bytes before and behind its place, read without a copy.
class PdfSignedBytes final : public _qvDataSource {
public:
    PdfSignedBytes() = default;
    PdfSignedBytes(std::span<const uint8_t> before, std::span<const uint8_t> behind) : m_parts{before, behind} {}

    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                         uint32_t timeoutMs, LogBase& log) override;
    bool endOfStream() override { return m_position == m_parts[0].size() + m_parts[1].size(); }
    int64_t getPosition64() override { return int64_t(m_position); }
    void rewindSource() override { m_position = 0; }

    // What /ByteRange says, which must be all of the file's beginning but the /Contents of this very dictionary.
    bool setByteRange(_qvPdf& pdf, _qvPdfIndirectObj& signature, LogBase& log);

private:
    std::span<const uint8_t> m_parts[2];
    size_t m_position = 0;
};

}  // namespace quarvel
