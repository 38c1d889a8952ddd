#pragma once

#include <cstdint>

#include "core/TextView.h"

namespace quarvel {

// As they stand on the wire; the later, the greater.
enum class TlsVersion : uint16_t {
    none = 0,
    ssl30 = 0x0300,
    tls10 = 0x0301,
    tls11 = 0x0302,
    tls12 = 0x0303,
    tls13 = 0x0304
};

// "TLS 1.2"; "NONE" for none.
TextView tlsVersionName(TlsVersion version);

// The versions that the setting SslProtocol allows. Programs write it as text ("TLS 1.2 or higher"), settings keep the
// code.
struct TlsVersionRange {
    int code;  // 0 is the default
    TextView setting;
    TextView logName;
    TlsVersion offered;  // in the old field of a ClientHello, which ends at TLS 1.2
    TlsVersion lowest, highest;
    bool exact;
};
const TlsVersionRange& tlsVersionRange(int code);
// In any letter case, with or without blanks and dots; 0 for what it does not know.
int tlsVersionCode(TextView setting);

}  // namespace quarvel
