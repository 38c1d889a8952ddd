// Mails from the POP3 server, and their deletion.

#include "api/BinData.h"
#include "api/StringArray.h"
#include "core/Unicode.h"
#include "mail/api/EmailBundle.h"
#include "mail/api/MailManCall.h"
#include "mail/email/Expression.h"
#include "text/CharsetNames.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr const char *uidlField = "X-UIDL", *noSession = "Failed to ensure transaction state.";
constexpr int perCommand = 20;  // what one with its reply counts, in percentages

Ref<ClsEmail> wrap(Email2::Mail mail) { return mail ? ClsEmail::wrapEmail2(std::move(mail)) : nullptr; }

std::vector<std::string> textsOf(ClsStringArray& list) {
    CritSecExitor lock(list);
    std::vector<std::string> copy;
    for (int i = 0; i < list.get_Count(); ++i) copy.emplace_back(list.sbAt(i)->view());
    return copy;
}

// UTF-8 where it is that, else code page 1252. Bytes that have no character there become control characters: the
// server's copy may be deleted next.
XString textOf(const DataBuffer& mime, LogBase& log) {
    XString text;
    if (isValidUtf8Text(mime.text())) {
        text.setFromUtf8(mime.text());
        return text;
    }
    DataBuffer units;
    EncodingConvert convert;
    convert.setErrorAction(EncodingConvert::widenByte);
    convert.setContinues();
    convert.EncConvert(legacyCodePage(), codepage::utf16, mime.getData(), mime.getSize(), units, log);
    text.setFromUtf16N(reinterpret_cast<const char16_t*>(units.getData()), units.getSize() / sizeof(char16_t));
    return text;
}

// Empty, with a word in the log, for a mail that came from elsewhere.
StringBuffer uidlOf(ClsEmail& email, LogBase& log) {
    StringBuffer uidl, id;
    email.asSent()->getHeaderField(uidlField, uidl);
    uidl.trim();
    if (!uidl.isEmpty()) return uidl;
    log.LogError("No X-UIDL header found");
    log.LogInfo("Only a mail that was fetched from a POP3 server has one.");
    email.getHeaderField("message-id", id);
    if (!id.isEmpty()) log.LogDataSb("Message-ID", id);
    return uidl;
}

}  // namespace

void PopCall::logHost() {
    XString host;
    m_mailMan.get_MailHost(host);
    log().LogDataX("popHostname", host);
}

// One mail

Email2::Mail PopCall::readMail(int number, const DataBuffer& mime, bool headerOnly) {
    LogContextExitor context(log(), "rawMimeToEmail");
    const Ref<SystemCerts> keys = m_mailMan.getSystemCerts();
    const bool opens = !headerOnly && m_mailMan.get_AutoUnwrapSecurity();
    Email2::Mail mail = Email2::createFromPop3(mime, opens ? keys.get() : nullptr, log());
    if (!mail) return nullptr;
    const TextView uidl = session.mailbox().getUidl(number);
    const int64_t size = session.mailbox().getSize(number);
    mail->common.pop3Number = number;
    if (headerOnly)
        mail->setHeaderField("QVZ-HeaderOnly", "true", log());
    else
        mail->removeHeaderField("QVZ-HeaderOnly");
    if (headerOnly && size > 0) mail->setHeaderField("QVZ-Size", std::to_string(size), log());
    StringBuffer own;
    mail->getHeaderField(uidlField, own);
    own.trim();
    if (!uidl.empty() && !own.equals(uidl)) mail->setHeaderField(uidlField, uidl, log());

    StringBuffer subject, address, name, returnPath, date;
    mail->getHeaderField("subject", subject);
    mail->getFromAddress(address);
    mail->getFromName(name, log());
    mail->getHeaderField("return-path", returnPath);
    mail->getHeaderField("date", date);
    mail->getHeaderField(uidlField, own);
    monitor().getProgressEvent().EmailFetched(subject.getString(), address.getString(), name.getString(),
                                              returnPath.getString(), date.getString(), own.getString(),
                                              int(std::min<size_t>(mime.getSize(), INT32_MAX)));
    return mail;
}

Email2::Mail PopCall::fetchMail(int number) {
    LogContextExitor context(log(), "fetchSingleFull");
    DataBuffer mime;
    if (session.fetchSingleMime(number, mime, io, log())) return readMail(number, mime, false);
    log().LogError("Failed to fetch POP3 email");
    return nullptr;
}

Email2::Mail PopCall::fetchHeader(int number, int bodyLines) {
    LogContextExitor context(log(), "fetchSingleHeader");
    DataBuffer mime;
    return session.fetchTop(number, bodyLines, mime, io, log()) ? readMail(number, mime, true) : nullptr;
}

int PopCall::findNumber(TextView uidl) {
    const int number = session.getMsgnumByUidl(uidl, io, log());
    if (number < 1) log().LogError("Failed to get message number by UIDL");
    return number;
}

int64_t PopCall::findSize(int number) {
    if (session.mailbox().getSize(number) < 0 && !session.listOne(number, io, log())) {
        log().LogError("Failed to get message size.");
        log().LogDataLong("msgNum", number);
    }
    return session.mailbox().getSize(number);
}

// A mail that isn't there may have come since the session began.
Ref<ClsEmail> ClsMailMan::fetchByUidl(PopCall& call, TextView uidl) {
    call.log().LogData("uidl", uidl);
    if (!call.ensureSession(noSession)) return nullptr;
    for (const bool isRetry : {false, true}) {
        if (isRetry && (call.io.checkAborted(call.log()) || !call.renewSession(noSession))) return nullptr;
        const int number = call.findNumber(uidl);
        const int64_t size = number < 1 ? -1 : call.findSize(number);
        if (size < 0) continue;
        call.expect(size ? size : 200, 0);
        return wrap(call.fetchMail(number));
    }
    return nullptr;
}

Ref<ClsEmail> ClsMailMan::FetchEmail(const XString& uidl, ProgressEvent* progress) {
    PopCall call(*this, "FetchEmail", progress);
    Ref<ClsEmail> email = fetchByUidl(call, uidl);
    call.finish(bool(email));
    return email;
}

Ref<ClsEmail> ClsMailMan::GetFullEmail(ClsEmail& email, ProgressEvent* progress) {
    PopCall call(*this, "GetFullEmail", progress);
    call.logHost();
    const StringBuffer uidl = uidlOf(email, call.log());
    Ref<ClsEmail> full = uidl.isEmpty() ? nullptr : fetchByUidl(call, uidl);
    call.finish(bool(full));
    return full;
}

Ref<ClsEmail> ClsMailMan::FetchByMsgnum(int number, ProgressEvent* progress) {
    PopCall call(*this, "FetchByMsgnum", progress);
    call.log().LogDataLong("msgnum", number);
    Ref<ClsEmail> email;
    if (call.requireSession()) {
        const int64_t size = call.findSize(number);
        call.expect(size ? size : 200, 0);
        email = wrap(call.fetchMail(number));
    }
    call.finish(bool(email));
    return email;
}

bool ClsMailMan::fetchMimeByUidl(PopCall& call, TextView uidl, DataBuffer& out) {
    out.clear();
    call.log().LogData("uidl", uidl);
    if (!call.ensureSession(noSession)) return false;
    const int number = call.findNumber(uidl);
    const int64_t size = number < 1 ? -1 : call.findSize(number);
    if (size < 0) return false;
    call.expect(size ? size : 200, 0);
    return call.session.fetchSingleMime(number, out, call.io, call.log());
}

bool ClsMailMan::FetchMime(const XString& uidl, DataBuffer& out, ProgressEvent* progress) {
    PopCall call(*this, "FetchMime", progress);
    return call.finish(fetchMimeByUidl(call, uidl, out));
}

bool ClsMailMan::FetchMimeBd(const XString& uidl, ClsBinData& out, ProgressEvent* progress) {
    PopCall call(*this, "FetchMimeBd", progress);
    DataBuffer mime;
    const bool success = fetchMimeByUidl(call, uidl, mime);
    out.replace(mime);
    return call.finish(success);
}

bool ClsMailMan::FetchMimeByMsgnum(int number, DataBuffer& out, ProgressEvent* progress) {
    PopCall call(*this, "FetchMimeByMsgnum", progress);
    out.clear();
    call.log().LogDataLong("msgnum", number);
    if (!call.requireSession()) return call.finish(false);
    call.expect(call.findSize(number), 0);
    return call.finish(call.session.fetchSingleMime(number, out, call.io, call.log()));
}

Ref<ClsEmail> ClsMailMan::FetchSingleHeader(int bodyLines, int number, ProgressEvent* progress) {
    PopCall call(*this, "FetchSingleHeader", progress);
    call.log().LogDataLong("msgNum", number);
    Ref<ClsEmail> email;
    if (call.ensureSession()) {
        const PopMailbox& mailbox = call.session.mailbox();
        const bool needsUidl = mailbox.getUidl(number).empty() && !mailbox.lacksUidls;
        const bool needsSize = mailbox.getSize(number) < 0;
        call.expect(perCommand * (1 + needsUidl + needsSize), perCommand / 2);
        if (call.findSize(number) >= 0 && (!needsUidl || call.session.uidlOne(number, call.io, call.log())))
            email = wrap(call.fetchHeader(number, bodyLines));
    }
    call.finish(bool(email));
    return email;
}

Ref<ClsEmail> ClsMailMan::FetchSingleHeaderByUidl(int bodyLines, const XString& uidl, ProgressEvent* progress) {
    PopCall call(*this, "FetchSingleHeaderByUidl", progress);
    call.log().LogDataX("uidl", uidl);
    Ref<ClsEmail> email;
    if (call.ensureSession(noSession)) {
        const PopMailbox& mailbox = call.session.mailbox();
        const int known = mailbox.lookupMsgnum(uidl);
        call.expect(perCommand * (1 + (known < 1) + (mailbox.getSize(known) < 0)), perCommand / 2);
        const int number = call.findNumber(uidl);
        if (number > 0 && call.findSize(number) >= 0) email = wrap(call.fetchHeader(number, bodyLines));
    }
    call.finish(bool(email));
    return email;
}

// Many mails

bool PopCall::learnMailbox(bool needsUidls) {
    const PopMailbox& mailbox = session.mailbox();
    if (!mailbox.hasSizes && !session.listAll(io, log())) return false;
    if (mailbox.hasUidls || session.getAllUidls(io, log())) return true;
    if (!mailbox.lacksUidls || needsUidls) return false;
    log().LogInfo("UIDL is not supported, continuing onward...");
    return true;
}

bool PopCall::findAll(std::vector<int>& numbers) {
    const PopMailbox& mailbox = session.mailbox();
    if (!ensureSession(noSession) || !session.getNumMessages(io, log())) return false;
    log().LogDataLong("numMessages", mailbox.count);
    if (mailbox.count > 0 && !learnMailbox(false)) return false;
    numbers = mailbox.numbers();
    return true;
}

std::vector<PopCall::Wanted> PopCall::wantNumbers(std::span<const int> numbers) {
    m_wantedIn = session.getSessionId();
    std::vector<Wanted> wanted;
    for (const int number : numbers)
        wanted.push_back(
            {number, std::string(session.mailbox().getUidl(number).view()), session.mailbox().getSize(number)});
    return wanted;
}

std::vector<PopCall::Wanted> PopCall::wantUidls(const std::vector<std::string>& uidls) {
    std::vector<int> numbers;
    for (auto& uidl : uidls) {
        const int number = session.mailbox().lookupMsgnum(uidl);
        if (number > 0)
            numbers.push_back(number);
        else
            log().LogData("UidlNotFound", uidl);
    }
    return wantNumbers(numbers);
}

bool PopCall::takeEach(std::span<const Wanted> wanted, bool deletes, const Take& take) {
    monitor().holdFinalPercent = true;
    for (const Wanted& each : wanted) {
        const bool isTwice = deletes && session.mailbox().marked.contains(each.number);
        if (isTwice && session.getSessionId() == m_wantedIn) continue;
        const int64_t before = monitor().getConsumed();
        int number = 0;
        bool isTaken = false, isDone = false;
        for (const bool isRetry : {false, true}) {
            if (isRetry && (io.checkAborted(log()) || !renewSession() || !learnMailbox(false))) break;
            const bool isSameSession = session.getSessionId() == m_wantedIn;
            number = isSameSession ? each.number : session.getMsgnumByUidl(each.uidl, io, log());
            if (number > 0 && (isTaken = take(number, isDone))) break;
        }
        if (!isTaken || (deletes && isDone && !session.markForDelete(number, io, log())))
            return fail(log(), "Not all could be fetched.  Those before are there.");
        const int64_t excess = monitor().getConsumed() - before - each.size;
        if (&each != &wanted.back() && !session.progressUnits) monitor().addToTotal(excess);
    }
    return true;
}

bool ClsMailMan::passesFilter(Email2& mail) const {
    XString filter;
    getOption(&Options::filter, filter);
    return filter.isEmpty() || _qvExpression(filter).evaluate(mail);
}

// The server deletes when the session ends.
bool ClsMailMan::endDeleting(PopCall& call) {
    if (!get_ImmediateDelete()) return true;
    call.log().LogInfo("ImmediateDelete is true, sending QUIT command to end session.");
    return call.session.quit(call.io, call.log());
}

// The last ones, where there are more than MaxCount.
Ref<ClsEmailBundle> ClsMailMan::fetchAll(TextView method, bool deletes, ProgressEvent* progress) {
    PopCall call(*this, method, progress);
    call.logHost();
    std::vector<int> numbers;
    if (!call.findAll(numbers)) return (void)call.finish(false), nullptr;
    const int maxCount = get_MaxCount();
    if (maxCount > 0 && size_t(maxCount) < numbers.size()) {
        call.log().LogInfo("Downloading last N messages according to MaxCount");
        call.log().LogDataLong("maxCount", maxCount);
        numbers.erase(numbers.begin(), numbers.end() - maxCount);
    }
    const int64_t sizeLimit = get_SizeLimit();
    std::erase_if(numbers, [&](int number) {
        const bool isTooLarge = sizeLimit > 0 && call.session.mailbox().getSize(number) > sizeLimit;
        if (isTooLarge) call.log().LogDataLong("aboveSizeLimit", number);
        return isTooLarge;
    });
    call.expect(call.session.mailbox().estimateFetchSize(numbers), 0);

    auto bundle = makeRef<ClsEmailBundle>();
    const bool isWhole = call.takeEach(call.wantNumbers(numbers), deletes, [&](int number, bool& isDone) {
        Email2::Mail mail = call.fetchMail(number);
        if (!mail) return false;
        isDone = passesFilter(*mail);
        return !isDone || bundle->injectEmail(wrap(std::move(mail)));
    });
    // After a failure the session stays, and what is marked waits for its end.
    call.finish(isWhole && (!deletes || endDeleting(call)));
    return bundle;
}
Ref<ClsEmailBundle> ClsMailMan::CopyMail(ProgressEvent* progress) { return fetchAll("CopyMail", false, progress); }
Ref<ClsEmailBundle> ClsMailMan::TransferMail(ProgressEvent* progress) {
    return fetchAll("TransferMail", true, progress);
}

Ref<ClsEmailBundle> ClsMailMan::FetchMultiple(ClsStringArray& uidls, ProgressEvent* progress) {
    PopCall call(*this, "FetchMultiple", progress);
    if (!call.ensureSession(noSession) || !call.learnMailbox(true)) return (void)call.finish(false), nullptr;
    const std::vector<PopCall::Wanted> wanted = call.wantUidls(textsOf(uidls));
    int64_t total = 0;
    for (auto& each : wanted) total += each.size + 300;
    call.expect(total, 0);
    auto bundle = makeRef<ClsEmailBundle>();
    call.finish(call.takeEach(wanted, false,
                              [&](int number, bool&) { return bundle->injectEmail(wrap(call.fetchMail(number))); }));
    return bundle;
}

Ref<ClsStringArray> ClsMailMan::fetchMimes(TextView method, ClsStringArray& uidls, bool deletes,
                                           ProgressEvent* progress) {
    PopCall call(*this, method, progress);
    if (!call.ensureSession(noSession) || !call.learnMailbox(true)) return (void)call.finish(false), nullptr;
    const std::vector<PopCall::Wanted> wanted = call.wantUidls(textsOf(uidls));
    int64_t total = 0;
    for (auto& each : wanted) total += each.size + 300;
    call.expect(total, 0);
    auto list = makeRef<ClsStringArray>();
    const bool isWhole = call.takeEach(wanted, deletes, [&](int number, bool& isDone) {
        DataBuffer mime;
        if (!call.session.fetchSingleMime(number, mime, call.io, call.log())) return false;
        XString text = textOf(mime, call.log());
        auto entry = std::make_unique<StringBuffer>();
        entry->takeSb(text.getUtf8SbRw());
        list->appendSbOwned(std::move(entry));
        return isDone = true;
    });
    call.finish(isWhole && (!deletes || call.session.mailbox().marked.empty() || endDeleting(call)));
    return list;
}
Ref<ClsStringArray> ClsMailMan::FetchMultipleMime(ClsStringArray& uidls, ProgressEvent* progress) {
    return fetchMimes("FetchMultipleMime", uidls, false, progress);
}
Ref<ClsStringArray> ClsMailMan::TransferMultipleMime(ClsStringArray& uidls, ProgressEvent* progress) {
    return fetchMimes("TransferMultipleMime", uidls, true, progress);
}

// Their headers

Ref<ClsEmailBundle> ClsMailMan::fetchHeaders(PopCall& call, int bodyLines, std::span<const int> numbers) {
    LogContextExitor context(call.log(), "fetchHeaders");
    call.expect(perCommand * int64_t(numbers.size()), perCommand / 2);
    auto bundle = makeRef<ClsEmailBundle>();
    call.finish(call.takeEach(call.wantNumbers(numbers), false, [&](int number, bool&) {
        Email2::Mail mail = call.fetchHeader(number, bodyLines);
        return mail && (!passesFilter(*mail) || bundle->injectEmail(wrap(std::move(mail))));
    }));
    return bundle;
}

// The first ones, where there are more than MaxCount.
Ref<ClsEmailBundle> ClsMailMan::GetAllHeaders(int bodyLines, ProgressEvent* progress) {
    PopCall call(*this, "GetAllHeaders", progress);
    call.log().LogDataLong("numBodyLines", bodyLines);
    std::vector<int> numbers;
    if (!call.findAll(numbers)) return (void)call.finish(false), nullptr;
    const int maxCount = get_MaxCount();
    call.log().LogDataLong("maxCountProperty", maxCount);
    if (maxCount > 0 && size_t(maxCount) < numbers.size()) numbers.resize(size_t(maxCount));
    return fetchHeaders(call, bodyLines, numbers);
}

Ref<ClsEmailBundle> ClsMailMan::GetHeaders(int bodyLines, int first, int last, ProgressEvent* progress) {
    PopCall call(*this, "GetHeaders", progress);
    call.logHost();
    std::vector<int> numbers;
    if (!call.findAll(numbers)) return (void)call.finish(false), nullptr;
    if (numbers.empty()) return fetchHeaders(call, bodyLines, {});
    const int most = int(numbers.size()) - 1;
    const int from = std::clamp(first, 0, most), to = std::max(std::clamp(last, 0, most), from);
    return fetchHeaders(call, bodyLines, std::span(numbers).subspan(size_t(from), size_t(to - from + 1)));
}

Ref<ClsEmailBundle> ClsMailMan::FetchMultipleHeaders(ClsStringArray& uidls, int bodyLines, ProgressEvent* progress) {
    PopCall call(*this, "FetchMultipleHeaders", progress);
    if (!call.ensureSession(noSession) || !call.learnMailbox(true)) return (void)call.finish(false), nullptr;
    const std::vector<PopCall::Wanted> wanted = call.wantUidls(textsOf(uidls));
    call.expect(perCommand * int64_t(wanted.size()), perCommand / 2);
    auto bundle = makeRef<ClsEmailBundle>();
    call.finish(call.takeEach(wanted, false, [&](int number, bool&) {
        return bundle->injectEmail(wrap(call.fetchHeader(number, bodyLines)));
    }));
    return bundle;
}

// Deletion

bool ClsMailMan::DeleteByMsgnum(int number, ProgressEvent* progress) {
    PopCall call(*this, "DeleteByMsgnum", progress);
    call.log().LogDataLong("msgnum", number);
    return call.finish(call.requireSession() && call.session.markForDelete(number, call.io, call.log()));
}

bool ClsMailMan::DeleteByUidl(const XString& uidl, ProgressEvent* progress) {
    PopCall call(*this, "DeleteByUidl", progress);
    call.log().LogDataX("uidl", uidl);
    if (!call.ensureSession(noSession)) return call.finish(false);
    const int number = call.findNumber(uidl);
    return call.finish(number > 0 && call.session.markForDelete(number, call.io, call.log()) && endDeleting(call));
}

bool ClsMailMan::DeleteEmail(ClsEmail& email, ProgressEvent* progress) {
    PopCall call(*this, "DeleteEmail", progress);
    const StringBuffer uidl = uidlOf(email, call.log());
    if (uidl.isEmpty()) return call.finish(false);
    call.log().LogDataSb("uidl", uidl);
    if (!call.ensureSession(noSession)) return call.finish(false);
    const int number = call.session.getMsgnumByUidl(uidl, call.io, call.log());
    if (number < 1 && call.session.mailbox().hasUidls) {
        call.log().LogInfo("Nothing to delete, that UIDL is not in the mailbox.");
        return call.finish(true);
    }
    if (number < 1) return call.finish(fail(call.log(), "Failed to get message number by UIDL"));
    call.log().LogDataLong("msgNum", number);
    return call.finish(call.session.markForDelete(number, call.io, call.log()) && endDeleting(call));
}

bool ClsMailMan::deleteEach(PopCall& call, const std::vector<std::string>& uidls) {
    if (!call.ensureSession(noSession)) return false;
    Pop3& session = call.session;
    const PopMailbox& mailbox = session.mailbox();
    call.expect(perCommand * int64_t(uidls.size() + !mailbox.hasUidls + get_ImmediateDelete()), perCommand / 2);
    if (!mailbox.hasUidls && !session.getAllUidls(call.io, call.log())) return false;
    for (auto& uidl : uidls) {
        const int number = mailbox.lookupMsgnum(uidl);
        if (number < 1)
            call.log().LogData("uidlNotOnServer", uidl);
        else if (!mailbox.marked.contains(number) && !session.markForDelete(number, call.io, call.log()))
            return false;
    }
    return endDeleting(call);
}

bool ClsMailMan::DeleteMultiple(ClsStringArray& uidls, ProgressEvent* progress) {
    PopCall call(*this, "DeleteMultiple", progress);
    return call.finish(deleteEach(call, textsOf(uidls)));
}

bool ClsMailMan::DeleteBundle(ClsEmailBundle& bundle, ProgressEvent* progress) {
    PopCall call(*this, "DeleteBundle", progress);
    std::vector<std::string> uidls;
    const Ref<ClsEmailBundle> mails = bundle.asSent();
    for (int i = 0; i < mails->get_MessageCount(); ++i) {
        const Ref<ClsEmail> email = mails->getEmailReference(i, call.log());
        const StringBuffer uidl = email ? uidlOf(*email, call.log()) : StringBuffer();
        if (!uidl.isEmpty()) uidls.emplace_back(uidl.view());
    }
    return call.finish(deleteEach(call, uidls));
}

}  // namespace quarvel
