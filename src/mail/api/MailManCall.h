#pragma once

#include "mail/api/MailMan.h"
#include "mail/email/Email2.h"
#include "net/transport/api/PeerCall.h"

namespace quarvel {

// The frame of all methods that use the SMTP session: one at a time, with the settings as they are when its turn comes.
//
//     SmtpCall call(*this, "SmtpNoop", progress);
//     return call.finish(call.ensureSession() && call.session.smtpNoop(call.io, call.log()));
class SmtpCall : public PeerCall {
public:
    SmtpCall(ClsMailMan& mailMan, TextView method, ProgressEvent* progress);

    // The object's, as they are now. The frame has done so at its start.
    void takeSettings();
    // These are false for a call that was stopped before its turn came, too.
    bool connect();
    bool authenticate();
    bool ensureSession();
    // Sends a mail, and once more on a new connection when the server has ended the old one.
    bool deliver(SmtpSend& send);

    bool finish(bool success);

    // What the percentages of a mail count against
    static int64_t progressOf(size_t mimeSize, const ExtPtrArraySb& recipients) {
        return int64_t(mimeSize) + 80 * int64_t(recipients.getSize());
    }

    SmtpConnImpl& session;

private:
    ClsMailMan& m_mailMan;
    bool m_wantsStartTls = false;  // the application does
};

// The same for the POP3 session.
//
//     PopCall call(*this, "Pop3Noop", progress);
//     return call.finish(call.ensureSession("Not in transaction state") && call.session.noop(call.io, call.log()));
class PopCall : public PeerCall {
public:
    PopCall(ClsMailMan& mailMan, TextView method, ProgressEvent* progress);

    void autoFix();
    // These are false for a call that was stopped before its turn came, too.
    bool ensureSession(const char* failure = nullptr) { return ensure(&Pop3::ensureTransactionState, failure); }
    bool renewSession(const char* failure = nullptr) { return ensure(&Pop3::renewSession, failure); }
    bool requireSession();  // doesn't make one

    void logHost();
    // What the percentages count against, and by how much a command and its reply each count
    void expect(int64_t total, int units);

    // Of a message; none when it can't be had, and the log says why.
    Email2::Mail fetchMail(int number);
    Email2::Mail fetchHeader(int number, int bodyLines);
    int findNumber(TextView uidl);  // -1: there is none
    int64_t findSize(int number);   // the same

    // What a list of mails is to have. Numbers hold for one session only.
    struct Wanted {
        int number = 0;
        std::string uidl;  // empty: not known
        int64_t size = 0;
    };
    // Asks for sizes, and for UIDLs if there are any.
    bool learnMailbox(bool needsUidls);
    bool findAll(std::vector<int>& numbers);  // in a session
    std::vector<Wanted> wantNumbers(std::span<const int> numbers);
    std::vector<Wanted> wantUidls(const std::vector<std::string>& uidls);  // those that are there
    // Takes one after the other. When one can't be had, there is a second try on a new connection, and then no more.
    // Those that the function calls done can be deleted.
    using Take = std::function<bool(int number, bool& isDone)>;
    bool takeEach(std::span<const Wanted> wanted, bool deletes, const Take& take);

    bool finish(bool success);

    Pop3& session;

private:
    bool ensure(bool (Pop3::*make)(const SocketParams&, LogBase&), const char* failure);
    Email2::Mail readMail(int number, const DataBuffer& mime, bool headerOnly);

    ClsMailMan& m_mailMan;
    int m_wantedIn = 0;  // the session in which their numbers hold
};

}  // namespace quarvel
