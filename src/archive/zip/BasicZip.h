#pragma once

#include "archive/zip/ZipArchive.h"

namespace quarvel {

// A zip archive for those who put files in or take them out, and want no settings: mails, web archives.
//
// Entries are numbered from 0; what asks for one that is not there fails, or gives nothing.
class BasicZip {
public:
    bool appendData(TextView name, std::span<const uint8_t> bytes, LogBase& log);
    bool writeToMemory(DataBuffer& out, const _qvIoParams& io, LogBase& log);  // replaces the output
    bool openFromMemory(std::span<const uint8_t> bytes, const _qvIoParams& io, LogBase& log);

    int getNumEntries() const;
    bool getEntryFilename(int index, StringBuffer& out) const;
    bool isEntryDirectory(int index) const;
    uint64_t getEntrySize(int index) const;  // as announced: an entry that has more fails
    bool inflateEntryToDb(int index, DataBuffer& out, const _qvIoParams& io, LogBase& log);  // appends

    void setZipPath(TextView path) { m_zip.newZip(path); }  // begins a new archive
    bool openZipFile(TextView path, const _qvIoParams& io, LogBase& log) { return m_zip.openZip(path, false, io, log); }
    bool writeZipFile(const _qvIoParams& io, LogBase& log) { return m_zip.writeZipToFile(io, log); }

private:
    ZipArchive m_zip;
};

}  // namespace quarvel
