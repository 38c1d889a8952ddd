#include "net/transport/tls/TlsVersions.h"

namespace quarvel {

TextView tlsVersionName(TlsVersion version) {
    switch (version) {
        case TlsVersion::ssl30:
            return "SSL 3.0";
        case TlsVersion::tls10:
            return "TLS 1.0";
        case TlsVersion::tls11:
            return "TLS 1.1";
        case TlsVersion::tls12:
            return "TLS 1.2";
        case TlsVersion::tls13:
            return "TLS 1.3";
        default:
            return "NONE";
    }
}

namespace {

using enum TlsVersion;

constexpr TlsVersionRange ranges[] = {
    {0, "SSL 3.0 or higher", tls12, ssl30, tls13, false},   {30, "SSL 3.0 exact", ssl30, ssl30, ssl30, true},
    {31, "TLS 1.0 exact", tls10, tls10, tls10, true},       {32, "TLS 1.1 exact", tls11, tls11, tls11, true},
    {33, "TLS 1.2 exact", tls12, tls12, tls12, true},       {34, "TLS 1.3 exact", tls12, tls13, tls13, true},
    {331, "TLS 1.0 or higher", tls12, tls10, tls13, false}, {332, "TLS 1.1 or higher", tls12, tls11, tls13, false},
    {333, "TLS 1.2 or higher", tls12, tls12, tls13, false}, {334, "TLS 1.3 or higher", tls12, tls13, tls13, true},
    {112, "TLS 1.2 or lower", tls12, tls10, tls12, false},  {111, "TLS 1.1 or lower", tls11, tls10, tls11, false},
    {100, "TLS 1.0 or lower", tls10, ssl30, tls10, false},
};

}  // namespace

const TlsVersionRange& tlsVersionRange(int protocol) {
    for (const TlsVersionRange& range : ranges)
        if (range.protocol == protocol) return range;
    return ranges[0];
}

}  // namespace quarvel
