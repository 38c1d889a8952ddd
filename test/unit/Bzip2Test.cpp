#include "CodecSamples.h"
#include "compress/Bzip2.h"

using namespace quarvel;
using namespace codecs;

namespace {

bool unpack(const Bytes& packed, Bytes& plain, bool* cutOff = nullptr) {
    DataBuffer out;
    OutputDataBuffer output(out);
    ChoppySource source(packed, 3000);
    LogNull log;
    QuarvelBzip2 bzip2;
    const bool done = bzip2.decompressSource(source, output, {}, log);
    plain = bytesOf(out);
    if (cutOff) *cutOff = bzip2.wasCutOff();
    return done;
}

}  // namespace

TEST(Bzip2, ReadsAndIsReadByOtherPrograms) {
    Folder folder;
    const Bytes data = sample(2'500'000);
    folder.write("data", data);
    LogNull log;
    DataBuffer in(data), packed;
    ASSERT_TRUE(QuarvelBzip2().compressDbToDb(in, packed, {}, log));
    EXPECT_TRUE(packed.text().starts_with("BZh3"));
    folder.write("ours.bz2", bytesOf(packed));
    EXPECT_TRUE(folder.run("bzip2 -dc ours.bz2 | cmp - data"));

    // One stream; several, as parallel programs write them; one with something else behind it.
    Bytes plain;
    bool cutOff = true;
    for (const char* command : {"bzip2 -c data", "pbzip2 -b1 -c data", "bzip2 -c data; echo BZhello"}) {
        SCOPED_TRACE(command);
        ASSERT_TRUE(folder.run("(" + std::string(command) + ") > theirs.bz2"));
        EXPECT_TRUE(unpack(folder.read("theirs.bz2"), plain, &cutOff));
        EXPECT_FALSE(cutOff);
        EXPECT_TRUE(plain == data);
    }
}

TEST(Bzip2, GivesWhatACutStreamHoldsAndTells) {
    const Bytes data = sample(2'000'000);
    LogNull log;
    DataBuffer in(data), packed;
    ASSERT_TRUE(QuarvelBzip2().compressDbToDb(in, packed, {}, log));
    packed.shorten(packed.getSize() / 3);
    Bytes plain;
    bool cutOff = false;
    EXPECT_TRUE(unpack(bytesOf(packed), plain, &cutOff));
    EXPECT_TRUE(cutOff);
    EXPECT_GT(plain.size(), 500'000u);
    EXPECT_TRUE(std::equal(plain.begin(), plain.end(), data.begin()));
}

TEST(Bzip2, WorksInPieces) {
    const Bytes data = sample(700'000);
    QuarvelBzip2 bzip2;
    LogNull log;
    DataBuffer packed, out, nothing;
    ErrorLog errors;
    EXPECT_FALSE(bzip2.moreCompressDb(nothing, packed, {}, errors));
    EXPECT_EQ(errors.error, "Bzip2 compression stream not initialized.");

    ASSERT_TRUE(bzip2.beginCompressDb(nothing, packed, {}, log));
    for (size_t at = 0; at < data.size(); at += 70'000) {
        DataBuffer piece(std::span<const uint8_t>(data).subspan(at, 70'000));
        ASSERT_TRUE(bzip2.moreCompressDb(piece, packed, {}, log));
    }
    ASSERT_TRUE(bzip2.endCompressDb(packed, {}, log));

    ASSERT_TRUE(bzip2.beginDecompressDb(nothing, out, {}, log));
    for (uint8_t byte : bytesOf(packed)) {
        const DataBuffer piece{std::span<const uint8_t>(&byte, 1)};
        ASSERT_TRUE(bzip2.moreDecompressDb(piece, out, {}, log));
    }
    ASSERT_TRUE(bzip2.endDecompressDb(out, {}, log));
    EXPECT_FALSE(bzip2.wasCutOff());
    EXPECT_TRUE(bytesOf(out) == data);
}

TEST(Bzip2, StoresDataBehindTheirSize) {
    QuarvelBzip2 bzip2;
    DataBuffer in(Bytes{'a', 'b', 'c'}), packed, out;
    ASSERT_TRUE(bzip2.compressWithSizeHeader(in, packed));
    const Bytes start{0xE1, 0xA7, 0x94, 0xB3, 3, 0, 0, 0, 'B', 'Z', 'h', '3'};
    EXPECT_TRUE(packed.beginsWith(start.data(), start.size()));
    ASSERT_TRUE(bzip2.decompressWithSizeHeader(packed, out));
    EXPECT_TRUE(out.equals(in));
    for (const auto& [stored, expected] : {std::pair{Bytes{0xE1, 0xA7, 0x94, 0xB3, 0, 0, 0, 0}, true},
                                           {Bytes{0xE1, 0xA7, 0x94, 0xB3, 5, 0, 0, 0}, false},
                                           {Bytes{1, 2, 3}, false},
                                           {Bytes{1, 2, 3, 4, 5, 6, 7, 8}, false}}) {
        EXPECT_EQ(bzip2.decompressWithSizeHeader(DataBuffer(stored), out), expected);
        EXPECT_TRUE(out.isEmpty());
    }
}

TEST(Bzip2, SurvivesDamagedData) {
    LogNull log;
    DataBuffer in(sample(50'000)), packed;
    ASSERT_TRUE(QuarvelBzip2().compressDbToDb(in, packed, {}, log));
    Bytes plain;
    expectSurvival(
        bytesOf(packed), [&](const Bytes& data) { unpack(data, plain); }, 60);
}
