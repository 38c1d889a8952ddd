// Logins in which the server asks what it likes (keyboard-interactive).

#include "core/Format.h"
#include "crypto/pk/SshWire.h"
#include "ssh/transport/SshLogin.h"
#include "ssh/transport/SshMessages.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

constexpr uint32_t mostPrompts = 1000;
constexpr int mostRounds = 20;  // that are answered without the program

bool asksForNewPassword(const StringBuffer& text) {
    return text.containsNoCase("new password") || text.containsNoCase("Password change requested");
}

}  // namespace

struct SshLogin::Prompts {
    std::vector<StringBuffer> texts;
};

bool SshLogin::sendKeyboardRequest(const XString& user) {
    DataBuffer request = beginRequest(user, "keyboard-interactive");
    packSshCString("", request);  // language
    packSshCString("", request);  // the server chooses how
    if (!send("USERAUTH_REQUEST (keyboard-interactive)", request)) return false;
    m_log.LogInfo("Sent keyboard-interactive request");
    return true;
}

bool SshLogin::sendAnswers(const std::vector<XBurnAfterUsing>& answers) {
    DataBuffer message;
    message.setSecure(true);
    message.appendChar(SshMessage::userauthInfoResponse);
    packSshUint32(uint32_t(answers.size()), message);
    for (const XBurnAfterUsing& answer : answers) packSshStringSb(answer.getUtf8Sb(), message);
    return send("USERAUTH_INFO_RESPONSE", message);
}

// Answered by the password

bool SshLogin::parseUserAuthInfoRequest(Prompts& prompts) {
    LogContextExitor context(m_log, "userAuthInfoRequest");
    prompts.texts.clear();
    ByteReader in(m_answer.bytes());
    StringBuffer name, instruction, language;
    uint8_t type;
    uint32_t count;
    const auto failed = [&](int step) {
        return fail(m_log, "Error parsing userauth info request (" + std::to_string(step) + ")");
    };
    if (!parseSshByte(in, type) || type != SshMessage::userauthPkOk) return failed(1);
    if (!parseSshString(in, name)) return failed(2);
    if (!parseSshString(in, instruction)) return failed(3);
    if (!parseSshString(in, language)) return failed(4);
    if (!parseSshUint32(in, count) || count > mostPrompts) return failed(5);
    m_log.LogDataSb("name", name);
    m_log.LogDataSb("instruction", instruction);
    m_log.LogDataSb("language", language);
    m_log.LogDataUint32("numPrompts", count);
    passwordChangeRequested |= instruction.containsNoCase("expired") || instruction.containsNoCase("new password");
    for (uint32_t i = 0; i < count; ++i) {
        StringBuffer& text = prompts.texts.emplace_back();
        bool echo;
        if (!parseSshString(in, text)) return failed(6);
        if (!parseSshBool(in, echo)) return failed(7);
        m_log.LogDataSb("prompt", text);
        m_log.LogDataBool("echo", echo);
        passwordChangeRequested |= asksForNewPassword(text);
    }
    return true;
}

bool SshLogin::keyboardInteractiveAuth(const XString& user, const Passwords& passwords) {
    LogContextExitor context(m_log, "keyboardInteractiveAuth");
    m_log.updateLastJsonData("chosenAuthMethod", "keyboard-interactive");
    if (!sendKeyboardRequest(user)) return brokeOff("Error sending keyboard-interactive");
    Prompts prompts;
    switch (receive("userAuthResponse")) {
        case 0:
            return brokeOff("Error reading keyboard-interactive userauth response.");
        case SshMessage::userauthSuccess:
            return succeed("No password required for this user.", "No password required");
        case SshMessage::userauthFailure:
            userAuthNonSuccess();
            return refuse(refused, "keyboard-interactive authentication failed...", "Incorrect password");
        case SshMessage::userauthPkOk:  // here it asks
            if (parseUserAuthInfoRequest(prompts)) return answerPrompts(passwords, prompts);
            return refuse(protocolError, "keyboard-interactive authentication failed (B)", "Protocol error");
        default:
            return refuse(protocolError, "Password authentication failed.", "Protocol error");
    }
}

bool SshLogin::answerPrompts(const Passwords& passwords, Prompts& prompts) {
    for (int round = 0; round < mostRounds; ++round) {
        std::vector<XBurnAfterUsing> answers;
        for (const StringBuffer& prompt : prompts.texts) {
            const bool wantsNew =
                passwords.changes && prompt.containsNoCase("new password") && !prompt.containsNoCase("old password");
            m_log.LogInfo(!passwords.changes ? "Sending password..."
                          : wantsNew         ? "Sending NEW password..."
                                             : "Sending OLD password...");
            answers.push_back(wantsNew ? passwords.next : passwords.now);
        }
        if (!sendAnswers(answers)) return brokeOff("Error sending keyboard-interactive response");
        m_log.LogInfo("Sent keyboard-interactive response.");
        const uint8_t type = receive("userAuthResponse");
        if (type == 0) return brokeOff("Error reading keyboard interactive userauth response.");
        if (type == SshMessage::userauthSuccess)
            return succeed("keyboard-interactive authentication successful.", "Login and password are correct");
        if (type == SshMessage::userauthPkOk && parseUserAuthInfoRequest(prompts)) continue;
        if (type == SshMessage::userauthFailure) userAuthNonSuccess();
        break;
    }
    return refuse(refused, "keyboard-interactive authentication failed (A)", "Incorrect password");
}

// Answered by the program

bool SshLogin::startKeyboardAuth(const XString& user, XString& xml) {
    LogContextExitor context(m_log, "startKeyboardAuth");
    xml.clear();
    if (!start()) {
        xml.setFromUtf8("<error>USERAUTH Service failure</error>");
        return false;
    }
    if (sendKeyboardRequest(user)) return getKeyboardAuthResponse(xml);
    xml.setFromUtf8("<error>Error sending request</error>");
    return brokeOff("Error sending keyboard-interactive");
}

// The response is XML with an element for each answer, or else the only answer. No log shows it.
static bool readAnswers(const XBurnAfterUsing& response, std::vector<XBurnAfterUsing>& answers, LogBase& log) {
    if (!response.getUtf8Sb().contains("<response")) return (answers.push_back(response), true);
    const Ref<ClsXml> xml = makeRef<ClsXml>();
    LogNull quiet;
    if (!xml->loadXmlSb(response.getUtf8Sb(), false, quiet)) return fail(log, "badResponseXml");
    const int count = xml->get_NumChildren();
    for (int i = 1; i <= count; ++i) {
        StringBuffer answer;
        answer.setSecure(true);
        if (!xml->getChildContentUtf8("response" + std::to_string(i), answer, false))
            return fail(log, "invalidResponseXml");
        answers.emplace_back().setFromUtf8(answer);
    }
    return true;
}

bool SshLogin::continueKeyboardAuth(const XBurnAfterUsing& response, XString& xml) {
    LogContextExitor context(m_log, "continueKeyboardAuth");
    xml.clear();
    std::vector<XBurnAfterUsing> answers;
    if (!readAnswers(response, answers, m_log)) return false;
    m_io.initFlags();
    m_messages.reset();
    if (!m_messages.emplace(m_connection, m_connection.packets().idleTimeoutMs, m_io, m_log)) return false;
    if (!sendAnswers(answers)) return brokeOff("Error sending keyboard-interactive response");
    m_log.LogInfo("Sent keyboard-interactive response.");
    return getKeyboardAuthResponse(xml);
}

bool SshLogin::getKeyboardAuthResponse(XString& xml) {
    for (bool repeated = false;; repeated = true) {
        xml.clear();
        const uint8_t type = receive("userAuthResponse");
        if (type == SshMessage::userauthSuccess) {
            xml.setFromUtf8("<success>USERAUTH success</success>");
            return true;
        }
        if (type == SshMessage::userauthFailure) {
            userAuthNonSuccess();
            failReason = refused;
            xml.setFromUtf8("<error>USERAUTH failure</error>");
            return false;
        }
        if (type == SshMessage::userauthPkOk) {
            LogContextExitor context(m_log, "userAuthInfoRequest");
            uint32_t count;
            if (!infoRequestToXml(xml, count)) {
                failReason = protocolError;
                xml.setFromUtf8("<error>Unable to parse info request</error>");
                return false;
            }
            if (count > 0 || repeated) return true;
            // Only a remark: the server goes on when it is answered.
            if (!sendAnswers({})) return brokeOff("Error sending final 0-count keyboard-interactive response");
            m_log.LogInfo("Sent final keyboard-interactive response.");
            continue;
        }
        uint32_t code;
        StringBuffer reason;
        const bool disconnected = m_connection.packets().getDisconnect(code, reason);
        if (type != 0) {
            failReason = protocolError;
            xml.setFromUtf8("<error>errmsg</error>");
            return fail(m_log, disconnected ? "Disconnected from SSH server." : "Unknown failure");
        }
        if (!disconnected || reason.isEmpty()) reason.setString("Error reading response");
        StringBuffer text("<error>");
        reason.encodeXmlSpecialKeepEntities();
        text.append2(reason, "</error>");
        xml.setFromUtf8(text);
        return brokeOff("Error reading keyboard auth response.");
    }
}

bool SshLogin::infoRequestToXml(XString& xml, uint32_t& count) {
    ByteReader in(m_answer.bytes());
    StringBuffer name, instruction, language, prompt, out;
    uint8_t type;
    const auto failed = [&](char step) {
        return fail(m_log, std::string("Error parsing userauth info request (") + step + ")");
    };
    const auto escaped = [](StringBuffer& text) -> const StringBuffer& {
        text.encodeXmlSpecialKeepEntities();
        return text;
    };
    if (!parseSshByte(in, type) || type != SshMessage::userauthPkOk) return failed('a');
    if (!parseSshString(in, name)) return failed('b');
    if (!parseSshString(in, instruction)) return failed('c');
    if (!parseSshString(in, language)) return failed('d');
    if (!parseSshUint32(in, count) || count > mostPrompts) return failed('e');
    m_log.LogDataSb("name", name);
    m_log.LogDataSb("instruction", instruction);
    m_log.LogDataSb("language", language);
    m_log.LogDataUint32("numPrompts", count);
    formatToSb(out, "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<infoRequest numPrompts=\"%d\">\r\n", count);
    out.append3("\t<name>", escaped(name), "\t</name>\r\n");
    out.append3("\t<instruction>", escaped(instruction), "\t</instruction>\r\n");
    for (uint32_t i = 1; i <= count; ++i) {
        bool echo;
        prompt.clear();
        if (!parseSshString(in, prompt)) return failed('f');
        if (!parseSshBool(in, echo)) return failed('g');
        m_log.LogDataSb("prompt", prompt);
        m_log.LogDataBool("echo", echo);
        formatToSb(out, "\t<prompt%d echo=\"%d\">", i, echo ? 1 : 0);
        out.append(escaped(prompt));
        formatToSb(out, "</prompt%d>\r\n", i);
    }
    out.append("</infoRequest>\r\n");
    xml.setFromUtf8(out);
    return true;
}

}  // namespace quarvel
