#pragma once

#include "io/Output.h"

namespace quarvel {

// Gives all line ends one form on their way to another output: CR LF, LF and CR alike. Pairs may come in two writes.
class OutputPipeCrlf final : public _qvOutput {
public:
    enum Mode { unchanged = 0, toCrlf = 1, toLf = 2, toCr = 3 };
    // The next output must outlive this one.
    explicit OutputPipeCrlf(_qvOutput* next, int mode = toCrlf) : m_next(next), m_mode(mode) {}

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;
    bool seekToEnd(LogBase& log) override { return !m_next || m_next->seekToEnd(log); }
    bool seekAbsolute(int64_t position, LogBase& log) override {
        return !m_next || m_next->seekAbsolute(position, log);
    }
    int64_t getPosition() override { return m_next ? m_next->getPosition() : 0; }
    bool resetOutput(LogBase& log) override { return !m_next || m_next->resetOutput(log); }

private:
    _qvOutput* const m_next;
    const int m_mode;
    bool m_afterCr = false;
};

}  // namespace quarvel
