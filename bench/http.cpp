// Files of several sizes from a server and to one, beside curl. The servers run in processes of their own.

#include <sys/resource.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "../test/unit/ServerProgram.h"
#include "MustHold.h"
#include "http/engine/HttpClient.h"
#include "http/engine/HttpRequestModel.h"

using namespace quarvel;

template <class Work>
static double best(int times, Work work) {
    double best = 1e9;
    for (int i = 0; i < times; ++i) {
        const auto start = std::chrono::steady_clock::now();
        mustHold(work(), "a request");
        const auto took = std::chrono::steady_clock::now() - start;
        best = std::min(best, std::chrono::duration<double, std::milli>(took).count());
    }
    return best;
}

static void show(const char* what, int megabytes, double ours, double curl) {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    printf("%-9s %5d MB: %7.1f ms, curl %7.1f ms, ratio %.2f; at most %ld MB of memory\n", what, megabytes, ours, curl,
           ours / curl, usage.ru_maxrss / 1024);
}

int main() {
    const std::string folder = std::filesystem::temp_directory_path() / "quarvel-bench-http/";
    std::filesystem::create_directories(folder);
    std::filesystem::permissions(folder, std::filesystem::perms(0755));
    const ServerProgram files([&](int port) {
        std::ofstream(folder + "conf") << "daemon off; pid " << folder << "pid; error_log /dev/null; events {} http {"
                                       << " access_log off; sendfile on; server { listen 127.0.0.1:" << port
                                       << "; root " << folder << "; } }";
        return std::vector<std::string>{"nginx", "-p", folder, "-c", folder + "conf"};
    });
    const ServerProgram sink([&](int port) {
        return std::vector<std::string>{
            "node", "-e",
            "require('http').createServer((q, r) => q.on('data', () => {}).on('end', () => r.end('ok'))).listen(" +
                std::to_string(port) + ")"};
    });

    LogNull log;
    HttpClient client;
    const HttpControl options;
    const ConnectionSettings settings;
    HttpResult result;
    for (int megabytes : {1, 100, 1000}) {
        const std::string name = folder + "file", copy = folder + "copy";
        {
            std::ofstream out(name, std::ios::binary);
            const std::string block(1 << 20, 'x');
            for (int i = 0; i < megabytes; ++i) out << block;
        }
        const int times = megabytes > 500 ? 3 : 7;
        const std::string from = "http://127.0.0.1:" + std::to_string(files.port) + "/file";
        const std::string to = "http://127.0.0.1:" + std::to_string(sink.port) + "/";
        double ours = best(times, [&] {
            HttpClient::Downloaded out;
            return client.download(from, copy, HttpClient::FileMode::create, out, result, options, settings,
                                   SocketParams(), log);
        });
        double curl = best(times, [&] { return !std::system(("curl -s -o " + copy + " " + from).c_str()); });
        mustHold(std::filesystem::file_size(copy) == size_t(megabytes) << 20, "a whole download");
        show("download", megabytes, ours, curl);

        _qvHttpRequest request;
        request.setRequestVerb("PUT");
        request.data.bodyFile.setFromUtf8(name);
        ours = best(times, [&] {
            DataBuffer body;
            return client.fullRequest({"127.0.0.1", sink.port}, request, body, result, options, settings,
                                      SocketParams(), log);
        });
        curl = best(times,
                    [&] { return !std::system(("curl -s -o /dev/null -H Expect: -T " + name + " " + to).c_str()); });
        show("upload", megabytes, ours, curl);
    }
    const std::string small = "http://127.0.0.1:" + std::to_string(sink.port) + "/";
    DataBuffer body;
    const double gets = best(3, [&] {
        for (int i = 0; i < 10000; ++i)
            if (!client.quickRequest("GET", small, body, result, options, settings, SocketParams(), log)) return false;
        return true;
    });
    const std::string node =
        "node -e \"const http = require('http'), agent = new http.Agent({ keepAlive: true, maxSockets: 1 }); let left "
        "= 10000;"
        "(function next() { if (left--) http.get('" +
        small + "', { agent }, (r) => r.resume().on('end', next)); else agent.destroy(); })()\"";
    const double theirs = best(3, [&] { return !std::system(node.c_str()); });
    printf("10,000 small requests: %.0f ms, Node.js %.0f ms, ratio %.2f\n", gets, theirs, gets / theirs);
    std::filesystem::remove_all(folder);
}
