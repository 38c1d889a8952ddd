// Messages with a large attachment, beside the decoding and encoding of its base64 alone; and with many small parts.

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "MustHold.h"
#include "core/LogBase.h"
#include "mail/mime/MimeMessage2.h"
#include "text/ContentCoding.h"

using namespace quarvel;

namespace {

LogNull noLog;

template <class Work>
double best(int runs, Work work) {
    double seconds = 1e9;
    for (int i = 0; i < runs; ++i) {
        auto start = std::chrono::steady_clock::now();
        work();
        seconds = std::min(seconds, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return seconds;
}

void readAndWrite(const DataBuffer& mime) {
    MimeMessage2 message;
    message.loadMimeDb(mime, noLog);
    DataBuffer out;
    message.getMimeTextDb(out, false, noLog);
    mustHold(out.getSize() == mime.getSize(), "writing a message as it was read");
}

double measureAttachment(size_t megabytes) {
    DataBuffer data;
    uint32_t random = 1;
    for (size_t i = 0; i < megabytes << 20; ++i)
        data.appendChar(uint8_t((random = random * 1664525 + 1013904223) >> 24));
    StringBuffer base64;
    ContentCoding().encodeBase64(data.getData(), data.getSize(), base64);
    StringBuffer text(
        "Subject: large\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: "
        "text/plain\r\n\r\nHi\r\n--b\r\nContent-Type: application/zip\r\nContent-Transfer-Encoding: "
        "base64\r\nContent-Disposition: attachment; filename=\"a.zip\"\r\n\r\n");
    text.append2(base64, "\r\n--b--\r\n");
    DataBuffer mime;
    mime.takeSb(text);
    const int runs = megabytes < 50 ? 10 : 4;
    double whole = best(runs, [&] { readAndWrite(mime); });
    double alone = best(runs, [&] {
        DataBuffer decoded;
        StringBuffer encoded;
        encoded.ensureExtraCapacity(base64.getSize());
        ContentCoding::decodeBase64ToDb(base64, decoded);
        ContentCoding().encodeBase64(decoded.getData(), decoded.getSize(), encoded);
    });
    std::printf("%4zu MB: read and written in %6.1f ms, its base64 alone in %6.1f ms: %.2f times (wanted: at most 3)\n",
                megabytes, whole * 1000, alone * 1000, whole / alone);
    return whole / alone;
}

double measureParts(int parts) {
    DataBuffer mime;
    mime.appendStr("Content-Type: multipart/mixed; boundary=b\r\n\r\n");
    for (int i = 0; i < parts; ++i) mime.appendStr("--b\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nText\r\n");
    mime.appendStr("--b--\r\n");
    double microseconds = best(5, [&] { readAndWrite(mime); }) * 1e6 / parts;
    std::printf("%6d parts: %.2f µs each\n", parts, microseconds);
    return microseconds;
}

}  // namespace

int main() {
    bool good = true;
    for (size_t megabytes : {1, 10, 100}) good &= measureAttachment(megabytes) <= 3;
    double few = measureParts(1000);
    measureParts(10'000);
    good &= measureParts(100'000) < few * 2;
    return good ? 0 : 1;
}
