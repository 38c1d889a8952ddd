#include "mail/imap/ImapSession.h"
#include "net/logins/NtlmLogin.h"
#include "net/logins/Sasl.h"
#include "net/logins/SecurityPackages.h"
#include "net/names/ServiceHosts.h"

namespace quarvel {

// What the server accepts is decided by the line with the command's tag alone. No secret reaches the log, the session
// log, the progress or the last command, nor does what a password could be guessed from.

bool _qvImap::login(const XString& user, const XBurnAfterUsing& password, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "loginX");
    if (log.isVerbose()) log.LogDataX("login", user);
    StringBuffer plainDomain, method;
    serviceHost(ServiceHost::imapPlainDomain, plainDomain);
    const bool hasPlainDomain = !plainDomain.isEmpty() &&
                                state.read([&](auto& all) { return all.connectedToHost.endsWithNoCase(plainDomain); });
    settings.change([&](ImapSettings& all) {
        if (hasPlainDomain && password.getUtf8Sb().containsAnyOf("\"\\") &&
            all.authMethod.equalsIgnoreCaseUtf8("LOGIN"))
            all.authMethod.setFromUtf8("PLAIN");
        method.setString(all.authMethod);
    });
    method.toUpperCase();
    state.change([](auto& all) {
        all.isAuthenticated = false;
        all.loggedInUser.clear();
    });
    if (method.equals("NONE")) {
        log.LogInfo("The app chose to bypass authentication...");
        log.LogInfo("(This means your app must've set the Imap.AuthMethod property equal to NONE)");
        state.change([](auto& all) { all.isAuthenticated = true; });
        return true;
    }
    const bool success = hasConnection(log) && loginBy(method, user, password, io, log);
    m_secrets.clear();
    if (!success) return false;
    state.change([&](auto& all) {
        all.loggedInUser.setString(user);
        all.isAuthenticated = true;
    });
    return true;
}

bool _qvImap::loginBy(TextView method, const XString& user, const XBurnAfterUsing& password, const SocketParams& io,
                      LogBase& log) {
    const std::string_view name = method;
    if (name == "CRAM-MD5") return loginCramMd5(user, password, io, log);
    if (name == "DIGEST-MD5") return loginDigestMd5(user, password, io, log);
    if (name == "PLAIN") return loginSaslPlain(user, password, io, log);
    if (name.find("OAUTH2") != name.npos) return loginXOAuth2(user, password, io, log);
    if (name == "NTLM") {
        if (!user.isEmpty() && !user.equalsIgnoreCaseUtf8("default")) return loginNtlm(user, password, io, log);
        if (QuarvelSSPI().getPackageIndex("NTLM") < 0) log.LogError("NTLM package not found.");
        log.LogInfo("Re-trying with LOGIN method...");
        const bool success = loginPlainly(user, password, io, log);
        if (success)
            log.LogInfo("LOGIN method successful.");
        else
            log.LogError("LOGIN method failed.");
        return success;
    }
    return loginPlainly(user, password, io, log);
}

bool _qvImap::loginPlainly(TextView user, TextView password, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "authenticateLogin");
    ImapCommand command("LOGIN");
    command.quoted(user).quoted(password, "<password>");
    return this->command(command, "imapLoginResponse", io, log);
}

bool _qvImap::authenticate(const ImapCommand& command, TextView mechanism, const Responder& respond,
                           const SocketParams& io, LogBase& log) {
    StringBuffer what("(Authenticating w/");
    what.append2(mechanism, ")");
    note(what);
    ImapResultSet answer;
    const auto failAt = [&](int step) {
        setLastResponse(answer);
        StringBuffer failure("Authenticating w/");
        failure.append2(mechanism, " FAILED (");
        failure.appendInt(step);
        failure.append(")");
        return failNoted(failure, log);
    };
    bool isAnswered = false;
    if (!sendCommand(command, answer, isAnswered, io, log)) return failAt(1);
    for (int challenges = 0;; ++challenges) {
        if (!receiveAnswer(answer, Until::continuation, io, log)) return failAt(2);
        if (answer.getTaggedLine()) {
            // Challenges tell people something where they say why a token is refused.
            if (!mechanism.view().ends_with("OAUTH2")) answer.lines.erase(answer.lines.begin(), answer.lines.end() - 1);
            setLastResponse(answer);
            if (answer.isOK(true, log)) return true;
            if (!challenges) {
                StringBuffer missing(mechanism);
                missing.append(" not implemented by this IMAP server.");
                log.LogError(missing);
            }
            logRefusal("authenticateResponse", log);
            return false;
        }
        std::string_view challenge = answer.lines.back().text.view().substr(1);
        challenge.remove_prefix(std::min(challenge.find_first_not_of(' '), challenge.size()));
        StringBuffer response;
        response.setSecure(true);
        const bool goesOn = challenges < 10 && respond(challenge, response);
        if (!goesOn) response.setString("*");  // takes the command back; the server then refuses it
        m_continuesRequest = false;
        if (goesOn) m_secrets.push_back(response);
        const TextView shown = response.isEmpty() ? "" : goesOn ? "(Sending the answer in Base64 encoding)" : "*";
        if (!m_talk->send(response, shown, io, log)) return failAt(3);
        if (goesOn) continue;
        if (!receiveAnswer(answer, Until::tagged, io, log)) return failAt(4);
        setLastResponse(answer);
        return false;
    }
}

static void toBase64(const StringBuffer& text, StringBuffer& out) {
    out.appendBase64(text.getString(), text.getSize());
}

static bool decodeChallenge(TextView challenge, DataBuffer& out, LogBase& log) {
    return StringBuffer(challenge).decodeBinary("base64", out, log);
}

bool _qvImap::loginCramMd5(TextView user, TextView password, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "authenticateCramMd5");
    const auto respond = [&](TextView challenge, StringBuffer& answer) {
        DataBuffer decoded;
        if (!decodeChallenge(challenge, decoded, log)) return false;
        StringBuffer text;
        cramMd5Response(user, password, decoded.text(), text);
        toBase64(text, answer);
        return true;
    };
    return authenticate(ImapCommand("AUTHENTICATE CRAM-MD5"), "CRAM-MD5", respond, io, log);
}

// The server has to prove that it knows the password too.
bool _qvImap::loginDigestMd5(TextView user, TextView password, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "authenticateDigestMd5");
    StringBuffer expected;
    bool isProven = false;
    const auto respond = [&](TextView challenge, StringBuffer& answer) {
        if (expected.isEmpty()) {
            StringBuffer text;
            DigestMd5Login login;
            login.userName = user;
            login.password = password;
            login.service = "imap";
            if (!digestMd5_calc(login, challenge, text, expected, log)) return false;
            toBase64(text, answer);
            m_hidesAnswer = true;
            return true;
        }
        DataBuffer decoded;
        StringBuffer proof;
        if (decodeChallenge(challenge, decoded, log)) {
            proof.append(decoded.text());
            proof.removeThroughSubstr("rspauth=", true);
            proof.trim();
        }
        isProven = proof.equals(expected);
        return isProven || fail(log, "The server does not know the password: its answer is wrong.");
    };
    const bool success = authenticate(ImapCommand("AUTHENTICATE DIGEST-MD5"), "DIGEST-MD5", respond, io, log);
    m_hidesAnswer = false;
    return success && (isProven || fail(log, "The server has not proven that it knows the password."));
}

bool _qvImap::loginNtlm(const XString& user, const XBurnAfterUsing& password, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "authenticateNTLM");
    NtlmLogin ntlm(user, password, settings.read([](auto& all) { return all.domain; }));
    const auto respond = [&, step = 0](TextView challenge, StringBuffer& answer) mutable {
        return step++ ? ntlm.genType3Base64(challenge, answer, log) : ntlm.genType1Base64(answer, log);
    };
    return authenticate(ImapCommand("AUTHENTICATE NTLM"), "NTLM", respond, io, log);
}

bool _qvImap::loginSaslPlain(TextView user, TextView password, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "authenticatePlain");
    const auto respond = [&](TextView, StringBuffer& answer) {
        StringBuffer text;
        text.setSecure(true);
        text.append(settings.read([](auto& all) { return all.authzId; }));
        text.appendChar(0);
        text.append(user);
        text.appendChar(0);
        text.append(password);
        toBase64(text, answer);
        return true;
    };
    return authenticate(ImapCommand("AUTHENTICATE PLAIN"), "PLAIN", respond, io, log);
}

// What the server says in a challenge is why it refuses; an empty line ends that.
bool _qvImap::loginXOAuth2(TextView user, TextView token, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "authenticateXOAuth2");
    StringBuffer text, encoded;
    text.setSecure(true);
    encoded.setSecure(true);
    text.append3("user=", user, "\001auth=");
    if (!token.view().starts_with("Bearer ")) text.append("Bearer ");
    text.append2(token, "\001\001");
    toBase64(text, encoded);
    const auto respond = [&](TextView challenge, StringBuffer&) {
        DataBuffer reason;
        if (decodeChallenge(challenge, reason, log)) log.LogData("reason", reason.text());
        return true;
    };
    ImapCommand command("AUTHENTICATE XOAUTH2");
    command.addSecret(encoded, "<base64_token>");
    return authenticate(command, "XOAUTH2", respond, io, log);
}

}  // namespace quarvel
