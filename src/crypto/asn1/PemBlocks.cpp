#include "crypto/asn1/PemBlocks.h"

#include <array>

#include "core/LogBase.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

constexpr std::string_view beginMark = "-----BEGIN ", endMark = "-----END ", dashes = "-----";

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r\n"), last = text.find_last_not_of(" \t\r\n");
    return first == text.npos ? std::string_view() : text.substr(first, last + 1 - first);
}

// A line without its end, whatever that is.
std::string_view takeLine(std::string_view& text) {
    const size_t end = std::min(text.find_first_of("\r\n"), text.size());
    const std::string_view line = text.substr(0, end);
    text.remove_prefix(end);
    if (text.starts_with("\r\n")) text.remove_prefix(1);
    if (!text.empty()) text.remove_prefix(1);
    return line;
}

}  // namespace

bool PemCoder::next(LogBase& log) {
    label.clear();
    procType.clear();
    dekInfo.clear();
    der.secureClear();
    before.clear();
    const std::string_view rest = m_rest;
    const size_t begin = rest.find(beginMark);
    m_rest = TextView();
    if (begin == rest.npos) return false;
    before.append(rest.substr(0, begin));
    m_damaged = !readBlock(rest.substr(begin + beginMark.size()), log);
    return !m_damaged;
}

bool PemCoder::readBlock(std::string_view rest, LogBase& log) {
    const size_t labelEnd = rest.find(dashes);
    if (labelEnd > rest.find_first_of("\r\n")) return fail(log, "The first line of a PEM block is damaged.");
    label.append(trimmed(rest.substr(0, labelEnd)));
    rest.remove_prefix(std::min(rest.size(), labelEnd + dashes.size()));
    const size_t end = rest.find(endMark);
    if (end == rest.npos) {
        log.LogError("A PEM block has no end.");
        log.LogDataSb("label", label);
        return false;
    }
    const std::string_view body = trimmed(rest.substr(0, end));
    rest.remove_prefix(end + endMark.size());
    const size_t close = rest.find(dashes);
    m_rest = rest.substr(close == rest.npos ? 0 : close + dashes.size());
    return readBody(body, log);
}

// Header lines, an empty one, then base64.
bool PemCoder::readBody(std::string_view body, LogBase& log) {
    while (body.substr(0, body.find_first_of("\r\n")).find(':') != body.npos) {
        const std::string_view line = takeLine(body);
        const size_t colon = line.find(':');
        const StringBuffer name(trimmed(line.substr(0, colon)));
        const std::string_view value = trimmed(line.substr(colon + 1));
        if (name.equalsNoCase("Proc-Type")) procType.setString(value);
        if (name.equalsNoCase("DEK-Info")) dekInfo.setString(value);
    }
    der.setSecure(true);
    if (decodeWholeBase64(body, der) && !der.isEmpty()) return true;
    log.LogError("A PEM block holds no valid base64.");
    log.LogDataSb("label", label);
    return false;
}

void writePemBlock(TextView label, std::span<const uint8_t> der, StringBuffer& out) {
    writePemBlock(label, TextView(), der, out);
}

void writePemBlock(TextView label, TextView headers, std::span<const uint8_t> der, StringBuffer& out) {
    if (!out.isEmpty() && !out.endsWith("\r\n")) out.appendCrlf();
    out.append3(beginMark, label, dashes);
    out.appendCrlf();
    if (!headers.empty()) out.append2(headers, "\r\n\r\n");
    ContentCoding coding;
    coding.setLineLength(64);
    coding.encodeBase64(der.data(), der.size(), out);
    out.trimTrailingCRLFs();
    out.appendCrlf();
    out.append3(endMark, label, dashes);
    out.appendCrlf();
}

bool decodeWholeBase64(TextView text, DataBuffer& out) {
    static constexpr auto isDigit = [] {
        std::array<bool, 256> known{};
        for (int c = 0; c < 256; ++c)
            known[size_t(c)] =
                (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '+' || c == '/';
        return known;
    }();
    size_t digits = 0, padding = 0;
    for (char c : text) {
        if (isDigit[uint8_t(c)] && !padding)
            ++digits;
        else if (c == '=')
            ++padding;
        else if (c != ' ' && c != '\t' && c != '\r' && c != '\n')
            return false;
    }
    return digits % 4 != 1 && padding <= 2 && ContentCoding::decodeBase64ToDb(text, out);
}

}  // namespace quarvel
