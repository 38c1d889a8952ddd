#pragma once

#include <optional>

#include "core/Guarded.h"
#include "mail/smtp/SmtpReply.h"
#include "mail/smtp/SmtpSend.h"
#include "mail/smtp/SmtpSettings.h"
#include "net/conn/LineTalk.h"
#include "net/transport/SessionLog.h"

namespace quarvel {

// One SMTP session (RFC 5321): the connection, the login, and mails one after the other. It is there as long as the
// object that has it, connected or not.
//
//     engine.settings = settings;                        // copies, for one call
//     engine.connectionSettings = connectionSettings;
//     return engine.ensureSession(io, log) && engine.sendSmtpEmail(send, io, log);
//
// One thread at a time calls it. Others may read what stands under "For any thread" meanwhile, and close the
// connection, which ends what waits.
class SmtpConnImpl final : private LineTalk::Listener {
public:
    SmtpConnImpl() : SmtpConnImpl(makeRef<Socket2>()) {}
    // Over a connection that is there already. Its server owes a greeting, which startSession reads.
    explicit SmtpConnImpl(Ref<Socket2> connection);
    ~SmtpConnImpl();  // takes leave of the server
    SmtpConnImpl(const SmtpConnImpl&) = delete;
    SmtpConnImpl& operator=(const SmtpConnImpl&) = delete;

    // A call may switch StartTLS on, when the server insists.
    SmtpSettings settings;
    ConnectionSettings connectionSettings;

    // For any thread

    struct State {
        StringBuffer failReason = "Success";  // as programs read it: "AuthFailure", "Timeout" …
        int lastStatus = 0;                   // of the last reply, with its last line
        StringBuffer lastStatusMsg;
    };
    Guarded<State> state;
    SessionLog sessionLog;
    // Through which the session goes, or will go: its tunnel, if it has one, stays when it closes.
    Socket2& connection() const { return *m_connection; }
    bool isConnected() const;

    void setFailReason(TextView reason);
    // What a call has come to, for the state and for LastJsonData. A reason that is there stays. Gives the success
    // back.
    bool endCall(bool success, LogBase& log);

    // The session

    // A connection on which a login or a mail may follow: the one that is there, if it still fits the settings.
    [[nodiscard]] bool smtpConnect(const SocketParams& io, LogBase& log);
    // Greeting, EHLO and STARTTLS on a connection that is new.
    [[nodiscard]] bool startSession(const SocketParams& io, LogBase& log);
    // Logs in, where there is a login and the server knows a way.
    [[nodiscard]] bool smtpAuthenticate(const SocketParams& io, LogBase& log);
    // All of that, as far as it is necessary.
    [[nodiscard]] bool ensureSession(const SocketParams& io, LogBase& log);
    bool isAuthenticated() const { return m_session.isAuthenticated; }
    bool isDsnCapable() const { return m_session.dsn; }

    [[nodiscard]] bool smtpNoop(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool smtpRset(const SocketParams& io, LogBase& log);
    // What the application wrote, whatever is in it; the logs get what is shown. True when a reply came.
    [[nodiscard]] bool smtpRawCommand(TextView command, TextView shown, SmtpReply& reply, const SocketParams& io,
                                      LogBase& log);
    // Takes leave of the server. Nobody needs its answer.
    void quit(const SocketParams& io, LogBase& log);
    void closeSmtpSocket();

    // Sends one mail, or asks for recipients. Who gets it and who doesn't stands in the record.
    [[nodiscard]] bool sendSmtpEmail(SmtpSend& send, const SocketParams& io, LogBase& log);

private:
    // Ways to log in
    enum Mechanism : uint32_t {
        none = 0,
        login = 1,
        plain = 2,
        cramMd5 = 4,
        ntlm = 8,
        msn = 16,
        xoauth2 = 32,
        digestMd5 = 64,
        gssapi = 128,
        kerberosV4 = 256,
        anonymous = 512,
    };
    struct Credentials {
        XString username, loginDomain;
        KeptPassword password, accessToken;
        bool equals(const SmtpSettings& settings) const;
    };
    // What is known of the server and of this side's standing there
    struct Session {
        StringBuffer host;
        int port = 0;
        bool wasGreeted = false, usesHelo = false;
        bool startTls = false, pipelining = false, dsn = false;  // what it offers
        uint32_t mechanisms = 0;
        bool isAuthenticated = false;
        std::string tlsDemands;
        std::optional<Credentials> credentials;  // those of the login, also of one that was refused
    };
    void said(TextView line, const SocketParams& io, LogBase& log) override;
    void heard(TextView line, const SocketParams& io, LogBase& log) override;

    bool isConnectionFit(const SocketParams& io, LogBase& log);
    bool takesAnyCert() const;
    bool isTlsFit() const;
    bool openConnection(const SocketParams& io, LogBase& log);
    bool greet(const SocketParams& io, LogBase& log);
    bool hello(const SocketParams& io, LogBase& log);
    bool secure(const SocketParams& io, LogBase& log);
    void readCapabilities(const SmtpReply& reply);
    bool startTls(bool& refused, const SocketParams& io, LogBase& log);
    bool autoStartTls(const SocketParams& io, LogBase& log);

    // A command and its reply. The second form shows everybody but the server another line. False without a reply.
    bool ask(TextView line, SmtpReply& reply, const SocketParams& io, LogBase& log) {
        return ask(line, line, reply, io, log);
    }
    bool ask(TextView line, TextView shown, SmtpReply& reply, const SocketParams& io, LogBase& log);
    bool send(std::span<const LineTalk::Command> commands, const SocketParams& io, LogBase& log);
    bool receive(SmtpReply& reply, const SocketParams& io, LogBase& log);
    bool failLost(const SocketParams& io, LogBase& log);  // always false

    static uint32_t mechanismOf(TextView name);  // as servers list it
    // The login that is being made: what is sent in it, and what the server says first
    struct Login;
    bool authenticateWithBestMethod(Login& login, const SocketParams& io, LogBase& log);
    bool loginBy(Mechanism mechanism, Login& login, const SocketParams& io, LogBase& log);
    bool authLogin(Login& login, const SocketParams& io, LogBase& log);
    bool authPlain(Login& login, const SocketParams& io, LogBase& log);
    bool authCramMd5(Login& login, const SocketParams& io, LogBase& log);
    bool authXoauth2(Login& login, const SocketParams& io, LogBase& log);
    bool authNtlm(Login& login, const SocketParams& io, LogBase& log);
    bool askLogin(TextView line, TextView shown, SmtpReply& reply, Login& login, const SocketParams& io, LogBase& log);
    bool endLogin(const SmtpReply& reply, LogBase& log);

    struct Envelope;  // one mail's, with what the server says to it
    bool sendEnvelope(Envelope& envelope, const SocketParams& io, LogBase& log);
    bool takeReply(Envelope& envelope, size_t index, const SmtpReply& reply, const SocketParams& io, LogBase& log);
    bool judgeEnvelope(Envelope& envelope, const SocketParams& io, LogBase& log);
    bool sendData(SmtpSend& send, const SocketParams& io, LogBase& log);
    bool endData(const SocketParams& io, LogBase& log);

    const Ref<Socket2> m_connection;
    LineTalk m_talk;
    Session m_session;
    uint32_t m_lastHeard = 0;  // in milliseconds
};

}  // namespace quarvel
