#include "text/Uuencode.h"

#include <algorithm>

#include "core/Ascii.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

std::string_view takeLine(std::string_view& text) {
    size_t end = text.find('\n');
    std::string_view line = text.substr(0, end);
    text.remove_prefix(end == npos ? text.size() : end + 1);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

bool isBeginLine(std::string_view line) { return equalIgnoringCase(line.substr(0, 6), "begin "); }

std::string_view skipBlanks(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    return text;
}

// "begin 644 a name.txt"; false without a mode.
bool parseBeginLine(std::string_view line, std::string_view& mode, std::string_view& name) {
    std::string_view rest = skipBlanks(line.substr(6));
    size_t end = std::min(rest.find_first_not_of("01234567"), rest.size());
    mode = rest.substr(0, end);
    name = skipBlanks(rest.substr(end));
    return !mode.empty();
}

unsigned value(char c) { return uint8_t(c - 0x20) & 63; }

// False for the line that ends the data.
bool decodeLine(std::string_view line, DataBuffer& out) {
    size_t left = line.empty() ? 0 : value(line[0]);
    if (left == 0) return false;
    auto at = [&](size_t i) { return i < line.size() ? value(line[i]) : 0; };
    for (size_t i = 1; left; i += 4) {
        unsigned group = at(i) << 18 | at(i + 1) << 12 | at(i + 2) << 6 | at(i + 3);
        for (int shift = 16; shift >= 0 && left; shift -= 8, --left) out.appendChar(uint8_t(group >> shift));
    }
    return true;
}

// Moves on behind what it reads. In a larger text the data also end at an "end" line, and before another file.
void decodeLines(std::string_view& text, bool inLargerText, DataBuffer& out) {
    while (!text.empty()) {
        if (inLargerText && text.starts_with("begin ")) return;
        std::string_view line = takeLine(text);
        if (line == "end" || (inLargerText && line.starts_with("end")) || !decodeLine(line, out)) return;
    }
}

// Some programs add a checksum. Zeros may be blanks, and those at a line's end get lost: then the line is short.
bool isDataLine(std::string_view line, bool& isShort) {
    const size_t count = line.empty() ? 0 : value(line[0]), needed = 1 + (count * 8 + 5) / 6;
    isShort |= line.size() < needed;
    return std::all_of(line.begin(), line.end(), [](char c) { return c >= ' ' && c <= '`'; }) &&
           line.size() <= 1 + (count + 2) / 3 * 4 + 1;
}

// What follows a "begin" line, to the end of the "end" line. False, and nothing is read, where prose goes on.
bool decodeWholeFile(std::string_view& text, DataBuffer& out) {
    std::string_view rest = text;
    bool isShort = false, hasBlanks = false;
    for (bool isData = true; !rest.empty();) {
        std::string_view line = takeLine(rest);
        if (line.substr(0, line.find_last_not_of(" \t") + 1) == "end") {
            if (hasBlanks ? out.isEmpty() : isShort) return false;
            text = rest;
            return true;
        }
        if (!isData) return false;
        if (line.empty() || line[0] == ' ') {
            hasBlanks = true;
            isData = false;
        } else {
            if (!isDataLine(line, isShort)) return false;
            isData = decodeLine(line, out);
        }
    }
    return false;
}

bool decodeBlock(std::string_view& rest, DataBuffer& out, StringBuffer& mode, StringBuffer& fileName) {
    std::string_view line, modeText, name;
    do {
        if (rest.empty()) return false;
        line = takeLine(rest);
    } while (!isBeginLine(line));
    if (!parseBeginLine(line, modeText, name)) return false;
    mode.setString(modeText);
    fileName.setString(name);
    decodeLines(rest, true, out);
    return true;
}

}  // namespace

void Uu::uuEncode(const DataBuffer& data, TextView mode, TextView fileName, StringBuffer& out) {
    if (data.isEmpty()) return;
    StringBuffer trimmedMode(mode), name(fileName);
    trimmedMode.trim();
    name.removeCharOccurrences('\r');
    name.removeCharOccurrences('\n');
    name.trim();
    if (trimmedMode.isEmpty()) trimmedMode.append("644");
    if (name.isEmpty()) name.append("file.dat");
    out.append3("begin ", trimmedMode, " ");
    out.append2(name, "\r\n");
    auto later = [](unsigned value) { return uint8_t(value ? value + 0x20 : '`'); };
    for (size_t i = 0; i < data.getSize(); i += 45) {
        size_t size = std::min<size_t>(45, data.getSize() - i);
        out.appendChar(uint8_t(size + 0x20));
        for (size_t k = i; k < i + size; k += 3) {
            auto byte = [&](size_t at) -> unsigned { return at < i + size ? data.byteAt(at) : 0; };
            unsigned group = byte(k) << 16 | byte(k + 1) << 8 | byte(k + 2);
            out.appendChar(uint8_t((group >> 18) + 0x20));
            out.appendChar3(later(group >> 12 & 63), later(group >> 6 & 63), later(group & 63));
        }
        out.appendCrlf();
    }
    out.append("`\r\nend\r\n");
}

bool Uu::uuDecode(TextView text, bool needsBegin, DataBuffer& out) {
    std::string_view rest = text;
    if (needsBegin || isBeginLine(rest)) {
        std::string_view line, mode, name;
        do {
            if (rest.empty()) return false;
            line = takeLine(rest);
        } while (!isBeginLine(line));
        if (!parseBeginLine(line, mode, name) || name.empty()) return false;
        m_fileName.setString(name);
    }
    decodeLines(rest, false, out);
    return true;
}

bool Uu::uuDecodeBlock(TextView text, DataBuffer& out, StringBuffer& mode, StringBuffer& fileName) {
    std::string_view rest = text;
    return decodeBlock(rest, out, mode, fileName);
}

int Uu::uuDecodeAll(TextView text, std::vector<File>& files, StringBuffer& rest) {
    const size_t before = files.size();
    for (std::string_view all = text; !all.empty();) {
        std::string_view from = all, line = takeLine(all), mode, name;
        File file;
        if (line.starts_with("begin ") && parseBeginLine(line, mode, name) && decodeWholeFile(all, file.data)) {
            file.name = name;
            files.push_back(std::move(file));
        } else {
            rest.append(from.substr(0, from.size() - all.size()));
        }
    }
    return int(files.size() - before);
}

}  // namespace quarvel
