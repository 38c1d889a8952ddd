#include "ssh/scp/ScpFileInfo.h"

#include <algorithm>
#include <charconv>

#include "core/LogBase.h"

namespace quarvel {

namespace {

// A number in digits alone, up to a blank or the end. It and the blank are taken away.
template <class Number>
bool takeNumber(std::string_view& line, Number& out, int base) {
    const std::string_view word = line.substr(0, line.find(' '));
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), out, base);
    if (word.empty() || error != std::errc() || end != word.data() + word.size() || word[0] == '-') return false;
    line.remove_prefix(std::min(word.size() + 1, line.size()));
    return true;
}

std::string octal(uint32_t permissions) {
    std::string digits = "0000";
    for (size_t i = 3; i > 0; --i, permissions >>= 3) digits[i] = char('0' + (permissions & 7));
    return digits;
}

}  // namespace

bool ScpFileInfo::parseTimes(TextView text) {
    std::string_view line = text.view().substr(1);
    int64_t modified, accessed;
    uint32_t fraction;
    hasTimes = takeNumber(line, modified, 10) && takeNumber(line, fraction, 10) && takeNumber(line, accessed, 10) &&
               takeNumber(line, fraction, 10);
    if (hasTimes) lastModTime = modified, lastAccessTime = accessed;
    return hasTimes;
}

bool ScpFileInfo::parseLine(TextView text, LogBase& log) {
    std::string_view line = text.view();
    kind = line[0] == 'E' ? endOfDirectory : line[0] == 'D' ? directory : file;
    if (kind == endOfDirectory) return true;
    line.remove_prefix(1);
    if (!takeNumber(line, permissions, 8)) return fail(log, "Error parsing response line (1)");
    // Only the directory "/" has no name.
    if (!takeNumber(line, size, 10) || size > INT64_MAX || (line.empty() && kind == file))
        return fail(log, "Error parsing response line (2)");
    return filename.setFromUtf8(line);
}

std::string ScpFileInfo::timesLine() const {
    const auto text = [](int64_t time) { return std::to_string(std::max<int64_t>(time, 0)); };
    return "T" + text(lastModTime) + " 0 " + text(lastAccessTime) + " 0\n";
}

std::string ScpFileInfo::line() const {
    if (kind == endOfDirectory) return "E\n";
    return (kind == directory ? "D" : "C") + octal(permissions) + ' ' + std::to_string(kind == directory ? 0 : size) +
           ' ' + std::string(filename.view()) + '\n';
}

bool ScpFileInfo::hasPlainName(std::string_view separators) const {
    const std::string_view name = filename.view();
    return !name.empty() && name != "." && name != ".." && name.find_first_of(separators) == std::string_view::npos;
}

XString scpCommand(TextView options, TextView path) {
    constexpr std::string_view special = " \t\n\"'\\$`;&|<>()*?[#~{}", escaped = "\"\\$`";
    // What begins with a dash would be an option.
    const std::string word = (path.view().starts_with('-') ? "./" : "") + std::string(path.view());
    std::string command = "scp " + std::string(options.view()) + ' ';
    if (word.find_first_of(special) == std::string::npos) return XString(command + word);
    command += '"';
    for (const char c : word) {
        if (escaped.find(c) != std::string_view::npos) command += '\\';
        command += c;
    }
    return XString(command + '"');
}

}  // namespace quarvel
