#include "http/engine/HttpLogin.h"

#include "core/Ascii.h"
#include "http/engine/HttpConnection.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpResult.h"
#include "net/logins/HttpDigest.h"
#include "net/logins/NtlmLogin.h"

namespace quarvel {
namespace {

// Each challenge with its parameters. One field may hold several, with commas between them as between parameters.
std::vector<std::string> challengesOf(const HttpResponseHeader& header) {
    std::vector<std::string> found;
    for (int i = 0; i < header.fields.getNumFields(); ++i) {
        const MimeField& field = *header.fields.getFieldAt(i);
        if (!field.nameEquals("WWW-Authenticate")) continue;
        ExtPtrArraySb parts;
        field.value().splitAndTrim(parts, ',', true, true);
        for (bool isFirst = true; auto& text : parts) {
            const size_t end = std::min(text->view().find_first_of(" ="), text->getSize());
            const bool isScheme = end > 0 && text->charAt(end) != '=';
            if (std::exchange(isFirst, false) || isScheme)
                found.emplace_back(text->view());
            else
                (found.back() += ", ") += text->view();
        }
    }
    return found;
}

std::vector<std::string> ofScheme(const std::vector<std::string>& challenges, std::string_view scheme) {
    std::vector<std::string> found;
    for (auto& challenge : challenges)
        if (equalIgnoringCase(std::string_view(challenge).substr(0, challenge.find(' ')), scheme))
            found.push_back(challenge);
    return found;
}

}  // namespace

void HttpLogin::passEnded(int status, HttpConnectionRc& connection) {
    if (!connection.authorization.beginsWithNoCase("NTLM")) return;
    connection.authorization.clear();
    if (m_state == State::done && status != 401) connection.isLoggedIn = true;
}

HttpLogin::Answer HttpLogin::computeAuthorization(const HttpResponseHeader& header, TextView verb, TextView target,
                                                  HttpConnectionRc& connection, const HttpControl& options,
                                                  ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "computeAuthorization");
    StringBuffer& answer = connection.authorization;
    answer.clear();
    answer.setSecure(true);
    XString password;
    options.getPassword(password, log);
    if (password.isEmpty() || !options.loginIsFor(connection.route().host)) return Answer::impossible;

    const auto challenges = challengesOf(header);
    if (auto digest = ofScheme(challenges, "Digest"); !digest.empty() && m_state == State::open) {
        if (monitor) monitor->progressInfo("HttpAuth", "Starting Digest Authentication");
        std::string all;
        for (auto& challenge : digest) all += (all.empty() ? "" : ", ") + challenge;
        m_state = State::done;
        return calcDigestAuthHeader({options.login, password, verb, target}, all, answer, log) ? Answer::ready
                                                                                               : Answer::impossible;
    }
    if (auto ntlm = ofScheme(challenges, "NTLM"); !ntlm.empty() && !options.login.isEmpty()) {
        NtlmLogin login(options.login, password, options.loginDomain);
        const std::string serverMessage = ntlm.front().substr(std::min<size_t>(5, ntlm.front().size()));
        answer.setString("NTLM ");
        const bool greeted = m_state == State::greeted;
        m_state = greeted ? State::done : State::greeted;
        if (greeted ? !serverMessage.empty() && login.genType3Base64(serverMessage, answer, log)
                    : login.genType1Base64(answer, log))
            return Answer::ready;
        answer.clear();
        return Answer::impossible;
    }
    if (!ofScheme(challenges, "Basic").empty() && !options.login.isEmpty() && m_state == State::open) {
        if (monitor) monitor->progressInfo("HttpAuth", "Server requests Basic Authentication");
        if (!connection.route().tls) return Answer::refused;
        basicAuthorization(options.login, password, answer);
        connection.isLoggedIn = true;
        m_state = State::done;
        return Answer::ready;
    }
    for (auto scheme : {"NTLM", "Negotiate", "Kerberos"})
        if (!ofScheme(challenges, scheme).empty()) {
            log.LogData("notSupported", scheme);
            return Answer::impossible;
        }
    log.LogError("No useful WWW-Authenticate response header was found.");
    return Answer::impossible;
}

}  // namespace quarvel
