#pragma once

#include <pwd.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "Program.h"
#include "ServerProgram.h"

namespace quarvel {

// SSH servers that none of us wrote. Each has its files in the test's folder, and ends with the object. Who logs in is
// the test's affair: these know the users of this machine.

// A host key as OpenSSH keeps them, of "rsa", "dsa", "ecdsa -b 384" or "ed25519". Made once for a folder.
inline std::string sshHostKey(const std::string& folder, const std::string& type) {
    std::string path = folder + "host_" + type;
    std::erase(path, ' ');
    if (!std::filesystem::exists(path)) runProgram("ssh-keygen -q -N '' -t " + type + " -f " + path);
    return path;
}

// The key by which a test logs in as whoever runs it. The servers of its folder allow it.
inline std::string sshLoginKey(const std::string& folder) {
    const std::string path = folder + "login_key";
    if (!std::filesystem::exists(path)) {
        runProgram("ssh-keygen -q -N '' -t ed25519 -f " + path);
        std::filesystem::copy(path + ".pub", folder + "authorized_keys");
    }
    return path;
}
inline std::string sshLoginName() { return ::getpwuid(::getuid())->pw_name; }

// OpenSSH, with further lines of its configuration.
inline std::unique_ptr<ServerProgram> startSshd(const std::string& folder, const std::string& lines = "",
                                                const std::string& hostKeyType = "ed25519") {
    const std::string hostKey = sshHostKey(folder, hostKeyType);
    ::mkdir("/run/sshd", 0755);
    return std::make_unique<ServerProgram>([&](int port) -> std::vector<std::string> {
        const std::string path = folder + "sshd_" + std::to_string(port);
        std::ofstream(path) << "ListenAddress 127.0.0.1\nPort " << port << "\nHostKey " << hostKey
                            << "\nPidFile none\nStrictModes no\nMaxStartups 100\nSubsystem sftp internal-sftp\n"
                            << "AuthorizedKeysFile " << folder << "authorized_keys\nSetEnv HOME=/nonexistent\n"
                            << lines << "\n"
                            << (lines.find("UsePAM") == std::string::npos ? "UsePAM no\n" : "");
        return {"/usr/sbin/sshd", "-D", "-e", "-f", path};
    });
}

// Dropbear. It offers an RSA key whatever it has, so that is what it gets.
inline std::unique_ptr<ServerProgram> startDropbear(const std::string& folder) {
    const std::string path = folder + "dropbear_key";
    runProgram("dropbearkey -t rsa -f " + path);
    return std::make_unique<ServerProgram>([&](int port) -> std::vector<std::string> {
        return {"dropbear", "-F", "-E", "-p", "127.0.0.1:" + std::to_string(port), "-r", path, "-P", path + ".pid"};
    });
}

// AsyncSSH, with further arguments of asyncssh.listen, such as "encryption_algs=['arcfour128']". Unlike the others it
// needs reuse_address to listen at a port where closed connections of an earlier server linger.
inline std::unique_ptr<ServerProgram> startAsyncSsh(const std::string& folder, const std::string& arguments) {
    const std::string hostKey = sshHostKey(folder, "ed25519");
    return std::make_unique<ServerProgram>([&](int port) -> std::vector<std::string> {
        return {"/usr/bin/python3", "-c",
                "import asyncio, asyncssh\n"
                "async def main():\n"
                "    await (await asyncssh.listen('127.0.0.1', " +
                    std::to_string(port) + ", reuse_address=True, server_host_keys=['" + hostKey + "'], " + arguments +
                    ")).wait_closed()\n"
                    "asyncio.run(main())\n"};
    });
}

// ProFTPD's SSH server, with further lines of its configuration.
inline std::unique_ptr<ServerProgram> startSshProftpd(const std::string& folder, const std::string& lines) {
    const std::string hostKey = sshHostKey(folder, "rsa -m PEM");
    return std::make_unique<ServerProgram>([&](int port) -> std::vector<std::string> {
        const std::string path = folder + "proftpd_" + std::to_string(port);
        std::ofstream(path) << "LoadModule mod_sftp.c\nServerType standalone\nDefaultAddress 127.0.0.1\nPort " << port
                            << "\nUseIPv6 off\n"
                            << ownerLines() << "PidFile " << path << ".pid\nScoreboardFile " << path
                            << ".scoreboard\nWtmpLog off\nTransferLog none\nSystemLog " << path
                            << ".log\nSFTPEngine on\nSFTPHostKey " << hostKey << "\n"
                            << lines << "\n";
        return {"proftpd", "-n", "-q", "-c", path};
    });
}

}  // namespace quarvel
