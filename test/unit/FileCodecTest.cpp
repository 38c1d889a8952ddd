#include "CodecSamples.h"
#include "compress/Bzip2.h"
#include "compress/Lzw.h"
#include "compress/PpmdDriver.h"
#include "io/FileDataSource.h"

using namespace quarvel;
using namespace codecs;

namespace {

using Call = std::function<bool(const std::string& in, const std::string& out, const _qvIoParams& io, LogBase& log)>;

struct Codec {
    const char* name;
    Call compress, decompress;
};

const Codec all[] = {
    {"bzip2", [](auto& in, auto& out, auto& io, auto& log) { return QuarvelBzip2().compressFile(in, out, io, log); },
     [](auto& in, auto& out, auto& io, auto& log) { return QuarvelBzip2().decompressFile(in, out, io, log); }},
    {"LZW",
     [](auto& in, auto& out, auto& io, auto& log) {
         return QuarvelLzw().compressFileToFile(TextView(in), TextView(out), io, log);
     },
     [](auto& in, auto& out, auto& io, auto& log) {
         return QuarvelLzw().decompressFileToFile(TextView(in), TextView(out), io, log);
     }},
    {"PPMd", [](auto& in, auto& out, auto& io, auto& log) { return PpmdDriver().CompressFile(in, out, io, log); },
     [](auto& in, auto& out, auto& io, auto& log) { return PpmdDriver().DecompressFile(in, out, io, log); }},
};

class Stopper final : public ProgressEvent {
public:
    void AbortCheck(bool& abort) override { abort = true; }
    void PercentDone(int, bool& abort) override { abort = true; }
};

}  // namespace

TEST(FileCodec, WorksInPlaceAndKeepsFilesWhenItFails) {
    const Bytes data = sample(300'000);
    for (const Codec& codec : all) {
        SCOPED_TRACE(codec.name);
        Folder folder;
        LogNull log;
        folder.write("data", data);
        EXPECT_TRUE(codec.compress(folder / "data", folder / "packed", {}, log));
        EXPECT_TRUE(codec.decompress(folder / "packed", folder / "packed", {}, log));
        EXPECT_TRUE(folder.read("packed") == data);

        EXPECT_FALSE(codec.compress(folder / "missing", folder / "new", {}, log));
        EXPECT_FALSE(std::filesystem::exists(folder / "new"));
        EXPECT_FALSE(codec.compress(folder / "missing", folder / "data", {}, log));

        Stopper stopper;
        ProgressMonitor monitor(&stopper, 1, 100, 0);
        EXPECT_FALSE(codec.compress(folder / "data", folder / "data", &monitor, log));
        EXPECT_TRUE(folder.read("data") == data);

        folder.write("empty", {});
        EXPECT_TRUE(codec.compress(folder / "empty", folder / "packed", {}, log));
        EXPECT_TRUE(codec.decompress(folder / "packed", folder / "data", {}, log));
        EXPECT_TRUE(folder.read("data").empty());
    }
}

TEST(FileCodec, LeavesAFileThatIsCutOff) {
    Folder folder;
    LogNull log;
    QuarvelBzip2 bzip2;
    folder.write("data", sample(300'000));
    ASSERT_TRUE(bzip2.compressFile(folder / "data", folder / "data", {}, log));
    Bytes packed = folder.read("data");
    packed.resize(packed.size() - 20);
    folder.write("data", packed);
    EXPECT_FALSE(bzip2.decompressFile(folder / "data", folder / "data", {}, log));
    EXPECT_TRUE(folder.read("data") == packed);
}

TEST(FileDataSource, ReadsSeeksAndScans) {
    Folder folder;
    ErrorLog log;
    _qvFileDataSource source;
    EXPECT_FALSE(source.openDataSourceFile(folder / "missing", log));
    EXPECT_EQ(log.error, "Failed to open file data source.");
    EXPECT_EQ(source.getFileSize64(), -1);

    // The mark lies where two of the scan's reads meet.
    Bytes data(200'000, 'x');
    const Bytes mark{'P', 'K', 5, 6};
    std::copy(mark.begin(), mark.end(), data.begin() + 65'534);
    folder.write("data", data);
    ASSERT_TRUE(source.openDataSourceFile(folder / "data", log));
    EXPECT_EQ(source.getFileSize64(), 200'000);
    EXPECT_TRUE(source.scanForUInt32(0x06054B50, log));
    EXPECT_EQ(source.getPosition64(), 65'538);
    EXPECT_FALSE(source.scanForUInt32(0x06054B50, log));

    EXPECT_TRUE(source.seekAbsolute(65'538, log) && source.seekRelative(-4, log));
    DataBuffer out;
    bool end = false;
    EXPECT_TRUE(source.readSourceToDb(out, end, {}, 4, 0, log));
    EXPECT_EQ(bytesOf(out), mark);

    _qvOutput nowhere;
    uint64_t total = 0;
    source.rewindSource();
    EXPECT_TRUE(source.copyToOutput(nowhere, total, {}, 0, log));
    EXPECT_EQ(total, data.size());
    EXPECT_TRUE(source.endOfStream());
}
