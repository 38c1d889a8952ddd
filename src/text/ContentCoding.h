#pragma once

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;
class _qvOutput;
class ProgressMonitor;

// Bytes as text and back: base64 and its kin, percent-encoding, quoted-printable, and the words that carry other
// characters in mail headers. What is made is appended. Encoders keep to their standard; decoders take what comes
// and pass over what doesn't belong, unless their line says otherwise.
class ContentCoding {
public:
    // Of folded base64 and quoted-printable; at least 10.
    void setLineLength(uint32_t length) { m_lineLength = length <= 10 ? 10 : length; }

    // Base64: in lines that each end in CR LF, on one line, and with "-" and "_" for URLs
    bool encodeBase64(const void* bytes, size_t count, StringBuffer& out) const;
    bool encodeBase64ToOutput(const void* bytes, size_t count, _qvOutput& out, ProgressMonitor* monitor,
                              LogBase& log) const;
    bool encodeBase64CrEntity(const void* bytes, size_t count, StringBuffer& out) const;
    static bool encodeBase64NoCrLf(const void* bytes, size_t count, StringBuffer& out);
    static bool encodeBase64Url(const void* bytes, size_t count, StringBuffer& out);
    static bool decodeBase64ToDb(TextView text, DataBuffer& out);
    static bool decodeBase64ToSb(TextView text, StringBuffer& out);
    static bool isBase64Text(TextView text);
    static bool isUtf16Base64Text(const void* bytes, size_t count);

    static bool encodeBase32(const void* bytes, size_t count, StringBuffer& out);
    static bool decodeBase32(TextView text, DataBuffer& out);
    static bool encodeBase58(const void* bytes, size_t count, StringBuffer& out);
    static bool decodeBase58(TextView text, DataBuffer& out, LogBase& log);  // refuses bad characters
    static bool encodeAscii85(const void* bytes, size_t count, StringBuffer& out);
    static bool decodeAscii85(TextView text, DataBuffer& out, LogBase& log);  // refuses bad characters
    static bool encodeEda(const void* bytes, size_t count, StringBuffer& out);
    static bool decodeEda(TextView text, DataBuffer& out);

    // Percent-encoding by several standards
    static void urlEncodeRfc3986(const void* bytes, size_t count, StringBuffer& out);
    static void urlEncodeRfc3986Comma(const void* bytes, size_t count, StringBuffer& out);
    static void urlEncodeRfc1738(const void* bytes, size_t count, StringBuffer& out);
    static void urlEncodeRfc2396(const void* bytes, size_t count, StringBuffer& out);
    static void formEncode(const void* bytes, size_t count, StringBuffer& out);
    static void urlEncodeRfc3986CommaDb(const DataBuffer& data, StringBuffer& out);
    static void urlEncodeSbRfc3986Comma(StringBuffer& text);
    static void urlDecodeToDb(TextView text, DataBuffer& out);
    static void urlDecodeSb(StringBuffer& text);
    static void urlDecodePath(StringBuffer& text);  // in which "+" is itself: only forms have it for a blank

    // Quoted-printable
    bool encodeQuotedPrintable(const void* bytes, size_t count, StringBuffer& out) const;
    bool encodeQuotedPrintableToOutput(const void* bytes, size_t count, _qvOutput& out, ProgressMonitor* monitor,
                                       LogBase& log) const;
    // Line ends of text become CR LF; other content keeps those that it has.
    static bool decodeQuotedPrintable(TextView text, DataBuffer& out, bool keepLineEnds = false);

    // Encoded words of headers (RFC 2047): "=?utf-8?Q?...?=" and "=?utf-8?B?...?="
    bool encodeRfc2047B(const void* bytes, size_t count, TextView charset, StringBuffer& out) const;
    bool encodeRfc2047Q(const void* bytes, size_t count, TextView charset, StringBuffer& out) const;
    // With fold, long text becomes several words, each on a line of its own and cut between characters.
    bool encodeRfc2047BFolded(const void* bytes, size_t count, bool fold, int codePage, TextView charset,
                              StringBuffer& out, LogBase& log) const;
    bool encodeRfc2047QFolded(const void* bytes, size_t count, bool fold, int codePage, TextView charset,
                              StringBuffer& out, LogBase& log) const;
    void qEncode(const void* bytes, size_t count, StringBuffer& out) const;
    static void qDecode(TextView text, DataBuffer& out);
    static bool QB_DecodeToUtf8(StringBuffer& text, LogBase& log);
    // How long the run of words is that a text begins with, blanks between them included.
    static size_t encodedWordsAtStart(std::string_view text);
    // The words' bytes, without regard to their charsets.
    static bool decodeEncodedWordsRaw(TextView text, DataBuffer& out);
    // A parameter's value of the form charset'language'text (RFC 2231).
    static bool decodeStarEncoded(TextView value, TextView defaultCharset, StringBuffer& out, StringBuffer& charset,
                                  LogBase& log);

    // What Q words encode besides, since it means something where they stand.
    std::string_view qAlsoEncoded;
    static constexpr std::string_view addressSpecials = "\"(),:;<>@[\\]", quotedSpecials = "\"\\";

private:
    uint32_t m_lineLength = 76;
};

}  // namespace quarvel
