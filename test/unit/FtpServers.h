#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <optional>
#include <string>

#include "ServerProgram.h"

namespace quarvel {

// ProFTPD with a user "zoe", whose password is "s3cret" and whose files are in home. It takes data connections over TLS
// only with the session of the control connection.
class ProFtpd {
public:
    // In an empty folder that the test has. More lines of the configuration may be given.
    explicit ProFtpd(const std::string& folder, const std::string& more = {}) : home(folder + "home/") {
        const unsigned uid = ::geteuid() ? ::geteuid() : 65534;
        ::chmod(folder.c_str(), 0755);
        ::mkdir(home.c_str(), 0755);
        if (::geteuid() == 0 && ::chown(home.c_str(), uid, uid) != 0) return;
        const std::string key = folder + "key.pem", cert = folder + "cert.pem";
        run("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost -addext subjectAltName=IP:127.0.0.1 "
            "-keyout " +
            key + " -out " + cert + " 2>/dev/null");
        run("echo \"zoe:$(openssl passwd -6 s3cret):" + std::to_string(uid) + ":" + std::to_string(uid) + "::" + home +
            ":/bin/sh\" > " + folder + "users");
        ::chmod((folder + "users").c_str(), 0600);
        ::chmod(key.c_str(), 0600);
        m_server.emplace([&](int port) -> std::vector<std::string> {
            std::ofstream(folder + "conf")
                << "DefaultAddress 127.0.0.1\nSocketBindTight on\nPort " << port << '\n'
                << ownerLines() << "PidFile " << folder << "pid\nSystemLog " << folder
                << "log\nAuthOrder mod_auth_file.c\nAuthUserFile " << folder
                << "users\nRequireValidShell off\nAllowOverwrite on\nAllowStoreRestart on\nAllowRetrieveRestart on\n"
                   "ModulePath /usr/lib/proftpd\nLoadModule mod_tls.c\nLoadModule mod_deflate.c\nLoadModule "
                   "mod_digest.c\n"
                   "TLSEngine on\nDeflateEngine on\nScoreboardFile none\nDelayTable none\nTransferLog none\nWtmpLog "
                   "off\n"
                   "UseReverseDNS off\nUseIPv6 off\nTLSRSACertificateFile "
                << cert << "\nTLSRSACertificateKeyFile " << key << "\n"
                << more << "\n";
            return {"proftpd", "-n", "-q", "-c", folder + "conf"};
        });
        port = m_server->port;
    }

    const std::string home;
    int port = 0;

private:
    static void run(const std::string& command) {
        if (std::system(("LD_PRELOAD= " + command).c_str()) != 0) std::fprintf(stderr, "Failed: %s\n", command.c_str());
    }
    std::optional<ServerProgram> m_server;
};

}  // namespace quarvel
