#pragma once

namespace quarvel {

class LogBase;
class SocketParams;

// Logs what an error number of the network means, and tells the caller its class.
void logWsaError(int error, const SocketParams& io, LogBase& log);
// Notes that a connection could not be made, with the reason that the findings suggest where none is known yet.
void noteConnectFailure(const SocketParams& io);
// Why a connection could not be made, with what may be the matter.
void logConnectFailReason(int reason, LogBase& log);

}  // namespace quarvel
