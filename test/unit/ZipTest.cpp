/*
 * Checks a ZIP library against other programs: zip, unzip, 7z and Python write archives that the
 * fixture's zip object has to read, and read those it writes. The tests share one pattern: prepare
 * files or entries, run a command or write the archive, then compare contents, names or counts.
 * After a successful write the same zip object is used to read the new archive back, so those
 * checks have to come after the write. The last test goes through a listener instead, whose
 * answers to progress callbacks decide which files are skipped and when the work stops.
 */
#include "ZipFixture.h"

using namespace quarvel;
using namespace std::string_literals;

namespace {

class ZipTest : public ZipFixture {
protected:
    // Built anew for each test, as GoogleTest constructs a fresh fixture object every time. The
    // lambda turns the 300,000 sample bytes into a string, so that it can be compared directly
    // with contents and command output.
    const std::string text = [] {
        const auto bytes = codecs::sample(300'000);
        return std::string(bytes.begin(), bytes.end());
    }();
};

// Skips one file, or stops behind it.
class Listener final : public ProgressEvent {
public:
    explicit Listener(std::string name, bool stops = false) : m_name(std::move(name)), m_stops(stops) {}

    // With m_stops set nothing is skipped here, so the meant file is processed and the callback
    // after it can abort.
    void AddingFile(const char* path, uint64_t, bool& skip) override { skip = isMeant(path) && !m_stops; }
    void ZippingFile(const char* path, uint64_t, bool& skip) override { skip = isMeant(path) && !m_stops; }
    // No look at m_stops is needed: a listener that does not stop has already asked to skip the
    // file that would match here.
    void FileZipped(const char* path, uint64_t, uint64_t, bool& abort) override { abort = isMeant(path); }
    void UnzippingFile(const char* path, uint64_t, uint64_t, bool, bool& skip) override {
        skip = isMeant(path) && !m_stops;
    }
    void FileUnzipped(const char* path, uint64_t, uint64_t, bool, bool& abort) override { abort = isMeant(path); }
    // Progress may stand still but not fall back within a run. A run that follows another starts
    // low again, so takePercent() has to reset the value in between.
    void PercentDone(int percent, bool& abort) override {
        EXPECT_GE(percent, m_percent);
        m_percent = percent;
        abort = false;
    }
    int takePercent() { return std::exchange(m_percent, 0); }

private:
    // Compares only the end, so "b" fits "in/b" as well as a full path to it. It would also fit
    // any longer name that ends in b.
    bool isMeant(const std::string& path) const { return path.ends_with(m_name); }

    std::string m_name;
    bool m_stops;
    int m_percent = 0;
};

}  // namespace

TEST_F(ZipTest, ReadsEveryMethodAndEncryptionOfOthers) {
    write("data", text);
    write("empty", "");
    const std::string pack = "7z a -tzip ";
    // The variants differ in more than method: -fz forces Zip64 records, and output through a pipe
    // keeps zip from going back to fill in sizes, so they follow the data. An entry packed from
    // standard input is called "-", which zipnote then renames to "data".
    for (const std::string& command :
         {"zip -q a.zip data empty"s, "zip -q -0 a.zip data empty"s, "zip -q -fz a.zip data empty"s,
          "zip -q - data empty | cat > a.zip"s, "zip -q -P geheim a.zip data empty"s,
          "cat data | zip -q -P geheim a.zip - && printf \"@ -\\n@=data\\n\" | zipnote -w a.zip"s,
          pack + "-mm=Deflate64 a.zip data"s, pack + "-mm=BZip2 a.zip data"s, pack + "-mm=LZMA a.zip data"s,
          pack + "-mm=PPMd a.zip data"s, pack + "-mem=AES256 -pgeheim a.zip data empty"s,
          pack + "-mem=AES128 -pgeheim -mm=LZMA a.zip data"s, pack + "-mem=AES192 -pgeheim -mm=Copy a.zip data"s,
          pack + "-mem=ZipCrypto -pgeheim -mm=BZip2 a.zip data"s}) {
        SCOPED_TRACE(command);
        run(command);
        ASSERT_TRUE(open("a.zip"));
        // Nothing in this test sets the encryption, so the value has to come from the opened
        // archive.
        const bool isEncrypted = zip.system().settings.snapshot().encryption != 0;
        EXPECT_EQ(isEncrypted, command.find("geheim") != command.npos);
        if (isEncrypted) {
            zip.system().setDecryptPassword("falsch");
            // A wrong password may pass the quick check by chance, about once in 256 tries with
            // the old ZIP encryption, whose check is a single byte. So the test demands only that
            // the check and the right content do not both succeed.
            EXPECT_FALSE(zip.verifyPassword(log) && contentOf("data") == text);
            zip.system().setDecryptPassword("geheim");
        }
        EXPECT_TRUE(zip.verifyPassword(log));
        // Compared inside EXPECT_TRUE because EXPECT_EQ would print both long texts on failure.
        EXPECT_TRUE(contentOf("data") == text) << errors.error;
        // Some commands pack only "data"; contentOf() then answers "-" for the entry that is not
        // there.
        EXPECT_EQ(contentOf("empty"), find("empty") ? "" : "-");
        // Both zip and 7z update an archive that exists, so a leftover would mix entries of two
        // commands.
        std::filesystem::remove(folder + "a.zip");
    }
}

TEST_F(ZipTest, WritesWhatOthersRead) {
    for (int encryption : {0, 4, 5}) {
        for (int method : {0, 8, 9, 12, 14, 98}) {
            for (int keyLength : {128, 192, 256}) {
                // Key length matters to encryption 4 only. The others run once per method, which
                // makes 6 + 6 + 18 = 30 rounds.
                if (encryption != 4 && keyLength != 256) continue;
                SCOPED_TRACE(testing::Message() << encryption << ' ' << method << ' ' << keyLength);
                zip.newZip("");
                set(encryption, "geheim");
                zip.system().settings.change([&](auto& settings) {
                    settings.encryptKeyLength = keyLength;
                    settings.zipx = true;
                    settings.zipxMethod = method;
                });
                add("data", text);
                // Added with a backslash, yet 7z is asked for "sub/small.txt" below, so the stored
                // name must have a slash.
                add("sub\\small.txt", "few");
                add("empty", "");
                ASSERT_TRUE(writeTo("a.zip"));
                EXPECT_NE(run("7z t -pgeheim a.zip").find("Everything is Ok"), std::string::npos);
                EXPECT_EQ(run("7z x -pgeheim -so a.zip sub/small.txt"), "few");
                EXPECT_TRUE(run("7z x -pgeheim -so a.zip data") == text);
                // The || chain calls unzip only for what it can read: encryption 5 with method 12
                // is tried, encryption 0 with method 14 is not.
                EXPECT_TRUE(encryption == 4 || method > 12 || unzipAccepts("a.zip"));
                // The archive is now what was written.
                EXPECT_TRUE(contentOf("data") == text) << errors.error;
                // Lookup ignores case: "SUB" finds "sub".
                EXPECT_EQ(contentOf("SUB/small.txt"), "few");
            }
        }
    }
    add("data", text);
    set(3, "geheim");
    // Encryption 3 is none of the kinds written above, and writing has to fail even though a
    // password is set.
    EXPECT_FALSE(writeTo("a.zip"));
    set(4, "");
    EXPECT_FALSE(writeTo("a.zip"));
}

TEST_F(ZipTest, CopiesEntriesOfTheOldArchive) {
    // Prints one line per entry, sorted by name. The time appears only for the year 2022, which
    // the test sets itself; other entries carry the time of the run, which cannot be compared.
    const char* listing = R"(
import io, sys, zipfile
for e in sorted(zipfile.ZipFile(io.BytesIO(sys.stdin.buffer.read())).infolist(), key=lambda e: e.filename):
    time = '{}-{:02}-{:02} {:02}:{:02} '.format(*e.date_time) if e.date_time[0] == 2022 else ''
    print((e.filename + ' ' + time + e.comment.decode()).strip()))";
    write("data", text);
    write("b", "second");
    for (const char* command : {"zip -q a.zip data b", "zip -q - data b | cat > a.zip", "zip -q -fz a.zip data b",
                                "zip -q -P geheim a.zip data b", "7z a -tzip -mem=AES256 -pgeheim a.zip data b"}) {
        SCOPED_TRACE(command);
        run(command);
        ASSERT_TRUE(open("a.zip"));
        zip.system().setDecryptPassword("geheim");
        find("b")->setFileName("d\u00E9j\u00E0\\b.txt");
        find("data")->setComment("\u65E5\u672C");
        QuarvelSysTime time;
        // DOS format: 0x5421 holds year 42 after 1980, month 1 and day 1; 0x6000 holds hour 12.
        // Together that is 2022-01-01 12:00, as the listing expects.
        time.setFromDosDateTime(0x5421, 0x6000);
        find("data")->setLastModified(time);
        // Where passwords are told by the time, it stays.
        const bool keepsTime = std::string_view(command).find("-P") != std::string_view::npos;
        // The old encryption may check the password against a byte of the entry's time. With the
        // encrypted data copied as it is, a new time would make the right password look wrong, so
        // setLastModified() must have no effect there. The search is for a capital -P, so the 7z
        // command with -pgeheim does not count.
        EXPECT_EQ(find("data")->getLastModified().year == 2022, !keepsTime);
        add("new", "third");
        // The target is also the archive the copied entries come from, so their data must be read
        // before it is replaced.
        ASSERT_TRUE(writeTo("a.zip"));
        EXPECT_NE(run("7z t -pgeheim a.zip").find("Everything is Ok"), std::string::npos);
        EXPECT_TRUE(run("7z x -pgeheim -so a.zip data") == text);
        EXPECT_EQ(askPython(listing, read("a.zip")),
                  (keepsTime ? "data "s : "data 2022-01-01 12:00 "s) + "\u65E5\u672C\nd\u00E9j\u00E0/b.txt\nnew\n");
        EXPECT_TRUE(std::string_view(command).find("AES") != std::string_view::npos || unzipAccepts("a.zip"));
        EXPECT_EQ(contentOf("D\u00C9J\u00C0/B.TXT"), "second");
        EXPECT_EQ(contentOf("new"), "third");
        EXPECT_EQ(find("data")->getComment().view(), "\u65E5\u672C");
        std::filesystem::remove(folder + "a.zip");
    }
}

TEST_F(ZipTest, ReadsNamesInOldCodePages) {
    // Python writes CP437 without saying so, and here other code pages instead of it.
    const char* program = R"(
import sys, zipfile
zipfile.ZipInfo._encodeFilenameFlags = lambda self: (self.filename.encode(sys.argv[1]), self.flag_bits)
with zipfile.ZipFile('a.zip', 'w') as z: z.writestr(sys.argv[2], 'content'))";
    // The script takes the charset and the name as arguments. Returning the flag bits unchanged
    // leaves the UTF-8 mark unset, and mode 'w' replaces the a.zip of the round before.
    write("make.py", program);
    const struct {
        const char *charset, *name;
        int oemCodePage;
    } cases[] = {{"cp437", "\u00FCber.txt", 65001},         {"cp850", "\u00FCber \u00E5\u00F8.txt", 850},
                 {"cp1252", "f\u00FCr \u00D6l.txt", 437},   {"utf-8", "\u65E5\u672C.txt", 65001},
                 {"utf-8", "caf\u00E9.txt", 437},           {"cp932", "\u65E5\u672C.txt", 932},
                 {"cp866", "\u0444\u0430\u0439\u043B", 866}};
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.charset << ' ' << each.name);
        run("python3 make.py "s + each.charset + " \"" + each.name + "\"");
        zip.system().settings.change([&](auto& settings) { settings.oemCodePage = each.oemCodePage; });
        ASSERT_TRUE(open("a.zip"));
        // Fetched by position, so a badly decoded name shows up in the failure message instead of
        // just not being found.
        EXPECT_EQ(zip.system().entryAt(0)->getFileName().view(), each.name);
        EXPECT_EQ(contentOf(each.name), "content");
    }
}

TEST_F(ZipTest, WritesNamesInOldCodePages) {
    zip.system().settings.change([&](auto& settings) { settings.oemCodePage = 437; });
    add("\u00FCber.txt", "first").setComment("gr\u00FCn");
    add("\u65E5\u672C.txt", "second");
    ASSERT_TRUE(writeTo("a.zip"));
    EXPECT_EQ(find("\u00FCber.txt")->getFileNameHex().view(), "816265722E747874");
    EXPECT_EQ(find("\u00FCber.txt")->getComment().view(), "gr\u00FCn");
    EXPECT_EQ(contentOf("\u65E5\u672C.txt"), "second");
    // The locale makes unzip create UTF-8 file names, which the reads below rely on.
    run("LC_ALL=C.UTF-8 unzip a.zip -d out");
    EXPECT_EQ(read("out/\u00FCber.txt"), "first");
    EXPECT_EQ(read("out/\u65E5\u672C.txt"), "second");
}

TEST_F(ZipTest, TakesInOtherArchives) {
    write("b", "second");
    run("zip -q other.zip b");
    set(4, "geheim");
    add("a", "first");
    // Opening in this way keeps the entry "a" added before, and must not let the unencrypted
    // archive switch off its encryption.
    ASSERT_TRUE(zip.openZip(folder + "other.zip", true, {}, log));
    ASSERT_TRUE(writeTo("a.zip"));
    EXPECT_EQ(run("7z x -so -pfalsch a.zip a"), "");  // what was to be encrypted is so
    EXPECT_EQ(run("7z x -so -pgeheim a.zip a b"), "firstsecond");
}

// A table of what is added, and which names it gets. "/" stands for the folder's whole path.
TEST_F(ZipTest, NamesWhatItAdds) {
    for (const char* dir : {"docs/img", "data/sub"}) std::filesystem::create_directories(folder + dir);
    for (const char* name : {"docs/readme.txt", "docs/img/x.png", "docs/a.txt", "data/a.txt", "data/sub/c.txt"})
        write(name, "x");
    run("mkfifo docs/pipe");  // reading it would never end
    // Entry names carry no leading slash, so the absolute folder loses its own.
    const std::string inside = folder.substr(1);
    // names lists the expected entries in sorted order, joined by spaces. Naming a directory as
    // the spec gives names relative to it ("img/x.png"), whereas a relative pattern keeps its
    // directory ("docs/a.txt"). With discardPaths the directory entries go as well, so "data/sub"
    // is missing from "a.txt c.txt".
    const struct {
        const char* spec;
        bool recurse, saveExtraPath, discardPaths;
        const char* prefix;
        std::string names;
    } cases[] = {
        {"/data/*.txt", false, false, false, "", "a.txt"},
        {"/data/*.txt", true, true, false, "",
         inside + "data/a.txt " + inside + "data/sub " + inside + "data/sub/c.txt"},
        {"/data/*.txt", true, true, true, "", "a.txt c.txt"},
        {"docs", true, false, false, "", "a.txt img img/x.png readme.txt"},
        {"docs", false, false, false, "pre", "pre/a.txt pre/readme.txt"},
        {"docs/*.txt", false, false, false, "", "docs/a.txt docs/readme.txt"},
        {".\\docs\\*.txt", false, false, false, "pre/", "pre/docs/a.txt pre/docs/readme.txt"},
        {"docs/*.txt", false, false, true, "pre/", "pre/a.txt pre/readme.txt"},
        {"docs/../data/a.txt", false, false, false, "", "data/a.txt"},
        {"/data/a.txt", false, false, false, "", "a.txt"},
        {"/data/a.txt", false, true, false, "", inside + "data/a.txt"},
        {"docs/*.none", false, false, false, "", ""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.spec << ' ' << each.prefix);
        zip.newZip("");
        zip.system().settings.change([&](auto& settings) {
            settings.appendFromDir = XString(folder);
            settings.discardPaths = each.discardPaths;
            settings.pathPrefix = each.prefix;
        });
        const std::string spec = *each.spec == '/' ? folder + (each.spec + 1) : each.spec;
        int count;
        EXPECT_TRUE(zip.appendFileEx(XString(spec), {each.recurse, each.saveExtraPath}, count, {}, log));
        // The set sorts the names, so the order in which the file system lists a directory does
        // not matter. It would also hide duplicates.
        std::set<std::string> names;
        for (int i = 0; auto* entry = zip.system().entryAt(i); ++i) names.emplace(entry->getFileName().view());
        std::string all;
        for (const std::string& name : names) all += (all.empty() ? "" : " ") + name;
        EXPECT_EQ(all, each.names);
    }
    int count;
    // Unlike a pattern without matches, a plain name that does not exist is an error.
    EXPECT_FALSE(zip.appendFileEx("missing.txt", {}, count, {}, log));
    EXPECT_FALSE(zip.appendOneFileOrDir("*.txt", false, {}, log));
}

// What names can do to those who unpack.
TEST_F(ZipTest, ExtractsNothingOutsideOfItsFolder) {
    const struct {
        const char* name;
        const char* path;  // null: refused
    } cases[] = {{"../x", nullptr},
                 {"..\\x", nullptr},
                 {"a/../../x", nullptr},
                 {"a/..", nullptr},
                 {"/x", "x"},
                 {"C:\\x", "x"},
                 {"//host/share/x", "host/share/x"},
                 {"a?b<c>|*.txt", "a?b<c>|*.txt"},
                 {"aux.c", "aux.c"},
                 {"dir\\x", "dir/x"},
                 {"", nullptr}};
    std::filesystem::create_directory(folder + "out");
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        zip.newZip("");
        add("x", "content");
        // Renamed after adding, so that the name under test reaches the archive without a file of
        // that name on disk.
        find("x")->setFileName(each.name);
        ASSERT_TRUE(writeTo("a.zip"));
        // One file unpacked, or -1 for a refused name.
        EXPECT_EQ(unzip(), each.path ? 1 : -1);
        EXPECT_EQ(read("out/"s + (each.path ? each.path : "x")), each.path ? "content" : "");
        std::filesystem::remove_all(folder + "out/");
        std::filesystem::create_directory(folder + "out");
        std::filesystem::remove(folder + "a.zip");
        // With "out" recreated and a.zip removed, only "out" may be left. A name like "../x" that
        // got through would have left a second item here.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
    }
}

TEST_F(ZipTest, DoesWhatTheListenerSays) {
    std::filesystem::create_directory(folder + "in");
    for (const char* name : {"in/a", "in/b", "in/c"}) write(name, text);
    const auto pack = [&](Listener& listener) {
        listener.takePercent();
        ProgressMonitor monitor(&listener, 0, 100, 0);
        zip.newZip(folder + "a.zip");
        int count;
        // The count is that of the files added, and it is returned only if writing succeeds as
        // well; the same monitor follows both steps.
        return zip.appendFileEx(XString(folder + "in"), {}, count, &monitor, log) && zip.writeZip(&monitor, log) ? count
                                                                                                                 : -1;
    };
    const auto unpack = [&](Listener& listener, const ZipArchive::Selection& selection) {
        listener.takePercent();
        ProgressMonitor monitor(&listener, 0, 100, 0);
        int count;
        return zip.unzipFromBaseDir(XString(folder + "out"), selection, count, &monitor, log) ? count : -1;
    };
    Listener skipping("b"), stopping("b", true), willing("none");
    EXPECT_EQ(pack(skipping), 2);
    EXPECT_EQ(pack(stopping), -1);
    // The stopped run must have left the archive of the run before it in place, which holds the
    // two entries "a" and "c".
    EXPECT_TRUE(open("a.zip"));
    EXPECT_EQ(zip.system().numEntries(), 2);
    EXPECT_EQ(pack(willing), 3);
    EXPECT_EQ(willing.takePercent(), 100);

    EXPECT_EQ(unpack(skipping, {}), 2);
    // Unlike packing, a stopped extraction is no failure: "a" and "b" are out by then, which gives
    // 2.
    EXPECT_EQ(unpack(stopping, {}), 2);  // what was done by then counts
    EXPECT_EQ(unpack(willing, {.pattern = "*B"}), 1);
    EXPECT_EQ(unpack(willing, {.pattern = "B"}), 1);
    EXPECT_EQ(willing.takePercent(), 100);
    // The files on disk were just unpacked from these same entries, so no entry is newer.
    EXPECT_EQ(unpack(willing, {.onlyNewer = true}), 0);
    zip.system().settings.change([](auto& settings) { settings.overwriteExisting = false; });
    std::filesystem::remove(folder + "out/c");
    // "a" and "b" still exist and may not be overwritten, so only the removed "c" is unpacked
    // again.
    EXPECT_EQ(unpack(willing, {}), 1);
    EXPECT_TRUE(read("out/c") == text);
}
