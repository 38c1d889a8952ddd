#include "archive/tar/TarReader.h"

#include "archive/tar/TarEntryReader.h"
#include "core/DataBuffer.h"
#include "io/DataSource.h"
#include "io/EnsureDir.h"
#include "io/OutputFile.h"

namespace quarvel {

namespace {

// Goes from header to header.
class Walk {
public:
    Walk(_qvDataSource& source, const _qvIoParams& io, LogBase& log) : m_source(source), m_io(io), m_log(log) {}

    // Parses the next header by a function that takes its bytes.
    template <class Parse>
    bool next(Parse parse) {
        if (m_next > 0 && !m_source.seekAbsolute(m_next, m_log)) return fail(m_log, "Failed to read TAR header.");
        m_start = m_next;
        if (m_source.readSourceBytes(m_raw.data(), m_raw.size(), m_io, 0, m_log) != m_raw.size())
            return fail(m_log, "Failed to read TAR header.");
        return parse(m_raw);
    }
    // Where the next header stands.
    bool setDataSize(int64_t size) {
        if (size > INT64_MAX - 2 * int64_t(TarHeader::blockSize) - m_start)
            return fail(m_log, "Invalid size, header is likely garbage.");
        m_next = m_start + int64_t(TarHeader::blockSize) + size + TarHeader::fill(size);
        return true;
    }
    bool readText(int64_t size, DataBuffer& out) {
        out.clear();
        uint8_t* const bytes = out.getAppendPtr(size_t(size));
        if (!bytes || m_source.readSourceBytes(bytes, size_t(size), m_io, 0, m_log) != size_t(size)) return false;
        out.addToSize(size_t(size));
        return true;
    }
    const TarHeader::Block& raw() const { return m_raw; }
    int64_t position() const { return m_start; }

private:
    _qvDataSource& m_source;
    const _qvIoParams& m_io;
    LogBase& m_log;
    TarHeader::Block m_raw;
    int64_t m_start = 0, m_next = 0;
};

// Moves to the next whole entry.
bool nextEntry(Walk& walk, TarEntryReader& reader, bool& isEnd, LogBase& log) {
    for (;;) {
        const auto parse = [&](const TarHeader::Block& raw) { return reader.parseHeader(raw, isEnd, log); };
        if (!walk.next(parse)) return false;
        if (isEnd) return true;
        if (!walk.setDataSize(reader.entry().dataSize())) return false;
        if (reader.hasEntry()) return true;
        if (!reader.wantsText()) continue;
        const bool isPax = reader.typeFlag() == TarHeader::extended;
        if (log.isVerbose())
            log.LogInfo(isPax ? "Processing extended PAX header." : "Processing long filename header.");
        DataBuffer text;
        if (!walk.readText(reader.entry().size, text))
            return fail(log, isPax ? "Failed to read PAX extended header." : "Failed to read long filename header.");
        if (!reader.takeText(text, log)) return fail(log, "Failed to parse PAX extended header.");
    }
}

class Untar {
public:
    Untar(_qvDataSource& source, const UntarSettings& settings, bool extracts, const _qvIoParams& io, LogBase& log)
        : m_source(source), m_settings(settings), m_extracts(extracts), m_io(io), m_log(log), m_unpacker(settings) {}

    bool run(StringBuffer& listing) {
        Walk walk(m_source, m_io, m_log);
        TarEntryReader reader;
        while (m_settings.maxCount == 0 || count < m_settings.maxCount || !m_extracts) {
            LogContextExitor context(m_log, "file");
            if (m_io.monitor() && m_io.monitor()->abortCheck(m_log))
                return fail(m_log, "Untar aborted by application. (1)");
            bool isEnd;
            if (!nextEntry(walk, reader, isEnd, m_log)) return false;
            if (isEnd) return !m_extracts || makeLinks();
            if (m_log.isVerbose()) m_log.LogDataInt64("filePosition", walk.position());
            const TarHeader& entry = reader.entry();
            if (m_settings.capturesListing) entry.appendXmlEntry(listing, m_settings.charset);
            const TarUnpacker::Place place = m_unpacker.place(entry);
            if (place.isExcluded) {
                if (m_log.isVerbose()) m_log.LogInfo("Skipping file because of match pattern.");
            } else if (!m_extracts) {
                ++count;
            } else if (isSkipped(place, entry)) {
                if (m_settings.logsEntries && !place.entryPath.isEmpty()) m_log.LogDataX("skipping", place.entryPath);
            } else if (extract(place, entry)) {
                ++count;
            } else {
                return false;
            }
        }
        m_log.LogInfo("Reached untar maximum count");
        m_log.LogDataUint32("UntarMaxCount", m_settings.maxCount);
        return makeLinks();
    }

    uint32_t count = 0;

private:
    bool makeLinks() {
        if (!m_unpacker.makeLinks(m_log)) return false;
        count -= m_unpacker.numLinksLeftOut();
        return true;
    }

    bool isSkipped(const TarUnpacker::Place& place, const TarHeader& entry) {
        bool skip = false;
        if (m_io.monitor())
            m_io.monitor()->getProgressEvent().TarEntry(
                place.entryPath.getUtf8(), entry.isDirectory() ? 0 : uint64_t(entry.size), entry.isDirectory(), skip);
        return skip;
    }

    bool extract(const TarUnpacker::Place& place, const TarHeader& entry) {
        if (entry.isDirectory()) {
            if (m_settings.discardsPaths) return true;
            if (m_settings.logsEntries) m_log.LogDataX("dir", place.entryPath);
            if (m_unpacker.makeDirectory(place, entry, m_log)) return true;
            m_log.LogError("Unable to create directory");
            m_log.LogDataX("dirPath", place.outputPath);
            return false;
        }
        if (m_settings.logsEntries) m_log.LogDataX("file", place.entryPath);
        if (m_log.isVerbose()) m_log.LogDataX("outputFile", place.outputPath);
        if (TarUnpacker::isLink(entry)) {
            m_unpacker.addLink(place, entry);
            return true;
        }
        if (!ensureFileUtf8(place.outputPath, m_log)) {
            m_log.LogError("Failed to ensure directory exists.");
            m_log.LogDataX("filePath", place.outputPath);
            return false;
        }
        return extractToFile(place, entry) || fail(m_log, "Failed to extract to file.");
    }

    bool extractToFile(const TarUnpacker::Place& place, const TarHeader& entry) {
        const auto file = m_unpacker.createFile(place, entry, m_log);
        if (!file) return fail(m_log, "Failed to create OutputFile");
        return m_source.copyNToOutput(*file, entry.size, m_io, 0, m_log) &&
               TarUnpacker::finishFile(*file, entry, m_log);
    }

    _qvDataSource& m_source;
    const UntarSettings& m_settings;
    const bool m_extracts;
    const _qvIoParams& m_io;
    LogBase& m_log;
    TarUnpacker m_unpacker;
};

}  // namespace

int untar(_qvDataSource& source, const UntarSettings& settings, bool extracts, StringBuffer& listing,
          const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "_untar");
    extracts = extracts && !settings.suppressesOutput;
    if (settings.capturesListing) TarUnpacker::beginListing(listing);
    log.LogDataX("UntarFromDir", settings.directory);
    if (extracts && !settings.patterns.mustMatch.isEmpty()) log.LogDataX("matchPattern", settings.patterns.mustMatch);
    Untar run(source, settings, extracts, io, log);
    const bool done = run.run(listing);
    if (settings.capturesListing) TarUnpacker::endListing(listing);
    return done ? int(run.count) : -1;
}

bool untarFirstMatching(_qvDataSource& source, const UntarSettings& settings, TextView pattern, _qvOutput& out,
                        const _qvIoParams& io, LogBase& log) {
    if (!pattern.empty()) log.LogData("matchPattern", pattern);
    UntarSettings plain;
    plain.charset = settings.charset;
    plain.noAbsolutePaths = settings.noAbsolutePaths;
    const TarUnpacker paths(plain);
    Walk walk(source, io, log);
    TarEntryReader reader;
    bool isEnd;
    while (nextEntry(walk, reader, isEnd, log) && !isEnd) {
        const XString path = paths.place(reader.entry()).entryPath;
        if (settings.logsEntries) log.LogDataX("entry", path);
        if (log.isVerbose()) log.LogDataX("entryFilepath", path);
        if (!pattern.empty() && !path.matchesUtf8(pattern, settings.patterns.caseSensitive)) continue;
        log.LogDataX("extractingFilename", path);
        return source.copyNToOutput(out, reader.entry().dataSize(), io, 0, log);
    }
    return fail(log, "No match found to extract.");
}

bool listTar(_qvDataSource& source, TextView charset, StringBuffer& out, const _qvIoParams& io, LogBase& log) {
    TarUnpacker::beginListing(out);
    Walk walk(source, io, log);
    TarHeader header;
    TarEntryReader merged;  // what an extended header says of the next entry's size counts
    LogNull quiet;
    bool isEnd = false, isGood;
    const auto parse = [&](const TarHeader::Block& raw) { return header.parseHeader(raw, isEnd, log); };
    while ((isGood = walk.next(parse)) && !isEnd) {
        if (log.isVerbose()) {
            StringBuffer fields;
            TarHeader::dumpRawHeader(walk.raw(), fields);
            out.append3("\t\t<qp><![CDATA[", fields, "]]></qp>\r\n");
        }
        DataBuffer text;
        if (header.hasText() && header.size > 0 && header.size < TarEntryReader::maxTextSize &&
            !walk.readText(header.size, text))
            log.LogError("Failed to read long filename after TAR header.");
        header.appendXmlEntry(out, charset, text.text().substr(0, text.text().find('\0')));
        std::ignore =
            merged.parseHeader(walk.raw(), isEnd, quiet) && merged.wantsText() && merged.takeText(text, quiet);
        if (!(isGood = walk.setDataSize(merged.entry().dataSize()))) break;
    }
    TarUnpacker::endListing(out);
    return isGood;
}

}  // namespace quarvel
