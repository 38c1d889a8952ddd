#include "archive/zip/SimpleArchive.h"

#include <cstring>

#include "compress/Deflate.h"
#include "compress/Inflate.h"
#include "crypto/hash/Md5.h"
#include "io/EnsureDir.h"
#include "io/FileDataSource.h"
#include "io/FileInfo.h"
#include "io/FileSys.h"
#include "io/OutputFile.h"

namespace quarvel {

namespace {

constexpr int maxArguments = 200;
constexpr uint32_t maxPiece = 2048576;
constexpr size_t trialPieces = 4, trialPiece = 90000, plainPiece = 1 << 20;  // of a file that is written
constexpr uint32_t usualAttributes = platform::archive;

}  // namespace

SimpleArchive::SimpleArchive() { m_password.setSecure(true); }

// Reading

bool SimpleArchive::read(void* out, size_t size, const _qvIoParams& io, LogBase& log) {
    DataBuffer bytes;
    if (!readBytes(size, bytes, io, log)) return false;
    std::memcpy(out, bytes.getData(), size);
    return true;
}

template <class Number>
bool SimpleArchive::readNumber(Number& out, const _qvIoParams& io, LogBase& log) {
    uint8_t bytes[sizeof out];
    if (!read(bytes, sizeof bytes, io, log)) return false;
    out = 0;
    for (size_t i = sizeof bytes; i-- > 0;) out = Number(uint64_t(out) << 8 | bytes[i]);
    return true;
}

bool SimpleArchive::readBytes(size_t size, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    out.clear();
    OutputDataBuffer output(out);
    return m_source->copyNToOutput(output, int64_t(size), io, 0, log);
}

bool SimpleArchive::findMarker(const _qvIoParams& io, LogBase& log) {
    while (m_source && m_source->scanForUInt32(beginMarker[0], log)) {
        uint32_t second;
        if (!readNumber(second, io, log)) return false;
        if (second == beginMarker[1]) return true;
    }
    return false;
}

bool SimpleArchive::readHeader(StringBuffer& errorText, const _qvIoParams& io, LogBase& log) {
    errorText.clear();
    if (!m_source) return (errorText.append("No source"), false);
    uint8_t header[6];  // the first four mean nothing
    if (!read(header, sizeof header, io, log)) return (errorText.append("Failed to get 1st 6 bytes."), false);
    m_encrypted = header[4] != 0;
    m_keyBits = header[5] == 0 ? 128 : header[5] == 1 ? 192 : 256;
    if (log.isVerbose()) {
        log.LogDataLong("aes", m_encrypted);
        if (m_encrypted) log.LogDataLong("keyLength", m_keyBits);
    }
    return true;
}

bool SimpleArchive::readArgs(const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "readArgs");
    if (!m_source) return fail(log, "no source");
    DataBuffer bytes;
    for (int i = 0; i < maxArguments; ++i) {
        uint16_t size;
        if (!readNumber(size, io, log)) return fail(log, "Failed to read arg name len");
        if (size == 0) return true;
        if (!readBytes(size, bytes, io, log)) return fail(log, "Failed to read arg name");
        const StringBuffer name(bytes.text());
        if (!readNumber(size, io, log)) return fail(log, "Failed to read arg value len");
        if (!readBytes(size, bytes, io, log)) return fail(log, "Failed to read arg value");
        if (log.isVerbose()) log.LogData(name, bytes.text());
        m_arguments.insertString(name, bytes.text());
    }
    return true;
}

// Each unit (the check block, a name, a piece) is a message of its own, which begins with the same IV.
void SimpleArchive::setUpCipher() {
    m_cipherSettings.setKeyLength(m_keyBits, CipherId::aes);
    m_cipherSettings.cipherMode = CipherMode::cbc;
    m_cipherSettings.paddingScheme = CipherPadding::pkcs7;
    const uint8_t zeros[16] = {};
    m_cipherSettings.setIvBytes(zeros, sizeof zeros);
    deriveKey(m_cipherSettings.key);
}

void SimpleArchive::deriveKey(SecretBytes& key) const {
    uint8_t digests[32];
    _qvMd5 md5;
    md5.update(m_password.getUtf8(), m_password.getSizeUtf8());
    _qvMd5 longer = md5;
    md5.final(digests);
    longer.update(&secondDigestDigit, 1);
    longer.final(digests + 16);
    key.clear();
    key.append(digests, size_t(m_keyBits / 8));
    wipeMemory(digests, sizeof digests);
}

bool SimpleArchive::decrypt(DataBuffer& bytes, LogBase& log) {
    if (!m_encrypted) return true;
    DataBuffer plain;
    if (!m_cipher.decryptAll(m_cipherSettings, bytes, plain, log)) return false;
    bytes.takeDb(plain);
    return true;
}

bool SimpleArchive::encrypt(DataBuffer& bytes, LogBase& log) {
    if (!m_encrypted) return true;
    DataBuffer secret;
    if (!m_cipher.encryptAll(m_cipherSettings, bytes, secret, log)) return false;
    bytes.takeDb(secret);
    return true;
}

bool SimpleArchive::checkPassword(DataBuffer& checkBlock, const _qvIoParams& io, LogBase& log) {
    if (!m_encrypted) return false;
    setUpCipher();
    if (checkBlock.isEmpty()) {
        uint8_t size;
        if (!m_source || !readNumber(size, io, log) || !readBytes(size, checkBlock, io, log)) return false;
    }
    DataBuffer marker;
    if (!m_cipher.decryptAll(m_cipherSettings, checkBlock, marker, log) || marker.getSize() != 4) return false;
    uint32_t found = 0;
    for (int i = 4; i-- > 0;) found = found << 8 | marker.getData()[i];
    return found == checkMarker;
}

bool SimpleArchive::extractSaToFile(const XString& targetDir, Extracted& entry, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "extractSaToFile");
    entry = {};
    if (!m_source) return fail(log, "No source.");
    uint32_t marker;
    if (!readNumber(marker, io, log)) {
        log.LogError("Failed to find file marker");
        if (m_source->endOfStream()) log.LogError("End of stream.");
        return false;
    }
    if (marker != entryMarker) {
        log.LogError("File marker is invalid.");
        log.LogHex("marker", marker);
        return false;
    }
    uint8_t type;
    if (!readNumber(type, io, log)) return fail(log, "Failed to get entry type.");
    if (type == EntryType::end) {
        log.LogInfo("Found end of archive.");
        return true;
    }

    uint16_t nameSize;
    DataBuffer name;
    if (!readNumber(nameSize, io, log)) return fail(log, "Failed to get filename length");
    if (nameSize == 0) return false;
    if (!readBytes(nameSize, name, io, log)) return fail(log, "Failed to get filename");
    if (!decrypt(name, log)) return false;
    XString inner(name.text());
    FileSys::stripRoot(inner);
    std::string path(inner.view());
    while (path.ends_with('/')) path.pop_back();
    if (!FileSys::combineInside(targetDir, path, entry.path)) {
        entry.path.clear();
        return fail(log, "The name of the entry leads out of the directory, or is none.");
    }

    uint64_t stamp;
    uint32_t attributes;
    if (!readNumber(stamp, io, log)) return fail(log, "Failed to get filetime");
    if (!readNumber(attributes, io, log)) return fail(log, "Failed to get file attributes");
    FileTime64 time;
    time.setFromFileTime(stamp);
    QuarvelSysTime local;
    time.toSystemTime(local);
    local.m_bLocal = true;
    local.toFileTime64(time);

    if (type == EntryType::directory) {
        entry.isDirectory = true;
        if (!ensureDirUtf8(entry.path, log)) return fail(log, "Failed to ensure directory exists.");
        FileSys::setAllFileTimes(entry.path, time, log);
    } else if (type == EntryType::file && !extractFile(entry, time, attributes, io, log)) {
        return false;
    }
    entry.end = false;
    return true;
}

bool SimpleArchive::extractFile(Extracted& entry, const FileTime64& time, uint32_t attributes, const _qvIoParams& io,
                                LogBase& log) {
    if (!ensureFileUtf8(entry.path, log)) {
        log.LogError("Failed to ensure file can be created.");
        log.LogDataX("filename", entry.path);
        return false;
    }
    int reason;
    const auto file = OutputFile::createForExtract(entry.path, attributes & platform::hidden, reason, log);
    if (!file) {
        if (!entry.path.endsWithUtf8("Thumbs.db", true)) return fail(log, "Failed to open file.");
        entry.skipped = true;
        _qvOutput nowhere;
        return copyPieces(nowhere, io, log);
    }
    const bool ok = copyPieces(*file, io, log);
    if (ok) file->setFileTime(time, log);
    if (!file->closeFile() || !ok) return false;
    if (attributes != usualAttributes) FileSys::setAttributesUtf8(entry.path, attributes);
    return true;
}

bool SimpleArchive::copyPieces(_qvOutput& out, const _qvIoParams& io, LogBase& log) {
    for (;;) {
        uint32_t size;
        if (!readNumber(size, io, log)) return fail(log, "Failed to read compressed size.");
        if (size == 0) return true;
        const bool isStored = size & storedPiece;
        size &= ~storedPiece;
        if (size >= maxPiece) return fail(log, "Too much data.");
        if (!readBytes(size, m_piece, io, log)) return fail(log, "Failed to read compressed data.");
        if (size && !decrypt(m_piece, log)) return false;
        if (isStored) {
            if (!out.writeDb(m_piece, io, log)) return false;
            continue;
        }
        _qvMemoryDataSource packed(m_piece.bytes());
        InflateState inflater(false);
        if (!inflater.inflateSource(packed, 0, out, io, 0, log)) return false;
        if (!inflater.isFinished()) return fail(log, "The compressed data are cut off.");
    }
}

// Writing

void SimpleArchive::encryptWith(const XString& password, int keyBits) {
    m_encrypted = true;
    m_keyBits = keyBits;
    m_password.copyFromX(password);
    setUpCipher();
}

bool SimpleArchive::isCompressible(TextView name) {
    for (const char* ending : {".zip", ".gz", ".gif", ".jpg"})
        if (XString(name).endsWithUtf8(ending, false)) return false;
    return true;
}

bool SimpleArchive::writeEntryHead(EntryType type, TextView name, const FileTime64& time, uint32_t attributes,
                                   LogBase& log) {
    if (!m_output) return false;
    DataBuffer stored;
    stored.appendStr(name);
    if (!encrypt(stored, log) || stored.getSize() > UINT16_MAX) return false;
    const uint8_t kind = type;
    return m_output->writeUInt32LE(entryMarker, {}, log) && m_output->writeBytes(&kind, 1, {}, log) &&
           m_output->writeUInt16LE(uint16_t(stored.getSize()), {}, log) && m_output->writeDb(stored, {}, log) &&
           m_output->writeUInt64LE(time.toFileTime(), {}, log) && m_output->writeUInt32LE(attributes, {}, log);
}

// A file whose first pieces don't shrink is stored from there on.
bool SimpleArchive::writePieces(_qvDataSource& source, bool compress, const _qvIoParams& io, LogBase& log) {
    DataBuffer packed;
    for (size_t number = 0; !source.endOfStream(); ++number) {
        const size_t size = compress && number < trialPieces ? trialPiece : plainPiece;
        m_piece.clear();
        for (bool end = false; !end && m_piece.getSize() < size;)
            if (!source.readSourceToDb(m_piece, end, io, size - m_piece.getSize(), 0, log)) return false;
        if (m_piece.isEmpty()) break;
        if (io.monitor() && io.monitor()->consumeProgress(int64_t(m_piece.getSize()), log)) return false;
        if (compress) {
            packed.clear();
            if (!deflateDbToDb(m_piece, packed, DeflateForm::bare, 6, nullptr, log)) return false;
            compress = double(packed.getSize()) / double(m_piece.getSize()) < 0.9;
            if (compress) m_piece.takeDb(packed);
        }
        if (!encrypt(m_piece, log)) return false;
        const uint32_t word = uint32_t(m_piece.getSize()) | (compress ? 0 : storedPiece);
        if (!m_output->writeUInt32LE(word, {}, log) || !m_output->writeDb(m_piece, {}, log)) return false;
    }
    return m_output->writeUInt32LE(0, {}, log);
}

bool SimpleArchive::addFromSource(TextView name, _qvDataSource& source, const FileTime64& time, uint32_t attributes,
                                  const _qvIoParams& io, LogBase& log) {
    return writeEntryHead(EntryType::file, name, time, attributes, log) &&
           writePieces(source, isCompressible(name), io, log);
}

bool SimpleArchive::addFile(TextView localPath, TextView name, const _qvIoParams& io, LogBase& log) {
    qvFileInfo info;
    if (!m_output || !info.loadFileInfoUtf8(localPath, log)) return false;
    FileTime64 time = info.lastModified;
    time.shiftToLocal();
    if (info.isDirectory) return addDir(name, time, info.attributes, log);
    _qvFileDataSource source;
    return source.openDataSourceFile(localPath, log) &&
           writeEntryHead(EntryType::file, name, time, info.attributes, log) &&
           writePieces(source, isCompressible(localPath), io, log);
}

bool SimpleArchive::addData(TextView name, std::span<const uint8_t> bytes, const FileTime64& time, uint32_t attributes,
                            const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(bytes);
    return addFromSource(name, source, time, attributes, io, log);
}

static FileTime64 currentTime() {
    FileTime64 now;
    now.setFromCurrentTime();
    return now;
}

bool SimpleArchive::addDataNow(TextView name, std::span<const uint8_t> bytes, LogBase& log) {
    return addData(name, bytes, currentTime(), usualAttributes, {}, log);
}

bool SimpleArchive::addDir(TextView name, const FileTime64& time, uint32_t attributes, LogBase& log) {
    return writeEntryHead(EntryType::directory, name, time, attributes, log);
}

bool SimpleArchive::addDirNow(TextView name, LogBase& log) {
    return addDir(name, currentTime(), platform::directory, log);
}

}  // namespace quarvel
