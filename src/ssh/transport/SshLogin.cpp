/*
 * Runs the client's side of an SSH login up to passwords: it asks for the "ssh-userauth" service,
 * learns the accepted methods by a request of the method "none", then sends the password or turns
 * to the server's prompts. A public call starts with start(), because receive() reads through the
 * m_messages made there. receive() leaves the latest answer in m_answer, and
 * parseUserAuthFailure() turns a refusal there into m_refusal, from which the next method is
 * chosen. The result goes two ways: into failReason for the caller and into the log's JSON record.
 */
#include "ssh/transport/SshLogin.h"

#include <algorithm>

#include "core/Ascii.h"
#include "crypto/pk/SshWire.h"
#include "ssh/transport/SshMessages.h"

// The service, the methods that a server accepts, and passwords. Keys stand in SshKeyLogin.cpp, prompts in
// SshPromptLogin.cpp.

namespace quarvel {

// Answers

bool SshLogin::Refusal::allows(std::string_view method, bool anyCase) const {
    return std::ranges::any_of(
        methods, [&](const std::string& each) { return anyCase ? equalIgnoringCase(each, method) : each == method; });
}

std::string SshLogin::Refusal::list() const {
    std::string all;
    // A comma goes before each name but the first, so "publickey" and "password" give
    // "publickey,password". It relies on the parser dropping empty names, since an empty first one
    // would lose its comma.
    for (const std::string& each : methods) all.append(all.empty() ? "" : ",").append(each);
    return all;
}

// Clears the failReason that an earlier step may have left, and returns true so that callers can
// end with it.
bool SshLogin::succeed(const char* line, const char* why) {
    m_log.LogInfo(line);
    m_log.updateLastJsonData("authResult", "success");
    m_log.updateLastJsonData("authSuccessReason", why);
    failReason = noFailure;
    return true;
}

// For answers that the server did give. It fills the JSON record as well as failReason, while
// brokeOff() leaves "authResult" untouched.
bool SshLogin::refuse(int reason, const char* line, const char* why) {
    failReason = reason;
    m_log.updateLastJsonData("authResult", "failed");
    m_log.updateLastJsonData("authFailReason", why);
    return fail(m_log, line);
}

bool SshLogin::brokeOff(const char* line) {
    failReason = noAnswer;
    return fail(m_log, line);
}

bool SshLogin::send(TextView name, const DataBuffer& message) {
    SshPackets& packets = m_connection.packets();
    return packets.send(name, message.bytes(), packets.idleTimeoutMs, m_io, m_log);
}

// Banners may come at any time. A server takes its time with wrong passwords, so only the whole wait has an end.
uint8_t SshLogin::receive(TextView tag) {
    const SshPackets& packets = m_connection.packets();
    const uint32_t idleMs = packets.idleTimeoutMs, readMs = packets.readTimeoutMs;
    // With both limits set the smaller one counts. If one is 0 the other is taken: 30000 and 0
    // give 30000, where a plain minimum would give 0.
    const uint32_t waitMs = idleMs && readMs ? std::min(idleMs, readMs) : std::max(idleMs, readMs);
    while (m_messages->next(m_answer, waitMs, m_io, m_log)) {
        // An empty payload has the type 999999, which the cast cuts to 63. So it reaches the
        // callers as an unexpected message and not as 0, which means that nothing came.
        const uint8_t type = uint8_t(sshMessageType(m_answer));
        if (type != SshMessage::userauthBanner) {
            // Drops the list of the refusal before, so that a caller that cannot parse the new one
            // does not go on with old methods.
            if (type == SshMessage::userauthFailure) m_refusal = {};
            return type;
        }
        // The type was read from the first byte, so there is one to skip. A banner that cannot be
        // parsed is logged and the wait goes on, because it does not decide the login.
        ByteReader in(m_answer.bytes().subspan(1));
        if (!parseSshStringUtf8(in, banner)) m_log.LogError("Failed to parse the banner.");
    }
    m_io.logSocketResults(tag, m_log);
    return 0;
}

// Reads m_answer, so it must run before the next receive(). The methods are filled in last: after
// a false return the list is empty and allows() finds nothing.
bool SshLogin::parseUserAuthFailure() {
    m_refusal = {};
    ByteReader in(m_answer.bytes());
    uint8_t type;
    StringBuffer names;
    if (!parseSshByte(in, type) || type != SshMessage::userauthFailure)
        return fail(m_log, "Error parsing userauth failure (1)");
    if (!parseSshString(in, names)) return fail(m_log, "Error parsing userauth failure (2)");
    if (!parseSshBool(in, m_refusal.partialSuccess)) return fail(m_log, "Error parsing userauth failure (3)");
    for (std::string_view rest = names.view(); !rest.empty();) {
        // Without a further comma, end is the whole rest. "publickey,password" first gives 9
        // characters and drops 10, then gives 8 and drops 8, where the second minimum keeps the
        // count within the text. Empty names, as in "a,,b", are left out.
        const size_t end = std::min(rest.find(','), rest.size());
        if (end > 0) m_refusal.methods.emplace_back(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    SshSessionLog& sessionLog = m_connection.packets().sessionLog();
    sessionLog.event(m_refusal.partialSuccess ? "Partial success: 1" : "Partial success: 0");
    sessionLog.event("Auth list: " + m_refusal.list());
    return true;
}

// Expects the refusal to be in m_answer already. When it cannot be parsed, nothing of m_refusal is
// logged.
void SshLogin::userAuthNonSuccess() {
    if (!parseUserAuthFailure()) {
        m_log.LogError("Failed to parse failed userauth response.");
        return;
    }
    m_log.LogDataBool("partialSuccess", m_refusal.partialSuccess);
    m_log.LogData("authList", m_refusal.list());
}

// The service

DataBuffer SshLogin::beginRequest(const XString& user, TextView method) {
    // Packs the fields that requests of all methods begin with; the caller appends those of its
    // own method. "none" has no others, so askForMethods() sends this as it is.
    DataBuffer request;
    request.setSecure(true);
    request.appendChar(SshMessage::userauthRequest);
    packSshStringSb(user.getUtf8Sb(), request);
    // This is the service that shall run after the login, not the "ssh-userauth" that start() asks
    // for.
    packSshCString("ssh-connection", request);
    packSshCString(method, request);
    return request;
}

bool SshLogin::start() {
    LogContextExitor context(m_log, "requestUserAuthService");
    constexpr const char* service = "ssh-userauth";
    m_io.initFlags();
    // Set before anything is tried, so that the early returns below need not set it. An unexpected
    // answer to the service request is reported as noAnswer too.
    failReason = noAnswer;
    const SshPackets& packets = m_connection.packets();
    m_messages.reset();
    // emplace() returns the new object, and it is this object that is tested, not the optional.
    if (!m_messages.emplace(m_connection, packets.idleTimeoutMs, m_io, m_log)) return false;
    // The service need not be asked for again when an earlier attempt on the connection got it.
    if (m_messages->hasService()) {
        failReason = noFailure;
        return true;
    }
    DataBuffer request;
    request.appendChar(SshMessage::serviceRequest);
    packSshCString(service, request);
    m_log.LogData("svcName", service);
    if (!send("SERVICE_REQUEST", request)) {
        m_log.LogError("Error requesting service");
        return fail(m_log, "Failed to send ssh-userauth service request.");
    }
    m_log.LogInfo("SentServiceReq");
    const uint8_t type = receive("serviceAccept");
    if (type == 0) return fail(m_log, "Error reading service accept.");
    if (type != SshMessage::serviceAccept) {
        m_log.LogDataLong("msgType", type);
        return fail(m_log, "Unexpected response to ssh-userauth service request.");
    }
    m_log.LogInfo("ssh-userauth service accepted.");
    failReason = noFailure;
    // An assignment, not a comparison: it notes that the service is granted and returns true.
    return m_messages->hasService() = true;
}

// The methods

SshLogin::Offer SshLogin::askForMethods(const XString& user) {
    LogContextExitor context(m_log, "sendUserAuthQuery");
    // A server answers "none" with a refusal that lists its methods, or lets the user in at once.
    // On Offer::none failReason is already set here, so callers just return false.
    if (!send("USERAUTH_REQUEST (none)", beginRequest(user, "none"))) {
        brokeOff("Error requesting authentication methods");
        return Offer::none;
    }
    const uint8_t type = receive("userAuthResponse");
    if (type == 0) {
        brokeOff("Error reading userauth response.");
        return Offer::none;
    }
    if (type == SshMessage::userauthSuccess) {
        m_log.LogInfo("No authentication is necessary...");
        m_log.updateLastJsonData("authMethods.method[0]", "none");
        return Offer::open;
    }
    // The message is parsed only if it is a refusal. Another type and a refusal that cannot be
    // read both end as protocolError.
    if (type != SshMessage::userauthFailure || !parseUserAuthFailure()) {
        failReason = protocolError;
        m_log.LogError("Failed while requesting auth methods.");
        return Offer::none;
    }
    m_log.LogData("AuthMethods", m_refusal.list());
    for (size_t i = 0; i < m_refusal.methods.size(); ++i) {
        // The index must be set before each write, since the path names its place only as "[i]".
        m_log.setLastJsonI(int64_t(i));
        m_log.updateLastJsonData("authMethods.method[i]", m_refusal.methods[i]);
    }
    return Offer::methods;
}

bool SshLogin::getAuthMethods(StringBuffer& out) {
    LogContextExitor context(m_log, "getAuthMethods");
    out.clear();
    if (!start()) return false;
    const Offer offer = askForMethods("test");
    if (offer == Offer::methods) out.append(m_refusal.list());
    // A server that needs no login counts as success with an empty list; out was cleared at the
    // start, so a failure leaves it empty too.
    return offer != Offer::none;
}

// Passwords

// "|old|new|"
SshLogin::Passwords::Passwords(const XBurnAfterUsing& given) : now(given) {
    const std::string_view text = given.getUtf8Sb().view();
    // Anything but exactly three bars, two of them at the ends, is an ordinary password and stays
    // whole in now. So a password with bars inside is not split unless it has just this form.
    if (text.size() <= 4 || text.front() != '|' || text.back() != '|' || std::ranges::count(text, '|') != 3) return;
    const size_t middle = text.find('|', 1);
    changes = true;
    // In "|a|b|" the size is 5 and middle is 2, so next is 1 character from 3, "b", and now is 1
    // character from 1, "a". One half may be empty: "|ab||" gives an empty new password.
    next.setFromUtf8(text.substr(middle + 1, text.size() - middle - 2));
    now.setFromUtf8(text.substr(1, middle - 1));
}

bool SshLogin::sshAuthenticatePw(const XString& user, const XBurnAfterUsing& password) {
    LogContextExitor context(m_log, "sshAuthenticatePw");
    passwordChangeRequested = false;
    if (!start()) return false;
    const Offer offer = askForMethods(user);
    // Offer::open means the user is in without a password; for Offer::none the reason has been
    // set.
    if (offer != Offer::methods) return offer == Offer::open;
    const bool prompts = m_refusal.allows("keyboard-interactive");
    const Passwords passwords(password);
    // The password method goes first even if the server also takes prompts, which serve only where
    // it is missing from the list.
    if (m_refusal.allows("password")) return passwordAuth(user, passwords);
    if (!prompts)
        return refuse(methodNotAccepted, "No valid authentication methods found.", "No valid authentication methods");
    // This adds a line to the log and nothing else; the prompts are used with or without a
    // password.
    if (password.isEmpty()) m_log.LogInfo("Password is empty. Choosing keyboard-interactive login instead.");
    return keyboardInteractiveAuth(user, passwords);
}

// Old servers know no UTF-8.
bool SshLogin::passwordAuth(const XString& user, const Passwords& passwords) {
    constexpr const char* old = "windows-1252";
    Outcome outcome = tryPassword(user, passwords, "utf-8");
    DataBuffer ignored;
    ignored.setSecure(true);
    // Plain ASCII has the same bytes in both charsets, so a second try would only repeat the wrong
    // password. "ë" differs: C3 AB in UTF-8, EB in windows-1252. The conversions into ignored just
    // test that both texts can be written in the old charset.
    const bool differs = !user.is7bit() || !passwords.now.is7bit();
    if (outcome == Outcome::refused && !passwords.changes && differs && user.getConvertedByName(old, ignored) &&
        passwords.now.getConvertedByName(old, ignored)) {
        m_log.LogInfo("Retrying with ANSI login/password...");
        outcome = tryPassword(user, passwords, old);
    }
    // tryPassword() leaves failReason alone for a refusal, because a second try may follow. For
    // Outcome::over it has set the reason itself.
    if (outcome == Outcome::refused) failReason = refused;
    return outcome == Outcome::done;
}

SshLogin::Outcome SshLogin::tryPassword(const XString& user, const Passwords& passwords, TextView charset) {
    LogContextExitor context(m_log, "passwordAuth");
    m_log.updateLastJsonData("chosenAuthMethod", "password");
    DataBuffer request;
    request.setSecure(true);
    request.appendChar(SshMessage::userauthRequest);
    // beginRequest() does not fit here, as it packs the user's name in UTF-8 whatever the charset.
    packSshStringCharset(user, charset, request);
    packSshCString("ssh-connection", request);
    packSshCString("password", request);
    // The flag tells the server whether a new password follows the old one, so it must agree with
    // the field appended below.
    packSshBool(passwords.changes, request);
    packSshStringCharset(passwords.now, charset, request);
    if (passwords.changes) {
        m_log.LogInfo("Sending old and new passwords to both change the password and authenticate.");
        packSshStringCharset(passwords.next, charset, request);
    }
    if (!send("USERAUTH_REQUEST (password)", request)) return (brokeOff("Error sending login/password"), Outcome::over);
    m_log.LogInfo("Sent login/password");
    switch (receive("userauth_response")) {
        case 0:
            return (brokeOff("Error reading password userauth response."), Outcome::over);
        case SshMessage::userauthSuccess:
            succeed("Password authentication successful.", "Login and password are correct");
            return Outcome::done;
        case SshMessage::userauthPkOk:  // here it asks for another password
            refuse(passwordChangeWanted, "Password change request.", "Password change request");
            // Outcome::over and not refused, so that passwordAuth() does not send the password
            // again in the old charset.
            return Outcome::over;
        case SshMessage::userauthFailure:
            break;
        default:
            refuse(protocolError, "Password authentication failed.", "Protocol error");
            return Outcome::over;
    }
    // A refusal that cannot be parsed is still a refusal, and the second charset may be tried
    // after it.
    if (!parseUserAuthFailure()) return Outcome::refused;
    m_log.LogInfo("Authentication failed or partial success. (1)");
    m_log.LogDataBool("PartialSuccess1", m_refusal.partialSuccess);
    m_log.LogData("AuthList", m_refusal.list());
    // Copied because the followup may receive another refusal, which replaces m_refusal, while the
    // reason below is about the password.
    const bool partialSuccess = m_refusal.partialSuccess;
    // Done only when the log's options ask for it and the server still lists the method. If it
    // fails, the password's refusal is reported as usual.
    if (m_log.options().contains("KeyboardInteractiveFollowup") && m_refusal.allows("keyboard-interactive") &&
        keyboardInteractiveFollowup(user)) {
        succeed("Password authentication with keyboard-interactive followup successful.",
                "Login and password are correct");
        return Outcome::done;
    }
    {
        LogContextExitor important(m_log, "important");
        m_log.LogError("This is likely a simple invalid login and/or password error,");
        m_log.LogError("meaning your application did not send the correct login and/or password.");
    }
    // Written here without refuse(), which would also set failReason; passwordAuth() does that
    // once no further try is left.
    m_log.updateLastJsonData("authResult", "failed");
    m_log.updateLastJsonData("authFailReason", partialSuccess
                                                   ? "Login and password correct, but server requires different or "
                                                     "additional authentication, such as publickey."
                                                   : "Invalid login and/or password");
    return Outcome::refused;
}

// Prompts count as success too: the program answers them by continueKeyboardAuth.
bool SshLogin::keyboardInteractiveFollowup(const XString& user) {
    LogContextExitor context(m_log, "KeyboardInteractiveFollowup");
    if (!sendKeyboardRequest(user)) return fail(m_log, "Error sending keyboard-interactive");
    // The XML goes to the log only. After a true return tryPassword() reports success, though the
    // server may still be waiting for answers to its prompts.
    XString xml;
    const bool success = getKeyboardAuthResponse(xml);
    m_log.LogDataBool("getKeyboardAuthResponse_success", success);
    m_log.LogDataX("xs", xml);
    return success;
}

}  // namespace quarvel
