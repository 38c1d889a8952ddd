#include "archive/tar/TarEntryReader.h"

#include <charconv>

#include "core/DataBuffer.h"
#include "core/LogBase.h"

namespace quarvel {

namespace {

constexpr std::string_view blanks = " \t";

// Up to the first byte that is no digit, as fractions of seconds have one. False beyond 64 bits.
bool readNumber(std::string_view text, int64_t& value) {
    value = 0;
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    if (text.starts_with('+')) text.remove_prefix(1);
    return std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc::result_out_of_range;
}

// A record begins with its own length. Where that leads to no line end, the record is its line.
std::string_view takeRecord(std::string_view& text) {
    size_t length = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), length);
    const bool fits = error == std::errc() && length > 0 && length <= text.size() && text[length - 1] == '\n' &&
                      size_t(end - text.data()) < length;
    if (!fits) length = std::min(text.find('\n'), text.size() - 1) + 1;
    std::string_view record = text.substr(0, length);
    text.remove_prefix(length);
    if (record.ends_with('\n')) record.remove_suffix(1);
    record.remove_prefix(std::min(record.find(' '), record.size()));
    record.remove_prefix(std::min(record.find_first_not_of(' '), record.size()));
    return record;
}

}  // namespace

bool TarEntryReader::parseHeader(std::span<const uint8_t, TarHeader::blockSize> raw, bool& isEnd, LogBase& log) {
    if (!m_entry.parseHeader(raw, isEnd, log)) return false;
    if (isEnd) return true;
    if (!hasEntry()) {
        if (!wantsText() || (m_entry.size > 0 && m_entry.size <= maxTextSize)) return true;
        log.LogError(m_entry.typeFlag == TarHeader::extended ? "Invalid size in PAX extended header."
                                                             : "Invalid size in long filename header.");
        log.LogDataInt64("size", m_entry.size);
        return false;
    }
    // What is stored of such files lacks the gaps, and nothing here would put them back.
    const bool hasGaps = m_entry.typeFlag == TarHeader::sparse || m_fields & gaps;
    completeEntry();
    if (!hasGaps) return true;
    log.LogError("A file is stored with gaps, which cannot be unpacked.");
    log.LogDataSb("path", m_entry.path);
    return false;
}

bool TarEntryReader::takeText(const DataBuffer& text, LogBase& log) {
    if (m_entry.typeFlag == TarHeader::extended) return parsePaxExtendedHeader(text.text(), log);
    const std::string_view name = text.text().substr(0, text.text().find('\0'));
    const bool isLink = m_entry.typeFlag == TarHeader::longLink;
    (isLink ? m_given.linkName : m_given.path).setString(name);
    m_fields |= isLink ? linkName : path;
    if (log.isVerbose()) log.LogData(isLink ? "longLinkname" : "longFilename", name);
    return true;
}

bool TarEntryReader::parsePaxExtendedHeader(std::string_view text, LogBase& log) {
    if (log.isVerbose()) log.LogInfo("Parsing PAX extended header...");
    while (!text.empty()) {
        const std::string_view record = takeRecord(text);
        const size_t equals = record.find('=');
        if (equals == std::string_view::npos || equals > 99) continue;
        const std::string_view keyword = record.substr(0, equals), value = record.substr(equals + 1);
        if (log.isVerbose()) {
            log.LogData("paxName", keyword);
            log.LogData("paxValue", value);
        }
        if (!setField(keyword, value, log)) return false;
    }
    return true;
}

bool TarEntryReader::setField(std::string_view keyword, std::string_view value, LogBase& log) {
    struct Text {
        const char* keyword;
        Field field;
        StringBuffer TarHeader::*target;
    };
    static constexpr Text texts[] = {{"path", path, &TarHeader::path},
                                     {"linkpath", linkName, &TarHeader::linkName},
                                     {"uname", userName, &TarHeader::userName},
                                     {"gname", groupName, &TarHeader::groupName}};
    struct Number {
        const char* keyword;
        Field field;
        uint32_t TarHeader::*target;
    };
    static constexpr Number numbers[] = {{"uid", userId, &TarHeader::userId}, {"gid", groupId, &TarHeader::groupId}};
    struct Time {
        const char* keyword;
        Field field;
        int64_t TarHeader::*target;
    };
    static constexpr Time times[] = {{"mtime", modified, &TarHeader::modified},
                                     {"atime", accessed, &TarHeader::accessed},
                                     {"ctime", changed, &TarHeader::changed}};
    for (const Text& text : texts) {
        if (keyword != text.keyword) continue;
        (m_given.*text.target).setString(value);
        m_fields |= text.field;
        return true;
    }
    int64_t number;
    const bool isNumber = readNumber(value, number);
    for (const Number& known : numbers) {
        if (keyword != known.keyword) continue;
        m_given.*known.target = uint32_t(number);
        m_fields |= known.field;
        return true;
    }
    for (const Time& known : times) {
        if (keyword != known.keyword) continue;
        m_given.*known.target = number;
        m_fields |= known.field;
        return true;
    }
    if (keyword == "size") {
        if (!isNumber || number < 0) return fail(log, "Invalid size, header is likely garbage.");
        m_given.size = number;
        m_fields |= size;
    }
    if (keyword.starts_with("GNU.sparse.")) m_fields |= gaps;
    return true;
}

void TarEntryReader::completeEntry() {
    const auto take = [this](unsigned field, auto TarHeader::*value) {
        if (m_fields & field) m_entry.*value = std::move(m_given.*value);
    };
    take(path, &TarHeader::path);
    take(linkName, &TarHeader::linkName);
    take(userName, &TarHeader::userName);
    take(groupName, &TarHeader::groupName);
    take(size, &TarHeader::size);
    take(userId, &TarHeader::userId);
    take(groupId, &TarHeader::groupId);
    take(modified, &TarHeader::modified);
    take(accessed, &TarHeader::accessed);
    take(changed, &TarHeader::changed);
    if (m_fields & path) {
        m_entry.name.clear();
        m_entry.prefix.clear();
    }
    m_given.clear();
    m_fields = 0;
}

}  // namespace quarvel
