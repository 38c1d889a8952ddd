#include "crypto/random/Random.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <set>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/pk/PrngEngine.h"

using namespace quarvel;

TEST(Random, AppendsExactlyTheBytesAskedForAndNeverTheSame) {
    LogNull log;
    std::set<std::string> seen;
    for (size_t count : {1u, 5u, 32u, 300u, 100000u}) {
        DataBuffer out;
        out.appendStr("head");
        ASSERT_TRUE(genRandomBytes(count, out, log));
        ASSERT_EQ(out.getSize(), 4 + count);
        EXPECT_EQ(out.text().substr(0, 4), "head");
    }
    for (int i = 0; i < 1000; ++i) {
        DataBuffer out;
        ASSERT_TRUE(appendRandomBytes(16, out));
        EXPECT_TRUE(seen.emplace(out.text()).second);
    }
}

TEST(Random, LeavesOutZeros) {
    LogNull log;
    DataBuffer out;
    ASSERT_TRUE(genRandomBytesNoZeros(100'000, out, log));
    EXPECT_EQ(out.getSize(), 100'000u);
    EXPECT_FALSE(out.containsChar(0));
}

TEST(Random, DrawsEveryNumberOfARangeEquallyOften) {
    EXPECT_EQ(randomIntInRange(4, 4), 4u);
    unsigned counts[3] = {};
    for (int i = 0; i < 30'000; ++i) ++counts[randomIntInRange(10, 12) - 10];
    for (unsigned count : counts) EXPECT_NEAR(count, 10'000, 600);
    // Three quarters of all numbers: a remainder alone would draw the first third twice as often.
    unsigned low = 0;
    for (int i = 0; i < 30'000; ++i) low += randomIntInRange(0, 0xBFFFFFFF) < 0x40000000;
    EXPECT_NEAR(low, 10'000, 600);
    std::set<uint32_t> whole;
    for (int i = 0; i < 1000; ++i) whole.insert(randomIntInRange(0, 0xFFFFFFFF) >> 28);
    EXPECT_EQ(whole.size(), 16u);
}

TEST(Random, MakesUuidsAndTexts) {
    LogNull log;
    StringBuffer uuid, text;
    ASSERT_TRUE(generateUuid(uuid));
    std::string form = uuid.getString();
    for (char& c : form)
        if (isdigit(c) || (c >= 'a' && c <= 'f')) c = 'x';
    EXPECT_EQ(form, "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx");
    EXPECT_EQ(uuid.charAt(14), '4');
    EXPECT_TRUE(uuid.charAt(19) == '8' || uuid.charAt(19) == '9' || uuid.charAt(19) == 'a' || uuid.charAt(19) == 'b');
    ASSERT_TRUE(r250ExportEntropy(text));
    EXPECT_EQ(text.getSize(), 44u);
    EXPECT_TRUE(r250ImportEntropy(text, log));
    EXPECT_NE(nextUniqueId(), nextUniqueId());
}

TEST(Fortuna, MakesBytesThatNobodyElseMakes) {
    LogNull log;
    _qvPrngFortuna a, b;
    DataBuffer fromA, fromB;
    StringBuffer pools;
    for (_qvPrng* prng : {static_cast<_qvPrng*>(&a), static_cast<_qvPrng*>(&b)}) {
        ASSERT_TRUE(prng->initialize(log));
        ASSERT_TRUE(prng->addEntropy("known to all", 12, log));
        ASSERT_TRUE(prng->reseed(log));
    }
    std::set<std::string> seen;
    for (size_t count : {17, 16, 1000, 40, 40, 40, 40, 40, 40, 40, 40}) {
        fromA.clear();
        ASSERT_TRUE(a.genRandom(count, fromA, log));
        ASSERT_TRUE(b.genRandom(count, fromB, log));
        ASSERT_EQ(fromA.getSize(), count);
        EXPECT_TRUE(seen.emplace(fromA.text().substr(0, 16)).second);
    }
    EXPECT_FALSE(fromB.findBytes(fromA.getData(), 16));

    // Pools travel as text; only those that were fed.
    EXPECT_TRUE(b.exportEntropy(pools, log));
    EXPECT_EQ(pools.getSize(), 44u);
    EXPECT_TRUE(a.importEntropy(pools, log));
    EXPECT_TRUE(a.exportEntropy(pools, log));
    EXPECT_EQ(pools.getSize(), 88u);
}

TEST(Fortuna, GoesItsOwnWayAfterAFork) {
    LogNull log;
    _qvPrngFortuna prng;
    DataBuffer mine, childs;
    ASSERT_TRUE(prng.initialize(log) && prng.genRandom(1, mine, log));
    mine.clear();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    prng.genRandom(32, mine, log);
    if (child == 0) _exit(write(ends[1], mine.getData(), 32) == 32 ? 0 : 1);
    EXPECT_EQ(read(ends[0], childs.getAppendPtr(32), 32), 32);
    childs.addToSize(32);
    EXPECT_FALSE(childs.equals(mine));
    waitpid(child, nullptr, 0);
    close(ends[0]);
    close(ends[1]);
}
