#include "CodecSamples.h"
#include "compress/LzmaDecoder.h"

using namespace quarvel;
using namespace codecs;

namespace {

bool unpack(const Bytes& packed, uint64_t size, Bytes& plain, size_t most = 3000) {
    DataBuffer out;
    OutputDataBuffer output(out);
    ChoppySource source(packed, most);
    LogNull log;
    const bool done = lzmaDecompress(output, source, size, {}, log);
    plain = bytesOf(out);
    return done;
}

// A .lzma file has the size between the properties and the data.
Bytes withoutSize(Bytes file) {
    file.erase(file.begin() + 5, file.begin() + 13);
    return file;
}

}  // namespace

TEST(Lzma, ReadsWhatOtherProgramsWrite) {
    Folder folder;
    const Bytes data = sample(3'000'000);
    folder.write("data", data);
    Bytes plain;
    // The smallest dictionary makes the window go round many times.
    for (const char* options : {"preset=6", "dict=4KiB,lc=0,lp=4,pb=4", "dict=100KiB,lc=4,lp=0,pb=0,mode=fast"}) {
        SCOPED_TRACE(options);
        ASSERT_TRUE(folder.run(std::string("xz --format=lzma --lzma1=") + options + " -c data > data.lzma"));
        const Bytes packed = withoutSize(folder.read("data.lzma"));
        EXPECT_TRUE(unpack(packed, LzmaDecoder::unknownSize, plain));
        EXPECT_TRUE(plain == data);
        EXPECT_TRUE(unpack(packed, data.size(), plain, 40));
        EXPECT_TRUE(plain == data);
        EXPECT_FALSE(unpack(packed, data.size() + 1, plain));
        EXPECT_FALSE(unpack(Bytes(packed.begin(), packed.end() - 20), LzmaDecoder::unknownSize, plain));
        EXPECT_TRUE(std::equal(plain.begin(), plain.end(), data.begin()));
    }
    ASSERT_TRUE(folder.run("7z a -tzip -mm=LZMA a.zip data"));
    Bytes entry = unzipped(folder.read("a.zip"));
    entry.erase(entry.begin(), entry.begin() + 4);
    EXPECT_TRUE(unpack(entry, data.size(), plain));
    EXPECT_TRUE(plain == data);
}

TEST(Lzma, RefusesWhatCannotBe) {
    const Bytes start{0x5D, 0, 0, 1, 0, 0, 0, 0, 0, 0};
    struct Case {
        const char* what;
        Bytes packed;
        uint64_t size;
        bool expected;
    };
    Bytes badFirst = start, badProperties = start, hugeDictionary = start;
    badFirst[5] = 1;
    badProperties[0] = 225;
    std::fill_n(hugeDictionary.begin() + 1, 4, uint8_t(0xFF));
    Bytes plain;
    for (const Case& c : {Case{"nothing to decode", start, 0, true},
                          {"short properties", {0x5D, 0, 0}, 0, false},
                          {"first byte not 0", badFirst, 5, false},
                          {"unknown properties", badProperties, 5, false},
                          {"dictionary beyond all memory", hugeDictionary, LzmaDecoder::unknownSize, false},
                          {"but only a little of it needed", hugeDictionary, 0, true}})
        EXPECT_EQ(unpack(c.packed, c.size, plain), c.expected) << c.what;
}

TEST(Lzma, SurvivesDamagedData) {
    Folder folder;
    folder.write("data", sample(60'000));
    ASSERT_TRUE(folder.run("xz --format=lzma --lzma1=dict=4KiB -c data > data.lzma"));
    const Bytes packed = withoutSize(folder.read("data.lzma"));
    Bytes plain;
    for (uint64_t size : {uint64_t(60'000), LzmaDecoder::unknownSize})
        expectSurvival(packed, [&](const Bytes& damaged) { unpack(damaged, size, plain); });
}
