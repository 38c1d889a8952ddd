#include <functional>
#include <map>

#include "TempFolder.h"
#include "io/Buffered.h"
#include "io/FileDataSource.h"
#include "io/MemoryData.h"
#include "io/OutputFile.h"
#include "io/PerformanceMon.h"
#include "io/ReadUntilMatch.h"

using namespace quarvel;

namespace {

const _qvIoParams nobody;

class Sources : public TempFolder {};

// Brings these pieces one by one, then the end or, where it has none, nothing more.
struct Scripted : ReadUntilMatchSrc {
    explicit Scripted(std::vector<std::string> script, bool ends = true) : pieces(std::move(script)), hasEnd(ends) {}
    DataBufferView* rumGetBuffer() override { return &ahead; }
    bool rumReceiveBytes(DataBuffer& out, size_t, uint32_t, bool& end, const _qvIoParams&, LogBase&) override {
        end = false;
        if (next == pieces.size()) return false;
        out.append(pieces[next].data(), pieces[next].size());
        end = ++next == pieces.size() && hasEnd;
        return true;
    }
    bool rumIsConnected(LogBase&) override { return true; }

    std::vector<std::string> pieces;
    bool hasEnd;
    size_t next = 0;
    DataBufferView ahead;
};

struct Full : _qvOutput {
    bool writeBytesRaw(const void*, size_t count, const _qvIoParams&, LogBase&) override { return count < room; }
    size_t room = 0;
};

}  // namespace

TEST_F(Sources, FindAMatchWhereverTheDataAreCut) {
    const std::string head = "HTTP/1.1 200 OK\r\nA: b\r\n\r\n", body = "0123456789\r\n\r\nrest";
    const std::string all = head + body;
    for (size_t first = 1; first < all.size(); ++first)
        for (size_t second = first; second < all.size(); ++second) {
            Scripted source({all.substr(0, first), all.substr(first, second - first), all.substr(second)});
            if (first == second) source.pieces.erase(source.pieces.begin() + 1);
            DataBuffer got;
            bool end = false;
            ASSERT_TRUE(rumReceiveUntilMatchDb(source, "\r\n\r\n", {}, got, 10, 0, end, nobody, log));
            ASSERT_EQ(got.text(), head) << first << ' ' << second;
            ASSERT_FALSE(end);
            got.clear();
            ASSERT_TRUE(rumReceiveN(source, 10, got, 10, 0, nobody, log));
            ASSERT_EQ(got.text(), "0123456789") << first << ' ' << second;
            ASSERT_TRUE(rumReceiveUntilMatchDb(source, "none", "\r\n\r\n", got, 10, 0, end, nobody, log));
            ASSERT_EQ(got.text(), "\r\n\r\n");
            got.clear();
            ASSERT_TRUE(rumReceiveToEnd(source, got, 10, 0, nobody, log));
            ASSERT_EQ(got.text(), "rest") << first << ' ' << second;
        }
}

TEST_F(Sources, KeepWhatCameWithoutAMatch) {
    Scripted source({"ab", "cd"}, false);
    DataBuffer got;
    bool end;
    EXPECT_FALSE(rumReceiveUntilMatchDb(source, "X", {}, got, 10, 0, end, nobody, log));
    got.clear();
    EXPECT_TRUE(rumReceiveSome(source, got, 10, 0, nobody, log));
    EXPECT_EQ(got.text(), "abcd");
}

TEST_F(Sources, ReadAlike) {
    std::string content(200'000, '\0');
    for (size_t i = 0; i < content.size(); ++i) content[i] = char((i * 7919) >> 5 & 0x7F);
    constexpr size_t mark = 65536 - 2;  // lies across two reads
    content.replace(mark, 4, "\xF1\xF2\xF3\xF4");
    write("file", content);
    write("archive", "before" + content + "behind");

    _qvMemoryDataSource memory({reinterpret_cast<const uint8_t*>(content.data()), content.size()});
    _qvFileDataSource file;
    ASSERT_TRUE(file.openDataSourceFile(folder + "file", log));
    MemoryData archive;
    ASSERT_TRUE(archive.setDataFromFileUtf8(folder + "archive", log));
    MemDataObjSource window;
    window.setWindow(archive, 6, content.size());

    const std::map<std::string, _qvDataSource*> sources = {{"memory", &memory}, {"file", &file}, {"window", &window}};
    for (auto [name, source] : sources) {
        SCOPED_TRACE(name);
        DataBuffer copy;
        OutputDataBuffer out(copy);
        uint64_t total;
        source->computeCrc = true;
        ASSERT_TRUE(source->copyToOutput(out, total, nobody, 0, log));
        EXPECT_TRUE(copy.text() == content);
        EXPECT_TRUE(total == content.size() && source->getByteCount() == total);
        uint8_t bytes[4];
        size_t count = 1;
        bool end = false;
        EXPECT_TRUE(source->readSourceChunk(bytes, 4, count, end, nobody, 0, log) && end && count == 0);

        source->rewindSource();
        uint32_t crc;
        EXPECT_TRUE(source->computeCrc32ToEnd(crc, total, nullptr, log));
        EXPECT_EQ(crc, source->getCrc32());
        source->rewindSource();
        EXPECT_TRUE(source->scanForUInt32(0xF4F3F2F1, log));
        EXPECT_EQ(source->getPosition64(), int64_t(mark + 4));
        EXPECT_TRUE(source->seekRelative(-4, log) && source->readSourceBytes(bytes, 4, nobody, 0, log) == 4);
        EXPECT_EQ(bytes[0], 0xF1);
        EXPECT_TRUE(source->seekAbsolute(int64_t(content.size()) - 60, log));
        copy.clear();
        OutputDataBuffer rest(copy);
        EXPECT_FALSE(source->copyNToOutput(rest, 100, nobody, 0, log));
        EXPECT_EQ(copy.getSize(), 60u);
        EXPECT_FALSE(source->scanForUInt32(0xF4F3F2F1, log));
        source->rewindSource();
        EXPECT_TRUE(source->skipBytes(content.size() + 1000, nobody, log));
        EXPECT_TRUE(source->readSourceChunk(bytes, 4, count, end, nobody, 0, log) && end && count == 0);
    }
}

TEST_F(Sources, OutputsCountAndNeverLoseABlockInSuccess) {
    _qvOutput nowhere;
    nowhere.computeAdler = true;
    EXPECT_TRUE(nowhere.writeString("Wiki", nobody, log) && nowhere.writeString("pedia", nobody, log));
    EXPECT_EQ(nowhere.getAdler32(), 0x11E60398u);
    EXPECT_EQ(nowhere.getBytesWritten(), 9u);

    DataBuffer target;
    target.append("0123456789", 10);
    OutputDataBuffer memory(target);
    EXPECT_TRUE(memory.seekAbsolute(2, log) && memory.writeString("abc", nobody, log));
    EXPECT_TRUE(memory.seekAbsolute(12, log) && memory.writeString("end", nobody, log));
    EXPECT_EQ(target.text(), std::string_view("01abc56789\0\0end", 15));
    OutputDataBuffer limited(target, 16);
    EXPECT_TRUE(limited.writeString("1", nobody, log));
    EXPECT_FALSE(limited.writeString("2", nobody, log));

    Full full;
    BufferedOutput buffered;
    buffered.setOutput(&full);
    for (int i = 0; i < 5000; ++i) void(buffered.putByte(1, nobody, log));
    full.room = 10'000;
    EXPECT_FALSE(buffered.flush(nobody, log));
    EXPECT_EQ(buffered.writeItems("ab", 1, 2, nobody, log), 0u);
}

TEST_F(Sources, TellTheRateAtFirstAndThenNowAndThen) {
    struct Listener : ProgressEvent {
        void SendByteCount(uint64_t sent, uint32_t rate) override { told.emplace_back(sent, rate); }
        std::vector<std::pair<uint64_t, uint32_t>> told;
    } listener;
    static uint32_t now;
    now = 1000;
    const auto clock = std::exchange(ProgressMonitor::clock, [] { return now; });
    ProgressMonitor monitor(&listener, 0, 100, 0);
    PerformanceMon rate(PerformanceMon::send);
    for (uint32_t wait : {0, 100, 100, 400}) {
        now += wait;
        rate.updatePerformance32(1000, &monitor);
    }
    now += 400;
    rate.updatePerformance32(0, &monitor);
    rate.endPerformanceChunk(&monitor);
    ProgressMonitor::clock = clock;
    const std::vector<std::pair<uint64_t, uint32_t>> expected = {{2000, 20000}, {4000, 6666}, {4000, 4000}};
    EXPECT_EQ(listener.told, expected);
}
