/*
 * Holds the smaller operations on addresses: clearing, replacing text, collecting, adding to XML
 * and finding the domain. getEmailDomain takes a text without "@" as it is, and leaves others to
 * loadSingleEmailAddr before it cuts the address.
 */
#include "header/EmailAddress.h"

#include "core/LogBase.h"
#include "xml/api/Xml.h"

namespace quarvel {

void _qvEmailAddress::clear() {
    displayName.clear();
    address.clear();
}

bool _qvEmailAddress::replaceInBoth(TextView from, TextView to) {
    size_t replaced = address.replaceAllOccurancesUtf8(from, to, false);
    // The counts are added rather than joined with "||", so the name is searched even when the
    // address had matches.
    return displayName.replaceAllOccurancesUtf8(from, to, false) + replaced > 0;
}

void _qvEmailAddress::appendAddresses(const List& list, ExtPtrArraySb& out) {
    for (auto& item : list) out.appendString(item->address);
}

bool _qvEmailAddress::addToXml(ClsXml& parent) const {
    Ref<ClsXml> element = parent.newChildUtf8("address", nullptr);
    return element && element->newChild2Utf8("addr", address) && element->newChild2Utf8("name", displayName);
}

bool _qvEmailAddress::getEmailDomain(TextView text, StringBuffer& domain, LogBase& log) {
    domain.setString(text);
    if (!domain.containsChar('@')) {
        domain.trim();
        return true;
    }
    domain.weakClear();
    _qvEmailAddress found;
    if (!found.loadSingleEmailAddr(text, 0, log)) return false;
    // A quoted local part may hold an "@" of its own.
    std::string_view address = found.address.view();
    // In "a@b"@c.org the last quote is at 4, so the search starts there, finds the "@" at 5 and
    // leaves c.org.
    size_t quoted = address.starts_with('"') ? address.rfind('"') : 0, at = address.find('@', quoted);
    if (at == std::string_view::npos) {
        log.LogError("Email address not formatted properly");
        log.LogDataX("emailAddress", found.address);
        return false;
    }
    return domain.setString(address.substr(at + 1));
}

}  // namespace quarvel
