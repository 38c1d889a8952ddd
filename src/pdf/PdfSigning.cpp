/*
 * Signs a document by writing it with placeholders and filling them in afterwards, where they
 * stand. DocumentSigner::run first prepares the changed objects in objectsToWrite, a copy of the
 * catalog and the new signature dictionary among them. Then write lays out the file, and signBytes
 * finds the two placeholders by their random digits, puts in /ByteRange, has the bytes around
 * /Contents signed and puts the signature there. The order is fixed, since a change outside
 * /Contents after the signing would break the signature.
 */
#include "pdf/PdfSigning.h"

#include "core/LogBase.h"
#include "core/TentativeLog.h"
#include "core/Version.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/random/Random.h"
#include "io/DateParser.h"
#include "pdf/PdfAppearance.h"
#include "pdf/PdfDss.h"
#include "pdf/PdfOptions.h"
#include "pdf/PdfText.h"
#include "pki/cms/CmsSigning.h"

namespace quarvel {

namespace {

// Counts bytes at either end of the place for /Contents, where each makes two digits, but digits
// in the place for /ByteRange.
constexpr size_t markerSize = 36;
// Brackets, blanks and the leading 0 of "[0 a b c]" take 6 characters, which leaves 57 for three
// numbers, 19 digits each.
constexpr size_t byteRangeSize = 63;
// Signatures that a device or a time-stamp authority has a part in differ in length from one time to the next.
constexpr size_t spareSize = 1024;
// Where no trial signature may be made
constexpr size_t usualSize = 10880;

class DocumentSigner {
public:
    DocumentSigner(_qvPdf& pdf, PdfSignatures& signatures, ClsJsonObject& options, const PdfSigners& signers,
                   const _qvIoParams& io, LogBase& log)
        : m_pdf(pdf),
          m_signatures(signatures),
          m_json(options),
          m_options(options),
          m_signers(signers),
          m_io(io),
          m_log(log) {
        // Taken once, so that /M, the metadata, the build properties and the appearance are given
        // the same time.
        m_time.getCurrentLocal();
    }

    bool run(_qvPdfPage& page, DataBuffer& out) {
        out.clear();
        m_pdf.objectsToWrite.clear();
        // The first certificate is the signer's, and is read further down without a test.
        if (m_signers.certificates.empty()) return fail(m_log, "No signing certificates for PDF signature.");
        // copyCatalog must come before the two behind it, which read m_catalog without a test.
        // mayChange stands ahead of updateMetadata, the first step here that adds to
        // objectsToWrite.
        if (!prepareCades() || !copyCatalog() || !mayChange() || !updateMetadata()) return false;
        const bool ltvOcsp = m_options.flag("ltvOcsp");
        m_log.LogDataBool("ltvOcsp", ltvOcsp);
        if (!addUpdateDss(m_pdf,
                          {m_signatures, m_signers.store, ltvOcsp ? m_signers.revocationClient : nullptr, *m_catalog},
                          m_io, m_log))
            return fail(m_log, "Failed to add or update /DSS");
        // The visual signature refers to the dictionary by its number, so that must exist first.
        // Both it and the catalog are in the list by then, but as references, so a change made to
        // them before write still arrives in the file.
        return makeDictionary() &&
               (addVisualSignature(m_pdf,
                                   {m_json, m_signatures, page, *m_catalog, m_dictionary->ref,
                                    *m_signers.certificates[0], m_time, m_signers.jpeg},
                                   m_log) ||
                logPdfParseError(m_log, 14644)) &&
               write(out) && signBytes(out);
    }

private:
    // The options are also what tells which attributes the signature has; these two it always has.
    bool prepareCades() {
        const auto attributes = makeRef<ClsJsonObject>();
        StringBuffer text;
        m_json.emitToSb(text, m_log);
        attributes->loadJson(text, m_log);
        for (TextView name : {"contentType", "messageDigest"})
            if (!m_options.has(name)) attributes->updateInt(name, 1, m_log);
        text.clear();
        attributes->emitToSb(text, m_log);
        m_cades.signingAttributes.setFromUtf8(text);
        m_cades.revocationArchival = true;

        m_settings.pss = m_options.text("signingAlgorithm").containsNoCase("pss");
        if (const StringBuffer hash = m_options.text("hashAlgorithm");
            !hash.isEmpty() && !findHash(hash, m_settings.hashId, m_log))
            return false;
        m_settings.embedChain = m_options.flag("embedCertChain", true);
        m_settings.includeRoot = m_options.flag("includeRootCert", true);
        return true;
    }

    bool copyCatalog() {
        const auto catalog = m_pdf.getTrailerIndirectObject("/Root", m_log);
        if (!catalog) {
            m_log.LogInfo("No /Root");
            return logPdfParseError(m_log, 14641);
        }
        // Later steps change this copy, and the loaded document keeps its catalog. That its
        // dictionary loads is tested here once; the methods below rely on it.
        m_catalog = catalog->cloneToIndirect(m_pdf, m_log);
        _qvPdfDict* const dictionary = m_catalog ? m_catalog->loadDictionary(m_pdf, m_log) : nullptr;
        if (!dictionary) return logPdfParseError(m_log, 14642);
        int major = 0, minor = 0;
        m_pdf.outputVersion(major, minor);
        // A file that is only appended to keeps its old header, so the catalog is where a newer
        // version can be told. For 1.7 the entry is the name "/1.7".
        dictionary->setEntryText("/Version", "/" + std::to_string(major) + "." + std::to_string(minor));
        return true;
    }

    // Who certifies a document can forbid every later change: another signature would break his.
    bool mayChange() {
        _qvPdfDict permissions, certification;
        const _qvPdfDict& catalog = *m_catalog->loadDictionary(m_pdf, m_log);
        if (!catalog.hasKey("/Perms") || !catalog.getSubDictionary(m_pdf, "/Perms", permissions, m_log) ||
            !permissions.hasKey("/DocMDP") || !permissions.getSubDictionary(m_pdf, "/DocMDP", certification, m_log) ||
            !certification.hasKey("/Reference"))
            return true;
        // /Reference may be the array itself or point to one, and its elements may be dictionaries
        // or references to them; the loop below handles both.
        StringBuffer text(certification.findEntry("/Reference")->value);
        if (certification.getEntryType("/Reference") == PdfKind::reference) {
            const auto references = certification.dict_getDictIndirectObjRef(m_pdf, "/Reference", m_log);
            text.clear();
            if (!references || !references->getArrayText(m_pdf, text, m_log)) return true;
        }
        std::vector<Ref<_qvPdfIndirectObj3>> elements;
        if (!parseDirectArray(text.view(), elements, m_log)) return true;
        for (const auto& element : elements) {
            Ref<_qvPdfIndirectObj> reference = element;
            if (element->kind == PdfKind::reference)
                reference = m_pdf.fetchObjectByRefText(element->value.text(), m_log);
            const _qvPdfDict* const entries = reference ? reference->loadDictionary(m_pdf, m_log) : nullptr;
            _qvPdfDict parameters;
            uint32_t allowed = 0;
            // Only 1 forbids a new signature. With 2 or 3, or without /P, where allowed stays 0,
            // signing goes on.
            if (entries && entries->entryEquals("/TransformMethod", "/DocMDP") &&
                entries->getSubDictionary(m_pdf, "/TransformParams", parameters, m_log) &&
                parameters.getDictUInt(m_pdf, "/P", allowed, m_log) && allowed == 1)
                return fail(m_log, "The document is certified, and allows no later change: it can't be signed again.");
        }
        return true;
    }

    // Says in the document's metadata that it was changed, if they say so at all.
    bool updateMetadata() {
        LogContextExitor context(m_log, "signPdf_updateMetadata");
        const _qvPdfDict& catalog = *m_catalog->loadDictionary(m_pdf, m_log);
        if (catalog.getEntryType("/Metadata") != PdfKind::reference) return true;
        const auto metadata = catalog.dict_getDictIndirectObjRef(m_pdf, "/Metadata", m_log);
        if (!metadata) return true;
        // refreshMetadata writes into the bytes it is given, so it gets a copy. The number of
        // bytes does not change, and with it the stream's /Length stays right.
        const auto copy = metadata->cloneToIndirect(m_pdf, m_log);
        if (!copy) return fail(m_log, "Failed to copy the Metadata");
        if (copy->kind != PdfKind::stream) return logPdfParseError(m_log, 17005);
        refreshMetadata(copy->value);
        m_pdf.objectsToWrite.push_back(copy);
        return true;
    }

    // Each value gives way to one of its length, since the text around it may be meant for changes in place.
    void refreshMetadata(DataBuffer& xmp) {
        for (const std::string name : {"xmp:ModifyDate", "xmp:MetadataDate"}) {
            size_t at = 0;
            const std::string_view old = findElement(xmp, name, at);
            if (old.empty()) continue;
            StringBuffer time;
            const bool isLocal = old.find('Z') == std::string_view::npos;
            _qvDateParser::toIso8601(m_time, isLocal, false, time);
            // The local form with seconds and zone has 25 characters. An old value of 22 lacks the
            // likes of ":59", one of 29 has a fraction such as ".123", and the time is made again
            // to fit.
            if (isLocal && time.getSize() == old.size() + 3) {
                time.clear();
                _qvDateParser::toIso8601(m_time, true, false, time, false);
            } else if (isLocal && time.getSize() + 4 == old.size()) {
                time.clear();
                _qvDateParser::toIso8601(m_time, true, true, time);
            }
            if (time.getSize() != old.size()) return;
            std::copy_n(time.getString(), time.getSize(), xmp.getData() + at);
        }
        size_t at = 0;
        StringBuffer id("uuid:");
        generateUuid(id);
        if (findElement(xmp, "xmpMM:InstanceID", at).size() == id.getSize())
            std::copy_n(id.getString(), id.getSize(), xmp.getData() + at);
    }

    // Gives the text between the tags, and in at its offset, which counts only when the text is
    // not empty. Looking for the closing bracket separately passes over attributes. With a start
    // tag of 16 characters at offset 0 the bracket is at 15, and at becomes 16.
    static std::string_view findElement(const DataBuffer& xmp, const std::string& name, size_t& at) {
        const std::string_view text = xmp.text();
        const size_t tag = text.find("<" + name);
        at = tag == std::string_view::npos ? tag : text.find('>', tag);
        const size_t end = at == std::string_view::npos ? at : text.find("</" + name, at);
        if (end == std::string_view::npos) return {};
        ++at;
        return text.substr(at, end - at);
    }

    bool makeDictionary() {
        m_dictionary = m_pdf.newPdfDataObject(PdfKind::dictionary, "<<>>");
        _qvPdfDict& entries = *m_dictionary->loadDictionary(m_pdf, m_log);
        size_t reserved = 0;
        if (!makePlaceholders(reserved)) return false;
        // This value and the next are only places to be filled; signBytes looks for their very
        // text in the finished file, so they must be written as they are.
        entries.setEntryText("/ByteRange", m_byteRangePlace);
        entries.setEntryText("/Contents", m_contentsPlace);
        entries.setEntryText("/Filter", "/Adobe.PPKLite");

        const StringBuffer charset = m_options.text("stringCharset");
        const auto readText = [&](TextView name, StringBuffer& out) {
            const StringBuffer text = m_options.text(name);
            if (text.isEmpty()) return false;
            out = charset.isEmpty() ? utf8ToPdfString(text, PdfCharset::latin1) : utf8ToPdfString(text, charset);
            return true;
        };
        StringBuffer text;
        for (const auto& [key, option] :
             {std::pair("/Reason", "reason"), {"/Location", "location"}, {"/ContactInfo", "contactInfo"}})
            if (readText(option, text)) entries.setEntryText(key, text);

        // With a time stamp the time comes from its authority.
        if (!m_options.flag("timestampToken.enabled")) {
            StringBuffer date;
            _qvDateParser::toPdfDate(m_time, date);
            entries.setEntryText("/M", "(" + std::string(date.view()) + ")");
        }
        XString name;
        m_signers.certificates[0]->getRfc822Name(name);
        if (name.isEmpty()) {
            m_log.LogInfo("No RFC822 name, getting CN...");
            m_signers.certificates[0]->getSubjectPart("CN", name, m_log);
        }
        m_log.LogDataX("signerCertName", name);
        if (!name.isEmpty()) entries.setEntryText("/Name", utf8ToPdfString(name.view(), PdfCharset::ascii));
        // Tells a reader that /Contents is a message without the document in it;
        // verifyPdfSignature then takes its detached way.
        entries.setEntryText("/SubFilter", "/adbe.pkcs7.detached");
        entries.setEntryText("/Type", "/Sig");
        entries.setEntryText("/Prop_Build", buildProperties());

        _qvPdfDict& catalog = *m_catalog->loadDictionary(m_pdf, m_log);
        if (readText("legalAttestation", text))
            catalog.setEntryText("/Legal", "<</Attestation" + std::string(text.view()) + ">>");
        if (m_options.flag("docMDP.add")) addPermissions(entries, catalog);
        m_pdf.objectsToWrite.insert(m_pdf.objectsToWrite.end(), {m_dictionary, m_catalog});
        return true;
    }

    // Says what may be changed without harm to this signature.
    void addPermissions(_qvPdfDict& entries, _qvPdfDict& catalog) {
        if (catalog.hasKey("/Perms")) {
            m_log.LogInfo("This PDF already has /Perms. Will not modify or add a DocMDP.");
            return;
        }
        const int wanted = m_options.number("docMDP.accessPermissions");
        // A missing number reads as 0 and becomes 2. mayChange reads the same entries, so a 1
        // written here makes it refuse the next signature.
        entries.setEntryText("/Reference", "[<</TransformMethod/DocMDP/TransformParams<</P " +
                                               std::to_string(wanted ? wanted : 2) +
                                               "/Type/TransformParams/V/1.2>>/Type/SigRef>>]");
        catalog.setEntryText("/Perms", "<</DocMDP " + std::string(m_dictionary->ref.text().view()) + ">>");
    }

    std::string buildProperties() const {
        std::string version = libraryVersion(), digits = version;
        std::erase(digits, '.');
        StringBuffer time;
        _qvDateParser::toPdfDisplayDate1(m_time, time);
        const std::string date = "/Date(" + std::string(time.view()) + ")";
        return "<</App<</Name/Quarvel#20PDF#20Lib/OS[/Linux]/R " + digits + "/REx(" + version +
               ")/TrustedMode true>>/Filter<<" + date + "/Name/Adobe.PPKLite/R 131104/V 2>>/PubSec<<" + date +
               "/NonEFontNoWarn true/R 131105>>>>";
    }

    // What the file has until it is signed. Nobody can know these bytes before and have them stand elsewhere.
    bool makePlaceholders(size_t& reserved) {
        XString issuer;
        m_signers.certificates[0]->getIssuerPart("CN", issuer, m_log);
        reserved = usualSize;
        if (!issuer.containsSubstringUtf8("Assinatura Digital Qualificada do Cart") && !m_log.hasOption("NoDummySig")) {
            DataBuffer trial, text;
            // Any content will do, as only the length of the result is wanted, and a detached
            // message carries a digest rather than the content.
            text.appendCharN('a', 32);
            _qvMemoryDataSource source(text.bytes());
            TentativeLog quiet(m_log);
            if (!sign(source, trial, m_log.isVerbose() ? m_log : quiet))
                return quiet.failed() || fail(m_log, "Failed to make a trial signature.");
            m_log.LogDataInt64("dummySigSize", int64_t(trial.getSize()));
            // A trial of 6000 bytes reserves 7024, which is 14048 digits and two brackets in the
            // file.
            reserved = trial.getSize() + spareSize;
        }
        DataBuffer markers;
        if (!genRandomBytes(3 * markerSize, markers, m_log)) return false;
        StringBuffer hex;
        markers.toHexSb(hex);
        hex.toLowerCase();
        const std::string_view digits = hex.view();
        // The markers are part of the reserved digits: 72 + 2 * (7024 - 72) + 72 is 14048 again.
        // So reserved must be at least 72, which both ways of choosing it ensure.
        m_contentsPlace = "<" + std::string(digits.substr(0, 2 * markerSize)) +
                          std::string(2 * (reserved - 2 * markerSize), '0') +
                          std::string(digits.substr(2 * markerSize, 2 * markerSize)) + ">";
        // A string as long as the array that replaces it: parenthesis, 36 digits, 25 blanks and
        // parenthesis make 63 characters.
        m_byteRangePlace = "(" + std::string(digits.substr(4 * markerSize, markerSize));
        m_byteRangePlace.resize(byteRangeSize - 1, ' ');
        m_byteRangePlace += ')';
        return true;
    }

    // What hasAnySignature says comes from findPdfSignatures, so that search must have run before.
    // If it is true, the old bytes stay and the updates go behind them; otherwise the file is
    // written anew.
    bool write(DataBuffer& out) {
        // Whatever was signed before must keep its bytes.
        if (!m_signatures.hasAnySignature())
            return m_pdf.writeWithConsolidatedXref(_qvPdf::XrefForm::stream, out, m_log) ||
                   fail(m_log, "Failed to write PDF (consolidated XREF) with updates");
        return m_pdf.writeOriginalWithUpdates(out, m_log) || fail(m_log, "Failed to write PDF with updates");
    }

    // In a file with history what is new stands behind the old bytes, else near the beginning.
    size_t findNew(const DataBuffer& out, std::string_view text) const {
        const size_t behind = out.text().find(text, m_pdf.fileBytes().size());
        return behind != std::string_view::npos ? behind : out.text().find(text);
    }

    bool signBytes(DataBuffer& out) {
        const size_t begin = findNew(out, m_contentsPlace), range = findNew(out, m_byteRangePlace);
        if (begin == std::string_view::npos) return logPdfParseError(m_log, 54730);
        if (range == std::string_view::npos) return logPdfParseError(m_log, 54732);
        // begin is at the opening bracket and end behind the closing one, a form that setByteRange
        // accepts. For a place of 14050 characters at 1000 in a file of 16000 bytes this gives [0
        // 1000 15050 950].
        const size_t end = begin + m_contentsPlace.size();
        std::string numbers =
            "[0 " + std::to_string(begin) + " " + std::to_string(end) + " " + std::to_string(out.getSize() - end) + "]";
        if (numbers.size() > byteRangeSize) return logPdfParseError(m_log, 54733);
        numbers.resize(byteRangeSize, ' ');
        // /ByteRange is itself among the signed bytes, so it must be in place before the signing.
        // Blanks fill the array up to the width of its place, so nothing of the placeholder is
        // left.
        std::ranges::copy(numbers, out.getData() + range);

        // Two views into out, not copies: out must keep its size and place until the signature is
        // made.
        PdfSignedBytes covered(out.bytes().first(begin), out.bytes().subspan(end));
        DataBuffer signature;
        if (!sign(covered, signature, m_log)) return fail(m_log, "Failed to sign byte ranges.");
        const size_t reserved = m_contentsPlace.size() / 2 - 1;
        if (signature.getSize() > reserved) {
            m_log.LogDataInt64("actualSigSize", int64_t(signature.getSize()));
            m_log.LogDataInt64("allocatedSize", int64_t(reserved));
            return fail(m_log, "Did not allocate enough space for the PDF signature.");
        }
        StringBuffer hex;
        signature.toHexSb(hex);
        hex.toLowerCase();
        // Zeros overwrite what is left of the place, the random marker at its end included. The
        // test above keeps the difference from going below 0. The signature states its own length
        // in DER, so zeros behind it do not count.
        hex.appendCharN('0', 2 * reserved - hex.getSize());
        std::copy_n(hex.getString(), hex.getSize(), out.getData() + begin + 1);
        return true;
    }

    // Makes the trial and the real signature with the same certificates and settings, so the
    // length of the one is a measure for the other.
    bool sign(_qvDataSource& source, DataBuffer& out, LogBase& log) {
        LogContextExitor context(log, "doSigning");
        return createPkcs7Signature(source, m_signers.certificates, *m_signers.store, out, m_settings, m_cades, m_io,
                                    log) ||
               fail(log, "Failed to do PDF signature.");
    }

    _qvPdf& m_pdf;
    PdfSignatures& m_signatures;
    ClsJsonObject& m_json;
    const PdfOptions m_options;
    const PdfSigners& m_signers;
    const _qvIoParams& m_io;
    LogBase& m_log;

    QuarvelSysTime m_time;
    CmsSigning m_settings;
    // prepareCades changes this copy, not the caller's. It is made from m_signers, which must
    // therefore be declared above it.
    _clsCades m_cades = m_signers.cades;
    Ref<_qvPdfIndirectObj3> m_catalog, m_dictionary;
    std::string m_contentsPlace, m_byteRangePlace;
};

}  // namespace

bool signPdf(_qvPdf& pdf, PdfSignatures& signatures, ClsJsonObject& options, _qvPdfPage& page,
             const PdfSigners& signers, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "signPdf");
    return DocumentSigner(pdf, signatures, options, signers, io, log).run(page, out);
}

}  // namespace quarvel
