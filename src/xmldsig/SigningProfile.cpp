/*
 * Settles the conventions of one signing call and escapes text for markup. The constructor takes
 * the keywords of the settings first and then searches the document for markers, whose branches
 * can add to or override them.
 */
#include "xmldsig/SigningProfile.h"

#include "xmldsig/DocumentProfiles.h"

namespace quarvel {

// A keyword is found anywhere in the text and in any case, so a short one is also found within a
// longer one.
bool XmlSignerSettings::has(const char* keyword) const { return StringBuffer(behaviors).containsNoCase(keyword); }

SigningProfile::SigningProfile(std::string_view document, const XmlSignerSettings& settings, LogBase& log) {
    using namespace documentMarker;
    const auto has = [&](std::string_view text) { return document.find(text) != document.npos; };
    hasCertificateOrder = settings.has("DnReverseOrder");
    // The longer keyword has to be tried first, because "IssuerSerialHex" is found in
    // "IssuerSerialHexLower" too.
    if (settings.has("IssuerSerialHexLower"))
        hasSerialHex = true, isSerialUpperCase = false;
    else if (settings.has("IssuerSerialHex"))
        hasSerialHex = true;
    sortsAttributes = settings.has("AttributeSortingBug");

    // The first marker that fits wins, so a document with several gets the conventions of one
    // branch only.
    if (has(colombiaTax) || has(colombiaTaxService)) {
        log.LogInfo("This is a document for the tax authority of Colombia.");
        isColombiaTax = true;
        dnNamingMode = 1;
    } else if (has(polishHealth)) {
        log.LogInfo("This is a document of the Polish health system.");
        hasCertificateOrder |= !has(polishHealthExtension);
        sortsAttributes = hasLocalTime = true;
        dnNamingMode = 2;
    } else if (has(peruTax)) {
        log.LogInfo("This is a document for the tax authority of Peru.");
        isPeruTax = true;
        dnNamingMode = 3;
    } else if (has(polishFinance) || has(polishGovernment)) {
        log.LogInfo("This is a document for the Polish administration.");
        sortsAttributes = true;
        // Overrides a hexadecimal serial that the settings asked for.
        hasSerialHex = false;
        isSerialUpperCase = true;
    }
    // Stands outside the chain, so it applies beside any branch and can only switch sorting on.
    sortsAttributes |= has(polishServices);
    if (sortsAttributes) log.LogInfo("Will duplicate the XML canonicalization attribute sorting bug...");
}

std::string escapeMarkup(std::string_view text) {
    std::string out;
    for (size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        const size_t end =
            c == '&' ? text.find_first_not_of("#0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ", at + 1)
                     : text.npos;
        // A reference needs at least one character between "&" and ";". "&lt;" and "&#13;" stay as
        // they are, while "& b" and "&;" get "&amp;". Text that is already escaped is thus not
        // escaped twice.
        const bool isReference = end != text.npos && end > at + 1 && text[end] == ';';
        if (c == '<')
            out += "&lt;";
        else if (c == '"')
            out += "&quot;";
        else if (c == '&' && !isReference)
            out += "&amp;";
        else
            out += c;
    }
    return out;
}

void SignatureWriter::attribute(std::string_view name, std::string_view value) {
    out.append(" ").append(name).append("=\"").append(escapeMarkup(value)).append("\"");
}

}  // namespace quarvel
