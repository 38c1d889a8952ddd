// Whether a certificate is for a host: RFC 6125.

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/PtrArray.h"
#include "net/names/IpAddress.h"
#include "pki/x509/X509.h"
#include "text/Punycode.h"

namespace quarvel {

namespace {

// As certificates have it: labels of other scripts in their ASCII form, no dot at the end.
void toCertificateForm(TextView host, StringBuffer& out) {
    ExtPtrArraySb labels;
    StringBuffer text(host);
    text.trim();
    if (text.lastChar() == '.') text.shorten(1);
    text.split(labels, '.', false, false);
    for (const auto& label : labels) {
        if (!out.isEmpty()) out.appendChar('.');
        XString name, ascii;
        name.setFromUtf8(*label);
        if (!name.is7bit()) name.toLowerCase();
        const bool convert = !name.is7bit() && punycodeEncode(name, ascii);
        out.append2(convert ? "xn--" : "", convert ? ascii : name);
    }
}

// One "*" may stand for the whole first label, and only in front of two others.
bool matchesPattern(std::string_view host, std::string_view pattern) {
    if (pattern.ends_with('.')) pattern.remove_suffix(1);
    if (!pattern.starts_with("*.")) return !pattern.empty() && equalIgnoringCase(host, pattern);
    const std::string_view rest = pattern.substr(1);
    const size_t dot = host.find('.');
    return dot != host.npos && dot > 0 && rest.find('.', 1) != rest.npos && equalIgnoringCase(host.substr(dot), rest);
}

}  // namespace

bool QuarvelX509::matchesHost(TextView host, LogBase& log) const {
    LogContextExitor context(log, "matchesHost");
    std::string_view bare = host;
    if (bare.size() > 2 && bare.front() == '[' && bare.back() == ']') bare = bare.substr(1, bare.size() - 2);
    platform::NetworkAddress address;
    const bool isAddress = parseIpv4(bare, address) || parseIpv6(bare, address);
    const std::string_view wanted(reinterpret_cast<const char*>(address.bytes.data()), address.ipv6 ? 16 : 4);
    StringBuffer name;
    if (!isAddress) toCertificateForm(host, name);

    bool hasNames = false;
    for (const auto& each : m_alternativeNames) {
        const bool isDns = each.kind == NameKind::dns, isIp = each.kind == NameKind::address;
        hasNames |= isDns || isIp;
        if (isAddress ? isIp && each.value == wanted : isDns && matchesPattern(name.view(), each.value)) return true;
    }
    StringBuffer commonName;
    if (!hasNames && m_subject.getPart("CN", commonName) &&
        (isAddress ? commonName.equals(bare) : matchesPattern(name.view(), commonName.view())))
        return true;
    log.LogError("The certificate is for another host.");
    log.LogData("host", host);
    StringBuffer names;
    for (const auto& each : m_alternativeNames)
        if (each.kind == NameKind::dns) names.append2(names.isEmpty() ? "" : ", ", each.value);
    if (names.isEmpty()) names.append(commonName);
    log.LogDataMax("certificateNames", names, 500);
    return false;
}

}  // namespace quarvel
