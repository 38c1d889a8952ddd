#include "pdf/PdfObject.h"

#include "core/LogBase.h"
#include "pdf/PdfDocument.h"
#include "pdf/PdfScan.h"
#include "pdf/PdfStream.h"

namespace quarvel {

bool logPdfParseError(LogBase& log, uint32_t code) {
    log.LogDataUint32("pdfParseError", code);
    return false;
}

void PdfRef::appendRefText(StringBuffer& out) const {
    out.appendUInt32(number);
    out.appendChar(' ');
    out.appendUInt32(generation);
    out.append(" R");
}

// Any object

bool _qvPdfIndirectObj::getStringValue(_qvPdf& pdf, DataBuffer& out, LogBase& log) {
    if (kind != PdfKind::string) return logPdfParseError(log, isFileBacked() ? 12204 : 12203);
    StringBuffer buffer;
    return decodePdfString(plainText(pdf, buffer, log), out, log) ||
           logPdfParseError(log, isFileBacked() ? 12716 : 12206);
}

bool _qvPdfIndirectObj::getArrayText(_qvPdf& pdf, StringBuffer& out, LogBase& log) {
    if (kind != PdfKind::array) return logPdfParseError(log, isFileBacked() ? 10832 : 10830);
    StringBuffer buffer;
    return out.append(plainText(pdf, buffer, log));
}

bool _qvPdfIndirectObj::getNumberText(_qvPdf& pdf, StringBuffer& out, LogBase& log) {
    if (kind != PdfKind::number) return logPdfParseError(log, isFileBacked() ? 13205 : 13202);
    const std::string_view text = rawText(pdf);
    if (text.size() >= 64) return logPdfParseError(log, isFileBacked() ? 13201 : 13204);
    return out.append(text);
}

bool _qvPdfIndirectObj::getNameValue(_qvPdf& pdf, StringBuffer& out, LogBase& log) {
    if (kind != PdfKind::name) return logPdfParseError(log, isFileBacked() ? 13302 : 13305);
    return out.append(rawText(pdf));
}

bool _qvPdfIndirectObj::getReferenceText(_qvPdf& pdf, StringBuffer& out) const {
    PdfRef target;
    size_t at = 0;
    if (kind != PdfKind::reference || !parseRef(rawText(pdf), at, target)) return false;
    target.appendRefText(out);
    return true;
}

bool _qvPdfIndirectObj::getArrayOfReferences(_qvPdf& pdf, std::vector<PdfRef>& out, LogBase& log) {
    LogContextExitor context(log, "getArrayOfReferences");
    StringBuffer text;
    if (!getArrayText(pdf, text, log)) return logPdfParseError(log, 88500);
    return parseRefArray(text.view(), out) || logPdfParseError(log, 88501);
}

uint32_t _qvPdfIndirectObj::getIntValue(_qvPdf& pdf) {
    if (kind != PdfKind::number) return 0;
    const std::string_view text = rawText(pdf);
    size_t at = text.starts_with('+') ? 1 : 0;
    uint32_t value = 0;
    parseUIntToken(text, at, value);
    return value;
}

bool _qvPdfIndirectObj::getBoolValue(_qvPdf& pdf) { return kind == PdfKind::boolean && rawText(pdf).starts_with('t'); }

Ref<_qvPdfIndirectObj3> _qvPdfIndirectObj::cloneToIndirect(_qvPdf& pdf, LogBase& log) {
    auto copy = makeRef<_qvPdfIndirectObj3>();
    copy->ref = ref;
    copy->kind = kind;
    copy->isHexString = isHexString;
    copy->isTrailer = isTrailer;
    if (kind == PdfKind::dictionary || kind == PdfKind::stream) {
        const _qvPdfDict* const dictionary = loadDictionary(pdf, log);
        if (!dictionary) {
            logPdfParseError(log, 22443);
            return nullptr;
        }
        copy->m_dict = std::make_unique<_qvPdfDict>(*dictionary);
    }
    if (kind == PdfKind::stream) {
        std::span<const uint8_t> data;
        if (!decodeStreamData2(pdf, PdfOtherFilters::giveAsStored, copy->value, data, log)) {
            logPdfParseError(log, 22452);
            return nullptr;
        }
        if (data.data() != copy->value.getData()) copy->value = DataBuffer(data);
    } else if (kind != PdfKind::dictionary) {
        StringBuffer buffer;
        copy->value.appendStr(plainText(pdf, buffer, log));
    }
    return copy;
}

// In the file

std::string_view _qvPdfObject2::rawText(const _qvPdf& pdf) const { return pdf.fileText().substr(offset, length); }

std::string_view _qvPdfObject2::plainText(_qvPdf& pdf, StringBuffer& buffer, LogBase& log) const {
    const std::string_view text = rawText(pdf);
    if (isTrailer || !pdf.encryption.coversStrings() || text.find_first_of("(<") == std::string_view::npos) return text;
    // An array may have a million strings, and be asked for as often.
    StringBuffer& plain = kind == PdfKind::array ? m_plainArray : buffer;
    if (plain.isEmpty()) pdf.encryption.decryptStrings(ref, text, plain, log);
    return plain.view();
}

_qvPdfDict* _qvPdfObject2::loadDictionary(_qvPdf& pdf, LogBase& log) {
    if (m_dict || (kind != PdfKind::dictionary && kind != PdfKind::stream)) return m_dict.get();
    auto dictionary = std::make_unique<_qvPdfDict>();
    StringBuffer buffer;
    size_t at = 0;
    const bool success = dictionary->parseDictionary(plainText(pdf, buffer, log), at, log);
    pdf.mayTake(dictionary->heapSize());  // also for a broken one, which is read again each time
    if (success)
        m_dict = std::move(dictionary);
    else
        logPdfParseError(log, 11008);
    return m_dict.get();
}

bool _qvPdfObject2::loadStreamDict(_qvPdf& pdf, LogBase& log) {
    if (kind != PdfKind::stream) return false;
    return loadDictionary(pdf, log) || logPdfParseError(log, 11001);
}

bool _qvPdfObject2::decodeStreamData2(_qvPdf& pdf, PdfOtherFilters others, DataBuffer& buffer,
                                      std::span<const uint8_t>& data, LogBase& log) {
    LogContextExitor context(log, "decodeStreamData2");
    buffer.clear();
    data = {};
    if (!loadStreamDict(pdf, log)) return logPdfParseError(log, 41904);
    const PdfFilter filter = getStreamFilterParams(*m_dict, log);
    if (others == PdfOtherFilters::refuse && filter.kind == PdfFilter::Kind::unsupported)
        return logPdfParseError(log, 41964);
    const bool isPacked = filter.kind == PdfFilter::Kind::flate;
    std::span<const uint8_t> stored = pdf.fileBytes().subspan(dataOffset, dataLength);
    DataBuffer decrypted;
    if (pdf.encryption.coversStream(*m_dict)) {
        if (!pdf.encryption.pdfDecrypt(ref, _qvPdfEncrypt::Part::stream, stored, decrypted, log))
            return logPdfParseError(log, isPacked ? 41906 : 41905);
        if (!isPacked) buffer.takeDb(decrypted);
        stored = isPacked ? decrypted.bytes() : buffer.bytes();
    }
    if (isPacked) {
        if (!unpackFlate(stored, filter, buffer, log)) return logPdfParseError(log, 41908);
        buffer.minimizeMemory();
        stored = buffer.bytes();
    }
    data = stored;
    return true;
}

// With its own value

_qvPdfDict* _qvPdfIndirectObj3::loadDictionary(_qvPdf& pdf, LogBase& log) {
    if (m_dict) return m_dict.get();
    if (kind != PdfKind::dictionary) {
        logPdfParseError(log, kind == PdfKind::stream ? 11333 : 11003);
        return nullptr;
    }
    auto dictionary = std::make_unique<_qvPdfDict>();
    size_t at = 0;
    const bool success = dictionary->parseDictionary(value.text(), at, log);
    pdf.mayTake(dictionary->heapSize());
    if (success) {
        m_dict = std::move(dictionary);
        value.clearWithDeallocate();
    } else {
        logPdfParseError(log, 11006);
    }
    return m_dict.get();
}

bool _qvPdfIndirectObj3::decodeStreamData2(_qvPdf&, PdfOtherFilters, DataBuffer&, std::span<const uint8_t>& data,
                                           LogBase& log) {
    if (kind != PdfKind::stream) return logPdfParseError(log, 12380);
    data = value.bytes();
    return true;
}

bool _qvPdfIndirectObj3::appendRefToArray(PdfRef target, LogBase& log) {
    if (kind != PdfKind::array) return logPdfParseError(log, 17350);
    StringBuffer text(value.text());
    text.trim();
    if (!text.endsWith("]")) return logPdfParseError(log, 17352);
    text.shorten(1);
    text.trim();
    if (!text.equals("[")) text.appendChar(' ');
    target.appendRefText(text);
    text.appendChar(']');
    value.takeSb(text);
    return true;
}

bool _qvPdfIndirectObj3::writeToDb3(_qvPdf& pdf, Form form, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "writeToDb3");
    if (form == Form::object) {
        StringBuffer header = ref.text();
        header.shorten(1);
        out.appendStr(header);
        out.appendStr("obj\n");
    }
    if (m_dict) {
        DataBuffer data, text;
        if (kind == PdfKind::stream) {
            if (!writeStreamDataToDb3(pdf, data, log)) return logPdfParseError(log, 19607);
            m_dict->setEntryUInt("/Length", uint32_t(data.getSize()));
        }
        if (!m_dict->dictWriteToDb(text, log) || !writeText(pdf, text.text(), out, log))
            return logPdfParseError(log, 19606);
        if (kind == PdfKind::stream) {
            out.appendStr("\nstream\n");
            out.appendDb(data);
            out.appendStr("\nendstream");
        }
    } else if (kind == PdfKind::stream) {
        return logPdfParseError(log, 19656);
    } else if (value.isEmpty()) {
        return logPdfParseError(log, 19605);
    } else {
        // What may stand behind the object stays out.
        size_t end = 0;
        if (!scanDirectObject(value.text(), end, log) || !writeText(pdf, value.text().substr(0, end), out, log))
            return logPdfParseError(log, kind == PdfKind::array ? 19602 : 19601);
    }
    out.appendChar('\n');
    if (form == Form::object) out.appendStr("endobj\n");
    return true;
}

bool _qvPdfIndirectObj3::writeText(_qvPdf& pdf, std::string_view text, DataBuffer& out, LogBase& log) const {
    if (isTrailer || !pdf.encryption.coversStrings()) return out.appendStr(text);
    StringBuffer encrypted;
    return pdf.encryption.encryptStrings(ref, text, encrypted, log) && out.appendSb(encrypted);
}

bool _qvPdfIndirectObj3::writeStreamDataToDb3(_qvPdf& pdf, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "writeStreamDataToDb3");
    const PdfFilter filter = getStreamFilterParams(*m_dict, log);
    if (filter.kind == PdfFilter::Kind::flate) {
        if (!packFlate(value, filter, out, log)) return logPdfParseError(log, filter.predictor == 1 ? 71014 : 71029);
    } else {
        out.appendDb(value);
    }
    if (!pdf.encryption.coversStream(*m_dict)) return true;
    DataBuffer encrypted;
    if (!pdf.encryption.pdfEncrypt(ref, _qvPdfEncrypt::Part::stream, out.bytes(), encrypted, log)) return false;
    out.takeDb(encrypted);
    return true;
}

// Out of a text

Ref<_qvPdfIndirectObj3> parseNextObject3(std::string_view text, size_t& at, LogBase& log) {
    LogContextExitor context(log, "parseNextObject3");
    at = skipWsAndComments(text, at);
    if (at >= text.size()) return nullptr;
    auto object = makeRef<_qvPdfIndirectObj3>();
    object->kind = kindOfObject(text, at);
    object->isHexString = object->kind == PdfKind::string && text[at] == '<';
    const size_t start = at;
    if (!scanDirectObject(text, at, log)) {
        constexpr uint32_t codes[] = {0, 1883, 1755, 1810, 1811, 1812, 1761, 0, 0, 1884, 1755};
        if (const uint32_t code = codes[size_t(object->kind)]) logPdfParseError(log, object->isHexString ? 1753 : code);
        return nullptr;
    }
    object->length = uint32_t(at - start);
    object->value.append(text.data() + start, object->length);
    at = skipWsAndComments(text, at);
    return object;
}

bool parseDirectArray(std::string_view text, std::vector<Ref<_qvPdfIndirectObj3>>& out, LogBase& log) {
    constexpr size_t most = 1'000'000;  // each takes up to a hundred times its text; no report has as many
    LogContextExitor context(log, "parseDirectArray");
    if (text.empty()) return logPdfParseError(log, 46920);
    size_t at = skipWsAndComments(text, 0);
    if (!startsWithAt(text, at, "[")) return logPdfParseError(log, 46922);
    at = skipWsAndComments(text, at + 1);
    while (!startsWithAt(text, at, "]")) {
        if (at >= text.size() || out.size() == most) return logPdfParseError(log, 46921);
        auto element = parseNextObject3(text, at, log);
        if (!element) return logPdfParseError(log, 46922);
        out.push_back(std::move(element));
    }
    return true;
}

bool parseRefArray(std::string_view text, std::vector<PdfRef>& out) {
    size_t at = skipWsAndComments(text, 0);
    if (!startsWithAt(text, at, "[")) return false;
    for (;;) {
        at = skipWsAndComments(text, at + 1);
        if (startsWithAt(text, at, "]")) return true;
        if (startsWithAt(text, at, "null")) {
            at += 3;
            continue;
        }
        PdfRef ref;
        if (!parseRef(text, at, ref)) return false;
        at = skipWsAndComments(text, at);
        if (!startsWithAt(text, at, "R")) return false;
        out.push_back(ref);
    }
}

}  // namespace quarvel
