/*
 * Checks the LZMA encoder and decoder against the xz and 7z programs, in both directions. The raw
 * form used here is five bytes of properties followed by the coded data, so the tests cut out or
 * add what .lzma files and zip entries have around them. The length of the plain data travels
 * separately, as an argument. Further tests feed impossible headers and damaged data to the
 * decoder.
 */
#include "CodecSamples.h"
#include "compress/LzmaDecoder.h"
#include "compress/LzmaEncoder.h"

using namespace quarvel;
using namespace codecs;

namespace {

// `plain` is filled on failure as well, with whatever was written up to then. The test with a
// truncated stream relies on it.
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
    // Bytes 0 to 4 are the properties and stay. Bytes 5 to 12 are the size and go.
    file.erase(file.begin() + 5, file.begin() + 13);
    return file;
}

}  // namespace

TEST(Lzma, ReadsWhatOtherProgramsWrite) {
    Folder folder;
    const Bytes data = sample(1'200'000);
    folder.write("data", data);
    Bytes plain;
    // The smallest dictionary makes the window go round many times.
    for (const char* options : {"preset=6", "dict=4KiB,lc=0,lp=4,pb=4", "dict=100KiB,lc=4,lp=0,pb=0,mode=fast"}) {
        SCOPED_TRACE(options);
        ASSERT_TRUE(folder.run(std::string("xz --format=lzma --lzma1=") + options + " -c data > data.lzma"));
        const Bytes packed = withoutSize(folder.read("data.lzma"));
        // Without a size the decoder stops at the end marker, which xz writes into the stream.
        EXPECT_TRUE(unpack(packed, LzmaDecoder::unknownSize, plain));
        EXPECT_TRUE(plain == data);
        EXPECT_TRUE(unpack(packed, data.size(), plain, 40));
        EXPECT_TRUE(plain == data);
        // The marker comes one byte before the promised size is reached, which is a failure.
        EXPECT_FALSE(unpack(packed, data.size() + 1, plain));
        // Cutting 20 bytes takes the marker away. What was unpacked by then must still be a
        // correct beginning of the data.
        EXPECT_FALSE(unpack(Bytes(packed.begin(), packed.end() - 20), LzmaDecoder::unknownSize, plain));
        EXPECT_TRUE(std::equal(plain.begin(), plain.end(), data.begin()));
    }
    ASSERT_TRUE(folder.run("7z a -tzip -mm=LZMA a.zip data"));
    Bytes entry = unzipped(folder.read("a.zip"));
    // In a zip entry four bytes precede the properties: two of version and two with the length of
    // the properties.
    entry.erase(entry.begin(), entry.begin() + 4);
    EXPECT_TRUE(unpack(entry, data.size(), plain));
    EXPECT_TRUE(plain == data);
}

TEST(Lzma, WritesWhatOtherProgramsRead) {
    Folder folder;
    for (size_t size : {0, 1, 2, 3, 40, 5000, 2'000'000}) {
        SCOPED_TRACE(size);
        const Bytes data = sample(size, unsigned(size));
        DataBuffer packed;
        OutputDataBuffer output(packed);
        ChoppySource source(data, 50'000);
        LogNull log;
        ASSERT_TRUE(lzmaCompress(source, output, log));
        Bytes plain;
        EXPECT_TRUE(unpack(bytesOf(packed), size, plain));
        EXPECT_TRUE(plain == data);
        if (size == 0) {
            // Five bytes of properties, then the five with which a range coder starts, and no end
            // marker. 0x5D is 93 = (2 * 5 + 0) * 9 + 3, so pb=2, lp=0 and lc=3. The dictionary
            // size 0, 0, 0, 1 has its lowest byte first: 16 MiB.
            EXPECT_EQ(bytesOf(packed), (Bytes{0x5D, 0, 0, 0, 1, 0, 0, 0, 0, 0}));
        }

        Bytes entry{0x17, 0x01, 0x05, 0x00};
        entry.insert(entry.end(), packed.getData(), packed.getData() + packed.getSize());
        folder.write("ours.zip", zipOf(data, entry, 14));
        EXPECT_TRUE(folder.run("7z t ours.zip"));
        folder.write("data", data);
        ASSERT_TRUE(folder.run("rm -f theirs.zip; 7z a -tzip -mm=LZMA -mx=5 theirs.zip data"));
        // Ours may be 2 percent and 20 bytes larger: if theirs has 100,000 bytes, ours must stay
        // below 102,020.
        EXPECT_LT(entry.size(), unzipped(folder.read("theirs.zip")).size() * 102 / 100 + 20);
    }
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
    // The first byte of the coded data, right after the properties, has to be 0 in LZMA.
    badFirst[5] = 1;
    // The properties byte is (pb * 5 + lp) * 9 + lc, at most (4 * 5 + 4) * 9 + 8 = 224. So 225 is
    // the first value without a meaning.
    badProperties[0] = 225;
    // This claims a dictionary of nearly 4 GiB. It is refused when the size is unknown, but
    // accepted when the known size is 0, as so much is never needed then.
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
    // The result of unpack isn't looked at, because damage may go unnoticed: LZMA itself has no
    // checksum.
    for (uint64_t size : {uint64_t(60'000), LzmaDecoder::unknownSize})
        expectSurvival(
            packed, [&](const Bytes& damaged) { unpack(damaged, size, plain); }, 80);
}
