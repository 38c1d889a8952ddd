#pragma once

#include "net/transport/Carrier.h"

namespace quarvel {

// Short exchanges over any carrier, as proxies have them. These append; on failure the output holds what came.
bool receiveExact(Carrier& carrier, size_t count, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                  LogBase& log);
// Byte by byte, so that nothing behind them is taken: a line with its CR LF, or all lines up to an empty one. Neither
// grows beyond a megabyte.
bool receiveLine(Carrier& carrier, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
bool receiveUntilEmptyLine(Carrier& carrier, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
bool sendAll(Carrier& carrier, TextView text, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

}  // namespace quarvel
