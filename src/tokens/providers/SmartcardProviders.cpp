#include "tokens/providers/SmartcardProviders.h"

#include <algorithm>

#include "core/LogBase.h"
#include "tokens/providers/CryptoSP.h"
#include "tokens/providers/StorageProviders.h"

namespace quarvel {

namespace {

enum Test { equals, begins, contains, containsNoCase };
struct NameTest {
    Test test;
    const char* text;

    bool holds(const StringBuffer& name) const {
        return test == equals     ? name.equals(text)
               : test == begins   ? name.beginsWith(text)
               : test == contains ? name.contains(text)
                                  : name.containsNoCase(text);
    }
};

// A maker's keyword in the wish, in small letters, and his providers. The last one is no storage provider's.
constexpr struct {
    NameTest wish, installed;
} makers[] = {
    {{contains, "entersafe"}, {contains, "EnterSafe"}},
    {{contains, "bit4id"}, {contains, "Bit4id"}},
    {{contains, "securestore"}, {contains, "SecureStore"}},
    {{contains, "gemalto"}, {contains, "Gemalto"}},
    {{begins, "luna"}, {begins, "Luna"}},
    {{contains, "safenet"}, {contains, "Safenet"}},
    {{contains, "safesign"}, {contains, "SafeSign"}},
    {{contains, "ncipher"}, {contains, "nCipher"}},
    {{contains, "yubi"}, {contains, "Yubi"}},
};

constexpr NameTest legacyCardProviders[] = {
    {equals, "Bit4id Universal Middleware Provider"},
    {equals, "Bit4id Key Storage Provider"},
    {equals, "eToken Base Cryptographic Provider"},
    {begins, "Chave M"},
    {equals, "FTSafe ePass1000 RSA Cryptographic Service Provider"},
    {equals, "SecureStoreCSP"},
    {contains, "Yubi"},
    {contains, "EnterSafe"},
    {contains, "ePass2003"},
    {contains, "Gemalto"},
    {contains, "ID Prime"},
    {equals, "PROXKey CSP India V1.0"},
    {equals, "PROXKey CSP India V2.0"},
    {equals, "TRUST KEY CSP V1.0"},
    {equals, "Watchdata Brazil CSP V1.0"},
    {equals, "Luna Cryptographic Services for Microsoft Windows"},
    {equals, "Luna SChannel Cryptographic Services for Microsoft Windows"},
    {containsNoCase, "Safenet"},
    {equals, "nCipher Enhanced Cryptographic Provider"},
    {equals, "SafeSign Standard Cryptographic Service Provider"},
    {equals, "SafeSign Standard RSA and AES Cryptographic Service Provider"},
    {equals, "MySmartLogon NFC CSP"},
    {contains, "CryptoPlus CS CSP"},
    {contains, "Gemplus GemSAFE Card CSP"},
    {contains, "Infineon SICRYPT Base Smart Card CSP"},
    {equals, "NFC Connector Enterprise"},
    {equals, "ActivClient Cryptographic Service Provider"},
    {equals, "Oberthur Card Systems Cryptographic Provider"},
    {equals, "OpenSC CSP"},
    {equals, "Athena ASECard Crypto CSP"},
};

constexpr NameTest cardStorageProviders[] = {
    {contains, "Bit4id"},    {begins, "eToken "},       {begins, "FTSafe "},          {begins, "Chave M"},
    {contains, "ePass1000"}, {begins, "SecureStore"},   {begins, "EnterSafe"},        {contains, "ePass2003"},
    {contains, "Gemalto"},   {contains, "ID Prime"},    {contains, "PROXKey"},        {contains, "TRUST KEY"},
    {contains, "Watchdata"}, {begins, "Luna "},         {containsNoCase, "Safenet "}, {begins, "nCipher "},
    {begins, "SafeSign "},   {begins, "MySmartLogon"},  {begins, "CryptoPlus"},       {begins, "Gemplus"},
    {begins, "Infineon"},    {begins, "NFC Connector"}, {begins, "ActivClient"},      {begins, "Oberthur"},
    {begins, "OpenSC"},      {begins, "Athena"},
};

}  // namespace

XString chooseSmartcardProvider(const ExtPtrArraySb& installed, TextView preferred, bool amongLegacy, LogBase& log) {
    StringBuffer wish(preferred);
    wish.trim();
    log.LogDataSb("preferredCsp", wish);
    wish.toLowerCase();
    const std::span<const NameTest> known =
        amongLegacy ? std::span<const NameTest>(legacyCardProviders) : std::span<const NameTest>(cardStorageProviders);
    const size_t numMakers = std::size(makers) - (amongLegacy ? 0 : 1);
    const StringBuffer* ofMaker[std::size(makers)] = {};
    const StringBuffer *card = nullptr, *exact = nullptr;
    {
        LogContextExitor context(log, "listOfProvidersOnThisSystem");
        for (const auto& name : installed) {
            log.LogDataSb("cspName", *name);
            for (size_t i = 0; i < numMakers; ++i) {
                if (!makers[i].installed.holds(*name)) continue;
                ofMaker[i] = name.get();
                if (amongLegacy) break;
            }
            if (!card && std::ranges::any_of(known, [&](const NameTest& test) { return test.holds(*name); }))
                card = name.get();
            if (!exact && name->equalsNoCaseSb(wish)) exact = name.get();
        }
    }
    if (card && amongLegacy) log.LogDataSb("psbThirdParty", *card);
    const StringBuffer* found = wish.isEmpty() ? card : exact;
    for (size_t i = 0; i < numMakers && !found; ++i)
        if (makers[i].wish.holds(wish)) found = ofMaker[i];
    XString chosen(found         ? found->view()
                   : amongLegacy ? std::string_view("Microsoft Base Smart Card Crypto Provider")
                                 : std::string_view("Microsoft Smart Card Key Storage Provider"));
    log.LogDataX("chosenCsp", chosen);
    return chosen;
}

bool chooseSmartcardLegacyCsp(const XString& preferred, XString& chosen, LogBase& log) {
    LogContextExitor context(log, "chooseSmartcardLegacyCsp");
    ExtPtrArraySb installed;
    chosen.clear();
    if (!listLegacyCsps(installed, log)) return fail(log, "Unable to get list of CSP's on this system.");
    chosen = chooseSmartcardProvider(installed, preferred, true, log);
    return true;
}

bool msCng_chooseSmartcardCsp(const XString& preferred, XString& chosen, LogBase& log) {
    LogContextExitor context(log, "msCng_chooseSmartcardCsp");
    ExtPtrArraySb installed;
    chosen.clear();
    if (!msCngListStorageProviders(installed, log))
        return fail(log, "Unable to get list of CNG storage providers on this system.");
    chosen = chooseSmartcardProvider(installed, preferred, false, log);
    return true;
}

}  // namespace quarvel
