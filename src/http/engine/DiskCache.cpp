#include "http/engine/DiskCache.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "io/EnsureDir.h"
#include "io/FileList.h"
#include "io/FileSys.h"
#include "io/SysTime.h"

namespace quarvel {
namespace {

// A cache file begins with a header: its length (4 bytes), 1 (2), the magic bytes, 0 (2), the expiry (8), the ETag with
// its length (2) and a zero byte. Numbers are little-endian.
constexpr size_t maxHeader = 8000, expiryOffset = 10, fixedHeader = 21;

struct Header {
    double expires = 0;
    StringBuffer etag;
};

// From what stands behind the length.
bool parseHeader(std::span<const uint8_t> bytes, int messageNumber, TextView path, Header& out, LogBase& log) {
    ByteReader in(bytes), etag;
    uint64_t expires = 0;
    const bool isValid = in.skip(2) && (in.expect({0x9A, 0xFE}) || in.expect({0xFE, 0x9A})) && in.skip(2) &&
                         in.u64le(expires) && in.prefixed16le(etag);
    if (!isValid) {
        log.LogData("cacheFilePath", path);
        log.LogDataHex("header", bytes.data(), bytes.size());
        return fail(log, "Not a valid cache file. (" + std::to_string(messageNumber) + ")");
    }
    out.expires = std::bit_cast<double>(expires);
    out.etag.clear();
    return out.etag.appendN(etag.rest().data(), etag.left());
}

void makeHeader(double expires, TextView etag, DataBuffer& out) {
    // A longer one would make the item unreadable.
    if (etag.size() > maxHeader - fixedHeader) etag = "";
    out.appendUint32LE(uint32_t(fixedHeader + etag.size()));
    out.appendUint16LE(1);
    out.appendTwoBytes(0x9A, 0xFE);
    out.appendUint16LE(0);
    out.appendUint64LE(std::bit_cast<uint64_t>(expires));
    out.appendUint16LE(uint16_t(etag.size()));
    out.appendStr(etag);
    out.appendChar(0);
}

// Whoever reads or writes an item keeps others from changing it meanwhile.
std::mutex& lockOf(TextView path) {
    static auto& locks = *new std::array<std::mutex, 64>;
    return locks[std::hash<std::string_view>()(path) % locks.size()];
}

bool isCacheFileName(std::string_view name) {
    return name.size() == 36 && name.ends_with(".dat") &&
           name.substr(0, 32).find_first_not_of("0123456789ABCDEFabcdef") == name.npos;
}

bool readHeaderOf(TextView path, Header& out, LogBase& log) {
    DataBuffer start;
    return start.loadFileHeader(path, maxHeader, log) && parseHeader(start.bytes(), 1, path, out, log);
}

}  // namespace

bool DiskCache::isPast(double expires) {
    QuarvelSysTime now;
    double date = 0;
    now.getCurrentLocal();
    return expires > 0 && now.toOleDate(date) && date >= expires;
}

double DiskCache::expiryOf(const QuarvelSysTime& time) {
    QuarvelSysTime local = time;
    double date = 0;
    if (time.year == 0) return 0;
    local.toLocalTime();
    return local.toOleDate(date) ? date : 0;
}

void DiskCache::addRoot(TextView path) {
    std::string root(path);
    std::replace(root.begin(), root.end(), '\\', '/');
    if (!root.ends_with('/')) root += '/';
    m_places.change([&](Places& places) {
        if (std::find(places.roots.begin(), places.roots.end(), root) == places.roots.end())
            places.roots.push_back(root);
    });
}

void DiskCache::clearRoots() {
    m_places.change([](Places& places) { places.roots.clear(); });
}

bool DiskCache::getRoot(int index, StringBuffer& out, LogBase& log) const {
    out.clear();
    const bool exists = m_places.read([&](const Places& places) {
        return index >= 0 && size_t(index) < places.roots.size() && out.append(places.roots[size_t(index)]);
    });
    if (exists) return true;
    log.LogDataLong("index", index);
    return fail(log, "Failed to get root at index");
}

int DiskCache::getNumRoots() const {
    return m_places.read([](const Places& places) { return int(places.roots.size()); });
}

int DiskCache::getLevel() const {
    return m_places.read([](const Places& places) { return places.level; });
}

void DiskCache::setLevel(int level) {
    m_places.change([&](Places& places) { places.level = std::clamp(level, 0, 2); });
}

bool DiskCache::getCacheFilePath(TextView key, StringBuffer& out, LogBase& log) const {
    const Places places = m_places.snapshot();
    out.clear();
    if (places.roots.empty()) return fail(log, "No cache roots have been set.  Need to call AddRoot at least once.");
    uint8_t digest[16];
    doHash(key.data(), key.size(), digest, HashId::md5);
    out.append(places.roots[digest[0] % places.roots.size()]);
    for (int i = 1; i <= places.level; ++i) {
        out.appendInt(digest[i]);
        out.appendChar('/');
    }
    out.appendHexBytes(digest, sizeof digest, false);
    return out.append(".dat");
}

bool DiskCache::isCached(TextView key, LogBase& log) const {
    StringBuffer path;
    return getCacheFilePath(key, path, log) && FileSys::fileExists(path, nullptr, log);
}

bool DiskCache::readCacheFile(TextView key, Item& out, LogBase& log) const {
    out = Item();
    StringBuffer path;
    if (!getCacheFilePath(key, path, log) || !FileSys::fileExists(path, nullptr, log)) return false;
    DataBuffer start;
    Header header;
    {
        std::lock_guard lock(lockOf(path));
        if (!out.bytes.loadFileSplitHeader(path, start, maxHeader, log)) return fail(log, "Failed to load cache file");
    }
    if (!parseHeader(start.bytes(), 1, path, header, log)) {
        out.bytes.clear();
        return false;
    }
    out.expires = header.expires;
    out.etag.takeSb(header.etag);
    return true;
}

bool DiskCache::readCacheHeader(TextView key, HeaderPart part, Item& out, LogBase& log) const {
    out = Item();
    StringBuffer path;
    DataBuffer start;
    Header header;
    if (!getCacheFilePath(key, path, log)) return false;
    if (!start.loadFileHeader(path, maxHeader, log)) {
        log.LogDataSb("filename", path);
        return fail(log, "Failed to load cache file header");
    }
    if (!parseHeader(start.bytes(), int(part), path, header, log)) return false;
    out.expires = header.expires;
    out.etag.takeSb(header.etag);
    return true;
}

bool DiskCache::saveToCache(TextView key, double expires, TextView etag, std::span<const uint8_t> bytes,
                            LogBase& log) const {
    LogContextExitor context(log, "saveToCache");
    StringBuffer path;
    if (!getCacheFilePath(key, path, log) || !ensureFileUtf8(path, log)) return false;
    DataBuffer header;
    makeHeader(expires, etag, header);
    std::lock_guard lock(lockOf(path));
    return FileSys::writeFileWithHeader(path, header.getData(), header.getSize(), bytes.data(), bytes.size(), log);
}

bool DiskCache::updateCacheFileExpiration(TextView key, double expires, LogBase& log) const {
    LogContextExitor context(log, "UpdateExpiration");
    StringBuffer path;
    if (!getCacheFilePath(key, path, log)) return false;
    std::lock_guard lock(lockOf(path));
    // Not one that was never saved, nor another program's.
    Header header;
    QuarvelHandle file;
    int reason = 0;
    const bool isThere = FileSys::fileExists(path, nullptr, log) && readHeaderOf(path, header, log);
    if (!isThere || !FileSys::openForReadWriteInto(file, path, reason, log)) {
        log.LogDataSb("filename", path);
        return fail(log, "Failed to open file");
    }
    if (!file.setFilePointerAbsolute(expiryOffset, log)) return fail(log, "Failed to seek to position in cache file.");
    uint8_t bytes[8];
    writeUInt<std::endian::little>(std::bit_cast<uint64_t>(expires), bytes);
    return (file.writeBytes(bytes, sizeof bytes, log) && file.closeHandle()) ||
           fail(log, "Failed to update cache file.");
}

bool DiskCache::deleteItem(TextView key, LogBase& log) const {
    StringBuffer path;
    if (!getCacheFilePath(key, path, log)) return false;
    if (FileSys::fileExists(path, nullptr, log) && !FileSys::deleteFileX(path, log)) {
        log.LogDataSb("filename", path);
        return fail(log, "Failed to delete file");
    }
    log.LogDataSb("filename", path);
    return true;
}

int DiskCache::deleteFiles(const Wanted& wanted, LogBase& log) const {
    const Places places = m_places.snapshot();
    std::vector<std::string> folders = places.roots;
    for (int level = 0; level < places.level; ++level) {
        std::vector<std::string> below;
        for (auto& folder : folders) {
            _qvFindFile find;
            if (!find.openDirAll(folder, log)) continue;
            while (find.findNext())
                if (find.isDirectory() && !find.isLink()) below.push_back(folder + std::string(find.name()) + "/");
        }
        folders.swap(below);
    }
    int count = 0;
    for (auto& folder : folders) {
        std::vector<std::string> doomed;
        _qvFindFile find;
        if (!find.openDirAll(folder, log)) continue;
        while (find.findNext()) {
            if (find.isDirectory() || !isCacheFileName(find.name())) continue;
            const std::string path = folder + std::string(find.name());
            if (wanted(path, find.getLastWriteTime().getUnixTime64())) doomed.push_back(path);
        }
        for (auto& path : doomed) count += FileSys::deleteFileX(path, log);
    }
    return count;
}

int DiskCache::deleteAll(LogBase& log) const {
    LogNull quiet;
    const int count = deleteFiles(
        [&](const std::string& path, int64_t) {
            Header header;
            return readHeaderOf(path, header, quiet);
        },
        log);
    log.LogDataLong("numFilesDeleted", count);
    return count;
}

int DiskCache::deleteAllExpired(LogBase& log) const {
    LogNull quiet;
    const int count = deleteFiles(
        [&](const std::string& path, int64_t) {
            Header header;
            return readHeaderOf(path, header, quiet) && isPast(header.expires);
        },
        log);
    log.LogDataLong("NumFilesDeleted", count);
    return count;
}

int DiskCache::deleteOlder(const QuarvelSysTime& than, LogBase& log) const {
    LogNull quiet;
    const int64_t limit = than.getUnixTime64();
    const int count = deleteFiles(
        [&](const std::string& path, int64_t modified) {
            Header header;
            return modified < limit && readHeaderOf(path, header, quiet);
        },
        log);
    log.LogDataLong("NumFilesDeleted", count);
    return count;
}

}  // namespace quarvel
