#include "xml/xmp/Jpeg.h"

#include <gtest/gtest.h>

#include "core/DataBuffer.h"
#include "core/LogBase.h"

using namespace quarvel;
using namespace std::string_literals;

static std::span<const uint8_t> bytesOf(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// A progressive image of 640 x 480 in colour, whose data look like more segments.
static const std::string start = "\xFF\xD8"s, comment = "\xFF\xFE\0\5abc"s,
                         frame = "\xFF\xC2\0\x0B\x08\x01\xE0\x02\x80\x03\1\2\3"s,
                         scan = "\xFF\xDA\0\3\1\xFF\xE1\0\7Exif\0"s, other = "\xFF\xE1\0\7name\0"s;
static const std::string metaData =
    "\xFF\xE1\0\x09"
    "Exif\0\0z"s
    "\xFF\xE1\0\x21http://ns.adobe.com/xap/1.0/\0<x>"s;

TEST(Jpeg, TellsTheSizeOfEveryKindOfFrame) {
    LogNull log;
    JpegInfo info;
    ASSERT_TRUE(getJpegInfo(bytesOf(start + comment + frame + scan), info, log));
    EXPECT_EQ(std::vector({info.width, info.height, info.bitsPerComponent, info.numComponents}),
              std::vector({640, 480, 8, 3}));
    EXPECT_FALSE(getJpegInfo(bytesOf(start + comment + scan), info, log));
    EXPECT_EQ(info.width, 0);
}

TEST(Jpeg, LosesItsMetaDataAndNothingElse) {
    LogNull log;
    DataBuffer out;
    ASSERT_TRUE(writeJpegWithoutMetaData(bytesOf(start + metaData + comment + other + frame + scan), out, log));
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(out.getData()), out.getSize()),
              start + comment + other + frame + scan);
    EXPECT_FALSE(writeJpegWithoutMetaData(bytesOf(start + metaData.substr(0, 9)), out, log));
}
