// Headers as mail and HTTP bring them: a million blocks of twenty fields, and one block of 10 MB.

#include <chrono>
#include <cstdio>
#include <string>

#include "MustHold.h"
#include "core/LogBase.h"
#include "header/MimeHeader.h"

using namespace quarvel;

int main() {
    std::string block =
        "Received: from mx.example.org (mx.example.org [192.0.2.1]) by mail.example.com with ESMTPS id 4F1\r\n"
        "\tfor <joe@example.com>; Tue, 1 Dec 2026 10:00:00 +0100 (CET)\r\n"
        "Subject: =?utf-8?B?R3LDvMOfZSBhdXMgS8O2bG4=?=\r\nFrom: =?utf-8?Q?J=C3=B6rg?= <j@example.org>\r\n"
        "To: Joe Smith <joe@example.com>,\r\n ann@example.com\r\nContent-Type: text/plain; charset=\"utf-8\"\r\n";
    for (int i = 0; i < 15; ++i)
        block += "X-Field-" + std::to_string(i) + ": an ordinary value of an ordinary length\r\n";
    block += "\r\n";

    LogNull log;
    auto seconds = [&](const std::string& text, int times) {
        auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < times; ++i) {
            MimeHeader header;
            header.loadMimeHeaderText(text, nullptr, 0, "", log);
            mustHold(header.getNumFields() >= 20, "reading the fields");
        }
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    const int blocks = 1'000'000;
    std::printf("%d blocks of 20 fields: %.1f s\n", blocks, seconds(block, blocks / 10) * 10);
    std::string fields = block.substr(0, block.size() - 2), large;
    while (large.size() < 10'000'000) large += fields;
    std::printf("one block of 10 MB: %.3f s, its share of the blocks above %.3f s\n", seconds(large, 1),
                seconds(block, int(large.size() / block.size())));
}
