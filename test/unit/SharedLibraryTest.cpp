#include "platform/SharedLibrary.h"

#include <gtest/gtest.h>

using quarvel::platform::SharedLibrary;

TEST(SharedLibrary, FindsFunctions) {
    SharedLibrary library;
    ASSERT_TRUE(library.load("libm.so.6")) << library.failure();
    auto* root = library.function<double(double)>("sqrt");
    ASSERT_TRUE(root);
    EXPECT_EQ(root(9), 3);
    EXPECT_FALSE(library.function<void()>("no_such_function"));

    // A failure leaves nothing of the one before.
    for (const char* path : {"", "/no/such/library.so"}) {
        EXPECT_FALSE(library.load(path));
        EXPECT_NE(library.failure().find(*path ? path : "No library"), std::string::npos) << library.failure();
        EXPECT_FALSE(library.isLoaded() || library.function<double(double)>("sqrt"));
    }
}
