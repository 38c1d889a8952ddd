#include "crypto/pk/BagAttributes.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/PtrArray.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/asn1/AsnXml.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

constexpr const char* friendlyNameOid = "1.2.840.113549.1.9.20";
constexpr const char* localKeyIdOid = "1.2.840.113549.1.9.21";
constexpr const char* cspNameOid = "1.3.6.1.4.1.311.17.1";
constexpr const char* localKeySetOid = "1.3.6.1.4.1.311.17.2";
constexpr const char* keyUsageOid = "1.3.6.1.4.1.311.17.3.9";
constexpr const char* authRootOid = "1.3.6.1.4.1.311.17.3.98";
constexpr const char* cspNameLabel = "Microsoft CSP Name";
constexpr const char* localKeySetLabel = "Microsoft Local Key set";

struct UsageRow {
    const char *oid, *name;
    bool settable;
};
constexpr UsageRow usages[] = {
    {"1.3.6.1.5.5.7.3.1", "serverAuth", false},    {"1.3.6.1.5.5.7.3.2", "clientAuth", true},
    {"1.3.6.1.5.5.7.3.3", "codeSigning", true},    {"1.3.6.1.5.5.7.3.4", "emailProtection", true},
    {"1.3.6.1.5.5.7.3.5", "ipsecEndSystem", true}, {"1.3.6.1.5.5.7.3.6", "ipsecTunnel", true},
    {"1.3.6.1.5.5.7.3.7", "ipsecUser", true},      {"1.3.6.1.5.5.7.3.8", "timeStamping", true},
    {"1.3.6.1.5.5.7.3.9", "OCSPSigning", false},   {"1.3.6.1.4.1.311.10.3.4", "encryptedFileSystem", true},
    {"1.3.6.1.5.5.8.2.2", "iKEIntermediate", true}};

bool isOidText(TextView text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return (c >= '0' && c <= '9') || c == '.'; });
}

void appendOneLine(TextView text, StringBuffer& out) {
    for (const char c : text) out.appendChar(uint8_t(c) < ' ' || c == 0x7F ? ' ' : uint8_t(c));
}

void bmpToUtf8(std::span<const uint8_t> bytes, StringBuffer& out) {
    XString text;
    text.setFromEncoded(1201, DataBuffer(bytes), nullptr);
    out.append(text);
}

// The bytes of an attribute's value: the content of a plain one, else its DER.
void valueBytes(const Asn1& value, DataBuffer& out) {
    LogNull quiet;
    if (value.isOctetString() || !value.isConstructed())
        value.getAsnContent(out);
    else
        value.EncodeToDer(out, quiet);
}

// SEQUENCE { identifier, SET { values } }
struct BagAttribute {
    StringBuffer oid;
    const Asn1* values = nullptr;

    bool read(const Asn1& attribute) {
        const Asn1* type = attribute.getAsnPart(0);
        values = attribute.getAsnPart(1);
        if (values && !(values->isSet() && values->isConstructed())) values = nullptr;
        return type && type->getOid(oid);
    }
    const Asn1* firstValue() const { return values ? values->getAsnPart(0) : nullptr; }
};

Asn1::Node attributeAsn(TextView oid, Asn1::Node value) {
    auto values = Asn1::newSet();
    values->appendPart(std::move(value));
    auto attribute = Asn1::newSequence();
    attribute->appendPart(Asn1::newOid(oid));
    attribute->appendPart(std::move(values));
    return attribute;
}

Asn1::Node asnFromSnippet(const StringBuffer& snippet, LogBase& log) {
    auto xml = ClsXml::createNewCls();
    return xml->loadXmlSb(snippet, false, log) ? xml_to_asn(*xml, log) : nullptr;
}

void otherAttrStart(TextView oid, StringBuffer& out) { out.append3("<sequence><oid>", oid, "</oid>"); }

}  // namespace

void SafeBagAttributes::clear() { *this = {}; }

bool SafeBagAttributes::copyFrom(const SafeBagAttributes& other) {
    if (this != &other) *this = SafeBagAttributes(other);
    return true;
}

bool SafeBagAttributes::hasAny() const {
    return !friendlyName.isEmpty() || !localKeyId.isEmpty() || !cspName.isEmpty() || !others.empty();
}

bool SafeBagAttributes::addOtherAttr(TextView oid, std::span<const uint8_t> value, LogBase& log) {
    if (!isOidText(oid)) return false;
    StringBuffer snippet;
    otherAttrStart(oid, snippet);
    snippet.append("<set><octets>");
    snippet.appendBase64(value.data(), value.size());
    snippet.append("</octets></set></sequence>");
    if (log.isVerbose()) log.LogDataSb("bagAttrXmlSnippet", snippet);
    others.push_back(std::move(snippet));
    return true;
}

bool SafeBagAttributes::addOtherAttrHex(TextView oid, TextView value, LogBase& log) {
    if (!isOidText(oid)) return false;
    StringBuffer text(value);
    text.trim();
    if (text.isEmpty() || text.equalsNoCase("<No Values>")) {
        StringBuffer snippet;
        otherAttrStart(oid, snippet);
        snippet.append("<set /></sequence>");
        others.push_back(std::move(snippet));
        return true;
    }
    text.removeCharOccurrences(' ');
    DataBuffer bytes;
    return text.isHexDigits() && text.decodeHexToDb(bytes) && addOtherAttr(oid, bytes.bytes(), log);
}

void SafeBagAttributes::removeOtherAttr(TextView oid) {
    StringBuffer start;
    otherAttrStart(oid, start);
    std::erase_if(others, [&](auto& snippet) { return snippet.beginsWith(start); });
}

bool SafeBagAttributes::exportPemBagAttributes(StringBuffer& out, LogBase& log) const {
    if (localKeyId.isEmpty() && friendlyName.isEmpty() && others.empty()) return true;
    out.append("Bag Attributes\r\n");
    if (!localKeyId.isEmpty()) {
        out.append("    localKeyID:");
        out.appendHexBytes(localKeyId.getData(), localKeyId.getSize(), true);
        out.appendCrlf();
    }
    if (!friendlyName.isEmpty()) {
        StringBuffer name;
        appendOneLine(friendlyName, name);
        name.trim();
        out.append3("    friendlyName: ", name, "\r\n");
    }
    for (const auto& snippet : others) {
        const auto asn = asnFromSnippet(snippet, log);
        if (!asn) return false;
        BagAttribute attribute;
        if (!asn->isSequence() || !attribute.read(*asn) || !attribute.values) {
            log.LogError("Invalid bag attribute XML.");
            log.LogDataSb("bagAttrXml", snippet);
            continue;
        }
        const bool isCspName = attribute.oid.equals(cspNameOid);
        out.append3("    ",
                    isCspName                              ? TextView(cspNameLabel)
                    : attribute.oid.equals(localKeySetOid) ? TextView(localKeySetLabel)
                                                           : TextView(attribute.oid),
                    ":");
        DataBuffer value;
        if (attribute.firstValue()) valueBytes(*attribute.firstValue(), value);
        if (value.isEmpty()) {
            out.append(" <No Values>");
        } else if (isCspName) {
            StringBuffer text;
            bmpToUtf8(value.bytes(), text);
            out.appendChar(' ');
            appendOneLine(text, out);
        } else {
            out.appendHexBytes(value.getData(), value.getSize(), true);
        }
        out.appendCrlf();
    }
    return true;
}

namespace {

// One line of a "Bag Attributes" block.
void setAttrFromPem(SafeBagAttributes& attributes, StringBuffer& name, StringBuffer& value, LogBase& log) {
    name.trim();
    value.trim();
    bool known = true;
    if (name.equalsNoCase("localKeyID")) {
        value.removeCharOccurrences(' ');
        attributes.localKeyId.clear();
        value.decodeHexToDb(attributes.localKeyId);
    } else if (name.equalsNoCase("friendlyName")) {
        attributes.friendlyName.setString(value);
    } else if (name.equalsNoCase(cspNameLabel)) {
        attributes.cspName.setString(value);
    } else if (name.equalsNoCase(localKeySetLabel)) {
        attributes.addOtherAttrHex(localKeySetOid, value, log);
    } else {
        known = name.containsChar('.') && attributes.addOtherAttrHex(name, value, log);
    }
    if (known) return;
    log.LogInfo("Unrecognized bag attribute.");
    log.LogDataSb("bagAttrName", name);
}

size_t firstOf(std::string_view text, std::initializer_list<std::string_view> markers) {
    for (const auto marker : markers)
        if (const size_t at = findIgnoringCase(text, marker); at != std::string_view::npos) return at;
    return text.size();
}

}  // namespace

bool SafeBagAttributes::setBagAttributes(TextView pemText, LogBase& log) {
    if (pemText.isNone()) return true;
    std::string_view text = pemText;
    const size_t lineEnd = std::min(text.find_first_of("\r\n"), text.size());
    StringBuffer line(text.substr(0, lineEnd));
    line.trim();
    if (!line.equalsNoCase("Bag Attributes")) return false;
    text.remove_prefix(std::min(text.find_first_not_of("\r\n", lineEnd), text.size()));

    const size_t end = std::min(firstOf(text, {"Key Attributes", "subject=/", "issuer=/"}), firstOf(text, {"---"}));
    const StringBuffer block(text.substr(0, end));
    if (log.isVerbose()) log.LogDataSb("bagAttributeLines", block);
    ExtPtrArraySb lines;
    block.splitAndTrim(lines, '\n', false, false);
    for (const auto& each : lines) {
        StringBuffer name, value;
        if (each->splitAtFirstChar(':', name, value)) setAttrFromPem(*this, name, value, log);
    }
    return true;
}

namespace {

// Reads the attributes of one bag; LastJsonData tells of each.
class BagReader {
public:
    BagReader(SafeBagAttributes& out, bool isCertificate, LogBase& log)
        : m_out(out), m_isCertificate(isCertificate), m_log(log) {}

    // False when the rest of the bag's attributes is not to be read.
    bool read(const Asn1& asn) {
        if (!asn.isSequence()) return true;
        BagAttribute attribute;
        if (!attribute.read(asn)) return false;
        const bool isName = attribute.oid.equals(friendlyNameOid), isProvider = attribute.oid.equals(cspNameOid);
        const bool isKeyId = attribute.oid.equals(localKeyIdOid), isRootHash = attribute.oid.equals(authRootOid);
        const Asn1* value = attribute.firstValue();
        if (isName || isProvider || isKeyId || isRootHash) {
            if (!value) return false;
            if (isName || isProvider)
                readText(*value, isName);
            else if (value->isOctetString())
                readBytes(*value, isKeyId);
            return true;
        }
        if (attribute.oid.equals(keyUsageOid))
            tellUsages(value);
        else
            tellUnparsed(attribute.oid);
        StringBuffer xml;
        asn.toXml(xml);
        if (m_log.isVerbose()) m_log.LogDataSb("attrXml", xml);
        m_out.others.push_back(std::move(xml));
        return true;
    }

private:
    void tell(TextView name, TextView value) {
        m_log.LogData(name, value);
        m_log.updateLastJsonDataPrefixed("authenticatedSafe.contentInfo[i].safeBag[j].attrs", name, value);
    }
    void readText(const Asn1& value, bool isName) {
        if (value.tagNumber() != Asn1::Tag::bmpString || value.isConstructed()) return;
        StringBuffer text;
        bmpToUtf8(value.content(), text);
        (isName ? m_out.friendlyName : m_out.cspName).append(text);
        tell(!isName ? "msStorageProvider" : m_isCertificate ? "friendlyName" : "keyContainerName", text);
    }
    void readBytes(const Asn1& value, bool isKeyId) {
        DataBuffer bytes;
        StringBuffer text;
        value.getAsnContent(bytes);
        bytes.encodeDB(isKeyId ? "decimal" : "base64", text);
        if (isKeyId) m_out.localKeyId.appendDb(bytes);
        tell(isKeyId ? "localKeyId" : "authRootSha256Hash", text);
    }
    void tellUsages(const Asn1* value) {
        DataBuffer der;
        std::vector<KeyUsageName> found;
        if (!value || !value->isOctetString() || !value->getAsnContent(der)) return;
        decodeEnhancedKeyUsage(der.bytes(), found, m_log);
        for (size_t k = 0; k < found.size(); ++k) {
            m_log.setLastJsonK(int64_t(k));
            constexpr const char* path = "authenticatedSafe.contentInfo[i].safeBag[j].attrs.enhKeyUsage[k]";
            m_log.updateLastJsonDataPrefixed(path, "oid", found[k].oid);
            m_log.updateLastJsonDataPrefixed(path, "usage", found[k].name);
        }
    }
    void tellUnparsed(const StringBuffer& oid) {
        m_log.LogDataSb("safeBagOid", oid);
        m_log.setLastJsonK(m_unparsed++);
        m_log.updateLastJsonData("authenticatedSafe.contentInfo[i].safeBag[j].attrs.unparsedOid[k]", oid);
    }

    SafeBagAttributes& m_out;
    const bool m_isCertificate;
    LogBase& m_log;
    int64_t m_unparsed = 0;
};

}  // namespace

void SafeBagAttributes::getSafeBagAttributes(const Asn1& safeBag, bool isCertificate, LogBase& log) {
    LogContextExitor context(log, "getSafeBagAttributes");
    clear();
    const Asn1* attributes = safeBag.getAsnPart(2);
    BagReader reader(*this, isCertificate, log);
    for (int k = 0; attributes && k < attributes->numAsnParts(); ++k) {
        if (log.isVerbose()) {
            StringBuffer xml;
            attributes->getAsnPart(k)->toXml(xml);
            log.LogDataSb("safeBagAttrXml", xml);
        }
        if (!reader.read(*attributes->getAsnPart(k))) return;
    }
}

bool decodeEnhancedKeyUsage(std::span<const uint8_t> der, std::vector<KeyUsageName>& out, LogBase& log) {
    if (log.isVerbose()) log.LogDataHex("enhancedKeyUsage", der.data(), der.size());
    const auto list = DecodeToAsn(der, nullptr, log);
    if (!list || !list->numAsnParts()) return false;
    for (int i = 0; i < list->numAsnParts(); ++i) {
        KeyUsageName usage;
        if (!list->getAsnPart(i)->getOid(usage.oid) || usage.oid.isEmpty()) continue;
        const auto row = std::ranges::find_if(usages, [&](auto& row) { return usage.oid.equals(row.oid); });
        usage.name.setString(row == std::end(usages) ? TextView(usage.oid) : TextView(row->name));
        out.push_back(std::move(usage));
    }
    return true;
}

void SafeBagAttributes::addSafeBagAttrsToAsn(Asn1& set, LogBase& log) const {
    if (!friendlyName.isEmpty()) set.appendPart(attributeAsn(friendlyNameOid, Asn1::newBmpString(friendlyName)));
    if (!cspName.isEmpty()) set.appendPart(attributeAsn(cspNameOid, Asn1::newBmpString(cspName)));
    if (!localKeyId.isEmpty()) set.appendPart(attributeAsn(localKeyIdOid, Asn1::newOctetString(localKeyId.bytes())));
    for (const auto& snippet : others) {
        if (log.isVerbose()) log.LogDataSb("bagAttrXml", snippet);
        set.appendPart(asnFromSnippet(snippet, log));
    }
}

bool SafeBagAttributes::getByName(TextView name, XString& out, LogBase&) const {
    const auto is = [&](std::string_view known) { return equalIgnoringCase(name, known); };
    out.clear();
    if (is("friendlyName") || is("keyContainerName") || is("keyName")) return out.setFromUtf8(friendlyName);
    if (is("storageProvider") || is("msStorageProvider")) return out.setFromUtf8(cspName);
    return is("localKeyId") && !localKeyId.isEmpty() && localKeyId.encodeDB("decimal", out.getUtf8SbRw());
}

namespace {

// The identifiers that a list such as "clientAuth,1.2.3.4" names, as a SEQUENCE.
Asn1::Node usagesFromNames(TextView names) {
    auto list = Asn1::newSequence();
    ExtPtrArraySb items;
    StringBuffer(names).split(items, ',', false, false);
    for (const auto& item : items) {
        const auto row =
            std::ranges::find_if(usages, [&](auto& row) { return row.settable && item->equalsNoCase(row.name); });
        if (row != std::end(usages))
            list->appendPart(Asn1::newOid(row->oid));
        else if (item->containsChar('.') && isOidText(*item))
            list->appendPart(Asn1::newOid(*item));
    }
    return list;
}

}  // namespace

bool SafeBagAttributes::setByName(TextView name, TextView value, TextView encoding, LogBase& log) {
    const auto is = [&](std::string_view known) { return equalIgnoringCase(name, known); };
    if (is("friendlyName") || is("keyContainerName") || is("keyName")) return friendlyName.setString(value);
    if (is("storageProvider")) return cspName.setString(value);
    if (is("localKeyId")) {
        DataBuffer id;
        if (!value.empty() && (!id.appendEncoded(value, encoding) || id.isEmpty()))
            return fail(log, "Invalid data for the given encoding");
        return (localKeyId.takeDb(id), true);
    }
    if (!is("enhancedKeyUsage")) return false;
    removeOtherAttr(keyUsageOid);
    const auto list = usagesFromNames(value);
    DataBuffer der;
    return !list->numAsnParts() || (list->EncodeToDer(der, log) && addOtherAttr(keyUsageOid, der.bytes(), log));
}

}  // namespace quarvel
