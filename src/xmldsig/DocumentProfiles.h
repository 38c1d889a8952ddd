#pragma once

#include <string_view>

namespace quarvel {

// Some authorities sign in ways of their own. Their documents are known by these texts.
namespace documentMarker {
inline constexpr std::string_view chileTax = "www.sii.cl";
inline constexpr std::string_view polishGovernment = "crd.gov.pl";
inline constexpr std::string_view polishServices = "epuap.gov.pl";
inline constexpr std::string_view polishFinance = "mf.gov.pl";
inline constexpr std::string_view polishHealth = "csioz.gov.pl";
inline constexpr std::string_view polishHealthExtension = "extPL/r2";
inline constexpr std::string_view polishEHealth = "ezdrowie.gov.pl";
inline constexpr std::string_view colombiaTax = "dian:gov:co";
inline constexpr std::string_view colombiaTaxService = "www.dian.gov.co";
inline constexpr std::string_view peruTax = "urn:sunat:names:specification:ubl:peru";
inline constexpr std::string_view interbankMessages = "urn:swift:saa:xsd:saa";
inline constexpr std::string_view soap = "schemas.xmlsoap.org";
}  // namespace documentMarker

// What to mind when a document's signatures are checked.
struct CheckingProfile {
    bool sortsAttributes = false;        // by their names as written
    bool alwaysSortsAttributes = false;  // likewise, and nothing else is tried
    bool isChileTax = false;             // signed before it was put into its envelope
    bool isSkXml = false;                // only the namespaces in use are declared

    static CheckingProfile of(std::string_view document) {
        const auto has = [&](std::string_view text) { return document.find(text) != document.npos; };
        using namespace documentMarker;
        CheckingProfile profile;
        profile.isChileTax = has(chileTax);
        profile.alwaysSortsAttributes = has(polishHealth);
        profile.sortsAttributes =
            profile.alwaysSortsAttributes || has(polishGovernment) || has(polishServices) || has(polishFinance);
        profile.isSkXml = has("<SignedDoc ") && has("SK-XML");
        return profile;
    }
};

}  // namespace quarvel
