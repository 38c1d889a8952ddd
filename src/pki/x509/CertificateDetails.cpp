// What a certificate's extensions tell, and its description as JSON.

#include "core/Format.h"
#include "core/LogBase.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/DerReader.h"
#include "net/names/IpAddress.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

namespace {

using NameKind = QuarvelX509::NameKind;

// An empty list stands for "no entry yet", so callers have to start with an empty buffer or the
// first entry gets a comma before it.
void appendToList(TextView text, StringBuffer& out) { out.append2(out.isEmpty() ? "" : ",", text); }

void appendAddress(std::string_view bytes, StringBuffer& out) {
    platform::NetworkAddress address;
    // IPv4 addresses have 4 bytes and IPv6 addresses 16. Any other length is left out of the list,
    // and never reaches the copy below.
    if (bytes.size() != 4 && bytes.size() != 16) return;
    address.ipv6 = bytes.size() == 16;
    std::copy(bytes.begin(), bytes.end(), address.bytes.begin());
    StringBuffer text;
    ipAddressToText(address, text);
    appendToList(text, out);
}

// The first address of the internet among names.
bool firstUrl(DerReader names, StringBuffer& out) {
    // Names of other kinds are passed over, and out keeps its content when there is no URI.
    DerElement name;
    while (names.next(name))
        if (name.tag == DerTag::context(int(NameKind::uri))) return out.setString(name.text());
    return false;
}

// The "Z" is written without any conversion here, so toSystemTime has to give UTC.
void isoTime(const FileTime64& time, StringBuffer& out) {
    QuarvelSysTime parts;
    time.toSystemTime(parts);
    formatToSb(out, "%04d-%02d-%02dT%02d:%02d:%02dZ", parts.year, parts.month, parts.day, parts.hour, parts.minute,
               parts.second);
}

// Attributes that occur more than once share a member.
void appendNameJson(const DistinguishedName& name, StringBuffer& out) {
    struct Member {
        StringBuffer name, value;
    };
    // A vector with a linear search keeps the members in the order of their first occurrence:
    // OU=A, O=B, OU=C becomes an OU member with "A, C", followed by an O member with "B".
    std::vector<Member> members;
    for (const auto& attribute : name.attributes()) {
        Member member;
        member.name.setString(dnAttributeName(attribute.oid));
        const auto same = std::find_if(members.begin(), members.end(),
                                       [&](const Member& each) { return each.name.equals(member.name); });
        if (same != members.end()) {
            same->value.append2(", ", attribute.value);
            continue;
        }
        member.value.setString(attribute.value);
        members.push_back(std::move(member));
    }
    out.appendChar('{');
    // The flag asks for a comma before every member but the first, which is recognised by its
    // address. A name without attributes never enters the loop, so front() is not called on an
    // empty vector and the result is "{}".
    for (const auto& member : members) out.appendJsonMember(&member != &members.front(), member.name, member.value);
    out.appendChar('}');
}

}  // namespace

bool Certificate::getSubjectAltNames(XString& out, LogBase&) const {
    out.clear();
    // The list is built directly in the buffer of out, which was just cleared as appendToList
    // needs it, so the emptiness of out also gives the result.
    StringBuffer& list = out.getUtf8SbRw();
    for (const auto& name : m_x509->alternativeNames()) {
        if (name.kind == NameKind::dns || name.kind == NameKind::email || name.kind == NameKind::uri)
            appendToList(name.value, list);
        else if (name.kind == NameKind::address)
            appendAddress(name.value, list);
    }
    return !out.isEmpty();
}

bool Certificate::getSanRfc822Names(XString& out, LogBase&) const {
    out.clear();
    for (const auto& name : m_x509->alternativeNames())
        if (name.kind == NameKind::email) appendToList(name.value, out.getUtf8SbRw());
    return !out.isEmpty();
}

// Takes the first e-mail name only, where getSanRfc822Names lists them all; out stays empty if
// there is none.
void Certificate::getRfc822Name(XString& out) const {
    out.clear();
    for (const auto& name : m_x509->alternativeNames())
        if (name.kind == NameKind::email) return void(out.setFromUtf8(name.value));
}

// The extension is a list of entries, each a method's OID followed by a location. The first entry
// with both the OCSP method and a URI wins; an OCSP entry with another kind of location does not
// end the search.
bool Certificate::getOcspUrl(StringBuffer& out, LogBase& log) const {
    out.clear();
    DerReader list, access;
    DerElement method;
    StringBuffer oid;
    if (!DerReader(m_x509->extension("1.3.6.1.5.5.7.1.1")).enter(DerTag::sequence, list))
        return (log.LogInfo("No AuthorityAccessInfo (OCSP) extension."), false);
    while (list.enter(DerTag::sequence, access)) {
        oid.clear();
        // Reading the OID moves the reader past it, so firstUrl starts at the location.
        if (access.next(DerTag::oid, method) && oidToDotted(method.content, oid) && oid.equals("1.3.6.1.5.5.7.48.1") &&
            firstUrl(access, out))
            return true;
    }
    return (log.LogInfo("No OCSP OID."), false);
}

bool Certificate::getCrlDistPointUrl(StringBuffer& out, LogBase& log) const {
    out.clear();
    DerReader list, point, name, names;
    if (!DerReader(m_x509->extension("2.5.29.31")).enter(DerTag::sequence, list))
        return (log.LogInfo("No CRL Distribution Points extension."), false);
    // The URI lies two levels deep: the outer [0] holds the name of the distribution point, and
    // the inner [0] its full form, a list of names. Points that lack either level, or have no URI,
    // are skipped.
    while (list.enter(DerTag::sequence, point))
        if (point.enter(DerTag::contextConstructed(0), name) && name.enter(DerTag::contextConstructed(0), names) &&
            firstUrl(names, out))
            return true;
    return false;
}

// Writes members without the braces around them, and the first one without a comma, so the caller
// has to open and close the object. Alternative names are left out if there are none.
void Certificate::cert_appendDescriptiveJson(StringBuffer& out, LogBase& log) const {
    // The position is the code that getPublicKeyType returns, so a new code there needs an entry
    // here. Code 0 never gets to the lookup: the function returns before it, without type and
    // size.
    static constexpr const char* keyTypes[] = {"", "RSA", "DSA", "ECDSA", "", "EDDSA"};
    StringBuffer from, to;
    XString serial, names;
    getSerialNumber(serial, log);
    isoTime(m_x509->validFrom(), from);
    isoTime(m_x509->validTo(), to);
    out.appendJsonMember(false, "serial", serial);
    out.appendJsonMember(true, "validFrom", from);
    out.appendJsonMember(true, "validTo", to);
    out.append2(",\"expired\":", m_x509->isExpired(log) ? "true" : "false");
    out.append(",\"subject\":");
    appendNameJson(m_x509->subject(), out);
    out.append(",\"issuer\":");
    appendNameJson(m_x509->issuer(), out);
    if (getSubjectAltNames(names, log)) out.appendJsonMember(true, "san", names);
    int bits = 0;
    const int type = getPublicKeyType(bits, log);
    if (!type) return;
    out.appendJsonMember(true, "keyType", keyTypes[type]);
    out.append(",\"keySize\":");
    out.appendInt(bits);
}

}  // namespace quarvel
