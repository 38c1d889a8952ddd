#include "ftp/listing/ListingFormats.h"

namespace quarvel {

namespace {

bool has(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }
auto countOf(std::string_view text, char c) { return std::ranges::count(text, c); }

bool hasNoCase(std::string_view text, std::string_view part) { return StringBuffer(text).containsNoCase(part); }

// A long name may stand on a line of its own, before the rest.
std::vector<std::string> joinOpenVmsRecords(const ListingReader& in) {
    std::vector<std::string> records;
    std::string held;
    for (const std::string_view each : in.lines) {
        const std::string line = collapsed(trimmed(each));
        if (line.empty() || line.starts_with("Directory ") || line.starts_with("Total of ")) continue;
        if (fieldsOf(line).size() >= 6) {
            records.push_back(line);
            held.clear();
            continue;
        }
        held += (held.empty() ? "" : " ") + line;
        if (fieldsOf(held).size() >= 6) records.push_back(std::exchange(held, {}));
    }
    // Nor does a list of rights always end on its line.
    std::vector<std::string> whole;
    for (size_t i = 0; i < records.size(); ++i) {
        if (hasNoCase(records[i], "No privilege")) continue;
        std::string record = records[i];
        if (!has(record, ")") && i + 1 < records.size() && has(records[i + 1], ")")) record += " " + records[++i];
        if (const size_t end = record.find(')'); end != std::string::npos) whole.push_back(record.substr(0, end + 1));
    }
    return whole;
}

// 02/23/00, or 23.02.00
void readHostDate(std::string_view date, ListingTime& time) {
    ListingTime read;
    const bool success = has(date, "/") ? scan(date, "%d/%d/%d", read.month, read.day, read.year)
                                        : scan(date, "%d.%d.%d", read.day, read.month, read.year);
    if (!success) return;
    time.year = century(read.year, 50);
    time.month = read.month;
    time.day = read.day;
}

void readTimeOfDay(std::string_view text, ListingTime& time) {
    if (!scan(text, "%d:%d:%d", time.hour, time.minute, time.second)) time.forgetTimeOfDay();
}

}  // namespace

// NOTES.TXT;3   5/9   12-JAN-2020 10:11:00   [GROUP,OWNER]   (RWED,RWED,RE,)
void populateFromOpenVms(const ListingReader& in) {
    for (const std::string& record : joinOpenVmsRecords(in)) {
        const std::vector<std::string_view> fields = fieldsOf(record);
        if (fields.size() != 6 || !has(fields[0], ".") || !has(fields[0], ";") || !fields[4].starts_with('[') ||
            !fields[4].ends_with(']') || !fields[5].starts_with('('))
            continue;
        ListingTime time;
        char month[16];
        if (std::sscanf(std::string(fields[2]).c_str(), "%d-%15[^-]-%d", &time.day, month, &time.year) != 3 ||
            countOf(fields[2], '-') != 2)
            continue;
        time.month = monthFromName(month);
        if (!scan(fields[3], "%d:%d:%d", time.hour, time.minute, time.second)) {
            time.second = 0;
            if (!scan(fields[3], "%d:%d", time.hour, time.minute)) continue;
        }
        const size_t slash = fields[1].find('/');
        const int64_t blocks = numberOf(slash == std::string_view::npos ? fields[1] : fields[1].substr(slash + 1));
        qvFileInfo& entry = in.addFile(fields[0], blocks < INT64_MAX / 512 ? blocks * 512 : 0, time.toFileTime());
        entry.owner.setString(fields[4]);
        entry.listingFormat.setString("openvms");
        entry.permissions.setString(fields[5]);
        entry.isDirectory = fields[0].ends_with(".DIR") || has(fields[0], ".DIR;");
        entry.isRegularFile = !entry.isDirectory;
    }
}

// d [RWCEAFMS] supervisor        512 Jan 16 18:53 login
void populateFromNetware(const ListingReader& in) {
    for (std::string_view rest : in.lines) {
        if (rest.size() < 12 || rest.substr(1, 2) != " [") continue;
        const bool isDirectory = rest[0] == 'd';
        rest.remove_prefix(3);
        const std::string_view permissions = takeUntil(rest, "]");
        rest.remove_prefix(std::min<size_t>(1, rest.size()));
        skip(rest, " ");
        std::string_view columns[5];  // owner, size, month, day, year or time
        for (std::string_view& column : columns) {
            column = takeUntil(rest, " \t");
            skip(rest, " \t");
        }
        const std::string_view name = trimmed(rest);
        if (name.empty()) continue;
        const ListingTime time = in.recentTime(columns[2], columns[3], columns[4]);
        qvFileInfo& entry = in.addFile(name, numberOf(columns[1]), time.toFileTime());
        entry.owner.setString(columns[0]);
        entry.listingFormat.setString("netware");
        entry.permissions.setString(permissions);
        entry.isDirectory = isDirectory;
        entry.isRegularFile = !isDirectory;
    }
}

// QSYS            77824 02/23/00 15:09:55 *DIR       QOpenSys/
void populateFromAs400(const ListingReader& in) {
    bool hadReply = false;
    for (const std::string_view each : in.lines) {
        const std::string line = collapsed(trimmed(each));
        if (line.starts_with("250 ") && !std::exchange(hadReply, true)) continue;
        std::vector<std::string_view> fields = fieldsOf(line);
        if (fields.size() > 6) {  // a name with blanks
            fields[5] = std::string_view(fields[5].data(), line.data() + line.size());
            fields.resize(6);
        }
        if (fields.size() != 6 && fields.size() != 5 && fields.size() != 3) continue;
        ListingTime time(in.now);
        const size_t dateAt = fields.size() - 4;  // there is none among three
        if (fields.size() > 3) readHostDate(fields[dateAt], time);
        readTimeOfDay(fields.size() > 3 ? fields[dateAt + 1] : std::string_view(), time);
        std::string_view name = fields.back();
        const bool isDirectory = has(fields[fields.size() - 2], "DIR") || name.ends_with('/');
        if (name.ends_with('/')) name.remove_suffix(1);
        const int64_t size = fields.size() == 6 ? numberOf(fields[1]) : fields.size() == 5 ? numberOf(fields[0]) : 0;
        qvFileInfo& entry = in.addFile(name, size, time.toFileTime());
        entry.owner.setString(fields[0]);
        entry.isDirectory = isDirectory;
        entry.isRegularFile = !isDirectory;
    }
}

// Volume Unit    Referred Ext Used Recfm Lrecl BlkSz Dsorg Dsname
// WYOSPT 3420   2003/05/21  1  200  FB      80  8053  PS  48-MVS.FILE
void populateFromMvs(const ListingReader& in) {
    for (size_t i = 1; i < in.lines.size(); ++i) {
        const std::string line = collapsed(in.lines[i]);
        if (line.starts_with("Volume Unit")) return;
        std::vector<std::string_view> fields = fieldsOf(line, true);
        if (fields.size() > 1 && fields.back().empty()) fields.pop_back();  // the line's end
        const size_t count = fields.size();
        ListingTime time(in.now);
        int64_t size = 0;
        std::string_view name;
        if (count >= 9) {
            size = numberOf(fields[count >= 10 ? 7 : 6]);
            name = fields[count >= 10 ? 9 : 8];
            ListingTime read;
            if (scan(fields[2], "%d/%d/%d", read.year, read.month, read.day)) time = read;
        } else if (count == 4 || count == 2 || (count == 5 && has(line, "Error determining attributes"))) {
            name = fields.back();
        } else {
            continue;
        }
        in.addFile(name, size, time.toFileTime());
    }
}

void populateFromMvsZos(const ListingReader& in) {
    for (size_t i = 1; i < in.lines.size(); ++i) {
        const std::string_view line = in.lines[i];
        if (line.starts_with("226 List complete")) return;
        const std::vector<std::string_view> fields = fieldsOf(line, true);
        if (!has(line, "BID=") || !has(line, "CT=") || fields.size() < 4) continue;
        std::string name(trimmed(fields[3]));
        if (const size_t at = name.find("BID="); at != std::string::npos) name.erase(at, 4);
        ListingTime time(in.now), read;
        if (const size_t dot = name.rfind('.'); name.size() > 12 && dot != std::string::npos)
            if (scan(std::string_view(name).substr(dot + 1), "%2d%2d%2d%2d%2d%2d", read.year, read.month, read.day,
                     read.hour, read.minute, read.second)) {
                read.year += 2000;
                time = read;
            }
        in.addFile(name, 0, time.toFileTime());
    }
}

namespace {

// 05-Mar-24 or Mar-05-2024
bool readNamedDate(std::string_view date, bool monthFirst, ListingTime& time) {
    char month[4];
    int day, year;
    const std::string text(date);
    const int read = monthFirst ? std::sscanf(text.c_str(), "%3[^-]-%2d-%4d", month, &day, &year)
                                : std::sscanf(text.c_str(), "%2d-%3[^-]-%2d", &day, month, &year);
    if (read != 3) return false;
    time.day = day;
    time.month = monthFromName(month);
    time.year = year;
    return true;
}

bool isListable(const ListingReader& in, std::string_view name, std::string_view date, std::string_view time) {
    return countOf(date, '-') == 2 && countOf(time, ':') == 2 && name != "." && name != ".." &&
           in.out.findEntryIndex(name) < 0;
}

}  // namespace

// File         Code             EOF  Last Modification    Owner  RWEP
// ALPHA         101             146  5-Mar-24 14:29:00   255,255 "nnnn"
void populateFromNonStopTandem(const ListingReader& in) {
    bool begun = false;
    for (const std::string_view each : in.lines) {
        const std::string line = collapsed(trimmed(each));
        if (!begun) {
            begun = line.starts_with("File") && line.ends_with("RWEP");
            continue;
        }
        const std::vector<std::string_view> fields = fieldsOf(line);
        if (fields.size() <= 4 || !isListable(in, fields[0], fields[3], fields[4])) continue;
        ListingTime time(in.now);
        if (readNamedDate(fields[3], false, time)) time.year += time.year < 51 ? 2000 : 1900;
        readTimeOfDay(fields[4], time);
        in.addFile(fields[0], 0, time.toFileTime());
    }
}

void populateFromU1(const ListingReader& in) {
    for (const std::string_view each : in.lines) {
        const std::string line = collapsed(trimmed(each));
        const std::vector<std::string_view> fields = fieldsOf(line);
        if (fields.size() != 4 && !(fields.size() == 5 && has(line, "<DIR>"))) continue;
        if (!isListable(in, fields[3], fields[1], fields[2])) continue;
        ListingTime time(in.now);
        readNamedDate(fields[1], true, time);
        readTimeOfDay(fields[2], time);
        in.addFile(fields[3], numberOf(fields[0]), time.toFileTime());
    }
}

void populateFromSimpleFilePaths(const ListingReader& in) {
    for (const std::string_view line : in.lines)
        if (const std::string_view name = trimmed(line); !name.empty())
            in.addFile(name, 0, ListingTime(in.now).toFileTime(false)).isRegularFile = false;
}

void populateFromSimpleTypeName(const ListingReader& in) {
    for (size_t i = 1; i < in.lines.size(); ++i) {
        const std::string_view line = trimmed(in.lines[i]);
        const std::string_view name = trimmed(line.substr(std::min(line.find(' '), line.size())));
        if (line.size() <= 4 || name.empty()) continue;
        qvFileInfo& entry = in.addFile(name, 0, ListingTime(in.now).toFileTime(false));
        entry.isDirectory = line.starts_with("dir");
        entry.isRegularFile = !entry.isDirectory;
    }
}

}  // namespace quarvel
