#pragma once

namespace quarvel {

class LogBase;

// Logs what an error number of the network means.
void logNetworkError(int error, LogBase& log);

}  // namespace quarvel
