#include <random>

#include "FileSizeLimit.h"
#include "ZipFixture.h"

using namespace quarvel;
using namespace std::string_literals;

// Many and large entries, damaged and hostile archives, and writes that fail.

namespace {

class ZipLimitsTest : public ZipFixture {};

}  // namespace

TEST_F(ZipLimitsTest, CountsEntriesOf64Bits) {
    for (int i = 0; i < 65535; ++i) add("entry" + std::to_string(i), "");
    for (int count : {65535, 65536}) {
        ASSERT_TRUE(writeTo("a.zip"));
        EXPECT_EQ(zip.system().numEntries(), count);
        EXPECT_EQ(read("a.zip").find("PK\6\6") != std::string::npos, count > 65535);
        EXPECT_EQ(askPython("import io, sys, zipfile\n"
                            "print(len(zipfile.ZipFile(io.BytesIO(sys.stdin.buffer.read())).namelist()))",
                            read("a.zip")),
                  std::to_string(count) + '\n');
        add("one more", "");
    }
    // Others write the lower 16 bits of the count, and nothing of 64 bits.
    std::string archive = read("a.zip");
    const size_t end = archive.rfind("PK\5\6"), records = archive.rfind("PK\6\6");
    archive.replace(end + 8, 4, 4, '\0').erase(records, end - records);
    write("b.zip", archive);
    ASSERT_TRUE(open("b.zip"));
    EXPECT_EQ(zip.system().numEntries(), 65536);
}

TEST_F(ZipLimitsTest, ReachesBeyond4GB) {
    // An archive behind a hole in a sparse file
    write("make.py",
          "import zipfile\n"
          "open(\"a.zip\", \"wb\").truncate(5 << 30)\n"
          "with zipfile.ZipFile(\"a.zip\", \"a\") as z: z.writestr(\"far\", \"away\")\n");
    write("read.py",
          "import zipfile\n"
          "z = zipfile.ZipFile(\"a.zip\")\n"
          "for e in z.infolist(): print(e.filename, e.header_offset >> 30, z.read(e).decode())\n");
    run("python3 make.py");
    ASSERT_TRUE(open("a.zip"));
    EXPECT_EQ(contentOf("far"), "away");
    zip.newZip("");
    add("further", "off");
    EXPECT_TRUE(zip.quickAppend(folder + "a.zip", {}, log));
    EXPECT_EQ(run("python3 read.py"), "further 5 off\nfar 5 away\n");
}

TEST_F(ZipLimitsTest, TellsDamagedData) {
    const std::string text(5000, 'x');
    for (int method : {0, 8}) {
        zip.newZip("");
        zip.system().settings.change([&](auto& settings) { settings.zipx = true, settings.zipxMethod = method; });
        add("a", text + text);
        ASSERT_TRUE(writeTo("a.zip"));
        // The lengths and the check value in the central directory, and the data
        const std::string archive = read("a.zip");
        const size_t central = archive.find("PK\1\2");
        for (size_t at : {central + 16, central + 24, size_t(34)}) {
            SCOPED_TRACE(testing::Message() << method << ' ' << at - central);
            std::string damaged = archive;
            damaged[at] = char(damaged[at] ^ 16);
            write("b.zip", damaged);
            ASSERT_TRUE(open("b.zip"));
            EXPECT_EQ(contentOf("a"), "-");
            EXPECT_EQ(unzip(), -1);
            EXPECT_FALSE(std::filesystem::exists(folder + "out/a"));
        }
        // How much may be unpacked into memory rests on the compressed length, which can't exceed the archive's.
        std::string boastful = archive;
        boastful[central + 23] = 64;
        write("b.zip", boastful);
        ASSERT_TRUE(open("b.zip"));
        EXPECT_EQ(find("a")->storedSize(), archive.size());
    }
}

TEST_F(ZipLimitsTest, KeepsTheOldArchiveWhenAWriteFails) {
    write("gone", "soon");
    write("a.txt", "old");
    run("zip -q a.zip a.txt");
    const std::string old = read("a.zip");
    ASSERT_TRUE(open("a.zip"));
    add("new", std::string(100'000, 'x'));
    add("impossible", "method").setCompressionMethod(77);
    EXPECT_FALSE(writeTo("a.zip"));
    EXPECT_FALSE(zip.quickAppend(folder + "a.zip", {}, log));
    EXPECT_TRUE(read("a.zip") == old);
    {
        // On a full disk the first write fails, and has changed the file all the same.
        const FileSizeLimit limit(old.size() + 10);
        EXPECT_FALSE(zip.quickAppend(folder + "a.zip", {}, log));
    }
    EXPECT_TRUE(read("a.zip") == old);
    DataBuffer memory;
    memory.appendStr("before");
    EXPECT_FALSE(zip.writeZipToMemory(memory, {}, log));
    EXPECT_EQ(memory.text(), "before");

    // A file that has gone is no failure.
    zip.newZip("");
    EXPECT_TRUE(zip.appendOneFileOrDir(XString(folder + "gone"), false, {}, log));
    add("stays", "here");
    std::filesystem::remove(folder + "gone");
    ASSERT_TRUE(writeTo("a.zip"));
    EXPECT_EQ(zip.system().numEntries(), 1);
    EXPECT_EQ(contentOf("stays"), "here");
}

// Its positions count from its own beginning: what is appended there would destroy entries.
TEST_F(ZipLimitsTest, AppendsToNoArchiveBehindOtherData) {
    write("b", std::string(1000, 'b'));
    run("zip -q -0 full.zip b");
    run("zip -q -0 -fz large.zip b");
    const std::string empty = "PK\5\6" + std::string(18, '\0');
    for (const std::string& archive : {read("full.zip"), read("large.zip"), empty}) {
        write("a.zip", "#!/bin/sh\n" + archive);
        ASSERT_TRUE(open("a.zip"));
        EXPECT_EQ(contentOf("b"), archive == empty ? "-" : std::string(1000, 'b')) << errors.error;
        zip.newZip("");
        add("new", "content");
        EXPECT_FALSE(zip.quickAppend(folder + "a.zip", {}, log));
        EXPECT_TRUE(read("a.zip") == "#!/bin/sh\n" + archive);
        write("a.zip", archive);
        EXPECT_TRUE(zip.quickAppend(folder + "a.zip", {}, log));
        EXPECT_TRUE(unzipAccepts("a.zip"));
    }
}

// A small archive whose entries share their data could unpack to any size.
TEST_F(ZipLimitsTest, RefusesOverlappingEntries) {
    for (const char* name : {"a", "b", "c"}) write(name, std::string(1000, name[0]));
    run("zip -q -0 a.zip a b c");
    std::string archive = read("a.zip");
    const size_t first = archive.find("PK\1\2"), second = archive.find("PK\1\2", first + 1);
    archive.replace(second + 42, 4, archive, first + 42, 4);
    write("a.zip", archive);
    ASSERT_TRUE(open("a.zip"));
    EXPECT_EQ(contentOf("a") + contentOf("b"), "--");
    EXPECT_EQ(contentOf("c"), std::string(1000, 'c'));
    EXPECT_FALSE(writeTo("b.zip"));
}

// Whatever an archive says, it is read to an end, and nothing gets outside of the folder.
TEST_F(ZipLimitsTest, SurvivesDamage) {
    const auto sample = codecs::sample(3000);
    write("data", {reinterpret_cast<const char*>(sample.data()), sample.size()});
    write("b", "second");
    std::vector<std::string> archives;
    for (const char* command : {"zip -q a.zip data b", "zip -q -fz a.zip data b", "zip -q -P geheim a.zip data b",
                                "7z a -tzip -mem=AES256 -pgeheim a.zip data b", "7z a -tzip -mm=LZMA a.zip data b",
                                "7z a -tzip -mm=PPMd a.zip data b", "7z a -tzip -mm=BZip2 a.zip data b",
                                "7z a -tzip -mm=Deflate64 a.zip data b"}) {
        run(command);
        archives.push_back(read("a.zip"));
        std::filesystem::remove(folder + "a.zip");
    }
    zip.system().setDecryptPassword("geheim");
    std::mt19937 random(7);
    int opened = 0;
    for (int round = 0; round < 3000; ++round) {
        std::string damaged = archives[size_t(round) % archives.size()];
        const size_t central = damaged.find("PK\1\2");
        for (int changes = 1 + int(random() % 4); changes-- > 0;) {
            // The headers are what matters.
            const size_t from = random() % 3 ? central : 0, size = from ? damaged.size() - central : 60;
            damaged[from + random() % size] = char(random() % 3 ? random() : random() % 2 * 255);
        }
        if (random() % 8 == 0) damaged.resize(random() % damaged.size());
        if (!zip.openZipFromMemory({reinterpret_cast<const uint8_t*>(damaged.data()), damaged.size()}, {}, log))
            continue;
        ++opened;
        unzip();
        zip.verifyPassword(log);
        for (int i = 0; auto* entry = zip.system().entryAt(i); ++i) entry->setComment("new");
        DataBuffer copy;
        [[maybe_unused]] const bool written = zip.writeZipToMemory(copy, {}, log);
    }
    EXPECT_GT(opened, 1000);
    std::filesystem::remove_all(folder + "out");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
}
