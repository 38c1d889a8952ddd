#include "core/HashMap.h"

#include "core/ParamSet.h"
#include "core/PtrArray.h"
#include "core/TextBlock.h"

namespace quarvel {

namespace {

void appendEscaped(TextView text, StringBuffer& xml) {
    for (char c : text.view()) {
        switch (c) {
            case '"':
                xml.append("&quot;");
                break;
            case '\'':
                xml.append("&apos;");
                break;
            case '&':
                xml.append("&amp;");
                break;
            case '<':
                xml.append("&lt;");
                break;
            case '>':
                xml.append("&gt;");
                break;
            default:
                xml.appendChar(uint8_t(c));
        }
    }
}

}  // namespace

bool _qvHashMap::lookupString(TextView key, StringBuffer& out) const {
    const StringBuffer* value = lookup(key);
    if (value != &out) out.weakClear();
    return value && out.setStringSb(*value);
}

void _qvHashMap::keysToStringTable(_qvStringTable& table) const {
    for (const Entry& entry : entries()) table.appendStr(true, entry.key);
}

bool _qvHashMap::toKeyValueArrays(ExtPtrArraySb& keys, ExtPtrArraySb& values) const {
    for (const Entry& entry : entries()) {
        if (!entry.value) return false;
        keys.appendString(entry.key);
        values.appendString(*entry.value);
    }
    return true;
}

bool _qvHashMap::toPairArray(ExtPtrArray<StringPair>& pairs) const {
    for (const Entry& entry : entries()) {
        if (!entry.value) return false;
        pairs.appendObject(std::make_unique<StringPair>(entry.key, *entry.value));
    }
    return true;
}

void _qvHashMap::toXml(XString& out) const {
    StringBuffer& xml = out.getUtf8SbRw();
    xml.append("<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<hashtable>\r\n");
    for (const Entry& entry : entries()) {
        xml.append("<e><k>");
        appendEscaped(entry.key, xml);
        xml.append("</k><v>");
        if (entry.value) appendEscaped(*entry.value, xml);
        xml.append("</v></e>\r\n");
    }
    xml.append("</hashtable>\r\n");
}

}  // namespace quarvel
