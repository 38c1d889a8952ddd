// A mail with a large attachment, read and written, beside the tree of parts alone; and what a copy of it takes. Then
// a bundle of many mails, sorted, beside reading their headers.

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "MustHold.h"
#include "core/LogBase.h"
#include "mail/api/EmailBundle.h"
#include "mail/email/Email2.h"
#include "text/ContentCoding.h"

using namespace quarvel;

namespace {

// Builds a mail with a large attachment and times two ways of reading it and writing it out again,
// then takes the heap that a clone adds. After that it fills several equal bundles with small
// mails and compares sorting them by date with parsing their headers. Each part has a limit, and
// the exit status is 0 only if all three are met.
LogNull noLog;

template <class Work>
double seconds(Work work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The attachment is filled from a simple generator whose start is fixed, so each run gets the same
// mail. The top byte is taken because the low bits of such a generator repeat quickly. For 100 MB
// these are 104,857,600 bytes, or 139,810,136 characters of base64 before line breaks.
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

// How much longer it takes than to read the headers
double sortingBundle(int count) {
    std::vector<StringBuffer> headers;
    // One bundle for each run, since a second sorting of the same one would find it in order
    // already.
    std::vector<Ref<ClsEmailBundle>> bundles;
    constexpr int runs = 6;
    for (int run = 0; run < runs; ++run) bundles.push_back(ClsEmailBundle::createNewCls());
    uint32_t random = 1;
    for (int i = 0; i < count; ++i) {
        random = random * 1664525 + 1013904223;
        StringBuffer& mime =
            headers.emplace_back("Received: from mx.example.com by mail.example.org;\r\n\tThu, 02 Sep ");
        mime.append(
            "2021 13:15:00 +0000\r\nMIME-Version: 1.0\r\nFrom: \"Doe, Jane\" <jane@example.com>\r\nTo: "
            "ann@example.org");
        mime.append3("\r\nSubject: mail ", std::to_string(i), "\r\nMessage-ID: <");
        // The day is between 1 and 28 and the hour below between 10 and 23, so each date is valid
        // and has two-digit hours. That makes 392 different dates, so among 10,000 mails many
        // share one.
        mime.append3(std::to_string(random), "@example.com>\r\nDate: ", std::to_string(1 + (random >> 8) % 28));
        mime.append3(" Sep 2021 ", std::to_string(10 + (random >> 16) % 14), ":15:00 +0000\r\n");
        mime.append("Content-Type: text/plain; charset=utf-8\r\n\r\n");
        // The list keeps the headers alone, for the reading that is timed; the bundles get the
        // mail with its 50 lines of text.
        StringBuffer whole(mime);
        for (int line = 0; line < 50; ++line) whole.append("What one writes in a mail, line by line.\r\n");
        for (auto& bundle : bundles) bundle->appendMimeText(whole);
    }
    double reading = 1e9, sorting = 1e9;
    std::vector<Email2::Mail> mails;  // kept, as the bundles keep theirs
    for (auto& bundle : bundles) {
        // Reading and sorting take turns, so that other work on the machine hits both alike. The
        // copy into a buffer counts as part of reading.
        reading = std::min(reading, seconds([&] {
                               for (auto& header : headers) {
                                   DataBuffer mime;
                                   mime.appendStr(header);
                                   mails.push_back(Email2::createFromMimeDb(mime, {}, noLog));
                               }
                           }));
        // A mail that a bundle had dropped would make its sorting look faster, so the count must
        // be right.
        mustHold(mails.back() && bundle->get_MessageCount() == count, "reading the mails");
        sorting = std::min(sorting, seconds([&] { bundle->SortByDate(true); }));
    }
    std::printf(
        "%d mails: %.0f ms to sort them by date, %.0f ms to read their headers: %.2f times (wanted: at most 1.5)\n",
        count, sorting * 1000, reading * 1000, sorting / reading);
    return sorting / reading;
}

}  // namespace

int main() {
    DataBuffer mime;
    largeMail(100, mime);
    double tree = 1e9, mail = 1e9;
    for (int run = 0; run < 6; ++run) {  // in turns, since other programs run beside
        // The tree must give back exactly as many bytes as it read.
        tree = std::min(tree, seconds([&] {
                            MimeMessage2 message;
                            DataBuffer out;
                            mustHold(message.loadMimeDb(mime, noLog), "reading the tree");
                            message.getMimeTextDb(out, false, noLog);
                            mustHold(out.getSize() == mime.getSize(), "writing the tree");
                        }));
        // The size may be larger here, but never smaller, so a lost attachment would be noticed.
        mail = std::min(mail, seconds([&] {
                            DataBuffer out;
                            Email2::createFromMimeDb(mime, {}, noLog)->getMimeDb(out, nullptr, noLog);
                            mustHold(out.getSize() >= mime.getSize(), "writing the mail");
                        }));
    }
    std::printf("100 MB: %.0f ms as a mail, %.0f ms as a tree of parts: %.2f times (wanted: at most 1.3)\n",
                mail * 1000, tree * 1000, mail / tree);

    auto original = Email2::createFromMimeDb(mime, {}, noLog);
    auto copy = original->clone_v3();
    // Both are measured while the copy lives, and the original again once it is gone, because what
    // it reports may depend on whether its data is shared. The difference is what the copy adds; a
    // second attachment would make it more than 100 MB.
    const size_t both = original->root().getHeapSize(true) + copy->root().getHeapSize(true);
    copy.reset();
    const size_t extra = both - original->root().getHeapSize(true);
    std::printf("a copy of it takes %zu bytes more (wanted: no more than its headers)\n", extra);
    // Worked out before the return, so that the bundles are measured and printed even if an
    // earlier limit was missed.
    const bool sortsFast = sortingBundle(10'000) <= 1.5;
    return mail <= tree * 1.3 && extra < 10'000 && sortsFast ? 0 : 1;
}
