// Padding to whole blocks, as ciphers need it.

#include <algorithm>

#include "core/DataBuffer.h"
#include "platform/SystemRandom.h"

namespace quarvel {

namespace {
enum PaddingScheme { pkcs7 = 0, iso10126 = 1, random = 2, zeros = 3, blanks = 4 };
}

size_t DataBuffer::appendPadding(int scheme, size_t blockSize) {
    blockSize = blockSize == 8 ? 8 : 16;
    size_t count = blockSize - getSize() % blockSize;
    bool countsItself = scheme == pkcs7 || scheme == iso10126;
    if (scheme < pkcs7 || scheme > blanks || (count == blockSize && !countsItself)) return 0;
    uint8_t padding[16];
    std::fill_n(padding, count, scheme == pkcs7 ? uint8_t(count) : scheme == blanks ? ' ' : 0);
    // Without random bytes nothing is appended: a cipher then refuses the data.
    if ((scheme == iso10126 || scheme == random) && !platform::randomBytes(padding, count)) return 0;
    if (scheme == iso10126) padding[count - 1] = uint8_t(count);
    append(padding, count);
    return count;
}

void DataBuffer::unpad(int scheme, size_t blockSize) {
    size_t count = lastByte();
    if (count == 0 || count > blockSize || count > getSize() || (scheme != pkcs7 && scheme != iso10126)) return;
    auto padding = bytes().last(count);
    if (scheme == pkcs7 && !std::ranges::all_of(padding, [=](uint8_t byte) { return byte == count; })) return;
    shorten(count);
}

// Which byte is wrong, and whether it is the count or the rest, must show neither in the answer nor in the time.
bool DataBuffer::checkTlsPadding() const {
    if (isEmpty()) return false;
    const size_t last = getSize() - 1, count = getData()[last];
    unsigned wrong = unsigned(count > last);
    for (size_t i = 1, n = std::min<size_t>(last, 255); i <= n; ++i)
        wrong |= unsigned(i <= count) * unsigned(getData()[last - i] ^ count);
    return wrong == 0;
}

}  // namespace quarvel
