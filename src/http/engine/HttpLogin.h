#pragma once

#include "core/TextView.h"

namespace quarvel {

class HttpConnectionRc;
class HttpControl;
class HttpResponseHeader;
class LogBase;
class ProgressMonitor;

// Answers a server's login challenges (401) while one request runs. The answer stays with the connection.
//
//     state   challenge                       answer                         then
//     open    Digest                          Digest                         done
//     open    NTLM, and a login is set        hello (type 1), without body   greeted
//     greeted NTLM with the server's message  proof (type 3), with body      done
//     open    Basic, over TLS                 Basic                          done
//     open    Basic, unprotected              none: the 401 stands
//     done    any                             none: the 401 stands
//
// Negotiate and Kerberos need a security package, which this system lacks: they are passed over. A redirect, or a
// connection that was lost, begins again at "open".
class HttpLogin {
public:
    void restart() { m_state = State::open; }
    // Whether the next request is only there for its message.
    bool isAuthOnly() const { return m_state == State::greeted; }
    // NTLM logs the connection in, and its messages go out once.
    void passEnded(int status, HttpConnectionRc& connection);

    enum class Answer { ready, refused, impossible };
    // Refused: only Basic was left, which goes over TLS alone unless the application wants it.
    Answer computeAuthorization(const HttpResponseHeader& challenge, TextView verb, TextView target,
                                HttpConnectionRc& connection, const HttpControl& options, ProgressMonitor* monitor,
                                LogBase& log);
    bool isDone() const { return m_state == State::done; }

private:
    enum class State { open, greeted, done };
    State m_state = State::open;
};

}  // namespace quarvel
