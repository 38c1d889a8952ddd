#include "net/transport/tls/TlsAlerts.h"

#include "core/LogBase.h"

namespace quarvel {

namespace {

constexpr struct {
    uint8_t code;
    const char* name;
} descriptions[] = {
    {0, "close notify"},
    {10, "unexpected message"},
    {20, "bad record mac"},
    {21, "decryption failed"},
    {22, "record overflow"},
    {30, "decompression failure"},
    {40, "handshake failure"},
    {42, "bad certificate"},
    {43, "unsupported certificate"},
    {44, "certificate revoked"},
    {45, "certificate expired"},
    {46, "certificate unknown"},
    {47, "illegal parameter"},
    {48, "unknown certificate authority"},
    {49, "access denied"},
    {50, "decode error"},
    {51, "decrypt error"},
    {60, "export restriction"},
    {70, "protocol version"},
    {71, "insufficient security"},
    {80, "internal error"},
    {90, "user canceled"},
    {100, "no renegotiation"},
    {112, "SNI unrecognized name"},
};

}  // namespace

void logTlsAlert(TlsAlertLevel level, TlsAlert description, LogBase& log) {
    if (description == TlsAlert::closeNotify && !log.isVerbose()) return;
    LogContextExitor scope(log, "TlsAlert");
    if (level == TlsAlertLevel::warning || level == TlsAlertLevel::fatal)
        log.LogData("level", level == TlsAlertLevel::fatal ? "fatal" : "warning");
    else
        log.LogDataLong("level", int(level));
    for (const auto& [code, name] : descriptions)
        if (code == uint8_t(description)) return void(log.LogData("descrip", name));
    log.LogDataLong("descrip", int(description));
}

}  // namespace quarvel
