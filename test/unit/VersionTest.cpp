#include "core/Version.h"

#include <gtest/gtest.h>

#include <regex>

TEST(Version, HasThreeNumbers) {
    EXPECT_TRUE(std::regex_match(quarvel::libraryVersion(), std::regex(R"(\d+\.\d+\.\d+)")));
}
