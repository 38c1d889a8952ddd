#include "net/transport/tls/TlsVersionNames.h"

#include "core/StringBuffer.h"

namespace quarvel {

void tlsVersionName(int code, StringBuffer& out) {
    static constexpr struct {
        int code;
        const char* name;
    } names[] = {
        {30, "SSL 3.0"},
        {31, "TLS 1.0"},
        {32, "TLS 1.1"},
        {33, "TLS 1.2"},
        {34, "TLS 1.3"},
        {331, "TLS 1.0 or higher"},
        {332, "TLS 1.1 or higher"},
        {333, "TLS 1.2 or higher"},
        {334, "TLS 1.3 or higher"},
        {100, "TLS 1.0 or lower"},
        {111, "TLS 1.1 or lower"},
        {112, "TLS 1.2 or lower"},
    };
    for (const auto& row : names)
        if (row.code == code) {
            out.append(row.name);
            return;
        }
    out.append("DEFAULT");
}

int tlsVersionCode(TextView text) {
    StringBuffer version(text);
    version.trim();
    version.toLowerCase();
    version.removeCharOccurrences(' ');
    version.removeCharOccurrences('.');
    bool higher = version.endsWith("orhigher"), lower = version.endsWith("orlower");
    version.shorten(higher ? 8 : lower ? 7 : 0);
    static constexpr struct {
        const char* name;
        int exact, higher, lower;
    } codes[] = {
        {"ssl30", 30, 0, 30},    {"tls10", 31, 331, 100}, {"tls11", 32, 332, 111},
        {"tls12", 33, 333, 112}, {"tls13", 34, 334, 34},
    };
    for (const auto& row : codes)
        if (version.equals(row.name)) return higher ? row.higher : lower ? row.lower : row.exact;
    return 0;
}

}  // namespace quarvel
