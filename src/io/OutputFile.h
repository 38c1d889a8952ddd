#pragma once

#include <optional>

#include "io/FileHandle.h"
#include "io/Output.h"

namespace quarvel {

// Writes into a file, which closes with the object. Each operation locks it.
class OutputFile final : public _qvOutput, public QuarvelCritSec {
public:
    OutputFile(TextView path, QuarvelHandle&& file) : m_file(std::move(file)), m_path(path) {}

    // Null, with the reason in the log, when the file cannot be opened.
    static std::unique_ptr<OutputFile> createFileUtf8(TextView path, LogBase& log);  // in place of an old one
    static std::unique_ptr<OutputFile> openForAppendUtf8(TextView path, LogBase& log);
    // For names from outside: a symbolic link or a FIFO is replaced, not written to. Without permissions, less what the
    // process masks, a new file has the usual ones and one in place of another those of the old one.
    static std::unique_ptr<OutputFile> createForExtract(TextView path, bool hidden, int& reason, LogBase& log,
                                                        std::optional<uint32_t> permissions = {});

    // False when written data were lost only now.
    [[nodiscard]] bool closeFile();
    bool isOpen() const;
    int64_t getFileSize64(LogBase& log) const;
    // An open file's times, or, once it is closed, those of the file of its path.
    bool setFileTime(const FileTime64& time, LogBase& log) { return setFileTimes(time, time, time, log); }
    bool setFileTimes(const FileTime64& create, const FileTime64& access, const FileTime64& modify, LogBase& log);
    [[nodiscard]] bool truncateAt(int64_t position, LogBase& log);

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;
    bool seekToEnd(LogBase& log) override;
    bool seekAbsolute(int64_t position, LogBase& log) override;
    int64_t getPosition() override;
    bool resetOutput(LogBase& log) override;

private:
    QuarvelHandle m_file;
    StringBuffer m_path;
    bool m_written = false;
};

}  // namespace quarvel
