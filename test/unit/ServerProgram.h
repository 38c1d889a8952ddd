#pragma once

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <vector>

#include "net/transport/QuarvelSocket.h"
#include "platform/Clock.h"

namespace quarvel {

// A server that none of us wrote, on a free port of this machine. It ends with the object, or with the test.
class ServerProgram {
public:
    using Command = std::function<std::vector<std::string>(int port)>;

    explicit ServerProgram(const Command& command, bool connects = true) {
        port = freePort();
        std::vector<std::string> words = command(port);
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        m_process = ::fork();
        if (m_process == 0) {
            ::setpgid(0, 0);  // a group of its own, so that its helpers end with it
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            ::unsetenv("LD_PRELOAD");
            const int nowhere = ::open("/dev/null", O_RDWR);
            for (int standard : {0, 1, 2}) ::dup2(nowhere, standard);
            ::execvp(arguments[0], arguments.data());
            ::_exit(127);
        }
        ::setpgid(m_process, m_process);  // whoever comes first
        while (connects && isRunning() && !answers()) platform::sleepMs(20);
    }
    ~ServerProgram() {
        ::kill(-m_process, SIGKILL);
        ::waitpid(m_process, nullptr, 0);
    }
    ServerProgram(const ServerProgram&) = delete;
    ServerProgram& operator=(const ServerProgram&) = delete;

    bool isRunning() const { return ::waitpid(m_process, nullptr, WNOHANG) == 0; }

    int port = 0;

private:
    static int freePort() {
        LogNull log;
        QuarvelSocket socket;
        int port = 0;
        socket.listenOnPort(port, 1, {}, SocketParams(), log);
        return port;
    }
    bool answers() const {
        LogNull log;
        QuarvelSocket socket;
        return socket.connectSocket("127.0.0.1", port, {}, SocketParams(), log);
    }

    pid_t m_process;
};

}  // namespace quarvel
