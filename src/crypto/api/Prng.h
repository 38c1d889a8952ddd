#pragma once

#include "core/ClsBase.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/Words.h"

namespace quarvel {

class ClsBinData;

// A random generator of the caller's own, which seeds itself from the system unless the caller gives it entropy.
class ClsPrng final : public ClsBase {
public:
    // For other classes: appends.
    bool generate(size_t count, DataBuffer& out, LogBase& log);
    // The generator itself, seeded. It lives as long as this object; null when it cannot be had.
    _qvPrng* generator(LogBase& log);

    // From here on: what JavaScript sees.
    void get_PrngName(XString& out) const { out.setFromUtf8("fortuna"); }
    void put_PrngName(const XString&) {}  // there is one kind

    bool AddEntropy(const XString& text, const XString& encoding);
    bool AddEntropyBytes(const DataBuffer& bytes);
    bool ExportEntropy(XString& out);
    bool ImportEntropy(const XString& entropy);

    bool GenRandom(int count, const XString& encoding, XString& out);
    bool GenRandomBytes(int count, DataBuffer& out);
    bool GenRandomBd(int count, ClsBinData& out);
    // Straight from the system
    bool GetEntropy(int count, const XString& encoding, XString& out);
    bool GetEntropyBytes(int count, DataBuffer& out);

    int RandomInt(int low, int high);
    bool RandomString(int length, bool digits, bool lowerCase, bool upperCase, XString& out);
    bool RandomPassword(int length, bool mustHaveDigit, bool mustHaveBothCases, const XString& mustHaveOneOf,
                        const XString& exclude, XString& out);
    // 20 characters, which sort by the time of their making.
    bool FirebasePushId(XString& out);

private:
    bool addEntropy(const DataBuffer& bytes, LogBase& log);
    bool systemEntropy(int count, DataBuffer& out, LogBase& log);
    // So many numbers below a limit, each as likely as any other. 0 is no limit.
    using Numbers = std::vector<uint32_t, WipingAllocator<uint32_t>>;
    bool randomNumbers(size_t count, uint32_t limit, Numbers& out, LogBase& log);
    bool randomText(const std::u32string& characters, int length, std::u32string& out, LogBase& log);

    _qvPrngFortuna m_generator;
    bool m_hasEntropy = false;
    bool m_isSeeded = false;
};

}  // namespace quarvel
