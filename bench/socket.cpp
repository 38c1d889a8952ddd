// Bytes over loopback through two of our sockets, and by bare calls of the system that do the same.

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <thread>
#include <vector>

#include "MustHold.h"
#include "core/LogBase.h"
#include "net/transport/QuarvelSocket.h"

using namespace quarvel;

namespace {

constexpr size_t total = size_t(1) << 30;

template <class Work>
double secondsOf(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double bare(size_t size) {
    const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    socklen_t length = sizeof address;
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* place = reinterpret_cast<sockaddr*>(&address);
    ::bind(listener, place, length);
    ::listen(listener, 1);
    ::getsockname(listener, place, &length);
    const int client = ::socket(AF_INET, SOCK_STREAM, 0);
    ::connect(client, place, length);
    const int server = ::accept(listener, nullptr, nullptr);
    const double seconds = secondsOf([&] {
        std::thread sender([&] {
            const std::vector<uint8_t> bytes(size, 'x');
            for (size_t sent = 0; sent < total;) sent += size_t(::send(client, bytes.data(), size, 0));
            ::shutdown(client, SHUT_WR);
        });
        std::vector<uint8_t> buffer(size);
        size_t received = 0;
        for (ssize_t some; (some = ::recv(server, buffer.data(), size, 0)) > 0;) received += size_t(some);
        sender.join();
        mustHold(received >= total, "receiving all by bare calls");
    });
    for (int socket : {listener, client, server}) ::close(socket);
    return seconds;
}

double ours(size_t size) {
    LogNull log;
    SocketParams io;
    QuarvelSocket listener, client, server;
    int port = 0;
    listener.listenOnPort(port, 1, {}, io, log);
    client.connectSocket("127.0.0.1", port, {}, io, log);
    listener.acceptNextConnection(server, io, log);
    return secondsOf([&] {
        std::thread sender([&] {
            LogNull quiet;
            SocketParams sending;
            const std::vector<uint8_t> bytes(size, 'x');
            size_t sent = 0;
            for (size_t all = 0; all < total && client.send(bytes, sent, 5000, sending, quiet);) all += sent;
            client.sendFinOnly(quiet);
        });
        DataBuffer buffer;
        size_t received = 0;
        for (; server.receive(size, buffer, 5000, io, log); buffer.clear()) received += buffer.getSize();
        sender.join();
        mustHold(received >= total, "receiving all");
    });
}

}  // namespace

// The machine may have other work: both sides take turns, and the middle of the ratios counts.
int main() {
    for (size_t size : {4096, 16384, 65536, 1048576}) {
        std::vector<std::array<double, 3>> rounds;
        for (int round = 0; round < 7; ++round) {
            const double plain = bare(size), own = ours(size);
            rounds.push_back({plain / own, plain, own});
        }
        std::ranges::sort(rounds);
        const auto [ratio, plain, own] = rounds[rounds.size() / 2];
        std::printf("1 GB in pieces of %7zu: bare %6.0f MB/s, ours %6.0f MB/s, ratio %.2f\n", size, total / plain / 1e6,
                    total / own / 1e6, ratio);
    }
}
