#include "io/SyncRule.h"

#include <algorithm>

#include "io/Output.h"
#include "io/RandomAccessFile.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

// Keeps so much of the beginning.
class Part final : public _qvOutput {
public:
    explicit Part(size_t most) : m_most(most) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase&) override {
        return data.append(bytes, std::min(count, m_most - data.getSize()));
    }
    DataBuffer data;

private:
    const size_t m_most;
};

}  // namespace

bool brokeOff(TextView sourcePath, const SyncRule::File& source, const SyncRule::File& target,
              const PartReader& readTarget, LogBase& log, bool readsBeginning) {
    constexpr int64_t most = 32768;
    if (target.lastModified < source.lastModified || target.size >= source.size) return false;
    const int64_t count = std::min(target.size, most), end = target.size - count;
    FileAccess file;
    DataBuffer expected;
    const auto read = [&](int64_t start) {
        expected.clear();
        return count == 0 || file.readExact(uint64_t(start), size_t(count), expected, log);
    };
    const auto isSame = [&](int64_t start, int64_t wanted) {
        Part part{size_t(wanted)};
        return readTarget(start, wanted, part) && part.data.equals(expected);
    };
    if ((count && !file.openForReadUtf8(sourcePath, log)) || !read(end)) return false;
    // Whoever takes the last lines out of a file leaves whole ones, and no whole blocks, as most uploads do.
    constexpr int64_t block = 256;
    if (target.size % block && expected.lastByte() == '\n') return false;
    // Nothing may stand behind the end.
    if (!isSame(end, count + 1)) return false;
    // Other files may end in zeros, too, and a database that shrinks may keep its end, but not its beginning.
    const bool onlyZeros = expected.text().find_first_not_of('\0') == std::string_view::npos;
    if (end > 0 && (readsBeginning || onlyZeros) && !(read(0) && isSame(0, count))) return false;
    // Who still sends it must be left alone: where two do, and one breaks off, there may be a gap that nobody finds.
    if (count) platform::sleepMs(2000);
    Part more{1};
    return readTarget(target.size, 1, more) && more.data.isEmpty();
}

}  // namespace quarvel
