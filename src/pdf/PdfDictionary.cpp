#include "pdf/PdfDictionary.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "pdf/PdfDocument.h"
#include "pdf/PdfScan.h"

namespace quarvel {

namespace {

constexpr size_t longestNumberText = 40;
constexpr size_t mostEntries = 1'000'000;  // each takes up to 32 times its text; real ones have thousands

bool isReferenceText(std::string_view value) { return kindOfObject(value, 0) == PdfKind::reference; }

// A number in an array, which moves the position behind it. What stands there must be nothing but that number.
template <class T>
bool parseNumber(std::string_view text, size_t& at, T& out) {
    const char* const end = text.data() + text.size();
    const char* start = text.data() + at;
    if (start < end && *start == '+') ++start;
    const auto result = [&] {
        if constexpr (std::is_floating_point_v<T>)
            return std::from_chars(start, end, out, std::chars_format::fixed);
        else
            return std::from_chars(start, end, out);
    }();
    // "inf" and "nan" are numbers there, but not here.
    if (result.ec != std::errc() || isLetter(uint8_t(result.ptr[-1]))) return false;
    at = size_t(result.ptr - text.data());
    return at == text.size() || isBlank(uint8_t(text[at])) || text[at] == ']' || text[at] == '%';
}

template <class T>
bool parseNumbers(std::string_view text, size_t most, std::vector<T>& out) {
    for (size_t at = 1;;) {
        at = skipWsAndComments(text, at);
        if (at >= text.size()) return false;
        if (text[at] == ']' || out.size() == most) return true;
        T value{};
        if (!parseNumber(text, at, value)) return false;
        out.push_back(value);
    }
}

}  // namespace

bool _qvPdfDict::parseDictionary(std::string_view text, size_t& at, LogBase& log) {
    if (at >= text.size()) return logPdfParseError(log, 1039);
    if (!startsWithAt(text, at, "<<")) return logPdfParseError(log, 1040);
    at = skipWsAndComments(text, at + 2);
    while (at < text.size() && text[at] != '>') {
        const size_t keyAt = at;
        if (text[at] != '/' || m_entries.size() == mostEntries) return logPdfParseError(log, 1042);
        if (!scanDirectObject(text, at, log)) return logPdfParseError(log, 1043);
        const std::string_view key = text.substr(keyAt, at - keyAt);
        const size_t valueAt = at = skipWsAndComments(text, at);
        if (!scanDirectObject(text, at, log)) return logPdfParseError(log, 1043);
        m_entries.push_back({std::string(key), std::string(text.substr(valueAt, at - valueAt))});
        at = skipWsAndComments(text, at);
    }
    if (!startsWithAt(text, at, ">>")) return logPdfParseError(log, 1041);
    at += 2;
    return true;
}

bool _qvPdfDict::dictWriteToDb(DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "dictWriteToDb");
    out.appendStr("<<");
    for (const auto& [key, value] : m_entries) {
        if (key.empty() || value.empty()) return logPdfParseError(log, 88100);
        if (key[0] != '/') return logPdfParseError(log, 88101);
        size_t end = 0;
        if (!scanDirectObject(value, end, log)) return logPdfParseError(log, 88102);
        out.appendStr(key);
        if (std::string_view("/<([").find(value[0]) == std::string_view::npos) out.appendChar(' ');
        out.append(value.data(), end);
    }
    return out.appendStr(">>");
}

void _qvPdfDict::logDictEntries(TextView tag, LogBase& log) const {
    constexpr size_t longest = 2000;  // a log with more is of no use
    LogContextExitor context(log, tag);
    for (const auto& [key, value] : m_entries)
        log.LogDataQpStr(std::string_view(key).substr(0, longest), std::string_view(value).substr(0, longest));
}

const _qvPdfDictEntry* _qvPdfDict::findEntry(TextView key) const {
    const auto found = std::ranges::find(m_entries, key.view(), &_qvPdfDictEntry::key);
    return found == m_entries.end() ? nullptr : &*found;
}

bool _qvPdfDict::entryEquals(TextView key, TextView text) const {
    const auto* entry = findEntry(key);
    return entry && text.view().starts_with(entry->value);
}

PdfKind _qvPdfDict::getEntryType(TextView key) const {
    const auto* entry = findEntry(key);
    return entry ? kindOfObject(entry->value, 0) : PdfKind::none;
}

bool _qvPdfDict::getDictRawData(TextView key, DataBuffer& out, LogBase& log) const {
    const auto* entry = findEntry(key);
    if (!entry) return false;
    if (entry->value.empty()) return logPdfParseError(log, 6910);
    return out.appendStr(entry->value);
}

bool _qvPdfDict::getDictRawText(TextView key, StringBuffer& out, LogBase& log) const {
    const auto* entry = findEntry(key);
    if (!entry) return false;
    if (entry->value.empty()) return logPdfParseError(log, 6916);
    return out.append(entry->value);
}

bool _qvPdfDict::getDictString(TextView key, DataBuffer& out, LogBase& log) const {
    const auto* entry = findEntry(key);
    return entry && (decodePdfString(entry->value, out, log) || logPdfParseError(log, 41705));
}

bool _qvPdfDict::getDictRefNumbers(TextView key, PdfRef& out, LogBase& log) const {
    const auto* entry = findEntry(key);
    if (!entry || entry->value.empty()) return logPdfParseError(log, 6920);
    if (!isReferenceText(entry->value)) return logPdfParseError(log, 6921);
    size_t at = 0;
    return parseRef(entry->value, at, out) || logPdfParseError(log, 6922);
}

bool _qvPdfDict::getDictEntryText(_qvPdf& pdf, TextView key, StringBuffer& out, LogBase& log) const {
    const auto* entry = findEntry(key);
    if (!entry) return false;
    if (entry->value.empty() || entry->value.size() > longestNumberText) return logPdfParseError(log, 6720);
    if (!isReferenceText(entry->value)) return out.append(entry->value);
    const auto object = pdf.fetchObjectByRefText(entry->value, log);
    return object ? object->getNumberText(pdf, out, log) : logPdfParseError(log, 6721);
}

bool _qvPdfDict::getDictUInt(_qvPdf& pdf, TextView key, uint32_t& out, LogBase& log) const {
    out = 0;
    StringBuffer text;
    if (!getDictEntryText(pdf, key, text, log)) return false;
    size_t at = text.beginsWith("+") ? 1 : 0;
    parseUIntToken(text.view(), at, out);
    return true;
}

bool _qvPdfDict::getDictInt(_qvPdf& pdf, TextView key, int32_t& out, LogBase& log) const {
    out = 0;
    StringBuffer text;
    if (!getDictEntryText(pdf, key, text, log)) return false;
    // Sets of flags also come as the unsigned numbers that have the same bits.
    out = int32_t(uint32_t(text.int64Value()));
    return true;
}

bool _qvPdfDict::getDictBool(_qvPdf& pdf, TextView key, bool& out, LogBase& log) const {
    const auto* entry = findEntry(key);
    if (!entry) return false;
    if (isReferenceText(entry->value)) {
        const auto object = pdf.fetchObjectByRefText(entry->value, log);
        if (!object) return logPdfParseError(log, 6621);
        if (object->kind != PdfKind::boolean) return false;
        out = object->getBoolValue(pdf);
        return true;
    }
    if (kindOfObject(entry->value, 0) != PdfKind::boolean) return logPdfParseError(log, 6620);
    out = entry->value == "true";
    return true;
}

bool _qvPdfDict::getDictName(_qvPdf& pdf, TextView key, StringBuffer& out, LogBase& log) const {
    const auto* entry = findEntry(key);
    if (!entry) return false;
    if (entry->value.empty()) return logPdfParseError(log, 6740);
    if (isReferenceText(entry->value)) {
        const auto object = pdf.fetchObjectByRefText(entry->value, log);
        if (!object) return logPdfParseError(log, 6741);
        return object->kind == PdfKind::name && object->getNameValue(pdf, out, log);
    }
    if (entry->value[0] != '/') return logPdfParseError(log, 6744);
    return out.append(entry->value);
}

Ref<_qvPdfIndirectObj> _qvPdfDict::dict_getDictIndirectObjRef(_qvPdf& pdf, TextView key, LogBase& log) const {
    const auto* entry = findEntry(key);
    if (!entry) return nullptr;
    if (entry->value.empty()) {
        logPdfParseError(log, 6780);
        return nullptr;
    }
    if (isReferenceText(entry->value)) return pdf.fetchObjectByRefText(entry->value, log);
    LogContextExitor context(log, "dict_getDictIndirectObjRef");
    log.LogData("dictKey", key);
    log.LogDataQpStr("dictValue", entry->value);
    log.LogError("failed to get indirect object reference.");
    logPdfParseError(log, 6781);
    return nullptr;
}

bool _qvPdfDict::getSubDictionary(_qvPdf& pdf, TextView key, _qvPdfDict& out, LogBase& log) const {
    LogContextExitor context(log, "getSubDictionary");
    const auto* entry = findEntry(key);
    if (!entry) return false;
    if (entry->value.empty()) return logPdfParseError(log, 6910);
    if (isReferenceText(entry->value)) {
        const auto object = pdf.fetchObjectByRefText(entry->value, log);
        if (!object) return logPdfParseError(log, 3445);
        const _qvPdfDict* const dictionary = object->loadDictionary(pdf, log);
        if (!dictionary) return logPdfParseError(log, 3444);
        out = *dictionary;
        return true;
    }
    _qvPdfDict dictionary;
    size_t at = 0;
    if (!dictionary.parseDictionary(entry->value, at, log)) return false;
    out = std::move(dictionary);
    return true;
}

Ref<_qvPdfIndirectObj> _qvPdfDict::getKeyObj(_qvPdf& pdf, TextView key, LogBase& log) const {
    LogContextExitor context(log, "getKeyObj");
    const auto* entry = findEntry(key);
    return entry ? getEntryObjectAt(size_t(entry - m_entries.data()), pdf, true, log) : nullptr;
}

Ref<_qvPdfIndirectObj> _qvPdfDict::getEntryObjectAt(size_t index, _qvPdf& pdf, bool followReferences,
                                                    LogBase& log) const {
    if (index >= m_entries.size() || m_entries[index].value.empty()) return nullptr;
    const std::string_view value = m_entries[index].value;
    const PdfKind kind = kindOfObject(value, 0);
    if (kind != PdfKind::reference || !followReferences) return pdf.newPdfDataObject(kind, value);
    PdfRef ref;
    size_t at = 0;
    if (parseRef(value, at, ref)) return pdf.fetchPdfObject(ref, log);
    logPdfParseError(log, 18640);
    return nullptr;
}

bool _qvPdfDict::getDictArrayIntValues(TextView key, std::vector<int64_t>& out, LogBase& log) const {
    LogContextExitor context(log, "getDictArrayIntValues");
    const auto* entry = findEntry(key);
    if (!entry) return false;
    if (entry->value.empty()) return logPdfParseError(log, 6790);
    if (isReferenceText(entry->value)) return logPdfParseError(log, 6792);
    return (entry->value[0] == '[' && parseNumbers(entry->value, SIZE_MAX, out)) || logPdfParseError(log, 6764);
}

bool _qvPdfDict::getDictArrayFloatValues(TextView key, size_t most, std::vector<double>& out, LogBase& log) const {
    LogContextExitor context(log, "getDictArrayFloatValues");
    const auto* entry = findEntry(key);
    if (!entry) return false;
    if (entry->value.empty()) return logPdfParseError(log, 67490);
    if (isReferenceText(entry->value)) return logPdfParseError(log, 67492);
    return (entry->value[0] == '[' && parseNumbers(entry->value, most, out)) || logPdfParseError(log, 67464);
}

bool _qvPdfDict::getDictArrayOfRefs(_qvPdf& pdf, TextView key, std::vector<PdfRef>& out, LogBase& log) const {
    const auto* entry = findEntry(key);
    if (!entry) {
        log.LogError("Dictionary entry not found");
        log.LogData("key", key);
        return false;
    }
    if (entry->value.empty()) return logPdfParseError(log, 6760);
    if (!isReferenceText(entry->value)) return parseRefArray(entry->value, out) || logPdfParseError(log, 6764);
    const auto object = pdf.fetchObjectByRefText(entry->value, log);
    if (!object) return logPdfParseError(log, 6762);
    if (object->kind != PdfKind::array) return logPdfParseError(log, 6767);
    StringBuffer text;
    if (!object->getArrayText(pdf, text, log)) return logPdfParseError(log, 6768);
    return parseRefArray(text.view(), out) || logPdfParseError(log, 6764);
}

void _qvPdfDict::appendEntry(TextView key, TextView value) {
    m_entries.push_back({std::string(key.view()), std::string(value.view())});
}

void _qvPdfDict::addEntryIfAbsent(TextView key, TextView value) {
    if (!hasKey(key)) appendEntry(key, value);
}

void _qvPdfDict::setEntryText(TextView key, TextView value) {
    const auto found = std::ranges::find(m_entries, key.view(), &_qvPdfDictEntry::key);
    if (found == m_entries.end())
        appendEntry(key, value);
    else
        found->value = std::string(value.view());
}

void _qvPdfDict::setEntryUInt(TextView key, uint32_t value) { setEntryText(key, std::to_string(value)); }

bool _qvPdfDict::addOrUpdateSubDict(TextView key, const _qvPdfDict& value, LogBase& log) {
    LogContextExitor context(log, "addOrUpdateSubDict");
    DataBuffer text;
    if (!value.dictWriteToDb(text, log)) return false;
    setEntryText(key, text.text());
    return true;
}

void _qvPdfDict::removeEntry(TextView key) {
    const auto found = std::ranges::find(m_entries, key.view(), &_qvPdfDictEntry::key);
    if (found != m_entries.end()) m_entries.erase(found);
}

}  // namespace quarvel
