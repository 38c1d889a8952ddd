// Header fields as XML.

#include <climits>
#include <string>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/TextHash.h"
#include "header/EmailAddress.h"
#include "header/MimeHeader.h"
#include "text/ContentCoding.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

// Compares exactly, so the name must be in lower case already.
bool isOneOf(const StringBuffer& name, std::initializer_list<const char*> names) {
    return std::any_of(names.begin(), names.end(), [&](const char* one) { return name.equals(one); });
}

// Names of fields and parameters come from outside, and XML has fewer characters for them.
std::string xmlName(std::string_view name) {
    std::string result;
    for (char c : name) {
        bool isLetter = asciiLower(uint8_t(c)) >= 'a' && asciiLower(uint8_t(c)) <= 'z';
        bool isInner = (c >= '0' && c <= '9') || c == '-' || c == '.';
        // An XML name can't begin with a digit, a hyphen or a dot: "2nd" becomes "_2nd".
        if (result.empty() && isInner) result += '_';
        if (c == '*')
            result += "__ASTERISK__";  // which readers of this form turn back
        else
            result += isLetter || isInner || uint8_t(c) >= 0x80 ? c : '_';
    }
    // An element or attribute must have a name, even if the field had none.
    return result.empty() ? "_" : result;
}

// The tag is no path here, whatever it holds.
Ref<ClsXml> addElement(ClsXml& parent, TextView tag, TextView content) {
    return parent.newChildAtUtf8(INT_MAX, tag, content);
}

bool addAddress(const _qvEmailAddress& address, ClsXml& element) {
    // Decoding changes the name, so it is done on a copy; the caller's address keeps its encoded
    // words.
    _qvEmailAddress readable(address);
    readable.displayName.qbDecodeToUtf8();
    return readable.addToXml(element);
}

}  // namespace

// The first part, such as "text/plain", becomes the content of the element, and later ones its
// attributes. Parts without "=" are left out.
void MimeField::attributesToXml(ClsXml& element) const {
    std::unordered_set<std::string, TextHash> names;  // an element has each once
    ExtPtrArraySb parts;
    m_value.split(parts, ';', true, true);
    for (int i = 0; i < parts.getSize(); ++i) {
        const StringBuffer& part = *parts.sbAt(i);
        if (i == 0) {
            element.setContentUtf8(part);
            continue;
        }
        StringBuffer name, value;
        if (!part.containsChar('=')) continue;
        part.splitNameValue(name, value, true);
        value.replaceAllOccurrences("\\\"", "\"");
        if (name.isEmpty()) continue;
        // Converted before the check for duplicates, because different names can become the same
        // one: "a b" and "a_b" both give "a_b".
        const std::string attribute = xmlName(name.view());
        name.setString(attribute);
        // Lower case serves the comparison only; the attribute keeps its own. Of "Charset=a;
        // charset=b" just Charset="a" is written.
        name.toLowerCase();
        if (names.emplace(name.view()).second) element.addAttributeUtf8(attribute, value);
    }
}

bool MimeField::mimeFieldToXml(ClsXml& parent, int codePage, const MimeControl& control, LogBase& log) const {
    LogContextExitor context(log, "mimeFieldToXml");
    StringBuffer name(m_mfName);
    // The comparisons below and the tag both rely on lower case.
    name.toLowerCase();
    Ref<ClsXml> element = addElement(parent, xmlName(name.view()), nullptr);
    if (!element) return false;
    if (isOneOf(name, {"return-path", "qvx-bounce-address", "from", "sender", "reply-to"})) {
        _qvEmailAddress address;
        // Without an address the element stays empty, and the field still counts as written.
        if (address.loadSingleEmailAddr(m_value, 0, log)) addAddress(address, *element);
    } else if (isOneOf(name, {"to", "cc", "bcc", "x-rcpt-to"})) {
        _qvEmailAddress::List list;
        _qvEmailAddress::parseEmailAddressList(m_value, list, 0, log);
        for (auto& address : list) addAddress(*address, *element);
        // A value that gives no addresses is kept as text, so it isn't lost.
        if (list.getSize() == 0) addElement(*element, "description", m_value);
    } else if (isOneOf(name, {"content-type", "content-disposition"})) {
        attributesToXml(*element);
    } else {
        StringBuffer value;
        // Fields of no special kind hold their value in the encoded form that a header would have.
        emitMfEncodedValue(value, codePage, control, log);
        element->setContentUtf8(value);
    }
    return true;
}

bool MimeHeader::mimeHeaderToXml(ClsXml& parent, int codePage, const ExtPtrArray<_qvEmailAddress>* hiddenRecipients,
                                 LogBase& log) const {
    LogContextExitor context(log, "mimeHeaderToXml");
    Ref<ClsXml> header = addElement(parent, "header", nullptr);
    if (!header) return false;
    // One field that fails doesn't stop the others: the result is false only when the header
    // element itself can't be added.
    for (auto& field : m_fields) field->mimeFieldToXml(*header, outputCodePage(codePage), m_control, log);
    // These recipients come from the caller, not from the fields, and get a "bcc" element after
    // them. Null and an empty list both add nothing.
    if (!hiddenRecipients || hiddenRecipients->getSize() == 0) return true;
    Ref<ClsXml> bcc = addElement(*header, "bcc", nullptr);
    for (auto& address : *hiddenRecipients) addAddress(*address, *bcc);
    return true;
}

}  // namespace quarvel
