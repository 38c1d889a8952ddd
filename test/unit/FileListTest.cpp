#include "io/FileList.h"

#include <cstdlib>

#include "TempFolder.h"
#include "io/EnsureDir.h"
#include "io/FileInfo.h"
#include "io/FileSys.h"
#include "io/RandomAccessFile.h"
#include "io/SystemSettings.h"

using namespace quarvel;
namespace fs = std::filesystem;

class FileListTest : public TempFolder {
protected:
    void SetUp() override {
        TempFolder::SetUp();
        fs::create_directories(folder + "sub/deep");
        fs::create_directory(folder + "Skipped");
        for (const char* name :
             {"a.txt", "B.TXT", "c.htm", "c.html", ".hidden.txt", "sub/d.txt", "sub/deep/e.txt", "Skipped/f.txt"})
            write(name, "12345");
        fs::create_directory_symlink("..", folder + "sub/loop");
    }

    std::string list(_qvFileList2& files, const ExtPtrArrayXs* excluded = nullptr) {
        EXPECT_TRUE(files.addFiles(spec, excluded, nullptr, log));
        std::string names;
        XString path;
        for (files.rewind(); files.hasCurrent(); files.nextFile()) {
            files.getCurrentRelativePath(path);
            names += std::string(path.getUtf8()) + ' ';
        }
        return names;
    }

    FileMatchingSpec spec;
};

TEST_F(FileListTest, WalksATreeWithPatterns) {
    const std::pair<const char*, const char*> flat[] = {{"*.*", ".hidden.txt B.TXT a.txt c.htm c.html "},
                                                        {"*.txt", ".hidden.txt B.TXT a.txt "},
                                                        {"?.htm", "c.htm "},
                                                        {"*z*", ""}};
    for (auto [pattern, names] : flat) {
        _qvFileList2 files;
        files.setBaseDir(folder);
        files.setPattern(pattern);
        EXPECT_EQ(list(files), names) << pattern;
    }
    _qvFileList2 tree;
    tree.setBaseDir(folder);
    tree.setPattern("*.txt");
    tree.setRecurse(true);
    tree.setIncludeHidden(false);
    ExtPtrArrayXs excluded;
    excluded.appendObject(std::make_unique<XString>("skipped"));
    EXPECT_EQ(list(tree, &excluded), "B.TXT a.txt sub sub/d.txt sub/deep sub/loop sub/deep/e.txt ");

    // What was found stays relative to where it was looked for.
    tree.setBaseDir(folder + "sub/deep");
    EXPECT_EQ(list(tree, &excluded), "B.TXT a.txt sub sub/d.txt sub/deep sub/loop sub/deep/e.txt e.txt ");

    ExtPtrArraySb directories;
    EXPECT_TRUE(getDirsInDirectory(folder, "*", spec, directories, log));
    ASSERT_EQ(directories.getSize(), 2);
    EXPECT_EQ(directories.stringAt(0), folder + "Skipped");
    EXPECT_TRUE(getFilesInDirectory(folder + "none", "*", spec, directories, log));
    EXPECT_EQ(directories.getSize(), 2);
}

TEST_F(FileListTest, MeasuresATree) {
    TreeSize size;
    EXPECT_TRUE(treeSize(folder, true, spec, size, nullptr, log));
    EXPECT_EQ(size.fileCount, 8u);
    EXPECT_EQ(size.directoryCount, 3u);
    EXPECT_EQ(size.totalBytes, 40u);
    EXPECT_FALSE(treeSize(folder, true, spec, size, nullptr, log, [](LogBase&) { return false; }));
    EXPECT_EQ(size.fileCount, 5u);
}

TEST_F(FileListTest, MakesDirectoriesOnTheWay) {
    ExtPtrArraySb created;
    EXPECT_TRUE(ensureFile(folder + "new\\x/y/file.txt", &created, log));
    ASSERT_EQ(created.getSize(), 3);
    EXPECT_EQ(created.stringAt(0), folder + "newD");
    EXPECT_EQ(created.stringAt(2), folder + "new/x/yD");
    EXPECT_TRUE(ensureDir(folder + "new/x/y/", &created, log));
    EXPECT_EQ(created.getSize(), 3);
    EXPECT_FALSE(ensureDirUtf8(folder + "a.txt", log));  // a file has the name
    EXPECT_FALSE(ensureDirUtf8(folder + "a.txt/b", log));
    EXPECT_TRUE(ensureDirUtf8(" ", log));
    EXPECT_TRUE(ensureFileUtf8("name", log));
}

TEST_F(FileListTest, TellsWhatAFileIs) {
    qvFileInfo info;
    EXPECT_FALSE(info.loadFileInfoUtf8(folder + "none", log));
    EXPECT_TRUE(info.doesNotExist);
    EXPECT_TRUE(info.loadFileInfoUtf8(folder + "a.txt", log));
    EXPECT_EQ(info.size, 5u);
    QuarvelHandle held;
    int reason;
    ASSERT_TRUE(FileSys::openInto(held, folder + "a.txt", {.read = true, .exclusive = true}, reason, log));
    EXPECT_FALSE(info.loadFileInfoUtf8(folder + "a.txt", log));
    EXPECT_TRUE(info.accessDenied);
}

TEST_F(FileListTest, ReadsAFileAtAnyPlace) {
    std::string content(200000, 'x');
    for (size_t at : {65534, 131071, 199996}) content.replace(at, 4, "PK\5\6");
    write("big", content);
    FileAccess file;
    DataBuffer data;
    ASSERT_TRUE(file.openForReadUtf8(folder + "big", log));
    uint64_t at = 0;
    for (uint64_t expected : {65534, 131071, 199996}) {
        EXPECT_TRUE(file.scanForUInt32(at, 0x06054B50));
        EXPECT_EQ(at++, expected);
    }
    EXPECT_FALSE(file.scanForUInt32(at, 0x06054B50));
    EXPECT_TRUE(file.readExact(65534, 2, data, log));
    EXPECT_EQ(data.text(), "PK");
    EXPECT_FALSE(file.readExact(199990, size_t(1) << 40, data, log));
    EXPECT_TRUE(file.readAtMost(200000, 10, data, log));
    EXPECT_TRUE(data.isEmpty());
}

TEST_F(FileListTest, ReadsSettings) {
    setenv("XDG_CONFIG_HOME", folder.c_str(), 1);
    fs::create_directory(folder + "quarvel");
    write("quarvel/settings",
          "# proxies\n[current_user\\Software/Microsoft/Windows/CurrentVersion/Internet Settings]\n"
          "ProxyServer = http=a:21;socks=b:1080\nProxyEnable=1\n[LOCAL_MACHINE/Software/Comp/Prod]\nDir=/x y \n");
    StringBuffer value;
    bool enabled;
    EXPECT_TRUE(readIeProxy("socks", value, enabled, log));
    EXPECT_STREQ(value.getString(), "b:1080");
    EXPECT_TRUE(enabled);
    EXPECT_TRUE(readProductValue("Comp", "prod", "dir", value, log));
    EXPECT_STREQ(value.getString(), "/x y");
    EXPECT_FALSE(readProductValue("Comp", "prod", "other", value, log));
    unsetenv("XDG_CONFIG_HOME");
}
