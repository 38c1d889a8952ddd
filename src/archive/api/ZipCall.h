#pragma once

#include "archive/api/Zip.h"
#include "core/MethodFrame.h"
#include "core/ProgressMonitor.h"

namespace quarvel {

// The frame of methods that have listeners.
class ClsZip::LongCall : public MethodFrame {
public:
    LongCall(ClsZip& zip, TextView method, ProgressEvent* progress)
        : MethodFrame(zip, method), monitor(zip, progress) {}

    // Tells that a stage begins or ends.
    void tell(void (ProgressEvent::*event)(), const char* name) {
        (monitor.getProgressEvent().*event)();
        monitor.progressInfo(name, name);
    }

    ProgressMonitor monitor;
};

}  // namespace quarvel
