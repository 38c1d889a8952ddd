// SSH: a gigabyte through a channel, each way, beside OpenSSH's own client with the same cipher and MAC. Both talk to
// the same server on this machine.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "../test/unit/SshServers.h"
#include "MustHold.h"
#include "crypto/pk/KeyHolder.h"
#include "ssh/transport/SshLogin.h"
#include "ssh/transport/SshTransport.h"

using namespace quarvel;

namespace {

constexpr size_t total = size_t(1) << 30;
const std::string source = "head -c " + std::to_string(total) + " /dev/zero", sink = "cat > /dev/null";

// The shorter time of two.
template <class Work>
double secondsOf(Work work) {
    double best = 1e9;
    for (int i = 0; i < 2; ++i) {
        const auto start = std::chrono::steady_clock::now();
        mustHold(work(), "the work");
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

bool download(SshConnection& connection) {
    LogNull log;
    const SocketParams io;
    const auto channel = connection.openChannel(SshChannelOpening(), 20000, io, log);
    if (!channel || !channel->sendReqExec(source, 20000, io, log)) return false;
    const auto hasNews = [](const auto& status) { return status.dataSize > 0 || status.isClosed(); };
    size_t received = 0;
    for (DataBuffer data; channel->await(hasNews, 20000, io, log); data.clear())
        if (const size_t count = channel->take(data))
            received += count;
        else
            break;
    return received == total;
}

bool upload(SshConnection& connection) {
    LogNull log;
    const SocketParams io;
    const auto channel = connection.openChannel(SshChannelOpening(), 20000, io, log);
    if (!channel || !channel->sendReqExec(sink, 20000, io, log)) return false;
    const std::vector<uint8_t> piece(1 << 20);
    for (size_t i = 0, sent; i < total / piece.size(); ++i)
        if (!channel->send(piece, sent, 20000, io, log)) return false;
    return channel->sendEof(log) &&
           channel->await([](const auto& status) { return status.isClosed(); }, 20000, io, log);
}

}  // namespace

int main() {
    char name[] = "/tmp/quarvel-bench-XXXXXX";
    const std::string folder = std::string(mkdtemp(name)) + '/', keyFile = sshLoginKey(folder);
    LogNull log;
    const SocketParams io;
    DataBuffer file;
    _qvPublicKey key;
    if (!file.loadFileUtf8(keyFile, log) || !key.loadAnyFormat(file, log)) return 1;

    const std::pair<const char*, const char*> suites[] = {
        {"aes128-ctr", "hmac-sha1"},
        {"aes256-ctr", "hmac-sha2-256"},
        {"chacha20-poly1305@openssh.com", "hmac-sha1"},
    };
    std::printf("%-30s %-14s %22s %22s\n", "seconds for 1 GB", "", "down (ssh's, ratio)", "up (ssh's, ratio)");
    for (auto& [cipher, mac] : suites) {
        const auto server = startSshd(folder, std::string("Ciphers ") + cipher + "\nMACs " + mac);
        const std::string ssh =
            "ssh -q -o BatchMode=yes -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null -c " +
            std::string(cipher) + " -m " + mac + " -i " + keyFile + " -p " + std::to_string(server->port) +
            " 127.0.0.1 ";
        const auto run = [](const std::string& command) { return std::system(command.c_str()) == 0; };

        const auto transport = makeRef<SshTransport>();
        transport->settings.hostname.setString("127.0.0.1");
        transport->settings.port = server->port;
        if (!transport->sshConnectAndSetup(ConnectionSettings(), io, log)) return 1;
        const auto connection = makeRef<SshConnection>(transport);
        if (!SshLogin(*connection, io, log).sshAuthenticatePk(XString(sshLoginName()), key)) return 1;

        const double down = secondsOf([&] { return download(*connection); });
        const double sshDown = secondsOf([&] { return run(ssh + "'" + source + "' > /dev/null"); });
        const double up = secondsOf([&] { return upload(*connection); });
        const double sshUp = secondsOf([&] { return run(source + " | " + ssh + "'" + sink + "'"); });
        std::printf("%-30s %-14s %6.2f (%5.2f, %5.2f)  %6.2f (%5.2f, %5.2f)\n", cipher, mac, down, sshDown,
                    down / sshDown, up, sshUp, up / sshUp);
    }
    std::filesystem::remove_all(folder);
}
