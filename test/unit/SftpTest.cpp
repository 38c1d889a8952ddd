#include <gtest/gtest.h>

#include "ScriptedSftpServer.h"
#include "TempFolder.h"
#include "io/DataSource.h"
#include "io/Output.h"
#include "ssh/sftp/SftpListing.h"
#include "ssh/sftp/SftpTrees.h"

using namespace quarvel;

namespace {

using Request = ScriptedSftpServer::Request;

std::string pattern(size_t size) {
    std::string text;
    for (uint32_t i = 0; text.size() < size; ++i) text += std::to_string(i * 2654435761u);
    text.resize(size);
    return text;
}

class SftpTest : public TempFolder {
protected:
    const SocketParams io;

    bool start(ScriptedSftpServer& server) { return server.session->initialize(3, io, log); }
    SftpTransfers transfers(ScriptedSftpServer& server) { return {*server.session, {}, io, log}; }
    // Empty where it failed
    std::optional<std::string> download(ScriptedSftpServer& server) {
        DataBuffer data;
        if (!transfers(server).downloadToDb("/file", data)) return {};
        return std::string(data.text());
    }
    bool remove(ScriptedSftpServer& server) {
        return server.session->command(
            SftpMessage::remove, "FXP_REMOVE", [&](DataBuffer& out) { packSshCString("/file", out); }, io, log);
    }
};

}  // namespace

TEST_F(SftpTest, AttributesComeBackInEachVersion) {
    SFtpFileAttr sent;
    sent.fileType = SFtpFileAttr::directory;
    sent.size = 5'000'000'000;
    sent.permissions = 040755;
    sent.uid = 1000, sent.gid = 100;
    sent.lastAccessTime = SFtpFileAttr::Time{-5, 6};
    sent.createTime = SFtpFileAttr::Time{7'000'000'000, 8};
    sent.lastModifiedTime = SFtpFileAttr::Time{0, 10};
    sent.owner = "Zoë", sent.group = "users";
    sent.attribBits = SFtpFileAttr::hidden, sent.attribBitsValid = 0x75;
    sent.linkCount = 3;
    sent.mimeType = "text/plain";
    sent.extended.emplace_back("name", "value");
    for (const auto& [version, flags] :
         {std::pair(3, 0x8000000Fu), std::pair(4, 0x800001FDu), std::pair(5, 0x800003FDu), std::pair(6, 0x8000FFFDu)}) {
        sent.validFlags = flags;
        DataBuffer packed;
        sent.packFileAttr(version, packed, log);
        SFtpFileAttr got;
        ByteReader in(packed.bytes());
        ASSERT_TRUE(got.unpackFileAttr(version, in, log) && in.atEnd()) << version;
        EXPECT_EQ(got.size, sent.size);
        EXPECT_TRUE(got.isDirectory());
        EXPECT_EQ(got.uid, version == 3 ? 1000u : 0u);
        EXPECT_EQ(got.owner.view(), version == 3 ? "" : "Zoë");
        EXPECT_EQ(got.lastModifiedTime->seconds, 0);
        EXPECT_EQ(got.createTime->seconds, version == 3 ? 0 : 7'000'000'000);
        EXPECT_EQ(got.attribBits, version > 4 ? sent.attribBits : 0);
        EXPECT_EQ(got.linkCount, version > 5 ? 3u : 0u);
        DataBuffer again;
        got.packFileAttr(version, again, log);
        EXPECT_TRUE(again.equals(packed)) << version;
        for (size_t size = 0; size < packed.getSize(); ++size) {
            ByteReader cut(packed.bytes().first(size));
            EXPECT_FALSE(got.unpackFileAttr(version, cut, log)) << version << " cut at " << size;
        }
    }
}

TEST_F(SftpTest, FilesComeWholeHoweverTheServerAnswers) {
    const std::string content = pattern(700'000);
    std::vector<Request> held;
    const auto hold = [&](ScriptedSftpServer& server, size_t most) {
        server.answers = [&, most](const Request& request) {
            if (request.type != SftpMessage::read) return false;
            held.push_back(request);
            if (held.size() < most && request.offset < content.size()) return true;
            for (auto last = held.rbegin(); last != held.rend(); ++last) server.serve(*last);  // the last one first
            held.clear();
            return true;
        };
    };
    for (const bool tellsSize : {true, false}) {
        for (const size_t mostAtOnce : {SIZE_MAX, size_t(9000)}) {
            for (const size_t pieces : {SIZE_MAX, size_t(5000)}) {
                ScriptedSftpServer server(content);
                server.tellsSize = tellsSize;
                server.mostAtOnce = mostAtOnce;
                server.carrier->pieces = pieces;
                ASSERT_TRUE(start(server));
                EXPECT_EQ(download(server), content) << tellsSize << mostAtOnce << pieces;
                hold(server, 2);
                EXPECT_EQ(download(server), content) << "turned round";
            }
        }
    }
}

TEST_F(SftpTest, NothingCutPassesForWhole) {
    const std::string content = pattern(200'000);
    // A server's error in the middle, a file that is shorter than it said, and more data than were asked for
    const std::function<bool(ScriptedSftpServer&, const Request&)> faults[] = {
        [](auto& server, auto& request) {
            return request.offset == 65536 && (server.sayStatus(request.id, SftpStatus::failure), true);
        },
        [](auto& server, auto& request) {
            return request.offset >= 65536 && (server.sayStatus(request.id, SftpStatus::eof), true);
        },
        [](auto& server, auto& request) {
            return request.offset == 65536 && (server.sayData(request.id, pattern(32769)), true);
        },
    };
    for (auto& fault : faults) {
        ScriptedSftpServer server(content);
        server.answers = [&](const Request& request) {
            return request.type == SftpMessage::read && fault(server, request);
        };
        ASSERT_TRUE(start(server));
        EXPECT_EQ(download(server), std::nullopt);
        server.answers = [](auto&) { return false; };
        EXPECT_EQ(download(server), content) << "the session goes on";
    }
}

TEST_F(SftpTest, LateAnswersBelongToTheirRequests) {
    ScriptedSftpServer server(pattern(100));
    ASSERT_TRUE(start(server));
    uint32_t unanswered = 0;
    server.answers = [&](const Request& request) {
        return request.type == SftpMessage::write && (unanswered = request.id, true);
    };
    XString handle;
    SftpSession::Opening opening{"/file", "writeOnly", "openExisting"};
    ASSERT_TRUE(server.session->sftpOpenFile(opening, handle, io, log));
    _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>("data"), 4});
    EXPECT_FALSE(transfers(server).writeDataSource(handle, 0, source));
    EXPECT_TRUE(io.found.timedOut);

    server.sayStatus(unanswered, SftpStatus::ok);
    server.answers = [&](const Request& request) {
        return request.type == SftpMessage::remove &&
               (server.sayStatus(request.id, SftpStatus::permissionDenied), true);
    };
    EXPECT_FALSE(remove(server));
    EXPECT_EQ(server.session->lastStatus.snapshot().code, SftpStatus::permissionDenied);
    EXPECT_FALSE(server.session->hasEnded());
}

TEST_F(SftpTest, EachRefusedWriteFailsTheUpload) {
    const std::string content = pattern(300'000);
    const std::span<const uint8_t> bytes(reinterpret_cast<const uint8_t*>(content.data()), content.size());
    ScriptedSftpServer server;
    ASSERT_TRUE(start(server));
    EXPECT_TRUE(transfers(server).uploadFileFromDb("/file", bytes));
    EXPECT_EQ(server.file, content);
    for (const auto refused : {SftpMessage::write, SftpMessage::close}) {
        server.answers = [&](const Request& request) {
            // Of the writes the last one, whose answer nobody needs to go on
            const bool refuses =
                request.type == refused && (refused == SftpMessage::close || request.offset == 288'000);
            return refuses && (server.sayStatus(request.id, SftpStatus::failure, "No space left"), true);
        };
        EXPECT_FALSE(transfers(server).uploadFileFromDb("/file", bytes)) << fxpMessageTypeName(refused);
    }
}

TEST_F(SftpTest, NothingIsReplacedUnseen) {
    ScriptedSftpServer server("newer");
    ASSERT_TRUE(start(server));
    server.answers = [&](const Request& request) {
        if (request.type != SftpMessage::openDir) return request.type == SftpMessage::stat;  // which gets no answer
        DataBuffer handle;
        packSshCString("d1", handle);
        return (server.say(SftpMessage::handle, request.id, handle), true);
    };
    write("file", "older");
    SftpTrees::Settings settings;
    settings.done = [](TextView) {};
    EXPECT_FALSE(SftpTrees(*server.session, settings, io, log).syncTreeUpload(XString(folder), "/", 2, false));
    EXPECT_EQ(server.file, "newer");
}

// Only what is not found, and a new file that is denied right below "/": by that, programs mean their home.
TEST_F(SftpTest, WhatIsDeniedIsNotLookedForElsewhere) {
    const struct {
        const char *path, *disposition;
        uint32_t refusal;
        bool isThere, triesHome;
    } cases[] = {
        {"/data/a", "openExisting", SftpStatus::noSuchFile, false, true},
        {"/data/a", "createTruncate", SftpStatus::noSuchFile, false, true},
        {"/data/a", "openExisting", SftpStatus::permissionDenied, true, false},
        {"/data/a", "createTruncate", SftpStatus::permissionDenied, false, false},
        {"/a", "createTruncate", SftpStatus::permissionDenied, false, true},
        {"/a", "createTruncate", SftpStatus::permissionDenied, true, false},
        {"/a", "openExisting", SftpStatus::permissionDenied, true, false},
    };
    for (auto& [path, disposition, refusal, isThere, triesHome] : cases) {
        SCOPED_TRACE(std::string(path) + disposition + std::to_string(refusal) + std::to_string(isThere));
        ScriptedSftpServer server;
        ASSERT_TRUE(start(server));
        server.answers = [&, refusal = refusal, isThere = isThere](const Request& request) {
            ByteReader fields = request.fields;
            StringBuffer name;
            parseSshString(fields, name);
            const bool isAtHome = name.beginsWith("./");
            if (request.type == SftpMessage::lstat && isThere) {
                DataBuffer noFlags;
                packSshUint32(0, noFlags);
                return (server.say(SftpMessage::attrs, request.id, noFlags), true);
            }
            if (request.type != SftpMessage::lstat && (request.type != SftpMessage::open || isAtHome)) return false;
            const uint32_t code = request.type == SftpMessage::lstat ? SftpStatus::noSuchFile : refusal;
            server.sayStatus(request.id, code, code == refusal && refusal == 3 ? "Permission denied" : "No such file");
            return true;
        };
        SftpSession::Opening opening{path, "readWrite", disposition};
        XString handle;
        EXPECT_EQ(server.session->sftpOpenFile(opening, handle, io, log), triesHome);
        EXPECT_EQ(opening.path.view(), triesHome ? "." + std::string(path) : path);
        EXPECT_EQ(server.session->lastStatus.snapshot().code, triesHome ? 0 : refusal);
    }
}

TEST_F(SftpTest, NonsenseEndsTheSession) {
    for (const std::string& nonsense :
         {std::string("\xFF\xFF\xFF\xFF"), std::string("\0\0\0\0", 4), std::string("\0\0\0\2\x65\0", 6),
          std::string("\0\0\0\5\x65\0\0\1\0", 9)}) {  // the answer to a request that nobody made
        ScriptedSftpServer server;
        ASSERT_TRUE(start(server));
        server.answers = [&](auto&) { return (server.carrier->arrives(nonsense), true); };
        EXPECT_FALSE(remove(server));
        EXPECT_TRUE(server.session->hasEnded());
        EXPECT_FALSE(remove(server));
    }
}

TEST_F(SftpTest, ListingsTakeTheNamesThatAreWanted) {
    DataBuffer names;
    packSshUint32(5, names);
    for (const char* name : {".", "a.TXT", "b.csv", "old.txt", "\xFC.txt"}) {
        packSshCString(name, names);
        packSshCString("-rw-r--r-- …", names);
        packSshUint32(0, names);
    }
    SftpNameFilter filter;
    filter.mustMatch = "*.txt; .", filter.mustNotMatch = "OLD*";
    std::vector<SftpEntry> entries;
    uint32_t count;
    ASSERT_TRUE(loadSshFxpName(ByteReader(names.bytes()), 3, "windows-1252", filter, entries, count, log));
    EXPECT_EQ(count, 5u);
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].filename.view(), "a.TXT");
    EXPECT_EQ(entries[1].filename.view(), "ü.txt");
    names.shorten(1);
    EXPECT_FALSE(loadSshFxpName(ByteReader(names.bytes()), 3, "", filter, entries, count, log));
}

TEST_F(SftpTest, NamesFromTheServerStayInTheirDirectory) {
    ScriptedSftpServer server("content");
    ASSERT_TRUE(start(server));
    bool isListed = false;
    server.answers = [&](const Request& request) {
        if (request.type == SftpMessage::openDir) {
            DataBuffer handle;
            packSshCString("d1", handle);
            server.say(SftpMessage::handle, request.id, handle);
        } else if (request.type == SftpMessage::readDir && !std::exchange(isListed, true)) {
            DataBuffer names;
            packSshUint32(6, names);
            for (const char* name : {"../x", "..\\x", "/tmp/x", "", "sub/x", "good"}) {
                packSshCString(name, names);
                packSshCString("", names);
                packSshUint32(SFtpFileAttr::hasPermissions, names);
                packSshUint32(0100644, names);
            }
            server.say(SftpMessage::name, request.id, names);
        } else if (request.type == SftpMessage::readDir) {
            server.sayStatus(request.id, SftpStatus::eof);
        } else {
            return false;
        }
        return true;
    };
    std::string done;
    SftpTrees::Settings settings;
    settings.done = [&](TextView path) { done += std::string(path.view()) + ' '; };
    write("outside", "");
    EXPECT_TRUE(SftpTrees(*server.session, settings, io, log).syncTreeDownload("/", XString(folder + "in"), 0, true));
    EXPECT_EQ(done, "good ");
    EXPECT_EQ(read("in/good"), "content");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
}
