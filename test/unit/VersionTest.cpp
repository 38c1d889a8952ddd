#include "core/Version.h"

#include <gtest/gtest.h>

TEST(Version, HasThreeNumbers) {
    int major, minor, patch, end = 0;
    EXPECT_EQ(sscanf(quarvel::libraryVersion(), "%d.%d.%d%n", &major, &minor, &patch, &end), 3);
    EXPECT_STREQ(quarvel::libraryVersion() + end, "");
}
