#include <optional>

#include "ftp/listing/ListingFormats.h"

namespace quarvel {

namespace {

constexpr std::string_view lineEnd = "\r\n", blanks = " \t";

std::string_view withoutLineEnd(std::string_view line) { return line.substr(0, line.find_last_not_of(lineEnd) + 1); }

// The facts before a name: "type=file;size=12;modify=20240305142900;", in any letter case.
class MlsdFacts {
public:
    explicit MlsdFacts(std::string_view facts) : m_facts(facts), m_lower(facts) { m_lower.toLowerCase(); }

    bool has(std::string_view fact) const { return m_lower.view().find(fact) != std::string_view::npos; }
    // The name in small letters, between the ";" before it and its "=". None where it is absent; ended says whether a
    // semicolon closes it.
    std::optional<std::string_view> value(std::string_view name, bool& ended) const {
        const std::string_view lower = m_lower.view();
        const bool isFirst =
            lower.starts_with(name.substr(1)) && (name == ";size=" || name == ";modify=" || name == ";create=");
        size_t at = isFirst ? 0 : lower.find(name);
        if (at == std::string_view::npos) return {};
        at += name.size() - isFirst;
        const size_t end = lower.find(';', at);
        ended = end != std::string_view::npos;
        return m_facts.substr(at, std::min(end, lower.size()) - at);
    }

private:
    std::string_view m_facts;
    StringBuffer m_lower;
};

bool parseUtc(std::string_view text, FileTime64& out) {
    unsigned year, month, day, hour, minute, second;
    if (!scan(text, "%4u%2u%2u%2u%2u%2u", year, month, day, hour, minute, second)) return false;
    QuarvelSysTime time;
    time.year = uint16_t(year);
    time.month = uint16_t(month);
    time.day = uint16_t(day);
    time.hour = uint16_t(hour);
    time.minute = uint16_t(minute);
    time.second = uint16_t(second);
    time.toFileTime64(out);
    return month >= 1 && month <= 12 && day >= 1 && day <= 31;
}

// Null, or what is wrong with the facts. An unknown kind of entry is nothing wrong; it has no type.
const char* parseMlsdFacts(const MlsdFacts& facts, qvFileInfo& entry) {
    entry.isDirectory = facts.has("type=dir;");
    entry.isSymbolicLink = facts.has("type=os.unix=slink:") || facts.has("type=os.unix=symlink");
    entry.isRegularFile = !entry.isDirectory && (entry.isSymbolicLink || facts.has("type=file;"));
    if (!entry.isDirectory && !entry.isRegularFile) return nullptr;

    bool ended = true;
    if (const auto permissions = facts.value(";perm=", ended)) {
        if (!ended) return "Failed to parse permissions in MLSD line";
        entry.listingFormat.setString("mlsd");
        entry.permissions.setString(*permissions);
    }
    for (const auto& [name, field] : {std::pair(";unix.group=", &entry.group), {";unix.owner=", &entry.owner}})
        if (const auto value = facts.value(name, ended)) {
            if (!ended) return "Failed to parse permissions in MLSD line";
            field->setString(*value);
        }
    if (!entry.isDirectory) {
        const auto size = facts.value(";size=", ended);
        if (!size && !entry.isSymbolicLink) return "Failed to find size in MLSD line";
        if (!ended) return "Failed to parse size in MLSD line";
        if (size) entry.size = uint64_t(std::max<int64_t>(numberOf(*size), 0));
    }
    const auto modified = facts.value(";modify=", ended);
    if (!modified) return "Failed to find modify date in MLSD line";
    if (!parseUtc(*modified, entry.lastModified)) return "Failed to parse modify date in MLSD line";
    entry.created = entry.lastAccess = entry.lastModified;
    FileTime64 created;
    if (const auto value = facts.value(";create=", ended); value && ended && parseUtc(*value, created))
        entry.created = created;
    return nullptr;
}

}  // namespace

void parseMlsdEntries(const ListingReader& in, LogBase& log) {
    LogContextExitor context(log, "parseMlsdEntries");
    for (std::string_view line : in.lines) {
        line = withoutLineEnd(line);
        if (log.isVerbose()) log.LogData("Mlsd_line", line);
        const size_t blank = line.find(' ');
        if (blank == std::string_view::npos) continue;
        const MlsdFacts facts(line.substr(0, blank));
        if (facts.has("type=cdir;") || facts.has("type=pdir;")) continue;
        qvFileInfo entry;
        if (const char* fault = parseMlsdFacts(facts, entry)) {
            log.LogError(fault);
            log.LogData("mlsd_line", line);
        } else if (entry.isDirectory || entry.isRegularFile) {
            entry.path.setString(line.substr(blank + 1));
            in.out.addEntry(std::move(entry));
        }
    }
}

void parseNlstEntries(const ListingReader& in, LogBase& log) {
    for (std::string_view line : in.lines) {
        line = withoutLineEnd(line);
        if (log.isVerbose()) log.LogData("Nlst_line", line);
        if (line.empty()) continue;
        qvFileInfo entry;
        entry.path.setString(line);
        in.out.addEntry(std::move(entry));
    }
}

// -rw-r--r--   1 zoe  staff   1234 Mar  5 14:29 report final.txt
void populateFromUnix(const ListingReader& in) {
    const StringBuffer filter(in.filter);
    const bool filters = !in.filter.empty() && in.filter != "*" && in.filter != "*.*";
    bool noOwnerGroup = false;
    for (std::string_view line : in.lines) {
        line = withoutLineEnd(line);  // a name may end with blanks, and begin with them
        skip(line, blanks);
        if (line.size() < 12) continue;
        const char type = line[0];
        const size_t columns = StringBuffer(line).countTokens(" \t");
        const std::string_view permissions = type == 'd' || type == '-' ? line.substr(0, 10) : std::string_view();

        std::string_view rest = line;
        takeUntil(rest, " ");
        skip(rest, " ");
        const bool isFolder = takeUntil(rest, " ") == "folder";
        skip(rest, blanks);
        std::string_view owner, group;
        if (!noOwnerGroup && !isFolder && columns >= 8) {
            owner = takeUntil(rest, blanks);
            skip(rest, blanks);
            group = takeUntil(rest, blanks);
            skip(rest, blanks);
        }
        std::string_view size = takeUntil(rest, " "), month;
        const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
        if (std::ranges::any_of(size, isLetter)) {
            // There was no group: everything stood one column further to the left.
            month = size;
            size = std::exchange(group, {});
        } else {
            skip(rest, " ");
            month = takeUntil(rest, " ");
        }
        skip(rest, " ");
        const std::string_view day = takeUntil(rest, " ");
        skip(rest, " ");
        const std::string_view yearOrTime = takeUntil(rest, blanks);
        std::string_view name = rest.substr(std::min<size_t>(rest.size(), 1));
        if (name.empty()) continue;
        const bool isDots = name == "." || name == "..";
        if (isDots && columns == 7) noOwnerGroup = true;
        if (filters && (isDots || (in.onlyMatching && !withJoinedAccents(name).matchesWildcard(filter, true))))
            continue;
        if (type == 'l') name = name.substr(0, name.find(" -> "));

        qvFileInfo& entry = in.addFile(name, numberOf(size), in.recentTime(month, day, yearOrTime).toFileTime());
        entry.listingFormat.setString("unix");
        entry.permissions.setString(permissions);
        entry.owner.setString(owner);
        entry.group.setString(group);
        entry.isSymbolicLink = type == 'l';
        entry.isDirectory = type == 'd';
        entry.isRegularFile = type != 'd';
    }
}

// 03-05-24  02:29PM       <DIR>          My Documents
void populateFromType1(const ListingReader& in) {
    for (std::string_view line : in.lines) {
        if (line.size() < 12) continue;
        ListingTime time;
        time.month = int(numberOf(line.substr(0, 2)));
        if (time.month < 1 || time.month > 12) continue;
        std::string_view rest = line.substr(3);
        const size_t digits = std::min(rest.find_first_not_of("0123456789"), rest.size());
        time.day = int(numberOf(rest.substr(0, digits)));
        rest.remove_prefix(std::min(digits + 1, rest.size()));
        const bool isLong = rest.size() > 4 && rest.starts_with("20") && isNumber(rest.substr(2, 1));
        const std::string_view year = rest.substr(0, isLong ? 4 : 2);
        if (!isNumber(year)) continue;
        time.year = int(numberOf(year));
        if (!isLong) time.year += time.year < 75 ? 2000 : 1900;
        rest.remove_prefix(std::min(year.size() + 1, rest.size()));

        skip(rest, blanks);
        StringBuffer clock(takeUntil(rest, blanks));
        const bool isMorning = clock.endsWithNoCase("AM"), isAfternoon = clock.endsWithNoCase("PM");
        if (!scan(clock.view(), "%d:%d", time.hour, time.minute)) time.forgetTimeOfDay();
        if (isAfternoon && time.hour >= 0 && time.hour < 12) time.hour += 12;
        if (isMorning && time.hour == 12) time.hour = 0;
        skip(rest, blanks);
        const std::string_view size = takeUntil(rest, blanks), name = trimmed(rest);
        if (name.empty()) continue;
        const bool isDirectory = size.find('<') != std::string_view::npos;
        qvFileInfo& entry = in.addFile(name, isDirectory ? 0 : numberOf(size), time.toFileTime());
        entry.isDirectory = isDirectory;
        entry.isRegularFile = !isDirectory;
    }
}

}  // namespace quarvel
