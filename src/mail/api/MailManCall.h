#pragma once

#include "mail/api/MailMan.h"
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

}  // namespace quarvel
