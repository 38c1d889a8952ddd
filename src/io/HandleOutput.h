#pragma once

#include "io/FileHandle.h"
#include "io/Output.h"

namespace quarvel {

// An open file of the caller as an output: a FileReplacement's, say.
class HandleOutput final : public _qvOutput {
public:
    explicit HandleOutput(QuarvelHandle& file) : m_file(file) {}

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) override {
        return !m_failed && m_file.writeBytes(bytes, count, log);
    }
    bool seekToEnd(LogBase& log) override { return m_file.setFilePointerToEnd(log); }
    bool seekAbsolute(int64_t position, LogBase& log) override { return m_file.setFilePointerAbsolute(position, log); }
    int64_t getPosition() override {
        LogNull quiet;
        return m_file.getFilePosition(quiet);
    }
    // A device or a pipe that got nothing yet is as good as new.
    bool resetOutput(LogBase& log) override { return getBytesWritten() == 0 || m_file.truncateAt(0, log); }

private:
    QuarvelHandle& m_file;
};

}  // namespace quarvel
