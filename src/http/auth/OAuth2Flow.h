#pragma once

#include <atomic>

#include "core/Logger.h"
#include "http/auth/OAuth2Requests.h"

namespace quarvel {

// One sign-in of a user: the browser is sent to the provider, comes back to a port of this machine, and what it brings
// is exchanged for tokens. A thread of its own waits for the browser; nobody joins it, and the process may end under
// it.
//
// Whoever began the flow holds the object, and reads from it how far it is. When only the thread still does, the flow
// ends; what an abandoned flow finds out, nobody sees.
class OAuth2Flow final : public RefCountedObject {
public:
    enum State : int {
        none = 0,
        waiting = 1,     // for the browser
        exchanging = 2,  // it came
        succeeded = 3,
        denied = 4,
        failed = 5,  // failureInfo says why
    };

    // Listens and starts the thread. None, with the reason in the log, when that is not possible.
    static Ref<OAuth2Flow> start(const OAuth2Settings& settings, OAuth2Connector connect, _qvLogger& log);

    // Where to send the browser
    void getAuthorizationUrl(StringBuffer& url, LogBase& log) const;

    State state() const { return m_state; }
    bool isRunning() const { return m_state == waiting || m_state == exchanging; }
    void cancel() { m_cancelled = true; }
    void getFailureInfo(XString& out) const;
    bool getRedirectParam(TextView name, XString& out) const;
    // What the flow brought, once.
    bool takeTokens(OAuth2Tokens& out);

private:
    class Watch;
    class Browser;
    struct Findings {
        StringBuffer failureInfo;
        _qvParamSet redirectParams;
        OAuth2Tokens tokens;
        bool hasTokens = false;
    };

    OAuth2Flow(const OAuth2Settings& settings, OAuth2Connector connect) : m_settings(settings), m_connect(connect) {}
    bool prepare(LogBase& log);
    bool listen(LogBase& log);
    void fail(TextView reason, int number = -1);
    bool isForgotten() const { return getRefCount() == 1; }  // as the thread sees it

    // The thread
    void listenForRedirect();
    Ref<Socket2> accept(const SocketParams& io);
    bool serve(Ref<Socket2> connection, StringBuffer& code, const SocketParams& io);
    bool readForm(Browser& browser, const std::string& header, std::string& form);
    bool readRedirect(const std::string& query, StringBuffer& code);
    void exchangeCode(const StringBuffer& code, const SocketParams& io);

    const OAuth2Settings m_settings;
    const OAuth2Connector m_connect;
    StringBuffer m_stateValue, m_codeVerifier, m_redirectUri;
    ConnectionSettings m_listening;
    Ref<Socket2> m_listener;
    _qvLogger m_log;  // of the thread: for the debug file alone
    std::atomic<State> m_state{none};
    std::atomic<bool> m_cancelled{false};
    Guarded<Findings> m_findings;
};

}  // namespace quarvel
