#include "CodecSamples.h"
#include "compress/PpmdDriver.h"
#include "compress/PpmdI1Platform.h"

using namespace quarvel;
using namespace codecs;

namespace {

struct Parameters {
    unsigned order, memoryMb, restoration;
    uint16_t word() const { return uint16_t((order - 1) | (memoryMb - 1) << 4 | restoration << 12); }
};

Bytes zipCoded(const Parameters& p, const Bytes& plain) {
    DataBuffer out;
    OutputDataBuffer output(out);
    _qvMemoryDataSource source(plain);
    LogNull log;
    EXPECT_TRUE(PpmdI1Platform().compress(p.restoration, p.order, p.memoryMb, source, output, {}, log));
    return bytesOf(out);
}

Bytes zipDecoded(const Parameters& p, const Bytes& coded) {
    DataBuffer out;
    OutputDataBuffer output(out);
    ChoppySource source(coded);
    LogNull log;
    EXPECT_TRUE(PpmdI1Platform().decompress(p.restoration, p.order, p.memoryMb, source, output, {}, log));
    return bytesOf(out);
}

}  // namespace

// Little memory makes the model run out of it again and again.
TEST(Ppmd, WritesAndReadsExactlyWhatOtherProgramsDo) {
    const Bytes plain = sample(2'500'000);
    Folder folder;
    folder.write("data", plain);
    for (const Parameters& p : {Parameters{8, 16, 0}, {2, 1, 0}, {16, 1, 0}, {2, 1, 1}, {6, 2, 1}, {16, 1, 1}}) {
        SCOPED_TRACE(p.word());
        const std::string options = " -mo=" + std::to_string(p.order) + " -mmem=" + std::to_string(p.memoryMb) + "m" +
                                    (p.restoration ? " -ma=1" : "");
        ASSERT_TRUE(folder.run("rm -f a.zip; 7z a -tzip -mm=PPMd" + options + " a.zip data"));
        const Bytes theirs = unzipped(folder.read("a.zip"));
        ASSERT_EQ(theirs[0] | theirs[1] << 8, p.word());
        const Bytes coded(theirs.begin() + 2, theirs.end());
        EXPECT_TRUE(zipCoded(p, plain) == coded);
        EXPECT_TRUE(zipDecoded(p, coded) == plain);
    }
}

// Few programs know a frozen model. This stream was read by one (unar 1.10) when its check value was noted here.
TEST(Ppmd, KeepsAFrozenModelAsTheOriginalDoes) {
    const Bytes plain = sample(3'000'000);
    const Parameters p{5, 1, 2};
    const Bytes coded = zipCoded(p, plain);
    EXPECT_EQ(crc32(coded), 2007869519u);
    EXPECT_TRUE(zipDecoded(p, coded) == plain);
}

TEST(Ppmd, RefusesParametersWithoutAModel) {
    DataBuffer out;
    OutputDataBuffer output(out);
    _qvMemoryDataSource source;
    LogNull log;
    EXPECT_FALSE(PpmdI1Platform().decompress(0, 1, 1, source, output, {}, log));
    EXPECT_TRUE(zipDecoded({8, 16, 0}, zipCoded({8, 16, 0}, {})).empty());
}

TEST(Ppmd, SurvivesDamagedData) {
    const Bytes plain = sample(300'000);
    for (unsigned restoration : {0u, 1u, 2u, 3u, 15u})
        for (unsigned order : {2u, 16u})
            expectSurvival(
                zipCoded({order, 1, restoration}, plain),
                [&](const Bytes& data) {
                    zipDecoded({order, 1, restoration}, data);
                },
                40);
}

// The module's own streams.

TEST(PpmdDriver, GivesBackEverySize) {
    PpmdDriver driver;
    LogNull log;
    for (size_t size : {0, 1, 2, 5000, 3'000'000, 12'000'000}) {
        SCOPED_TRACE(size);
        const Bytes plain = sample(size, unsigned(size));
        DataBuffer in(plain), coded, out;
        ASSERT_TRUE(driver.CompressBytes(in, coded, {}, log));
        ASSERT_TRUE(driver.DecompressBytes(coded, out, {}, log));
        EXPECT_TRUE(bytesOf(out) == plain);
        EXPECT_LT(coded.getSize(), size * 2 / 3 + 10);
    }
}

TEST(PpmdDriver, PiecesMakeTheSameStreamAsTheWhole) {
    const Bytes plain = sample(200'000);
    PpmdDriver driver;
    LogNull log;
    DataBuffer in(plain), whole, pieces;
    ASSERT_TRUE(driver.CompressBytes(in, whole, {}, log));
    std::mt19937 random;
    auto inPieces = [&](const Bytes& data, size_t most, auto call) {
        for (size_t at = 0, size; at < data.size(); at += size) {
            size = std::min<size_t>(1 + random() % most, data.size() - at);
            DataBuffer piece(std::span<const uint8_t>(data).subspan(at, size));
            call(at == 0, piece);
        }
    };
    inPieces(plain, 9000, [&](bool first, const DataBuffer& piece) {
        ASSERT_TRUE(first ? driver.BeginCompress(piece, pieces, {}, log) : driver.MoreCompress(piece, pieces, {}, log));
    });
    ASSERT_TRUE(driver.EndCompress(pieces, {}, log));
    EXPECT_TRUE(pieces.equals(whole));

    for (size_t most : {1, 3, 30, 5000}) {
        SCOPED_TRACE(most);
        DataBuffer out;
        inPieces(bytesOf(whole), most, [&](bool first, const DataBuffer& piece) {
            ASSERT_TRUE(first ? driver.BeginDecompress(piece, out, {}, log)
                              : driver.MoreDecompress(piece, out, {}, log));
        });
        ASSERT_TRUE(driver.EndDecompress(out, {}, log));
        EXPECT_TRUE(bytesOf(out) == plain);
    }
}

TEST(PpmdDriver, SaysWhatIsMissing) {
    PpmdDriver driver;
    ErrorLog log;
    DataBuffer nothing, some(Bytes{'a', 'b'}), out;
    EXPECT_FALSE(driver.BeginCompress(nothing, out, {}, log));
    EXPECT_EQ(log.error, "Passed 0 bytes to BeginCompress.");
    EXPECT_FALSE(driver.MoreCompress(some, out, {}, log));
    EXPECT_EQ(log.error, "Sub-allocator not yet started.");
    EXPECT_FALSE(driver.EndCompress(out, {}, log));
    EXPECT_EQ(log.error, "PPMD EncodeStreamingEnd - no min context!");
    EXPECT_FALSE(driver.BeginDecompress(nothing, out, {}, log));
    EXPECT_EQ(log.error, "Passed 0 bytes to BeginDecompress.");
    EXPECT_FALSE(driver.MoreDecompress(some, out, {}, log));
    EXPECT_EQ(log.error, "PPM decode stream not yet begun, or already finished.");
    EXPECT_TRUE(driver.EndDecompress(out, {}, log));
    EXPECT_TRUE(out.isEmpty());
}

TEST(PpmdDriver, SurvivesDamagedData) {
    PpmdDriver driver;
    LogNull log;
    DataBuffer in(sample(200'000)), coded;
    ASSERT_TRUE(driver.CompressBytes(in, coded, {}, log));
    expectSurvival(bytesOf(coded), [&](const Bytes& data) {
        DataBuffer damaged(data), out;
        driver.DecompressBytes(damaged, out, {}, log);
    });
}
