#pragma once

#include "core/Lock.h"
#include "io/DataSource.h"
#include "io/FileHandle.h"

namespace quarvel {

// A file as a source. Each operation locks the object; the file closes with it.
class _qvFileDataSource final : public _qvDataSource, public QuarvelCritSec {
public:
    // Opens a file for reading, in place of one that was open before.
    [[nodiscard]] bool openDataSourceFile(TextView path, LogBase& log);
    [[nodiscard]] bool openDataSourceFileUtf8(TextView path, LogBase& log) { return openDataSourceFile(path, log); }
    void closeFile();
    // Why the last file could not be opened.
    bool wasAccessDenied() const { return m_accessDenied; }

    int64_t getFileSize64(LogBase* log = nullptr) const;  // -1 when no file is open
    bool getFileTimes(FileTime64& create, FileTime64& access, FileTime64& modify) const;
    bool getLastModified(QuarvelSysTime& out, LogBase& log) const;  // in UTC
    int getFileMode() const;                                        // its permissions; 0644 for one that is gone

    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                         uint32_t timeoutMs, LogBase& log) override;
    bool endOfStream() override;
    bool seekAbsolute(int64_t position, LogBase& log) override;
    bool seekRelative(int64_t offset, LogBase& log) override;
    int64_t getPosition64() override;  // -1 when no file is open
    void rewindSource() override;
    bool scanForUInt32(uint32_t value, LogBase& log) override;
    bool skipBytes(uint64_t count, const _qvIoParams& io, LogBase& log) override;

private:
    QuarvelHandle m_file;
    StringBuffer m_path;
    bool m_ended = false;
    bool m_accessDenied = false;
};

}  // namespace quarvel
