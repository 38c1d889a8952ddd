#include "crypto/hash/ZipCrcEngine.h"

#include <vector>

#include "io/FileDataSource.h"

namespace quarvel {

uint32_t ZipCRC::bufferCRC(const void* data, size_t size, uint16_t* verdict) {
    if (!data || size == 0) return 0;
    if (verdict) {
        size_t text = 0;
        for (uint8_t byte : std::span(static_cast<const uint8_t*>(data), size)) text += byte >= 7 && byte < 128;
        *verdict = size - text > text / 4;
    }
    return crc32(0, data, size);
}

bool ZipCRC::fileCRC(const XString& path, uint32_t& crc, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "fileCRC");
    crc = 0;
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, log)) return false;
    source.computeCrc = true;
    source.progressByCount = true;
    std::vector<uint8_t> buffer(65536);
    for (bool end = false; !end;) {
        size_t count = 0;
        if (!source.readSource(buffer.data(), buffer.size(), count, end, monitor, 0, log)) return false;
    }
    crc = source.getCrc32();
    return true;
}

}  // namespace quarvel
