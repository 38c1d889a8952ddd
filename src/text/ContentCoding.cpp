#include "text/ContentCoding.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "io/Output.h"
#include "text/Base64.h"
#include "text/Radix.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

const uint8_t* bytePointer(const void* bytes) { return static_cast<const uint8_t*>(bytes); }

// Base64 in lines, with this text at each line's end.
void encodeInLines(const uint8_t* bytes, size_t count, size_t lineLength, std::string_view lineEnd, StringBuffer& out) {
    size_t lineBytes = (lineLength + 3) / 4 * 3;
    for (size_t done = 0; done < count; done += lineBytes) {
        size_t size = std::min(lineBytes, count - done), characters = (size + 2) / 3 * 4;
        char* to = reinterpret_cast<char*>(out.store().makeRoom(characters + lineEnd.size()));
        base64::encode(bytes + done, size, to);
        out.store().setSize(out.getSize() + characters);
        out.append(done + size < count ? lineEnd : "\r\n");
    }
}

template <size_t alphabetSize>
bool encodeOnOneLine(const void* bytes, size_t count, const char (&alphabet)[alphabetSize], StringBuffer& out) {
    size_t characters = (count + 2) / 3 * 4;
    char* to = reinterpret_cast<char*>(out.store().makeRoom(characters));
    base64::encode(bytePointer(bytes), count, to, alphabet);
    out.store().setSize(out.getSize() + characters);
    return true;
}

class KeptCharacters {
public:
    explicit constexpr KeptCharacters(std::string_view others) {
        for (int c = '0'; c <= '9'; ++c) m_kept[size_t(c)] = true;
        for (int c = 'A'; c <= 'Z'; ++c) m_kept[size_t(c)] = m_kept[size_t(c) + 32] = true;
        for (char c : others) m_kept[uint8_t(c)] = true;
    }
    constexpr bool operator[](uint8_t c) const { return m_kept[c]; }

private:
    std::array<bool, 256> m_kept{};
};

void percentEncode(const void* bytes, size_t count, const KeptCharacters& kept, StringBuffer& out,
                   bool plusForSpace = false) {
    uint8_t* to = out.store().makeRoom(count * 3);
    uint8_t* from = to;
    for (uint8_t c : std::span(bytePointer(bytes), count)) {
        if (kept[c]) {
            *to++ = c;
        } else if (c == ' ' && plusForSpace) {
            *to++ = '+';
        } else {
            *to++ = '%';
            *to++ = uint8_t(upperHexDigits[c >> 4]);
            *to++ = uint8_t(upperHexDigits[c & 15]);
        }
    }
    out.store().setSize(out.getSize() + size_t(to - from));
}

constexpr KeptCharacters rfc3986("-._~"), rfc3986Comma("-._~,"), rfc1738("$-_.+!*'(),"), rfc2396("-_.!~*'()"),
    form("=&");

constexpr std::string_view base32Alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
constexpr std::string_view base58Alphabet = "123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";
constexpr std::string_view edaAlphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ(),-./=";

}  // namespace

bool ContentCoding::encodeBase64(const void* bytes, size_t count, StringBuffer& out) const {
    encodeInLines(bytePointer(bytes), count, m_lineLength, "\r\n", out);
    return true;
}

bool ContentCoding::encodeBase64CrEntity(const void* bytes, size_t count, StringBuffer& out) const {
    encodeInLines(bytePointer(bytes), count, m_lineLength, "&#xD;\r\n", out);
    return true;
}

bool ContentCoding::encodeBase64ToOutput(const void* bytes, size_t count, _qvOutput& out, ProgressMonitor* monitor,
                                         LogBase& log) const {
    size_t piece = (m_lineLength + 3) / 4 * 3 * 1000;
    StringBuffer text;
    for (size_t done = 0; done < count; done += piece) {
        text.weakClear();
        encodeBase64(bytePointer(bytes) + done, std::min(piece, count - done), text);
        if (!out.writeSb(text, monitor, log)) return false;
    }
    // A text whose last line is full is followed by an empty one.
    return count == 0 || count % ((m_lineLength + 3) / 4 * 3) != 0 || out.writeString("\r\n", monitor, log);
}

bool ContentCoding::encodeBase64NoCrLf(const void* bytes, size_t count, StringBuffer& out) {
    return encodeOnOneLine(bytes, count, base64::standardAlphabet, out);
}

bool ContentCoding::encodeBase64Url(const void* bytes, size_t count, StringBuffer& out) {
    return encodeOnOneLine(bytes, count, base64::urlAlphabet, out);
}

bool ContentCoding::decodeBase64ToDb(TextView text, DataBuffer& out) {
    uint8_t* to = out.getAppendPtr(text.size() / 4 * 3 + 32);
    out.addToSize(size_t(base64::decode(text.data(), text.size(), to) - to));
    return true;
}

bool ContentCoding::decodeBase64ToSb(TextView text, StringBuffer& out) {
    DataBuffer bytes;
    decodeBase64ToDb(text, bytes);
    return out.appendDataBuffer(bytes);
}

bool ContentCoding::isBase64Text(TextView text) {
    return !text.isNone() && std::all_of(text.begin(), text.end(), [](char c) {
        return isBlank(c) || c == '=' || (c && std::strchr(base64::standardAlphabet, c));
    });
}

bool ContentCoding::isUtf16Base64Text(const void* bytes, size_t count) {
    if (count < 3) return false;
    const uint8_t* at = bytePointer(bytes);
    for (size_t i = 2; i + 1 < count; i += 2) {
        auto c = char(at[i]);
        if (at[i + 1] != 0 || !c || !isBase64Text({&c, 1})) return false;
    }
    return true;
}

bool ContentCoding::encodeBase32(const void* bytes, size_t count, StringBuffer& out) {
    const uint8_t* at = bytePointer(bytes);
    for (size_t i = 0; i < count; i += 5) {
        size_t size = std::min<size_t>(5, count - i), characters = (size * 8 + 4) / 5;
        uint64_t group = 0;
        for (size_t k = 0; k < 5; ++k) group = group << 8 | (k < size ? at[i + k] : 0);
        for (size_t k = 0; k < 8; ++k)
            out.appendChar(k < characters ? uint8_t(base32Alphabet[group >> (35 - 5 * k) & 31]) : '=');
    }
    return true;
}

bool ContentCoding::decodeBase32(TextView text, DataBuffer& out) {
    uint64_t group = 0;
    int bits = 0;
    for (char c : text.view()) {
        if (c == '=') break;
        size_t value = base32Alphabet.find(c >= 'a' && c <= 'z' ? char(c - 32) : c);
        if (value == npos) continue;
        group = group << 5 | value;
        bits += 5;
        if (bits >= 8) out.appendChar(uint8_t(group >> (bits -= 8)));
    }
    return true;
}

bool ContentCoding::encodeBase58(const void* bytes, size_t count, StringBuffer& out) {
    std::span<const uint8_t> all(bytePointer(bytes), count);
    size_t zeros = 0;
    while (zeros < count && all[zeros] == 0) ++zeros;
    out.appendCharN('1', zeros);
    for (uint8_t digit : Radix<58>::digitsOf(all.subspan(zeros))) out.appendChar(uint8_t(base58Alphabet[digit]));
    return true;
}

bool ContentCoding::decodeBase58(TextView text, DataBuffer& out, LogBase& log) {
    std::string_view all = text;
    size_t zeros = std::min(all.find_first_not_of('1'), all.size());
    std::vector<uint8_t> digits;
    for (char c : all.substr(zeros)) {
        size_t digit = base58Alphabet.find(c);
        if (digit == npos) {
            log.LogError(uint8_t(c) < 0x80 ? "base58 decode error 2" : "base58 decode error 1");
            return false;
        }
        digits.push_back(uint8_t(digit));
    }
    out.appendCharN(0, zeros);
    return out.append(Radix<58>::bytesOf(digits));
}

bool ContentCoding::encodeAscii85(const void* bytes, size_t count, StringBuffer& out) {
    const uint8_t* at = bytePointer(bytes);
    for (size_t i = 0; i < count; i += 4) {
        size_t size = std::min<size_t>(4, count - i);
        uint32_t group = 0;
        for (size_t k = 0; k < 4; ++k) group = group << 8 | (k < size ? at[i + k] : 0);
        if (group == 0 && size == 4) {
            out.appendChar('z');
            continue;
        }
        char digits[5];
        for (int k = 4; k >= 0; --k, group /= 85) digits[k] = char('!' + group % 85);
        out.append({digits, size + 1});
    }
    return true;
}

bool ContentCoding::decodeAscii85(TextView text, DataBuffer& out, LogBase& log) {
    std::string_view all = text;
    while (!all.empty() && isBlank(all[0])) all.remove_prefix(1);
    if (all.starts_with("<~")) all.remove_prefix(2);
    all = all.substr(0, all.find("~>"));
    uint64_t group = 0;
    size_t digits = 0;
    for (char c : all) {
        if (isBlank(c)) continue;
        if (c == 'z' && digits == 0) {
            out.appendUint32BE(0);
            continue;
        }
        if (c < '!' || c > 'u') {
            log.LogError("Invalid ascii85 input: char not in ascii85 alphabet.");
            return false;
        }
        group = group * 85 + uint64_t(c - '!');
        if (++digits < 5) continue;
        if (group > UINT32_MAX) {
            log.LogError("Invalid ascii85 input: integer overflow.");
            return false;
        }
        out.appendUint32BE(uint32_t(group));
        group = digits = 0;
    }
    if (digits < 2) return true;
    for (size_t k = digits; k < 5; ++k) group = group * 85 + 84;
    if (group > UINT32_MAX) {
        log.LogError("Invalid ascii85 input in final chunk: integer overflow.");
        return false;
    }
    for (size_t k = 0; k + 1 < digits; ++k) out.appendChar(uint8_t(group >> (24 - 8 * k)));
    return true;
}

bool ContentCoding::encodeEda(const void* bytes, size_t count, StringBuffer& out) {
    const uint8_t* at = bytePointer(bytes);
    for (size_t i = 0; i < count; i += 2) {
        bool pair = i + 1 < count;
        unsigned value = pair ? unsigned(at[i] << 8 | at[i + 1]) : at[i];
        if (pair) out.appendChar(uint8_t(edaAlphabet[value / 1849]));
        out.appendChar2(uint8_t(edaAlphabet[value % 1849 / 43]), uint8_t(edaAlphabet[value % 43]));
    }
    return true;
}

bool ContentCoding::decodeEda(TextView text, DataBuffer& out) {
    std::string_view all = text;
    auto value = [&](size_t i) -> unsigned {
        if (all[i] < '(' || all[i] > 'Z') return 36;
        size_t at = edaAlphabet.find(all[i]);
        return at == npos ? 0 : unsigned(at);
    };
    size_t i = 0;
    for (; i + 3 <= all.size(); i += 3)
        out.appendUint16BE(uint16_t(value(i) * 1849 + value(i + 1) * 43 + value(i + 2)));
    if (i + 2 == all.size()) out.appendChar(uint8_t(value(i) * 43 + value(i + 1)));
    return true;
}

void ContentCoding::urlEncodeRfc3986(const void* bytes, size_t count, StringBuffer& out) {
    percentEncode(bytes, count, rfc3986, out);
}
void ContentCoding::urlEncodeRfc3986Comma(const void* bytes, size_t count, StringBuffer& out) {
    percentEncode(bytes, count, rfc3986Comma, out);
}
void ContentCoding::urlEncodeRfc1738(const void* bytes, size_t count, StringBuffer& out) {
    percentEncode(bytes, count, rfc1738, out);
}
void ContentCoding::urlEncodeRfc2396(const void* bytes, size_t count, StringBuffer& out) {
    percentEncode(bytes, count, rfc2396, out);
}
void ContentCoding::formEncode(const void* bytes, size_t count, StringBuffer& out) {
    percentEncode(bytes, count, form, out, true);
}
void ContentCoding::urlEncodeRfc3986CommaDb(const DataBuffer& data, StringBuffer& out) {
    percentEncode(data.getData(), data.getSize(), rfc3986Comma, out);
}

void ContentCoding::urlEncodeSbRfc3986Comma(StringBuffer& text) {
    StringBuffer encoded;
    percentEncode(text.getString(), text.getSize(), rfc3986Comma, encoded);
    text.takeSb(encoded);
}

// A "%" without two digits stands for itself.
void ContentCoding::urlDecodeToDb(TextView text, DataBuffer& out) {
    std::string_view all = text;
    uint8_t* to = out.getAppendPtr(all.size());
    uint8_t* from = to;
    for (size_t i = 0; i < all.size(); ++i) {
        char c = all[i];
        int high = c == '%' && i + 2 < all.size() ? hexValue(all[i + 1]) : -1;
        int low = high >= 0 ? hexValue(all[i + 2]) : -1;
        if (low >= 0) {
            *to++ = uint8_t(high << 4 | low);
            i += 2;
        } else {
            *to++ = c == '+' ? ' ' : uint8_t(c);
        }
    }
    out.addToSize(size_t(to - from));
}

void ContentCoding::urlDecodeSb(StringBuffer& text) {
    DataBuffer decoded;
    urlDecodeToDb(text, decoded);
    text.setString(decoded.text());
}

void ContentCoding::urlDecodePath(StringBuffer& text) {
    text.replaceAllOccurrences("+", "%2B");
    urlDecodeSb(text);
}

}  // namespace quarvel
