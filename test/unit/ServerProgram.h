#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstddef>
#include <functional>
#include <iostream>
#include <random>
#include <string>
#include <system_error>
#include <vector>

#include "Program.h"
#include "net/transport/QuarvelSocket.h"
#include "platform/Clock.h"

namespace quarvel {

// A server that none of us wrote, on a free port of this machine. It ends with the object, or with the test. Where the
// test has failed, what the server wrote is shown.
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
        if (m_process < 0) throw std::system_error(errno, std::generic_category(), "fork");
        if (m_process == 0) {
            ::setpgid(0, 0);  // a group of its own, so that its helpers end with it
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            ::unsetenv("LD_PRELOAD");
            ::dup2(::open("/dev/null", O_RDONLY), 0);
            for (int standard : {1, 2}) ::dup2(m_output, standard);
            ::execvp(arguments[0], arguments.data());
            ::_exit(127);
        }
        ::setpgid(m_process, m_process);  // whoever comes first
        while (connects && isRunning() && !answers()) platform::sleepMs(20);
    }
    ~ServerProgram() {
        const bool wasRunning = isRunning();
        ::kill(-m_process, SIGKILL);
        int status = 0;
        ::waitpid(m_process, &status, 0);
        if (testing::Test::HasFailure()) {
            std::string said(4000, '\0');
            said.resize(size_t(std::max<ssize_t>(::pread(m_output, said.data(), said.size(), 0), 0)));
            const std::string end = WIFEXITED(status) ? "code " + std::to_string(WEXITSTATUS(status))
                                                      : "signal " + std::to_string(WTERMSIG(status));
            std::cout << "The server at port " << port << (wasRunning ? " was still running" : " had ended with " + end)
                      << ". It wrote: " << said << "\n";
        }
        ::close(m_output);
        ::close(m_reservation);
    }
    ServerProgram(const ServerProgram&) = delete;
    ServerProgram& operator=(const ServerProgram&) = delete;

    // One that has ended keeps its process id until the destructor has killed the group: it is nobody else's.
    bool isRunning() const {
        siginfo_t ended{};
        return ::waitid(P_PID, id_t(m_process), &ended, WEXITED | WNOHANG | WNOWAIT) == 0 && !ended.si_pid;
    }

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

    const int m_output = ::memfd_create("output", MFD_CLOEXEC);
    pid_t m_process;
    int m_reservation = -1;
};

// Whom ProFTPD runs as: only root can choose.
inline std::string ownerLines() {
    if (::geteuid() == 0) return "User nobody\nGroup nogroup\n";
    return "User " + runProgram("id -un") + "Group " + runProgram("id -gn");
}

}  // namespace quarvel
