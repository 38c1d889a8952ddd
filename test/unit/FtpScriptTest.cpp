/*
 * Plays unusual and broken server dialogues against the FTP engine and checks what the client
 * makes of them: results, last replies, errors, local files and the exact commands sent. A test
 * sets entries in the script's table, runs engine calls and compares. heard() and received() empty
 * what they return, so some tests call them once for nothing before the step whose traffic they
 * want to see alone. A noop() that gets "200 OK" after a failure shows that commands and replies
 * are still in step.
 */
#include <gtest/gtest.h>

#include "FileSizeLimit.h"
#include "FtpScript.h"
#include "FtpSession.h"
#include "ftp/trees/FtpTreeUpload.h"

using namespace quarvel;

namespace {

// Servers that do what ours on this machine never would
class FtpScriptTest : public FtpSession {
protected:
    void SetUp() override {
        FtpSession::SetUp();
        engine.settings.keepSessionLog = true;
    }
    bool connect() { return connectTo(server.port); }
    bool noop() { return engine.noop(io, log); }
    std::string lastReply() {
        StringBuffer reply;
        engine.getLastReply(reply);
        return reply.getString();
    }
    FtpScript server;
};

bool has(const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; }

}  // namespace

TEST_F(FtpScriptTest, ReadsRepliesOfAllForms) {
    ASSERT_TRUE(connect()) << errors();
    // In the second case the reply ends just at "250 Done": a line too short for a code, an empty
    // one, an indented 250 and one with another code and a dash are all inside it.
    constexpr struct {
        const char *reply, *last;
        const char* fault;  // null for a good one
    } cases[] = {
        {"250 Done", "250 Done", nullptr},
        {"250-First\r\n250-\r\n12\r\n\r\n 250 no end\r\n123-nor this\r\nfree text\r\n250 Done", "250 Done", nullptr},
        {"250-First\r\n251 Done", "251 Done", "does not match the 1st response line"},
        {"250", "250", "no status code"},
        {"ok", "ok", "too short"},
        {"500 No", "500 No", nullptr},
    };
    for (const auto& each : cases) {
        server.answers["STAT"] = {each.reply};
        StringBuffer text;
        errors();
        EXPECT_EQ(engine.stat(text, io, log), !each.fault && each.reply[0] != '5') << each.reply;
        EXPECT_EQ(lastReply(), each.last);
        EXPECT_TRUE(!each.fault || has(errors(), each.fault)) << each.reply;
        // If a line of the reply were left unread, it would be taken as the answer to this
        // command.
        EXPECT_TRUE(noop()) << errors();
        EXPECT_EQ(lastReply(), "200 OK");
    }
}

TEST_F(FtpScriptTest, ALateReplyAnswersNoOtherCommand) {
    ASSERT_TRUE(connect()) << errors();
    // Nothing is said at first, so stat() gives up after 200 ms, while "211 Late" comes after 600.
    // The next command has to pass over it to get its own reply.
    server.answers["STAT"] = {.first = "", .last = "211 Late", .lastAfterMs = 600};
    engine.settings.idleTimeoutMs = 200;
    StringBuffer text;
    EXPECT_FALSE(engine.stat(text, io, log));
    engine.settings.idleTimeoutMs = 10000;
    EXPECT_TRUE(noop()) << errors();
    EXPECT_EQ(lastReply(), "200 OK");
    // One that nobody asked for
    server.answers["STAT"] = {.first = "211 Status\r\n220 Extra"};
    EXPECT_TRUE(engine.stat(text, io, log) && noop()) << errors();
    EXPECT_EQ(lastReply(), "200 OK");
    // A line that comes byte by byte is one that doesn't come.
    server.answers["STAT"] = {.first = "211 " + std::string(36, '.'), .dribbles = true};
    engine.settings.idleTimeoutMs = 300;
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(engine.stat(text, io, log));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1500));
    engine.settings.idleTimeoutMs = 10000;
    EXPECT_TRUE(noop()) << errors();
    server.answers["STAT"] = {.first = "421 Closing", .closes = true};
    EXPECT_FALSE(engine.stat(text, io, log));
    EXPECT_FALSE(noop());
    EXPECT_TRUE(has(errors(), "Not connected to an FTP server.  The connection was previously lost"));
}

TEST_F(FtpScriptTest, SecretsStayOutOfAllLogs) {
    server.answers["USER"] = {"331 Password"};
    server.answers["PASS"] = {"332 Account"};
    engine.settings.account = "4711";
    log.setVerbose(true);
    ASSERT_TRUE(connect()) << errors();
    // A raw command can hold the password too, here in lower case, after blanks or behind the word
    // "Quote".
    EXPECT_TRUE(engine.quote("  pass s3cret \r\n", io, log));
    EXPECT_TRUE(engine.quote("Quote pass s3cret", io, log));
    // The 332 to PASS is what brings the account into play. The secrets must go over the wire as
    // they are; it is the logs that mask them.
    EXPECT_TRUE(has(server.heard(), "USER zoe\nPASS s3cret\nACCT 4711\n"));
    StringBuffer session;
    engine.getSessionLog(session);
    for (const std::string& text : {errors(), std::string(session.view())}) {
        EXPECT_FALSE(has(text, "s3cret") || has(text, "4711")) << text;
        EXPECT_TRUE(has(text, "PASS *")) << text;
    }
}

TEST_F(FtpScriptTest, GreetingsDecide) {
    server.greeting = "421 Too many users";
    EXPECT_FALSE(connect());
    // The two reasons tell a refusing greeting, 200, from a refused AUTH TLS, 201 below.
    EXPECT_EQ(io.found.connectFailReason, 200);
    EXPECT_FALSE(engine.isConnected());
    server.greeting = "221 Once more";
    EXPECT_TRUE(connect()) << errors();
    // Who asked for TLS must not go on without.
    engine.settings.authTls = true;
    server.answers["AUTH"] = {"502 What?"};
    EXPECT_FALSE(engine.ftpConnect(io, log));
    EXPECT_EQ(io.found.connectFailReason, 201);
    // The login must not go ahead on the connection that stayed plain, so no USER may follow AUTH
    // TLS.
    EXPECT_FALSE(engine.Login(io, log));
    EXPECT_FALSE(has(server.heard(), "AUTH TLS\nUSER"));
}

TEST_F(FtpScriptTest, WhatOneServerSaidHoldsForNoOther) {
    // The charset is set twice: the setting in use, which a FEAT with UTF8 turns to utf-8, and the
    // one under own, which is back in use after the next connection.
    engine.settings.commandCharset = engine.settings.own.commandCharset = "iso-8859-2";
    server.greeting = "220 GIS FTP Server (java -1) ProFTPD 1";
    server.answers["FEAT"] = {"211 UTF8 XCRC MLST SIZE"};
    server.answers["MLSD"] = {"500 What?"};
    server.answers["LIST"] = {"550 None"};
    ASSERT_TRUE(connect()) << errors();
    EXPECT_EQ(names(), "") << errors();
    EXPECT_TRUE(engine.server().skipType && engine.server().proFtpd && engine.server().xcrc);
    EXPECT_TRUE(engine.settings.commandCharset.equals("utf-8"));
    server.greeting = "220 Ready";
    server.answers["FEAT"] = {"500 What?"};
    server.heard();
    EXPECT_FALSE(connect());  // without FEAT
    EXPECT_TRUE(has(server.heard(), "TYPE I\n"));
    EXPECT_FALSE(engine.server().proFtpd || engine.server().xcrc || engine.server().size);
    EXPECT_TRUE(engine.settings.commandCharset.equals("iso-8859-2"));
    // The 500 to MLSD had turned allowMlsd off for the first server.
    EXPECT_TRUE(engine.settings.dirListingCharset.equals("ansi") && engine.settings.allowMlsd);
}

TEST_F(FtpScriptTest, PrivateDataNeverGoInTheClear) {
    server.answers["STOR"] = {"150 Go", "", "226 Done"};
    // A 200 to PROT whose text speaks of falling back to clear must count as a refusal as much as
    // the 534.
    for (const char* reply : {"534 No", "200 Fallback to clear"}) {
        server.answers["PROT"] = {reply};
        engine.settings.dataProtection = "private";
        ASSERT_TRUE(connect()) << errors();
        server.heard();
        EXPECT_FALSE(upload("a", "content"));
        EXPECT_FALSE(has(server.heard(), "STOR"));
        engine.settings.dataProtection = "control";
        EXPECT_TRUE(upload("a", "content")) << errors();
    }
}

TEST_F(FtpScriptTest, LoginsGoThroughProxies) {
    server.answers["USER"] = {"331 Password"};
    server.answers["PASS"] = {"230 In"};
    server.answers["USER asks@ftp.example:2121 px"] = server.answers["USER"];
    // px and ppw are the login at the proxy, asks and pw the one at the server behind it. Methods
    // 1 and 7 differ just in the port after SITE; method 8 joins both logins in one USER and one
    // PASS.
    constexpr struct {
        int method;
        const char* commands;
    } cases[] = {
        {1, "USER px\nPASS ppw\nSITE ftp.example\nUSER asks\nPASS pw\n"},
        {2, "USER asks@ftp.example:2121\nPASS pw\n"},
        {3, "USER px\nPASS ppw\nUSER asks@ftp.example:2121\nPASS pw\n"},
        {4, "USER asks@ftp.example:2121 px\nPASS pw\n"},
        {5, "USER px\nPASS ppw\nOPEN ftp.example\nUSER asks\nPASS pw\n"},
        {6, "USER px@ftp.example\nPASS\nUSER asks\nPASS pw\n"},
        {7, "USER px\nPASS ppw\nSITE ftp.example:2121\nUSER asks\nPASS pw\n"},
        {8, "USER asks@px@ftp.example:2121\nPASS pw@ppw\n"},
        {9, "USER px\nPASS ppw\nUSER asks\nPASS pw\n"},
    };
    for (const auto& each : cases) {
        engine.settings.hostname = "ftp.example";
        engine.settings.port = 2121;
        engine.settings.username = "asks";
        engine.settings.password = "pw";
        ASSERT_TRUE(engine.ProxyConnect("127.0.0.1", server.port, io, log)) << errors();
        EXPECT_TRUE(engine.loginProxy(each.method, "px", "ppw", io, log)) << errors();
        EXPECT_EQ(server.heard(), each.commands + std::string("TYPE I\n"));
    }
    // The unknown method must also take back the verified login that method 9 left behind.
    EXPECT_FALSE(engine.loginProxy(10, "px", "ppw", io, log));
    EXPECT_FALSE(engine.state.snapshot().loginVerified);
}

TEST_F(FtpScriptTest, OneTimePasswordsAnswerChallenges) {
    engine.settings.password = "s3cret";
    server.answers["PASS"] = {"230 In"};
    // With this challenge, PASS carries an answer computed from it and not the password itself.
    server.answers["USER"] = {"331 otp-md5 99 TeSt ext, Password required for skey"};
    ASSERT_TRUE(connect()) << errors();
    EXPECT_FALSE(has(server.heard(), "s3cret"));
    // The number says how often the hash is to be run. 99 is fine, but two billion rounds would
    // keep the client busy for long, so the login fails.
    server.answers["USER"] = {"331 otp-md5 2000000000 TeSt, Password required for skey"};
    EXPECT_FALSE(connect());
    // Without the words after the seed this isn't taken for a challenge, and the password goes out
    // as it is.
    server.answers["USER"] = {"331 otp-md5 99 TeSt"};
    ASSERT_TRUE(connect()) << errors();
    EXPECT_TRUE(has(server.heard(), "PASS s3cret\n"));
}

// Without its slash, a path is that of another file, unless the session is in the root.
TEST_F(FtpScriptTest, LeadingSlashesAreDroppedOnlyAtTheRoot) {
    ASSERT_TRUE(connect()) << errors();
    server.answers["DELE /a"] = server.answers["RNTO /a"] = {"550 No"};
    server.answers["RNFR"] = {"350 To?"};
    server.answers["MKD"] = {"550 Directory already exists"};
    for (const char* directory : {"/", "/home"}) {
        const bool atRoot = directory[1] == 0;
        server.answers["PWD"] = {"257 \"" + std::string(directory) + "\" is where you are"};
        server.heard();
        EXPECT_EQ(engine.deleteFile("/a", io, log), atRoot) << errors();
        EXPECT_EQ(engine.renameFile("b", "/a", io, log), atRoot) << errors();
        // A failed RNTO uses up its RNFR, so the second attempt sends both again. In /home the
        // look at PWD ends the matter, as "a" would be /home/a.
        EXPECT_EQ(server.heard(), atRoot ? "DELE /a\nPWD\nDELE a\nRNFR b\nRNTO /a\nPWD\nRNFR b\nRNTO a\n"
                                         : "DELE /a\nPWD\nRNFR b\nRNTO /a\nPWD\n");
        // A directory that is there already is as good as made, but below, a target of RNTO that
        // exists remains a failure.
        EXPECT_TRUE(engine.createRemoteDir("x", io, log));
    }
    server.answers["RNTO"] = {"550 b already exists"};
    EXPECT_FALSE(engine.renameFile("a", "b", io, log));
}

TEST_F(FtpScriptTest, OnlyWholeDownloadsSucceed) {
    ASSERT_TRUE(connect()) << errors();
    const std::string old = "what was there";
    // With 8 bytes announced and 7 received, the download fails in spite of the 226; a 426 fails
    // it though all 7 came.
    constexpr struct {
        const char *first, *data, *last;
        bool success;
        const char* left;  // of the local file; null: the old content
    } cases[] = {
        {"550 No", nullptr, "", false, nullptr},
        {"150 Here (7 bytes)", "content", "226 Done", true, "content"},
        {"150 Here", "content", "226 Done", true, "content"},
        {"150 Here (8 bytes)", "content", "226 Done", false, "content"},
        {"150 Here (7 bytes)", "content", "426 Broken", false, "content"},
        // A figure of nothing that is wrong, and a name that looks like one
        {"150 Here (0 bytes)", "content", "226 Done", true, "content"},
        {"150 Here is a (0 bytes).txt", "content", "226 Done", true, "content"},
    };
    for (const auto& each : cases)
        for (bool allOrNothing : {false, true}) {
            SCOPED_TRACE(testing::Message() << each.first << " / " << each.last << " " << allOrNothing);
            write("a", old);
            server.answers["RETR"] = {each.first, each.data ? std::optional<std::string>(each.data) : std::nullopt,
                                      each.last};
            EXPECT_EQ(downloadFile("a", allOrNothing), each.success) << errors();
            // || binds tighter than ?:, so old is expected where the file is never touched or
            // where allOrNothing meets a failure.
            EXPECT_EQ(read("a"), !each.left || (allOrNothing && !each.success) ? old : each.left);
            EXPECT_TRUE(noop()) << errors();
            EXPECT_EQ(lastReply(), "200 OK");
        }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);  // nothing beside it
    std::filesystem::remove(folder + "a");
    server.answers["RETR"] = {"550 No"};
    EXPECT_FALSE(downloadFile("a"));
    EXPECT_FALSE(std::filesystem::exists(folder + "a"));
}

TEST_F(FtpScriptTest, AnotherAttemptBeginsAtTheSamePlace) {
    engine.settings.restartNext = true;
    EXPECT_FALSE(downloadFile("a"));  // not connected
    EXPECT_TRUE(engine.settings.restartNext);
    ASSERT_TRUE(connect()) << errors();
    write("a", "12345");
    server.answers["RETR"] = {"425 Address already in use"};
    engine.settings.restartNext = true;
    DataBuffer data;
    OutputDataBuffer out(data);
    _qvFtp2::Download download;
    server.heard();
    EXPECT_FALSE(engine.downloadToOutput("a", 5, out, download, io, log));
    // The 425 is worth a second go, and each one sends PASV and REST anew, since REST holds just
    // for the transfer after it.
    EXPECT_EQ(server.heard(), "PASV\nREST 5\nRETR a\nPASV\nREST 5\nRETR a\n");
    // But what is sent after a look at the end of a file doesn't.
    server.answers["SIZE"] = {"213 9"};
    EXPECT_FALSE(engine.downloadEnd("a", 5, 9, out, io, log));
    // This call sets REST back to 0, so that the next transfer doesn't start at byte 5.
    EXPECT_EQ(server.heard(), "SIZE a\nPASV\nREST 5\nRETR a\nREST 0\n");
}

// The size that comes with the file may be that of the whole or of what is left.
TEST_F(FtpScriptTest, APartIsNoLongerThanTheWhole) {
    ASSERT_TRUE(connect()) << errors();
    server.answers["RETR"] = {"150 Here (2 bytes)", "", "226 Done"};
    // Resuming starts from the 8 bytes that are here. A remote file of 2 is shorter than that, so
    // the call fails; with 8 or an unknown size it succeeds, and the local file stays as it is
    // each time.
    for (const char* size : {"213 2", "213 8", "500 What?"}) {
        write("a", "12345678");
        server.answers["SIZE"] = {size};
        engine.settings.restartNext = true;
        EXPECT_EQ(downloadFile("a"), std::string(size) != "213 2") << errors();
        EXPECT_EQ(read("a"), "12345678");
    }
}

// An abort that comes between two commands ends the call, and not the session. But after REST, the server would begin
// the next file behind its start.
TEST_F(FtpScriptTest, AnAbortEndsNoMoreThanItsCall) {
    // behind starts out empty, and an empty prefix fits each value. So the monitor is handed to
    // the download alone, after behind is set, and not to connect().
    struct Stop : ProgressEvent {
        void ProgressInfo(const char*, const char* value) override {
            if (std::string_view(value).starts_with(behind)) log->requestAbort(true);
        }
        std::string_view behind;
        LogBase* log;
    } stop;
    stop.log = &log;
    ProgressMonitor monitor(&stop, 0, 100, 0);
    ASSERT_TRUE(connect()) << errors();
    // 227 is the reply to PASV, 350 the one to REST. The second case has to be last, as it loses
    // the connection and nothing here connects again.
    for (const char* behind : {"227", "350"}) {
        write("a", "12345");
        engine.settings.restartNext = true;
        stop.behind = behind;
        server.heard();
        _qvFtp2::Download download;
        EXPECT_FALSE(engine.downloadToFile("a", folder + "a", download, SocketParams(&monitor), log));
        // The request stays in the log until it is taken back, and would end noop() too.
        log.forgetAbortRequest();
        EXPECT_EQ(noop(), behind[0] == '2') << errors();
        EXPECT_FALSE(has(server.heard(), "RETR"));
    }
}

TEST_F(FtpScriptTest, AnAbortedDownloadLeavesTheSessionInOrder) {
    ASSERT_TRUE(connect()) << errors();
    struct Stop : ProgressEvent {
        void PercentDone(int, bool& abort) override { abort = true; }
    } stop;
    ProgressMonitor monitor(&stop, 10, 100, 0);
    server.answers["RETR"] = {"150 Here (10000000 bytes)", std::string(10000000, 'x'), "426 You left"};
    DataBuffer data;
    OutputDataBuffer out(data);
    _qvFtp2::Download download;
    EXPECT_FALSE(engine.downloadToOutput("a", 0, out, download, SocketParams(&monitor), log));
    EXPECT_TRUE(has(errors(), "application aborted the download"));
    EXPECT_TRUE(engine.state.snapshot().partialTransfer);
    EXPECT_TRUE(noop()) << errors();
    EXPECT_EQ(lastReply(), "200 OK");
    // Where the last reply doesn't come, nobody could tell later what answers what.
    server.answers["RETR"].last = "150 So fast";
    ProgressMonitor another(&stop, 10, 100, 0);
    for (ProgressMonitor* each : {&another, static_cast<ProgressMonitor*>(nullptr)}) {  // the second can't be written
        engine.settings.idleTimeoutMs = 1000;  // the server copies its answer before it begins
        DataBuffer more;
        OutputDataBuffer good(more);
        EXPECT_FALSE(engine.downloadToOutput("a", 0, each ? good : out, download, SocketParams(each), log));
        EXPECT_FALSE(engine.isConnected()) << errors();
        engine.settings.idleTimeoutMs = 10000;
        ASSERT_TRUE(connect()) << errors();
    }
}

TEST_F(FtpScriptTest, OnlyWhatWasSentIsUploaded) {
    ASSERT_TRUE(connect()) << errors();
    const auto answer = [&](FtpScript::Answer how) {
        server.answers["STOR"] = server.answers["APPE"] = std::move(how);
    };
    // A 250 at once, with no data connection taken, means that no content was stored. For an empty
    // file that is still right.
    answer({"250 Thank you"});
    EXPECT_FALSE(upload("a", "content"));
    EXPECT_TRUE(upload("a", "")) << errors();
    answer({"550 No"});
    EXPECT_FALSE(upload("a", "content"));
    EXPECT_TRUE(sent.skip && sent.finalStatus == 550);
    answer({"150 Go", "", "452 Disk full"});
    EXPECT_FALSE(upload("a", "content"));
    EXPECT_EQ(sent.finalStatus, 452);
    answer({"150 Go", "", "226 Done"});
    engine.settings.allocateSize = 7;
    server.received();
    server.heard();
    // The line break at the end of the name must not reach the wire, where it would end the
    // command early.
    EXPECT_TRUE(upload("a\r\n", "content")) << errors();
    EXPECT_EQ(server.received(), "content");
    EXPECT_EQ(server.heard(), "ALLO 7\nPASV\nSTOR a\n");
    // Nobody knows how much is there: a second beginning would double it.
    server.answers["SIZE"] = {"502 What?"};
    engine.settings.restartNext = true;
    EXPECT_TRUE(upload("a", "content")) << errors();
    EXPECT_TRUE(has(server.heard(), "STOR a"));
    // The server has 3 of the 7 bytes, so "con" is skipped and APPE adds "tent".
    server.answers["SIZE"] = {"213 3"};
    engine.settings.restartNext = true;
    server.received();
    EXPECT_TRUE(upload("a", "content")) << errors();
    EXPECT_EQ(server.received(), "tent");
    EXPECT_TRUE(has(server.heard(), "APPE a"));
}

// On a full disk each further file would cost the old one.
TEST_F(FtpScriptTest, ATreeCostsNoFileThatIsThere) {
    ASSERT_TRUE(connect()) << errors();
    server.answers["PWD"] = {"257 \"/\""};
    std::filesystem::create_directory(folder + "tree");
    write("tree/a", "content");
    write("tree/b", "content");
    ProgressEvent nobody;
    const FtpWalk walk{engine, io, log, nobody};
    // The commands are those after the first PASV of an upload. Where the reply tells of a full
    // disk or quota, tree/b isn't tried; "553 Bad name" concerns just the one file, and the walk
    // goes on.
    const struct {
        FtpScript::Answer answer;
        const char* commands;
    } cases[] = {
        {{"150 Go", "", "226 Done"}, "STOR a\nPASV\nSTOR b\n"},
        {{"150 Go", "", "550 No space left on device"}, "STOR a\n"},
        {{"552 Quota exceeded"}, "STOR a\n"},
        {{"553 Bad name"}, "STOR a\nPASV\nSTOR b\n"},
    };
    server.answers["STOR b"] = {"150 Go", "", "226 Done"};
    for (const auto& each : cases) {
        server.answers["STOR a"] = each.answer;
        server.heard();
        const FtpScript::Answer& answer = each.answer;
        const std::string reply = answer.last.empty() ? answer.first : answer.last;
        const bool isWhole = reply == "226 Done";
        EXPECT_EQ(uploadFtpTree(walk, {.localRoot = XString(folder + "tree")}), isWhole) << errors();
        const std::string heard = server.heard();
        EXPECT_EQ(heard.substr(heard.find("PASV\nSTOR")), "PASV\n" + std::string(each.commands) + "CWD /\n");
        if (!isWhole) {
            EXPECT_EQ(lastReply(), reply);  // and not that to CWD
        }
    }
    // Nobody knows what would be sent where the server leaves while a file is compared. It is, also where the server's
    // clock is behind.
    const time_t past = time(nullptr) - 7200;
    char listed[80];
    // The line looks like "-rw-r--r-- 1 zoe staff 3 Jan  5 10:07 a": 3 bytes, where the local file
    // has 7, and a time two hours before that file was written.
    std::strftime(listed, sizeof listed, "-rw-r--r-- 1 zoe staff 3 %b %e %H:%M a\r\n", std::localtime(&past));
    server.answers["LIST"] = {"150 Go", listed, "226 Done"};
    server.answers["SIZE"] = {"213 3"};
    server.answers["RETR"] = {.first = "421 Bye", .closes = true};
    XString preview;
    EXPECT_FALSE(uploadFtpTree(walk, {.localRoot = XString(folder + "tree"), .mode = 1, .preview = &preview}));
    EXPECT_TRUE(has(server.heard(), "RETR a\n")) << errors();
}

// Some servers refuse a file by ending the handshake of its data connection.
TEST_F(FtpScriptTest, AFileRefusedByTlsIsLeftOut) {
    engine.settings.dataProtection = "private";
    engine.settings.quiet = true;
    ASSERT_TRUE(connect()) << errors();
    for (const char* last : {"553 No", "226 Done"}) {
        // The data must be "" and not left out, since the script takes a data connection, and so
        // can cut it, just when there is data.
        server.answers["STOR"] = {.first = "150 Go", .data = "", .last = last, .cutsData = true};
        EXPECT_FALSE(upload("a", "content"));
        EXPECT_EQ(sent.skip, last[0] == '5') << errors();
        EXPECT_TRUE(noop()) << errors();
    }
    // A download that ends so has changed nothing here.
    write("a", "old");
    server.answers["RETR"] = {.first = "150 Go", .data = "", .last = "522 No session", .cutsData = true};
    EXPECT_FALSE(downloadFile("a"));
    EXPECT_EQ(read("a"), "old");
}

TEST_F(FtpScriptTest, AFullDiskFailsADownload) {
    ASSERT_TRUE(connect()) << errors();
    struct Full : _qvOutput {
        bool writeBytesRaw(const void*, size_t, const _qvIoParams&, LogBase&) override { return false; }
    } full;
    server.answers["RETR"] = {"150 Here", "content", "226 Done"};
    _qvFtp2::Download download;
    EXPECT_FALSE(engine.downloadToOutput("a", 0, full, download, io, log));
    EXPECT_TRUE(has(errors(), "Failed to send received data to output."));
    EXPECT_TRUE(noop()) << errors();
    {
        // 7 bytes don't fit under a limit of 3. The text looked for below is that of the system
        // error EFBIG.
        const FileSizeLimit limit(3);
        EXPECT_FALSE(downloadFile("a"));
    }
    EXPECT_TRUE(has(errors(), "File too large"));
}

TEST_F(FtpScriptTest, SizesAreAskedInAnotherCharsetToo) {
    ASSERT_TRUE(connect()) << errors();
    server.answers["SIZE"] = {"550 None"};
    // The byte FC is ü in Latin-1. The entry for the word refuses the first attempt, and this one
    // for the whole line fits the second. The two blanks before the 7 must not get into the size.
    server.answers["SIZE \xFC"] = {"213  7"};
    StringBuffer size;
    EXPECT_TRUE(engine.sizeCmd("ü", true, size, io, log)) << errors();
    EXPECT_STREQ(size.getString(), "7");
    EXPECT_FALSE(engine.sizeCmd("ü", false, size, io, log));
    EXPECT_TRUE(engine.settings.commandCharset.equals("ansi"));
}

TEST_F(FtpScriptTest, ListingsAreTakenAsTheyCome) {
    server.answers["FEAT"] = {"211 MLST"};
    ASSERT_TRUE(connect()) << errors();
    const std::string list = "-rw-r--r-- 1 zoe staff 12 Jan 10 2020 a b\r\n";
    server.answers["MLSD"] = {"500 What?"};
    server.answers["LIST"] = {"150 Here", list, "226 Done"};
    EXPECT_EQ(names(), "a b ") << errors();
    EXPECT_FALSE(engine.settings.allowMlsd);
    // Some servers refuse to list an empty directory, so the first two replies count as a listing
    // without names. The 226 without a 150 before it still has a listing on its data connection.
    for (const FtpScript::Answer& answer : std::initializer_list<FtpScript::Answer>{
             {"450 No such file or directory"}, {"550 Nothing here"}, {"226 Done"}}) {
        server.answers["LIST"] = answer;
        if (answer.first[0] == '2') server.answers["LIST"].data = list;
        EXPECT_EQ(names(), answer.first[0] == '2' ? "a b " : "") << errors();
        EXPECT_TRUE(engine.isDirCacheFresh());
    }
    // Here the text decides: the same 550 that meant an empty directory is a denial with these
    // words, and so is a 226 that tells of a failed opening.
    for (const char* reply : {"550 a: Permission denied", "550 Can't check for file existence",
                              "226 Done (but failed to open directory)"}) {
        server.answers["LIST"] = {reply};
        EXPECT_EQ(names(), "failed");
        EXPECT_TRUE(engine.wasListingDenied());
    }
    server.answers["LIST"] = {"425 Can't open"};
    EXPECT_EQ(names(), "failed");
    EXPECT_FALSE(engine.wasListingDenied());
    server.answers["LIST"] = {"150 Here", list, "451 Broken"};
    EXPECT_EQ(names(), "failed");
    EXPECT_TRUE(noop()) << errors();
    // The empty line between the names gives no element, and & is escaped for XML.
    server.answers["NLST"] = {"150 Here", "a&b\r\n\r\nc\r\n", "226 Done"};
    StringBuffer xml;
    EXPECT_TRUE(engine.buildNlstXml("", xml, io, log)) << errors();
    EXPECT_TRUE(xml.contains("<nlst>\r\n<e>a&amp;b</e>\r\n<e>c</e>\r\n</nlst>")) << xml.getString();
}

TEST_F(FtpScriptTest, PassivePortsComeInManyForms) {
    ASSERT_TRUE(connect()) << errors();
    // Too few numbers, one above 255, none at all, and a port of 0 * 256 + 0 = 0. An entry for
    // PASV also keeps the script from opening a listener and writing a 227 of its own.
    for (const char* reply :
         {"227 Entering Passive Mode (1,2,3)", "227 Passive (1,2,3,4,999,1)", "227 none", "227 (0,0,0,0,0,0)"}) {
        server.answers["PASV"] = {reply};
        EXPECT_EQ(download("a"), "failed");
        EXPECT_TRUE(has(errors(), "Malformed PASV reply")) << reply;
        EXPECT_TRUE(noop()) << errors();
    }
    engine.settings.useEpsv = true;
    // The port belongs between the third and the fourth bar, as in (|||50000|). Here it is
    // missing, not a number or not where it belongs.
    for (const char* reply : {"229 none", "229 (||)", "229 (|||x|)", "229 (|1|2/3)"}) {
        server.answers["EPSV"] = {reply};
        EXPECT_EQ(download("a"), "failed");
        EXPECT_TRUE(has(errors(), "Unrecognized EPSV reply")) << reply;
    }
}
