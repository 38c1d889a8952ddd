#include "net/transport/DataLog.h"

#include "core/Ascii.h"
#include "net/transport/SessionLog.h"

namespace quarvel {

namespace {

constexpr size_t lineWidth = 80;
constexpr const char* lineBreak = "\r\n\t";

// The letter that stands for a byte behind a backslash, or 0.
char escapeLetter(uint8_t byte) {
    switch (byte) {
        case '\\':
        case '?':
        case '\'':
        case '"':
            return char(byte);
        case '\n':
            return 'n';
        case '\r':
            return 'r';
        case '\v':
            return 'v';
        case '\b':
            return 'b';
        case '\f':
            return 'f';
        case '\a':
            return 'a';
        case 0:
            return '0';
        default:
            return 0;
    }
}

}  // namespace

void DataLog::addData(TextView name, std::span<const uint8_t> bytes) {
    if (bytes.empty()) return;
    CritSecExitor lock(m_lock);
    bytes = bytes.last(std::min(bytes.size(), SessionLog::kept));
    m_records.push_back({name.empty() ? "unnamed" : std::string(name.view()), DataBuffer(bytes)});
    m_size += m_records.back().size();
    if (m_size <= SessionLog::most) return;
    for (; m_size > SessionLog::kept && m_records.size() > 1; m_records.pop_front()) m_size -= m_records.front().size();
}

void DataLog::clear() {
    CritSecExitor lock(m_lock);
    m_records.clear();
    m_size = 0;
}

void DataLog::toText(TextView encoding, XString& out) const {
    CritSecExitor lock(m_lock);
    if (m_records.empty()) return;
    const bool hex = equalIgnoringCase(encoding, "hex");
    for (const Record& record : m_records) {
        out.appendUsAscii("\r\n");
        out.appendUtf8(record.name);
        out.appendUsAscii(": ");
        (hex ? hexBytes : escapeBytes)(record.bytes.bytes(), lineWidth, out);
    }
    out.appendUsAscii("\r\n");
}

void escapeBytes(std::span<const uint8_t> bytes, size_t width, XString& out) {
    StringBuffer& text = out.getUtf8SbRw();
    size_t column = 0;
    for (uint8_t byte : bytes) {
        const size_t before = text.getSize();
        if (const char letter = escapeLetter(byte)) {
            text.appendChar('\\');
            text.appendChar(uint8_t(letter));
        } else if (byte > ' ' && byte < 0x7F) {
            text.appendChar(byte);
        } else {
            text.append("\\x");
            text.appendHex(byte, false, 2);
        }
        column += text.getSize() - before;
        if (byte != '\n' && column < width) continue;
        text.append(lineBreak);
        column = 0;
    }
}

void hexBytes(std::span<const uint8_t> bytes, size_t width, XString& out) {
    StringBuffer& text = out.getUtf8SbRw();
    for (size_t i = 0; i < bytes.size(); ++i) {
        text.appendHex(bytes[i], false, 2);
        if ((i + 1) * 2 % width == 0) text.append(lineBreak);
    }
}

}  // namespace quarvel
