#include <gtest/gtest.h>

#include "core/StringBuffer.h"
#include "header/FileTypes.h"

using namespace quarvel;

TEST(FileTypes, AreFoundByExtension) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"jpg", "image/jpeg", "image/jpeg"},
        {"PDF", "application/pdf", "application/pdf"},
        {"js", "application/x-javascript", "text/javascript"},
        {"p7m", "application/x-pkcs7-mime", "application/x-pkcs7-mime"},
        {"Z", "application/x-compress", "application/x-compress"},
        {"exe", "application/octet-stream", "application/octet-stream"},
        {"nosuch", "", "application/octet-stream"},
        {"", "", "application/octet-stream"},
    };
    for (auto [extension, first, second] : cases) {
        StringBuffer type("old");
        contentTypeForExtension(extension, type);
        EXPECT_EQ(type.view(), first) << extension;
        EXPECT_STREQ(lookupContentTypeByExt(extension), second) << extension;
    }
    StringBuffer type;
    contentTypeForFilename("a.tar.gz", type);
    EXPECT_EQ(type.view(), "application/gzip");
    contentTypeForFilename("README", type);
    EXPECT_EQ(type.view(), "");
    EXPECT_TRUE(isTextContentType("Application/JSON; charset=utf-8"));
    EXPECT_FALSE(isTextContentType("application/json-seq"));
}
