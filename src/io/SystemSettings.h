#pragma once

#include "core/LogBase.h"
#include "core/ProgressMonitor.h"

namespace quarvel {

// Settings of the system and of other products, by the keys that they have on Windows: see platform/Settings.h.
// Values are appended, and numbers are in decimal.
[[nodiscard]] bool readHkcuValue(TextView key, TextView name, StringBuffer& out, LogBase& log);
[[nodiscard]] bool readHklmValue(TextView key, TextView name, StringBuffer& out, LogBase& log);
// Of a product under its company's key; replaces the output.
[[nodiscard]] bool readProductValue(TextView company, TextView product, TextView name, StringBuffer& out, LogBase& log);

// The proxy that the user, or else the machine, has set for a protocol ("http"), and whether it is in use.
[[nodiscard]] bool readIeProxy(TextView protocol, StringBuffer& out, bool& enabled, LogBase& log);

// Sleeps, and wakes within 50 ms when the monitor says to stop.
void sleepWithAbort(uint32_t ms, ProgressMonitor* monitor, LogBase& log);

}  // namespace quarvel
