// Charsets and encodings beside iconv and the host's Buffer, which a program of its own measures on the same data.

#include <iconv.h>
#include <malloc.h>

#include <chrono>
#include <climits>
#include <cstdio>
#include <map>
#include <random>
#include <string>

#include "MustHold.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"

using namespace quarvel;

namespace {

constexpr size_t size = 1 << 20;

const std::pair<const char*, std::string> languages[] = {
    {"English", "The quick brown fox jumps over the lazy dog. "},
    {"French", "Voilà l'été où Noël fût fêté à l'île de Ré, près d'un château. "},
    {"Russian", "Съешь же ещё этих мягких французских булок, да выпей чаю. "},
    {"Japanese", "いろはにほへと ちりぬるを 我が世誰ぞ 常ならむ。"},
};

// Megabytes of input a second, of the best run.
template <class Work>
double measure(size_t bytes, Work work) {
    double best = 1e9;
    for (int i = 0; i < 40; ++i) {
        auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return double(bytes) / best / 1e6;
}

void print(const std::string& what, double ours, double theirs) {
    std::printf("%-34s %8.0f MB/s   theirs %8.0f MB/s   %5.2f times\n", what.c_str(), ours, theirs, ours / theirs);
}

std::string convert(int from, int to, const std::string& text) {
    DataBuffer out;
    LogNull log;
    EncodingConvert().EncConvert(from, to, text.data(), text.size(), out, log);
    return std::string(out.text());
}

double ourSpeed(int from, int to, const std::string& text) {
    return measure(text.size(), [&] {
        DataBuffer out;
        LogNull log;
        mustHold(EncodingConvert().EncConvert(from, to, text.data(), text.size(), out, log), "converting");
    });
}

double iconvSpeed(const char* from, const char* to, const std::string& text) {
    return measure(text.size(), [&] {
        std::string out(text.size() * 3, 0);
        iconv_t converter = iconv_open(to, from);
        char *in = const_cast<char*>(text.data()), *at = out.data();
        size_t left = text.size(), room = out.size();
        mustHold(iconv(converter, &in, &left, &at, &room) != size_t(-1), "iconv");
        iconv_close(converter);
    });
}

constexpr const char* hostProgram = R"(
const size = 1 << 20;
const measure = (name, bytes, work) => {
  let best = 1e9;
  for (let i = 0; i < 60; i++) {
    const start = process.hrtime.bigint();
    work();
    best = Math.min(best, Number(process.hrtime.bigint() - start));
  }
  console.log(name + ':' + bytes / best * 1e3);
};
const texts = JSON.parse(process.argv[1]);
for (const name in texts) {
  const utf8 = Buffer.from(texts[name].repeat(Math.ceil(size / Buffer.byteLength(texts[name]))));
  const utf16 = Buffer.from(utf8.toString(), 'utf16le');
  measure(name + ' to UTF-16', utf8.length, () => require('buffer').transcode(utf8, 'utf8', 'utf16le'));
  measure(name + ' to UTF-8', utf16.length, () => require('buffer').transcode(utf16, 'utf16le', 'utf8'));
}
const bytes = require('crypto').randomBytes(size);
for (const encoding of ['base64', 'hex']) {
  const text = bytes.toString(encoding);
  measure(encoding + ' encode', size, () => bytes.toString(encoding));
  measure(encoding + ' decode', text.length, () => Buffer.from(text, encoding));
}
)";

std::map<std::string, double> measureHost() {
    std::string texts = "{";
    for (auto& [name, text] : languages)
        texts += (texts.size() > 1 ? ",\"" : "\"") + std::string(name) + "\":\"" + text + "\"";
    setenv("HOST_PROGRAM", hostProgram, 1);
    setenv("HOST_TEXTS", (texts + "}").c_str(), 1);
    std::map<std::string, double> speeds;
    FILE* host = popen("node -e \"$HOST_PROGRAM\" \"$HOST_TEXTS\"", "r");
    char name[64];
    double speed;
    while (std::fscanf(host, " %63[^:]:%lf", name, &speed) == 2) speeds[name] = speed;
    pclose(host);
    return speeds;
}

}  // namespace

int main() {
    // Memory stays with the process between runs: its pages are paid for once, not in each.
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    mallopt(M_MMAP_THRESHOLD, INT_MAX);

    auto host = measureHost();
    std::puts("beside the host's Buffer");
    std::map<std::string, std::string> texts;
    for (auto& [name, text] : languages) {
        std::string& utf8 = texts[name];
        while (utf8.size() < size) utf8 += text;
        for (int back : {0, 1}) {
            std::string what = std::string(name) + (back ? " to UTF-8" : " to UTF-16");
            int from = back ? 1200 : 65001, to = back ? 65001 : 1200;
            print(what, ourSpeed(from, to, back ? convert(to, from, utf8) : utf8), host[what]);
        }
    }
    std::string bytes(size, 0);
    std::mt19937 random(1);
    for (char& c : bytes) c = char(random());
    StringBuffer base64, hex;
    ContentCoding::encodeBase64NoCrLf(bytes.data(), size, base64);
    DataBuffer::encodeHex(bytes.data(), size, false, hex);
    auto encode = [&](auto work) {
        return measure(size, [&] {
            StringBuffer out;
            work(out);
        });
    };
    auto decode = [&](const StringBuffer& text, auto work) {
        return measure(text.getSize(), [&] {
            DataBuffer out;
            mustHold(work(text, out) && out.getSize() == size, "decoding");
        });
    };
    print("base64 encode", encode([&](auto& out) { ContentCoding::encodeBase64NoCrLf(bytes.data(), size, out); }),
          host["base64 encode"]);
    print("base64 decode", decode(base64, ContentCoding::decodeBase64ToDb), host["base64 decode"]);
    print("hex encode", encode([&](auto& out) { DataBuffer::encodeHex(bytes.data(), size, false, out); }),
          host["hex encode"]);
    print("hex decode", decode(hex, StringBuffer::hexDecodeToDb), host["hex decode"]);

    std::puts("beside iconv");
    const struct {
        const char* language;
        int codePage;
        const char* name;
    } pages[] = {{"French", 1252, "CP1252"},  {"Russian", 1251, "CP1251"}, {"Russian", 866, "CP866"},
                 {"Japanese", 932, "CP932"},  {"Japanese", 936, "GBK"},    {"Japanese", 51932, "EUC-JP"},
                 {"English", 1252, "CP1252"}, {"English", 37, "CP037"}};
    for (auto& page : pages) {
        const std::string& utf8 = texts[page.language];
        std::string encoded = convert(65001, page.codePage, utf8), what = std::string(page.language) + " " + page.name;
        print(what + " to UTF-8", ourSpeed(page.codePage, 65001, encoded), iconvSpeed(page.name, "UTF-8", encoded));
        print(what + " from UTF-8", ourSpeed(65001, page.codePage, utf8), iconvSpeed("UTF-8", page.name, utf8));
    }
}
