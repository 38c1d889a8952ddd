#pragma once

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstddef>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "Program.h"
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
        ::close(m_reservation);
    }
    ServerProgram(const ServerProgram&) = delete;
    ServerProgram& operator=(const ServerProgram&) = delete;

    bool isRunning() const { return ::waitpid(m_process, nullptr, WNOHANG) == 0; }

    int port = 0;

private:
    // None of those that the system gives away by itself, and held against other tests by a name of the same number.
    int freePort() {
        for (LogNull log;; ::close(m_reservation)) {
            int port = 10000 + int(std::random_device()() % 20000);
            sockaddr_un name{AF_UNIX, {}};
            const int length = ::snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "quarvel-port-%d", port);
            m_reservation = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
            const auto size = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + size_t(length));
            if (::bind(m_reservation, reinterpret_cast<const sockaddr*>(&name), size)) continue;
            QuarvelSocket socket;
            if (socket.listenOnPort(port, 1, {}, SocketParams(), log)) return port;
        }
    }
    bool answers() const {
        LogNull log;
        QuarvelSocket socket;
        return socket.connectSocket("127.0.0.1", port, {}, SocketParams(), log);
    }

    pid_t m_process;
    int m_reservation = -1;
};

// Whom ProFTPD runs as: only root can choose.
inline std::string ownerLines() {
    if (::geteuid() == 0) return "User nobody\nGroup nogroup\n";
    return "User " + runProgram("id -un") + "Group " + runProgram("id -gn");
}

}  // namespace quarvel
