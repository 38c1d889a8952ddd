#include "http/engine/HttpDownload.h"

#include <charconv>

#include "compress/GzipStream.h"
#include "core/LogBase.h"
#include "http/engine/HttpResult.h"
#include "io/FileSys.h"

namespace quarvel {

namespace {

constexpr size_t enoughToTell = 1000;  // of a file's beginning, to see what it holds

bool isGzip(const DataBuffer& start) { return start.beginsWith("\x1F\x8B", 2); }

bool holdsGzip(const DataBuffer& start) {
    LogNull quiet;
    DataBuffer inside;
    HttpMemoryTarget target(inside, 2, HttpMemoryTarget::Longer::isCut);
    GzipDecoder decoder;
    auto rest = start.bytes().first(std::min(start.getSize(), enoughToTell));
    return decoder.decode(rest, *target.begin({}, quiet), nullptr, quiet) && isGzip(inside);
}

bool namesPackedFile(TextView path) {
    const StringBuffer name(path);
    return name.endsWithNoCase(".gz") || name.endsWithNoCase(".tgz");
}

}  // namespace

bool staysPacked(TextView path, const DataBuffer& start) { return namesPackedFile(path) && !holdsGzip(start); }

// Inflates what passes, if it begins like gzip data and is not to stay so.
class GunzipOutput final : public _qvOutput {
public:
    GunzipOutput(_qvOutput& target, TextView path) : m_target(target), m_path(path) {}

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        const std::span in(static_cast<const uint8_t*>(bytes), count);
        if (m_kind != Kind::open) return pass(in, io, log);
        m_start.append(in);
        return m_start.getSize() < (namesPackedFile(m_path) ? enoughToTell : 2) || passStart(io, log);
    }
    bool finish(LogBase& log) {
        if (m_kind == Kind::open && !passStart({}, log)) return false;
        return m_kind == Kind::plain || m_decoder.isIntact() || fail(log, "Failed to ungzip response data.");
    }
    bool isDamaged() const { return m_decoder.isDamaged(); }

private:
    enum class Kind { open, gzip, plain };

    bool passStart(const _qvIoParams& io, LogBase& log) {
        const bool isKept = staysPacked(m_path, m_start);
        if (isKept) log.LogInfo("Skipped ungzip because the file downloaded is a .gz/.tgz");
        m_kind = isGzip(m_start) && !isKept ? Kind::gzip : Kind::plain;
        return pass(std::as_const(m_start).bytes(), io, log);
    }
    bool pass(std::span<const uint8_t> in, const _qvIoParams& io, LogBase& log) {
        if (m_kind == Kind::plain) return m_target.writeBytes(in.data(), in.size(), io, log);
        return m_decoder.decode(in, m_target, io, log) || fail(log, "Failed to ungzip response data.");
    }

    _qvOutput& m_target;
    const std::string m_path;
    Kind m_kind = Kind::open;
    DataBuffer m_start;
    GzipDecoder m_decoder;
};

bool HttpMemoryTarget::Output::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) {
    const uint64_t room = most - std::min<uint64_t>(most, body.getSize());
    if (count > room && longer == Longer::fails) return fail(log, "Response is too large for memory.");
    return body.append(bytes, size_t(std::min<uint64_t>(count, room)));
}

_qvOutput* HttpMemoryTarget::begin(const HttpResponseHeader&, LogBase&) {
    m_output.body.clear();
    m_output.body.ensureBuffer(std::exchange(m_expected, 0));
    return &m_output;
}

HttpFileTarget::HttpFileTarget(TextView path, HttpClient::FileMode mode, DataBuffer& errorBody, uint64_t mostOfError,
                               HttpMemoryTarget::Longer longer)
    : m_path(path), m_mode(mode), m_errors(errorBody, mostOfError, longer) {
    if (mode != HttpClient::FileMode::resume) return;
    LogNull log;
    bool exists = false;
    m_resumePoint = FileSys::fileSize64(path, exists, log);
    if (!exists) m_resumePoint = 0;
}

HttpFileTarget::~HttpFileTarget() = default;

_qvOutput* HttpFileTarget::begin(const HttpResponseHeader& header, LogBase& log) {
    m_gunzip.reset();
    m_file.reset();
    if (header.statusCode >= 300) return m_errors.begin(header, log);

    using Mode = HttpClient::FileMode;
    const bool isPart = header.statusCode == 206;
    // Who asks for a part with a Range field of its own gets that part.
    if (isPart && m_resumePoint && !header.isPartFrom(m_resumePoint)) {
        log.LogError("The server sent another part of the file than it was asked for.");
        return nullptr;
    }
    const bool appends = m_mode == Mode::append || (m_mode == Mode::resume && isPart);
    if (appends) log.LogInfo("opening for append.");
    m_file = appends ? OutputFile::openForAppendUtf8(m_path, log) : OutputFile::createFileUtf8(m_path, log);
    if (!m_file) return nullptr;
    m_before = appends ? m_file->getFileSize64(log) : 0;
    if (!header.hasFieldWithValue("content-encoding", "gzip")) return m_file.get();

    m_gunzip = std::make_unique<GunzipOutput>(*m_file, m_path);
    return m_gunzip.get();
}

bool HttpFileTarget::finish(LogBase& log) {
    if (!m_file) return true;
    const bool isWhole = !m_gunzip || m_gunzip->finish(log);
    if (m_gunzip && m_gunzip->isDamaged()) (void)m_file->truncateAt(m_before, log);  // nobody shall go on from there
    const int64_t size = m_file->getFileSize64(log);
    m_bytesWritten = size - m_before;
    log.LogDataInt64("outputLocalFileSize", size);
    log.LogDataInt64("numOutputBytesWritten", m_bytesWritten);
    return m_file->closeFile() && isWhole;
}

}  // namespace quarvel
