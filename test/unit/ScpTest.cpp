/*
 * Feeds scripted bytes of an SCP sender to ScpTrees and checks the result, the files in a
 * temporary folder, the paths given to the done callback and the log. Each download gets a new
 * carrier that holds its whole script and is already closed, so nothing waits for more, and a
 * script that stops early looks like a lost connection. Folder, log and done last for one test, so
 * its downloads add to them.
 */
#include <gtest/gtest.h>

#include "ScriptedCarrier.h"
#include "TempFolder.h"
#include "core/Logger.h"
#include "platform/FileStatus.h"
#include "platform/FileSystem.h"
#include "ssh/scp/ScpTrees.h"

using namespace quarvel;

namespace {

// What a remote program sends; how the words of the other side go does not matter to it.
struct ScpTest : TempFolder {
    const SocketParams io;
    _qvLogger log;  // with its text
    ScpTrees::Settings settings;
    std::string done;

    ScpTest() {
        settings.done = [this](TextView path) { done += std::string(path.view()) + ' '; };
    }
    bool download(const std::string& script) {
        const auto carrier = makeRef<ScriptedCarrier>();
        carrier->arrives(script);
        carrier->closes();
        ScpTalk talk(carrier, {1000, 1000}, io, log);
        return ScpTrees(settings, io, log).download(talk, XString(folder), 0, true);
    }
};

// Built by count, because a plain "\0" literal would convert to an empty string and the zero bytes
// would vanish from the scripts.
const std::string zero(1, '\0');

}  // namespace

TEST_F(ScpTest, PathsAreOneWordOfTheShell) {
    const std::pair<const char*, const char*> words[] = {
        {"/a/b.txt", "/a/b.txt"}, {"a b", "\"a b\""}, {"$x`\"\\'", "\"\\$x\\`\\\"\\\\'\""},
        {"{a,b}", "\"{a,b}\""},   {"-r", "./-r"},
    };
    for (auto& [path, word] : words) EXPECT_EQ(scpCommand("-t", path).view(), std::string("scp -t ") + word);
}

TEST_F(ScpTest, TreesArriveAsTheyAreSent) {
    // The T line gives the modification time first and the access time one second later, so a
    // mix-up of the two would show. The file c is empty, hence the zero byte directly after its
    // line; the two E lines then close sub and root.
    const std::string tree = "T1000000000 0 1000000001 0\nD0755 0 root\nC0600 3 a b\nabc" + zero +
                             "\1scp: secret: Permission denied\nD0500 0 sub\nT1000000000 0 1000000001 0\nC0444 0 c\n" +
                             zero + "E\nE\n";
    // One file could not be read there: the others come, and the result says so.
    EXPECT_FALSE(download(tree));
    // The sent root's name is not part of the paths, and the unreadable file is not reported.
    EXPECT_EQ(done, "a b sub/c ");
    StringBuffer text;
    log.LastErrorText(text);
    EXPECT_TRUE(text.contains("secret: Permission denied"));
    platform::FileStatus status;
    ASSERT_TRUE(platform::getStatus((folder + "sub/c"), status));
    EXPECT_EQ(status.modified, 1000000000);
    EXPECT_EQ(status.mode & 0777, 0444u);
    ASSERT_TRUE(platform::getStatus((folder + "sub"), status));
    // This mode forbids writing, yet c was created inside, so for anyone but root it can be set
    // only after the folder's content.
    EXPECT_EQ(status.mode & 0777, 0500u);
    EXPECT_TRUE(platform::setPermissions(folder + "sub", 0755));  // else only root can remove it
    EXPECT_TRUE(download("D0755 0 .\nC0600 1 d\nd" + zero + "E\n"));
    EXPECT_TRUE(download("D0755 0 \nC0600 1 d\nd" + zero + "E\n")) << "the root of all";
    EXPECT_TRUE(download("C0600 1 e\ne" + zero));
}

TEST_F(ScpTest, NonsenseIsRefused) {
    write("old", "old");
    const std::string root = "D0755 0 root\n", end = "E\nE\n";
    const std::string scripts[] = {
        "",
        root + "C0600 1 ../x\nx" + zero + end,
        root + "C0600 1 ..\\x\nx" + zero + end,
        root + "D0755 0 ..\nC0600 1 x\nx" + zero + "E\n" + end,
        root + "C0600 -1 x\nx" + zero + end,
        root + "C0600 99999999999999999999 x\nx" + zero + end,
        root + "C0600 1\n" + end,
        root + "T1 0 1 0\nE\n",
        root + "Hello\n",
        root + "C0600 9 old\nnew",  // cut off
        root + "C0600 3 old\nnew\1scp: old: Input/output error\n" + end,
        root + "E\1",  // no end of the line
        root,          // no end of the root
        "E\n",
        "\2scp: no\n",
    };
    for (auto& script : scripts) EXPECT_FALSE(download(script)) << script;
    EXPECT_EQ(done, "");
    size_t count = 0;
    // Goes into subfolders too, so a partial file or a folder left by a refused script would raise
    // the count above 1.
    for (auto& entry : std::filesystem::recursive_directory_iterator(folder)) count += entry.exists();
    EXPECT_EQ(count, 1u) << "nothing but the old file";
    EXPECT_EQ(read("old"), "old");
}
