// The members of FileAccess that work on blocks, fragments and whole files.

#include <climits>

#include "api/BinData.h"
#include "api/FileAccess.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "io/FileContent.h"
#include "io/FileSys.h"
#include "text/CharsetNames.h"
#include "text/ReplaceText.h"

namespace quarvel {

bool ClsFileAccess::blockedFileSize(int blockSize, int64_t& size, LogBase& log) {
    if (blockSize < 1) return fail(log, "Invalid blockSize (0 or negative)");
    if (!m_file.isHandleOpen()) return fail(log, "No file is open.");
    size = m_file.getFileSize64(log);
    return size >= 0 || fail(log, "Unable to get file size.");
}

int ClsFileAccess::GetNumBlocks(int blockSize) {
    MethodFrame frame(*this, "GetNumBlocks");
    int64_t size;
    if (!blockedFileSize(blockSize, size, frame.log())) return -1;
    int64_t count = size / blockSize + (size % blockSize != 0);
    return count <= INT_MAX ? int(count) : (frame.log().LogError("There are too many blocks."), -1);
}

bool ClsFileAccess::readBlock(int index, int blockSize, DataBuffer& out, LogBase& log) {
    out.clear();
    int64_t size, position = int64_t(index) * blockSize;
    if (index < 0) return fail(log, "blockIndex cannot be negative.");
    if (!blockedFileSize(blockSize, size, log)) return false;
    if (position >= size) return fail(log, "Position beyond end of file.");
    if (!m_file.setFilePointerAbsolute(position, log)) return fail(log, "Unable to set file pointer");
    auto count = size_t(std::min<int64_t>(blockSize, size - position));
    if (!read(int(count), out, log)) return false;
    return out.getSize() == count || fail(log, "Did not read the entire block.");
}

bool ClsFileAccess::ReadBlock(int blockIndex, int blockSize, DataBuffer& out) {
    MethodFrame frame(*this, "ReadBlock");
    return readBlock(blockIndex, blockSize, out, frame.log());
}

bool ClsFileAccess::ReadBlockBd(int blockIndex, int blockSize, ClsBinData& out) {
    MethodFrame frame(*this, "ReadBlockBd");
    return out.change([&](DataBuffer& bytes) { return readBlock(blockIndex, blockSize, bytes, frame.log()); });
}

bool ClsFileAccess::GenBlockId(int index, int length, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GenBlockId");
    std::string id = std::to_string(index);
    StringBuffer encoded;
    if (length > 0 && id.size() <= size_t(length)) {
        id.insert(0, size_t(length) - id.size(), '0');
        if (DataBuffer::encodeByName(encoding, id.data(), id.size(), encoded) && !encoded.isEmpty())
            return out.takeUtf8Sb(encoded);
    }
    frame.log().LogDataLong("index", index);
    frame.log().LogDataLong("length", length);
    frame.log().LogDataX("encoding", encoding);
    return frame.finish(false);
}

int ClsFileAccess::ReadNextFragment(bool startAtBeginning, const XString& beginMarker, const XString& endMarker,
                                    const XString& charset, ClsStringBuilder& out) {
    MethodFrame frame(*this, "ReadNextFragment");
    if (startAtBeginning) m_scanPosition = 0;
    FragmentScanner scanner;
    DataBuffer fragment;
    if (!scanner.setMarkers(beginMarker, endMarker, charset, frame.log())) return -1;
    int found = scanner.next(m_file, m_scanPosition, fragment, frame.log());
    if (found == 0) m_endOfFile = true;
    XString text;
    if (found == 1) {
        text.appendFromCharsetDb(fragment, isKnownCharset(charset) ? TextView(charset) : "utf-8");
        out.append(text);
    }
    return found;
}

bool ClsFileAccess::SplitFile(const XString& path, const XString& partPrefix, const XString& partExtension,
                              int64_t partSize, const XString& destDir) {
    MethodFrame frame(*this, "SplitFile");
    return frame.finish(splitFile(path, partPrefix, partExtension, partSize, destDir, frame.log()));
}

bool ClsFileAccess::ReassembleFile(const XString& partsDir, const XString& partPrefix, const XString& partExtension,
                                   const XString& path) {
    MethodFrame frame(*this, "ReassembleFile");
    return frame.finish(reassembleFile(partsDir, partPrefix, partExtension, path, frame.log()));
}

int ClsFileAccess::ReplaceStrings(const XString& path, const XString& charset, const XString& value,
                                  const XString& replacement) {
    MethodFrame frame(*this, "ReplaceStrings");
    LogBase& log = frame.log();
    auto replace = [&] {
        DataBuffer data, from, to;
        if (!data.loadFileUtf8(path, log)) return -1;
        // What the file says of itself comes first.
        bool isWide = data.getSize() >= 4;
        XString name(isWide && data.beginsWith("\xFE\xFF", 2)   ? "utf-16be"
                     : isWide && data.beginsWith("\xFF\xFE", 2) ? "utf-16"
                                                                : charset.getUtf8());
        if (!fileText(value, name, false, from, log))
            return (log.LogError("Unable to get str1 in specified charset."), -1);
        if (from.isEmpty()) return (log.LogError("str1 is empty."), -1);
        if (!fileText(replacement, name, false, to, log))
            return (log.LogError("Unable to get str2 in specified charset."), -1);
        size_t count = replaceText(data, charsetNameToCodePageStr(name), from, to);
        log.LogDataInt64("n", int64_t(count));
        return count == 0 || FileSys::writeFileDb(path, data, log) ? int(std::min<size_t>(count, INT_MAX)) : -1;
    };
    int count = replace();
    frame.finish(count >= 0);
    return count;
}

bool ClsFileAccess::FileContentsEqual(const XString& path1, const XString& path2) {
    MethodFrame frame(*this, "FileContentsEqual");
    return fileContentsEqual(path1, path2, frame.log());
}

bool ClsFileAccess::ReadEntireFile(const XString& path, DataBuffer& out) {
    MethodFrame frame(*this, "ReadEntireFile");
    return out.loadFileUtf8(path, frame.log());
}

bool ClsFileAccess::ReadEntireTextFile(const XString& path, const XString& charset, XString& out) {
    MethodFrame frame(*this, "ReadEntireTextFile");
    DataBuffer data;
    return frame.finish(data.loadFileUtf8(path, frame.log()) && out.setFromEncodedByName(charset, data, &frame.log()));
}

bool ClsFileAccess::ReadBinaryToEncoded(const XString& path, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "ReadBinaryToEncoded");
    DataBuffer data;
    StringBuffer text;
    if (!data.loadFileUtf8(path, frame.log())) return frame.finish(false);
    frame.log().LogDataInt64("fileSize", int64_t(data.getSize()));
    return frame.finish(data.encodeDB(encoding, text) && out.takeUtf8Sb(text));
}

bool ClsFileAccess::WriteEntireFile(const XString& path, const DataBuffer& data) {
    MethodFrame frame(*this, "WriteEntireFile");
    return FileSys::writeFileDb(path, data, frame.log());
}

bool ClsFileAccess::WriteEntireTextFile(const XString& path, const XString& text, const XString& charset,
                                        bool includePreamble) {
    MethodFrame frame(*this, "WriteEntireTextFile");
    LogBase& log = frame.log();
    log.LogDataX("filename", path);
    log.LogDataX("charset", charset);
    log.LogDataBool("includePreamble", includePreamble);
    DataBuffer data;
    if (!fileText(text, charset, includePreamble, data, log)) return false;
    log.LogDataInt64("numOutputBytes", int64_t(data.getSize()));
    return FileSys::writeFileDb(path, data, log);
}

}  // namespace quarvel
