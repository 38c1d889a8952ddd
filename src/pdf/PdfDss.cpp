/*
 * Fills the /DSS dictionary of a PDF from the signatures already in it, and describes that
 * dictionary as JSON. addUpdateDss() hands the work to DssWriter, whose run() opens a copy of the
 * dictionary, verifies the signatures, indexes the stored certificates and OCSP replies, and then
 * adds what is missing. The steps share m_known, m_replies and m_store, so their order matters.
 * Problems with single certificates are gathered in m_failures and turn the result into false at
 * the end. getDssJson() reads the same arrays through readStreams() and builds text from them.
 */
#include "pdf/PdfDss.h"

#include <set>

#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "json/api/JsonObject.h"
#include "pdf/PdfJson.h"
#include "pki/x509/Ocsp.h"
#include "pki/x509/TrustedRootList.h"
#include "text/Encode.h"

namespace quarvel {

namespace {

// Reading a short certificate takes as long as looking through so many bytes.
constexpr size_t streamOverhead = 16 << 10;

// The data of each stream in an array of references. What cannot be read is logged and left out.
std::vector<DataBuffer> readStreams(_qvPdf& pdf, const _qvPdfDict& dss, TextView key, LogBase& log) {
    std::vector<DataBuffer> all;
    std::vector<PdfRef> refs;
    // A missing key is normal and gives an empty list with nothing logged.
    if (!dss.hasKey(key)) return all;
    if (!dss.getDictArrayOfRefs(pdf, key, refs, log)) logPdfParseError(log, 18332);
    // A stream that decodes is reported to the document with streamOverhead on top of its size, so
    // 1000 bytes count as 16384 + 1000 = 17384. A bad reference costs its own entry and the loop
    // goes on.
    for (const PdfRef ref : refs) {
        const auto stream = pdf.fetchPdfObject(ref, log);
        DataBuffer buffer;
        std::span<const uint8_t> data;
        if (!stream)
            logPdfParseError(log, 18333);
        else if (stream->kind != PdfKind::stream)
            logPdfParseError(log, 18334);
        else if (!stream->decodeStreamData2(pdf, PdfOtherFilters::refuse, buffer, data, log))
            logPdfParseError(log, 18335);
        else
            pdf.mayTake(all.emplace_back(data).getSize() + streamOverhead);
    }
    return all;
}

// Holds the state of one update. An object is good for one run(), as m_known, m_replies and
// m_failures are not cleared at its start.
class DssWriter {
public:
    DssWriter(_qvPdf& pdf, const PdfDssUpdate& update, const _qvIoParams& io, LogBase& log)
        : m_pdf(pdf), m_update(update), m_io(io), m_log(log) {}

    bool run() {
        const auto& fields = m_update.signatures.signedFields();
        // The object number decides: with fields 0, 1 and 2 referring to objects 7, 7 and 9, the
        // list below becomes 0 and 2.
        std::set<uint32_t> seen;  // signatures: a stranger's fields may all have the same one
        std::vector<int> signatures;
        for (size_t i = 0; i < fields.size(); ++i)
            if (seen.insert(fields[i].signature.number).second) signatures.push_back(int(i));
        // openDss() has to come first because addVri() sets its entry in m_dictionary.
        if (!openDss() || !addVri()) return false;
        // The signatures have to pass before their certificates are gathered, and the first
        // invalid one ends the update.
        for (const int i : signatures) {
            StringBuffer unused;
            if (m_update.signatures.verifySignature(i, *m_update.store, unused, m_io, m_log)) continue;
            m_log.LogDataLong("signatureIndex", i);
            return fail(m_log, "Invalid signature");
        }
        // Must precede the steps below: gatherIssuers() starts from m_known, and checkAddOcsp()
        // and addCertificate() use m_replies and m_known to skip what the store has.
        readExisting();
        gatherIssuers(signatures);
        // Certificates stored earlier may still lack a reply. addCertificate() passes over them
        // later, as they are in m_known already, so they have to be checked here.
        for (const auto& certificate : CertificateIndex::List(m_known.all())) checkAddOcsp(*certificate);
        for (const int i : signatures) addSigners(*m_update.signatures.signerCerts(i));
        // The objects are queued even when failures were noted; the caller learns of those from
        // the result false.
        write();
        if (m_failures.isEmpty()) return true;
        m_failures.trim();
        return fail(m_log, m_failures);
    }

private:
    // Its copy, or a new one, to which the catalog refers from now on
    bool openDss() {
        _qvPdfDict* const catalog = m_update.catalog.loadDictionary(m_pdf, m_log);
        if (!catalog) return logPdfParseError(m_log, 51202);
        const auto existing = catalog->getKeyObj(m_pdf, "/DSS", m_log);
        m_dss =
            existing ? existing->cloneToIndirect(m_pdf, m_log) : m_pdf.newPdfDataObject(PdfKind::dictionary, "<<>>");
        // m_dictionary points into the object that m_dss holds, so m_dss must not be replaced
        // while it is in use.
        m_dictionary = m_dss ? m_dss->loadDictionary(m_pdf, m_log) : nullptr;
        if (!m_dictionary) return logPdfParseError(m_log, 51202);
        catalog->setEntryText("/DSS", m_dss->ref.text());
        return true;
    }

    // An entry for the first signature, by which readers know that the store is meant for signatures
    bool addVri() {
        // An existing /VRI stays as it is, whichever signatures it names.
        if (m_dictionary->hasKey("/VRI")) return true;
        const auto vri = m_pdf.newPdfDataObject(PdfKind::dictionary, "<<>>");
        const auto entry = m_pdf.newPdfDataObject(PdfKind::dictionary, "<<>>");
        StringBuffer key;
        if (!m_update.signatures.getVriKey(0, key, m_log)) return false;
        vri->loadDictionary(m_pdf, m_log)->setEntryText(key, entry->ref.text());
        m_dictionary->setEntryText("/VRI", vri->ref.text());
        // The DSS dictionary itself is queued later by write(), after addStream() has had its
        // chance to set more entries.
        m_pdf.objectsToWrite.insert(m_pdf.objectsToWrite.end(), {entry, vri});
        return true;
    }

    void readExisting() {
        for (const DataBuffer& der : readStreams(m_pdf, *m_dictionary, "/Certs", m_log))
            if (auto certificate = Certificate::createFromDer(der.bytes(), m_log)) m_known.add(std::move(certificate));
        for (const DataBuffer& der : readStreams(m_pdf, *m_dictionary, "/OCSPs", m_log)) noteReply(der);
    }

    // Issuers may have come with the document or its signatures. They help here, and join no other store.
    void gatherIssuers(const std::vector<int>& signatures) {
        // Works on a copy, because m_known must hold just what is in the document's store. A
        // certificate that came with a signature alone would otherwise be skipped by
        // addCertificate() and not be stored.
        CertificateIndex brought = m_known;
        for (const int i : signatures) {
            const _clsLastSignerCerts& signers = *m_update.signatures.signerCerts(i);
            for (const auto& store : {signers.store(), signers.timestampStore()})
                if (store)
                    for (const auto& certificate : store->brought().all()) brought.add(certificate);
        }
        m_store = makeRef<SystemCerts>(m_update.store, std::move(brought));
    }

    // Adds a key for each certificate the reply speaks of, made of its serial number and the hash
    // of its issuer's name. A reply that cannot be parsed adds none, so its certificate counts as
    // having no reply.
    void noteReply(const DataBuffer& der) {
        const auto reply = makeRef<ClsJsonObject>();
        LogNull quiet;
        if (parseOcspReply(der, *reply, nullptr, quiet) != 0) return;
        const int count = reply->sizeOfArray("response.cert", quiet);
        for (int i = 0; i < count; ++i) {
            const std::string path = "response.cert[" + std::to_string(i) + "].";
            StringBuffer serial, issuer;
            reply->getStringOf(path + "serialNumber", serial, quiet);
            reply->getStringOf(path + "issuerNameHash", issuer, quiet);
            m_replies.insert(CertificateIndex::serialKey(serial) + ' ' + std::string(issuer.view()));
        }
    }

    // A reply names the issuer by a hash, and the stored key does not tell which algorithm made
    // it, so the name is hashed in five ways and looked up each time. The base64 texts differ in
    // length, such as 28 characters for SHA-1 and 44 for SHA-256, so one kind cannot pass for
    // another. A match tells that a reply is there, not what it says.
    bool hasReply(const Certificate& certificate) {
        XString serial;
        DataBuffer name;
        certificate.getSerialNumber(serial, m_log);
        certificate.getPartDer(Certificate::Part::issuer, name, m_log);
        for (const int hash : {HashId::sha1, HashId::sha256, HashId::md5, HashId::sha384, HashId::sha512}) {
            DataBuffer digest;
            StringBuffer text;
            doHashToDb(name.getData(), name.getSize(), digest, hash);
            digest.encodeDB("base64", text);
            if (m_replies.contains(CertificateIndex::serialKey(serial) + ' ' + std::string(text.view()))) return true;
        }
        return false;
    }

    // Adds a line such as "OCSP check for cert (subject)". One line is enough to make run() return
    // false.
    void noteFailure(TextView what, const Certificate& certificate) {
        XString subject;
        certificate.getSubjectDN(subject, m_log);
        m_failures.append3(what, " (", subject.view());
        m_failures.append(")\r\n");
    }

    // Fetches and stores a reply for one certificate. Having no client, no responder URL, a
    // self-issued certificate or a stored reply is no failure and ends the check early. A missing
    // issuer or an answer other than good is a failure, and then no stream is added.
    void checkAddOcsp(const Certificate& certificate) {
        if (!m_update.revocationClient) return;
        LogContextExitor context(m_log, "checkAddOcsp");
        StringBuffer url;
        if (!certificate.getOcspUrl(url, m_log) || url.isEmpty()) {
            m_log.LogInfo("No OCSP URL for this certificate.");
            return;
        }
        // Nobody can revoke a root but itself.
        if (certificate.isIssuerSelf()) return;
        m_log.LogDataSb("OCSP_url", url);
        if (hasReply(certificate)) {
            m_log.LogInfo("This cert has an OCSP response stored in the DSS");
            return;
        }
        DataBuffer reply;
        // The request needs the issuer's certificate too. m_store looks for it among the caller's
        // certificates and those that gatherIssuers() collected.
        const auto issuer = m_store->sysCertsFindIssuer(certificate, m_log);
        if (!issuer) m_log.LogError("Failed to find issuer cert.");
        if (!issuer ||
            askOcspResponder(*m_update.revocationClient, url, certificate, *issuer, reply, m_io, m_log) != ocspGood)
            return noteFailure("OCSP check for cert", certificate);
        // Indexed at once, so that a later certificate which this reply also covers is not asked
        // about again.
        noteReply(reply);
        addStream("/OCSPs", m_ocsps, reply);
    }

    // A stream, and a reference to it in the array under the key
    void addStream(TextView key, Ref<_qvPdfIndirectObj3>& array, const DataBuffer& data) {
        // The first call sets up the array and keeps it in m_certs or m_ocsps; later calls append
        // to the same one. An existing array is cloned so that its references survive, and an
        // empty one takes its place when there is none or cloning fails.
        if (!array) {
            const auto existing = m_dictionary->getKeyObj(m_pdf, key, m_log);
            if (existing) array = existing->cloneToIndirect(m_pdf, m_log);
            if (!array) array = m_pdf.newPdfDataObject(PdfKind::array, "[]");
            m_dictionary->setEntryText(key, array->ref.text());
        }
        const auto stream = m_pdf.newStreamObject(data.bytes(), true);
        // The stream is queued after the array has taken the reference, as it would otherwise be
        // written with nothing pointing to it.
        if (array->appendRefToArray(stream->ref, m_log)) m_pdf.objectsToWrite.push_back(stream);
    }

    void addCertificate(const Ref<Certificate>& certificate) {
        // Chains of several signers can share issuers, which are to be stored and asked about
        // once.
        if (m_known.contains(*certificate->x509())) return;
        m_known.add(certificate);
        DataBuffer der;
        certificate->getDer(der);
        addStream("/Certs", m_certs, der);
        checkAddOcsp(*certificate);
    }

    void addSigners(const _clsLastSignerCerts& signers) {
        for (int i = 0; i < signers.get_NumSignerCerts(); ++i) {
            const auto signer = signers.getSignerCertificate(i);
            ExtPtrArrayRc<Certificate> chain;
            bool reachesRoot = false;
            // A chain that cannot be built is logged and does not stop the update. The list then
            // falls back to the signer alone, since checkChain() takes the first and last elements
            // and needs at least one.
            if (!m_store->buildCertChain(signer, true, chain, reachesRoot, m_log)) logPdfParseError(m_log, 51212);
            CertificateIndex::List list;
            for (int j = 0; j < chain.getSize(); ++j) list.push_back(Ref(chain.elementAt(j)));
            if (list.empty()) list.push_back(signer);
            checkChain(list);
            for (const auto& certificate : list) addCertificate(certificate);
        }
        // Timestamp certificates go in singly; no chain is built for them here.
        for (int i = 0; i < signers.get_NumTstCerts(); ++i) addCertificate(signers.getTstCert(i));
    }

    // Notes failures without stopping, so one signer may add two lines while its certificates are
    // still stored. By default the signatures along the chain are checked and the root is not; one
    // log option drops the first check, the other adds the second.
    void checkChain(const CertificateIndex::List& chain) {
        if (!m_log.hasOption("NO_VERIFY_CERT_SIGNATURES") && !verifyCertChain(chain, ExpiredLinks::refused, m_log)) {
            m_log.LogError("One or more certificate signatures in the chain could not be verified.");
            noteFailure("Certificate signature verification failed", *chain[0]);
        }
        if (m_log.hasOption("REQUIRE_EXPLICITLY_TRUSTED_ROOTS") && !isTrustedRoot(*chain.back()->x509())) {
            m_log.LogError("Certificate chain root is not trusted.");
            noteFailure("Certificate chain root not trusted", *chain[0]);
        }
    }

    void write() {
        // An array is null when addStream() had nothing for it, and the one in the file then stays
        // as it was.
        for (const auto& object : {m_dss, m_certs, m_ocsps})
            if (object) m_pdf.objectsToWrite.push_back(object);
    }

    _qvPdf& m_pdf;
    const PdfDssUpdate& m_update;
    const _qvIoParams& m_io;
    LogBase& m_log;
    Ref<_qvPdfIndirectObj3> m_dss, m_certs, m_ocsps;
    _qvPdfDict* m_dictionary = nullptr;  // of m_dss
    CertificateIndex m_known;            // those that the document has in its store
    // Null until gatherIssuers() has run, so checkAddOcsp() and addSigners() must come after it.
    Ref<SystemCerts> m_store;
    std::set<std::string> m_replies;  // "serial issuer" of those that are there
    StringBuffer m_failures;
};

}  // namespace

bool addUpdateDss(_qvPdf& pdf, const PdfDssUpdate& update, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "addUpdateDss");
    if (!update.signatures.findPdfSignatures(log)) logPdfParseError(log, 51200);
    // Without a signed field nothing is changed and the result is true. This also lets addVri()
    // count on a signature with index 0.
    return update.signatures.signedFields().empty() || DssWriter(pdf, update, io, log).run();
}

bool getDssJson(_qvPdf& pdf, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getDssJson");
    _qvPdfDict catalog, dss;
    if (!pdf.getTrailerDictionary("/Root", catalog, log)) return logPdfParseError(log, 14500);
    out.setString("{");
    if (!catalog.getSubDictionary(pdf, "/DSS", dss, log)) return out.appendChar('}');
    // A size above 1 means that something follows the opening brace, so a comma is due before the
    // next key. The first key gives {"/VRI": and a second one ,"/Certs": after its value.
    const auto begin = [&out](TextView key) {
        if (out.getSize() > 1) out.appendChar(',');
        out.append3("\"", key, "\":");
    };
    // A missing key is left out. An object that cannot be written as JSON becomes null, as a key
    // without a value would break the text.
    const auto addObject = [&](TextView key) {
        const auto object = dss.getKeyObj(pdf, key, log);
        if (!object) return;
        begin(key);
        StringBuffer json;
        out.append(writeObjectJson(pdf, *object, key, {true, true}, json, log) ? json : StringBuffer("null"));
    };
    addObject("/VRI");
    if (dss.hasKey("/Certs")) {
        begin("/Certs");
        out.appendChar('[');
        bool isFirst = true;
        for (const DataBuffer& der : readStreams(pdf, dss, "/Certs", log)) {
            const auto certificate = Certificate::createFromDer(der.bytes(), log);
            if (!certificate) {
                logPdfParseError(log, 18336);
                continue;
            }
            out.append(isFirst ? "{" : ",{");
            // Cleared after a certificate has been parsed, so skipped entries at the start leave
            // no stray comma.
            isFirst = false;
            certificate->cert_appendDescriptiveJson(out, log);
            if (!log.hasOption("NoDssCertDer")) {
                // The leading comma relies on cert_appendDescriptiveJson() having written at least
                // one member.
                out.append(",\"der\":\"");
                out.appendBase64(der.getData(), der.getSize());
                out.appendChar('"');
            }
            out.append("}\n");
        }
        out.appendChar(']');
    }
    if (dss.hasKey("/OCSPs")) {
        begin("/OCSPs");
        out.appendChar('[');
        bool isFirst = true;
        for (const DataBuffer& der : readStreams(pdf, dss, "/OCSPs", log)) {
            const auto reply = makeRef<ClsJsonObject>();
            StringBuffer json;
            parseOcspReply(der, *reply, nullptr, log);
            reply->emitToSb(json, log);
            if (!isFirst) out.appendChar(',');
            isFirst = false;
            out.append(json);
        }
        out.appendChar(']');
    }
    addObject("/CRLs");
    return out.appendChar('}');
}

}  // namespace quarvel
