/*
 * Loads a PDF and reads its cross-references, from the newest section back to the oldest. Both
 * ways in clear the former document, fill m_file and go through load(), which sets the limits for
 * the work before anything is parsed. initialParse finds the newest section, and parseSections
 * follows the chain from there. Tables and streams alike become subsections that pass through
 * addSubSection, where the numbers are checked, while their dictionaries are collected as
 * trailers.
 */
#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "io/FileSys.h"
#include "pdf/PdfDocument.h"
#include "pdf/PdfScan.h"

// The cross-references of a document and its trailers.

namespace quarvel {

namespace {

constexpr size_t mostObjects = 8'388'607;  // that readers must know, by the standard
constexpr size_t shortestEntry = 4;        // "0 0n"

// The value itself is already too large, so the largest offset of 32 bits can stand for a place
// that no file has.
constexpr uint64_t tooLarge = UINT32_MAX;  // for offsets of 32 bits

bool failAsTooLarge(LogBase& log) { return fail(log, "The PDF is too large: it must be smaller than 4 GiB."); }

// A field of a cross-reference stream. What is too large for a number of ours names nothing that a file may have.
bool readBigEndianField(ByteReader& in, size_t width, uint32_t& out) {
    std::span<const uint8_t> bytes;
    if (!in.bytes(width, bytes)) return false;
    // The caller allows at most 8 bytes, so no bits are shifted out. The bytes 01 00 00 00 00 are
    // 2^32 and become UINT32_MAX; merely cut off, they would be 0 and look like a real offset.
    uint64_t value = 0;
    for (const uint8_t byte : bytes) value = value << 8 | byte;
    out = uint32_t(std::min<uint64_t>(value, UINT32_MAX));
    return true;
}

// A number of so many digits; false where something else stands among them.
bool readDigits(const char* from, int count, uint32_t& out) {
    uint64_t value = 0;
    unsigned most = 0;
    for (int i = 0; i < count; ++i) {
        // Unsigned on purpose: a character below "0" wraps to a huge number, so the one comparison
        // at the end finds whatever is not a digit.
        const unsigned digit = uint8_t(from[i]) - unsigned('0');
        most = std::max(most, digit);
        value = value * 10 + digit;
    }
    // Ten digits may exceed 32 bits: 9999999999 becomes 4294967295. This is set even where the
    // result is false.
    out = uint32_t(std::min<uint64_t>(value, UINT32_MAX));
    return most <= 9;
}

// Nearly all tables have entries of 20 characters, "0000001234 00000 n" and a line end of two, which are quickly read
// when another one follows.
bool readPlainEntry(std::string_view text, size_t at, uint32_t& offset, uint32_t& generation) {
    // The position must be within the text, or the difference would wrap. More than 20 characters
    // are needed because the one after the entry is looked at too.
    if (text.size() - at <= 20) return false;
    const char* const entry = text.data() + at;
    // Digits at 0 to 9 and 11 to 15, blanks at 10 and 16, the flag at 17, the line end at 18 and
    // 19. The flag is left to the caller. The last entry before "trailer" fails here, as no digit
    // follows, and is read the slower way.
    return entry[10] == ' ' && entry[16] == ' ' && isBlank(uint8_t(entry[18])) && isBlank(uint8_t(entry[19])) &&
           isDigit(uint8_t(entry[20])) && readDigits(entry, 10, offset) && readDigits(entry + 11, 5, generation);
}

// Some programs call the first object of their table 1, though it is 0, which is always free; others read it so.
bool beginsWithZero(std::string_view text, const std::vector<_qvPdfXrefSubSection::Entry>& entries) {
    using Type = _qvPdfXrefSubSection::Type;
    // Two signs are needed: a free entry before one in use, and at the offset of the second an
    // object that calls itself 1. Then the first entry must be object 0.
    if (entries.size() < 2 || entries[0].type != Type::free || entries[1].type != Type::inUse) return false;
    size_t at = entries[1].offset;
    uint32_t number = 0;
    return parseUIntToken(text, at, number) && number == 1;
}

}  // namespace

bool _qvPdf::initFromFile(TextView path, LogBase& log) {
    LogContextExitor context(log, "initFromFile");
    // The former document is gone even if the new one cannot be loaded.
    clearDocument();
    // A file that is too large is not even read.
    bool known = false;
    const uint64_t size = FileSys::fileSize64(path, known, log);
    // Where the size is unknown, the file is read all the same, and load() checks it afterwards.
    if ((!known || size < tooLarge) && !m_file.loadFileUtf8(path, log)) return fail(log, "Failed to load PDF file.");
    return (known && size >= tooLarge) ? failAsTooLarge(log) : load(log);
}

bool _qvPdf::initFromMemory(DataBuffer& file, LogBase& log) {
    LogContextExitor context(log, "initFromMemory");
    clearDocument();
    if (file.isEmpty()) return fail(log, "Empty PDF");
    m_file.takeDb(file);
    return load(log);
}

bool _qvPdf::load(LogBase& log) {
    if (m_file.getSize() >= tooLarge) return failAsTooLarge(log);
    // Limits for the work that a file may cause, growing with its size. For a file of 10 MiB they
    // are 21 MiB here, and 64 + 320 = 384 MiB for unpacking.
    m_mayScan = (1 << 20) + 2 * uint64_t(m_file.getSize());
    m_mayUnpack = (64 << 20) + 32 * uint64_t(m_file.getSize());
    beginCall();
    // The order counts: the trailers must be known before the IDs can be read, and the key of an
    // encrypted PDF may depend on the first ID.
    return initialParse(log) && (initFileIds(log) || fail(log, "Failed to get file IDs")) &&
           (encryption.initEncrypt(*this, log) || fail(log, "Failed to initialize encryption params."));
}

bool _qvPdf::initialParse(LogBase& log) {
    LogContextExitor context(log, "initialParse");
    const std::string_view text = fileText();
    if (text.empty()) return fail(log, "Empty PDF.");
    if (!text.starts_with("%PDF-")) return fail(log, "PDF does not begin with %PDF-");

    // The version ends at the first blank or line end after "%PDF-", or with the file if there is
    // none.
    const size_t versionEnd = std::min(text.find_first_of("\n\r \t", 5), text.size());
    const char *const version = text.data() + 5, *const end = text.data() + versionEnd;
    // A longer version is not read at all, and the version members stay as they were.
    if (end - version < 12) {
        int major = 0, minor = 0;
        const auto point = std::from_chars(version, end, major);
        // Both parts must be numbers with a point between them; otherwise 1.7 is assumed. Text
        // after the second number does no harm: "1.4x" is 1.4.
        const bool isVersion = point.ec == std::errc() && point.ptr != end && *point.ptr == '.' &&
                               std::from_chars(point.ptr + 1, end, minor).ec == std::errc();
        majorVersion = isVersion ? major : 1;
        minorVersion = isVersion ? minor : 7;
        log.LogDataLong("m_pdfMajorVersion", majorVersion);
        log.LogDataLong("m_pdfMinorVersion", minorVersion);
    }
    checkLinearized(versionEnd, log);

    // Each update of a file appends a startxref of its own, so the last one leads to the newest
    // section.
    size_t at = findKeywordBackward(text, "startxref");
    if (at == std::string_view::npos) return logPdfParseError(log, 100);
    // Nine letters and the character after them.
    at += 10;
    uint32_t offset = 0;
    if (!parseUIntToken(text, at, offset)) return logPdfParseError(log, 103);
    if (offset >= text.size()) return logPdfParseError(log, 104);
    return parseSections(offset, log);
}

// Tells in the log whether the file is made for reading over a network. Nothing depends on it.
void _qvPdf::checkLinearized(size_t at, LogBase& log) const {
    LogContextExitor context(log, "checkLinearized");
    const std::string_view text = fileText();
    at = skipWsAndComments(text, at);
    uint32_t number = 0, generation = 0;
    // Looks for the beginning of an object, such as "12 0 obj". Anything else ends the check
    // without an error.
    if (!parseTwoUInts(text, at, number, generation)) return;
    log.LogDataUint32("firstObjNum", number);
    at = skipWs(text, at);
    if (!startsWithAt(text, at, "obj")) return;
    at = skipWs(text, at + 3);
    // Failing to parse this dictionary says nothing about the document, so its errors stay out of
    // the log.
    LogNull silent;
    _qvPdfDict dictionary;
    if (startsWithAt(text, at, "<<") && dictionary.parseDictionary(text, at, silent) &&
        dictionary.hasKey("/Linearized"))
        log.LogDataUint32("LinearizedDictObjNum", number);
}

// Follows the sections from the newest one back.
bool _qvPdf::parseSections(size_t at, LogBase& log) {
    const std::string_view text = fileText();
    // The starts of the sections read so far. Their count numbers the next section, so 0 is the
    // newest.
    std::vector<size_t> seen;
    for (bool isFirst = true;; isFirst = false) {
        // Skipped before the comparison, so that two offsets with only blanks between them count
        // as the same section.
        at = skipWsAndComments(text, at);
        // Some files lead back to a section that was read already. It has nothing new.
        if (std::ranges::find(seen, at) != seen.end()) return true;
        if (seen.size() == mostTrailers) {
            // What was read so far stays in use; the document only counts as incomplete.
            m_isIncomplete = true;
            return true;
        }
        const auto section = uint32_t(seen.size());
        seen.push_back(at);
        const bool isTable = startsWithAt(text, at, "xref");
        if (isFirst) {
            m_newestSection = uint32_t(at);
            m_newestIsStream = !isTable;
        }

        log.LogInfo(isFirst ? "-- Parsing xref --" : "-- Parsing next xref --");
        Ref<_qvPdfObject2> trailer;
        if (isTable) {
            bool hasTrailer = false;
            if (!parseXrefTable(at, hasTrailer, section, log)) return logPdfParseError(log, isFirst ? 107 : 109);
            if (!hasTrailer) return true;
            log.LogInfo("-- Parsing trailer --");
            // The position is at the word "trailer", which has 7 letters.
            at = skipWsAndComments(text, at + 7);
            trailer = parseNextObject(at, log);
            if (!trailer) return logPdfParseError(log, isFirst ? 106 : 109);
            trailer->isTrailer = true;
            log.LogInfo("-- Done parsing trailer --");
        } else {
            trailer = parseXrefStream(at, section, log);
            if (!trailer) return logPdfParseError(log, isFirst ? 107 : 109);
        }
        log.LogInfo(isFirst ? "-- Done parsing xref --" : "-- Done parsing next xref --");
        const _qvPdfDict* const dictionary = trailer->loadDictionary(*this, log);
        if (!dictionary) return logPdfParseError(log, isFirst ? 176 : 177);
        m_trailers.push_back(trailer);

        // Files for old and new readers alike have a table for the old ones, and here what only the new ones can read.
        uint32_t hidden = 0;
        // The stream gets the section number of its table. Its own dictionary does not join the
        // trailers, and a failure makes the document incomplete but does not stop the loading.
        if (isTable && dictionary->hasKey("/XRefStm") &&
            !(dictionary->getDictUInt(*this, "/XRefStm", hidden, log) && parseXrefStream(hidden, section, log)))
            m_isIncomplete = true;

        uint32_t previous = 0;
        // An offset of 0 counts as none, since the header stands there and no section can.
        if (!dictionary->getDictUInt(*this, "/Prev", previous, log) || previous == 0) {
            log.LogInfo("No /Prev. This was the final trailer.");
            return true;
        }
        log.LogDataUint32("prevTrailerIdx", previous);
        if (previous >= text.size()) return logPdfParseError(log, isTable ? 108 : 2856);
        at = previous;
    }
}

// Moves to the word "trailer", if the table ends in it.
bool _qvPdf::parseXrefTable(size_t& at, bool& hasTrailer, uint32_t section, LogBase& log) {
    LogContextExitor context(log, "parseXref");
    const std::string_view text = fileText();
    if (log.isVerbose()) log.LogInfo("This xref section is a standard cross reference section...");
    at = skipWsAndComments(text, at + 4);
    if (at >= text.size()) return logPdfParseError(log, 250);
    // Each round reads one run: a header such as "0 6" for six objects from 0 on, then its
    // entries. Only the word "trailer" sets hasTrailer.
    for (bool isFirst = true;; isFirst = false) {
        LogContextExitor subSection(log, "subsection");
        hasTrailer = startsWithAt(text, at, "trailer");
        if (hasTrailer) {
            log.LogInfo("xref finished, at trailer...");
            return true;
        }
        // Tried on a copy, so that the header can still be read below. What is no header ends the
        // table quietly after a run, but is an error in place of the first one.
        size_t numbersAt = at;
        uint32_t unused = 0;
        if (!isObjHeaderStart(text, at) && !parseTwoUInts(text, numbersAt, unused, unused))
            return !isFirst || logPdfParseError(log, 201);
        SubSection run;
        run.section = section;
        uint32_t count = 0;
        if (!parseTwoUInts(text, at, run.first, count)) return logPdfParseError(log, 202);
        log.LogDataUint32("firstObjNum", run.first);
        log.LogDataUint32("numObjects", count);
        at = skipWsAndComments(text, at);
        if (at >= text.size()) return logPdfParseError(log, 254);
        if (!parseXrefEntries(at, run, count, log)) return false;
        // Must come before addSubSection, which works out the last number from the first.
        if (run.first == 1 && beginsWithZero(text, run.entries)) run.first = 0;
        if (!addSubSection(std::move(run), log)) return false;
    }
}

bool _qvPdf::parseXrefEntries(size_t& at, SubSection& run, uint32_t count, LogBase& log) const {
    const std::string_view text = fileText();
    // The count comes from the file and may be anything. With 1000 bytes left, at most 250 entries
    // are reserved, even if it says 4000000000.
    run.entries.reserve(std::min<size_t>(count, (text.size() - at) / shortestEntry));
    while (run.entries.size() < count) {
        uint32_t offset = 0, generation = 0;
        char flag = 0;
        // Both ways leave the position after the flag or the line end; the slower one takes any
        // spacing.
        if (readPlainEntry(text, at, offset, generation)) {
            flag = text[at + 17];
            at += 20;
        } else {
            if (!parseTwoUInts(text, at, offset, generation)) return logPdfParseError(log, 203);
            at = skipWsAndComments(text, at);
            if (at >= text.size()) return logPdfParseError(log, 258);
            flag = text[at++];
        }
        if (flag != 'n' && flag != 'f') return logPdfParseError(log, 205);
        // 65536 does not fit into 16 bits and would become generation 0, an object in use at the
        // start of the file. It is taken as the head of the free list.
        if (offset == 0 && generation == 65536 && flag == 'n')
            run.entries.push_back({0, 65535, SubSection::Type::free});
        else
            run.entries.push_back(
                {offset, uint16_t(generation), flag == 'n' ? SubSection::Type::inUse : SubSection::Type::free});
        at = skipWsAndComments(text, at);
        // A table cannot be the last thing in a file. This also keeps the position within the text
        // for the next readPlainEntry.
        if (at >= text.size()) return logPdfParseError(log, 259);
    }
    return true;
}

// Gives the stream, which is a trailer as well.
Ref<_qvPdfObject2> _qvPdf::parseXrefStream(size_t at, uint32_t section, LogBase& log) {
    LogContextExitor context(log, "parseXref");
    // Logs the code and gives the null that the caller takes as failure.
    const auto failed = [&log](uint32_t code) {
        logPdfParseError(log, code);
        return nullptr;
    };
    if (!isObjHeaderStart(fileText(), skipWsAndComments(fileText(), at))) return failed(2857);
    if (log.isVerbose()) log.LogInfo("This xref section is a cross reference stream object...");
    at = skipWsAndComments(fileText(), at);
    const auto stream = parseIndirectObject(at, log);
    if (!stream) return failed(2840);
    stream->isTrailer = true;
    if (!stream->loadStreamDict(*this, log)) return failed(2843);
    const _qvPdfDict& dictionary = *stream->loadDictionary(*this, log);
    if (!dictionary.hasKey("/Type")) return failed(2845);
    if (!dictionary.entryEquals("/Type", "/XRef")) return failed(2846);

    std::vector<int64_t> widths, index;
    // Only the first three widths count. They may not all be 0, since the size of an entry is a
    // divisor below, and 8 bytes are the most that readBigEndianField can hold.
    if (!dictionary.getDictArrayIntValues("/W", widths, log) || widths.size() < 3 ||
        std::any_of(widths.begin(), widths.begin() + 3, [](int64_t width) { return width < 0 || width > 8; }) ||
        widths[0] + widths[1] + widths[2] == 0)
        return failed(2847);
    uint32_t size = 0;
    if (!dictionary.getDictUInt(*this, "/Size", size, log)) return failed(2853);
    // Without an index, the stream describes the objects from 0 up to its size.
    if (!dictionary.hasKey("/Index"))
        index = {0, size};
    else if (!dictionary.getDictArrayIntValues("/Index", index, log))
        return failed(2847);

    DataBuffer buffer;
    std::span<const uint8_t> data;
    // Other filters are refused here. The limit is asked before the unpacking and charged after
    // it, so the last stream may exceed it.
    if (m_mayUnpack == 0 || !stream->decodeStreamData2(*this, PdfOtherFilters::refuse, buffer, data, log))
        return failed(2854);
    m_mayUnpack -= std::min<uint64_t>(m_mayUnpack, data.size());

    ByteReader in(data);
    // Widths of 1, 2 and 1 make entries of 4 bytes: 01 02 1A 00 is an object in use at offset 538,
    // generation 0.
    const auto entrySize = size_t(widths[0] + widths[1] + widths[2]);
    // The index holds pairs of first number and count. An odd number at its end is ignored, and so
    // are runs for which no data is left.
    for (size_t i = 0; i + 1 < index.size() && in.left() >= entrySize; i += 2) {
        LogContextExitor subSection(log, "xref_subsection");
        if (index[i] < 0 || index[i] > UINT32_MAX || index[i + 1] < 0) return failed(9117);
        SubSection run;
        run.first = uint32_t(index[i]);
        run.section = section;
        // A count too large for the data is cut down: 100 entries of 4 bytes in 40 bytes give 10.
        const auto count = std::min<uint64_t>(uint64_t(index[i + 1]), in.left() / entrySize);
        if (count > mostEntries()) return failed(9117);
        run.entries.reserve(count);
        while (run.entries.size() < count) {
            // Without a field for it, an object is one in use.
            uint32_t type = 1, offset = 0, generation = 0;
            if ((widths[0] && !readBigEndianField(in, size_t(widths[0]), type)) ||
                !readBigEndianField(in, size_t(widths[1]), offset) ||
                !readBigEndianField(in, size_t(widths[2]), generation))
                return failed(2854);
            // The number is turned into a Type as it is, so the values from 0 to 2 must be those
            // of the enumeration.
            if (type > 2) {
                log.LogDataUint32("entryType", type);
                return failed(9118);
            }
            run.entries.push_back({offset, uint16_t(generation), SubSection::Type(type)});
        }
        if (!addSubSection(std::move(run), log)) return nullptr;
    }
    // Noted only when all of its runs were accepted.
    m_xrefStreams.push_back(stream->start);
    return stream;
}

// Those of a table take more bytes than this anyway.
size_t _qvPdf::mostEntries() const { return std::max(mostObjects, m_file.getSize()); }

bool _qvPdf::addSubSection(SubSection run, LogBase& log) {
    // Added in 64 bits: a first number of 4294967295 with two entries would wrap to 1 in 32 bits
    // and pass the check. The entries are counted over all sections together, so many small runs
    // meet the same limit as a large one.
    const uint64_t end = uint64_t(run.first) + run.entries.size();
    if (end > INT32_MAX || m_numEntries + run.entries.size() > mostEntries()) return logPdfParseError(log, 9117);
    m_numEntries += run.entries.size();
    // An empty run is no error, but leaves nothing behind.
    if (run.entries.empty()) return true;
    m_lastObjectNumber = std::max(m_lastObjectNumber, uint32_t(end));
    m_subSections.push_back(std::move(run));
    return true;
}

bool _qvPdf::initFileIds(LogBase& log) {
    LogContextExitor context(log, "initFileIds");
    DataBuffer value;
    // The IDs may be absent. The document then loads without them.
    if (!getTrailerEntryRawData("/ID", value, log)) {
        log.LogError("No /ID in trailer (OK if PDF verison is < 2.0 and the PDF is not encrypted).");
        return true;
    }
    if (value.firstByte() != '[') {
        log.LogDataQP("value", value.getData(), value.getSize());
        return fail(log, "trailer /ID contains unexpected value.");
    }
    std::vector<Ref<_qvPdfIndirectObj3>> ids;
    // The result is not asked for, because what counts is whether any elements came out.
    parseDirectArray(value.text(), ids, log);
    const bool isHex = !ids.empty() && ids[0]->isHexString;
    if (ids.empty() || !ids[0]->getStringValue(*this, fileId1, log)) return logPdfParseError(log, isHex ? 3220 : 3222);
    // If there are IDs, there must be two. An array with only one makes the loading fail.
    if (ids.size() < 2 || !ids[1]->getStringValue(*this, fileId2, log))
        return logPdfParseError(log, isHex ? 3221 : 3223);
    if (!isHex || log.isVerbose()) {
        log.LogDataHexDb("ID_1", fileId1);
        log.LogDataHexDb("ID_2", fileId2);
    }
    return true;
}

}  // namespace quarvel
