#include "net/transport/DataLog.h"

#include <gtest/gtest.h>

#include "net/transport/SessionLog.h"
#include "ssh/transport/SshSessionLog.h"

using namespace quarvel;

TEST(DataLog, ShowsPiecesInOrder) {
    DataLog log;
    auto add = [&](const char* name, std::string_view text) {
        log.addData(name, {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    };
    auto text = [&](const char* encoding) {
        XString out;
        log.toText(encoding, out);
        return std::string(out.view());
    };
    EXPECT_EQ(text("esc"), "");
    add("SendString", "AB\r\n");
    add("ReceiveBytes", "");
    add("", std::string_view("\0 \"\x7F\xC3", 5));
    EXPECT_EQ(text("esc"), "\r\nSendString: AB\\r\\n\r\n\t\r\nunnamed: \\0\\x20\\\"\\x7F\\xC3\r\n");
    EXPECT_EQ(text("HEX"), "\r\nSendString: 41420D0A\r\nunnamed: 0020227FC3\r\n");
    log.clear();
    add("x", std::string(100, 'a'));
    EXPECT_EQ(text("base64"), "\r\nx: " + std::string(80, 'a') + "\r\n\t" + std::string(20, 'a') + "\r\n");
    EXPECT_NE(text("hex").find("61\r\n\t61"), std::string::npos);
}

TEST(DataLog, KeepsTheEndOfALongTalk) {
    DataLog data;
    SshSessionLog lines;
    lines.keep(true);
    const std::string piece(100'000, 'a');
    for (int i = 0; i < 600; ++i) {
        const std::string name = "piece" + std::to_string(i);
        data.addData(name, {reinterpret_cast<const uint8_t*>(piece.data()), piece.size()});
        lines.event(name + piece);
    }
    XString text;
    StringBuffer said;
    data.toText("hex", text);
    lines.copyTo(said);
    for (const StringBuffer* all : {&std::as_const(text).getUtf8Sb(), &std::as_const(said)}) {
        EXPECT_FALSE(all->contains("piece300"));
        EXPECT_TRUE(all->contains("piece500") && all->contains("piece599"));
    }
    EXPECT_LE(said.getSize(), SessionLog::most);
}
