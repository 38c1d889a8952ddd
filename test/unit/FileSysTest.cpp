#include <sys/stat.h>
#include <sys/wait.h>

#include "TempFolder.h"
#include "io/EnsureDir.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "io/HandleOutput.h"
#include "io/OutputFile.h"
#include "platform/Error.h"

using namespace quarvel;
namespace fs = std::filesystem;

namespace {

using FileSysTest = TempFolder;

XString paths(void (*join)(TextView, TextView, XString&), const char* a, const char* b) {
    XString out(a);
    join(out, b, out);
    return out;
}

}  // namespace

TEST_F(FileSysTest, PathTexts) {
    const char* joined[][3] = {{"", "..", ""},
                               {"/a", ".", "/a"},
                               {"/a/b", "..", "/a/"},
                               {"/a", "b\\c", "/a/b/c"},
                               {"/a/", "/b/c", "/a/b/c"},
                               {"/a", "C:\\b", "/a/b"},
                               {"/a b ", "c:d", "/a b /c:d"}};
    for (auto [a, b, expected] : joined) EXPECT_STREQ(paths(FileSys::combinePaths, a, b).getUtf8(), expected);
    EXPECT_STREQ(paths(FileSys::combineDirAndFilename, "/a", "x/y.txt").getUtf8(), "/a/y.txt");
    XString inside;
    for (const char* name : {"a/b", "..a", "a..\\b", "c:d"})
        EXPECT_TRUE(FileSys::combineInside("/x", name, inside)) << name;
    for (const char* name : {"", "/a", "\\a", "C:\\a", "..", "a/../b", "a\\..", "../a"})
        EXPECT_FALSE(FileSys::combineInside("/x", name, inside)) << name;
    const std::pair<const char*, const char*> canonical[] = {{"", "/"},
                                                             {"/a/./b//../c", "/a/c"},
                                                             {"/../../a", "/a"},
                                                             {"a..b/x.txt", "a..b/x.txt"},
                                                             {"../../a", "../../a"},
                                                             {"C:\\work\\..\\data\\f", "C:/data/f"},
                                                             {"/a/b/..", "/a/"},
                                                             {"a/../../b", "../b"}};
    for (auto [from, to] : canonical) {
        XString path(from);
        FileSys::canonicalizePath(path);
        EXPECT_STREQ(path.getUtf8(), to) << from;
    }
    const std::pair<const char*, const char*> cleaned[] = {{"dir/a:b?.txt", "dir/a_b_.txt"}, {"C:\\x:y", "C:\\x_y"},
                                                           {"dir/con.txt", "dir/_con.txt"},  {"COM1.log", "_COM1.log"},
                                                           {"console.txt", "console.txt"},   {"a\r\n", "a"}};
    for (auto [from, to] : cleaned) {
        XString path(from);
        FileSys::sanitizeWindowsPath(path, true, log);
        EXPECT_STREQ(path.getUtf8(), to) << from;
    }
}

TEST_F(FileSysTest, ReplacingAFileKeepsWhatItWas) {
    write("old", "old content");
    ASSERT_EQ(chown((folder + "old").c_str(), 1234, 1234), 0);
    chmod((folder + "old").c_str(), 04640);  // the right to run as the owner was the old content's
    fs::create_symlink("old", folder + "link");
    {
        FileReplacement abandoned;
        ASSERT_TRUE(abandoned.begin(folder + "link", log));
        ASSERT_TRUE(abandoned.handle().writeBytes("half", 4, log));
    }
    EXPECT_EQ(read("old"), "old content");
    ASSERT_TRUE(FileSys::writeFileX(folder + "link", "new", 3, log));
    EXPECT_EQ(read("old"), "new");
    EXPECT_TRUE(fs::is_symlink(folder + "link"));
    struct stat status;
    stat((folder + "old").c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0640u);
    EXPECT_EQ(status.st_uid, 1234u);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);  // nothing else is left behind

    fs::create_symlink("later", folder + "ahead");  // a link to a file that is still to come
    ASSERT_TRUE(FileSys::writeFileX(folder + "ahead", "x", 1, log));
    EXPECT_EQ(read("later"), "x");
    EXPECT_TRUE(FileSys::writeFileX("/dev/null", "x", 1, log));
    EXPECT_TRUE(fs::is_character_file("/dev/null"));
    EXPECT_FALSE(FileSys::writeFileX(folder, "x", 1, log));
    EXPECT_FALSE(FileSys::writeFileX(folder + "none/x", "x", 1, log));
    EXPECT_EQ(platform::lastError(), platform::pathNotFound);
}

// Another user, who may write the file but not its directory.
TEST_F(FileSysTest, ReplacingAFileWhereNoneMayBeMade) {
    if (getuid() != 0) GTEST_SKIP();
    write("old", "old content, which is longer");
    write("readonly", "stays");
    chmod((folder + "old").c_str(), 0666);
    chmod(folder.c_str(), 0755);
    pid_t child = fork();
    if (child == 0) {
        bool fine = setgid(65534) == 0 && setuid(65534) == 0 && FileSys::writeFileX(folder + "old", "new", 3, log) &&
                    !FileSys::writeFileX(folder + "readonly", "new", 3, log) &&
                    !FileSys::writeFileX(folder + "another", "new", 3, log);
        _exit(fine ? 0 : 1);
    }
    int status;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(read("old"), "new");
    EXPECT_EQ(read("readonly"), "stays");
}

TEST_F(FileSysTest, LocksAndAccess) {
    write("a", "content");
    int reason;
    QuarvelHandle first, second;
    ASSERT_TRUE(FileSys::openInto(first, folder + "a", {.read = true, .exclusive = true}, reason, log));
    EXPECT_FALSE(FileSys::createFileInto(second, folder + "a", reason, log));
    EXPECT_EQ(reason, FileSys::accessDenied);
    EXPECT_EQ(platform::lastError(), platform::sharingViolation);
    EXPECT_EQ(read("a"), "content");  // a file is not emptied by who cannot have it
    first.closeHandle();
    ASSERT_TRUE(FileSys::openForReadInto(first, folder + "a", reason, log));
    EXPECT_TRUE(FileSys::openForReadWriteInto(second, folder + "a", reason, log));
    EXPECT_FALSE(FileSys::openForReadInto(second, folder, reason, log));
    EXPECT_FALSE(FileSys::openForReadInto(second, folder + "none/x", reason, log));
    EXPECT_EQ(reason, FileSys::pathNotFound);
    std::string hidden = folder + "a" + '\0' + ".txt";
    EXPECT_FALSE(FileSys::fileExists(TextView(hidden), nullptr, log));
}

TEST_F(FileSysTest, CopyingAndMoving) {
    write("a", "content");
    fs::create_hard_link(folder + "a", folder + "same");
    EXPECT_FALSE(FileSys::copyFile(folder + "a", folder + "same", false, log));
    EXPECT_EQ(read("a"), "content");
    write("b", "other");
    EXPECT_FALSE(FileSys::copyFile(folder + "a", folder + "b", true, log));
    EXPECT_FALSE(FileSys::moveFile(folder + "a", folder + "b", log));
    EXPECT_EQ(platform::lastError(), platform::alreadyExists);
    EXPECT_TRUE(FileSys::copyFile(folder + "a", folder + "b", false, log));
    EXPECT_EQ(read("b"), "content");
    fs::last_write_time(folder + "b", fs::file_time_type() + std::chrono::hours(1));
    if (access("/dev/shm", W_OK) == 0) {  // another device
        std::string away = "/dev/shm/" + fs::path(folder).parent_path().filename().string();
        EXPECT_TRUE(FileSys::moveFile(folder + "b", away, log));
        EXPECT_FALSE(fs::exists(folder + "b"));
        EXPECT_EQ(fs::last_write_time(away), fs::file_time_type() + std::chrono::hours(1));
        EXPECT_TRUE(FileSys::moveFileReplace(away, folder + "a", log));
        EXPECT_EQ(read("a"), "content");
    }
}

TEST_F(FileSysTest, LinksAreReadAndFilesGetMoreNames) {
    std::string target;
    write("a", "content");
    fs::create_symlink("b/..\\c", folder + "link");
    EXPECT_TRUE(platform::readSymbolicLink(folder + "link", target));
    EXPECT_EQ(target, "b/..\\c");
    EXPECT_FALSE(platform::readSymbolicLink(folder + "a", target));

    EXPECT_TRUE(platform::makeHardLink(folder + "a", folder + "name"));
    EXPECT_TRUE(FileSys::isSameFile(folder + "a", folder + "name"));
    const std::pair<std::pair<const char*, const char*>, uint32_t> refused[] = {
        {{"a", "link"}, platform::alreadyExists},
        {{"none", "x"}, platform::fileNotFound},
        {{"a", "none/x"}, platform::pathNotFound}};
    for (auto& [names, reason] : refused) {
        EXPECT_FALSE(platform::makeHardLink(folder + names.first, folder + names.second));
        EXPECT_EQ(platform::lastError(), reason) << names.first;
    }
}

TEST_F(FileSysTest, DeletingATreeStaysInside) {
    write("outside", "x");
    fs::create_directories(folder + "tree/sub/deep");
    fs::create_directory(folder + "kept");
    write("kept/file", "x");
    write("tree/sub/back\\slash", "x");
    fs::create_directory_symlink("../kept", folder + "tree/link");
    fs::create_directory_symlink("kept", folder + "toplink");
    for (const char* none : {"", "  ", "/", "/tmp/..", "*"}) EXPECT_FALSE(FileSys::deleteTree(none, log)) << none;
    EXPECT_TRUE(FileSys::deleteTree(folder + "tree/", log));
    EXPECT_FALSE(fs::exists(folder + "tree"));
    EXPECT_TRUE(FileSys::deleteTree(folder + "toplink/", log));
    EXPECT_FALSE(fs::is_symlink(folder + "toplink"));
    EXPECT_EQ(read("kept/file"), "x");
    EXPECT_TRUE(FileSys::deleteTree(folder + "tree", log));  // already gone
    EXPECT_FALSE(FileSys::createDirWin32(folder + "outside", log));
    EXPECT_TRUE(FileSys::createDirWin32(folder + "kept", log));
}

TEST_F(FileSysTest, TextsFromFiles) {
    write("utf16", std::string("\xFF\xFE\xE9\0x\0", 6));
    StringBuffer text("");
    EXPECT_TRUE(text.loadFromFile(XString(folder + "utf16"), &log));
    EXPECT_STREQ(text.getString(), "\xC3\xA9x");
    XString wide("\xC3\xA9x");
    EXPECT_TRUE(wide.writeFile(folder + "out", "utf-16", true));
    EXPECT_EQ(read("out"), read("utf16"));
    EXPECT_FALSE(wide.loadFileCharset(folder + "utf16", "utf-8-verify", log));
    DataBuffer data;
    EXPECT_TRUE(data.loadFileUtf8("/proc/self/status", log));  // a file without a size
    EXPECT_GT(data.getSize(), 100u);
    EXPECT_TRUE(data.loadFileChunk(folder + "utf16", 2, 100, log));
    EXPECT_EQ(data.getSize(), 4u);
}

TEST_F(FileSysTest, NamesKeepTheirCharacters) {
    fs::create_directory(folder + "a");
    write("a/b", "in the directory");
    write("ab", "stays");
    DataBuffer data;
    EXPECT_TRUE(data.loadFileUtf8(folder + "a\\b", log));
    EXPECT_EQ(data.text(), "in the directory");
    write("a\\b", "has the name");
    EXPECT_TRUE(data.loadFileUtf8(folder + "a\\b", log));
    EXPECT_EQ(data.text(), "has the name");
    EXPECT_TRUE(FileSys::writeFileX(folder + "a\\b", "new", 3, log));
    EXPECT_EQ(read("a\\b") + read("a/b"), "newin the directory");
    EXPECT_TRUE(OutputFile::createFileUtf8(folder + "a\\b", log));
    EXPECT_EQ(read("a\\b") + read("a/b"), "in the directory");

    fs::create_directory(folder + "c\\d");
    EXPECT_TRUE(FileSys::writeFileX(folder + "c\\d\\new", "in c\\d", 6, log));
    EXPECT_TRUE(ensureFile(folder + "c\\d/e\\f/new", nullptr, log));
    XString path;
    ASSERT_TRUE(FileSys::combineInside(folder + "c\\d", "e\\f/new", path));
    EXPECT_TRUE(FileSys::writeFileX(path, "!", 1, log));
    EXPECT_EQ(read("c\\d/new") + read("c\\d/e/f/new"), "in c\\d!");

    EXPECT_TRUE(FileSys::writeFileX(folder + "a\nb", "line", 4, log));
    EXPECT_TRUE(OutputFile::createFileUtf8(folder + "ab\r", log));
    EXPECT_EQ(read("a\nb") + read("ab"), "linestays");
    EXPECT_TRUE(fs::exists(folder + "ab\r"));
    EXPECT_TRUE(data.loadFileUtf8(folder + "a\nb", log));
    EXPECT_EQ(data.text(), "line");
    EXPECT_TRUE(data.loadFileUtf8(folder + "ab\n", log));  // as read from a text
    EXPECT_EQ(data.text(), "stays");
}

// Nobody reads from the FIFO, so a write to it would wait for ever.
TEST_F(FileSysTest, ExtractedFilesTakeThePlaceOfLinksAndFifos) {
    write("outside", "x");
    fs::create_symlink("outside", folder + "link");
    ASSERT_EQ(mkfifo((folder + "fifo").c_str(), 0600), 0);
    const _qvIoParams io;
    for (const char* name : {"link", "fifo"}) {
        int reason;
        const auto file = OutputFile::createForExtract(folder + name, false, reason, log);
        ASSERT_TRUE(file && file->writeString("new", io, log) && file->closeFile());
        EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(folder + name)));
        EXPECT_EQ(read(name), "new");
    }
    EXPECT_EQ(read("outside"), "x");
}

TEST_F(FileSysTest, AnOpenFileIsAnOutputWithPlaces) {
    FileReplacement file;
    ASSERT_TRUE(file.begin(folder + "a", log));
    HandleOutput out(file.handle());
    const _qvIoParams io;
    EXPECT_TRUE(out.writeString("dropped", io, log) && out.resetOutput(log));
    EXPECT_TRUE(out.writeString("size text", io, log) && out.seekAbsolute(0, log) && out.writeString("0009", io, log));
    EXPECT_EQ(out.getPosition(), 4);
    EXPECT_TRUE(out.seekToEnd(log) && out.writeString(".", io, log) && file.commit(log));
    EXPECT_EQ(read("a"), "0009 text.");
}
