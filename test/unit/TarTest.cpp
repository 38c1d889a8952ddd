#include <random>

#include "Program.h"
#include "TempFolder.h"
#include "archive/tar/StreamingUntar.h"
#include "archive/tar/TarReader.h"
#include "io/DataSource.h"

using namespace quarvel;

namespace {

class TarTest : public TempFolder {
protected:
    // An archive with long names, extended fields and links
    std::string makeArchive(const std::string& format) {
        std::filesystem::create_directories(folder + "in/sub");
        write("in/sub/" + std::string(120, 'n'), std::string(700, 'a'));
        write("in/empty", "");
        std::filesystem::create_symlink("sub/" + std::string(120, 'n'), folder + "in/link");
        runProgram("tar --format=" + format + " -C " + folder + "in -cf " + folder + "a.tar .");
        const std::string archive = read("a.tar");
        std::filesystem::remove_all(folder + "in");
        return archive;
    }
    bool unpackInPieces(const std::string& archive, size_t pieceSize) {
        UntarSettings settings;
        settings.directory = XString(folder + "out");
        settings.capturesListing = true;
        StreamingUntar untar(settings);
        bool written = true;
        for (size_t at = 0; written && at < archive.size(); at += pieceSize)
            written = untar.writeString(std::string_view(archive).substr(at, pieceSize), {}, log);
        return untar.finishAfter(written, log);
    }
};

}  // namespace

TEST_F(TarTest, UnpacksWhatArrivesInPieces) {
    for (const char* format : {"gnu", "pax"}) {
        const std::string archive = makeArchive(format);
        for (size_t size : {1, 511, 513, 100000}) {
            ASSERT_TRUE(unpackInPieces(archive, size)) << format << ' ' << size;
            EXPECT_EQ(read("out/link"), std::string(700, 'a'));
            EXPECT_TRUE(std::filesystem::exists(folder + "out/empty"));
            std::filesystem::remove_all(folder + "out");
        }
    }
}

// Whatever a damaged archive says, it is read to an end, and nothing gets outside.
TEST_F(TarTest, SurvivesDamage) {
    const std::string archives[] = {makeArchive("gnu"), makeArchive("pax")};
    std::mt19937 random(7);
    const char bytes[] = {0, '0', '7', '9', 'x', 'L', 'g', '5', '/', '.', '\n', char(0x80), char(0xFF)};
    for (int round = 0; round < 1500; ++round) {
        std::string damaged = archives[round % 2];
        for (int changes = 1 + int(random() % 4); changes-- > 0;) {
            // Most of an archive is data: the headers are what matters.
            const size_t at = random() % 6 * 512 + random() % 512;
            damaged[at % damaged.size()] = bytes[random() % sizeof bytes];
        }
        unpackInPieces(damaged, 1 + random() % 2000);
        _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(damaged.data()), damaged.size()});
        UntarSettings settings;
        settings.directory = XString(folder + "out");
        StringBuffer listing;
        untar(source, settings, true, listing, {}, log);
        source.rewindSource();
        [[maybe_unused]] const bool listed = listTar(source, "utf-8", listing, {}, log);
    }
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        EXPECT_TRUE(entry.path().filename() == "out" || entry.path().filename() == "a.tar") << entry.path();
}
