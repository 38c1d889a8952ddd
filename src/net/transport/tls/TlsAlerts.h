#pragma once

#include <cstdint>

namespace quarvel {

class LogBase;

enum class TlsAlertLevel : uint8_t { warning = 1, fatal = 2 };

enum class TlsAlert : uint8_t {
    closeNotify = 0,
    unexpectedMessage = 10,
    badRecordMac = 20,
    handshakeFailure = 40,
    badCertificate = 42,
    unsupportedCertificate = 43,
    certificateUnknown = 46,
    illegalParameter = 47,
    decodeError = 50,
    insufficientSecurity = 71,
    internalError = 80,
    noRenegotiation = 100
};

// Level and description in words. A close-notify is told only in a verbose log.
void logTlsAlert(TlsAlertLevel level, TlsAlert description, LogBase& log);

}  // namespace quarvel
