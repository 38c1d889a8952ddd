/*
 * Maps encoding names to numbers and runs the codec that a number stands for, in both directions.
 * encodeBinary and decodeString use the number kept in the object; they handle a few encodings
 * themselves, chiefly those with stored settings, and pass the rest to the static encodeById and
 * decodeById, which need no object. Encoded text is appended to a UTF-8 StringBuffer and decoded
 * bytes to a DataBuffer. encodeString converts to a charset before it encodes, and decodeToString
 * converts from one after it has decoded.
 */
#include "text/Encode.h"

#include <algorithm>

#include "core/LogBase.h"
#include "text/CharsetChoice.h"
#include "text/ContentCoding.h"
#include "text/Radix.h"
#include "text/Uuencode.h"

namespace quarvel {

namespace {

// The numbers are indexes into names, so the enum and that table have to change together. 5 and 9
// stand for no encoding and hold nullptr there.
enum Id {
    base64 = 1,
    quotedPrintable = 2,
    hex = 3,
    url = 4,
    ansi = 6,
    base32 = 7,
    uu = 8,
    modBase64 = 10,
    urlRfc1738 = 11,
    urlRfc2396 = 12,
    urlRfc3986 = 13,
    urlOauth = 14,
    qWord = 15,
    bWord = 16,
    base58 = 17,
    fingerprint = 18,
    decimal = 19,
    base64url = 20,
    eda = 21,
    json = 22,
    decList = 23,
    base64Mime = 24,
    hexLower = 25,
    ascii85 = 26
};

// Each name given here leads back to its own index through encodingIdFromName. A new entry has to
// keep that, or a mode that is read and put back would become another one.
constexpr const char* names[] = {nullptr,       "base64",      "qp",        "hex",   "url",       nullptr,
                                 "ansi",        "base32",      "uu",        nullptr, "modBase64", "url_rfc1738",
                                 "url_rfc2396", "url_rfc3986", "url_oauth", "q",     "b",         "base58",
                                 "fingerprint", "decimal",     "base64url", "eda",   "json",      "declist",
                                 "base64_mime", "hexlower",    "ascii85"};

// The hex text is made in a buffer of its own because toLowerCase works on a whole buffer: done on
// out, it would also change what the caller already had there.
void lowerHex(std::span<const uint8_t> bytes, bool colons, StringBuffer& out) {
    StringBuffer text;
    DataBuffer::encodeHex(bytes.data(), bytes.size(), colons, text);
    text.toLowerCase();
    out.append(text);
}

// Adds the comma to what gets encoded, since a bare comma separates addresses in a mail header.
bool encodeQWord(std::span<const uint8_t> bytes, TextView charset, StringBuffer& out) {
    ContentCoding coding;
    coding.qAlsoEncoded = ",";
    return coding.encodeRfc2047Q(bytes.data(), bytes.size(), charset, out);
}

// One unsigned number
bool encodeDecimal(std::span<const uint8_t> bytes, StringBuffer& out) {
    std::vector<uint8_t> digits = Radix<10>::digitsOf(bytes);
    // Without any digit the number is zero and is written as 0, because decodeDecimal refuses text
    // that has no digits.
    if (digits.empty()) out.appendChar('0');
    for (uint8_t digit : digits) out.appendChar('0' + digit);
    return true;
}

// Reads the digits at the start and stops at the first other character, so "12a" gives 12. Text
// that doesn't begin with a digit fails and leaves out as it was.
bool decodeDecimal(std::string_view text, DataBuffer& out) {
    std::vector<uint8_t> digits;
    for (char c : text) {
        if (c < '0' || c > '9') break;
        digits.push_back(uint8_t(c - '0'));
    }
    return !digits.empty() && out.append(Radix<10>::bytesOf(digits));
}

// The URL alphabet as the standard one, with the padding that it may lack.
void toStandardBase64(StringBuffer& text, bool pad) {
    text.base64UrlToStd();
    // Base64 comes in groups of four: a remainder of 2 gets two signs and one of 3 gets one. A
    // remainder of 1 can't be the end of valid base64, so it gets none.
    if (pad && text.getSize() % 4 >= 2) text.appendCharN('=', 4 - text.getSize() % 4);
}

}  // namespace

// Most tests look only at the start or a part of the name, so their order decides. "hexlower" has
// to be tested before "hex", "declist" before "dec", and "ascii85" is picked out among the names
// that begin with "asc". Dashes are removed but underscores stay, which is why "hex_lower" has a
// test of its own and "us-ascii" is looked for as "usasc". A name that is none at all means
// base64, unlike an unknown one, which gives 0.
int _clsEncode::encodingIdFromName(TextView name) {
    if (name.isNone()) return base64;
    StringBuffer text(name);
    text.removeCharOccurrences('-');
    text.removeCharOccurrences(' ');
    text.trim();
    text.toLowerCase();
    auto begins = [&](const char* with) { return text.beginsWith(with); };
    auto has = [&](const char* part) { return text.contains(part); };
    if (begins("base"))
        return has("32") ? base32 : has("58") ? base58 : has("url") ? base64url : has("mime") ? base64Mime : base64;
    if (text.equals("q")) return qWord;
    if (text.equals("b")) return bWord;
    if (text.equals("qp") || begins("quoted")) return quotedPrintable;
    if (text.equals("hexlower") || text.equals("hex_lower")) return hexLower;
    if (begins("hex")) return hex;
    if (begins("url")) {
        // Only these exact names choose a variant; any other name that begins with "url" means the
        // plain one.
        for (int id : {urlRfc1738, urlRfc2396, urlRfc3986, urlOauth})
            if (text.equals(names[id])) return id;
        return url;
    }
    if (begins("ansi") || begins("usasc")) return ansi;
    if (begins("asc")) return text.equals("ascii85") ? ascii85 : ansi;
    if (begins("modbase")) return modBase64;
    if (begins("finger") || begins("thumb")) return fingerprint;
    if (has("json")) return json;
    if (has("declist")) return decList;
    if (has("uu")) return uu;
    if (begins("dec")) return decimal;
    return begins("eda") ? eda : 0;
}

// A number outside the table, or one of its gaps, gives "base64", so the result is never null.
const char* _clsEncode::encodingIdToName(int id) {
    return id > 0 && id < int(std::size(names)) && names[id] ? names[id] : names[base64];
}

void _clsEncode::put_EncodingMode(const XString& name) {
    if (int id = encodingIdFromName(name)) m_id = id;
}

void _clsEncode::logEncodingMode(LogBase& log) const { log.LogData("EncodingMode", encodingIdToName(m_id)); }

// uu, q and b are handled here because they use the mode, file name and charset of this object,
// where encodeById would use fixed ones. Without append the target is emptied first, so a failed
// encoding doesn't bring the old text back.
bool _clsEncode::encodeBinary(const DataBuffer& data, XString& target, bool append, LogBase&) const {
    if (!append) target.clear();
    StringBuffer& out = target.getUtf8SbRw();
    switch (m_id) {
        case ansi:
            return target.appendUtf8(data.text());
        case uu:
            Uu::uuEncode(data, m_uuMode, m_uuFilename, out);
            return true;
        case qWord:
            return encodeQWord(data.bytes(), m_charset, out);
        case bWord:
            return ContentCoding().encodeRfc2047B(data.getData(), data.getSize(), m_charset, out);
        default:
            return encodeById(m_id, data.bytes(), out);
    }
}

bool _clsEncode::encodeById(int id, std::span<const uint8_t> data, StringBuffer& out) {
    const uint8_t* bytes = data.data();
    size_t count = data.size();
    ContentCoding coding;
    switch (id) {
        case base64:
            return coding.encodeBase64NoCrLf(bytes, count, out);
        case base64Mime:
            return coding.encodeBase64(bytes, count, out);
        case base58:
            return coding.encodeBase58(bytes, count, out);
        case quotedPrintable:
            return coding.encodeQuotedPrintable(bytes, count, out);
        case hex:
            DataBuffer::encodeHex(bytes, count, false, out);
            return true;
        case hexLower:
            lowerHex(data, false, out);
            return true;
        case fingerprint:
            lowerHex(data, true, out);
            return true;
        case json:
            return out.appendJsonEscaped({reinterpret_cast<const char*>(bytes), count});
        case decList:
            // The comma goes before each number but the first: the bytes 1, 2 and 3 give 1,2,3.
            for (size_t i = 0; i < count; ++i) (i ? out.append(",") : true) && out.appendInt(bytes[i]);
            return true;
        case url:
        case urlRfc3986:
        case urlOauth:
            coding.urlEncodeRfc3986(bytes, count, out);
            return true;
        case urlRfc1738:
            coding.urlEncodeRfc1738(bytes, count, out);
            return true;
        case urlRfc2396:
            coding.urlEncodeRfc2396(bytes, count, out);
            return true;
        case ansi:
            return out.appendN(bytes, count);
        case uu:
            Uu::uuEncode(DataBuffer(data), "644", "file.dat", out);
            return true;
        case base32:
            return coding.encodeBase32(bytes, count, out);
        case qWord:
            return encodeQWord(data, "utf-8", out);
        case bWord:
            return coding.encodeRfc2047B(bytes, count, "utf-8", out);
        case modBase64:
            return coding.encodeBase64Url(bytes, count, out);
        case base64url:
            coding.encodeBase64Url(bytes, count, out);
            // Takes off the padding, which modBase64 keeps. One byte left over after the groups of
            // three has two signs of padding and two bytes have one, which is 3 minus the
            // remainder.
            if (count % 3) out.shorten(3 - count % 3);
            return true;
        case decimal:
            return encodeDecimal(data, out);
        case eda:
            return coding.encodeEda(bytes, count, out);
        case ascii85:
            return coding.encodeAscii85(bytes, count, out);
    }
    return false;
}

// A uu block carries its own mode and file name. They replace those of the object once the block
// has been decoded, so a later encodeBinary writes them again; a failed block or empty text leaves
// them alone.
bool _clsEncode::decodeString(TextView text, DataBuffer& out, bool append, LogBase& log) {
    if (m_id != uu) return decodeById(m_id, text, out, append, log);
    if (!append) out.clear();
    if (text.empty()) return true;
    StringBuffer mode, name;
    if (!Uu::uuDecodeBlock(text, out, mode, name)) return false;
    m_uuMode.takeSb(mode);
    m_uuFilename.setFromAnsi(name);
    return true;
}

// Empty text decodes to nothing and succeeds, even for a number that is no encoding. Codecs for
// which blanks at the ends can't matter get the trimmed text; the others get it whole, since there
// a blank may be data, as in ansi or json.
bool _clsEncode::decodeById(int id, TextView given, DataBuffer& out, bool append, LogBase& log) {
    if (!append) out.clear();
    if (given.empty()) return true;
    std::string_view text = given;
    auto from = text.find_first_not_of(" \t\r\n");
    // Text of blanks alone has to be caught here, because substr throws when it starts at npos.
    std::string_view trimmed = from == std::string_view::npos
                                   ? std::string_view()
                                   : text.substr(from, text.find_last_not_of(" \t\r\n") + 1 - from);
    ContentCoding coding;
    switch (id) {
        case base64:
        case base64Mime:
            return coding.decodeBase64ToDb(trimmed, out);
        case base58:
            return coding.decodeBase58(trimmed, out, log);
        case quotedPrintable:
            return coding.decodeQuotedPrintable(text, out);
        case hex:
        case hexLower:
        case fingerprint:
            return StringBuffer::hexDecodeToDb(trimmed, out);
        case json: {
            StringBuffer plain;
            StringBuffer::appendJsonUnescaped(text, plain);
            return out.appendStr(plain);
        }
        case decList:
            return out.appendDecList(text);
        case url:
        case urlRfc1738:
        case urlRfc2396:
        case urlRfc3986:
        case urlOauth:
            coding.urlDecodeToDb(text, out);
            return true;
        case ansi:
            return out.appendStr(text);
        case base32:
            return coding.decodeBase32(trimmed, out);
        case qWord:
        case bWord: {
            StringBuffer plain(text);
            LogNull silent;
            coding.QB_DecodeToUtf8(plain, silent);
            return out.appendStr(plain);
        }
        case modBase64:
        case base64url: {
            StringBuffer standard(trimmed);
            // Only base64url is padded here, as its encoder leaves the padding off.
            toStandardBase64(standard, id == base64url);
            return coding.decodeBase64ToDb(standard, out);
        }
        case decimal:
            return decodeDecimal(trimmed, out);
        case eda:
            return coding.decodeEda(text, out);
        case ascii85:
            return coding.decodeAscii85(trimmed, out, log);
    }
    return false;
}

// The text is converted before encodeBinary can clear out, so a failed conversion leaves out
// unchanged, and text and out may be the same object.
bool _clsEncode::encodeString(TextView charset, const XString& text, bool append, XString& out, LogBase& log) const {
    DataBuffer bytes;
    return text.getConvertedByName(charset, bytes) && encodeBinary(bytes, out, append, log);
}

// Decodes into a buffer of its own and clears out only after that has worked, so out keeps its
// text when the decoding fails.
bool _clsEncode::decodeToString(const XString& text, const XString& charset, bool append, XString& out, LogBase& log) {
    DataBuffer bytes;
    if (!decodeString(text, bytes, false, log)) return false;
    if (!append) out.clear();
    return out.appendFromCharsetDb(bytes, charset);
}

}  // namespace quarvel
