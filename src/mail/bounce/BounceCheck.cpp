#include "mail/bounce/BounceCheck.h"

#include <algorithm>
#include <cstring>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Wildcard.h"
#include "header/MimeHeader.h"
#include "net/names/ServiceHosts.h"

namespace quarvel {

namespace {

constexpr std::string_view blanks = " \t\r\n";

bool has(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }
// Texts may be long: goes from one first letter, small or capital, to the next.
bool hasNoCase(std::string_view text, std::string_view part) {
    const char small = part[0] >= 'A' && part[0] <= 'Z' ? char(part[0] + 32) : part[0];
    const char capital = small >= 'a' && small <= 'z' ? char(small - 32) : small;
    size_t nextSmall = text.find(small), nextCapital = text.find(capital);
    for (;;) {
        const size_t at = std::min(nextSmall, nextCapital);
        if (at == text.npos || text.size() - at < part.size()) return false;
        if (equalIgnoringCase(text.substr(at, part.size()), part)) return true;
        if (at == nextSmall) nextSmall = text.find(small, at + 1);
        if (at == nextCapital) nextCapital = text.find(capital, at + 1);
    }
}
bool beginsNoCase(std::string_view text, std::string_view part) {
    return text.size() >= part.size() && equalIgnoringCase(text.substr(0, part.size()), part);
}

std::string trimmed(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return std::string(text.substr(0, text.find_last_not_of(blanks) + 1));
}
void replaceAll(std::string& text, std::string_view what, std::string_view by) {
    for (size_t at = 0; (at = text.find(what, at)) != text.npos; at += by.size()) text.replace(at, what.size(), by);
}
void removeAll(std::string& text, std::string_view characters) {
    std::erase_if(text, [&](char c) { return has(characters, {&c, 1}); });
}

std::string configured(ServiceHost which) {
    StringBuffer text;
    serviceHost(which, text);
    return std::string(text.view());
}

// A pattern without a "*" fits what begins so.
bool fits(std::string_view text, std::string_view pattern, bool prefixHasCase) {
    if (has(pattern, "*")) return matchesWildcard(text, pattern, false);
    return prefixHasCase ? text.starts_with(pattern) : beginsNoCase(text, pattern);
}

}  // namespace

const char* BounceCheck::describe(int type) {
    static constexpr const char* texts[] = {"Not a bounce.",
                                            "Hard bounce",
                                            "Soft bounce",
                                            "General bounce, email address not available",
                                            "General bounce, email address is available",
                                            "Sender blocked",
                                            "Auto-reply or out-of-office",
                                            "Transient status message",
                                            "Subscribe request",
                                            "Unsubscribe request",
                                            "Virus notification",
                                            "Suspected bounce.",
                                            "Challenge/response",
                                            "Address change notification",
                                            "DSN relay success notification",
                                            "Abuse/fraud feedback report"};
    return type >= 0 && size_t(type) < std::size(texts) ? texts[type] : "Undefined";
}

int BounceCheck::decided(int type, const char* rule) {
    m_log.LogInfo(std::string("Bounce type ") + rule);
    return type;
}

int BounceCheck::matched(int type, const char* rule, const char* phrase) {
    m_log.LogData("matchedIndicator", phrase);
    return decided(type, rule);
}

// What the mail says

std::string BounceCheck::field(const char* name) const {
    StringBuffer value;
    m_mail.getHeaderField(name, value);
    return std::string(value.view());
}

std::string BounceCheck::fromField() const { return m_fromAddress; }

std::string BounceCheck::bodyOf(const MimeMessage2& part) const { return std::string(part.getBodyDb().text()); }

std::string BounceCheck::collectData() {
    MimeMessage2& root = m_mail.root();
    const MimeMessage2* const first = root.getPart(0);
    std::string data = bodyOf(first ? *first : root);
    const MimeMessage2* const second = root.getPart(1);
    const auto appendSecond = [&] {
        if (const std::string body = bodyOf(*second); body != data) data.append("\r\n").append(body);
    };
    const std::string_view type = root.getContentType().view();
    if (second && type == "multipart/report") {
        appendSecond();
    } else if (second && (type == "multipart/mixed" || type == "multipart/x-mixed-replace")) {
        const std::string_view secondType = second->getContentType().view();
        const bool isMessage = hasNoCase(secondType, "rfc822");
        if (isMessage && hasNoCase(bodyOf(*second), "Content-Transfer-Encoding: base64"))
            data += m_plainText;
        else if (isMessage || secondType == "text/plain")
            appendSecond();
    }
    XString status;
    if (data.empty() && getDeliveryStatusText(root, status, m_log)) data = status.view();
    return data.empty() ? m_plainText : data;
}

void BounceCheck::prepare() {
    m_subject = field("Subject");
    for (const char* mark : {"Possible Spam :", "SPAM-LOW:", "SPAM >"})
        if (const size_t at = m_subject.find(mark); at != m_subject.npos) m_subject.erase(at, strlen(mark));
    m_subject = trimmed(m_subject);
    StringBuffer text;
    m_mail.getFromAddress(text);
    m_fromAddress = text.view();
    m_mail.getFromName(text, m_log);
    m_fromName = text.view();
    text.clear();
    getPlainTextBody(m_mail.root(), text, m_log);
    m_plainText = text.view();

    const MimeMessage2& root = m_mail.root();
    const MimeMessage2* const first = root.getPart(0);
    m_isReport = root.getContentType().view() == "multipart/report";
    if (!m_isReport && root.isMultipartMixed() && first && first->getContentType().view() == "multipart/report") {
        m_isReport = true;
        m_log.LogInfo("Found multipart/mixed --> multipart/report");
    }
    m_data = FoundPhrases(collectData());
    m_log.LogData("subject", m_subject);
    m_log.LogData("fromAddr", m_fromAddress);
    m_log.LogData("fromName", m_fromName);
}

// Reports may have the header of the message that they are about.
std::string BounceCheck::firstRecipientOfHeaders() {
    std::vector<const MimeMessage2*> waiting{&m_mail.root()};
    for (size_t i = 0; i < waiting.size(); ++i) {
        if (hasNoCase(waiting[i]->getContentType().view(), "text/rfc822-headers")) {
            MimeHeader header;
            StringBuffer to;
            header.loadMimeHeaderText(bodyOf(*waiting[i]), nullptr, 0, "", m_log);
            header.getMimeFieldUtf8("To", to);
            std::string found(to.view());
            if (const size_t at = found.find('<'); at != found.npos)
                found = found.substr(at + 1, found.find('>', at) - at - 1);
            return trimmed(found);
        }
        for (int part = 0; part < waiting[i]->getNumParts(); ++part) waiting.push_back(waiting[i]->getPart(part));
    }
    return {};
}

// The road through the rules

int BounceCheck::checkEmail() {
    address.clear();
    prepare();
    int type;
    {
        LogContextExitor context(m_log, "checkEmailInner");
        type = check();
    }
    m_log.LogDataLong("bounceType", type);

    if (address.size() > 300 && has(address, "vFileStorage")) address.clear();
    if (address.starts_with('<')) removeAll(address, "<>");
    replaceAll(address, "+AEA-", "@");
    replaceAll(address, "+AF8-", "_");
    if (address.starts_with('@')) address.erase(0, 1);

    if (type == noBounce) {
        if (!has(data(), "I am out of the office") && !has(data(), "I will be out of the office")) return type;
        address = fromField();
        return decided(autoReply, "6.481");
    }
    if (address.empty() && m_isReport) address = firstRecipientOfHeaders();
    if (address.empty() && m_isReport) address = field("X-Env-Sender");
    if (type == softBounce && address.empty()) {
        m_log.LogInfo("Using FROM address for soft bounce.");
        address = fromField();
    }
    if (const std::string from = type == suspected ? field("X-Autoreply-From") : ""; !from.empty()) {
        address = from;
        type = decided(autoReply, "6.482");
    }
    if (type == autoReply && address.empty()) {
        m_log.LogInfo("Using FROM address for out-of-office/auto-reply.");
        address = fromField();
    }
    return type;
}

int BounceCheck::check() {
    const auto run = [this](const char* name, int (BounceCheck::*rules)()) {
        LogContextExitor context(m_log, name);
        return (this->*rules)();
    };
    const MimeMessage2* const first = m_mail.root().getPart(0);
    if (m_mail.root().isMultipartMixed() && has(field("Content-Type"), "AVGMAIL") && first &&
        first->getContentType().view() == "multipart/report") {
        const int type = run("checkAVGMAIL", &BounceCheck::checkMultipartReport);
        return type ? type : decided(hardBounce, "1.AVG");
    }
    int type = run("checkSpecialCases1", &BounceCheck::checkSpecialCases1);
    if (!type && m_isReport) type = run("checkMultipartReport", &BounceCheck::checkMultipartReport);
    if (!type) type = run("checkSpecialSubjects", &BounceCheck::checkSpecialSubjects);
    if (!type) type = run("checkSubjectList", &BounceCheck::checkSubjectList);
    if (!type) type = run("checkFromAddrList", &BounceCheck::checkFromAddrList);
    if (!type) type = run("checkSpecialCases2", &BounceCheck::checkSpecialCases2);
    if (type) return type;
    if (!m_isReport) return run("checkSpecialCases3", &BounceCheck::checkSpecialCases3);
    return m_data.first(BounceList::mailboxFull) || m_data.first(BounceList::connection) ? decided(softBounce, "2.6")
                                                                                         : decided(hardBounce, "1.8");
}

int BounceCheck::checkSpecialCases1() {
    if (field("X-Autoreply") == "yes" || hasNoCase(m_fromName, "Autoresponder")) {
        address = fromField();
        return decided(autoReply, "6.15");
    }
    const std::string daemon = configured(ServiceHost::webMailDaemon);
    if (!daemon.empty() && equalIgnoringCase(m_fromAddress, daemon)) {
        const size_t colon = data().rfind(':');
        const std::string user = colon == std::string::npos ? "" : trimmed(data().substr(colon + 1));
        if (colon == std::string::npos) {
            m_log.LogInfo("No colon found.");
        } else if (!user.empty() && user.size() < 50 && !has(user, " ") && !has(user, "\n")) {
            address = user + '@' + configured(ServiceHost::webMailDomain);
            return m_data.first(BounceList::block) ? decided(senderBlocked, "5.AOL") : decided(hardBounce, "1.AOL");
        } else {
            m_log.LogInfo("No email address found in AOL bounce.");
        }
    }
    const auto& text = data();
    if (has(m_fromName, "Bluebottle Verification System") || has(text, "protected by Bluebottle") ||
        has(m_subject, "My spam filter requires") || has(m_fromName, "Challenge Response") ||
        has(m_fromAddress, "rfxnoreply") || has(text, "one-time request to confirm") ||
        has(text, "To authenticate your email, go to") || has(text, "MailInBlack") ||
        (has(text, "antispam") && has(text, "captcha.jsp"))) {
        if (address.empty()) address = m_fromAddress;
        return decided(challenge, "12.11");
    }
    if (equalIgnoringCase(m_subject, "Out of office") || hasNoCase(m_fromName, "Auto-reply") ||
        has(text, "We will get back to you within"))
        return decided(autoReply, "6.13");
    return noBounce;
}

int BounceCheck::checkMultipartReport() {
    m_log.LogInfo("This is a multipart/report email.");
    MimeMessage2& root = m_mail.root();
    const auto status = [&](const char* name) {
        XString value;
        LogNull quiet;
        getDeliveryStatusField(root, name, value, quiet);
        return trimmed(value.view());
    };
    if (const std::string feedback = status("Feedback-Type"); !feedback.empty()) {
        m_log.LogData("feedbackReportBounceType2", feedback);
        if (equalIgnoringCase(feedback, "virus")) return decided(virusNotice, "10.3");
        const bool isAbuse = equalIgnoringCase(feedback, "abuse") || equalIgnoringCase(feedback, "fraud");
        return isAbuse ? decided(abuseReport, "15.1") : decided(transientStatus, "7.11");
    }
    const std::string disposition = status("Disposition"), action = status("Action");
    const FoundPhrases diagnostic(status("Diagnostic-Code")), plainText(m_plainText);
    std::string recipient = status("Original-Recipient");
    if (recipient.empty() && !has(m_plainText, "(generated from")) recipient = status("Final-Recipient");
    if (recipient.empty()) recipient = status("Original-Rcpt-To");
    for (const char* kind : {"rfc822;", "local;"})
        if (beginsNoCase(recipient, kind)) recipient = trimmed(recipient.substr(strlen(kind)));
    m_log.LogData("OriginalRecipient", recipient);
    address = has(recipient, "vFileStorage") ? "" : recipient;

    XString text;
    getDeliveryStatusText(root, text, m_log);
    const FoundPhrases raw{std::string(text.view())};
    const auto rest = [&](const FoundPhrases& phrases) {
        m_data = phrases;
        m_bodyResult.reset();
    };
    if (const char* phrase = raw.first(BounceList::block)) return matched(senderBlocked, "5.1a", phrase);
    if (diagnostic.first(BounceList::mailboxFull) || diagnostic.first(BounceList::transient)) {
        rest(raw);
        return decided(softBounce, "2.4");
    }
    if (const char* phrase = plainText.first(BounceList::mailboxFull)) {
        rest(plainText);
        return matched(softBounce, "2.41", phrase);
    }
    m_log.LogData("reportAction", action);
    m_log.LogData("reportDisposition", disposition);
    const auto is = [&](const char* known) { return equalIgnoringCase(action, known); };
    const bool isDelayed = is("delayed") || is("relayed") || is("delivered");
    const bool isDisplayed = disposition.ends_with("displayed");
    if (isDelayed || is("failed") || isDisplayed) rest(raw);
    if (isDelayed) return decided(transientStatus, "7.6a");
    if (is("failed")) return decided(hardBounce, "1.mri");
    return isDisplayed ? decided(relaySuccess, "14.3b") : noBounce;
}

int BounceCheck::checkSpecialSubjects() {
    const auto behind = [&](std::string_view start) {
        return m_subject.starts_with(start) ? std::optional(m_subject.substr(start.size())) : std::nullopt;
    };
    // The word that begins here, when it is an address
    const auto takeWord = [&](std::string text) {
        text = trimmed(text);
        text = text.substr(0, text.find_first_of(blanks));
        if (!has(text, "@")) return;
        removeAll(text, "()");
        address = trimmed(text);
    };
    if (const auto rest = behind("Returned mail: User unknown:")) {
        if (const size_t at = rest->find('<'); at != rest->npos) {
            address = rest->substr(at);
            removeAll(address, "<>");
            address = trimmed(address);
            return decided(hardBounce, "1.1");
        }
    } else if (auto named = behind("Delivery failure (")) {
        removeAll(*named, ")");
        address = trimmed(*named);
        return decided(hardBounce, "1.2");
    } else if (const auto word = behind("Unable to deliver to ")) {
        takeWord(*word);
        return decided(hardBounce, "1.3");
    } else if (const auto user = behind("DELIVERY FAILURE: User ")) {
        if (const size_t at = user->find('('); at != user->npos) takeWord(user->substr(at));
        return decided(hardBounce, "1.4");
    }
    if (m_subject == "Invalid E-Mail Address") {
        std::string original = field("original-recipient");
        replaceAll(original, "rfc822;", "");
        if (original = trimmed(original); !original.empty()) {
            address = original;
            return decided(hardBounce, "1.5");
        }
    }
    if (hasNoCase(m_subject, "confirmation") && !field("X-WhiteList-Confirmation").empty()) {
        address = fromField();
        return decided(challenge, "12.1");
    }
    return noBounce;
}

int BounceCheck::checkSubjectList() {
    if (beginsNoCase(m_subject, "Fwd:")) return noBounce;
    int numMatched = 0;
    for (const char* pattern : bouncePhrases(BounceList::subjectPatterns)) {
        if (!fits(m_subject, pattern, false)) continue;
        ++numMatched;
        m_log.LogData("SubjectMatch", pattern);
        const int type = checkEmailBody();
        if (!type) break;  // the next pattern would find the same
        m_log.LogInfo("Bounce type determined after checking email body.");
        m_log.LogDataLong("bType", type);
        return type;
    }
    m_log.LogDataLong("numSubjectsMatched", numMatched);
    return noBounce;
}

int BounceCheck::checkFromAddrList() {
    m_log.LogInfo("Checking fromAddr...");
    const std::string daemon = configured(ServiceHost::webMailDaemon);
    const auto check = [&](std::string_view pattern) {
        if (!fits(m_fromAddress, pattern, true)) return int(noBounce);
        if (hasNoCase(m_fromAddress, "postmaster") && hasNoCase(m_subject, "invoice")) return int(noBounce);
        m_log.LogData("FromMatch", pattern);
        const int type = checkEmailBody();
        if (!type || (type == suspected && m_isReport)) return int(noBounce);
        m_log.LogInfo("Bounce type determined after checking email body..");
        m_log.LogDataLong("bType", type);
        return type;
    };
    int type = daemon.empty() ? int(noBounce) : check('*' + daemon + '*');
    for (const char* pattern : bouncePhrases(BounceList::senderPatterns))
        if (!type) type = check(pattern);
    return type;
}

int BounceCheck::checkSpecialCases2() {
    m_log.LogInfo("Checking specific headers...");
    if (field("X-Autoreply") == "yes") {
        address = fromField();
        return decided(autoReply, "6.14");
    }
    if (!field("X-ChoiceMail-Registration-Request").empty()) {
        address = hasNoCase(m_fromAddress, "donotreply") ? "" : fromField();
        return decided(challenge, "12.2");
    }
    if (hasNoCase(field("Reply-To"), "webmaster-confirm")) {
        checkEmailBody();
        return decided(challenge, "12.3");
    }
    if (!field("X-DSNContext").empty())
        if (const int type = checkEmailBody()) return type;
    if (equalIgnoringCase(field("delivered-to"), "autoresponder")) {
        address = fromField();
        return decided(autoReply, "6.2");
    }
    std::vector<const MimeMessage2*> waiting{&m_mail.root()};
    for (size_t i = 0; i < waiting.size(); ++i) {
        const std::string_view type = waiting[i]->getContentType().view();
        if (waiting[i]->isMultipart()) {
            for (int part = waiting[i]->getNumParts(); part-- > 0;)
                waiting.insert(waiting.begin() + ptrdiff_t(i) + 1, waiting[i]->getPart(part));
        } else if (!type.starts_with("application/") && !type.starts_with("image/") && !type.starts_with("video/") &&
                   !type.starts_with("audio/")) {
            const std::string text = bodyOf(*waiting[i]);
            if (hasNoCase(text, "this is an auto response") || hasNoCase(text, "This is an automatic reply"))
                return decided(autoReply, "6.3");
            break;
        }
    }
    return noBounce;
}

int BounceCheck::checkSpecialCases3() {
    const auto sender = [&](int type, const char* rule) {
        address = fromField();
        return decided(type, rule);
    };
    if (!field("X-Apple-Unsubscribe").empty()) return sender(unsubscribe, "9.01");
    // People's mail may say so (RFC 3834).
    const std::string submitted = trimmed(field("Auto-Submitted"));
    if (!submitted.empty() && !equalIgnoringCase(submitted.substr(0, submitted.find_first_of("; (")), "no"))
        return sender(autoReply, "6.4");
    if (field("Precedence") == "auto_reply")
        return has(data(), "one-time inconvenience") ? sender(challenge, "12.9") : sender(autoReply, "6.5");
    if (hasNoCase(field("Reply-To"), "challengereply")) return sender(autoReply, "6.6");
    return hasNoCase(m_fromAddress, "autoresponder") ? decided(autoReply, "6.7") : noBounce;
}

// The text

int BounceCheck::checkEmailBody() {
    if (!m_bodyResult) {
        address.clear();
        const int type = judgeBody();
        m_bodyResult = {type, address};
    }
    address = m_bodyResult->second;
    return m_bodyResult->first;
}

// The address behind a marker, as people and programs write it. Empty: there is none.
std::string BounceCheck::candidateAt(size_t place) const {
    const std::string& text = data();
    const auto skipBlanks = [&](size_t at) { return std::min(text.find_first_not_of(blanks, at), text.size()); };
    size_t at = skipBlanks(place);
    if (at < text.size() && text[at] == '"') {
        const size_t end = text.find('"', at + 1);
        at = skipBlanks(end == text.npos ? text.size() : end + 1);
    } else if (at < text.size() && text[at] == '*') {
        at = skipBlanks(at + 1);
    }
    size_t end = std::min(text.find_first_of(blanks, at), text.size());
    std::string found = text.substr(at, end - at);
    if (found.starts_with('<') && !has(found, "@")) {
        const size_t more = std::min(text.find_first_of(">\r\n\t", end), text.size());
        found += text.substr(end, more - end);
        end = more;
    }
    replaceAll(found, "[AT]", "@");
    replaceAll(found, "[DOT]", ".");
    if (!has(found, "@")) {
        const size_t line = std::min(text.find_first_of("\r\n", end), text.size()), open = text.find('<', end);
        if (open < line)
            found = text.substr(open + 1, std::min(text.find_first_of(blanks, open), text.size()) - open - 1);
    }
    if (found.starts_with('<')) found = found.substr(0, found.find("<mailto", 1));
    if (const size_t type = findIgnoringCase(found, "rfc822;"); type != found.npos) found.erase(0, type + 7);
    removeAll(found, "<>`;\":()[]");
    if (found.starts_with('\'')) found.erase(0, 1);
    found = found.substr(0, found.find('/'));
    while (!found.empty() && std::string_view(".,'").find(found.back()) != std::string_view::npos) found.pop_back();
    replaceAll(found, "+AEA-", "@");
    replaceAll(found, "+AF8-", "_");
    found = trimmed(found);
    if (!has(found, "@")) return {};
    const size_t half = found.size() / 2;
    if (std::ranges::count(found, '@') == 2 && found.size() % 2 == 0 && found.substr(0, half) == found.substr(half))
        found.resize(half);
    return found;
}

// With an address behind a marker, or none
int BounceCheck::judgeMarked() {
    using enum BounceList;
    if (const char* phrase = m_data.first(virus)) return matched(virusNotice, "10.1", phrase);
    if (const char* phrase = m_data.first(block)) return matched(senderBlocked, "5.3", phrase);
    for (const BounceList list : {mailboxFull, transient})
        if (const char* phrase = m_data.first(list)) return matched(softBounce, "2.3", phrase);
    if (const char* phrase = FoundPhrases(m_subject).first(virus)) return matched(virusNotice, "10.1.1", phrase);
    if (isAutoReply())
        return has(m_subject, "Please confirm") ? decided(Type::challenge, "12.10") : decided(autoReply, "6.8");
    if (address.empty()) return noBounce;
    if (const char* phrase = m_data.first(connection)) return matched(softBounce, "2.1", phrase);
    for (const char* phrase : {"Temporary local problem", "please try later", "451 Temporary", "Status: 4.4.1"})
        if (hasNoCase(data(), phrase)) return matched(softBounce, "2.1", phrase);
    if (const char* phrase = m_data.first(delay)) return matched(transientStatus, "7.2", phrase);
    if (const char* phrase = m_data.first(BounceList::challenge)) return matched(Type::challenge, "12.4", phrase);
    return decided(hardBounce, "1.10");
}

int BounceCheck::judgeBody() {
    using enum BounceList;
    int type = noBounce;
    m_data.forEachMarker([&](size_t place) {
        address = candidateAt(place);
        if (hasNoCase(address, "postmaster")) {
            address.clear();
            m_log.LogInfo("Postmaster is not the original recipient..");
            return true;
        }
        type = judgeMarked();
        return type == noBounce;
    });
    if (type) return type;

    const FoundPhrases subject(m_subject);
    const char* virusPhrase = m_data.first(virus);
    if (!virusPhrase) virusPhrase = subject.first(virus);
    if (virusPhrase) {
        if (address.empty() && has(virusPhrase, "GFI MailSecurity")) address = fromField();
        return matched(virusNotice, "10.2", virusPhrase);
    }
    if (const char* phrase = m_data.first(limits)) return matched(generalBounce, "3.2", phrase);
    if (isAutoReply()) {
        if (address.empty()) address = fromField();
        if (hasNoCase(address, "postmaster")) address.clear();
        if (has(data(), "Sender Address Verification")) return decided(Type::challenge, "12.7");
        return has(data(), "account is inactive") ? decided(hardBounce, "1.9049") : decided(autoReply, "6.9");
    }
    const char* leaving = m_data.first(unsubscribeBody);
    if (!leaving) leaving = subject.first(unsubscribeSubject);
    if (leaving) {
        if (address.empty()) address = fromField();
        m_log.LogData("MatchedUnsubscribeIndicator", leaving);
        return decided(unsubscribe, "9.1");
    }
    if (const char* phrase = m_data.first(delay)) return matched(transientStatus, "7.1", phrase);
    if (const char* phrase = m_data.first(transient)) return matched(softBounce, "2.5", phrase);
    if (const char* phrase = m_data.first(BounceList::challenge)) return matched(Type::challenge, "12.5", phrase);
    type = judgeAttachedMessage();
    return type ? type : judgeByTable();
}

int BounceCheck::judgeAttachedMessage() {
    using enum BounceList;
    LogNull quiet;
    const auto attached = m_mail.getAttachedMessage(0, nullptr, quiet);
    if (!attached || attached->recipients(Email2::to).getSize() == 0) return noBounce;
    address = attached->recipients(Email2::to).elementAt(0)->address.view();
    if (address.empty()) return noBounce;
    const FoundPhrases plainText(m_plainText);
    if (plainText.first(mailboxFull) || plainText.first(block) || m_data.first(mailboxFull) ||
        m_data.first(connection) || m_data.first(block))
        return decided(softBounce, "2.2");
    if (FoundPhrases(m_subject).first(abuse)) return decided(abuseReport, "15.2");
    if (hasNoCase(m_subject, "delay")) return decided(transientStatus, "7.10");
    return hasNoCase(data(), "452 4.1.1") ? decided(softBounce, "2.14") : decided(hardBounce, "1.14");
}

int BounceCheck::judgeByTable() {
    enum Test { begins, beginsAnyCase, contains };
    const struct {
        const std::string& field;
        Test test;
        const char* text;
        int type;
    } rules[] = {
        {m_subject, begins, "NDN:", hardBounce},
        {m_subject, beginsAnyCase, "Non-Delivery", hardBounce},
        {m_subject, contains, "Delivery Failure", hardBounce},
        {data(), contains, "account is no longer accessed", hardBounce},
        {data(), contains, "undeliverable to the following", hardBounce},
        {data(), contains, "message did not reach", hardBounce},
        {data(), contains, "no longer works at", hardBounce},
        {data(), contains, "out of office", autoReply},
        {m_fromName, contains, "Automated", autoReply},
        {m_fromAddress, contains, "doNotReply", autoReply},
        {m_subject, contains, "Thank you for contacting", autoReply},
        {m_subject, contains, "Autoreply", autoReply},
        {m_subject, beginsAnyCase, "Microsoft Forefront Server", senderBlocked},
        {m_subject, contains, "Blocked", senderBlocked},
        {m_fromAddress, contains, "Mailer-Daemon@", hardBounce},
        {m_fromAddress, contains, "Postmaster@", hardBounce},
        {m_fromAddress, contains, "majordomo@", hardBounce},
        {m_fromAddress, contains, "antispam", hardBounce},
    };
    for (const auto& rule : rules) {
        const bool fits = rule.test == begins          ? rule.field.starts_with(rule.text)
                          : rule.test == beginsAnyCase ? beginsNoCase(rule.field, rule.text)
                                                       : hasNoCase(rule.field, rule.text);
        if (!fits) continue;
        m_log.LogDataLong("BounceType", rule.type);
        return rule.type;
    }
    return m_isReport ? int(noBounce) : decided(suspected, "11.1");
}

bool BounceCheck::isAutoReply() {
    LogContextExitor context(m_log, "CheckingForAutoReply");
    const auto found = [this](const char* where) {
        m_log.LogInfo(std::string("Found auto-reply indicator ") + where);
        return true;
    };
    if (m_data.firstExact(BounceList::autoReplyBody)) return found("in body.");
    if (hasNoCase(m_fromAddress, "listserv@")) return found("(1)");
    if (hasNoCase(m_fromName, "auto response")) return found("(2)");
    if (hasNoCase(m_subject, "Auto reply")) return found("(3)");
    if (hasNoCase(m_fromAddress, "postmaster") && hasNoCase(m_subject, "Email changed")) return found("(4)");
    if (beginsNoCase(m_subject, "Fwd:")) return false;
    return FoundPhrases(m_subject).first(BounceList::autoReplySubject) && found("in subject.");
}

}  // namespace quarvel
