#include "io/FileContent.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "platform/Error.h"

namespace quarvel {

namespace {

constexpr size_t pieceSize = 200000;

void partPath(TextView directory, TextView prefix, TextView extension, int64_t number, XString& out) {
    StringBuffer start(prefix), end(extension), name;
    start.trim();
    end.trim();
    name.appendSb(start);
    name.appendInt64(number);
    if (!end.beginsWith(".")) name.appendChar('.');
    name.appendSb(end);
    FileSys::combineDirAndFilename(directory, name, out);
}

// Copies at most this many bytes, and tells how many there were.
bool copyPiece(QuarvelHandle& from, QuarvelHandle& to, int64_t count, int64_t& copied, bool& end, LogBase& log) {
    auto buffer = std::make_unique_for_overwrite<uint8_t[]>(pieceSize);
    copied = 0;
    end = false;
    while (copied < count && !end) {
        size_t wanted = size_t(std::min<int64_t>(count - copied, pieceSize)), got;
        if (!from.readBytes(buffer.get(), wanted, got, end, log)) return false;
        if (!to.writeBytes(buffer.get(), got, log)) return fail(log, "Failed to write output file.");
        copied += int64_t(got);
    }
    return true;
}

}  // namespace

bool splitFile(TextView path, TextView prefix, TextView extension, int64_t partSize, TextView directory, LogBase& log) {
    log.LogData("path", path);
    log.LogData("prefix", prefix);
    log.LogData("extension", extension);
    log.LogDataInt64("partSize", partSize);
    if (partSize < 1) return fail(log, "The part size must be positive.");
    QuarvelHandle in;
    int reason;
    if (!FileSys::openForReadInto(in, path, reason, log)) return fail(log, "Failed to open input file.");
    int64_t left = in.getFileSize64(log);
    log.LogDataInt64("fileSize", left);
    XString part;
    if (left > 0) {
        partPath(directory, prefix, extension, (left - 1) / partSize + 2, part);
        if (FileSys::isSameFile(path, part))
            return fail(log, "The file has the name of the part that would follow its last one.");
    }
    int64_t number = 1;
    for (; left > 0; ++number) {
        partPath(directory, prefix, extension, number, part);
        log.LogDataX("nextPartPath", part);
        FileReplacement out;  // the file itself may have the name of a part
        if (!out.begin(part, log)) return fail(log, "Failed to open output file.");
        int64_t copied;
        bool end;
        if (!copyPiece(in, out.handle(), std::min(partSize, left), copied, end, log) || !out.commit(log)) return false;
        log.LogDataInt64("numBytesWritten", copied);
        left = end ? 0 : left - copied;
    }
    // Parts of a longer file that was split under these names before would be joined to this one.
    for (LogNull silent;; ++number) {
        partPath(directory, prefix, extension, number, part);
        if (!FileSys::fileExists(part, nullptr, silent) || FileSys::isSameFile(path, part)) return true;
        log.LogDataX("oldPart", part);
        if (!FileSys::deleteFileX(part, log)) return false;
    }
}

bool reassembleFile(TextView directory, TextView prefix, TextView extension, TextView path, LogBase& log) {
    log.LogData("srcDirPath", directory);
    log.LogData("prefix", prefix);
    log.LogData("splitExtension", extension);
    log.LogData("outFilePath", path);
    FileReplacement out;
    XString part;
    for (int number = 1;; ++number) {
        partPath(directory, prefix, extension, number, part);
        QuarvelHandle in;
        int reason;
        LogNull silent;
        if (number > 1 && !FileSys::fileExists(part, nullptr, silent)) return out.commit(log);
        if (!FileSys::openForReadInto(in, part, reason, log) || (number == 1 && !out.begin(path, log))) return false;
        int64_t copied;
        bool end;
        if (!copyPiece(in, out.handle(), INT64_MAX, copied, end, log)) return false;
    }
}

bool fileContentsEqual(TextView path1, TextView path2, LogBase& log) {
    log.LogData("path1", path1);
    log.LogData("path2", path2);
    QuarvelHandle file1, file2;
    int reason;
    if (!FileSys::openForReadInto(file1, path1, reason, log) || !FileSys::openForReadInto(file2, path2, reason, log))
        return false;
    int64_t size1 = file1.getFileSize64(log), size2 = file2.getFileSize64(log);
    if (size1 < 0 || size2 < 0) return false;
    if (size1 != size2) return (log.LogInfo("File sizes are different."), false);
    constexpr size_t size = 65536;
    auto buffer = std::make_unique_for_overwrite<uint8_t[]>(2 * size);
    for (bool end1 = false, end2 = false; !end1 && !end2;) {
        size_t count1, count2;
        if (!file1.readBytes(buffer.get(), size, count1, end1, log))
            return fail(log, "Failed to read more from file 1 source.");
        if (!file2.readBytes(buffer.get() + size, size, count2, end2, log))
            return fail(log, "Failed to read more from file 2 source.");
        if (count1 != count2) return fail(log, "Failed to read equal amounts from each file.");
        if (memcmp(buffer.get(), buffer.get() + size, count1) != 0) return false;
    }
    return true;
}

bool FragmentScanner::setMarkers(const XString& begin, const XString& end, TextView charset, LogBase& log) {
    m_begin.clear();
    m_end.clear();
    if (begin.isEmpty() || end.isEmpty()) return fail(log, "beginMarker and/or endMarker is empty.");
    std::string text(begin.view());
    bool isXmlTag = text.size() > 2 && text.front() == '<' && text.back() == '>';
    for (char last : {text.back(), ' ', '\t', '\r', '\n'}) {
        text.back() = last;
        m_begin.emplace_back();
        if (!XString(text).getConvertedByName(charset, m_begin.back()) || m_begin.back().isEmpty())
            return fail(log, "Failed to convert beginMarker to desired charset.");
        if (!isXmlTag) break;
    }
    if (!end.getConvertedByName(charset, m_end) || m_end.isEmpty())
        return fail(log, "Failed to convert endMarker to desired charset.");
    if (log.isVerbose()) {
        log.LogDataInt64("beginMarkerLen", int64_t(m_begin[0].getSize()));
        log.LogDataInt64("endMarkerLen", int64_t(m_end.getSize()));
        log.LogDataBool("isXmlTag", isXmlTag);
    }
    return true;
}

const uint8_t* FragmentScanner::findBegin(const DataBuffer& window) const {
    const uint8_t* first = nullptr;
    for (const DataBuffer& form : m_begin) {
        size_t size = first ? size_t(first - window.getData()) + form.getSize() : window.getSize();
        if (auto at = DataBuffer::findBytesIn(window.getData(), size, form.getData(), form.getSize())) first = at;
    }
    return first;
}

int FragmentScanner::next(QuarvelHandle& file, int64_t& position, DataBuffer& fragment, LogBase& log) {
    // Small at first: most fragments are, and the next call reads again what this one had too much.
    size_t chunk = 4096;
    if (!file.setFilePointerAbsolute(position, log)) {
        log.LogError("Unable to set file pointer to scanning start point.");
        log.LogDataInt64("position", position);
        return -1;
    }
    DataBuffer window;            // from the begin marker on, once it was found
    int64_t windowAt = position;  // where the window stands in the file
    size_t searched = 0;          // for the end marker, up to here; 0 while the begin marker is not found
    for (bool end = false;;) {
        if (searched == 0) {
            if (const uint8_t* found = findBegin(window)) {
                size_t before = size_t(found - std::as_const(window).getData());
                window.removeHead(before);
                windowAt += int64_t(before);
                searched = m_begin[0].getSize();
            } else if (window.getSize() >= m_begin[0].getSize()) {
                size_t done = window.getSize() - m_begin[0].getSize() + 1;
                window.removeHead(done);
                windowAt += int64_t(done);
            }
        }
        if (searched > 0) {
            bool found;
            size_t at = window.findBytesIdx(m_end.getData(), m_end.getSize(), found, searched);
            if (found) {
                position = windowAt + int64_t(at + m_end.getSize());
                fragment.append(window.getData(), at + m_end.getSize());
                return 1;
            }
            if (window.getSize() > searched + m_end.getSize()) searched = window.getSize() - m_end.getSize() + 1;
        }
        if (end) {
            log.LogInfo(searched ? "Found begin marker, but hit EOF before finding the end marker."
                                 : "Did not find the next begin marker.");
            return 0;
        }
        size_t count;
        if (!file.readBytes(window.getAppendPtr(chunk), chunk, count, end, log))
            return (log.LogError("Failed to read next chunk."), -1);
        window.addToSize(count);
        chunk = std::min<size_t>(chunk * 4, 1 << 20);
    }
}

}  // namespace quarvel
