// The POP3 session and its mailbox.

#include "api/StringArray.h"
#include "core/AccountingPause.h"
#include "crypto/Secrets.h"
#include "mail/api/MailManCall.h"

namespace quarvel {

// The frame

PopCall::PopCall(ClsMailMan& mailMan, TextView method, ProgressEvent* progress)
    : PeerCall(mailMan, method, progress), session(mailMan.m_pop), m_mailMan(mailMan) {
    if (!takeTurn(mailMan.m_popTurn)) return;
    session.settings = mailMan.m_popSettings.snapshot();
    session.connectionSettings = mailMan.settings();
    session.progressUnits = 0;
}

// It is for good: the application sees what it should have set.
void PopCall::autoFix() {
    if (!hasTurn() || !m_mailMan.get_AutoFix()) return;
    m_mailMan.m_popSettings.change([&](PopSettings& settings) { settings.autoFix(log()); });
    session.settings = m_mailMan.m_popSettings.snapshot();
}

bool PopCall::ensure(bool (Pop3::*make)(const SocketParams&, LogBase&), const char* failure) {
    if (!hasTurn()) return false;
    autoFix();
    const bool usedStls = session.settings.stls;
    const bool success = (session.*make)(io, log());
    // The server wanted TLS before a login: later connections have it from the start.
    if (const bool stls = session.settings.stls; stls != usedStls)
        m_mailMan.m_popSettings.change([&](auto& all) {
            if (all.host.equals(session.settings.host)) all.stls = stls;
        });
    if (!success && failure) log().LogError(failure);
    return success;
}

bool PopCall::requireSession() {
    return hasTurn() &&
           (session.isInTransactionState() || fail(log(), "Must have a POP3 session already established."));
}

void PopCall::expect(int64_t total, int units) {
    monitor().progressReset(std::max<int64_t>(total, 0));
    session.progressUnits = units;
}

bool PopCall::finish(bool success) {
    if (hasTurn()) session.progressUnits = 0;
    if (success) monitor().consumeRemaining(log());
    return PeerCall::finish(success);
}

// The session

bool ClsMailMan::Pop3Connect(ProgressEvent* progress) {
    PopCall call(*this, "Pop3Connect", progress);
    call.autoFix();
    const bool success = call.hasTurn() && call.session.pop3OpenConnection(call.io, call.log());
    m_smtp.setFailReason(success ? "Success" : "Failed");
    return call.finish(success);
}

bool ClsMailMan::Pop3Authenticate(ProgressEvent* progress) {
    PopCall call(*this, "Pop3Authenticate", progress);
    Pop3& session = call.session;
    // A connection that was made in the clear gets no password once TLS is wanted.
    const bool isUnfit = call.hasTurn() && session.isConnected() && !session.isTlsFit();
    if (isUnfit) call.autoFix();
    const bool success = call.hasTurn() && (!isUnfit || session.pop3OpenConnection(call.io, call.log())) &&
                         session.authenticate(call.io, call.log());
    m_smtp.setFailReason(success ? "Success" : "Failed");
    return call.finish(success);
}

bool ClsMailMan::Pop3BeginSession(ProgressEvent* progress) {
    PopCall call(*this, "Pop3BeginSession", progress);
    return call.finish(call.ensureSession());
}

bool ClsMailMan::endPopSession(TextView method, bool withQuit, ProgressEvent* progress) {
    const TurnLine::Closing closing(m_popTurn);
    PopCall call(*this, method, progress);
    if (!call.hasTurn()) return call.finish(false);
    if (closing.hasStopped()) call.session.connection().sockCloseNoLog(Socket2::Closing::abortive, 1);
    if (call.session.isInTransactionState()) {
        if (withQuit)
            return call.finish(call.session.quit(call.io, call.log()) || fail(call.log(), "Failed to send QUIT"));
        call.log().LogInfo("Closing POP3 connection.  If an SSH tunnel exists, it remains open.");
        call.session.closePopConnection(call.log());
        return call.finish(true);
    }
    const bool hasLostMarks = !call.session.mailbox().marked.empty();
    if (hasLostMarks) call.session.closePopConnection(call.log());
    if (hasLostMarks && withQuit)
        return call.finish(
            fail(call.log(), "The connection was lost before the server deleted what was marked for deletion."));
    call.log().LogInfo("Not in a POP3 session, therefore there is nothing to end. (this is not an error)");
    return call.finish(true);
}
bool ClsMailMan::Pop3EndSession(ProgressEvent* progress) { return endPopSession("Pop3EndSession", true, progress); }
bool ClsMailMan::Pop3EndSessionNoQuit(ProgressEvent* progress) {
    return endPopSession("Pop3EndSessionNoQuit", false, progress);
}

bool ClsMailMan::Pop3Noop(ProgressEvent* progress) {
    PopCall call(*this, "Pop3Noop", progress);
    return call.finish(call.ensureSession("Not in transaction state") && call.session.noop(call.io, call.log()));
}

bool ClsMailMan::Pop3Reset(ProgressEvent* progress) {
    PopCall call(*this, "Pop3Reset", progress);
    return call.finish(call.ensureSession("Not in transaction state") && call.session.rset(call.io, call.log()));
}

bool ClsMailMan::Pop3SendRawCommand(const XString& command, const XString& charset, XString& out,
                                    ProgressEvent* progress) {
    PopCall call(*this, "Pop3SendRawCommand", progress);
    out.clear();
    if (!call.ensureSession("Not in transaction state")) return call.finish(false);
    StringBuffer name(charset), reply;
    name.trim();
    SecretBytes bytes;
    command.getConvertedByName(name.isEmpty() ? TextView("ansi") : TextView(name), bytes);
    const bool success = call.session.sendRawCommand(bytes.text(), reply, call.io, call.log());
    if (success) out.setFromAnsi(reply);
    return call.finish(success);
}

// Tries the settings on a new connection, which stays.
bool ClsMailMan::verifyPop(TextView method, bool withLogin, ProgressEvent* progress) {
    PopCall call(*this, method, progress);
    if (!call.hasTurn()) return call.finish(false);
    Pop3& session = call.session;
    call.log().LogDataUint32("idleTimeoutMs", session.settings.idleTimeoutMs);
    call.log().LogDataUint32("connectTimeoutMs", session.connectionSettings.connectTimeoutMs);
    if (!session.mailbox().marked.empty())
        call.log().LogInfo("Messages marked for deletion in the existing POP3 session will not be deleted.");
    if (!withLogin) return call.finish(session.pop3OpenConnection(call.io, call.log()));
    const uint32_t start = ProgressMonitor::clock();
    session.closePopConnection(call.log());
    const bool success = call.ensureSession();
    call.log().LogElapsedMs("verifyPopLogin", start);
    return call.finish(success);
}
bool ClsMailMan::VerifyPopConnection(ProgressEvent* progress) {
    return verifyPop("VerifyPopConnection", false, progress);
}
bool ClsMailMan::VerifyPopLogin(ProgressEvent* progress) { return verifyPop("VerifyPopLogin", true, progress); }

// What the mailbox has

int ClsMailMan::mailboxCount(TextView method, ProgressEvent* progress) {
    PopCall call(*this, method, progress);
    const PopMailbox& mailbox = call.session.mailbox();
    const bool success = call.ensureSession("Not in transaction state") &&
                         (mailbox.isCounted || call.session.getNumMessages(call.io, call.log()));
    const int count = success ? mailbox.count : -1;
    call.finish(success);
    return count;
}
int ClsMailMan::CheckMail(ProgressEvent* progress) { return mailboxCount("CheckMail", progress); }
int ClsMailMan::GetMailboxCount(ProgressEvent* progress) { return mailboxCount("GetMailboxCount", progress); }

uint32_t ClsMailMan::GetMailboxSize(ProgressEvent* progress) {
    PopCall call(*this, "GetMailboxSize", progress);
    const PopMailbox& mailbox = call.session.mailbox();
    const bool success = call.ensureSession("Not in transaction state") &&
                         (mailbox.isCounted || call.session.getNumMessages(call.io, call.log()));
    const int64_t size = success ? mailbox.size : 0;
    call.finish(success);
    return uint32_t(std::min<int64_t>(size, UINT32_MAX));
}

bool ClsMailMan::GetMailboxInfoXml(XString& out, ProgressEvent* progress) {
    PopCall call(*this, "GetMailboxInfoXml", progress);
    out.clear();
    if (!call.ensureSession()) return call.finish(false);
    Pop3& session = call.session;
    const PopMailbox& mailbox = session.mailbox();
    const bool needsUidls = !mailbox.hasUidls && !mailbox.lacksUidls;
    call.expect(20 * (!mailbox.isCounted + !mailbox.hasSizes + needsUidls), 10);
    if (!mailbox.isCounted && !session.getNumMessages(call.io, call.log()))
        return call.finish(fail(call.log(), "Failed to get mailbox stats"));
    if (!mailbox.hasSizes && !session.listAll(call.io, call.log()))
        return call.finish(fail(call.log(), "Failed to get message sizes"));
    if (needsUidls && !session.getAllUidls(call.io, call.log()) && !mailbox.lacksUidls)
        return call.finish(fail(call.log(), "Failed to get UIDLs"));

    StringBuffer xml("<mailbox count=\""), uidl;
    xml.appendInt(mailbox.count);
    xml.append("\" size=\"");
    xml.appendInt64(mailbox.size);
    xml.append("\">\r\n");
    for (const int number : mailbox.numbers()) {
        uidl.setString(mailbox.getUidl(number));
        if (uidl.isEmpty() || mailbox.getSize(number) < 0) continue;
        uidl.encodeXmlSpecialKeepEntities();
        uidl.replaceAllOccurrences("\"", "&quot;");
        xml.append3("<email uidl=\"", uidl, "\" size=\"");
        xml.appendInt64(mailbox.getSize(number));
        xml.append("\" />\r\n");
    }
    xml.append("</mailbox>");
    out.takeUtf8Sb(xml);
    return call.finish(true);
}

Ref<ClsStringArray> ClsMailMan::GetUidls(ProgressEvent* progress) {
    PopCall call(*this, "GetUidls", progress);
    if (!call.finish(call.ensureSession() && call.session.getAllUidls(call.io, call.log()))) return nullptr;
    auto list = makeRef<ClsStringArray>();
    list->put_Unique(true);
    const PopMailbox& mailbox = call.session.mailbox();
    for (int number = 1; number <= mailbox.getLastNumber(); ++number)
        if (const TextView uidl = mailbox.getUidl(number); !uidl.empty()) list->appendUtf8(uidl);
    return list;
}

int ClsMailMan::GetSizeByUidl(const XString& uidl, ProgressEvent* progress) {
    PopCall call(*this, "GetSizeByUidl", progress);
    call.log().LogDataX("uidl", uidl);
    int64_t size = -1;
    if (call.ensureSession()) {
        const int number = call.session.getMsgnumByUidl(uidl, call.io, call.log());
        if (number < 1) call.log().LogError("Failed to lookup message number.");
        if (number > 0) size = call.findSize(number);
    }
    call.finish(size >= 0);
    return int(std::clamp<int64_t>(size, 0, INT32_MAX));
}

}  // namespace quarvel
