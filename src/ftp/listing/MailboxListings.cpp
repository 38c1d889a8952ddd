#include "ftp/listing/ListingFormats.h"

namespace quarvel {

namespace {

bool has(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }

void setStatusFlags(qvFileInfo& entry, std::string_view column) {
    if (column.size() < 10) return;
    entry.listingFormat.setString("batchStatusFlags");
    entry.permissions.setString(column.substr(0, 10));
}

}  // namespace

// -ART--M---  1 zoe  000123  1024 Mar 12 10:52 PAYROLL INBOUND
void populateFromConnectEnterprise(const ListingReader& in) {
    for (const std::string_view each : in.lines) {
        const std::string line = collapsed(trimmed(each));
        const std::vector<std::string_view> fields = fieldsOf(line);
        if (fields.size() < 9) continue;
        std::string name(fields[8].data(), line.data() + line.size());
        if (!fields[3].empty()) name.append(".").append(fields[3]);
        const ListingTime time = in.recentTime(fields[5], fields[6], fields[7]);
        qvFileInfo& entry = in.addFile(name, numberOf(fields[4]), time.toFileTime());
        entry.owner.setString(fields[3]);
        setStatusFlags(entry, fields[0]);
    }
}

// Its columns stand one blank apart.
void populateFromEdi(const ListingReader& in) {
    for (size_t i = 1; i < in.lines.size(); ++i) {
        const std::vector<std::string_view> fields = fieldsOf(in.lines[i], true);
        if (fields.size() < 7) continue;
        ListingTime time(in.now), read = time;
        if (scan(fields[5], "%2d%2d/%2d%2d", read.month, read.day, read.hour, read.minute)) {
            read.second = 0;
            time = read;
        }
        const std::string name = std::string(trimmed(fields[6])).append(".").append(fields[0]);
        in.addFile(name, numberOf(fields[4]), time.toFileTime()).owner.setString(fields[3]);
    }
}

void populateFromGxs(const ListingReader& in) {
    bool begun = false;
    for (const std::string_view each : in.lines) {
        const std::string line = collapsed(trimmed(each));
        if (!begun) {
            begun = has(line, "Filename") && has(line, "Sender") && has(line, "Class") && has(line, "Size");
            continue;
        }
        const std::vector<std::string_view> fields = fieldsOf(line);
        if (line.starts_with("250") || fields.size() != 7) continue;
        ListingTime time(in.now), read;
        if (scan(fields[5], "%2d%2d%2d", read.year, read.month, read.day)) {
            read.year = century(read.year, 50);
            time = read;
        }
        if (!scan(fields[6], "%2d%2d%2d", time.hour, time.minute, time.second)) time.forgetTimeOfDay();
        qvFileInfo& entry = in.addFile(fields[0], numberOf(fields[4]), time.toFileTime());
        entry.owner.setString(fields[1]);
        entry.group.setString(fields[2]);
    }
}

// The header tells where the sender's column ends.
void populateFromGlobalExchangeSvcs(const ListingReader& in) {
    size_t column = std::string_view::npos;
    for (const std::string_view each : in.lines) {
        if (column == std::string_view::npos) {
            if (each.starts_with("Sender")) column = each.find("ILOG");
            continue;
        }
        const std::string_view line = trimmed(each);
        if (line.size() < column + 1) continue;
        const std::string rest = collapsed(line.substr(column));
        const std::vector<std::string_view> fields = fieldsOf(rest);
        if (fields.size() != 4) continue;
        ListingTime time(in.now);
        if (const std::string_view date = fields[2]; date.size() >= 13) {  // 05MAR24.14:29
            time.day = int(numberOf(date.substr(0, 2)));
            time.month = monthFromName(date.substr(2, 3));
            time.year = century(int(numberOf(date.substr(5, 2))), 50);
            time.second = 0;
            if (!scan(date.substr(8), "%2d:%2d", time.hour, time.minute)) time.forgetTimeOfDay();
        }
        in.addFile(fields[3], 0, time.toFileTime()).owner.setString(trimmed(line.substr(0, column - 1)));
    }
}

void populateFromEnterpriseGateway(const ListingReader& in) {
    for (const std::string_view each : in.lines) {
        const std::string line = collapsed(trimmed(each));
        const std::vector<std::string_view> fields = fieldsOf(line);
        if (fields.size() != 9) continue;
        ListingTime time(in.now);
        time.month = monthFromName(fields[5]);
        time.day = int(numberOf(fields[6]));
        time.second = 0;
        if (!scan(fields[7], "%2d:%2d", time.hour, time.minute)) time.forgetTimeOfDay();
        qvFileInfo& entry = in.addFile(fields[8], numberOf(fields[3]), time.toFileTime());
        entry.owner.setString(fields[2]);
        setStatusFlags(entry, fields[0]);
    }
}

void populateFromCway(const ListingReader& in) {
    for (const std::string_view each : in.lines) {
        const std::string line = collapsed(trimmed(each));
        const std::vector<std::string_view> fields = fieldsOf(line);
        if (fields.size() != 7) continue;
        ListingTime time(in.now), read;
        if (scan(fields[3], "%2d.%2d", read.day, read.month)) {
            read.year = int(numberOf(fields[4]));
            time = read;
        }
        if (!scan(fields[5], "%d.%d.%d", time.hour, time.minute, time.second)) time.forgetTimeOfDay();
        in.addFile(fields[6], numberOf(fields[2]), time.toFileTime()).owner.setString(fields[0]);
    }
}

}  // namespace quarvel
