#include <gtest/gtest.h>

#include "core/Logger.h"
#include "crypto/pk/Bignum.h"
#include "crypto/pk/MpInt.h"
#include "crypto/pk/SshWire.h"
#include "ssh/transport/SshMessages.h"

using namespace quarvel;

namespace {

std::string hexOf(const DataBuffer& bytes) {
    StringBuffer hex;
    bytes.toHexSb(hex);
    return std::string(hex.view());
}

std::string mpint(std::vector<uint8_t> magnitude) {
    DataBuffer out;
    packSshMpintBytes(magnitude, out);
    return hexOf(out);
}

}  // namespace

TEST(SshWire, WritesNumbersAndTexts) {
    EXPECT_EQ(mpint({0x80}), "000000020080");
    EXPECT_EQ(mpint({0, 0, 0x7F}), "000000017F");
    EXPECT_EQ(mpint({0, 0}), "00000000");

    DataBuffer out;
    packSshMpint(MpInt(0x8001), out);
    QuarvelBignum number;
    EXPECT_TRUE(number.setUInt32(0x8001));
    packSshMpint(number, out);
    ByteReader in(out.bytes());
    QuarvelBignum back;
    LogNull log;
    EXPECT_TRUE(parseSshMpintBignum(in, back, log) && back.toUInt32() == 0x8001);
    packSshCString(nullptr, out);
    packSshStringCharset("é", "iso-8859-1", out);
    packSshStringCharset("é", "", out);
    packSshBool(true, out);
    EXPECT_EQ(hexOf(out),
              "00000003008001"
              "00000003008001"
              "00000000"
              "00000001E9"
              "00000002C3A9"
              "01");
}

TEST(SshWire, ReadsNoFurtherThanTheInput) {
    _qvLogger log;
    DataBuffer message, bytes;
    packSshString(DataBuffer(std::vector<uint8_t>{'a', 'b', 0, 0}), message);
    StringBuffer text;
    ByteReader in(message.bytes());
    EXPECT_TRUE(parseSshString(in, text) && text.equals("ab") && in.atEnd());
    EXPECT_FALSE(parseSshBinaryString(in, bytes, log));

    in = ByteReader(message.bytes().first(7));
    uint32_t number = 7;
    EXPECT_FALSE(parseSshString(in, text) || parseSshBinaryString(in, bytes, log));
    EXPECT_EQ(in.left(), 7u);
    EXPECT_TRUE(in.skip(4) && !parseSshUint32(in, number) && number == 0);
    StringBuffer errors;
    log.LastErrorText(errors);
    EXPECT_TRUE(errors.contains("Error 1 parsing binary string") && errors.contains("Error 4 parsing binary string"));

    // Texts have a limit of their own.
    DataBuffer large;
    packSshString(DataBuffer(std::vector<uint8_t>(65001, 'x')), large);
    in = ByteReader(large.bytes());
    EXPECT_FALSE(parseSshString(in, text));
    EXPECT_TRUE(parseSshBinaryString(in, bytes, log) && in.atEnd());
}

TEST(SshWire, MessagesHaveNames) {
    StringBuffer name;
    EXPECT_EQ(sshMessageType(DataBuffer()), 999999u);
    for (auto& [type, expected] : {std::pair(94u, "CHANNEL_DATA"), std::pair(999999u, "999999"), std::pair(7u, "7")}) {
        sshMessageName(type, name);
        EXPECT_TRUE(name.equals(expected));
    }
    EXPECT_TRUE(isChannelMessage(91) && isChannelMessage(100) && !isChannelMessage(90) && !isChannelMessage(101));
}
