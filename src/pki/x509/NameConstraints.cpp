#include "pki/x509/NameConstraints.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "crypto/asn1/DerReader.h"
#include "net/names/IpAddress.h"

namespace quarvel {

namespace {

using NameKind = QuarvelX509::NameKind;

// Whether names lie within a subtree. What cannot be told is neither permitted nor free from what is excluded.
enum class Match { no, yes, unknown };
Match matchIf(bool yes) { return yes ? Match::yes : Match::no; }

std::string_view withoutFinalDot(std::string_view host) {
    if (host.ends_with('.')) host.remove_suffix(1);
    return host;
}

bool endsWithIgnoringCase(std::string_view text, std::string_view end) {
    return text.size() >= end.size() && equalIgnoringCase(text.substr(text.size() - end.size()), end);
}

// "example.org" has all names below it, too; ".example.org" those alone.
Match matchDns(std::string_view name, std::string_view base) {
    name = withoutFinalDot(name);
    base = withoutFinalDot(base);
    if (base.empty()) return Match::yes;
    if (!endsWithIgnoringCase(name, base)) return Match::no;
    const size_t before = name.size() - base.size();
    return matchIf(before == 0 ? base[0] != '.' : base[0] == '.' || name[before - 1] == '.');
}

// Whether "*.example.org" may stand for a name within the subtree.
bool wildcardReaches(std::string_view name, std::string_view base) {
    if (!name.starts_with("*.")) return false;
    base = withoutFinalDot(base);
    const size_t label = base.find('.');
    return label != base.npos && label > 0 && equalIgnoringCase(base.substr(label), withoutFinalDot(name).substr(1));
}

// A host, or with a dot in front all that are below it.
Match matchHost(std::string_view host, std::string_view base) {
    return matchIf(base.starts_with('.') ? host.size() > base.size() && endsWithIgnoringCase(host, base)
                                         : equalIgnoringCase(host, base));
}

Match matchEmail(std::string_view address, std::string_view base) {
    const size_t at = address.rfind('@'), baseAt = base.rfind('@');
    if (at == address.npos) return Match::unknown;
    if (baseAt == base.npos) return base.empty() ? Match::yes : matchHost(address.substr(at + 1), base);
    return matchIf(address.substr(0, at) == base.substr(0, baseAt) &&
                   equalIgnoringCase(address.substr(at + 1), base.substr(baseAt + 1)));
}

// Only addresses with a host's name can be judged.
Match matchUri(std::string_view uri, std::string_view base) {
    const size_t start = uri.find("://");
    if (start == uri.npos) return Match::unknown;
    std::string_view host = uri.substr(start + 3);
    host = host.substr(0, host.find_first_of("/?#"));
    if (const size_t at = host.rfind('@'); at != host.npos) host = host.substr(at + 1);
    host = withoutFinalDot(host.substr(0, host.find(':')));
    platform::NetworkAddress address;
    if (host.empty() || host[0] == '[' || parseIpv4(host, address)) return Match::unknown;
    return base.empty() ? Match::yes : matchHost(host, base);
}

// An address and its mask
Match matchAddress(std::string_view address, std::string_view base) {
    if (base.size() != 8 && base.size() != 32) return Match::unknown;
    if (base.size() != 2 * address.size()) return Match::no;
    for (size_t i = 0; i < address.size(); ++i)
        if ((address[i] ^ base[i]) & base[address.size() + i]) return Match::no;
    return Match::yes;
}

Match matchDirectory(std::string_view name, std::string_view base) {
    LogNull quiet;
    DistinguishedName whole, top;
    const auto load = [&](std::string_view der, DistinguishedName& out) {
        return out.loadDer({reinterpret_cast<const uint8_t*>(der.data()), der.size()}, quiet);
    };
    return load(name, whole) && load(base, top) ? matchIf(isNameWithin(whole, top)) : Match::unknown;
}

Match matchName(const QuarvelX509::AlternativeName& name, std::string_view base) {
    switch (name.kind) {
        case NameKind::dns:
            return matchDns(name.value, base);
        case NameKind::email:
            return matchEmail(name.value, base);
        case NameKind::uri:
            return matchUri(name.value, base);
        case NameKind::address:
            return matchAddress(name.value, base);
        case NameKind::directory:
            return matchDirectory(name.value, base);
        default:
            return Match::unknown;
    }
}

// Names of other kinds say by themselves of which.
bool isSameKind(const QuarvelX509::AlternativeName& a, const QuarvelX509::AlternativeName& b) {
    if (a.kind != NameKind::other || b.kind != NameKind::other) return a.kind == b.kind;
    DerElement typeA, typeB;
    const auto readType = [](std::string_view value, DerElement& out) {
        return DerReader({reinterpret_cast<const uint8_t*>(value.data()), value.size()}).next(DerTag::oid, out);
    };
    return !readType(a.value, typeA) || !readType(b.value, typeB) || typeA.text() == typeB.text();
}

bool looksLikeHost(std::string_view text) {
    return text.find('.') != text.npos && std::ranges::all_of(text, [](char c) {
               return isAlnum(uint8_t(c)) || c == '-' || c == '_' || c == '.' || c == '*';
           });
}

}  // namespace

NameConstraints::NameConstraints(const QuarvelX509& authority) {
    const auto extension = authority.extension("2.5.29.30");
    if (!extension.data()) return;
    DerReader parts, list;
    m_isDamaged = !DerReader(extension).enter(DerTag::sequence, parts);
    if (parts.enter(DerTag::contextConstructed(0), list)) m_isDamaged |= !readSubtrees(list, m_permitted);
    if (parts.enter(DerTag::contextConstructed(1), list)) m_isDamaged |= !readSubtrees(list, m_excluded);
    m_isDamaged |= !parts.atEnd();
}

bool NameConstraints::readSubtrees(DerReader list, std::vector<Name>& out) {
    while (!list.atEnd()) {
        DerReader subtree;
        DerElement base, depth;
        // Depths may follow, but for none other than 0 is there a use.
        if (!list.enter(DerTag::sequence, subtree) || !subtree.next(base) ||
            !subtree.optional(DerTag::context(0), depth) || !subtree.atEnd() ||
            std::ranges::any_of(depth.content, [](uint8_t octet) { return octet != 0; }))
            return false;
        if ((base.tag & 0xC0) != 0x80 || (base.tag & 0x1F) > int(NameKind::registeredId)) return false;
        out.push_back({NameKind(base.tag & 0x1F), base.text()});
    }
    return true;
}

bool NameConstraints::allowName(const Name& name, Work& work) const {
    // Whole names are taken apart each time.
    size_t cost = m_permitted.size() + m_excluded.size();
    if (name.kind == NameKind::directory)
        for (const auto* list : {&m_permitted, &m_excluded})
            for (const Name& base : *list)
                if (base.kind == name.kind) cost += (name.value.size() + base.value.size()) / 8;
    if (cost > work.left) return (work.left = 0, false);
    work.left -= cost;

    bool isLimited = false, isPermitted = false;
    for (const Name& base : m_permitted) {
        if (!isSameKind(name, base)) continue;
        isLimited = true;
        isPermitted |= matchName(name, base.value) == Match::yes;
    }
    if (isLimited && !isPermitted) return false;
    return std::ranges::none_of(m_excluded, [&](const Name& base) {
        return isSameKind(name, base) && (matchName(name, base.value) != Match::no ||
                                          (name.kind == NameKind::dns && wildcardReaches(name.value, base.value)));
    });
}

bool NameConstraints::allowCommonName(const QuarvelX509& certificate, bool isServer, Work& work) const {
    StringBuffer name;
    for (const Name& each : certificate.alternativeNames())
        if (each.kind == NameKind::dns || each.kind == NameKind::address) return true;
    if (!certificate.subject().getPart("CN", name)) return true;
    platform::NetworkAddress address;
    if (parseIpv4(name, address) || parseIpv6(name, address)) {
        const auto bytes = reinterpret_cast<const char*>(address.bytes.data());
        return allowName({NameKind::address, {bytes, address.ipv6 ? size_t(16) : size_t(4)}}, work);
    }
    return !(isServer || looksLikeHost(name.view())) || allowName({NameKind::dns, name.view()}, work);
}

bool NameConstraints::allow(const QuarvelX509& certificate, bool isServer, Work& work) const {
    const DistinguishedName& subject = certificate.subject();
    if (m_isDamaged) return false;
    const auto der = subject.der();
    if (!subject.isEmpty() &&
        !allowName({NameKind::directory, {reinterpret_cast<const char*>(der.data()), der.size()}}, work))
        return false;
    for (const auto& attribute : subject.attributes())
        if (attribute.oid.equals("1.2.840.113549.1.9.1") && !allowName({NameKind::email, attribute.value.view()}, work))
            return false;
    return std::ranges::all_of(certificate.alternativeNames(), [&](auto& name) { return allowName(name, work); }) &&
           allowCommonName(certificate, isServer, work);
}

}  // namespace quarvel
