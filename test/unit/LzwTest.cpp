/*
 * Checks LZW packing against the compress and uncompress programs, then the bare form without
 * their two magic bytes. pack and unpack run the stream calls on memory, and unpack returns the
 * error text, which is empty on success. The remaining tests give broken headers, impossible codes
 * and damaged data to the decoder.
 */
#include "CodecSamples.h"
#include "compress/Lzw.h"

using namespace quarvel;
using namespace codecs;

namespace {

bool pack(const Bytes& plain, bool fullForm, Bytes& packed) {
    DataBuffer out;
    OutputDataBuffer output(out);
    ChoppySource source(plain, 100'000);
    LogNull log;
    const bool done = QuarvelLzw().compressStream(source, output, fullForm, {}, log);
    packed = bytesOf(out);
    return done;
}

std::string unpack(const Bytes& packed, bool fullForm, Bytes& plain) {
    DataBuffer out;
    OutputDataBuffer output(out);
    ChoppySource source(packed);
    ErrorLog log;
    const bool done = QuarvelLzw().decompressStream(source, output, fullForm, {}, log);
    plain = bytesOf(out);
    // Success must come without an error and failure with one. As this stands in the helper, it
    // also holds for each piece of damaged data in the last test.
    EXPECT_EQ(done, log.error.empty());
    return log.error;
}

}  // namespace

TEST(Lzw, ReadsAndIsReadByCompress) {
    Folder folder;
    Bytes packed, plain;
    // The last one fills the dictionary with one kind of data and goes on with others.
    Bytes changing = sample(3'000'000);
    std::fill_n(changing.begin() + 1'500'000, 400'000, uint8_t('x'));
    for (const Bytes& data : {Bytes{}, Bytes{'a'}, Bytes(100'000, 'a'), sample(70'000), changing}) {
        SCOPED_TRACE(data.size());
        ASSERT_TRUE(pack(data, true, packed));
        folder.write("ours.Z", packed);
        EXPECT_TRUE(folder.run("uncompress -c ours.Z > ours"));
        EXPECT_TRUE(folder.read("ours") == data);
        folder.write("data", data);
        // The option limits how wide the codes may grow, and the decoder has to take that limit
        // from the header.
        for (const char* option : {"", "-b 10", "-b 12", "-b 15"}) {
            SCOPED_TRACE(option);
            ASSERT_TRUE(folder.run(std::string("compress -f -c ") + option + " data > theirs.Z"));
            EXPECT_EQ(unpack(folder.read("theirs.Z"), true, plain), "");
            EXPECT_TRUE(plain == data);
        }
    }
    // Both sides come from the last round here, the changing data, with theirs packed by "-b 15".
    // Ours may be up to a tenth larger.
    EXPECT_LT(packed.size(), folder.read("theirs.Z").size() * 11 / 10);
}

TEST(Lzw, HasABareForm) {
    Bytes packed, plain;
    ASSERT_TRUE(pack({}, false, packed));
    EXPECT_EQ(packed, Bytes{0x90});
    EXPECT_EQ(unpack(packed, false, plain), "");
    ASSERT_TRUE(pack({'a'}, false, packed));
    // The flags byte, then the letter as a code of 9 bits, lowest bits first: 0x61 fills one byte
    // and the ninth bit, 0, begins another.
    EXPECT_EQ(packed, (Bytes{0x90, 'a', 0}));
    EXPECT_EQ(unpack(packed, false, plain), "");
    EXPECT_EQ(plain, Bytes{'a'});
    DataBuffer nothing, out;
    LogNull log;
    // compressStream writes the flags byte even for no data, while these two succeed and leave the
    // buffer empty.
    EXPECT_TRUE(QuarvelLzw().compressDb(nothing, out, {}, log) && QuarvelLzw().decompressDb(nothing, out, {}, log));
    EXPECT_TRUE(out.isEmpty());
}

TEST(Lzw, SaysWhatIsWrong) {
    Bytes plain;
    EXPECT_EQ(unpack({0x1F, 0x9D}, true, plain), "Failed to read header.");
    EXPECT_EQ(unpack({0x1F, 0x8B, 8, 0, 0}, true, plain), "Invalid header.");
    // The low five bits of the flags are the widest code: 0x91 asks for 17 bits, and 16 is the
    // limit.
    EXPECT_EQ(unpack({0x1F, 0x9D, 0x91, 0, 0}, true, plain), "maxbits too large.");
    // The 9-bit codes are 97, which is 'a', and 511. The dictionary has hardly begun by then, so
    // 511 can't be in it.
    EXPECT_EQ(unpack({0x90, 'a', 0xFE, 0xFF}, false, plain), "Internal LZW failure.");
    // 0x05 and the lowest bit of 0x01 give 256 + 5 = 261. The first code has to be a plain byte,
    // as there is no entry yet to refer to.
    EXPECT_EQ(unpack({0x90, 0x05, 0x01}, false, plain), "Internal LZW failure.");
}

TEST(Lzw, SurvivesDamagedData) {
    Bytes packed, plain;
    ASSERT_TRUE(pack(sample(400'000), false, packed));
    expectSurvival(packed, [&](const Bytes& data) { unpack(data, false, plain); });
}
