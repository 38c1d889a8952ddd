/*
 * Asks a minidriver for the properties of its card and writes them into a JSON object.
 * reportProperties clears the object and then reads one property after the other through
 * getProperty, which limits sizes and logs failures. Sets of PINs, flag bits and lists of names
 * become JSON arrays through NameList, and reportPin adds the details of each PIN that the card
 * lists. Cards need not support every property, so one that cannot be read is logged and left out.
 * Only the first, the free space, decides the result.
 */
#include "json/api/JsonObject.h"
#include "tokens/minidriver/CardContext.h"

namespace quarvel {

namespace {

// One flag bit and the word that the JSON has for it.
struct Bit {
    uint32_t value;
    const char* name;
};
constexpr Bit importKinds[] = {{1, "plainText"}, {2, "rsaKeyest"}, {4, "eccKeyest"}, {8, "symmetric"}};
constexpr Bit symmetricPaddings[] = {{1, "block"}}, asymmetricPaddings[] = {{2, "pkcs1"}, {4, "pss"}, {8, "oaep"}};

// An array that grows from call to call: "pins" is written as "pins[i]".
class NameList {
public:
    NameList(ClsJsonObject& json, const std::string& path, LogBase& log)
        : m_json(json), m_path(path + "[i]"), m_log(log) {}
    void add(TextView name) {
        m_json.put_I(m_count++);
        m_json.updateString(m_path, name, m_log);
    }
    void addBits(uint32_t bits, std::span<const Bit> names) {
        // Bits without a name in the table are passed over.
        for (const Bit& bit : names)
            if (bits & bit.value) add(bit.name);
    }
    void addPins(uint32_t pinSet) {
        // The shift comes before the &, and bit 0 stands for no PIN. The set 0x0A has bits 1 and 3
        // and gives "user" and "role3".
        for (uint32_t id = 1; id <= 7; ++id)
            if (pinSet >> id & 1) add(cardPinRole(id));
    }

private:
    ClsJsonObject& m_json;
    const std::string m_path;
    LogBase& m_log;
    int m_count = 0;
};

// Values come from the card and may lie beyond the table, hence the check. An entry may itself be
// null, which callers treat like a value without a word: nothing is written.
const char* wordOf(uint32_t value, std::span<const char* const> words, const char* otherwise) {
    return value < words.size() ? words[value] : otherwise;
}

// UTF-16 names behind each other, the last one empty.
std::vector<std::string> namesIn(std::span<const char16_t> list) {
    std::vector<std::string> names;
    // For "AB", 0, "C", 0, 0 the first round takes "AB" and moves to its zero, the ++ steps over
    // that to "C", and the empty name at the end stops the loop.
    for (auto at = list.begin(); at != list.end() && *at; ++at) {
        const auto end = std::find(at, list.end(), u'\0');
        XString name;
        name.setFromUtf16N(&*at, size_t(end - at));
        names.emplace_back(name.view());
        at = end;
        // A list may lack its last zero. Then the loop must stop here, since the ++ would step
        // past the end.
        if (at == list.end()) break;
    }
    return names;
}

std::string hexOf(uint32_t value) {
    // Eight digits and the final zero, so 31 becomes "0000001f".
    char digits[9];
    snprintf(digits, sizeof digits, "%08x", value);
    return digits;
}

std::string lowerHexOf(std::span<const uint8_t> bytes) {
    StringBuffer hex;
    DataBuffer::encodeHex(bytes.data(), bytes.size(), false, hex);
    hex.toLowerCase();
    return std::string(hex.view());
}

}  // namespace

// The size is what there is room for, and then what was written.
bool CardContext::getProperty(const char16_t* name, uint32_t flags, void* out, uint32_t& size, TextView failure,
                              LogBase& log) {
    const uint32_t room = size;
    const uint32_t result = call(m_data.pfnCardGetProperty, name, out, room, &size, flags);
    // A module may report more than there was room for. Callers cut their buffers to this size, so
    // a larger one would make them read past the end.
    size = std::min(size, room);
    if (!result) return true;
    log.LogError(failure);
    return failed(result, log);
}

bool CardContext::reportPin(uint32_t pinId, ClsJsonObject& json, LogBase& log) {
    LogContextExitor context(log, "getPinInfo");
    const std::string role = cardPinRole(pinId), above = "pin." + role + '.';
    PIN_INFO info{};
    // The record tells the module by its version which layout is expected.
    info.dwVersion = 6;
    uint32_t size = sizeof info;
    if (!getProperty(u"PIN Information", pinId, &info, size, "Unable to get CP_CARD_PIN_INFO", log)) {
        log.LogData("pinRole", role);
        return false;
    }
    constexpr const char* types[] = {"regular", "biometric", "challenge/response", "none"};
    constexpr const char* purposes[] = {"authentication", "digitalSignature", "encryption", "nonRepudiation",
                                        "administrator",  "primaryCard",      "unblockOnly"};
    constexpr const char* policies[] = {"normal", "timed", "none", "alwaysPrompt"};
    json.updateString(above + "type", wordOf(info.PinType, types, "unknown"), log);
    json.updateString(above + "purpose", wordOf(info.PinPurpose, purposes, "unknown"), log);
    NameList(json, above + "changePermission", log).addPins(info.dwChangePermission);
    NameList(json, above + "unblockPermission", log).addPins(info.dwUnblockPermission);
    // A policy that is not in the table leaves the member out, whereas an unknown type or purpose
    // is written as "unknown".
    if (const char* policy = wordOf(info.PinCachePolicy.PinCachePolicyType, policies, nullptr))
        json.updateString(above + "cachePolicy", policy, log);
    json.updateString(above + "policyInfo", hexOf(info.PinCachePolicy.dwPinCachePolicyInfo), log);
    json.updateString(above + "flags", hexOf(info.dwFlags), log);
    // Challenge and response, or no PIN at all: the question about plain text and session PINs
    // below is not put for these.
    if (info.PinType == 2 || info.PinType == 3) return true;
    uint32_t strength = 0;
    size = sizeof strength;
    // If this fails, what was written about the PIN above stays in the JSON.
    if (!getProperty(u"PIN Strength Verify", pinId, &strength, size, "Unable to get CP_CARD_PIN_STRENGTH_VERIFY",
                     log)) {
        log.LogData("pinRole", role);
        return false;
    }
    json.updateBool(above + "acceptPlainTextPin", strength & 1, log);
    json.updateBool(above + "generateSessionPin", strength & 2, log);
    return true;
}

bool CardContext::reportProperties(ClsJsonObject& json, LogBase& log) {
    CritSecExitor lock(this);
    // This comes before the check for the function, so that a failure does not leave the values of
    // an earlier card behind.
    json.clearJson();
    if (!m_data.pfnCardGetProperty) return failWithoutContext(log);
    // The size is taken from the type of the record, so each call offers the module just the room
    // that the variable has.
    const auto read = [&](const char16_t* name, auto& record, const char* failure, uint32_t flags = 0) {
        uint32_t size = sizeof record;
        return getProperty(name, flags, &record, size, failure, log);
    };
    uint32_t number = 0;
    const auto readNumber = [&](const char16_t* name, const char* failure, uint32_t flags = 0) {
        // The variable is used for one property after another. Without this, a module that writes
        // fewer than four bytes would leave parts of the previous value in it.
        number = 0;
        return read(name, number, failure, flags);
    };

    CARD_FREE_SPACE_INFO space = unknownSpace;
    const bool success = read(u"Free Space", space, "Unable to get CP_CARD_FREE_SPACE");
    if (success) {
        // Where the card does not tell, the number is 0xFFFFFFFF, which appears in the JSON as -1.
        json.updateInt("bytesAvailable", int(space.dwBytesAvailable), log);
        json.updateInt("containersAvailable", int(space.dwKeyContainersAvailable), log);
        json.updateInt("maxKeyContainers", int(space.dwMaxKeyContainers), log);
    }
    CARD_CAPABILITIES abilities{1, 0, 0};
    if (read(u"Capabilities", abilities, "Unable to get CP_CARD_CAPABILITIES")) {
        json.updateBool("capabilities.fCertificateCompression", abilities.fCertificateCompression, log);
        json.updateBool("capabilities.fKeyGen", abilities.fKeyGen, log);
    }
    CARD_KEY_SIZES sizes{1, 0, 0, 0, 0};
    // Sizes depend on the kind of key, which the flags name. Those reported are for RSA keys that
    // exchange keys.
    if (read(u"Key Sizes", sizes, "Unable to get CP_CARD_KEYSIZES", cardKeyRsaExchange)) {
        json.updateInt("keySizes.minimumBitlen", int(sizes.dwMinimumBitlen), log);
        json.updateInt("keySizes.defaultBitlen", int(sizes.dwDefaultBitlen), log);
        json.updateInt("keySizes.maximumBitlen", int(sizes.dwMaximumBitlen), log);
        json.updateInt("keySizes.incrementalBitlen", int(sizes.dwIncrementalBitlen), log);
    }
    if (readNumber(u"Read Only Mode", "Unable to get CP_CARD_READ_ONLY")) json.updateBool("readOnly", number, log);
    constexpr const char* cacheModes[] = {nullptr, "global", "session", "none"};
    if (readNumber(u"Cache Mode", "Unable to get CP_CARD_CACHE_MODE"))
        if (const char* mode = wordOf(number, cacheModes, nullptr)) json.updateString("cacheMode", mode, log);
    if (readNumber(u"Supports Windows x.509 Enrollment", "Unable to get CP_SUPPORTS_WIN_X509_ENROLLMENT"))
        json.updateBool("supportsWinX509Enrollment", number, log);

    uint8_t bytes[512];
    uint32_t size = sizeof bytes;
    if (getProperty(u"Card Identifier", 0, bytes, size, "Unable to get CP_CARD_GUID", log)) {
        if (size == 16) {
            // The first three fields of a GUID are stored with their lowest byte first, but
            // written with the highest first. Bytes 33 22 11 00 55 44 77 66 become
            // 00112233-4455-6677, and the last eight keep their order.
            std::reverse(bytes, bytes + 4);
            std::swap(bytes[4], bytes[5]);
            std::swap(bytes[6], bytes[7]);
            std::string guid = lowerHexOf({bytes, size});
            // From back to front, so that a hyphen does not shift the places of those still to
            // come.
            for (const size_t at : {20, 16, 12, 8}) guid.insert(at, "-");
            json.updateString("guid", guid, log);
        } else {
            log.LogError("GUID is not 16 bytes");
            log.LogDataUint32("guidLen", size);
        }
    }
    // getProperty has replaced the size by that of the identifier, so the full room must be set
    // again.
    size = sizeof bytes;
    if (getProperty(u"Card Serial Number", 0, bytes, size, "Unable to get CP_CARD_SERIAL_NO.", log))
        json.updateString("serial", lowerHexOf({bytes, size}), log);
    else
        log.LogError("The serial number is an optional property not supported by all cards.");

    if (readNumber(u"PIN List", "Unable to get CP_CARD_LIST_PINS")) {
        const uint32_t pins = number;
        NameList(json, "pins", log).addPins(pins);
        // The result of reportPin is not looked at: a PIN that cannot be read does not keep the
        // others from being reported.
        for (uint32_t id = 1; id <= 7; ++id)
            if (pins >> id & 1) reportPin(id, json, log);
    }
    if (readNumber(u"Authenticated State", "Unable to get CP_CARD_AUTHENTICATED_STATE"))
        NameList(json, "authenticatedState", log).addPins(number);
    if (readNumber(u"Key Import Support", "Unable to get CP_KEY_IMPORT_SUPPORT"))
        NameList(json, "importSupport", log).addBits(number, importKinds);

    // The room is counted in UTF-16 units here but in bytes by the module: 512 units are 1024
    // bytes. A failure gives an empty list, so callers need no check.
    const auto readNames = [&](const char16_t* name, const char* failure, uint32_t flags, uint32_t units) {
        std::vector<char16_t> list(units);
        uint32_t room = units * sizeof list[0];
        if (!getProperty(name, flags, list.data(), room, failure, log)) return std::vector<std::string>();
        return namesIn(std::span(list).first(room / sizeof list[0]));
    };
    constexpr uint32_t symmetric = 1, asymmetric = 2;
    NameList algorithms(json, "algorithms", log);
    const auto first = readNames(u"Algorithms", "Unable to get CP_ENUM_ALGORITHMS.", symmetric, 512);
    for (const std::string& name : first) algorithms.add(name);
    // Both answers go into one array, which simply continues: after three names from the first,
    // the next new one becomes element 3. A name that the first answer had is not repeated.
    for (const std::string& name : readNames(u"Algorithms", "Unable to get CP_ENUM_ALGORITHMS.", asymmetric, 512))
        if (std::find(first.begin(), first.end(), name) == first.end()) algorithms.add(name);

    NameList paddings(json, "paddingSchemes", log);
    // Each question has its own table, so a bit is given a word only if it belongs to the kind
    // that was asked for.
    if (readNumber(u"Padding Schemes", "Unable to get CP_PADDING_SCHEMES", symmetric))
        paddings.addBits(number, symmetricPaddings);
    if (readNumber(u"Padding Schemes", "Unable to get CP_PADDING_SCHEMES", asymmetric))
        paddings.addBits(number, asymmetricPaddings);
    NameList modes(json, "chainingModes", log);
    for (const std::string& name : readNames(u"Chaining Modes", "Unable to get CP_CHAINING_MODES .", 0, 256))
        modes.add(name);
    return success;
}

}  // namespace quarvel
