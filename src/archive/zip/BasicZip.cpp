#include "archive/zip/BasicZip.h"

#include "io/Output.h"

namespace quarvel {

bool BasicZip::appendData(TextView name, std::span<const uint8_t> bytes, LogBase& log) {
    return m_zip.appendDataEntry(name, bytes, log) != 0;
}

bool BasicZip::writeToMemory(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    out.clear();
    return m_zip.writeZipToMemory(out, io, log);
}

bool BasicZip::openFromMemory(std::span<const uint8_t> bytes, const _qvIoParams& io, LogBase& log) {
    return m_zip.openZipFromMemory(bytes, io, log);
}

int BasicZip::getNumEntries() const {
    CritSecExitor lock(m_zip.system());
    return m_zip.system().numEntries();
}

bool BasicZip::getEntryFilename(int index, StringBuffer& out) const {
    CritSecExitor lock(m_zip.system());
    const ZipEntryBase* entry = m_zip.system().entryAt(index);
    out.clear();
    return entry && out.append(entry->getFileName());
}

bool BasicZip::isEntryDirectory(int index) const {
    CritSecExitor lock(m_zip.system());
    const ZipEntryBase* entry = m_zip.system().entryAt(index);
    return entry && entry->isDirectory();
}

uint64_t BasicZip::getEntrySize(int index) const {
    CritSecExitor lock(m_zip.system());
    const ZipEntryBase* entry = m_zip.system().entryAt(index);
    return entry ? entry->getUncompressedSize() : 0;
}

bool BasicZip::inflateEntryToDb(int index, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "inflateEntryToDb");
    CritSecExitor lock(m_zip.system());
    ZipEntryBase* entry = m_zip.system().entryAt(index);
    OutputDataBuffer output(out);
    return entry && entry->inflateToOutput(output, io, log);
}

}  // namespace quarvel
