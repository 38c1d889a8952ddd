#include "crypto/api/Prng.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "crypto/Secrets.h"
#include "crypto/random/Random.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

constexpr const char32_t* digits = U"0123456789";
constexpr const char32_t* lowerCase = U"abcdefghijklmnopqrstuvwxyz";
constexpr const char32_t* upperCase = U"ABCDEFGHIJKLMNOPQRSTUVWXYZ";

std::u32string charactersOf(TextView text) {
    std::u32string out;
    for (const char* at = text.begin(); at != text.end();) out += nextUtf8(at, text.end());
    return out;
}

bool haveCommon(const std::u32string& text, const std::u32string& wanted) {
    return text.find_first_of(wanted) != text.npos;
}

void give(std::u32string& characters, XString& out) {
    StringBuffer text;
    text.setSecure(true);
    for (char32_t character : characters) {
        char bytes[4];
        text.append(TextView(bytes, encodeUtf8(character, bytes)));
    }
    wipeMemory(characters.data(), characters.size() * sizeof(char32_t));
    out.setFromUtf8(text);
}

}  // namespace

// The generator

_qvPrng* ClsPrng::generator(LogBase& log) {
    CritSecExitor lock(*this);
    if (!m_hasEntropy) {
        log.LogInfo("Automatically adding 32 bytes of entropy...");
        SecretBytes entropy;
        if (!getEntropy(32, entropy.getAppendPtr(32), log)) return nullptr;
        entropy.addToSize(32);
        if (!addEntropy(entropy, log)) return nullptr;
    }
    if (!m_isSeeded && !m_generator.reseed(log)) return nullptr;
    m_isSeeded = true;
    return &m_generator;
}

bool ClsPrng::generate(size_t count, DataBuffer& out, LogBase& log) {
    if (count == 0) return true;
    _qvPrng* source = generator(log);
    return source && source->genRandom(count, out, log);
}

bool ClsPrng::addEntropy(const DataBuffer& bytes, LogBase& log) {
    if (log.isVerbose()) log.LogDataLong("numEntropyBytes", int64_t(bytes.getSize()));
    if (bytes.isEmpty()) return fail(log, "There are no bytes to add.");
    m_hasEntropy = m_generator.addEntropy(bytes.getData(), bytes.getSize(), log);
    return m_hasEntropy;
}

bool ClsPrng::AddEntropy(const XString& text, const XString& encoding) {
    MethodFrame frame(*this, "AddEntropy");
    if (frame.log().isVerbose()) frame.log().LogDataX("encoding", encoding);
    SecretBytes bytes;
    const bool isDecoded =
        bytes.appendEncoded(text, encoding) || fail(frame.log(), "The text does not conform to its encoding.");
    return frame.finish(isDecoded && addEntropy(bytes, frame.log()));
}

bool ClsPrng::AddEntropyBytes(const DataBuffer& bytes) {
    MethodFrame frame(*this, "AddEntropyBytes");
    return frame.finish(addEntropy(bytes, frame.log()));
}

bool ClsPrng::ExportEntropy(XString& out) {
    MethodFrame frame(*this, "ExportEntropyPools");
    StringBuffer text;
    text.setSecure(true);
    return frame.finish(m_generator.exportEntropy(text, frame.log()) && out.setFromUtf8(text));
}

bool ClsPrng::ImportEntropy(const XString& entropy) {
    MethodFrame frame(*this, "ImportEntropyPools");
    return frame.finish(m_generator.importEntropy(entropy, frame.log()));
}

// Bytes

bool ClsPrng::systemEntropy(int count, DataBuffer& out, LogBase& log) {
    if (log.isVerbose()) log.LogDataLong("numBytes", count);
    if (count <= 0) {
        log.LogDataLong("numBytes", count);
        return fail(log, "Memory alloc failure.");
    }
    if (!getEntropy(count, out.getAppendPtr(size_t(count)), log)) return false;
    out.addToSize(size_t(count));
    return true;
}

bool ClsPrng::GenRandom(int count, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GenRandom");
    if (frame.log().isVerbose()) frame.log().LogDataX("encoding", encoding);
    SecretBytes bytes;
    StringBuffer text;
    return frame.finish(count >= 0 && generate(size_t(count), bytes, frame.log()) && bytes.encodeDB(encoding, text) &&
                        out.setFromUtf8(text));
}

bool ClsPrng::GenRandomBytes(int count, DataBuffer& out) {
    MethodFrame frame(*this, "GenRandomBytes");
    out.clear();
    return frame.finish(count >= 0 && generate(size_t(count), out, frame.log()));
}

bool ClsPrng::GenRandomBd(int count, ClsBinData& out) {
    MethodFrame frame(*this, "GenRandomBd");
    return frame.finish(count >= 0 &&
                        out.change([&](DataBuffer& bytes) { return generate(size_t(count), bytes, frame.log()); }));
}

bool ClsPrng::GetEntropy(int count, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEntropy");
    if (frame.log().isVerbose()) frame.log().LogDataX("encoding", encoding);
    SecretBytes bytes;
    StringBuffer text;
    return frame.finish(systemEntropy(count, bytes, frame.log()) && bytes.encodeDB(encoding, text) &&
                        out.setFromUtf8(text));
}

bool ClsPrng::GetEntropyBytes(int count, DataBuffer& out) {
    MethodFrame frame(*this, "GetEntropyBytes");
    out.clear();
    out.setSecure(true);
    return frame.finish(systemEntropy(count, out, frame.log()));
}

// Numbers and texts

bool ClsPrng::randomNumbers(size_t count, uint32_t limit, Numbers& out, LogBase& log) {
    out.clear();
    out.reserve(count);
    SecretBytes bytes;
    while (out.size() < count) {
        bytes.clear();
        if (!generate(4 * std::min<size_t>(count - out.size(), 4096), bytes, log)) return false;
        for (size_t at = 0; at < bytes.getSize(); at += 4) {
            const uint32_t drawn = readUInt<uint32_t, std::endian::big>(bytes.getDataAt(at));
            const uint64_t product = uint64_t(drawn) * limit;
            // Of all draws, a few are left over that would make some numbers likelier.
            if (limit == 0)
                out.push_back(drawn);
            else if (uint32_t(product) >= -limit % limit)
                out.push_back(uint32_t(product >> 32));
        }
    }
    return true;
}

int ClsPrng::RandomInt(int low, int high) {
    MethodFrame frame(*this, "RandomInt");
    if (high < low) std::swap(low, high);
    Numbers drawn;
    const bool success = randomNumbers(1, uint32_t(high) - uint32_t(low) + 1, drawn, frame.log());
    put_LastMethodSuccess(frame.finish(success));
    return success ? int(uint32_t(low) + drawn[0]) : -1;
}

bool ClsPrng::randomText(const std::u32string& characters, int length, std::u32string& out, LogBase& log) {
    out.clear();
    if (characters.empty() && length > 0) return fail(log, "No character is allowed.");
    Numbers indexes;
    if (!randomNumbers(size_t(length), uint32_t(characters.size()), indexes, log)) return false;
    out.reserve(size_t(length));  // so that growing leaves no copy in memory
    for (uint32_t index : indexes) out += characters[index];
    return true;
}

bool ClsPrng::RandomString(int length, bool withDigits, bool withLowerCase, bool withUpperCase, XString& out) {
    MethodFrame frame(*this, "RandomString");
    if (length < 0 || length > 10'000'000) {
        frame.log().LogDataLong("invalidLength", length);
        return frame.finish(false);
    }
    std::u32string characters, text;
    if (withDigits) characters += digits;
    if (withLowerCase) characters += lowerCase;
    if (withUpperCase) characters += upperCase;
    const bool drawn = randomText(characters, length, text, frame.log());
    if (drawn) give(text, out);
    return frame.finish(drawn);
}

bool ClsPrng::RandomPassword(int length, bool mustHaveDigit, bool mustHaveBothCases, const XString& mustHaveOneOf,
                             const XString& exclude, XString& out) {
    MethodFrame frame(*this, "RandomPassword");
    if (length < 6 || length > 512) {
        frame.log().LogDataLong("invalidLength", length);
        return frame.finish(
            fail(frame.log(), "password length must be a minimum of 6 chars and no more than 512 chars."));
    }
    const std::u32string excluded = charactersOf(exclude), oneOf = charactersOf(mustHaveOneOf);
    std::u32string allowed, password;
    for (char32_t character : std::u32string(digits) + lowerCase + upperCase + oneOf)
        if (excluded.find(character) == excluded.npos && allowed.find(character) == allowed.npos) allowed += character;
    const auto meetsRules = [&](const std::u32string& text) {
        return (!mustHaveDigit || haveCommon(text, digits)) &&
               (!mustHaveBothCases || (haveCommon(text, lowerCase) && haveCommon(text, upperCase))) &&
               (oneOf.empty() || haveCommon(text, oneOf));
    };
    if (!meetsRules(allowed)) return frame.finish(fail(frame.log(), "No allowed character meets one of the rules."));
    // The rarest wish is met by one character in a hundred or so.
    constexpr int maxTries = 10'000;
    for (int i = 0; i < maxTries; ++i) {
        if (!randomText(allowed, length, password, frame.log())) return frame.finish(false);
        if (!meetsRules(password)) continue;
        give(password, out);
        return frame.finish(true);
    }
    return frame.finish(fail(frame.log(), "No password met the rules."));
}

bool ClsPrng::FirebasePushId(XString& out) {
    static constexpr char alphabet[] = "-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz";
    static std::mutex lastLock;
    static int64_t lastTime = 0;
    static std::array<uint32_t, 12> lastValues;

    MethodFrame frame(*this, "FirebasePushId");
    Numbers fresh;
    if (!randomNumbers(lastValues.size(), 64, fresh, frame.log())) return frame.finish(false);
    std::lock_guard guard(lastLock);
    const int64_t now = platform::unixTimeMs();
    if (now == lastTime) {
        // The number that the values make goes up by one, so that this id sorts behind the last.
        for (size_t i = lastValues.size(); i-- > 0 && (lastValues[i] = (lastValues[i] + 1) % 64) == 0;) {
        }
    } else {
        std::ranges::copy(fresh, lastValues.begin());
    }
    lastTime = now;
    std::string id;
    for (int shift = 42; shift >= 0; shift -= 6) id += alphabet[now >> shift & 63];
    for (uint32_t value : lastValues) id += alphabet[value];
    return frame.finish(out.setFromUtf8(id));
}

}  // namespace quarvel
