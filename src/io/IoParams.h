#pragma once

#include "core/LogBase.h"
#include "core/ProgressMonitor.h"

namespace quarvel {

// As a time-out: one look, no wait. 0 waits for hours.
inline constexpr uint32_t pollOnce = 0xABCD0123;

// What one read or write is given: who watches its progress, and, where a connection is behind it, what the
// connection found (a class of the transport derives from this one). A monitor pointer, also null, serves
// where nothing else is to be said.
class _qvIoParams {
public:
    _qvIoParams(ProgressMonitor* monitor = nullptr) : m_monitor(monitor) {}
    virtual ~_qvIoParams() = default;

    ProgressMonitor* monitor() const { return m_monitor; }

    virtual bool checkAborted(LogBase& log) const {
        return m_monitor ? m_monitor->isAborted(log) : log.takeAbortRequest();
    }
    virtual bool isSocketContext() const { return false; }
    virtual bool isSshChannelEof() const { return false; }
    virtual bool hasAnyError() const { return false; }
    virtual bool isTimedOut() const { return false; }
    virtual void setConnectionClosed() const {}
    virtual void setTimedOut() const {}

private:
    ProgressMonitor* m_monitor;
};

// Sees, and may change in place, the bytes that a source delivers or an output receives: a cipher, say.
class _qvTransform {
public:
    virtual ~_qvTransform() = default;
    virtual bool decryptInPlace(uint8_t* bytes, size_t count, LogBase& log) = 0;
    virtual bool encryptInPlace(uint8_t* bytes, size_t count, LogBase& log) = 0;
};

}  // namespace quarvel
