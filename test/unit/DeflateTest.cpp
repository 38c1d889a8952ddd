#include "CodecSamples.h"
#include "compress/Deflate.h"
#include "compress/GzipReader.h"
#include "compress/GzipStream.h"
#include "compress/Inflate.h"

using namespace quarvel;
using namespace codecs;

namespace {

DataBuffer toDb(const Bytes& bytes) { return DataBuffer(std::span<const uint8_t>(bytes)); }

Bytes deflated(const Bytes& data, int level, bool zlib = false) {
    LogNull log;
    DataBuffer out;
    EXPECT_TRUE(deflateDbToDb(toDb(data), out, zlib ? DeflateForm::zlib : DeflateForm::bare, level, nullptr, log));
    return bytesOf(out);
}

// Decodes in pieces of at most this size; 0 is the whole.
Bytes inflated(const Bytes& packed, size_t most, bool deflate64 = false) {
    ErrorLog log;
    DataBuffer out;
    OutputDataBuffer output(out);
    InflateState state(false, deflate64);
    std::mt19937 random(3);
    for (size_t at = 0; at < packed.size();) {
        const size_t count = std::min(packed.size() - at, most ? 1 + random() % most : packed.size());
        size_t unconsumed = 0;
        EXPECT_TRUE(state.inflateBlock({packed.data() + at, count}, unconsumed, output, {}, log)) << log.error;
        EXPECT_EQ(unconsumed, 0u);
        at += count;
    }
    EXPECT_TRUE(state.isFinished());
    return bytesOf(out);
}

Bytes hex(const char* digits) {
    Bytes bytes;
    for (; digits[0] && digits[1]; digits += 2)
        bytes.push_back(uint8_t(std::stoi(std::string(digits, 2), nullptr, 16)));
    return bytes;
}

}  // namespace

TEST(Deflate, RoundTripsAtEveryLevelAndInPieces) {
    std::mt19937 random(5);
    Bytes noise(200'000);
    for (uint8_t& byte : noise) byte = uint8_t(random());
    for (const Bytes& data : {sample(700'000), noise, Bytes(100'000, 'a'), Bytes{}, Bytes{'x'}, sample(65'274)}) {
        for (int level = -1; level <= 10; ++level) {
            const Bytes packed = deflated(data, level);
            EXPECT_TRUE(inflated(packed, 0) == data) << level << ' ' << data.size();
            EXPECT_TRUE(level % 3 || inflated(packed, 40) == data) << level << ' ' << data.size();
            EXPECT_TRUE(level == 0 || packed.size() <= data.size() + 5 * (data.size() / 16'383 + 1));
        }
    }
    EXPECT_LT(deflated(Bytes(100'000, 'a'), 6).size(), 500u);
    EXPECT_TRUE(inflated(deflated(sample(3000), 6), 1) == sample(3000));
    EXPECT_EQ(deflated({}, 1), hex("0300"));
    EXPECT_EQ(deflated({}, 0), hex("010000ffff"));
    EXPECT_EQ(deflated({}, 9, true), hex("789c030000000001"));
}

TEST(Deflate, OtherProgramsReadAndWriteIt) {
    Folder folder;
    LogNull log;
    const Bytes data = sample(3'000'000);
    folder.write("data", data);
    const std::string python = "python3 -c 'import zlib; d = open(\"data\", \"rb\").read(); ";
    for (int level : {0, 1, 6, 9}) {
        folder.write("packed", deflated(data, level, true));
        EXPECT_TRUE(folder.run(python + "assert zlib.decompress(open(\"packed\", \"rb\").read()) == d'"));
        EXPECT_TRUE(
            folder.run(python + "open(\"packed\", \"wb\").write(zlib.compress(d, " + std::to_string(level) + "))'"));
        DataBuffer out;
        EXPECT_TRUE(inflateDbToDb(toDb(folder.read("packed")), out, DeflateForm::zlib, 0, {}, log));
        EXPECT_TRUE(bytesOf(out) == data);
    }
    // Long runs give the long matches that this form has.
    Bytes runs = data;
    runs.insert(runs.end(), 300'000, 'r');
    runs.insert(runs.end(), data.end() - 60'000, data.end());
    folder.write("data", runs);
    ASSERT_TRUE(folder.run("7z a -tzip -mm=Deflate64 a.zip data"));
    const Bytes packed = unzipped(folder.read("a.zip"));
    EXPECT_TRUE(inflated(packed, 0, true) == runs);
    EXPECT_TRUE(inflated(packed, 40, true) == runs);
}

TEST(Deflate, FlushedChunksCanBeReadAtOnce) {
    LogNull log;
    QuarvelDeflate compressor, decompressor;
    DataBuffer out, back;
    const Bytes data = sample(400'000);
    size_t at = 0;
    ASSERT_TRUE(compressor.beginZlibCompress(out, log));
    ASSERT_TRUE(decompressor.beginDecompress(out.bytes(), back, DeflateForm::zlib, nullptr, log));
    for (size_t size : {5u, 63u, 64u, 200'000u, 1u, 70'000u, 100'000u}) {
        const Bytes chunk(data.begin() + ptrdiff_t(at), data.begin() + ptrdiff_t(at + size));
        at += size;
        out.clear();
        ASSERT_TRUE(compressor.compressChunkFullFlush(toDb(chunk), size == 70'000, out, nullptr, log));
        if (size == 63) {
            Bytes stored = hex("003f00c0ff");
            stored.insert(stored.end(), chunk.begin(), chunk.end());
            for (uint8_t byte : hex("000000ffff")) stored.push_back(byte);
            EXPECT_EQ(bytesOf(out), stored);
        }
        ASSERT_TRUE(decompressor.moreDecompress(out.bytes(), back, nullptr, log));
        ASSERT_EQ(back.getSize(), at);
    }
    out.clear();
    EXPECT_TRUE(compressor.endCompress(out, nullptr, log) && compressor.appendAdler(out, nullptr, log));
    EXPECT_TRUE(decompressor.moreDecompress(out.bytes(), back, nullptr, log));
    EXPECT_TRUE(bytesOf(back) == Bytes(data.begin(), data.begin() + ptrdiff_t(at)));

    ErrorLog errors;
    EXPECT_FALSE(compressor.moreCompress(toDb(data).bytes(), out, nullptr, errors));
    EXPECT_FALSE(QuarvelDeflate().moreCompress({}, out, nullptr, errors));
    EXPECT_EQ(errors.error, "Deflate not initialized.");
}

TEST(Inflate, RefusesWhatIsDamaged) {
    const struct {
        const char* data;
        bool zlib;
        int error;  // 0: what is there is given
    } cases[] = {
        {"789d0300", true, 1},           {"799c0300", true, 1},
        {"78bb0300", true, 1},           {"789c030000000002", true, -1},  // checksum
        {"789c0300", true, -1},          {"07", false, 9},
        {"010100ffff41", false, 7},      {"010200fdff41", false, 0},
        {"4b04120001000000", false, 11},  // "a" and a match farther back
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.data);
        struct : LogBase {
            void LogData(TextView tag, TextView value) override {
                if (tag.view() == "decodeErrNum") number = std::stoi(std::string(value.view()));
            }
            int number = -1;
        } log;
        DataBuffer out;
        const bool done =
            inflateDbToDb(toDb(hex(one.data)), out, one.zlib ? DeflateForm::zlib : DeflateForm::bare, 0, {}, log);
        EXPECT_EQ(done, one.error == 0);
        EXPECT_EQ(log.number, one.error ? one.error : -1);
    }
    LogNull log;
    for (bool deflate64 : {false, true}) {
        expectSurvival(
            deflated(sample(20'000), 6),
            [&](const Bytes& data) {
                DataBuffer out;
                inflateDbToDb(toDb(data), out, deflate64 ? DeflateForm::deflate64 : DeflateForm::bare, 0, {}, log);
            },
            3000);
    }
}

TEST(Gzip, ReadsAndWritesMembers) {
    Folder folder;
    LogNull log;
    const Bytes data = sample(500'000);
    folder.write("a.txt", data);
    EXPECT_TRUE(gzipFile(folder / "a.txt", folder / "b.gz", nullptr, log));
    EXPECT_TRUE(folder.run("mv a.txt old && gzip -dN b.gz && test $(stat -c %Y a.txt) = $(stat -c %Y old)"));
    EXPECT_TRUE(folder.read("a.txt") == data);

    // Members one after the other, and then something else.
    ASSERT_TRUE(
        folder.run("printf more > more; gzip -k a.txt more; cat a.txt.gz more.gz > all.gz; printf '\\037x' >> all.gz"));
    Bytes all = data;
    for (char c : std::string("more")) all.push_back(uint8_t(c));
    DataBuffer out;
    EXPECT_TRUE(unGzipDbToDb(toDb(folder.read("all.gz")), out, nullptr, log));
    EXPECT_TRUE(bytesOf(out) == all);
    const Bytes packed = folder.read("all.gz");
    ChoppySource choppy(packed, 300);
    out.clear();
    OutputDataBuffer output(out);
    EXPECT_TRUE(unGzipSource(choppy, output, 1000, {}, log));
    EXPECT_TRUE(bytesOf(out) == all);

    folder.write("page", folder.read("a.txt.gz"));
    ASSERT_TRUE(folder.run("printf head > web; cat page >> web"));
    EXPECT_TRUE(inPlaceUnGzipFile(folder / "web", 4, nullptr, log));
    EXPECT_EQ(folder.read("web").size(), data.size() + 4);
    EXPECT_TRUE(unGzipFile(folder / "page", folder / "page", nullptr, log));
    EXPECT_TRUE(folder.read("page") == data);

    Bytes cut = folder.read("a.txt.gz");
    cut.resize(cut.size() - 9);
    folder.write("cut", cut);
    EXPECT_TRUE(unGzipDbToDb(toDb(cut), out, nullptr, log));
    EXPECT_FALSE(inPlaceUnGzipFile(folder / "cut", 0, nullptr, log));
    EXPECT_TRUE(folder.read("cut") == cut);

    out.clear();
    EXPECT_TRUE(gzipDbToDb({}, out, 6, nullptr, log));
    EXPECT_EQ(bytesOf(out), hex("1f8b080000000000000b03000000000000000000"));
}

TEST(Gzip, SkipsEveryPartOfAHeader) {
    LogNull log;
    DataBuffer member, out;
    const Bytes extra(300, 0);
    buildGzipHeader(member, {6, FileTime64(1'000'000'000), "name", "a comment", toDb(extra)}, log);
    member.getData()[3] |= 2;
    member.appendTwoBytes(7, 7);
    const size_t size = member.getSize();
    member.append(hex("4b04000000000001000000"));
    _qvMemoryDataSource source(member.bytes());
    EXPECT_EQ(consumeGzipHeader(source, 0, {}, log), size);
    EXPECT_EQ(source.getPosition64(), int64_t(size));

    // Byte by byte
    GzipDecoder decoder;
    OutputDataBuffer output(out);
    for (uint8_t byte : bytesOf(member)) {
        std::span<const uint8_t> one(&byte, 1);
        ASSERT_TRUE(decoder.decode(one, output, {}, log) && one.empty());
    }
    EXPECT_EQ(out.text(), "a");

    const std::pair<const char*, const char*> bad[] = {
        {"1f8b0700000000000000", "Invalid GZip compression method"},
        {"504b0304000000000000", "Invalid GZip ID"},
        {"1f8b08", "Failed to read 1st 10 bytes."},
        {"1f8b0808000000000000414243", "Failed to read original filename"}};
    for (const auto& [data, message] : bad) {
        ErrorLog errors;
        EXPECT_FALSE(unGzipDbToDb(toDb(hex(data)), out, nullptr, errors));
        EXPECT_EQ(errors.error, message);
    }
}

TEST(Gzip, SurvivesDamage) {
    LogNull log;
    DataBuffer members;
    for (int i = 0; i < 2; ++i) {
        const Bytes data = sample(5000, unsigned(i));
        _qvMemoryDataSource in(data);
        OutputDataBuffer out(members);
        ASSERT_TRUE(gzipSource(in, out, {6, FileTime64(1), "name", "comment", toDb({1, 2, 3})}, {}, log));
    }
    expectSurvival(
        bytesOf(members),
        [&](const Bytes& data) {
            DataBuffer out;
            unGzipDbToDb(toDb(data), out, nullptr, log);
            ChoppySource choppy(data, 100);
            OutputDataBuffer output(out);
            GzipReader().readAll(
                choppy, [&](const GzipHeader*) { return &output; }, {}, log);
        },
        3000);
}
