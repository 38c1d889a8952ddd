#include "net/transport/tls/TlsVersions.h"

#include <algorithm>

#include "core/StringBuffer.h"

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
    {0, "DEFAULT", "SSL 3.0 or higher", tls12, ssl30, tls13, false},
    {30, "SSL 3.0", "SSL 3.0 exact", ssl30, ssl30, ssl30, true},
    {31, "TLS 1.0", "TLS 1.0 exact", tls10, tls10, tls10, true},
    {32, "TLS 1.1", "TLS 1.1 exact", tls11, tls11, tls11, true},
    {33, "TLS 1.2", "TLS 1.2 exact", tls12, tls12, tls12, true},
    {34, "TLS 1.3", "TLS 1.3 exact", tls12, tls13, tls13, true},
    {331, "TLS 1.0 or higher", "TLS 1.0 or higher", tls12, tls10, tls13, false},
    {332, "TLS 1.1 or higher", "TLS 1.1 or higher", tls12, tls11, tls13, false},
    {333, "TLS 1.2 or higher", "TLS 1.2 or higher", tls12, tls12, tls13, false},
    {334, "TLS 1.3 or higher", "TLS 1.3 or higher", tls12, tls13, tls13, true},
    {112, "TLS 1.2 or lower", "TLS 1.2 or lower", tls12, tls10, tls12, false},
    {111, "TLS 1.1 or lower", "TLS 1.1 or lower", tls11, tls10, tls11, false},
    {100, "TLS 1.0 or lower", "TLS 1.0 or lower", tls10, ssl30, tls10, false},
};

StringBuffer plain(TextView text) {
    StringBuffer out(text);
    out.trim();
    out.toLowerCase();
    out.removeCharOccurrences(' ');
    out.removeCharOccurrences('.');
    return out;
}

}  // namespace

const TlsVersionRange& tlsVersionRange(int code) {
    const auto found = std::ranges::find(ranges, code, &TlsVersionRange::code);
    return found == std::end(ranges) ? ranges[0] : *found;
}

int tlsVersionCode(TextView setting) {
    const StringBuffer wanted = plain(setting);
    // There is nothing below the oldest version, and what is below the newest was never told apart.
    if (wanted.equals("ssl30orlower")) return 30;
    if (wanted.equals("tls13orlower")) return 34;
    const auto found = std::ranges::find_if(ranges, [&](auto& range) { return plain(range.setting).equals(wanted); });
    return found == std::end(ranges) ? 0 : found->code;
}

}  // namespace quarvel
