/*
 * Finds the signature fields in a document's form and checks the signatures they hold.
 * findPdfSignatures goes from the catalog to the form; visitFields and visitField then call each
 * other down the tree of fields, handing on name, type and value, and sort signature fields into
 * m_signed and m_unsigned. The index that the other methods take is a place in m_signed, so the
 * search must come before them. For a check, PdfSignedBytes turns /ByteRange into two spans of the
 * file, which are hashed as one stream, and /SubFilter decides how the result is compared with
 * /Contents.
 */
#include "pdf/PdfSignatures.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/RsaEngine.h"
#include "pdf/PdfJson.h"
#include "pdf/PdfScan.h"
#include "pdf/PdfText.h"
#include "pki/cms/Cades.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/Timestamps.h"

namespace quarvel {

// The fields

// What a field has from those above it
struct PdfSignatures::Inherited {
    std::string name, type;
    // Points into the dictionary of a field further up. visitFields holds that field's object
    // while it goes through the kids, so the pointer is good during the walk, but must not be kept
    // after it.
    const _qvPdfDictEntry* value = nullptr;
};

bool PdfSignatures::findPdfSignatures(LogBase& log) {
    LogContextExitor context(log, "findPdfSignatures");
    if (m_searched) return true;
    // Set before the walk, so that a later call does not append the same fields to the lists a
    // second time.
    m_searched = true;
    const auto root = m_pdf.getTrailerIndirectObject("/Root", log);
    if (!root) return fail(log, "/Root not found.");
    const _qvPdfDict* const catalog = root->loadDictionary(m_pdf, log);
    if (!catalog) return fail(log, "/Root not a dictionary.");
    _qvPdfDict permissions, form;
    m_mustStay = catalog->getSubDictionary(m_pdf, "/Perms", permissions, log) && !permissions.entries().empty();
    if (!catalog->getSubDictionary(m_pdf, "/AcroForm", form, log)) {
        log.LogInfo("This PDF is not signed.");
        return true;
    }
    // Some programs leave the fields of their signatures out of the form, but this flag is there.
    constexpr uint32_t appendOnly = 2;
    uint32_t flags = 0;
    // A value of 3 has the bit (3 & 2 is 2), a value of 1 has not (1 & 2 is 0). Without /SigFlags
    // the number stays 0.
    if (form.getDictUInt(m_pdf, "/SigFlags", flags, log) && (flags & appendOnly)) m_mustStay = true;
    std::vector<PdfRef> fields;
    if (!form.getDictArrayOfRefs(m_pdf, "/Fields", fields, log)) {
        log.LogInfo("This PDF is not signed..");
        return true;
    }
    const bool success = visitFields(fields, {}, 0, log);
    log.LogDataInt64("numSignatures", int64_t(m_signed.size()));
    return success;
}

bool PdfSignatures::visitFields(const std::vector<PdfRef>& refs, const Inherited& inherited, int depth, LogBase& log) {
    // The fields of the form have depth 0. Loops already end at m_visited; this limit is for long
    // chains of different objects, which would otherwise use up the stack.
    if (depth > 50) return fail(log, "The fields are nested too deeply.");
    bool success = true;
    for (const PdfRef ref : refs) {
        LogContextExitor context(log, "Field");
        // The number alone counts, without the generation. A field that is named twice, or is its
        // own descendant, is passed over here without an error.
        if (!m_visited.insert(ref.number).second) continue;
        const auto object = m_pdf.fetchPdfObject(ref, log);
        if (!object) {
            log.LogInfo("Indirect object reference to non-existent PDF object.");
            continue;
        }
        if (object->kind != PdfKind::dictionary) continue;
        const _qvPdfDict* const field = object->loadDictionary(m_pdf, log);
        // visitField stands to the left of &&, so it runs for this field even when an earlier one
        // has failed.
        success = (field ? visitField(ref, *field, inherited, depth, log) : logPdfParseError(log, 8691)) && success;
    }
    return success;
}

// Takes what is inherited by value: the name, type and value set here reach the kids, but not the
// next field beside this one. A field without /T adds nothing to the name.
bool PdfSignatures::visitField(PdfRef ref, const _qvPdfDict& field, Inherited inherited, int depth, LogBase& log) {
    DataBuffer name;
    if (field.hasKey("/T") && field.getDictString("/T", name, log)) {
        if (!inherited.name.empty()) inherited.name += '.';
        inherited.name += pdfTextToUtf8(name.text()).view();
        if (!m_pdf.mayTake(inherited.name.size())) return fail(log, "The names of the fields are too long.");
        m_names.insert(inherited.name);
    }
    StringBuffer type;
    if (field.getDictName(m_pdf, "/FT", type, log)) inherited.type = type.view();
    if (const auto* value = field.findEntry("/V")) inherited.value = value;

    // Kids with names are fields of their own. The others are where this field is to be seen.
    std::vector<PdfRef> kids, fields;
    PdfSignatureField found{ref, ref, {}, {}, inherited.name};
    const _qvPdfDict* widget = &field;
    if (field.hasKey("/Kids") && field.getDictArrayOfRefs(m_pdf, "/Kids", kids, log)) {
        for (const PdfRef kid : kids) {
            const auto object = m_pdf.fetchPdfObject(kid, log);
            const _qvPdfDict* const dictionary = object ? object->loadDictionary(m_pdf, log) : nullptr;
            if (!dictionary) continue;
            if (dictionary->hasKey("/T")) {
                fields.push_back(kid);
            } else if (found.widget == ref) {
                // Only the first kid without a name gets here: from then on found.widget differs
                // from ref.
                found.widget = kid;
                widget = dictionary;
            }
        }
        // A field with named kids is just a branch. It goes into neither list itself, but its type
        // and value go down to them.
        if (!fields.empty()) return visitFields(fields, inherited, depth + 1, log);
    }
    if (inherited.type != "/Sig") return true;
    // Asked of the widget, since the field itself need not have a page when its appearance is a
    // kid. Anything but a reference leaves the number at 0.
    if (widget->getEntryType("/P") == PdfKind::reference) widget->getDictRefNumbers("/P", found.page, log);
    size_t at = 0;
    const std::string_view value = inherited.value ? std::string_view(inherited.value->value) : std::string_view();
    // Goes by the text of the value: "12 0 R" makes a signed field, while a dictionary written in
    // place only marks the document. No value at all, or one of another kind, counts as not
    // signed.
    switch (kindOfObject(value, 0)) {
        case PdfKind::reference:
            parseRef(value, at, found.signature);
            m_signed.push_back(std::move(found));
            break;
        case PdfKind::dictionary:
            // Nothing refers to it, so it cannot be given out; but its bytes must stay.
            m_mustStay = true;
            break;
        default:
            if (found.page.number) m_unsigned.push_back(std::move(found));
    }
    return true;
}

Ref<_qvPdfIndirectObj> PdfSignatures::getSignatureObject(int index, LogBase& log) {
    LogContextExitor context(log, "getSignatureObject");
    if (index < 0 || size_t(index) >= m_signed.size()) {
        log.LogError("index out of range.");
        log.LogDataLong("index", index);
        log.LogDataInt64("numSignatures", int64_t(m_signed.size()));
        return nullptr;
    }
    auto signature = m_pdf.fetchPdfObject(m_signed[size_t(index)].signature, log);
    if (!signature) logPdfParseError(log, 86093);
    return signature;
}

const _clsLastSignerCerts* PdfSignatures::signerCerts(int index) const {
    const auto found = m_signers.find(index);
    return found == m_signers.end() ? nullptr : &found->second;
}

bool PdfSignatures::getVriKey(int index, StringBuffer& out, LogBase& log) {
    const auto signature = getSignatureObject(index, log);
    const _qvPdfDict* const dictionary = signature ? signature->loadDictionary(m_pdf, log) : nullptr;
    DataBuffer contents, digest;
    if (!dictionary || !dictionary->getDictString("/Contents", contents, log))
        return fail(log, "Failed to get signature /Contents.");
    // The whole decoded string is hashed, with any zeros that fill it up behind the signature. The
    // name is thus 41 characters long: the slash and two digits for each of 20 bytes.
    doHashToDb(contents.getData(), contents.getSize(), digest, HashId::sha1);
    out.setString("/");
    digest.toHexSb(out);
    return true;
}

// What is signed

bool PdfSignedBytes::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams&,
                                     uint32_t, LogBase&) {
    // A chunk never crosses from one part into the other. With parts of 100 and 50 bytes and room
    // for 80, the calls give 80, 20 and 50 bytes, and the last one sets end. At position 100 the
    // second part is read from its offset 0.
    const size_t first = m_parts[0].size();
    const auto rest = m_position < first ? m_parts[0].subspan(m_position) : m_parts[1].subspan(m_position - first);
    count = std::min(size, rest.size());
    std::copy_n(rest.data(), count, buffer);
    m_position += count;
    end = endOfStream();
    return true;
}

namespace {

// Where the string of /Contents stands in the text of a dictionary. It has digits and nothing else: nobody signs what
// stands in this place, so it must not hide an object.
struct ContentsPlace {
    size_t begin = 0, end = 0;
};
bool findContents(std::string_view text, ContentsPlace& place, LogBase& log) {
    // Starts behind the two opening brackets. Key and value are passed over in turn, each value as
    // a whole, so a /Contents inside a nested dictionary is not taken for this one.
    for (size_t at = skipWsAndComments(text, 2); at < text.size() && text[at] == '/';) {
        const size_t keyAt = at;
        if (!scanDirectObject(text, at, log)) return false;
        const std::string_view key = text.substr(keyAt, at - keyAt);
        place.begin = at = skipWsAndComments(text, at);
        if (!scanDirectObject(text, at, log)) return false;
        place.end = at;
        // Takes a hexadecimal string alone: a string in parentheses fails at its first character,
        // a dictionary at its second, which is a bracket and no digit.
        if (key == "/Contents")
            return text[place.begin] == '<' &&
                   std::ranges::all_of(text.substr(place.begin + 1, place.end - place.begin - 2),
                                       [](char c) { return hexValue(uint8_t(c)) >= 0 || isBlank(uint8_t(c)); });
        at = skipWsAndComments(text, at);
    }
    return false;
}

}  // namespace

bool PdfSignedBytes::setByteRange(_qvPdf& pdf, _qvPdfIndirectObj& signature, LogBase& log) {
    LogContextExitor context(log, "getByteRangeData");
    m_parts[0] = m_parts[1] = {};
    m_position = 0;
    const _qvPdfDict* const dictionary = signature.loadDictionary(pdf, log);
    if (!dictionary) return logPdfParseError(log, 12006);
    std::vector<int64_t> range;
    if (!dictionary->getDictArrayIntValues("/ByteRange", range, log))
        return fail(log, "Failed to get /ByteRange integer values.");
    for (size_t i = 0; i + 1 < range.size(); i += 2) {
        log.LogDataInt64("offset", range[i]);
        log.LogDataInt64("length", range[i + 1]);
    }
    const auto file = pdf.fileBytes();
    const auto size = int64_t(file.size());
    const auto isOutside = [size](int64_t value) { return value < 0 || value > size; };
    // Each value must lie within the file before two are added, so the sum can't overflow. Lists
    // of another length than four are refused at the end.
    if (range.size() == 4 && (std::ranges::any_of(range, isOutside) || range[2] + range[3] > size))
        return fail(log, "/ByteRange exceeded PDF size.");

    // The signature's own place is left out, and nothing else: else something could stand there that nobody signed.
    // Brackets and white space around it may go either way.
    ContentsPlace place;
    // Only an object that stands in the file by itself has an offset there. For others the place
    // of /Contents can't be compared with the range, and the check fails.
    const auto* const stored = signature.isFileBacked() ? static_cast<_qvPdfObject2*>(&signature) : nullptr;
    const bool isFound = stored && findContents(pdf.fileText().substr(stored->offset, stored->length), place, log);
    const auto isBlankBetween = [&](size_t from, size_t to) {
        return from <= to && skipWs(pdf.fileText().substr(0, to), from) == to;
    };
    // With /Contents from 1000 to 1500, brackets included, the first part may end at 1000, or at
    // 1001 when the bracket is signed too, and the second may begin at 1500 or 1499. A wider gap
    // may take in white space only.
    if (isFound && range.size() == 4 && range[0] == 0) {
        const auto gapBegin = size_t(range[1]), gapEnd = size_t(range[2]);
        const size_t begin = stored->offset + place.begin, end = stored->offset + place.end;
        if ((gapBegin == begin + 1 || isBlankBetween(gapBegin, begin)) &&
            (gapEnd == end - 1 || isBlankBetween(end, gapEnd))) {
            // The spans point into the document's own bytes, so the document must outlive this
            // source.
            m_parts[0] = file.first(gapBegin);
            m_parts[1] = file.subspan(gapEnd, size_t(range[3]));
            // A file of 2000 bytes with a second part of 400 from 1500 has 100 behind. That is no
            // failure: a later change may be appended without touching the signed bytes.
            if (const int64_t behind = size - range[2] - range[3]; behind > 0) {
                log.LogInfo("The file goes on behind the signed bytes: what stands there was changed or added later.");
                log.LogDataInt64("numBytesBehind", behind);
            }
            return true;
        }
    }
    return fail(log, "/ByteRange does not cover the document: it must leave out the signature's /Contents alone.");
}

// Checking

bool PdfSignatures::verifySignature(int index, SystemCerts& store, StringBuffer& dictionaryJson, const _qvIoParams& io,
                                    LogBase& log) {
    LogContextExitor context(log, "verifySignature");
    dictionaryJson.clear();
    log.LogDataLong("sigIndex", index);
    if (index < 0 || size_t(index) >= m_signed.size()) {
        log.LogError("sigIndex out of range.");
        log.LogDataInt64("numSignatures", int64_t(m_signed.size()));
        return false;
    }
    const auto signature = getSignatureObject(index, log);
    if (!signature) return fail(log, "No pSigObj!");
    writeObjectJson(m_pdf, *signature, {}, {}, dictionaryJson, log);
    // The entry for this index is made before the verdict, but is filled only by a valid check; a
    // failed one leaves what an earlier check found.
    const bool valid = verifyPdfSignature(*signature, store, m_signers[index], io, log);
    log.LogDataBool("signatureValid", valid);
    return valid;
}

bool PdfSignatures::verifyPdfSignature(_qvPdfIndirectObj& signature, SystemCerts& store, _clsLastSignerCerts& signers,
                                       const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "verifyPdfSignature");
    const _qvPdfDict* const dictionary = signature.loadDictionary(m_pdf, log);
    if (!dictionary) {
        log.LogDataLong("pdfObjType", int(signature.kind));
        return fail(log, "Not a signature dictionary.");
    }
    DataBuffer contents, digest;
    if (!dictionary->getDictString("/Contents", contents, log)) return fail(log, "Failed to get signature /Contents.");
    doHashToDb(contents.getData(), contents.getSize(), digest, HashId::sha1);
    log.LogDataHexDb("contents_sha1_hash", digest);
    StringBuffer subFilter;
    dictionary->getDictName(m_pdf, "/SubFilter", subFilter, log);
    if (log.isVerbose()) log.LogDataSb("/SubFilter", subFilter);

    PdfSignedBytes covered;
    if (!covered.setByteRange(m_pdf, signature, log)) return fail(log, "Failed to get /ByteRange data.");
    if (subFilter.equals("/adbe.x509.rsa_sha1"))
        return verifyRsaSha1(*dictionary, contents, covered, store, signers, log);

    Pkcs7 message;
    if (!message.loadPkcs7Der(contents, Pkcs7::signedDataType, &store, log))
        return fail(log, "Failed to create PKCS7 from /Contents DER.");
    const bool mustBeStamp = subFilter.equals("/ETSI.RFC3161");
    // A time stamp is signed by its authority, not by somebody who signs the document, so it
    // counts only where the dictionary itself announces one.
    if (message.isTimestamp() && !mustBeStamp) return fail(log, "A time stamp is no signature of a document.");
    bool valid = false;
    if (subFilter.equals("/adbe.pkcs7.sha1")) {
        // An older form: the message carries the digest of the document, and that is what is signed.
        DataBuffer ownDigest, documentDigest;
        valid = message.verifyOpaqueSignature(ownDigest, {}, io, log) &&
                hashDataSource(covered, documentDigest, nullptr, HashId::sha1, io.monitor(), log) &&
                (ownDigest.equals(documentDigest) || fail(log, "The signed digest is not that of the document."));
    } else {
        valid = message.verifyDetachedSignature(covered, {}, io, log) &&
                (!mustBeStamp || isByTimestampAuthority(message, log));
    }
    if (valid) signers.setLastSigningCertInfo(message, log);
    return valid;
}

// The oldest form: a bare signature, with its certificates beside it.
bool PdfSignatures::verifyRsaSha1(const _qvPdfDict& signature, const DataBuffer& contents, _qvDataSource& covered,
                                  SystemCerts& store, _clsLastSignerCerts& signers, LogBase& log) {
    LogContextExitor context(log, "adbe.x509_rsa_sha1");
    const auto value = signature.getKeyObj(m_pdf, "/Cert", log);
    std::vector<DataBuffer> certificates;
    if (value && value->kind == PdfKind::string) {
        if (!value->getStringValue(m_pdf, certificates.emplace_back(), log))
            return fail(log, "Failed to get signature /Cert.");
    } else if (value && value->kind == PdfKind::array) {
        StringBuffer text;
        std::vector<Ref<_qvPdfIndirectObj3>> elements;
        if (!value->getArrayText(m_pdf, text, log)) return fail(log, "Failed to get signature /Cert array.");
        if (!parseDirectArray(text.view(), elements, log)) return logPdfParseError(log, 51535);
        if (elements.empty()) return logPdfParseError(log, 51536);
        // The new element is there before it is filled, so a size of 1 at a failure means the
        // first certificate, which is the signer's.
        for (const auto& element : elements)
            if (!element->getStringValue(m_pdf, certificates.emplace_back(), log))
                return logPdfParseError(log, certificates.size() == 1 ? 51538 : 51539);
    } else {
        return logPdfParseError(log, 51047);
    }
    const auto signer = Certificate::createFromDer(certificates[0].bytes(), log);
    if (!signer) return fail(log, "Failed to decode /Cert data.");
    _qvPublicKey key;
    if (!signer->getCertPublicKey(key, log)) return fail(log, "Failed to Cert public key.");
    if (!key.isRsa()) return fail(log, "Failed to parse Cert public key.");

    const auto octets = DecodeToAsn(contents.bytes(), nullptr, log);
    if (!octets || !octets->isOctetString()) return fail(log, "Failed to parse ASN.1 /Contents.");
    DataBuffer rsaSignature, digest;
    octets->getAsnContent(rsaSignature);
    RsaSignature settings;
    settings.hashId = HashId::sha1;
    bool valid = false;
    // A check that can't be made ends here with a message; the verdict itself is in valid, and is
    // asked for below.
    if (!hashDataSource(covered, digest, nullptr, HashId::sha1, nullptr, log) ||
        !Rsa2::verifyHash(rsaSignature.bytes(), digest.bytes(), *key.rsaKey(), RsaHalf::publicKey, valid, settings,
                          log))
        return fail(log, "Failed to verify RSA signature.");
    if (!valid) return false;
    // The certificates of the issuers help to build this signer's chain.
    CertificateIndex brought;
    // One that can't be decoded is left out, as the verdict is settled by now and it could only
    // help with the chain.
    for (const DataBuffer& der : certificates)
        if (auto certificate = Certificate::createFromDer(der.bytes(), log)) brought.add(std::move(certificate));
    signers.setLastSigningCert(signer, makeRef<SystemCerts>(Ref(&store), std::move(brought)));
    return true;
}

}  // namespace quarvel
