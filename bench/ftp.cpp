// A large file to a server and back, with TLS and without, beside curl. The server runs in a process of its own.

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "../test/unit/FtpServers.h"
#include "MustHold.h"
#include "ftp/Ftp2Engine.h"

using namespace quarvel;

template <class Work>
static double best(int times, Work work) {
    double best = 1e9;
    for (int i = 0; i < times; ++i) {
        const auto start = std::chrono::steady_clock::now();
        mustHold(work(), "a transfer");
        const auto took = std::chrono::steady_clock::now() - start;
        best = std::min(best, std::chrono::duration<double, std::milli>(took).count());
    }
    return best;
}

int main(int count, char** arguments) {
    const int megabytes = count > 1 ? std::atoi(arguments[1]) : 1000;
    const std::string folder = std::filesystem::temp_directory_path() / "quarvel-bench-ftp/";
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    const ProFtpd server(folder);
    const std::string name = folder + "file", copy = folder + "copy";
    {
        std::ofstream out(name, std::ios::binary);
        const std::string block(1 << 20, 'x');
        for (int i = 0; i < megabytes; ++i) out << block;
    }
    LogNull log;
    const SocketParams io;
    for (bool tls : {false, true}) {
        // Each begins with a connection and a login, as curl does.
        const auto withSession = [&](auto work) {
            _qvFtp2 engine;
            engine.settings.hostname = "127.0.0.1";
            engine.settings.port = server.port;
            engine.settings.username = "zoe";
            engine.settings.password = "s3cret";
            engine.settings.authTls = tls;
            engine.connectionSettings.tls.requireCertVerify = false;
            return engine.ftpConnect(io, log) && engine.Login(io, log) && work(engine);
        };
        const std::string curl = std::string("curl -s -k ") + (tls ? "--ssl-reqd " : "") + "-u zoe:s3cret ";
        const std::string url = " ftp://127.0.0.1:" + std::to_string(server.port) + "/";
        const auto show = [&](const char* what, double ours, double theirs) {
            std::printf("%-8s %-4s %5d MB: %7.1f ms, curl %7.1f ms, ratio %.2f\n", what, tls ? "TLS" : "", megabytes,
                        ours, theirs, ours / theirs);
        };
        _qvFtp2::Upload upload;
        _qvFtp2::Download download;
        double ours = best(4, [&] {
            return withSession(
                [&](_qvFtp2& engine) { return engine.uploadFromLocalFile("up", name, upload, io, log); });
        });
        show("upload", ours, best(4, [&] { return !std::system((curl + "-T " + name + url + "up").c_str()); }));
        ours = best(4, [&] {
            return withSession([&](_qvFtp2& engine) { return engine.downloadToFile("up", copy, download, io, log); });
        });
        show("download", ours, best(4, [&] { return !std::system((curl + "-o " + copy + url + "up").c_str()); }));
    }
    std::filesystem::remove_all(folder);
}
