/*
 * Brings a card into use through its minidriver and lets it go again. acquire has connect reach
 * the card over PC/SC and load the DLL that fits it, then callAcquire has that DLL fill m_data
 * with its functions, and readFreeSpace asks how much room there is. The critical section covers
 * acquire and close. The minidriver calls back into the functions for memory and for its cache, so
 * the cache has a mutex of its own. close undoes all this in the reverse direction and empties
 * what was remembered about the card.
 */
#include "tokens/minidriver/CardContext.h"

#include "tokens/minidriver/MinidriverChoice.h"

namespace quarvel {

namespace {

// The minidriver and its caller free each other's blocks.
constexpr uint32_t unknownSize = 0xFFFFFFFF;
// Sizes 0 and 0xFFFFFFFF give null. The blocks come from malloc because Given and release hand
// them to std::free.
void* allocate(uint32_t size) { return size && size != unknownSize ? std::malloc(size) : nullptr; }
// A refused size leaves the old block as it was, still owned by the caller.
void* reallocate(void* block, uint32_t size) {
    return size && size != unknownSize ? std::realloc(block, size) : nullptr;
}
void release(void* block) { std::free(block); }

// Every call is refused with this result, and the outputs stay untouched.
uint32_t unpad(const void*, uint32_t*, uint8_t**) {
    constexpr uint32_t badCommand = 22;
    return badCommand;
}

}  // namespace

CardContext::~CardContext() {
    // No caller is left to read a log here. A card whose minidriver refused it is still held and
    // is closed here too.
    LogNull quiet;
    if (isHeld()) close(quiet);
}

// The texts of PC/SC are its own, others are the system's.
bool CardContext::failed(uint32_t result, LogBase& log) {
    // 0x80100022 shifted right by 16 is 0x8010, so it gets a PC/SC name; 5 becomes 0 and gets the
    // system's text.
    if (result >> 16 == 0x8010)
        log.LogData("WindowsError", pcscResultName(result));
    else
        log.LogWindowsError(result);
    // The false result lets callers write "!result || failed(result, log)", which is true for 0
    // and otherwise logs the reason.
    log.LogHex("scardError", result);
    return false;
}

// Minidrivers take the number as one byte: 256 would be container 0.
bool CardContext::isContainer(int index, LogBase& log) {
    if (index >= 0 && index <= 255) return true;
    log.LogDataLong("containerIndex", index);
    return fail(log, "Key containers have numbers from 0 to 255.");
}

void CardContext::logCard(LogBase& log) const {
    log.LogDataX("cardName", m_cardName);
    log.LogDataX("atr", m_atr);
}

bool CardContext::acquire(const XString& readerName, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "acquireContext");
    if (isHeld())
        return fail(log,
                    "A context is already established. Call DeleteContext before trying to establish a new context.");
    // From here on isHeld is true, so a failure in connect has to take it back.
    m_pcsc.emplace();
    if (!connect(readerName, log)) {
        m_pcsc.reset();
        m_cardName.clear();
        m_atr.clear();
        return false;
    }
    // m_pcsc stays when one of these fails: isHeld remains true, and another acquire is refused
    // until close has run.
    return callAcquire(log) && readFreeSpace(log);
}

bool CardContext::connect(const XString& readerName, LogBase& log) {
    auto library = PcscLibrary::load({}, log);
    if (!library || !m_pcsc->establish("user", std::move(library), log)) return false;
    log.LogDataX("readerName", readerName);
    CardStatus card;
    if (!m_pcsc->connect(readerName, "shared", "no_preference", log) || !m_pcsc->getStatus(card, log)) return false;
    // Some services never say "specific", though the protocol is chosen.
    if (card.state != "specific" && card.state != "negotiable") {
        log.LogError("No card is in the reader.");
        log.LogData("readerStatus", card.state);
        return false;
    }
    log.LogData("ATR", card.atr);
    KnownSmartcard known;
    if (!chooseMinidriver(readerName, card.atr, known, log)) return false;
    m_cardName.setFromUtf8(known.cardName);
    m_atr.setFromUtf8(card.atr);

    LogContextExitor context(log, "loadMinidriverDll");
    StringBuffer driver(known.driver);
    driver.trim();
    if (!m_library.load(driver.view())) {
        log.LogError("LoadLibraryW failed.");
        log.LogData("reason", m_library.failure());
        log.LogDataSb("dllFilename", driver);
        return false;
    }
    // callAcquire fetches this function again and calls it without a test, so a DLL that lacks it
    // must be turned away here.
    if (!m_library.function<decltype(::CardAcquireContext)>("CardAcquireContext"))
        return fail(log, "CardAcquireContext function not found.");
    log.LogInfo("Loaded minidriver DLL.");

    // The minidriver wants the ATR as bytes, not as text: "3B00" becomes the two bytes 3B and 00.
    DataBuffer atr;
    atr.appendEncoded(m_atr, "hex");
    m_atrBytes.assign(atr.bytes().begin(), atr.bytes().end());
    log.LogDataHexDb("cardData_atr", atr);
    // 511 characters are the longest name that passes.
    constexpr size_t maxName = 512;
    if (m_cardName.getNumChars() >= maxName) return fail(log, "Card name is too long");
    log.LogDataX("cardData_cardName", m_cardName);
    return true;
}

bool CardContext::callAcquire(LogBase& log) {
    const auto acquireContext = m_library.function<decltype(::CardAcquireContext)>("CardAcquireContext");
    // Each attempt starts from an empty structure, since a refused one may have left some fields
    // filled in. The ATR and the name are passed as pointers into members, which must therefore
    // not change while the card is in use.
    const auto callWith = [&](uint32_t version) {
        m_data = {};
        m_data.dwVersion = version;
        m_data.pbAtr = m_atrBytes.data();
        m_data.cbAtr = uint32_t(m_atrBytes.size());
        m_data.pwszCardName = m_cardName.getUtf16();
        m_data.pfnCspAlloc = allocate;
        m_data.pfnCspReAlloc = reallocate;
        m_data.pfnCspFree = release;
        m_data.pfnCspPadData = padForCard;
        m_data.pfnCspUnpadData = unpad;
        m_data.hSCardCtx = m_pcsc->contextHandle();
        m_data.hScard = m_pcsc->cardHandle();
        const uint32_t result = call(acquireContext, 0u);
        if (result) failed(result, log);
        return !result;
    };
    log.LogInfo("Calling CardAcquireContext with CARD_DATA version=7");
    bool acquired = callWith(7);
    // A minidriver that refuses version 7 may have written the one it wants here. If it left 4,
    // only 4 is tried next; if it left 7 or 0, there is no hint, and 6 and then 5 are tried.
    const uint32_t wanted = m_data.dwVersion;
    if (!acquired && wanted != 7) log.LogDataUint32("requested_card_data_version", wanted);
    if (!acquired && wanted != 7 && wanted != 0) {
        log.LogInfo("Retry CardAcquireContext with requested CARD_DATA version");
        acquired = callWith(wanted);
    } else if (!acquired) {
        log.LogInfo("Retry CardAcquireContext with CARD_DATA version=6");
        acquired = callWith(6);
        if (!acquired) {
            log.LogInfo("Retry CardAcquireContext with CARD_DATA version=5");
            acquired = callWith(5);
        }
    }
    // With an empty structure close finds no pfnCardDeleteContext and returns false, but it still
    // releases the reader.
    if (!acquired) {
        m_data = {};  // whatever it has filled in
        return false;
    }
    // The cache functions get this pointer back as their context, so it must stay valid until
    // close empties the structure.
    m_data.pvCacheContext = this;
    m_data.pfnCspCacheAddFile = addToCache;
    m_data.pfnCspCacheLookupFile = findInCache;
    m_data.pfnCspCacheDeleteFile = dropFromCache;
    return true;
}

bool CardContext::readFreeSpace(LogBase& log) {
    LogContextExitor context(log, "cacheFreeSpace");
    if (!m_data.pfnCardQueryFreeSpace) return fail(log, "The minidriver has no pfnCardQueryFreeSpace.");
    // Values of an earlier card must not survive a failed query. The unknown maximum of ~0u comes
    // out of maxContainers as -1.
    m_space = unknownSpace;
    const uint32_t result = call(m_data.pfnCardQueryFreeSpace, 0u, &m_space);
    if (result) return failed(result, log);
    log.LogDataUint32("bytesAvailable", m_space.dwBytesAvailable);
    log.LogDataUint32("keyContainersAvailable", m_space.dwKeyContainersAvailable);
    log.LogDataUint32("maxKeyContainers", m_space.dwMaxKeyContainers);
    return true;
}

bool CardContext::close(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "deleteContext");
    bool success = false;
    // The minidriver goes first, while the PC/SC handles in m_data are still valid.
    if (m_data.pfnCardDeleteContext) {
        const uint32_t result = call(m_data.pfnCardDeleteContext);
        success = !result || failed(result, log);
    } else {
        log.LogError("No context was acquired.");
    }
    if (isHeld()) log.LogInfo("Releasing SCard context...");
    m_pcsc.reset();
    m_data = {};
    m_pinAuthenticated = false;
    m_map.bytes.clear();
    m_certificates.clear();
    // Locked only after the minidriver was called: it may use its cache while it cleans up, and a
    // std::mutex that this thread already held would block it for good.
    std::lock_guard cacheLock(m_cacheLock);
    m_cache.clear();
    return success;
}

// The minidriver's cache. Both sides keep what is theirs: data are copied in and out.

uint32_t CardContext::addToCache(void* context, const char16_t* tag, uint32_t, const uint8_t* data, uint32_t size) {
    // Null data are accepted with size 0 and make an empty entry. An entry with the same tag is
    // replaced.
    if (!context || !tag || (!data && size)) return 1;
    auto& self = *static_cast<CardContext*>(context);
    try {
        std::lock_guard lock(self.m_cacheLock);
        self.m_cache[tag].assign(data, data + size);
        return 0;
    } catch (const std::bad_alloc&) {
        // Running out of memory becomes a result, so that this exception does not travel through
        // the minidriver's code.
        return 1;
    }
}

uint32_t CardContext::findInCache(void* context, const char16_t* tag, uint32_t, uint8_t** data, uint32_t* size) {
    if (!context || !tag || !data || !size) return 1;
    auto& self = *static_cast<CardContext*>(context);
    std::lock_guard lock(self.m_cacheLock);
    const auto found = self.m_cache.find(std::u16string_view(tag));
    if (found == self.m_cache.end()) return 1;
    // An empty entry is given out with size 0 but a block of one byte, because allocate(0) returns
    // null and would look like a failure.
    const auto& bytes = found->second;
    *size = uint32_t(bytes.size());
    *data = static_cast<uint8_t*>(allocate(std::max(*size, 1u)));
    if (!*data) return 1;
    std::copy(bytes.begin(), bytes.end(), *data);
    return 0;
}

uint32_t CardContext::dropFromCache(void* context, const char16_t* tag, uint32_t) {
    if (!context || !tag) return 1;
    auto& self = *static_cast<CardContext*>(context);
    std::lock_guard lock(self.m_cacheLock);
    const auto found = self.m_cache.find(std::u16string_view(tag));
    // A tag that is not there counts as dropped, so the result is 0 as well.
    if (found != self.m_cache.end()) self.m_cache.erase(found);
    return 0;
}

}  // namespace quarvel
