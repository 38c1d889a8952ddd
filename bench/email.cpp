// A mail with a large attachment, read and written, beside the tree of parts alone; and what a copy of it takes.

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "core/LogBase.h"
#include "mail/email/Email2.h"
#include "text/ContentCoding.h"

using namespace quarvel;

namespace {

LogNull noLog;

template <class Work>
double seconds(Work work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void largeMail(size_t megabytes, DataBuffer& mime) {
    DataBuffer data;
    uint32_t random = 1;
    for (size_t i = 0; i < megabytes << 20; ++i)
        data.appendChar(uint8_t((random = random * 1664525 + 1013904223) >> 24));
    StringBuffer text(
        "From: a@example.com\r\nSubject: large\r\nContent-Type: multipart/mixed; "
        "boundary=b\r\n\r\n--b\r\nContent-Type: "
        "text/plain\r\n\r\nHi\r\n--b\r\nContent-Type: application/zip\r\nContent-Transfer-Encoding: "
        "base64\r\nContent-Disposition: attachment; filename=\"a.zip\"\r\n\r\n");
    ContentCoding().encodeBase64(data.getData(), data.getSize(), text);
    text.append("\r\n--b--\r\n");
    mime.takeSb(text);
}

}  // namespace

int main() {
    DataBuffer mime;
    largeMail(100, mime);
    double tree = 1e9, mail = 1e9;
    for (int run = 0; run < 6; ++run) {  // in turns, since other programs run beside
        tree = std::min(tree, seconds([&] {
                            MimeMessage2 message;
                            DataBuffer out;
                            message.loadMimeDb(mime, noLog);
                            message.getMimeTextDb(out, false, noLog);
                        }));
        mail = std::min(mail, seconds([&] {
                            DataBuffer out;
                            Email2::createFromMimeDb(mime, {}, noLog)->getMimeDb(out, nullptr, noLog);
                        }));
    }
    std::printf("100 MB: %.0f ms as a mail, %.0f ms as a tree of parts: %.2f times (wanted: at most 1.3)\n",
                mail * 1000, tree * 1000, mail / tree);

    auto original = Email2::createFromMimeDb(mime, {}, noLog);
    auto copy = original->clone_v3();
    const size_t both = original->root().getHeapSize(true) + copy->root().getHeapSize(true);
    copy.reset();
    const size_t extra = both - original->root().getHeapSize(true);
    std::printf("a copy of it takes %zu bytes more (wanted: no more than its headers)\n", extra);
    return mail <= tree * 1.3 && extra < 10'000 ? 0 : 1;
}
