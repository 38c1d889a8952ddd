#include "pki/x509/DistinguishedName.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/AsnXml.h"
#include "crypto/asn1/DerReader.h"
#include "pki/x509/DerText.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

using Attribute = DistinguishedName::Attribute;
using Tag = Asn1::Tag;

// The first name of an identifier is the one that is written.
struct AttributeName {
    const char *name, *oid;
    uint32_t stringTag = Tag::utf8String;
};
constexpr const char* titleOid = "2.5.4.12";
constexpr AttributeName attributeNames[] = {{"CN", "2.5.4.3"},
                                            {"O", "2.5.4.10"},
                                            {"OU", "2.5.4.11"},
                                            {"C", "2.5.4.6", Tag::printableString},
                                            {"L", "2.5.4.7"},
                                            {"ST", "2.5.4.8"},
                                            {"S", "2.5.4.8"},
                                            {"SN", "2.5.4.4"},
                                            {"SERIALNUMBER", "2.5.4.5", Tag::printableString},
                                            {"STREET", "2.5.4.9"},
                                            {"Title", titleOid},
                                            {"T", titleOid},
                                            {"G", "2.5.4.42"},
                                            {"E", "1.2.840.113549.1.9.1", Tag::ia5String},
                                            {"EMAILADDRESS", "1.2.840.113549.1.9.1", Tag::ia5String},
                                            {"UID", "0.9.2342.19200300.100.1.1"},
                                            {"DC", "0.9.2342.19200300.100.1.25", Tag::ia5String}};

const AttributeName* rowOfOid(const StringBuffer& oid) {
    const auto row = std::ranges::find_if(attributeNames, [&](auto& row) { return oid.equals(row.oid); });
    return row == std::end(attributeNames) ? nullptr : row;
}

// The identifier of a short name, or of a dotted text with or without "OID."; what it does not know stays as it is.
StringBuffer oidOfName(TextView name) {
    for (auto& row : attributeNames)
        if (equalIgnoringCase(name, row.name)) return row.oid;
    const bool dotted = name.size() > 4 && equalIgnoringCase(name.view().substr(0, 4), "OID.");
    return TextView(dotted ? name.view().substr(4) : name.view());
}

void appendAttributeName(const StringBuffer& oid, int namingMode, StringBuffer& out) {
    const AttributeName* row = rowOfOid(oid);
    const bool byNumber = row && (oid.equals("2.5.4.5") || oid.equals("1.2.840.113549.1.9.1") || oid.equals(titleOid));
    if (!row || (byNumber && (namingMode == 1 || namingMode == 2)))
        out.append2(namingMode == 1 ? "" : "OID.", oid);
    else
        out.append(namingMode == 3 && oid.equals(titleOid) ? "T" : row->name);
}

bool needsQuotes(const StringBuffer& value) {
    return !value.isEmpty() &&
           (value.containsAnyOf(",+=\"\\<>#;\r\n") || value.charAt(0) == ' ' || value.lastChar() == ' ');
}

void appendValue(const StringBuffer& value, StringBuffer& out) {
    if (!needsQuotes(value)) {
        out.append(value);
        return;
    }
    StringBuffer quoted(value);
    quoted.replaceAllOccurrences("\\", "\\\\");
    quoted.replaceAllOccurrences("\"", "\\\"");
    out.append3("\"", quoted, "\"");
}

void appendAttribute(const Attribute& attribute, int namingMode, StringBuffer& out) {
    appendAttributeName(attribute.oid, namingMode, out);
    out.appendChar('=');
    appendValue(attribute.value, out);
}

// PrintableString has few characters, and UTF8String all.
uint32_t stringTagFor(const Attribute& attribute) {
    const AttributeName* row = rowOfOid(attribute.oid);
    const bool isPrintable = std::ranges::all_of(attribute.value.view(), [](char c) {
        return isAlnum(uint8_t(c)) || std::string_view(" '()+,-./:=?").find(c) != std::string_view::npos;
    });
    return row && (row->stringTag != Tag::printableString || isPrintable) ? row->stringTag : uint32_t(Tag::utf8String);
}

// One part of a name: a SET of attributes.
bool readPart(DerReader set, std::vector<Attribute>& out) {
    for (bool first = true; !set.atEnd(); first = false) {
        DerReader pair;
        DerElement type, value;
        Attribute attribute;
        if (!set.enter(DerTag::sequence, pair) || !pair.next(DerTag::oid, type) || !pair.next(value) ||
            !oidToDotted(type.content, attribute.oid))
            return false;
        appendDerText(value, attribute.value);
        attribute.inSamePart = !first;
        out.push_back(std::move(attribute));
    }
    return true;
}

// Letter case and runs of blanks make no difference.
void appendFolded(const StringBuffer& value, StringBuffer& out) {
    XString text;
    text.setFromUtf8(value);
    text.is7bit() ? text.getUtf8SbRw().toLowerCase() : text.toLowerCase();
    text.trimInsideSpaces();
    text.trim2();
    out.append(text);
}

bool sameValue(const StringBuffer& a, const StringBuffer& b) {
    if (a.equals(b)) return true;
    StringBuffer foldedA, foldedB;
    appendFolded(a, foldedA);
    appendFolded(b, foldedB);
    return foldedA.equals(foldedB);
}

void normalize(const std::vector<Attribute>& attributes, StringBuffer& out) {
    struct Entry {
        size_t rank;  // the row of a known attribute; the others follow
        StringBuffer text;
    };
    std::vector<Entry> entries;
    for (const auto& attribute : attributes) {
        const AttributeName* row = rowOfOid(attribute.oid);
        Entry entry{row ? size_t(row - attributeNames) : std::size(attributeNames), {}};
        Attribute folded;
        folded.oid = attribute.oid;
        appendFolded(attribute.value, folded.value);
        appendAttribute(folded, 0, entry.text);
        entries.push_back(std::move(entry));
    }
    std::ranges::sort(entries, [](const Entry& a, const Entry& b) {
        return a.rank != b.rank ? a.rank < b.rank : a.text.view() < b.text.view();
    });
    for (const auto& entry : entries) out.append2(out.isEmpty() ? "" : ", ", entry.text);
}

// Reads a name as text. Quotes hide what is in them. A comma or plus that no attribute follows belongs to the value, as
// people write it: "O=Example, Inc., C=US".
class NameText {
public:
    explicit NameText(TextView text) : m_text(text) {}

    bool read(std::vector<Attribute>& out) {
        for (bool inSamePart = false;;) {
            skipBlanks();
            if (m_at == m_text.size()) return !out.empty();
            const size_t equals = nameEnd(m_at);
            if (equals == npos) return false;
            Attribute attribute;
            StringBuffer name(m_text.substr(m_at, equals - m_at));
            name.trim();
            attribute.oid = oidOfName(name);
            attribute.inSamePart = inSamePart;
            m_at = equals + 1;
            readValue(attribute.value);
            out.push_back(std::move(attribute));
            inSamePart = m_at < m_text.size() && m_text[m_at] == '+';
            if (m_at < m_text.size()) ++m_at;
        }
    }

private:
    static constexpr size_t npos = std::string_view::npos;

    void skipBlanks() { m_at = std::min(m_text.find_first_not_of(" \t\r\n", m_at), m_text.size()); }

    // Where the "=" behind an attribute's name stands, if a name begins here.
    size_t nameEnd(size_t at) const {
        at = m_text.find_first_not_of(" \t\r\n", at);
        if (at == npos) return npos;
        const size_t end =
            m_text.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789.-", at);
        const size_t equals = end == npos || end == at ? npos : m_text.find_first_not_of(" \t", end);
        return equals != npos && m_text[equals] == '=' ? equals : npos;
    }
    bool endsValue(size_t at) const {
        return std::string_view(",;+").find(m_text[at]) != npos &&
               (nameEnd(at + 1) != npos || m_text.find_first_not_of(" \t\r\n", at + 1) == npos);
    }

    void readValue(StringBuffer& out) {
        skipBlanks();
        if (m_at < m_text.size() && m_text[m_at] == '"') return readQuoted(out);
        const bool isDer = m_at < m_text.size() && m_text[m_at] == '#';
        while (m_at < m_text.size() && !endsValue(m_at)) {
            const bool escape = m_text[m_at] == '\\' && m_at + 1 < m_text.size() &&
                                std::string_view(",+=\"<>#;").find(m_text[m_at + 1]) != npos;
            m_at += escape;
            out.appendChar(uint8_t(m_text[m_at++]));
        }
        out.trim();
        if (isDer) readDer(out);
    }
    // "#1303616263", as RFC 4514 has attributes without a short name
    static void readDer(StringBuffer& value) {
        DataBuffer der;
        DerElement element;
        if (!StringBuffer(TextView(value.view().substr(1))).decodeHexToDb(der)) return;
        DerReader in(der.bytes());
        if (!in.next(element) || !in.atEnd()) return;
        value.clear();
        appendDerText(element, value);
    }
    // A quote inside stands behind a backslash, or twice.
    void readQuoted(StringBuffer& out) {
        while (++m_at < m_text.size()) {
            const char next = m_at + 1 < m_text.size() ? m_text[m_at + 1] : '\0';
            if (m_text[m_at] == '"' && next != '"') {
                ++m_at;
                break;
            }
            m_at += m_text[m_at] == '"' || (m_text[m_at] == '\\' && (next == '"' || next == '\\'));
            out.appendChar(uint8_t(m_text[m_at]));
        }
        while (m_at < m_text.size() && !endsValue(m_at)) ++m_at;
    }

    std::string_view m_text;
    size_t m_at = 0;
};

bool readText(TextView text, std::vector<Attribute>& out, LogBase& log) {
    if (NameText(text).read(out)) return true;
    log.LogError("This is no distinguished name.");
    log.LogData("name", text);
    return false;
}

}  // namespace

bool DistinguishedName::loadDer(std::span<const uint8_t> der, LogBase& log) {
    m_attributes.clear();
    m_der.clear();
    DerReader parts;
    DerElement name, set;
    bool ok = DerReader(der).next(DerTag::sequence, name);
    for (parts = DerReader(name.content); ok && !parts.atEnd();)
        ok = parts.next(DerTag::set, set) && readPart(DerReader(set.content), m_attributes);
    if (ok) return m_der.append(name.whole);
    m_attributes.clear();
    log.LogError("Invalid DistinguishedName DER");
    return false;
}

bool DistinguishedName::format(StringBuffer& out, const Format& how, LogBase&) const {
    const auto appendPart = [&](size_t first, const char* separator) {
        for (size_t i = first; i < m_attributes.size() && (i == first || m_attributes[i].inSamePart); ++i) {
            out.append(i == first ? separator : how.names ? " + " : ", ");
            how.names ? appendAttribute(m_attributes[i], how.namingMode, out) : void(out.append(m_attributes[i].value));
        }
    };
    std::vector<size_t> starts;
    for (size_t i = 0; i < m_attributes.size(); ++i)
        if (!m_attributes[i].inSamePart) starts.push_back(i);
    if (how.reversed) std::ranges::reverse(starts);
    for (size_t start : starts) appendPart(start, start == starts.front() ? "" : ", ");
    return true;
}

bool DistinguishedName::getPart(TextView name, StringBuffer& out) const {
    const StringBuffer oid = oidOfName(name);
    const auto found = std::ranges::find_if(m_attributes, [&](auto& each) { return each.oid.equals(oid); });
    return found != m_attributes.end() && out.append(found->value);
}

static bool sameAttribute(const DistinguishedName::Attribute& a, const DistinguishedName::Attribute& b) {
    return a.inSamePart == b.inSamePart && a.oid.equals(b.oid) && sameValue(a.value, b.value);
}

bool sameName(const DistinguishedName& a, const DistinguishedName& b) {
    return std::ranges::equal(a.der(), b.der()) || std::ranges::equal(a.attributes(), b.attributes(), sameAttribute);
}

bool isNameWithin(const DistinguishedName& name, const DistinguishedName& top) {
    const auto& all = name.attributes();
    const size_t count = top.attributes().size();
    return count <= all.size() && (count == all.size() || !all[count].inSamePart) &&
           std::equal(top.attributes().begin(), top.attributes().end(), all.begin(), sameAttribute);
}

bool dnStringToDer(TextView text, DataBuffer& out, LogBase& log) {
    out.clear();
    std::vector<Attribute> attributes;
    if (!readText(text, attributes, log)) return false;
    auto name = Asn1::newSequence();
    for (const auto& attribute : attributes) {
        auto type = Asn1::newOid(attribute.oid);
        if (!type) {
            log.LogError("The name has an unknown attribute.");
            log.LogDataSb("attribute", attribute.oid);
            return false;
        }
        auto pair = Asn1::newSequence();
        pair->appendPart(std::move(type));
        pair->appendPart(Asn1::newString(stringTagFor(attribute), attribute.value));
        if (!attribute.inSamePart) name->appendPart(Asn1::newSet());
        name->getAsnPart(name->numAsnParts() - 1)->appendPart(std::move(pair));
    }
    return name->EncodeToDer(out, log);
}

bool dnGetPart(TextView text, TextView name, StringBuffer& out) {
    out.clear();
    std::vector<Attribute> attributes;
    NameText(text).read(attributes);
    const StringBuffer oid = oidOfName(name);
    const auto found = std::ranges::find_if(attributes, [&](auto& each) { return each.oid.equals(oid); });
    return found != attributes.end() && out.append(found->value);
}

void dnStripAttributeNames(TextView text, StringBuffer& out) {
    out.clear();
    std::vector<Attribute> attributes;
    NameText(text).read(attributes);
    for (const auto& attribute : attributes)
        out.append2(&attribute == &attributes.front() ? "" : ", ", attribute.value);
}

bool dnNormalize(TextView text, StringBuffer& out, LogBase& log) {
    out.clear();
    std::vector<Attribute> attributes;
    if (!readText(text, attributes, log)) return false;
    normalize(attributes, out);
    return true;
}

void dnNormalize(const DistinguishedName& name, StringBuffer& out) {
    out.clear();
    normalize(name.attributes(), out);
}

TextView dnAttributeName(const StringBuffer& oid) {
    const AttributeName* row = rowOfOid(oid);
    return row ? TextView(row->name) : TextView(oid);
}

bool appendRdnToDn(ClsXml& set, StringBuffer& out, LogBase& log) {
    if (!set.tagEqualsUtf8("set")) return fail(log, "DistinguishedName: Expected set.");
    DataBuffer der;
    std::vector<Attribute> attributes;
    DerElement part;
    if (!xml_to_der(set, der, log) || !DerReader(der.bytes()).next(DerTag::set, part) ||
        !readPart(DerReader(part.content), attributes))
        return false;
    for (const auto& attribute : attributes) {
        out.append(attribute.inSamePart ? " + " : out.isEmpty() ? "" : ", ");
        appendAttribute(attribute, 0, out);
    }
    return true;
}

}  // namespace quarvel
