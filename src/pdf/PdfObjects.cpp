#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "pdf/PdfDocument.h"
#include "pdf/PdfScan.h"

// The objects of a document, found by their numbers.

namespace quarvel {

namespace {

// How far one object may be fetched for the sake of another: a stream for its length, that out of an object stream.
constexpr size_t deepestFetch = 100;
// A number stands once in each section, and no more sections than that are read.
constexpr size_t mostVersions = 1100;
// What an object takes beside its text, about.
constexpr uint64_t objectOverhead = 256;

}  // namespace

void _qvPdf::clearDocument() {
    _qvPdf empty;
    empty.encryption.userPassword.takeDb(encryption.userPassword);
    empty.encryption.ownerPassword.takeDb(encryption.ownerPassword);
    *this = std::move(empty);
}

bool _qvPdf::mayTake(uint64_t size) {
    m_mayTake -= std::min(m_mayTake, size);
    return m_mayTake > 0;
}

bool _qvPdf::isWhole(LogBase& log) const {
    return m_mayTake > 0 || fail(log, "The document names its objects too often, or packs too many of them.");
}

Ref<_qvPdfIndirectObj> _qvPdf::fetchPdfObject(PdfRef ref, LogBase& log) {
    LogContextExitor context(log, "fetchPdfObject");
    const uint64_t key = uint64_t(ref.number) << 16 | ref.generation;
    auto known = m_objects.find(key);
    if (known == m_objects.end()) {
        // An object may need others, but neither itself nor too many.
        Ref<_qvPdfIndirectObj> object;
        const bool isCircle = std::ranges::find(m_fetching, ref) != m_fetching.end();
        if (!isCircle && m_fetching.size() < deepestFetch) {
            m_fetching.push_back(ref);
            object = findObject(ref, log);
            m_fetching.pop_back();
            // Another call may still read what this one no longer can.
            if (object || mayTake(0)) known = m_objects.emplace(key, std::move(object)).first;
        }
    }
    const bool isKnown = known != m_objects.end() && known->second;
    // What is not there may only have been too much to read.
    if (!isKnown && (m_mayScan == 0 || m_mayUnpack == 0)) m_mayTake = 0;
    mayTake(objectOverhead + (isKnown ? known->second->length : 0));
    if (!isWhole(log)) return nullptr;
    if (isKnown) return known->second;
    log.LogError("Did not find object number in cross reference subsections.");
    log.LogDataUint32("objNum", ref.number);
    log.LogDataUint32("genNum", ref.generation);
    return nullptr;
}

Ref<_qvPdfIndirectObj> _qvPdf::fetchObjectByRefText(TextView text, LogBase& log) {
    PdfRef ref;
    size_t at = 0;
    if (text.isNone()) {
        logPdfParseError(log, 6861);
        return nullptr;
    }
    auto object = parseRef(text, at, ref) ? fetchPdfObject(ref, log) : nullptr;
    if (!object) logPdfParseError(log, 6860);
    return object;
}

void _qvPdf::indexPlaces() {
    if (!m_places.empty()) return;
    m_places.reserve(m_numEntries);
    for (uint32_t i = 0; i < m_subSections.size(); ++i)
        for (uint32_t j = 0; j < m_subSections[i].entries.size(); ++j)
            m_places.push_back({m_subSections[i].first + j, i});
    if (!std::ranges::is_sorted(m_places, {}, &Place::number)) std::ranges::stable_sort(m_places, {}, &Place::number);
}

std::span<const _qvPdf::Place> _qvPdf::versionsOf(uint32_t number) {
    indexPlaces();
    const auto first = std::ranges::lower_bound(m_places, number, {}, &Place::number);
    const std::span<const Place> found(first, std::ranges::upper_bound(m_places, number, {}, &Place::number));
    return found.first(std::min(found.size(), mostVersions));
}

Ref<_qvPdfIndirectObj> _qvPdf::findObject(PdfRef ref, LogBase& log) {
    for (const Place& place : versionsOf(ref.number)) {
        if (!mayTake(objectOverhead)) break;
        const SubSection& run = m_subSections[place.subSection];
        if (auto object = fetchFromXrefSubSection(run.entries[ref.number - run.first], ref, log)) return object;
    }
    return nullptr;
}

Ref<_qvPdfIndirectObj> _qvPdf::fetchFromXrefSubSection(const SubSection::Entry& entry, PdfRef ref, LogBase& log) {
    LogContextExitor context(log, "fetchFromXrefSubSection");
    // In a damaged file something else may stand there. A change to it would take its number, and its place.
    const auto checked = [&](Ref<_qvPdfIndirectObj> object) {
        if (!object || object->ref == ref) return object;
        log.LogInfo("Another object stands in this one's place.");
        log.LogDataUint32("objNum", ref.number);
        log.LogDataUint32("foundObjNum", object->ref.number);
        return Ref<_qvPdfIndirectObj>();
    };
    if (entry.type == SubSection::Type::compressed) {
        if (ref.generation == 0) return checked(getCompressedObject(entry.offset, entry.generation, log));
        logPdfParseError(log, 8867);
        return nullptr;
    }
    if (entry.type == SubSection::Type::free || entry.generation != ref.generation) return nullptr;
    if (entry.offset == 0) {
        log.LogInfo("Object does not exist in this PDF.");
        log.LogDataUint32("objNum", ref.number);
        log.LogDataUint32("genNum", ref.generation);
        return nullptr;
    }
    size_t at = entry.offset;
    if (at >= m_file.getSize()) {
        logPdfParseError(log, 8840);
        return nullptr;
    }
    auto object = parseIndirectObject(at, log);
    if (!object) logPdfParseError(log, 8841);
    return checked(object);
}

Ref<_qvPdfObject2> _qvPdf::parseIndirectObject(size_t& at, LogBase& log) {
    const std::string_view text = fileText();
    const auto failed = [&log](uint32_t code) {
        logPdfParseError(log, code);
        return nullptr;
    };
    const size_t start = at = skipWs(text, at);
    if (at >= text.size()) return nullptr;
    const size_t numberEnd = skipDigits(text, at), generationAt = skipWsAndComments(text, numberEnd);
    const size_t generationEnd = skipDigits(text, generationAt);
    if (numberEnd == at) {
        log.LogDataQpStr("sbFragment", text.substr(at, 20));
        return failed(9500);
    }
    if (generationAt == numberEnd) return failed(9501);
    if (generationEnd == generationAt) return failed(9502);
    at = skipWsAndComments(text, generationEnd);
    if (at == generationEnd) return failed(9503);
    if (!startsWithAt(text, at, "obj")) return failed(9504);
    uint32_t number = 0, generation = 0;
    size_t numberAt = start, secondAt = generationAt;
    if (!parseUIntToken(text, numberAt, number) || !parseUIntToken(text, secondAt, generation)) return failed(9505);
    at = skipWsAndComments(text, at + 3);
    auto object = parseNextObject(at, log);
    if (!object) return failed(9506);
    if (!startsWithAt(text, at, "endobj")) return failed(9514);
    at += 6;
    object->ref = {number, uint16_t(generation)};
    object->start = uint32_t(start);
    object->end = uint32_t(at);
    at = skipWsAndComments(text, at);
    return object;
}

Ref<_qvPdfObject2> _qvPdf::parseNextObject(size_t& at, LogBase& log) {
    LogContextExitor context(log, "parseNextObject");
    const std::string_view text = fileText();
    auto object = makeRef<_qvPdfObject2>();
    object->kind = kindOfObject(text, at);
    if (object->kind == PdfKind::none) {
        log.LogError("Unrecognized PDF object.");
        log.LogDataQpStr("pdfData", text.substr(std::min(at, text.size()), 10));
        return nullptr;
    }
    object->isHexString = object->kind == PdfKind::string && text[at] == '<';
    object->offset = uint32_t(at);
    const size_t start = at;
    std::string_view lengthValue;
    const bool scanned = m_mayScan > 0 && scanDirectObject(text, at, log, &lengthValue);
    m_mayScan -= std::min<uint64_t>(m_mayScan, at - start);
    if (!scanned) {
        constexpr uint32_t codes[] = {0, 1558, 1556, 1550, 1551, 1552, 1561, 0, 0, 1559, 1556};
        const bool isSigned = object->kind == PdfKind::number && !isDigit(uint8_t(text[start]));
        logPdfParseError(log, object->isHexString ? 1553 : isSigned ? 1554 : codes[size_t(object->kind)]);
        return nullptr;
    }
    object->length = uint32_t(at - start);
    at = skipWsAndComments(text, at);
    if (object->kind == PdfKind::dictionary && startsWithAt(text, at, "stream")) {
        object->kind = PdfKind::stream;
        if (!parseStream(*object, at, lengthValue, log)) return nullptr;
        at = skipWsAndComments(text, at);
    }
    return object;
}

// From the word "stream" to behind "endstream".
bool _qvPdf::parseStream(_qvPdfObject2& object, size_t& at, std::string_view lengthValue, LogBase& log) {
    const std::string_view text = fileText();
    at += 6;
    if (at >= text.size()) return logPdfParseError(log, 1563);
    // The data begin in the next line, and may begin with white space of their own.
    size_t lineEnd = at;
    while (startsWithAt(text, lineEnd, " ") || startsWithAt(text, lineEnd, "\t")) ++lineEnd;
    if (startsWithAt(text, lineEnd, "\r\n"))
        at = lineEnd + 2;
    else if (startsWithAt(text, lineEnd, "\n") || startsWithAt(text, lineEnd, "\r"))
        at = lineEnd + 1;
    object.dataOffset = uint32_t(at);
    if (!lengthValue.empty() && !findStreamLength(lengthValue, object.dataLength, log))
        return logPdfParseError(log, 1561);
    if (object.dataLength > text.size() - at) return logPdfParseError(log, 1564);
    at = skipWsAndComments(text, at + object.dataLength);
    if (!startsWithAt(text, at, "endstream")) return logPdfParseError(log, 1010);
    at += 9;
    return true;
}

bool _qvPdf::findStreamLength(std::string_view value, uint32_t& length, LogBase& log) {
    size_t at = 0;
    if (kindOfObject(value, 0) != PdfKind::reference)
        return parseUIntToken(value, at, length) || logPdfParseError(log, 6092);
    LogContextExitor context(log, "followRefForLength");
    const auto object = fetchObjectByRefText(value, log);
    if (!object) return logPdfParseError(log, 6091);
    length = object->getIntValue(*this);
    return true;
}

Ref<_qvPdfIndirectObj> _qvPdf::getCompressedObject(uint32_t stream, size_t index, LogBase& log) {
    LogContextExitor context(log, "getCompressedObject");
    auto known = m_objectStreams.find(stream);
    if (known == m_objectStreams.end()) {
        // What was read before a failure counts, and the stream is not read again.
        Members members;
        if (!cacheObjectStream(stream, members, log)) logPdfParseError(log, 3772);
        if (!mayTake(0)) return nullptr;
        known = m_objectStreams.emplace(stream, std::move(members)).first;
    }
    if (index < known->second.size()) return known->second[index];
    log.LogDataInt64("objIdx", int64_t(index));
    log.LogDataInt64("szObjectStream", int64_t(known->second.size()));
    logPdfParseError(log, 3783);
    logPdfParseError(log, 8846);
    return nullptr;
}

bool _qvPdf::cacheObjectStream(uint32_t number, Members& members, LogBase& log) {
    LogContextExitor context(log, "cacheObjectStream");
    const auto stream = fetchPdfObject({number, 0}, log);
    if (!stream) return logPdfParseError(log, 8844);
    if (stream->kind != PdfKind::stream) return logPdfParseError(log, 8845);
    if (!stream->loadStreamDict(*this, log)) return logPdfParseError(log, 6834);
    const _qvPdfDict& dictionary = *stream->loadDictionary(*this, log);
    if (!dictionary.entryEquals("/Type", "/ObjStm")) {
        const auto* type = dictionary.findEntry("/Type");
        if (type)
            log.LogDataQpStr("sbType", type->value);
        else
            log.LogError("Has no /Type dictionary entry.");
        return logPdfParseError(log, 6830);
    }
    DataBuffer buffer;
    std::span<const uint8_t> data;
    if (m_mayUnpack == 0 || !stream->decodeStreamData2(*this, PdfOtherFilters::refuse, buffer, data, log))
        return logPdfParseError(log, 6831);
    m_mayUnpack -= std::min<uint64_t>(m_mayUnpack, data.size());
    uint32_t first = 0, count = 0;
    if (!dictionary.getDictUInt(*this, "/First", first, log)) return logPdfParseError(log, 5813);
    if (!dictionary.getDictUInt(*this, "/N", count, log)) return logPdfParseError(log, 5819);
    if (count == 0 || count > UINT16_MAX) return logPdfParseError(log, 5820);

    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    size_t at = 0;
    while (members.size() < count) {
        at = skipWsAndComments(text, at);
        if (at >= std::min<size_t>(first, text.size())) return logPdfParseError(log, 3739);
        if (!isObjHeaderStart(text, at)) return true;
        uint32_t member = 0, offset = 0;
        if (!parseTwoUInts(text, at, member, offset)) return logPdfParseError(log, 3740);
        size_t memberAt = size_t(first) + offset;
        auto object = m_mayUnpack > 0 ? parseNextObject3(text, memberAt, log) : nullptr;
        if (!object) return logPdfParseError(log, 3746);
        m_mayUnpack -= std::min<uint64_t>(m_mayUnpack, object->value.getSize() + objectOverhead);
        if (object->kind == PdfKind::reference) logPdfParseError(log, 3747);
        object->ref = {member, 0};
        object->isCompressed = true;
        members.push_back(std::move(object));
    }
    return true;
}

bool _qvPdf::getTrailerEntryRawData(TextView key, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getTrailerEntryRawData");
    for (const auto& trailer : m_trailers) {
        const _qvPdfDict* const dictionary = trailer->loadDictionary(*this, log);
        if (!dictionary) return logPdfParseError(log, 1792);
        if (dictionary->hasKey(key)) return dictionary->getDictRawData(key, out, log);
    }
    return false;
}

Ref<_qvPdfIndirectObj> _qvPdf::getTrailerIndirectObject(TextView key, LogBase& log) {
    LogContextExitor context(log, "getTrailerIndirectObject");
    for (const auto& trailer : m_trailers) {
        const _qvPdfDict* const dictionary = trailer->loadDictionary(*this, log);
        if (!dictionary) {
            logPdfParseError(log, 1791);
            return nullptr;
        }
        if (dictionary->hasKey(key)) return dictionary->dict_getDictIndirectObjRef(*this, key, log);
    }
    return nullptr;
}

bool _qvPdf::getTrailerDictionary(TextView key, _qvPdfDict& out, LogBase& log) {
    LogContextExitor context(log, "getTrailerDictionary");
    DataBuffer value;
    if (!getTrailerEntryRawData(key, value, log)) return false;
    if (kindOfObject(value.text(), 0) == PdfKind::reference) {
        const auto object = fetchObjectByRefText(value.text(), log);
        const _qvPdfDict* const dictionary = object ? object->loadDictionary(*this, log) : nullptr;
        if (!dictionary) return logPdfParseError(log, 3224);
        out = *dictionary;
        return true;
    }
    _qvPdfDict dictionary;
    size_t at = 0;
    if (!dictionary.parseDictionary(value.text(), at, log)) return false;
    out = std::move(dictionary);
    return true;
}

Ref<_qvPdfIndirectObj3> _qvPdf::newPdfDataObject(PdfKind kind, TextView value) {
    auto object = makeRef<_qvPdfIndirectObj3>();
    object->ref.number = ++m_lastObjectNumber;
    object->kind = kind;
    object->isHexString = kind == PdfKind::string && value.view().starts_with('<');
    object->value.appendStr(value);
    return object;
}

Ref<_qvPdfIndirectObj3> _qvPdf::newStreamObject(std::span<const uint8_t> data, bool compress) {
    auto object = newPdfDataObject(PdfKind::stream, {});
    object->value.append(data);
    _qvPdfDict dictionary;
    if (compress) dictionary.appendEntry("/Filter", "/FlateDecode");
    dictionary.setEntryUInt("/Length", uint32_t(data.size()));
    object->setDictionary(std::move(dictionary));
    return object;
}

}  // namespace quarvel
