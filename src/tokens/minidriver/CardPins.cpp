/*
 * Logs in to a smart card by PIN, changes PINs and ends logins, through whichever PIN functions
 * the minidriver has. The caller's name for a PIN first becomes a number in cardPinId, where 0
 * means that no PIN fits. authenticatePin and multiPinAuthenticate take the lock and then go
 * through authenticate, which takes none itself. A login or a change of PIN gives 0 for success,
 * the number of attempts left after a wrong PIN, or one of pinWrong, pinBlocked and pinNotAsked.
 * Logins and deauthenticatePin share the flag m_pinAuthenticated.
 */
#include "json/api/JsonObject.h"
#include "tokens/minidriver/CardContext.h"

namespace quarvel {

namespace {

constexpr uint32_t userPin = 1, adminPin = 2;

int pinResult(uint32_t result, uint32_t attempts, LogBase& log) {
    if (result == CARD_PIN_BLOCKED) {
        log.LogError("PIN is already blocked because of too many incorrect attempts.");
        return CardContext::pinBlocked;
    }
    log.LogError("Incorrect PIN.");
    log.LogDataUint32("numAttemptsRemaining", attempts);
    // With 2 attempts left the caller gets 2. A count of 0xFFFFFFFF does not fit a positive int,
    // so it gives pinWrong.
    return attempts && attempts <= INT32_MAX ? int(attempts) : CardContext::pinWrong;  // 0 would be success
}
bool isPinResult(uint32_t result) { return result == CARD_WRONG_PIN || result == CARD_PIN_BLOCKED; }

}  // namespace

// Case and blanks around the name do not matter, and an empty name means the user's PIN. "admin"
// is looked for first, so a name with both words gives 2. "Role3" and "3" both give 3.
uint32_t cardPinId(TextView name, LogBase& log) {
    StringBuffer word(name);
    word.trim();
    word.toLowerCase();
    if (word.contains("admin")) return adminPin;
    if (word.isEmpty() || word.contains("user") || word.equals("0") || word.equals("1")) return userPin;
    for (uint32_t id = 3; id <= 7; ++id)
        if (word.equals(cardPinRole(id)) || word.equals(std::to_string(id))) return id;
    // Without the name: it may be a PIN that went to the wrong argument.
    log.LogError("Cards have the PINs \"user\", \"admin\", and \"role3\" to \"role7\".");
    return 0;
}

std::string cardPinRole(uint32_t pinId) {
    return pinId == userPin ? "user" : pinId == adminPin ? "admin" : "role" + std::to_string(pinId);
}

int CardContext::authenticate(uint32_t pinId, std::span<const uint8_t> pin, LogBase& log) {
    // cardPinId has already logged why there is no number.
    if (!pinId) return pinNotAsked;
    LogContextExitor context(log, "pinAuthenticate");
    logCard(log);
    if (!m_data.pfnCardAuthenticateEx && !m_data.pfnCardAuthenticatePin) return (failWithoutContext(log), pinNotAsked);
    // The older function knows two roles only. Without this check PIN 3 would be sent as u"user"
    // and could cost the user's PIN an attempt.
    if (!m_data.pfnCardAuthenticateEx && pinId > adminPin) return (fail(log, "No such PIN."), pinNotAsked);
    uint32_t attempts = 0;
    const auto size = uint32_t(pin.size());
    const uint32_t result =
        m_data.pfnCardAuthenticateEx
            ? call(m_data.pfnCardAuthenticateEx, pinId, 0u, pin.data(), size, nullptr, nullptr, &attempts)
            : call(m_data.pfnCardAuthenticatePin, pinId == adminPin ? u"admin" : u"user", pin.data(), size, &attempts);
    // There is one flag for the whole card: a failed login with one PIN clears it even if another
    // PIN was accepted before.
    m_pinAuthenticated = !result;
    if (!result) return 0;
    if (isPinResult(result)) return pinResult(result, attempts, log);
    failed(result, log);
    return pinNotAsked;
}

int CardContext::authenticatePin(TextView pinId, std::span<const uint8_t> pin, LogBase& log) {
    CritSecExitor lock(this);
    return authenticate(cardPinId(pinId, log), pin, log);
}

int CardContext::changePin(TextView pinId, std::span<const uint8_t> pin, std::span<const uint8_t> newPin,
                           LogBase& log) {
    CritSecExitor lock(this);
    if (!m_data.pfnCardChangeAuthenticatorEx) return (failWithoutContext(log), pinNotAsked);
    constexpr uint32_t change = 2;
    const uint32_t id = cardPinId(pinId, log);
    if (!id) return pinNotAsked;
    uint32_t attempts = 0;
    // The same number goes in twice, as the PIN that permits the change and as the one that is
    // changed. That is what the flag 2 demands.
    const uint32_t result = call(m_data.pfnCardChangeAuthenticatorEx, change, id, pin.data(), uint32_t(pin.size()), id,
                                 newPin.data(), uint32_t(newPin.size()), 0u, &attempts);
    if (!result) return 0;
    if (isPinResult(result)) return pinResult(result, attempts, log);
    failed(result, log);
    return pinNotAsked;
}

bool CardContext::deauthenticatePin(TextView pinId, LogBase& log) {
    CritSecExitor lock(this);
    if (!m_data.pfnCardDeauthenticateEx) return failWithoutContext(log);
    const uint32_t id = cardPinId(pinId, log);
    if (!id) return false;
    // The function takes a set of PINs, not a number: PIN 1 becomes 2, and PIN 3 becomes 8.
    const uint32_t result = call(m_data.pfnCardDeauthenticateEx, 1u << id, 0u);
    if (result) return failed(result, log);
    m_pinAuthenticated = false;
    return true;
}

bool CardContext::mustLoginEveryTime(LogBase& log) const {
    return log.hasOption("CardLoginEveryTime") || m_cardName.beginsWithUtf8("IDPrime MD", false);
}

bool CardContext::multiPinAuthenticate(const XString& pins, LogBase& log) {
    CritSecExitor lock(this);
    const auto bytes = [](const XString& text) {
        return std::span(reinterpret_cast<const uint8_t*>(text.getUtf8()), text.getSizeUtf8());
    };
    StringBuffer text;
    text.setSecure(true);
    text.append(pins);
    text.trim();
    // The trimmed copy only serves to recognise and parse JSON. A plain PIN goes to the card as it
    // was given, blanks included.
    if (!text.beginsWith("{")) return authenticate(userPin, bytes(pins), log) == 0;

    LogContextExitor context(log, "multiPinAuthenticate");
    const auto json = makeRef<ClsJsonObject>();
    LogNull quiet;  // the log has no PINs
    if (!json->loadJson(text, quiet)) return fail(log, "The PINs are no JSON object.");
    for (int i = 0; i < json->get_Size(); ++i) {
        XString role;
        XBurnAfterUsing pin;
        json->NameAt(i, role);
        json->memberValueText(i, pin.getUtf8SbRw());
        log.LogDataX("role", role);
        // Roles are tried in the order of the JSON object, and the first failure ends the loop.
        // With {"user": …, "role3": …} a wrong second PIN gives false, but the login of the user
        // is not undone.
        if (authenticate(cardPinId(role, log), bytes(pin), log) != 0)
            return fail(log, "PIN authentication failed for the role.");
        log.LogInfo("PIN authentication succeeded for the role.");
    }
    return true;
}

}  // namespace quarvel
