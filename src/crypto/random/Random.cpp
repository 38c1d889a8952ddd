#include "crypto/random/Random.h"

#include <algorithm>
#include <atomic>
#include <stdexcept>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/StringBuffer.h"
#include "crypto/Secrets.h"
#include "platform/SystemRandom.h"

namespace quarvel {

bool fillRandomBytes(size_t count, void* out) { return count == 0 || (out && platform::randomBytes(out, count)); }

bool appendRandomBytes(size_t count, DataBuffer& out) {
    if (!fillRandomBytes(count, out.getAppendPtr(count))) return false;
    out.addToSize(count);
    return true;
}

bool genRandomBytes(size_t count, DataBuffer& out, LogBase& log) {
    if (appendRandomBytes(count, out)) return true;
    log.LogError("Failed to generate random bytes.");
    return false;
}

bool genRandomBytesNoZeros(size_t count, DataBuffer& out, LogBase& log) {
    uint8_t* at = out.getAppendPtr(count);
    for (size_t done = 0; done < count;) {
        if (!fillRandomBytes(count - done, at + done)) {
            log.LogError("Failed to generate random bytes.");
            return false;
        }
        done = size_t(std::remove(at + done, at + count, uint8_t(0)) - at);
    }
    out.addToSize(count);
    return true;
}

bool genRandomEncoded(size_t count, TextView encoding, StringBuffer& out) {
    SecretBytes bytes;
    return appendRandomBytes(count, bytes) && bytes.encodeDB(encoding, out);
}

uint32_t randomUint32() {
    uint32_t value;
    if (!fillRandomBytes(sizeof value, &value)) throw std::runtime_error("Failed to generate random bytes.");
    return value;
}

uint32_t randomIntInRange(uint32_t low, uint32_t high) {
    if (low >= high) return high;
    const uint64_t span = uint64_t(high) - low + 1;
    // Values from the incomplete last run of the span would come too often: draw again.
    const uint64_t whole = (uint64_t(1) << 32) / span * span;
    uint64_t value;
    do value = randomUint32();
    while (value >= whole);
    return low + uint32_t(value % span);
}

bool generateUuid(StringBuffer& out) {
    uint8_t bytes[16];
    if (!fillRandomBytes(sizeof bytes, bytes)) return false;
    bytes[6] = (bytes[6] & 0x0F) | 0x40;
    bytes[8] = (bytes[8] & 0x3F) | 0x80;
    for (size_t i = 0; i < sizeof bytes; ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) out.appendChar('-');
        out.appendHex(bytes[i], true, 2);
    }
    return true;
}

uint32_t nextUniqueId() {
    static std::atomic<uint32_t> next{1};
    uint32_t id = next.fetch_add(1, std::memory_order_relaxed);
    return id ? id : next.fetch_add(1, std::memory_order_relaxed);
}

bool getEntropy(int count, void* out, LogBase& log) {
    LogContextExitor context(log, "getEntropy");
    return count >= 0 && out && fillRandomBytes(size_t(count), out);
}

bool r250Reseed(const DataBuffer& entropy) { return platform::mixRandomSource(entropy.getData(), entropy.getSize()); }

bool r250ImportEntropy(TextView base64, LogBase& log) {
    SecretBytes entropy;
    if (!entropy.appendEncoded(base64, "base64")) {
        log.LogError("Failed to import base64 entropy for R250");
        return false;
    }
    return r250Reseed(entropy);
}

bool r250ExportEntropy(StringBuffer& out) {
    out.clear();
    return genRandomEncoded(32, "base64", out);
}

}  // namespace quarvel
