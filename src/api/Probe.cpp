#include "api/Probe.h"

#include "core/MethodFrame.h"
#include "core/ProgressMonitor.h"
#include "platform/Clock.h"

namespace quarvel {

std::atomic<int> ClsProbe::s_alive{0};

bool ClsProbe::Work(int pauseMs, ProgressEvent* progress) {
    MethodFrame frame(*this, "Work");
    ProgressMonitor monitor(*this, progress, 100);
    for (int i = 0; i < 100; ++i) {
        if (monitor.consumeProgress(1, frame.log()) || monitor.abortCheck(frame.log())) {
            frame.log().LogError("Stopped.");
            return frame.finish(false);
        }
        monitor.progressInfoInt("step", i);
        if (pauseMs > 0) platform::sleepMs(uint32_t(pauseMs));
    }
    return frame.finish(true);
}

bool ClsProbe::EchoText(const XString& text, bool succeed, XString& out) {
    out.copyFromX(text);
    return succeed;
}

bool ClsProbe::EchoBytes(const DataBuffer& bytes, bool succeed, DataBuffer& out, ProgressEvent* progress) {
    bool abort = false;
    if (progress) progress->AbortCheck(abort);
    out.copyFrom(bytes);
    return succeed && !abort;
}

bool ClsProbe::TakeMemory(int64_t bytes) {
    MethodFrame frame(*this, "TakeMemory");
    DataBuffer data;
    data.ensureBuffer(size_t(bytes));
    return frame.finish(true);
}

}  // namespace quarvel
