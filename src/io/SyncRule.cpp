#include "io/SyncRule.h"

#include <algorithm>

#include "io/Output.h"
#include "io/RandomAccessFile.h"

namespace quarvel {

namespace {

// Takes no more than it should get.
class Ending final : public _qvOutput {
public:
    explicit Ending(size_t most) : m_most(most) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase&) override {
        return data.getSize() + count <= m_most && data.append(bytes, count);
    }
    DataBuffer data;

private:
    const size_t m_most;
};

}  // namespace

bool brokeOff(TextView sourcePath, const SyncRule::File& source, const SyncRule::File& target,
              const EndReader& readTarget, LogBase& log) {
    constexpr int64_t most = 32768;
    if (target.lastModified < source.lastModified || target.size >= source.size) return false;
    const int64_t start = std::max<int64_t>(target.size - most, 0);
    const size_t count = size_t(target.size - start);
    FileAccess file;
    DataBuffer expected;
    if (count && !(file.openForReadUtf8(sourcePath, log) && file.readExact(uint64_t(start), count, expected, log)))
        return false;
    // Whoever takes the last lines out of a file leaves whole ones, and no whole blocks, as most uploads do.
    constexpr int64_t block = 256;
    if (target.size % block && expected.lastByte() == '\n') return false;
    Ending end(count);
    return readTarget(start, end) && end.data.equals(expected);
}

}  // namespace quarvel
