// TLS: what it adds to its ciphers, through two engines in memory, and what a client's handshake takes beside the
// host's own.

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <mutex>
#include <string>
#include <thread>

#include "MustHold.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/hash/Hmac.h"
#include "net/transport/QuarvelSocket.h"
#include "net/transport/tls/TlsCipherSuites.h"
#include "net/transport/tls/TlsEndpoint.h"
#include "net/transport/tls/TlsProtocol.h"
#include "pki/x509/CertMgr.h"
#include "pki/x509/TrustedRootList.h"

using namespace quarvel;

namespace {

constexpr size_t recordSize = 16384, total = size_t(1) << 30;

double now() { return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count(); }

// One end of a line in memory.
class MemoryCarrier final : public Carrier {
public:
    MemoryCarrier* other = nullptr;

    bool receive(size_t, DataBuffer& out, uint32_t, const SocketParams& io, LogBase&) override {
        io.initFlags();
        std::unique_lock lock(m_lock);
        m_news.wait(lock, [this] { return !m_arrived.isEmpty(); });
        if (out.isEmpty()) {
            out.exchangeData(m_arrived);
        } else {
            out.appendDb(m_arrived);
        }
        m_arrived.clear();
        return true;
    }
    bool send(std::span<const uint8_t> bytes, size_t& sent, uint32_t, const SocketParams& io, LogBase&) override {
        io.initFlags();
        std::lock_guard lock(other->m_lock);
        other->m_arrived.append(bytes);
        other->m_news.notify_one();
        sent = bytes.size();
        return true;
    }
    bool waitReadable(uint32_t, const SocketParams&, LogBase&) override { return true; }
    bool isConnected(LogBase&) override { return true; }
    bool close(uint32_t, bool, const SocketParams&, LogBase&) override { return true; }

private:
    std::mutex m_lock;
    std::condition_variable m_news;
    DataBuffer m_arrived;
};

std::string readPem(const std::string& name) {
    std::string pem;
    for (const char* ending : {".pem", ".key"}) {
        std::ifstream file("test/data/certificates/" + name + ending);
        pem.append(std::istreambuf_iterator<char>(file), {});
    }
    return pem;
}

Ref<Certificate> loadCertificate(const std::string& name) {
    LogNull log;
    Ref<Certificate> own;
    CertMgr().importPemFile(readPem(name), "", &own, log);
    return own;
}

double throughEngines(const char* suite) {
    auto a = makeRef<MemoryCarrier>(), b = makeRef<MemoryCarrier>();
    a->other = b.get();
    b->other = a.get();
    TlsEndpoint clientEnd(a), serverEnd(b);
    TlsProtocol client(clientEnd), server(serverEnd);
    LogNull log, serverLog;
    SocketParams io, serverIo;
    ConnectionSettings settings;
    settings.tls.allowedCiphers.setFromUtf8(suite);
    std::thread serving([&] {
        const auto chain = makeRef<SharedCertChain>(std::vector{loadCertificate("server")});
        mustHold(server.serverHandshake(chain, settings, 5000, serverIo, serverLog), "the server's handshake");
    });
    mustHold(client.clientHandshake("localhost", settings, 5000, io, log), "the client's handshake");
    serving.join();

    DataBuffer piece, out;
    piece.appendCharN(7, 4 * recordSize);
    const double start = now();
    for (size_t sent = 0; sent < total; sent += piece.getSize()) {
        mustHold(client.sendApplicationData(piece.bytes(), 0, io, log), "sending");
        for (size_t received = 0; received < piece.getSize(); received += out.getSize()) {
            out.clear();
            mustHold(server.receiveApplicationData(out, 0, serverIo, serverLog), "receiving");
        }
    }
    return now() - start;
}

// The same bytes in the same records, encrypted, authenticated, and all that once more on the way back.
double ciphersAlone(const TlsCipherSuite& suite) {
    LogNull log;
    const auto encrypting = createNewCrypt(suite.cipher.id), decrypting = createNewCrypt(suite.cipher.id);
    _qvSymSettings settings;
    settings.cipherMode = suite.isGcm() ? CipherMode::gcm : suite.macLength() ? CipherMode::cbc : CipherMode::aead;
    settings.setKeyLength(suite.cipher.keyLength * 8, suite.cipher.id);
    settings.key.appendCharN(7, suite.cipher.keyLength);
    settings.setIvBytes("123456789012", 12);
    _qvCryptContext context, back;
    DataBuffer text, encrypted, plain;
    text.appendCharN(7, recordSize);
    uint8_t mac[64];
    const double start = now();
    for (size_t done = 0; done < total; done += recordSize) {
        encrypted.clear();
        plain.clear();
        settings.authTag.clear();
        if (suite.macLength()) {
            for (int side = 0; side < 2; ++side)
                Hmac::doHmac(text.getData(), recordSize, mac, suite.macLength(), suite.macHash, mac);
            if (done == 0) {
                encrypting->beginMessage(true, settings, context, log);
                decrypting->beginMessage(false, settings, back, log);
            }
            encrypting->encryptSegment(context, settings, text.bytes(), encrypted, log);
            decrypting->decryptSegment(back, settings, encrypted.bytes(), plain, log);
        } else {
            encrypting->encryptAll(settings, text.bytes(), encrypted, log);
            decrypting->decryptAll(settings, encrypted.bytes(), plain, log);
        }
    }
    return now() - start;
}

// Handshakes with a server in another process, each on a connection of its own.

constexpr int handshakes = 300;

double ourHandshakes(int port, const char* protocol) {
    LogNull log;
    ConnectionSettings settings;
    settings.tls.protocol = std::string(protocol) == "TLSv1.3" ? 34 : 33;
    settings.certs = makeRef<SystemCerts>();
    const std::clock_t start = std::clock();
    for (int i = 0; i < handshakes; ++i) {
        SocketParams io;
        auto socket = makeRef<QuarvelSocket>();
        mustHold(socket->connectSocket("127.0.0.1", port, settings, io, log), "connecting");
        TlsEndpoint endpoint(socket);
        TlsProtocol tls(endpoint);
        mustHold(tls.clientHandshake("localhost", settings, 5000, io, log), "the handshake");
        mustHold(
            tls.validateServerCerts(settings.certs.get(), log) && tls.getServerCert(0)->matchesHost("localhost", log),
            "trust in the server");
        socket->close(0, true, io, log);
    }
    return double(std::clock() - start) / CLOCKS_PER_SEC / handshakes;
}

double hostHandshakes(int port, const char* protocol) {
    const std::string program =
        "node -e \"const tls = require('tls'), ca = require('fs').readFileSync('test/data/certificates/root.pem');"
        "const shake = () => new Promise((done, fail) => { const socket = tls.connect({ host: '127.0.0.1', port: " +
        std::to_string(port) + ", servername: 'localhost', ca, minVersion: '" + protocol + "', maxVersion: '" +
        protocol +
        "' }, () => { socket.destroy(); done(); }).on('error', fail); });"
        "(async () => { for (let i = 0; i < 100; i++) await shake(); const start = process.cpuUsage();"
        "for (let i = 0; i < " +
        std::to_string(handshakes) +
        "; i++) await shake(); const used = process.cpuUsage(start); console.log((used.user + used.system) / 1e6 / " +
        std::to_string(handshakes) + "); })()\"";
    std::FILE* host = popen(program.c_str(), "r");
    double seconds = 0;
    mustHold(host && std::fscanf(host, "%lf", &seconds) == 1, "the host's handshakes");
    pclose(host);
    return seconds;
}

void compareHandshakes(const char* certificate) {
    const std::string server =
        "node -e \"const tls = require('tls'), fs = require('fs'), file = (end) => "
        "fs.readFileSync('test/data/certificates/" +
        std::string(certificate) +
        "' + end); const server = tls.createServer({ cert: file('.pem'), key: file('.key') }, (socket) => "
        "socket.on('error', () => {}));"
        "server.on('tlsClientError', () => {}).listen(0, '127.0.0.1', () => { console.log(server.address().port); });"
        "setTimeout(() => process.exit(), 60000)\"";
    std::FILE* serving = popen(("exec " + server).c_str(), "r");
    int port = 0;
    mustHold(serving && std::fscanf(serving, "%d", &port) == 1, "the server");
    for (const char* protocol : {"TLSv1.2", "TLSv1.3"}) {
        const double ours = ourHandshakes(port, protocol), theirs = hostHandshakes(port, protocol);
        std::printf("handshake %s, %-10s %6.2f ms, host %6.2f ms: %.2f times, wanted: at most 3\n", protocol,
                    certificate, ours * 1000, theirs * 1000, ours / theirs);
    }
    std::fflush(stdout);
}

}  // namespace

int main() {
    for (const uint16_t id : {0xC02F, 0xC030, 0xCCA8, 0xC013, 0xC027}) {
        const TlsCipherSuite& suite = *findCipherSuiteById(id);
        double engines = 1e9, ciphers = 1e9;
        for (int run = 0; run < 3; ++run) {
            engines = std::min(engines, throughEngines(suite.name));
            ciphers = std::min(ciphers, ciphersAlone(suite));
        }
        std::printf("1 GB by %-44s %5.2f s, ciphers alone %5.2f s: %.2f times, wanted: at most 1.3\n", suite.name,
                    engines, ciphers, engines / ciphers);
        std::fflush(stdout);
    }
    LogNull log;
    addTrustedRoot(loadCertificate("root"), log);
    compareHandshakes("server");
    compareHandshakes("server-ec");
    std::_Exit(0);  // the servers end by themselves
}
