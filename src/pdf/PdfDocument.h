#pragma once

#include <map>
#include <vector>

#include "pdf/PdfDictionary.h"
#include "pdf/PdfEncrypt.h"
#include "pdf/PdfObject.h"
#include "pdf/PdfPage.h"

namespace quarvel {

// Where the objects of one run of numbers are, by one cross-reference section.
struct _qvPdfXrefSubSection {
    enum class Type : uint8_t { free = 0, inUse = 1, compressed = 2 };
    struct Entry {
        uint32_t offset;      // in the file; or the number of the object stream; or the next free number
        uint16_t generation;  // or the place in the object stream
        Type type;
    };

    uint32_t first = 0;    // the number of the first entry
    uint32_t section = 0;  // which one it belongs to, the newest being 0; a table and its /XRefStm count as one
    std::vector<Entry> entries;
};

// A PDF document: its file in memory, and what was read of it, changed or added.
//
// Loading reads the cross-references and the trailers alone; an object is read when somebody fetches it, and kept.
// Changes are new objects and copies, which go to objectsToWrite; a write puts them into a copy of the file. The
// document that is loaded never changes.
class _qvPdf {
public:
    // Both empty the document first, and a failure leaves it of no use. The file may have up to 4 GiB.
    bool initFromFile(TextView path, LogBase& log);
    bool initFromMemory(DataBuffer& file, LogBase& log);  // takes the buffer's content
    void clearDocument();

    std::span<const uint8_t> fileBytes() const { return m_file.bytes(); }
    std::string_view fileText() const { return m_file.text(); }
    // As the header says.
    int majorVersion = 1, minorVersion = 7;
    // The version to write, which is at least 1.6.
    void outputVersion(int& major, int& minor) const;

    // A short file can name a long object a million times, and each time somebody looks through it. So what one call of
    // the application takes of all objects has an end, in bytes. Real documents take about as many as their file has,
    // and 200,000 pages 160 MB.
    void beginCall() { m_mayTake = (256 << 20) + 32 * uint64_t(m_file.getSize()); }
    bool mayTake(uint64_t size);  // false when nothing is left
    // Fails, and says why, when nothing is left: what this call found may not be all.
    bool isWhole(LogBase& log) const;

    // Objects. Null when there is none; the log then says why.
    Ref<_qvPdfIndirectObj> fetchPdfObject(PdfRef ref, LogBase& log);
    // "12 0 R", or "12 0".
    Ref<_qvPdfIndirectObj> fetchObjectByRefText(TextView text, LogBase& log);

    // The newest trailer that has the key decides.
    bool getTrailerEntryRawData(TextView key, DataBuffer& out, LogBase& log);
    Ref<_qvPdfIndirectObj> getTrailerIndirectObject(TextView key, LogBase& log);
    bool getTrailerDictionary(TextView key, _qvPdfDict& out, LogBase& log);

    // Pages, found in their tree as far as they are asked for
    bool walkPageTree(size_t target, LogBase& log);               // 0: all of them
    const std::vector<PdfRef>& pages() const { return m_pages; }  // those found so far
    size_t getNumPages(LogBase& log);
    Ref<_qvPdfIndirectObj> getPageObject(int index, LogBase& log);  // the first is 0
    bool getPage(PdfRef ref, _qvPdfPage& page, LogBase& log);

    // New objects, each with the next free number. They are written when they are in objectsToWrite.
    Ref<_qvPdfIndirectObj3> newPdfDataObject(PdfKind kind, TextView value);
    Ref<_qvPdfIndirectObj3> newStreamObject(std::span<const uint8_t> data, bool compress);

    // What the next write adds, or puts in place of what has the same number; the last one with a number counts.
    std::vector<Ref<_qvPdfIndirectObj3>> objectsToWrite;

    // Both replace the buffer by the whole changed file. They fail for an encrypted document whose key is not known.
    //
    // The first copies the file as it is and appends what is new, so that signatures stay valid.
    bool writeOriginalWithUpdates(DataBuffer& out, LogBase& log);
    // The second makes a new file without history. Where it cannot read an object it appends as well, since nothing may
    // be lost.
    enum class XrefForm { likeDocument, stream };
    bool writeWithConsolidatedXref(XrefForm form, DataBuffer& out, LogBase& log);

    _qvPdfEncrypt encryption;
    DataBuffer fileId1, fileId2;  // from /ID

private:
    using SubSection = _qvPdfXrefSubSection;
    using Members = std::vector<Ref<_qvPdfIndirectObj3>>;
    // Where an object number stands in which run: those of one number together, the newest first.
    struct Place {
        uint32_t number, subSection;
    };

    // Loading (PdfLoading.cpp)
    bool load(LogBase& log);
    bool initialParse(LogBase& log);
    void checkLinearized(size_t at, LogBase& log) const;
    bool parseSections(size_t at, LogBase& log);
    bool parseXrefTable(size_t& at, bool& hasTrailer, uint32_t section, LogBase& log);
    bool parseXrefEntries(size_t& at, SubSection& run, uint32_t count, LogBase& log) const;
    Ref<_qvPdfObject2> parseXrefStream(size_t at, uint32_t section, LogBase& log);
    size_t mostEntries() const;
    bool addSubSection(SubSection run, LogBase& log);
    bool initFileIds(LogBase& log);

    // Objects (PdfObjects.cpp)
    Ref<_qvPdfIndirectObj> findObject(PdfRef ref, LogBase& log);
    Ref<_qvPdfIndirectObj> fetchFromXrefSubSection(const SubSection::Entry& entry, PdfRef ref, LogBase& log);
    Ref<_qvPdfObject2> parseIndirectObject(size_t& at, LogBase& log);
    Ref<_qvPdfObject2> parseNextObject(size_t& at, LogBase& log);
    bool parseStream(_qvPdfObject2& object, size_t& at, std::string_view lengthValue, LogBase& log);
    bool findStreamLength(std::string_view value, uint32_t& length, LogBase& log);
    Ref<_qvPdfIndirectObj> getCompressedObject(uint32_t stream, size_t index, LogBase& log);
    bool cacheObjectStream(uint32_t stream, Members& members, LogBase& log);
    void indexPlaces();
    std::span<const Place> versionsOf(uint32_t number);  // the newest first

    // Pages (PdfPages.cpp)
    struct PageWalk;
    bool walkKids(const std::vector<PdfRef>& kids, int depth, PageWalk& walk, LogBase& log);

    // Writing (PdfWriter.cpp)
    struct Writer;
    bool mayWrite(LogBase& log) const;
    const SubSection::Entry* currentEntry(uint32_t number);

    DataBuffer m_file;
    std::vector<SubSection> m_subSections;       // those of the newest section first
    std::vector<Ref<_qvPdfObject2>> m_trailers;  // the newest first
    static constexpr size_t mostTrailers = 501;  // that are read
    std::vector<uint32_t> m_xrefStreams;         // where they stand
    uint32_t m_newestSection = 0;                // where it stands
    bool m_newestIsStream = false;
    bool m_isIncomplete = false;  // a section could not be read, so others may know more objects
    size_t m_numEntries = 0;      // of all sections
    uint32_t m_lastObjectNumber = 0;

    std::vector<Place> m_places;  // made when the first object is fetched
    // None for a number without an object. Numbers can be chosen so that they share a bucket of a hash table.
    std::map<uint64_t, Ref<_qvPdfIndirectObj>> m_objects;
    std::map<uint32_t, Members> m_objectStreams;
    std::vector<PdfRef> m_fetching;  // one for the sake of the other

    // Objects may overlap and streams may be packed a thousand times, so what all of them take has an end: how many
    // bytes may still be read as objects, and how many may come out of cross-reference and object streams.
    uint64_t m_mayScan = 0, m_mayUnpack = 0;
    uint64_t m_mayTake = 0;  // in this call

    std::vector<PdfRef> m_pages;
    bool m_allPagesWalked = false;
};

}  // namespace quarvel
