#pragma once

#include <memory>
#include <optional>
#include <span>

#include "compress/GzipHeader.h"
#include "io/IoParams.h"
#include "io/SysTime.h"

namespace quarvel {

class InflateState;
class _qvDataSource;
class _qvOutput;

// The gzip format (RFC 1952) between sources and outputs.

// Writing

// How a member is written, and what its header says. An empty name, comment or extra field is left out.
struct GzipMember {
    int level = 6;
    std::optional<FileTime64> modTime = {};
    XString fileName = {}, comment = {};
    DataBuffer extra = {};  // 65535 bytes at most
};

bool buildGzipHeader(DataBuffer& out, const GzipMember& member, LogBase& log);
void writeDefaultGzipHeader(DataBuffer& out, LogBase& log);
void appendGzipTrailer(DataBuffer& out, uint32_t crc32, uint32_t size);
bool gzipSource(_qvDataSource& source, _qvOutput& output, const GzipMember& member, const _qvIoParams& io,
                LogBase& log);
bool gzipDbToDb(const DataBuffer& in, DataBuffer& out, int level, ProgressMonitor* monitor, LogBase& log);
bool gzipFile(TextView inPath, TextView outPath, ProgressMonitor* monitor, LogBase& log);

// Reading. These functions don't compare the trailer with the data, and of data that are cut off they give what is
// there. In a file that is being replaced, such data are a failure.

// Gives the header's length and leaves the source behind it; 0 when there is none.
uint32_t consumeGzipHeader(_qvDataSource& source, uint32_t timeoutMs, const _qvIoParams& io, LogBase& log);
bool unGzipSource(_qvDataSource& source, _qvOutput& output, uint32_t timeoutMs, const _qvIoParams& io, LogBase& log);
bool unGzipDbToDb(const DataBuffer& in, DataBuffer& out, ProgressMonitor* monitor, LogBase& log);
bool unGzipFile(TextView inPath, TextView outPath, ProgressMonitor* monitor, LogBase& log);
// Replaces the gzip data that start at this place of a file by what they hold.
bool inPlaceUnGzipFile(TextView path, int64_t gzBeginIndex, ProgressMonitor* monitor, LogBase& log);

// Decodes gzip data that come in pieces cut anywhere, one member after the other.
class GzipDecoder {
public:
    GzipDecoder();
    ~GzipDecoder();

    // Takes the members' bytes from the front of the input and leaves what follows them. False for anything that is
    // no gzip data.
    bool decode(std::span<const uint8_t>& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool isEnded() const { return m_step == Step::ended; }
    // False, with the reason in the log, when the data ended before a first header did.
    bool hasHeader(LogBase& log) const;
    // True when the members that have begun have all that belongs to them.
    bool isWhole() const { return isEnded() || (m_step == Step::header && !m_first && m_header.length() == 0); }
    // Their trailers say something else.
    bool isDamaged() const { return m_isDamaged; }
    bool isIntact() const { return isWhole() && !m_isDamaged; }

private:
    enum class Step { header, data, trailer, ended };

    Step m_step = Step::header;
    bool m_first = true;
    GzipHeader m_header;
    std::unique_ptr<InflateState> m_inflater;
    uint32_t m_crc = 0, m_size = 0;  // of the member
    DataBuffer m_trailer;
    bool m_isDamaged = false;
};

}  // namespace quarvel
