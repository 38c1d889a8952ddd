#include <algorithm>
#include <bit>
#include <unordered_map>

#include "core/LogBase.h"
#include "pdf/PdfDocument.h"

// Files with changes: the old one with something behind it, or a new one.

namespace quarvel {

namespace {

// Where the new cross-references say that an object is.
struct _qvXrefRewriteEntry {
    uint32_t number;
    uint32_t offset;      // or the number of the object stream, or the next free number
    uint16_t generation;  // or the place in the object stream
    char type;            // 'n' in use, 'f' free, 'c' compressed
};
using Entries = std::vector<_qvXrefRewriteEntry>;

// Calls with each run of consecutive numbers: its first entry, and the one behind it.
template <class Each>
void forEachRun(const Entries& entries, Each each) {
    for (auto first = entries.begin(); first != entries.end();) {
        auto end = first + 1;
        while (end != entries.end() && end->number == end[-1].number + 1) ++end;
        each(first, end);
        first = end;
    }
}

void appendNumber(uint64_t value, size_t width, DataBuffer& out) {
    const std::string digits = std::to_string(value);
    out.appendCharN('0', width - std::min(width, digits.size()));
    out.appendStr(digits);
}

unsigned bytesFor(uint32_t value) { return std::max(1u, (unsigned(std::bit_width(value)) + 7) / 8); }

void appendField(uint32_t value, unsigned width, DataBuffer& out) {
    while (width-- > 0) out.appendChar(uint8_t(value >> (8 * width)));
}

}  // namespace

// One write. What it makes stands behind the first bytes of the file, if these stay.
struct _qvPdf::Writer {
    enum class History { kept, none };

    _qvPdf& pdf;
    DataBuffer& out;
    const History history;
    LogBase& log;
    const size_t base = history == History::kept ? pdf.m_file.getSize() : 0;
    Entries entries = {};

    uint32_t position() const { return uint32_t(base + out.getSize()); }

    bool writeObjects() {
        std::unordered_map<uint32_t, const _qvPdfIndirectObj3*> last;
        for (const auto& object : pdf.objectsToWrite) last[object->ref.number] = object.get();
        for (const auto& object : pdf.objectsToWrite) {
            if (last[object->ref.number] != object.get()) continue;
            entries.push_back({object->ref.number, position(), object->ref.generation, 'n'});
            if (!object->writeToDb3(pdf, _qvPdfIndirectObj3::Form::object, out, log))
                return logPdfParseError(log, history == History::kept ? 18001 : 185101);
        }
        return true;
    }

    bool copyObjects();
    bool copyObject(uint32_t number, const SubSection::Entry& entry);

    // Ends the file.
    bool writeXref(bool asStream) {
        const uint32_t start = position();
        uint32_t number = 0;
        if (asStream) {
            number = ++pdf.m_lastObjectNumber;
            entries.push_back({number, start, 0, 'n'});
        }
        std::ranges::sort(entries, {}, &_qvXrefRewriteEntry::number);
        if (!(asStream ? writeXrefStmObj(number) : writeXrefStandard()))
            return fail(log, asStream ? "Failed to write consolidated xref stream object."
                                      : "Failed to write consolidated standard xref.");
        out.appendStr("startxref\r\n");
        appendNumber(start, 1, out);
        out.appendStr("\r\n%%EOF\r\n");
        return base + out.getSize() < UINT32_MAX || fail(log, "The PDF becomes too large.");
    }

    bool makeTrailer(_qvPdfDict& trailer) {
        if (pdf.m_trailers.empty()) return fail(log, "No trailer");
        for (const auto& older : pdf.m_trailers) {
            const _qvPdfDict* const dictionary = older->loadDictionary(pdf, log);
            if (!dictionary) return logPdfParseError(log, 17601);
            if (older == pdf.m_trailers[0]) {
                trailer = *dictionary;
                continue;
            }
            // The newest trailer should have them all, but some are found only in an older one.
            for (TextView key : {"/Root", "/Info", "/ID", "/Encrypt"})
                if (const auto* entry = dictionary->findEntry(key)) trailer.addEntryIfAbsent(key, entry->value);
        }
        trailer.setEntryUInt("/Size", pdf.m_lastObjectNumber + 1);
        trailer.removeEntry("/XRefStm");
        if (history == History::kept)
            trailer.setEntryUInt("/Prev", pdf.m_newestSection);
        else
            trailer.removeEntry("/Prev");
        return true;
    }

    bool writeXrefStandard() {
        if (entries.empty()) return fail(log, "No object entries");
        out.appendStr("xref\r");
        forEachRun(entries, [this](auto first, auto end) {
            appendNumber(first->number, 1, out);
            out.appendChar(' ');
            appendNumber(uint64_t(end - first), 1, out);
            out.appendChar('\r');
            for (; first != end; ++first) {
                appendNumber(first->offset, 10, out);
                out.appendChar(' ');
                appendNumber(first->generation, 5, out);
                out.appendTwoBytes(' ', uint8_t(first->type));
                out.appendStr("\r\n");
            }
        });
        _qvPdfDict trailer;
        if (!makeTrailer(trailer)) return false;
        out.appendStr("trailer\r");
        return trailer.dictWriteToDb(out, log) ? out.appendChar('\n') : logPdfParseError(log, 17605);
    }

    bool writeXrefStmObj(uint32_t number) {
        _qvPdfDict trailer;
        if (!makeTrailer(trailer)) return false;
        StringBuffer index("[");
        forEachRun(entries, [&index](auto first, auto end) {
            if (index.getSize() > 1) index.appendChar(' ');
            index.appendUInt32(first->number);
            index.appendChar(' ');
            index.appendUInt32(uint32_t(end - first));
        });
        index.appendChar(']');

        uint32_t largestOffset = UINT16_MAX, largestGeneration = 0;
        for (const auto& entry : entries) {
            largestOffset = std::max(largestOffset, entry.offset);
            largestGeneration = std::max<uint32_t>(largestGeneration, entry.generation);
        }
        const unsigned offsetWidth = bytesFor(largestOffset), generationWidth = bytesFor(largestGeneration);
        DataBuffer rows;
        for (const auto& entry : entries) {
            rows.appendChar(entry.type == 'n' ? 1 : entry.type == 'c' ? 2 : 0);
            appendField(entry.offset, offsetWidth, rows);
            appendField(entry.generation, generationWidth, rows);
        }

        trailer.setEntryText("/Type", "/XRef");
        trailer.setEntryText("/Index", index);
        trailer.setEntryText("/W", "[1 " + std::to_string(offsetWidth) + " " + std::to_string(generationWidth) + "]");
        trailer.setEntryText("/Filter", "/FlateDecode");
        trailer.removeEntry("/DecodeParms");
        auto stream = makeRef<_qvPdfIndirectObj3>();
        stream->ref.number = number;
        stream->kind = PdfKind::stream;
        stream->isTrailer = true;
        stream->value = std::move(rows);
        stream->setDictionary(std::move(trailer));
        return stream->writeToDb3(pdf, _qvPdfIndirectObj3::Form::object, out, log) || logPdfParseError(log, 17723);
    }
};

void _qvPdf::outputVersion(int& major, int& minor) const {
    major = majorVersion;
    minor = majorVersion == 1 ? std::max(minorVersion, 6) : minorVersion;
}

bool _qvPdf::mayWrite(LogBase& log) const {
    return !encryption.isLocked() ||
           fail(log, "The PDF is encrypted and its key is not known, so nothing can be written into it.");
}

bool _qvPdf::writeOriginalWithUpdates(DataBuffer& out, LogBase& log) {
    out.clear();
    if (m_file.getSize() < 10) return fail(log, "Original PDF too small to be valid PDF.");
    if (m_trailers.size() >= mostTrailers) return fail(log, "The PDF was changed too often to take another update.");
    if (!mayWrite(log)) return false;
    // What is new comes first into a buffer of its own, so that the large one is made once and in its size.
    DataBuffer added;
    Writer writer{*this, added, Writer::History::kept, log};
    if (m_file.lastByte() != '\r' && m_file.lastByte() != '\n') added.appendChar('\r');
    if (!writer.writeObjects() || !writer.writeXref(m_newestIsStream)) return false;
    out.ensureBuffer(m_file.getSize() + added.getSize());
    return out.appendDb(m_file) && out.appendDb(added);
}

bool _qvPdf::writeWithConsolidatedXref(XrefForm form, DataBuffer& out, LogBase& log) {
    out.clear();
    if (!mayWrite(log)) return false;
    Writer writer{*this, out, Writer::History::none, log};
    int major = 0, minor = 0;
    outputVersion(major, minor);
    out.ensureBuffer(m_file.getSize() + (1 << 16) + 16 * m_numEntries);
    out.appendStr("%PDF-" + std::to_string(major) + "." + std::to_string(minor));
    out.appendStr("\r%\xE2\xE3\xCF\xD3\r\n");
    if (!writer.writeObjects()) return false;
    if (m_isIncomplete || !writer.copyObjects()) {
        log.LogInfo("Some objects cannot be read. They are left where they are, and the changes are appended.");
        return writeOriginalWithUpdates(out, log);
    }
    const bool hasCompressed =
        std::ranges::find(writer.entries, 'c', &_qvXrefRewriteEntry::type) != writer.entries.end();
    return writer.writeXref(form == XrefForm::stream || m_newestIsStream || hasCompressed);
}

// The entry that counts for a number, or null. A table may mark as free what its hidden part has.
const _qvPdfXrefSubSection::Entry* _qvPdf::currentEntry(uint32_t number) {
    const SubSection::Entry* found = nullptr;
    uint32_t section = 0;
    for (const Place& place : versionsOf(number)) {
        const SubSection& run = m_subSections[place.subSection];
        if (found && run.section != section) break;
        found = &run.entries[number - run.first];
        section = run.section;
        if (found->type != SubSection::Type::free) break;
    }
    return found;
}

bool _qvPdf::Writer::copyObjects() {
    pdf.indexPlaces();
    std::vector<uint32_t> written;
    for (const auto& entry : entries) written.push_back(entry.number);
    std::ranges::sort(written);
    // The objects are read once more, without keeping them.
    const uint64_t mayScan = std::exchange(pdf.m_mayScan, 2 * uint64_t(pdf.m_file.getSize()));
    const size_t most = out.getSize() + pdf.m_file.getSize() + pdf.m_numEntries;
    entries.reserve(entries.size() + pdf.m_places.size() + 1);
    bool success = true;
    for (auto place = pdf.m_places.begin(); success && place != pdf.m_places.end();) {
        const uint32_t number = place->number;
        while (place != pdf.m_places.end() && place->number == number) ++place;
        if (!std::ranges::binary_search(written, number))
            success = copyObject(number, *pdf.currentEntry(number)) && out.getSize() <= most;
    }
    pdf.m_mayScan = mayScan;
    return success;
}

bool _qvPdf::Writer::copyObject(uint32_t number, const SubSection::Entry& entry) {
    if (entry.type == SubSection::Type::free) {
        entries.push_back({number, entry.offset, entry.generation, 'f'});
        return true;
    }
    if (entry.type == SubSection::Type::compressed) {
        const SubSection::Entry* const stream = pdf.currentEntry(entry.offset);
        if (stream && stream->type == SubSection::Type::inUse)
            entries.push_back({number, entry.offset, entry.generation, 'c'});
        return true;
    }
    size_t at = entry.offset;
    const auto object = at < pdf.m_file.getSize() ? pdf.parseIndirectObject(at, log) : nullptr;
    if (!object || object->ref != PdfRef{number, entry.generation}) {
        log.LogDataUint32("objectId", number);
        return false;
    }
    // The old cross-references have no use in the new file.
    if (std::ranges::find(pdf.m_xrefStreams, object->start) != pdf.m_xrefStreams.end()) return true;
    entries.push_back({number, position(), entry.generation, 'n'});
    return out.append(pdf.m_file.getData() + object->start, object->end - object->start) && out.appendChar('\r');
}

}  // namespace quarvel
