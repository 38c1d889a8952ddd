#pragma once

#include <optional>

#include "core/XString.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

class _qvPublicKey;

// Logs a user in on an SSH connection (RFC 4252 and 4256). Made for one call; a failed attempt leaves the connection as
// it was, for another one. Data for programs stand in the log's JSON record, "authResult" and others.
//
//     SshLogin login(*connection, io, log);
//     if (!login.sshAuthenticatePw(user, password)) reason = login.failReason;
class SshLogin {
public:
    SshLogin(SshConnection& connection, const SocketParams& io, LogBase& log)
        : m_connection(connection), m_io(io), m_log(log) {}

    // The methods that the server accepts, with commas between. It is asked for a user "test".
    [[nodiscard]] bool getAuthMethods(StringBuffer& out);
    // By password or, where the server takes none, by its prompts, which are then answered by the password. One that is
    // written as "|old|new|" is changed at the same time.
    [[nodiscard]] bool sshAuthenticatePw(const XString& user, const XBurnAfterUsing& password);
    // By a private key; some servers want a password after it.
    [[nodiscard]] bool sshAuthenticatePk(const XString& user, const _qvPublicKey& key,
                                         const XBurnAfterUsing* password = nullptr);

    // For programs that answer the server's prompts themselves. Both replace the output by an XML text: the next
    // prompts, "<success>…" or "<error>…". False with an error.
    [[nodiscard]] bool startKeyboardAuth(const XString& user, XString& xml);
    [[nodiscard]] bool continueKeyboardAuth(const XBurnAfterUsing& response, XString& xml);

    // What the call found. The reason is what applications read as AuthFailReason.
    enum FailReason {
        noFailure = 0,
        noAnswer = 1,
        unusableKey = 2,
        methodNotAccepted = 3,
        protocolError = 4,
        refused = 5,
        passwordChangeWanted = 7,
    };
    int failReason = noFailure;
    bool passwordChangeRequested = false;
    XString banner;

private:
    // What a refusal says of the ways that are left.
    struct Refusal {
        std::vector<std::string> methods;
        bool partialSuccess = false;  // one of several steps is done
        bool allows(std::string_view method, bool anyCase = false) const;
        std::string list() const;
    };
    // A password as it was given, or the two that change it.
    struct Passwords {
        explicit Passwords(const XBurnAfterUsing& given);
        XBurnAfterUsing now, next;
        bool changes = false;
    };

    bool start();
    bool send(TextView name, const DataBuffer& message);
    // The next answer is then in m_answer, and this is its type; 0 when there was none. Failures that can be read are
    // in m_refusal.
    uint8_t receive(TextView tag);
    bool parseUserAuthFailure();
    void userAuthNonSuccess();
    static DataBuffer beginRequest(const XString& user, TextView method);

    bool succeed(const char* line, const char* why);
    bool refuse(int reason, const char* line, const char* why);
    bool brokeOff(const char* line);  // nothing could be sent or read

    // What a server says to who only gives a name: the methods, or that there is no need for any.
    enum class Offer { none, methods, open };
    Offer askForMethods(const XString& user);

    bool passwordAuth(const XString& user, const Passwords& passwords);
    enum class Outcome { done, refused, over };
    Outcome tryPassword(const XString& user, const Passwords& passwords, TextView charset);
    bool keyboardInteractiveFollowup(const XString& user);

    struct KeyUse;
    bool chooseKeyUse(const _qvPublicKey& key, KeyUse& use);
    bool offerKey(const XString& user, KeyUse& use);
    bool sign(const XString& user, const _qvPublicKey& key, const KeyUse& use, DataBuffer& request);
    bool passwordAfterKey(const XString& user, const XBurnAfterUsing& password);

    struct Prompts;
    bool sendKeyboardRequest(const XString& user);
    bool sendAnswers(const std::vector<XBurnAfterUsing>& answers);
    bool parseUserAuthInfoRequest(Prompts& prompts);
    bool keyboardInteractiveAuth(const XString& user, const Passwords& passwords);
    bool answerPrompts(const Passwords& passwords, Prompts& prompts);
    bool getKeyboardAuthResponse(XString& xml);
    bool infoRequestToXml(XString& xml, uint32_t& count);

    SshConnection& m_connection;
    const SocketParams& m_io;
    LogBase& m_log;
    std::optional<SshLoginMessages> m_messages;
    DataBuffer m_answer;
    Refusal m_refusal;
};

}  // namespace quarvel
