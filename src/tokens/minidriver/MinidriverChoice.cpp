#include "tokens/minidriver/MinidriverChoice.h"

#include <algorithm>

#include "core/DataBuffer.h"
#include "platform/FileStatus.h"
#include "platform/Settings.h"

namespace quarvel {

namespace {

constexpr const char* baseProvider = "Microsoft Base Smart Card Crypto Provider";
constexpr const char* keyProvider = "Microsoft Smart Card Key Storage Provider";
constexpr const char* defaultDriver = "msclmd.dll";
constexpr const char* libraryFolder = "/usr/lib";  // where a library is found by its bare name

struct BuiltInCard {
    std::string_view atr, mask;  // at an F of the mask the digit counts; without a mask all do
    const char* name;
    const char* driver;
    const char* cryptoProvider = baseProvider;
};
constexpr BuiltInCard builtInCards[] = {
    {"3BFF9600008131FE4380318065B085040120120FFF829000D0", "", "PTeid (GemSafe) 4", "pteidmdrv64.dll", "Pteid CSP"},
    {"3BD218008131FE58C90316", "", "CardOS V5.3", "cardoscm.dll"},
    {"3B7F00000080318065B000000000120FFE829000", "FFFF00FFFFFFFFFFFFFF00000000FFFFFFFFFFFF", "IDPrime MD T=0",
     "AxaltoCM.dll"},
    {"3BFF9400008131804380318065B0850201F3120FFF82900079", "", "#Republic of Serbia ID card", "nstcm.dll"},
    {"3BBF11008131FE4545504100000000000000000000000000", "FFFFFFFFFFFFFFFFFFFFFF00000000000000000000000000",
     "A-Trust Bankcard EPA", "ASignMiniDriver.dll"},
    {"3BDD96FF81B1FE451F038031B05202030000000000000000", "FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF0000000000000000",
     "A-Trust eCard G3", "ASignMiniDriver.dll"},
    {"3BDF18008131FE588031B05202046405C903AC73B7B1D422", "", "A-Trust eCard G4", "ASignMiniDriver.dll"},
};

bool fits(const BuiltInCard& card, std::string_view atr) {
    if (card.mask.empty()) return atr == card.atr;
    if (atr.size() != card.atr.size() || atr.size() != card.mask.size()) return false;
    for (size_t i = 0; i < atr.size(); ++i)
        if (card.mask[i] == 'F' && atr[i] != card.atr[i]) return false;
    return true;
}

bool isInstalled(const std::string& path, const char* tag, LogBase& log) {
    log.LogData(tag, path);
    platform::FileStatus status;
    return platform::getStatus(path, status);
}

DataBuffer bytesOf(TextView hex) {
    StringBuffer digits(hex);
    digits.removeWhitespace();
    DataBuffer bytes;
    bytes.appendEncoded(digits, "hex");
    return bytes;
}

bool fitsMasked(const DataBuffer& wanted, const DataBuffer& atr, const DataBuffer& mask) {
    if (atr.isEmpty() || atr.getSize() != mask.getSize() || atr.getSize() != wanted.getSize()) return false;
    for (size_t i = 0; i < atr.getSize(); ++i)
        if ((wanted.byteAt(i) ^ atr.byteAt(i)) & mask.byteAt(i)) return false;
    return true;
}

// Tokens that only their reader, or a part of the answer, tells.
bool findByReader(TextView reader, TextView atr, KnownSmartcard& out, LogBase& log) {
    const auto tryDriver = [&](const char* name, const char* info, const char* driver, const char* cardName) {
        if (!isInstalled(std::string(libraryFolder) + '/' + name, "checkDllExists", log)) return false;
        log.LogInfo(info);
        out.driver = driver;
        out.cardName = cardName;
        return true;
    };
    const auto tryEPass = [&] {
        return tryDriver("eps2003csp11.dll", "Found ePass2003 driver...", "eps2003csp11.dll", "ePass2003");
    };
    if (reader.view() == "FS USB Token 0") return tryEPass();
    if (reader.view() == "HYPERSECU USB Token 0") {
        log.LogInfo("Checking HYPERSECU USB Token 0...");
        if (tryDriver("HyperPKICsp11_2003.dll", "Found HyperSECU driver...", "HyperPKICsp11_2003.dll", "ePass2003"))
            return true;
        log.LogInfo("DLL does not exist.");
        if (tryEPass()) return true;
        log.LogInfo("DLL does not exist.");
        return false;
    }
    return atr.view().starts_with("3B7F") && atr.size() >= 22 && atr.view().substr(12, 10) == "6A444E4965" &&
           tryDriver("DNIeCMx64.dll", "Found HID Global OMNIKEY 3x21 driver...", "DNIeCMx64.dll", "DNIeCM");
}

}  // namespace

bool lookupCardInfoByAtr(TextView atr, KnownSmartcard& out, LogBase& log) {
    LogContextExitor context(log, "calaisRegLookup");
    out = {};
    const DataBuffer wanted = bytesOf(atr);
    log.LogData("atrToFind", atr);
    const std::string above = "LOCAL_MACHINE/SOFTWARE/Microsoft/Cryptography/Calais", key = above + "/SmartCards";
    const auto keys = platform::settingKeysBelow(above);
    if (std::none_of(keys.begin(), keys.end(),
                     [](const std::string& name) { return StringBuffer(name).equalsNoCase("SmartCards"); }))
        return fail(log, "Failed to open SOFTWARE/Microsoft/Cryptography/Calais/SmartCards");
    log.LogInfo("Opened SOFTWARE/Microsoft/Cryptography/Calais/SmartCards");

    for (const std::string& name : platform::settingKeysBelow(key)) {
        const auto read = [&](const char* value) {
            return platform::readSetting(key + '/' + name, value).value_or("");
        };
        if (!fitsMasked(wanted, bytesOf(read("ATR")), bytesOf(read("ATRMask")))) continue;
        out = {name, read("80000001"), read("Crypto Provider"), read("Smart Card Key Storage Provider")};
        if (out.driver.empty() && name == "ePass2003") out.driver = "eps2003csp11";
        log.LogData("dllFilename", out.driver);
        if (out.driver.empty())
            log.LogInfo("The missing 80000001 entry indicates this card may not have a Minidriver interface...");
        log.LogData("cryptoProvider", out.cryptoProvider);
        log.LogData("smartCardKeyStorageProvider", out.keyStorageProvider);
        return true;
    }
    out = {"Identity Device (NIST SP 800-73 [PIV])", defaultDriver, baseProvider, keyProvider};
    return true;
}

bool checkKnownAtrs(TextView atr, const std::string& folder, KnownSmartcard& out, LogBase& log) {
    LogContextExitor context(log, "checkKnownAtrs");
    log.LogData("ATR", atr);
    const auto card = std::find_if(std::begin(builtInCards), std::end(builtInCards),
                                   [&](const BuiltInCard& one) { return fits(one, atr); });
    if (card == std::end(builtInCards)) return false;
    log.LogData("cardName", card->name);
    std::string driver = card->driver;
    while (!isInstalled(folder + '/' + driver, "checkingDllPath", log)) {
        log.LogError("DLL does not exist.");
        if (driver == "pteidmdrv64.dll") {
            log.LogInfo("Checking pteidmdrv32.dll...");
            driver = "pteidmdrv32.dll";
        } else if (driver == "pteidmdrv32.dll") {
            log.LogInfo("Checking pteidmdrv.dll...");
            driver = "pteidmdrv.dll";
        } else {
            return false;
        }
    }
    out = {card->name, driver, card->cryptoProvider, keyProvider};
    return true;
}

bool chooseMinidriver(TextView reader, TextView atr, KnownSmartcard& out, LogBase& log) {
    out = {};
    if (!checkKnownAtrs(atr, libraryFolder, out, log) && !lookupCardInfoByAtr(atr, out, log) &&
        !findByReader(reader, atr, out, log))
        return false;
    log.LogData("cardName", out.cardName);
    log.LogData("dllFilename", out.driver);
    log.LogData("cryptoProv", out.cryptoProvider);
    log.LogData("keyStorageProv", out.keyStorageProvider);
    if (out.cardName == "Giesecke & Devrient Sm@rtCafe 3.2") {
        log.LogError("This card does not support the ScMinidriver API.");
        return fail(log, "It supports CNG or PKCS11.");
    }
    if (out.driver.empty()) {
        log.LogError("This card may not not support the ScMinidriver API.");
        log.LogError("It may support CNG and/or PKCS11..");
        log.LogInfo("Using the default Windows minidriver msclmd.dll");
        out.driver = defaultDriver;
    }
    return true;
}

}  // namespace quarvel
