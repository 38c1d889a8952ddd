#include <gtest/gtest.h>

#include "FtpServers.h"
#include "FtpSession.h"

using namespace quarvel;

namespace {

using FtpServersTest = FtpSession;

std::string numbers(int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += std::to_string(i) + (i % 7 ? "\n" : "\r\n");
    return text;
}

}  // namespace

TEST_F(FtpServersTest, FilesGoBothWays) {
    const ProFtpd server(folder);
    for (bool tls : {false, true})
        for (bool passive : {true, false})
            for (bool modeZ : {false, true}) {
                if (modeZ && tls != passive) continue;  // the server is slow at this
                SCOPED_TRACE(testing::Message() << "tls " << tls << ", passive " << passive << ", mode Z " << modeZ);
                const std::string content = numbers(modeZ ? 500 : 500000);
                engine.settings = {};
                engine.settings.authTls = tls;
                engine.settings.passive = passive;
                engine.settings.autoXcrc = true;
                ASSERT_TRUE(connectTo(server.port)) << errors();
                EXPECT_TRUE(!modeZ || engine.setMode('Z', io, log)) << errors();
                EXPECT_TRUE(upload("a b.txt", content)) << errors();
                EXPECT_EQ(sent.finalStatus, 226);
                EXPECT_TRUE(download("a b.txt") == content) << errors();
                EXPECT_EQ(names(), "a b.txt ") << errors();
                // This ends MODE Z, with the server too.
                EXPECT_TRUE(engine.setTransferMode(true, true, true, io, log)) << errors();
                EXPECT_TRUE(download("a b.txt") == content) << errors();
                EXPECT_TRUE(upload("empty", "")) << errors();
                EXPECT_EQ(download("empty"), "") << errors();
                EXPECT_TRUE(engine.deleteFile("a b.txt", io, log) && engine.deleteFile("empty", io, log)) << errors();
                EXPECT_EQ(names(), "") << errors();
                engine.Disconnect(true, io, log);
            }
}

TEST_F(FtpServersTest, TlsTakesWhatTheServerHas) {
    struct {
        const char* configuration;
        bool ssl;
        int protocol;
    } cases[] = {
        {"TLSOptions UseImplicitSSL", true, 0},
        {"TLSProtocol TLSv1.3\nTLSOptions NoSessionReuseRequired", false, 0},
        {"TLSProtocol TLSv1.3\nTLSOptions NoSessionReuseRequired UseImplicitSSL", true, 0},
        {"TLSOptions NoSessionReuseRequired", false, 334},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.configuration);
        std::filesystem::remove_all(folder);
        std::filesystem::create_directory(folder);
        const ProFtpd server(folder, each.configuration);
        engine.settings.ssl = each.ssl;
        engine.settings.authTls = !each.ssl;
        engine.connectionSettings.tls.protocol = each.protocol;
        engine.settings.dataProtection = "private";
        ASSERT_TRUE(connectTo(server.port)) << errors();
        EXPECT_TRUE(upload("a", "content") && download("a") == "content") << errors();
    }

    // Without a session that can be resumed, this one takes no data.
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    const ProFtpd server(folder, "TLSProtocol TLSv1.3");
    ASSERT_TRUE(connectTo(server.port)) << errors();
    errors();
    EXPECT_FALSE(upload("a", "content"));
    EXPECT_NE(errors().find("may want the TLS session of the control connection resumed"), std::string::npos);
}

TEST_F(FtpServersTest, TransfersGoOnWhereTheyStopped) {
    const ProFtpd server(folder);
    const std::string content = numbers(100000);
    const auto bytes = [&](size_t count) { return std::string_view(content).substr(0, count); };
    ASSERT_TRUE(connectTo(server.port) && upload("a", content)) << errors();
    write("a", bytes(1000));
    engine.settings.restartNext = true;
    EXPECT_TRUE(downloadFile("a")) << errors();
    EXPECT_TRUE(read("a") == content);
    EXPECT_FALSE(engine.settings.restartNext);

    ASSERT_TRUE(upload("a", bytes(1000)));
    for (int times = 0; times < 2; ++times) {  // the second has nothing left to send
        engine.settings.restartNext = true;
        EXPECT_TRUE(engine.uploadFromLocalFile("a", folder + "a", sent, io, log)) << errors();
        EXPECT_TRUE(download("a") == content);
    }
    engine.settings.restartNext = true;
    EXPECT_FALSE(upload("a", "shorter"));
    EXPECT_NE(errors().find("Already at end-of-file"), std::string::npos);
    engine.settings.restartNext = true;
    EXPECT_TRUE(upload("new", "content") && download("new") == "content") << errors();
}

TEST_F(FtpServersTest, NamesComeBackAsTheyWere) {
    const ProFtpd server(folder);
    ASSERT_TRUE(connectTo(server.port)) << errors();
    const std::string odd[] = {"a\"b", "Grüße & mehr", "日本",
                               "Gr\xFC\xDF"
                               "e"};
    for (const std::string& name : odd) {
        std::filesystem::create_directory(server.home + name);
        std::filesystem::permissions(server.home + name, std::filesystem::perms::all);
    }
    StringBuffer directory;
    for (const char* name : {"a\"b", "Grüße & mehr", "日本"}) {
        EXPECT_TRUE(engine.changeRemoteDir(name, io, log) && engine.pwd(directory, io, log)) << errors();
        EXPECT_TRUE(directory.endsWith(name)) << directory.getString();
        EXPECT_TRUE(engine.changeRemoteDir("..", io, log)) << errors();
    }
    // A server that says nothing of UTF-8, with names of an older time
    engine.settings.commandCharset = engine.settings.dirListingCharset = "ansi";
    std::filesystem::remove(server.home + "Grüße & mehr");
    std::filesystem::remove(server.home + "日本");
    EXPECT_EQ(names(), "Grüße/ a\"b/ ") << errors();
    EXPECT_TRUE(engine.changeRemoteDir("Grüße", io, log)) << errors();
}

TEST_F(FtpServersTest, AProbeEndsWhereItBegan) {
    const ProFtpd server(folder);
    ASSERT_TRUE(connectTo(server.port)) << errors();
    std::filesystem::create_directories(server.home + "far/away");
    std::filesystem::create_directories(server.home + "here");
    std::filesystem::create_directory_symlink(server.home + "far/away", server.home + "here/link");
    write("home/here/file", "");
    ASSERT_TRUE(engine.changeRemoteDir("here", io, log)) << errors();
    engine.settings.allowMlsd = false;
    engine.settings.preferNlst = true;
    EXPECT_EQ(names(), "file link ") << errors();
    StringBuffer before, after;
    ASSERT_TRUE(engine.pwd(before, io, log));
    for (const char* name : {"file", "link"}) {
        const int index = engine.dirCache().findEntryIndex(name);
        EXPECT_TRUE(engine.probeEntry(index, io, log)) << errors();
        EXPECT_EQ(engine.dirCache().at(index)->isDirectory, name[0] == 'l');
    }
    EXPECT_TRUE(engine.pwd(after, io, log) && after.equalsSb(before)) << after.getString();
    EXPECT_TRUE(engine.isDirCacheFresh());

    // What MLSD and LIST say of links
    engine.settings.preferNlst = false;
    EXPECT_EQ(names(), "file link@ ") << errors();
    engine.settings.allowMlsd = true;
    EXPECT_EQ(names(), "file link@ ") << errors();
    engine.settings.listPattern = "*.none";
    for (bool nlst : {true, false}) {
        engine.settings.preferNlst = nlst;
        EXPECT_EQ(names(), "") << errors();
    }
}

TEST_F(FtpServersTest, ProxiesLeadToTheServer) {
    const ProFtpd server(folder);
    const ServerProgram socks([](int at) {
        return std::vector<std::string>{"microsocks", "-i", "127.0.0.1", "-p", std::to_string(at)};
    });
    const ServerProgram http([&](int at) {
        write("tinyproxy.conf", "Port " + std::to_string(at) + "\nListen 127.0.0.1\nTimeout 30\nMaxClients 10\n");
        return std::vector<std::string>{"tinyproxy", "-d", "-c", folder + "tinyproxy.conf"};
    });
    engine.connectionSettings.socks.hostname = "127.0.0.1";
    engine.connectionSettings.socks.port = socks.port;
    engine.connectionSettings.socks.version = 5;
    for (bool throughHttp : {false, true}) {
        if (throughHttp) {
            engine.connectionSettings.socks = {};
            engine.connectionSettings.httpProxy.hostname = "127.0.0.1";
            engine.connectionSettings.httpProxy.port = http.port;
        }
        engine.settings.authTls = throughHttp;
        ASSERT_TRUE(connectTo(server.port)) << errors();
        EXPECT_TRUE(upload("a", "content") && download("a") == "content") << errors();
    }
}

// A clock on which minutes pass during a transfer
static uint32_t hurriedClock() {
    static std::atomic<uint32_t> now{0};
    return now += 5000;
}

TEST_F(FtpServersTest, PyftpdlibTakesAllOfIt) {
    std::filesystem::create_directory(folder + "home");
    const ServerProgram server([&](int at) {
        return std::vector<std::string>{"/usr/bin/python3", "-m", "pyftpdlib",     "-i", "127.0.0.1", "-p",
                                        std::to_string(at), "-d", folder + "home", "-u", "zoe",       "-P",
                                        "s3cret",           "-w"};
    });
    for (bool passive : {true, false}) {
        engine.settings.passive = passive;
        engine.settings.own.useEpsv = passive;
        ASSERT_TRUE(connectTo(server.port)) << errors();
        const std::string content = numbers(500000);
        EXPECT_TRUE(upload("a", content) && download("a") == content) << errors();
        EXPECT_EQ(names(), "a ") << errors();
        if (passive) {
            // It answers NOOP during the transfer, others afterwards.
            const auto clock = std::exchange(ProgressMonitor::clock, hurriedClock);
            engine.settings.largeFileMeasures = true;
            errors();
            EXPECT_TRUE(upload("a", content) && download("a") == content);
            ProgressMonitor::clock = clock;
            const std::string said = errors();
            EXPECT_NE(said.find("did nothing"), std::string::npos) << said;
            StringBuffer reply;
            EXPECT_TRUE(engine.syst(reply, io, log) && reply.beginsWith("UNIX")) << errors();
        }
        QuarvelSysTime time, read;
        time.setFromUnixTime64(false, 1700000000);
        EXPECT_TRUE(engine.setRemoteFileDateTime(time, "a", io, log) && engine.getMdtm("a", read, io, log)) << errors();
        EXPECT_EQ(read.getUnixTime64(), 1700000000);
        // A name must not bring a command.
        EXPECT_FALSE(engine.deleteFile("a\r\nDELE b", io, log));
        EXPECT_TRUE(engine.renameFile("a", "b", io, log) && engine.deleteFile("/b", io, log)) << errors();
    }
}
