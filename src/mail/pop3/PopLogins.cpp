// Logging in (RFC 1939, 5034): which way, and what is said on it. No log shows a secret, nor what one could be guessed
// from.

#include "core/AccountingPause.h"
#include "crypto/hash/Md5.h"
#include "mail/pop3/PopSession.h"
#include "net/logins/NtlmLogin.h"
#include "net/names/ServiceHosts.h"

namespace quarvel {

// Logs a connected session in by NTLM, XOAUTH2 or user name and password, the last of which turns
// to APOP when the greeting and the settings allow it. authenticate picks the way, partly from the
// greeting that startSession stored, and sets the login state and the session count only on
// success. The ways send their lines through ask or send and judge what arrives in m_reply, which
// stays readable after a failure. A line with a secret goes out together with a masked form for
// the logs and a note for the traffic file.
static constexpr const char* passwordNote = "\r\n(sending password...)\r\n";

bool Pop3::authenticate(const SocketParams& io, LogBase& log) {
    m_isLoggedIn = false;
    // Numbers, sizes and marks belong to one session, so nothing learned before this login may
    // stay.
    m_mailbox = {};
    m_talk.setTimeoutMs(settings.idleTimeoutMs);
    settings.username.trim2();
    m_username = settings.username;
    LogContextExitor context(log, "Pop3Authenticate");
    log.LogDataX("username", settings.username);
    log.LogDataLong("popSPA", settings.spa);
    const AccountingPause pause(io.monitor());
    // The greeting or an older reply must not remain here: after a failure that brings no reply,
    // the test for "requires SSL" below and the one in openSession would read it.
    m_reply.clear();
    if (!isConnected()) return fail(log, "no connection.");

    bool success;
    if (settings.spa) {
        success = authNtlm(io, log);
    } else if (!settings.accessToken.isEmpty() && !settings.username.isEmpty()) {
        log.LogDataSb("greeting", m_greeting);
        const bool inTwoSteps = m_greeting.contains("Microsoft Exchange") || m_greeting.contains("Exchange POP");
        success = authXoauth2(inTwoSteps, io, log);
    } else {
        success = loginUserPass(io, log);
        StringBuffer service;
        serviceHost(ServiceHost::popHintHost, service);
        if (!success && settings.host.equalsNoCase(service)) {
            log.LogInfo("Check to see if captcha is unlocked on your GMail account.");
            log.LogInfo("The account may also want an app password, or a login with OAuth 2.0.");
        }
    }
    if (!success)
        return fail(log, m_reply.containsNoCase("requires SSL") ? "POP3 authentication requires SSL/TLS"
                                                                : "POP3 authentication failed");
    log.LogInfo("POP3 authentication success");
    ++m_sessionId;
    return m_isLoggedIn = true;
}

bool Pop3::loginUserPass(const SocketParams& io, LogBase& log) {
    XBurnAfterUsing password;
    settings.password.get(password);
    if (settings.username.isEmpty() || password.isEmpty()) {
        log.LogError("Cannot login - username and/or password missing");
        log.LogDataX("username", settings.username);
        return false;
    }
    StringBuffer timeStamp;
    // A server that offers APOP puts a time stamp such as <12.34@host> into its greeting; the @
    // tells it from other text in angle brackets.
    m_greeting.getBetweenMarkers("<", ">", true, timeStamp);
    if (timeStamp.containsChar('@')) {
        log.LogInfo("APOP is supported.");
        // A refused APOP ends the login here; USER and PASS are not tried after it.
        if (settings.useApop) return loginApop(timeStamp, password, io, log);
    }
    StringBuffer line("USER ");
    line.append(settings.username);
    if (!ask(line, io, log)) {
        if (!m_reply.isEmpty()) log.LogDataSb("USER_response", m_reply);
        return false;
    }
    // Comes before the password is appended, so that the buffer is already marked when the secret
    // enters it.
    line.setSecure(true);
    line.setString("PASS ");
    line.append(password);
    if (ask(line, "PASS ****", passwordNote, io, log)) return true;
    if (!m_reply.isEmpty()) log.LogDataSb("PASS_response", m_reply);
    return false;
}

// Sends the MD5 digest of time stamp and password, in that order, as 32 hex digits, so the
// password itself stays off the line.
bool Pop3::loginApop(TextView timeStamp, TextView password, const SocketParams& io, LogBase& log) {
    log.LogInfo("Using APOP authentication.");
    StringBuffer shown("APOP "), line;
    shown.append2(settings.username, " ");
    uint8_t digest[16];
    _qvMd5 md5;
    md5.update(timeStamp.data(), timeStamp.size());
    md5.update(password.data(), password.size());
    md5.final(digest);
    // Copied before the stars are added: for the user joe the line sent is "APOP joe " and the
    // digest, the line shown "APOP joe ****".
    line.append(shown);
    _qvMd5::toHexLower(digest, sizeof digest, line);
    shown.append("****");
    return ask(line, shown, passwordNote, io, log);
}

bool Pop3::authNtlm(const SocketParams& io, LogBase& log) {
    XBurnAfterUsing password;
    settings.password.get(password);
    NtlmLogin ntlm(settings.username, password, XString());
    if (!ask("AUTH NTLM", io, log)) return fail(log, "Failed to get AUTH NTLM response");
    StringBuffer hello, proof;
    if (!ntlm.genType1Base64(hello, log) || !send(hello, hello, nullptr, io, log)) return false;
    // Read without receiveReply, which takes "+ " only when nothing follows it and would refuse
    // the challenge.
    if (!m_talk.receiveLine(m_reply, io, log)) return fail(log, "Failed to get NTLM Type1 response");
    if (!m_reply.beginsWith("+ ")) return fail(log, "Bad NTLM Type1 response");
    StringBuffer challenge(m_reply.view().substr(2));
    challenge.trim();
    if (!ntlm.genType3Base64(challenge, proof, log)) {
        (void)ask("*", io, log);  // ends the exchange
        return false;
    }
    if (!ask(proof, "****", passwordNote, io, log)) return fail(log, "Failed to get NTLM Type3 response");
    log.LogInfo("NTLM authentication succeeded.");
    return true;
}

bool Pop3::authXoauth2(bool inTwoSteps, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, inTwoSteps ? "pop_office365_xoauth2" : "pop_xoauth2");
    XBurnAfterUsing token;
    settings.accessToken.get(token);
    StringBuffer message, line;
    message.setSecure(true);
    // For the user joe and the token abc the text is "user=joe", a byte 1, "auth=Bearer abc" and
    // two more bytes 1.
    message.append3("user=", settings.username, "\x01");
    message.append3("auth=", token.beginsWithUtf8("Bearer ", false) ? "" : "Bearer ", token);
    message.append("\x01\x01");
    line.setSecure(true);
    if (!inTwoSteps) line.append("AUTH XOAUTH2 ");
    line.appendBase64(message.getString(), message.getSize());
    StringBuffer shown(inTwoSteps ? "" : "AUTH XOAUTH2 ");
    shown.append("<base64 string in XOAUTH2 format>");
    const char* note = inTwoSteps ? "\r\n(sending XOAUTH2 base64...)\r\n" : passwordNote;

    // In two steps the command goes alone, and the token follows once the server has answered with
    // "+OK" or a bare "+ ".
    bool success = !inTwoSteps || ask("AUTH XOAUTH2", io, log);
    if (success) {
        success = send(line, shown, note, io, log) && m_talk.receiveLine(m_reply, io, log);
        // The server tells why it refuses, and waits for an answer before it does.
        if (success && m_reply.beginsWith("+ "))
            success = send("", "", nullptr, io, log) && m_talk.receiveLine(m_reply, io, log);
        success = success && m_reply.beginsWith("+OK");
    }
    if (!success && !m_reply.isEmpty()) log.LogDataSb("AUTH_XOAUTH2_response", m_reply);
    return success;
}

}  // namespace quarvel
