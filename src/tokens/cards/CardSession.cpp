#include "tokens/cards/CardSession.h"

#include <algorithm>

#include "platform/FileStatus.h"
#include "tokens/pcsc/PcscContext.h"

namespace quarvel {

namespace {

enum class Driver { opensc, beid, ykcs11, idPrime, ePass, ptEid };

struct KnownCard {
    std::string_view atr;
    const char* name;
    Driver driver;
    bool readOnly;
};
constexpr KnownCard knownCards[] = {
#include "tokens/cards/KnownCards.inc"
};

constexpr const char* openSc = "/usr/lib/x86_64-linux-gnu/opensc-pkcs11.so";

std::vector<std::string> pathsOf(Driver driver) {
    switch (driver) {
        case Driver::beid:
            return {"/usr/lib/x86_64-linux-gnu/libbeidpkcs11.so.0", openSc};
        case Driver::ykcs11:
            return {"/usr/lib/x86_64-linux-gnu/libykcs11.so.2", openSc};
        case Driver::idPrime:
            return {"/usr/lib/libIDPrimePKCS11.so", "/usr/lib/libeToken.so", openSc};
        case Driver::ePass:
            return {"/usr/lib/libcastle.so.1.0.0", openSc};
        case Driver::ptEid:
            return {"/usr/local/lib/libpteidpkcs11.so", openSc};
        case Driver::opensc:
            break;
    }
    return {openSc};
}

// What the first card says, in hexadecimal; empty where no reader has one.
std::string firstCard(LogBase& log) {
    auto library = PcscLibrary::load({}, log);
    PcscContext pcsc;
    std::vector<std::string> names;
    if (!library || !pcsc.establish("user", std::move(library), log) || !pcsc.listReaders(names, log)) return {};
    std::vector<ReaderState> readers;
    for (std::string& name : names) readers.push_back({std::move(name), 0, 0, {}});
    constexpr uint32_t waitMs = 5000;
    if (readers.empty() || !pcsc.readStates(readers, waitMs, log)) return {};
    for (const ReaderState& reader : readers) {
        log.LogData("reader", reader.name);
        log.LogData("state", reader.words());
        if (!reader.hasCard() || reader.atr.empty()) continue;
        StringBuffer atr;
        DataBuffer::encodeHex(reader.atr.data(), reader.atr.size(), false, atr);
        return std::string(atr.view());
    }
    return {};
}

Ref<TokenSession> openWith(const XString& modulePath, bool readWrite, LogBase& log) {
    auto module = Pkcs11Module::load(modulePath, log);
    if (!module || !module->initialize(log)) return nullptr;
    return TokenSession::open(std::move(module), -1, readWrite, log);
}

}  // namespace

CardDriver findCardDriver(TextView atr) {
    StringBuffer wanted(atr);
    wanted.trim();
    wanted.toUpperCase();
    for (const KnownCard& card : knownCards)
        if (card.atr == wanted.view()) return {card.name, card.readOnly, pathsOf(card.driver)};
    return {{}, false, {openSc}};
}

Ref<TokenSession> openCardSession(const XString& modulePath, LogBase& log) {
    LogContextExitor context(log, "openCardSession");
    if (!modulePath.isEmpty()) return openWith(modulePath, true, log);
    const std::string atr = firstCard(log);
    if (atr.empty()) {
        log.LogError("There is no smart card.");
        return nullptr;
    }
    const CardDriver driver = findCardDriver(atr);
    log.LogData("atr", atr);
    log.LogData("cardName", driver.cardName);
    for (const std::string& path : driver.modulePaths) {
        platform::FileStatus status;
        if (!platform::getStatus(path, status)) continue;
        if (auto session = openWith(XString(path), !driver.readOnly, log)) return session;
    }
    log.LogError("No module for this card is installed. Debian's package opensc-pkcs11 has one for most cards.");
    return nullptr;
}

}  // namespace quarvel
