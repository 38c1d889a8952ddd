#include <numeric>
#include <vector>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"
#include "core/XString.h"
#include "crypto/hash/Md5.h"
#include "text/ContentCoding.h"

// Obfuscation keeps a text from being read in passing. It has no key, and protects nothing.

namespace quarvel {

namespace {

// The exchanges that shuffle a text. They follow from its length and the sum of its bytes alone, which shuffling
// does not change: so the shuffled text gives them again.
std::vector<uint32_t> exchangesFor(std::string_view text) {
    const size_t n = text.size();
    uint64_t sum = 0;
    for (char c : text) sum += uint8_t(c);
    DataBuffer seed;
    seed.appendUint64LE(n * sum);
    uint8_t digest[16];
    _qvMd5().digestData(seed, digest);

    std::vector<uint32_t> exchanges(n);
    std::iota(exchanges.begin(), exchanges.end(), 0u);
    for (size_t i = 0, j = 0; i < n; ++i) {
        j = (j + digest[i % 16] + exchanges[i]) % n;
        std::swap(exchanges[i], exchanges[j]);
    }
    return exchanges;
}

}  // namespace

void StringBuffer::obfuscateBytes() {
    if (getSize() < 2) return;
    std::string text(view());
    auto exchanges = exchangesFor(text);
    for (size_t i = 0; i < text.size(); ++i) std::swap(text[i], text[exchanges[i]]);
    setString(text);
}

void StringBuffer::unobfuscateBytes() {
    if (getSize() < 2) return;
    std::string text(view());
    auto exchanges = exchangesFor(text);
    for (size_t i = text.size(); i-- > 0;) std::swap(text[i], text[exchanges[i]]);
    setString(text);
}

bool StringBuffer::appendUnobfuscated(TextView text) {
    StringBuffer base64(text);
    base64.unobfuscateBytes();
    DataBuffer plain;
    return ContentCoding::decodeBase64ToDb(base64, plain) && append(plain.text());
}

bool StringBuffer::containsUnobfuscated(TextView text) const {
    StringBuffer plain;
    return plain.appendUnobfuscated(text) && !plain.isEmpty() && contains(plain);
}

void XString::obfuscate() {
    if (isEmpty()) return;
    StringBuffer base64;
    ContentCoding::encodeBase64NoCrLf(getUtf8(), getSizeUtf8(), base64);
    base64.obfuscateBytes();
    takeUtf8Sb(base64);
}

void XString::unobfuscate() {
    if (isEmpty()) return;
    StringBuffer plain;
    plain.appendUnobfuscated(getUtf8Sb());
    takeUtf8Sb(plain);
}

}  // namespace quarvel
