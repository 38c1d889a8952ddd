#include "archive/api/ZipEntry.h"

#include "api/AsyncProgress.h"
#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/Stream.h"
#include "api/StringBuilder.h"
#include "archive/zip/ZipNewEntry.h"
#include "compress/FileCodec.h"
#include "core/MethodFrame.h"
#include "io/DateParser.h"
#include "text/Encode.h"

namespace quarvel {

namespace {

bool failWithoutEntry(LogBase& log) { return fail(log, "The entry is not in an archive, or was deleted from it."); }

}  // namespace

template <class Change>
bool ClsZipEntry::change(LogBase& log, Change change) {
    if (!m_archive) return failWithoutEntry(log);
    CritSecExitor lock(*m_archive);
    ZipEntryBase* entry = m_archive->getEntryById(m_id);
    if (!entry) return failWithoutEntry(log);
    if (m_archive->isWalked()) return fail(log, "The archive is at work: an event function cannot change its entries.");
    return change(*entry);
}

// Properties

// Setters wait for the archive, but not for a method that unpacks this entry. Only a failure gets into the log.
template <class Work>
void ClsZipEntry::runSetter(const char* method, Work work) {
    LogNull quiet;
    if (work(quiet)) return;
    MethodFrame frame(*this, method, MethodFrame::waiting);
    work(frame.log());
}

template <class Change>
void ClsZipEntry::changeProperty(const char* method, Change change) {
    runSetter(method, [&](LogBase& log) {
        return this->change(log, [&](ZipEntryBase& entry) { return (change(entry), true); });
    });
}

void ClsZipEntry::put_FileName(const XString& name) {
    changeProperty("put_FileName", [&](ZipEntryBase& entry) { entry.setFileName(name); });
}

void ClsZipEntry::put_Comment(const XString& comment) {
    changeProperty("put_Comment", [&](ZipEntryBase& entry) { entry.setComment(comment); });
}

void ClsZipEntry::put_CompressionLevel(int level) {
    changeProperty("put_CompressionLevel", [&](ZipEntryBase& entry) { entry.setCompressionLevel(level); });
}

void ClsZipEntry::put_CompressionMethod(int method) {
    changeProperty("put_CompressionMethod", [&](ZipEntryBase& entry) { entry.setCompressionMethod(method); });
}

void ClsZipEntry::put_TextFlag(bool isText) {
    changeProperty("put_TextFlag", [&](ZipEntryBase& entry) { entry.textFlag = isText; });
}

void ClsZipEntry::get_FileDateTimeStr(XString& out) const {
    out.clear();
    if (get(&ZipEntryBase::id)) _qvDateParser::sysTimeToRfc822(get(&ZipEntryBase::getLastModified), out.getUtf8SbRw());
}

void ClsZipEntry::put_FileDateTimeStr(const XString& date) {
    runSetter("put_FileDateTimeStr", [&](LogBase& log) {
        QuarvelSysTime time;
        return _qvDateParser::parseRfc822Date(date, time, log) &&
               change(log, [&](ZipEntryBase& entry) { return (entry.setLastModified(time), true); });
    });
}

Ref<ClsDateTime> ClsZipEntry::GetDt() {
    MethodFrame frame(*this, "GetDt", MethodFrame::brief);
    if (!get(&ZipEntryBase::id)) return (failWithoutEntry(frame.log()), nullptr);
    auto time = makeRef<ClsDateTime>();
    time->setFromSysTime(get(&ZipEntryBase::getLastModified));
    return time;
}

void ClsZipEntry::SetDt(ClsDateTime& time) {
    MethodFrame frame(*this, "SetDt", MethodFrame::brief);
    const QuarvelSysTime value = time.getSysTime();
    change(frame.log(), [&](ZipEntryBase& entry) { return (entry.setLastModified(value), true); });
}

// Further entries

Ref<ClsZipEntry> ClsZipEntry::handleFor(uint32_t id) const {
    return id ? makeRef<ClsZipEntry>(*m_archive, id) : nullptr;
}

Ref<ClsZipEntry> ClsZipEntry::NextEntry() {
    MethodFrame frame(*this, "NextEntry", MethodFrame::brief);
    if (!m_archive) return nullptr;
    CritSecExitor lock(*m_archive);
    const ZipEntryBase* next = m_archive->getEntryById(m_id) ? m_archive->getNextEntry(m_id) : nullptr;
    return handleFor(next ? next->id() : 0);
}

Ref<ClsZipEntry> ClsZipEntry::NextMatchingEntry(const XString& pattern) {
    MethodFrame frame(*this, "NextMatchingEntry", MethodFrame::brief);
    if (!m_archive) return nullptr;
    CritSecExitor lock(*m_archive);
    if (!m_archive->getEntryById(m_id)) return nullptr;
    const ZipEntryBase* next = m_archive->getNextEntry(m_id);
    while (next && !next->getFileName().matchesWildcard(pattern, false)) next = m_archive->getNextEntry(next->id());
    return handleFor(next ? next->id() : 0);
}

// The content as it is stored

bool ClsZipEntry::readStored(DataBuffer& out, LogBase& log) const {
    const auto entry = copyOfEntry(log);
    return entry && entry->readCompressedData(out, log);
}

bool ClsZipEntry::Copy(DataBuffer& out) {
    MethodFrame frame(*this, "Copy");
    return frame.finish(readStored(out, frame.log()));
}

bool ClsZipEntry::CopyToBase64(XString& out) {
    MethodFrame frame(*this, "CopyToBase64");
    DataBuffer bytes;
    return frame.finish(
        readStored(bytes, frame.log()) &&
        _clsEncode::encodeById(_clsEncode::encodingIdFromName("base64"), bytes.bytes(), out.getUtf8SbRw()));
}

bool ClsZipEntry::CopyToHex(XString& out) {
    MethodFrame frame(*this, "CopyToHex");
    DataBuffer bytes;
    return frame.finish(readStored(bytes, frame.log()) && out.appendHexBytes(bytes.getData(), bytes.getSize()));
}

// Unpacking

std::unique_ptr<ZipEntryBase> ClsZipEntry::copyOfEntry(LogBase& log) const {
    if (m_archive) {
        CritSecExitor lock(*m_archive);
        if (const ZipEntryBase* entry = m_archive->getEntryById(m_id)) return entry->copyForReading();
    }
    failWithoutEntry(log);
    return nullptr;
}

bool ClsZipEntry::inflateToOutput(_qvOutput& out, ProgressEvent* progress, LogBase& log) {
    const auto entry = copyOfEntry(log);
    if (!entry) return false;
    LogContextExitor context(log, "inflateToOutput");
    ProgressMonitor monitor(*this, progress, int64_t(entry->getUncompressedSize()));
    if (!entry->inflateToOutput(out, &monitor, log)) return false;
    monitor.consumeRemaining(log);
    return true;
}

bool ClsZipEntry::Inflate(DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "Inflate");
    OutputDataBuffer output(out, mostInMemory(get(&ZipEntryBase::storedSize)));
    const bool ok = inflateToOutput(output, progress, frame.log());
    if (!ok) out.clear();
    return frame.finish(ok);
}

bool ClsZipEntry::UnzipToBd(ClsBinData& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "UnzipToBd");
    DataBuffer content;
    OutputDataBuffer output(content, mostInMemory(get(&ZipEntryBase::storedSize)));
    const bool ok = inflateToOutput(output, progress, frame.log());
    if (ok) out.appendAndEmpty(content);
    return frame.finish(ok);
}

bool ClsZipEntry::UnzipToStream(ClsStream& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "UnzipToStream");
    OutputStream output{Ref<ClsStream>(out)};
    // Beside a task, the program reads while the data come.
    out.beginOutputWrites(dynamic_cast<AsyncProgressEvent*>(progress) != nullptr);
    const bool ok = inflateToOutput(output, progress, frame.log()) && out.makeSinkFile(nullptr, frame.log());
    out.endOutputWrites();
    return frame.finish(out.WriteClose() && ok);
}

bool ClsZipEntry::inflateToText(int lineEnds, const XString& charset, XString& out, ProgressEvent* progress,
                                LogBase& log) {
    DataBuffer bytes;
    OutputDataBuffer output(bytes, mostInMemory(get(&ZipEntryBase::storedSize)));
    if (!inflateToOutput(output, progress, log)) return false;
    if (log.isVerbose()) log.LogDataInt64("numBytesUnzipped", int64_t(bytes.getSize()));
    bytesToTextByCharsetName(charset, bytes, out, log);
    if (lineEnds == 1) out.getUtf8SbRw().crlfToLf();
    if (lineEnds == 2) out.toCRLF();
    return true;
}

bool ClsZipEntry::UnzipToString(int lineEnds, const XString& charset, XString& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "UnzipToString");
    return frame.finish(inflateToText(lineEnds, charset, out, progress, frame.log()));
}

// Line ends are those of the whole text.
bool ClsZipEntry::UnzipToSb(int lineEnds, const XString& charset, ClsStringBuilder& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "UnzipToSb");
    XString text = out.copy();
    const bool ok = inflateToText(lineEnds, charset, text, progress, frame.log());
    if (ok) out.replace(text);
    return frame.finish(ok);
}

bool ClsZipEntry::extract(const char* method, const XString& directory, bool discardPaths, ProgressEvent* progress) {
    MethodFrame frame(*this, method);
    const auto entry = copyOfEntry(frame.log());
    if (!entry) return frame.finish(false);
    LogContextExitor context(frame.log(), "inflateToBaseDir");
    ZipExtraction to;
    to.baseDir = directory;
    to.discardPaths = discardPaths;
    ProgressMonitor monitor(*this, progress, int64_t(entry->getUncompressedSize()));
    const bool ok = entry->inflateToFile(to, &monitor, frame.log()) && !to.isIncomplete;
    if (ok) monitor.consumeRemaining(frame.log());
    return frame.finish(ok);
}

bool ClsZipEntry::Extract(const XString& directory, ProgressEvent* progress) {
    return extract("Extract", directory, false, progress);
}

bool ClsZipEntry::ExtractInto(const XString& directory, ProgressEvent* progress) {
    return extract("ExtractInto", directory, true, progress);
}

// New content

bool ClsZipEntry::replaceContent(DataBuffer bytes, LogBase& log) {
    return change(log, [&](ZipEntryBase& entry) {
        const StringBuffer name = entry.getFileName();
        log.LogDataSb("filePath", name);
        return m_archive->replaceEntry(m_id, std::make_unique<ZipEntryData>(*m_archive, name, std::move(bytes)));
    });
}

bool ClsZipEntry::ReplaceData(const DataBuffer& bytes) {
    MethodFrame frame(*this, "ReplaceData");
    return frame.finish(replaceContent(DataBuffer(bytes.bytes()), frame.log()));
}

bool ClsZipEntry::ReplaceString(const XString& text, const XString& charset) {
    MethodFrame frame(*this, "ReplaceString");
    frame.log().LogDataX("charset", charset);
    DataBuffer bytes;
    return frame.finish(convertToBytesByCharsetName(charset, text, bytes, false, frame.log()) &&
                        replaceContent(std::move(bytes), frame.log()));
}

bool ClsZipEntry::appendContent(const DataBuffer& bytes, ProgressEvent* progress, LogBase& log) {
    // Data in memory grow where they are. Others are unpacked first, while somebody else may be faster.
    bool isUnpacked = false;
    DataBuffer content;
    for (;;) {
        bool isDone = false;
        if (!change(log, [&](ZipEntryBase& entry) {
                if (DataBuffer* held = entry.getDataBuffer())
                    isDone = held->appendDb(bytes);
                else if (isUnpacked)
                    isDone = content.appendDb(bytes) && replaceContent(std::move(content), log);
                return true;
            }))
            return false;
        if (isDone) return true;
        if (isUnpacked) return false;
        OutputDataBuffer output(content);
        if (!inflateToOutput(output, progress, log)) return false;
        isUnpacked = true;
    }
}

bool ClsZipEntry::AppendData(const DataBuffer& bytes, ProgressEvent* progress) {
    MethodFrame frame(*this, "AppendData");
    return frame.finish(appendContent(bytes, progress, frame.log()));
}

bool ClsZipEntry::AppendString(const XString& text, const XString& charset, ProgressEvent* progress) {
    MethodFrame frame(*this, "AppendString");
    DataBuffer bytes;
    return frame.finish(convertToBytesByCharsetName(charset, text, bytes, false, frame.log()) &&
                        appendContent(bytes, progress, frame.log()));
}

}  // namespace quarvel
