#include <algorithm>

#include "ftp/listing/ListingFormats.h"

namespace quarvel {

namespace {

using Lines = std::span<const std::string_view>;

bool has(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }
Lines firstOf(Lines lines, size_t count) { return lines.first(std::min(lines.size(), count)); }

std::vector<std::string> tidy(Lines lines, size_t count) {
    std::vector<std::string> out;
    for (const std::string_view line : firstOf(lines, count)) out.push_back(collapsed(trimmed(line)));
    return out;
}

bool anyHas(Lines lines, size_t count, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(firstOf(lines, count), [&](std::string_view line) {
        return std::ranges::any_of(words, [&](std::string_view word) { return has(line, word); });
    });
}

bool isTypeUnix(Lines lines) {
    return std::ranges::any_of(lines, [](std::string_view line) {
        line = trimmed(line);
        return line.size() >= 12 && has(" +", line.substr(10, 1)) && has("-dbclps", line.substr(0, 1)) &&
               line.substr(1, 8).find_first_not_of("-rwxsTARS") == std::string_view::npos;
    });
}

// Also where there is nothing to list.
bool isType1(Lines lines) {
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    bool isEmpty = true, found = false;
    for (const std::string_view line : lines) {
        const std::string_view text = trimmed(line);
        isEmpty = isEmpty && (text.empty() || text.starts_with("total"));
        if (line.size() < 12) continue;
        found = isDigit(line[0]) && isDigit(line[1]) && line[2] == '-' && isDigit(line[3]) && isDigit(line[4]) &&
                line[5] == '-';
        if (!found) break;
    }
    return found || isEmpty;
}

bool isTypeOpenVms(Lines lines) {
    std::string before;
    for (const std::string_view each : lines) {
        std::string line = collapsed(trimmed(each));
        if (!before.empty()) line = before + " " + line;
        const std::vector<std::string_view> fields = fieldsOf(line);
        const bool isNamed = has(fields[0], ".") && has(fields[0], ";");
        if (fields.size() == 6 && isNamed && fields[4].starts_with('[') && fields[4].ends_with(']') &&
            fields[5].starts_with('(') && fields[5].ends_with(')'))
            return true;
        before = fields.size() == 1 && isNamed ? line : std::string();
    }
    return false;
}

bool isTypeNetware(Lines lines) {
    return std::ranges::any_of(lines, [](std::string_view line) {
        line = trimmed(line);
        return line.size() >= 12 && (line.starts_with("d [") || line.starts_with("- [")) && line[11] == ']';
    });
}

bool isTypeConnectEnterprise(Lines lines) {
    return anyHas(lines.last(std::min<size_t>(lines.size(), 5)), 5, {"Total number of batches listed"});
}

bool isTypeEdi(Lines lines) { return has(lines[0], "Control #") && has(lines[0], "Sender ID"); }

bool isTypeMvs(Lines lines) {
    return lines[0].starts_with("Volume Unit") &&
           std::ranges::all_of(std::initializer_list<const char*>{"Recfm", "Lrecl", "BlkSz", "Dsorg", "Dsname"},
                               [&](const char* word) { return has(lines[0], word); });
}

bool isTypeMvsZos(Lines lines) { return has(lines[0], " CT=") && has(lines[0], " BID="); }

bool isTypeGxs(Lines lines) {
    return !anyHas(lines, 20, {"*MEM", "*FILE", "*STMF"}) &&
           std::ranges::any_of(firstOf(lines, 5), [](std::string_view line) {
               return has(line, "Filename") && has(line, "Sender") && has(line, "Class") && has(line, "Size");
           });
}

bool isTypeAs400(Lines lines) {
    for (const std::string& line : tidy(lines, 5)) {
        if (line.empty() || line.starts_with("250")) continue;
        const std::vector<std::string_view> fields = fieldsOf(line);
        const size_t count = fields.size();
        if ((count >= 6 && has(line, "*STMF")) || (count == 5 && has(line, "*DOC"))) return true;
        const bool fits = count >= 6 ? (has(fields[2], "/") || has(fields[2], ".")) && has(fields[3], ":")
                                     : count == 5 || (count == 3 && fields[1] == "*MEM");
        if (!fits) return false;
    }
    return true;
}

bool isTypeU1(Lines lines) {
    return std::ranges::any_of(firstOf(lines, 4), [](std::string_view line) {
        std::string text(trimmed(line));
        std::erase(text, ' ');
        return text == "sizedatetimename";
    });
}

bool isTypeEnterpriseGateway(Lines lines) {
    for (const std::string& line : tidy(lines, 5)) {
        if (line.empty() || line.starts_with("226 Transfer")) return true;
        const std::vector<std::string_view> fields = fieldsOf(line);
        if (fields.size() != 9 || isNumber(fields[0]) || !isNumber(fields[1]) || !isNumber(fields[3]) ||
            !isNumber(fields[4]) || !isNumber(fields[6]))
            return false;
    }
    return true;
}

bool isTypeCway(Lines lines) {
    if (anyHas(lines, 10, {"*DOC", "*MEM", "*FILE", "*STMF"})) return false;
    for (const std::string_view line : firstOf(lines, 10))
        if (has(line, "MSGKEY") && has(line, "Sender")) return false;
    bool found = false;
    for (const std::string& line : tidy(lines, 5)) {
        const std::vector<std::string_view> fields = fieldsOf(line);
        if (fields.size() != 7) continue;
        if (!has(fields[3], ".") || std::ranges::count(fields[5], '.') != 2) return false;
        found = true;
    }
    return found;
}

bool isTypeNonStopTandem(Lines lines) {
    return std::ranges::any_of(firstOf(lines, 4), [](std::string_view line) {
        line = trimmed(line);
        return line.starts_with("File") && line.ends_with("RWEP");
    });
}

bool isTypeGlobalExchangeSvcs(Lines lines) { return lines[0].starts_with("Sender") && has(lines[0], "ILOG"); }

bool isSimpleOneFilePathPerLine(Lines lines) {
    return std::ranges::none_of(tidy(lines, 20), [](const std::string& line) { return has(line, " "); });
}

bool isSimpleTypeNamePerLine(Lines lines) { return trimmed(lines[0]) == "Type  Name"; }

// The first that fits is taken: several would fit lists of another kind.
constexpr struct {
    bool (*recognizes)(Lines lines);
    const char* name;
    void (*populate)(const ListingReader& in);
} formats[] = {
    {isTypeUnix, "Unix/Linux directory listing", populateFromUnix},
    {isType1, "Type 1 directory listing", populateFromType1},
    {isTypeOpenVms, "OpenVMS directory listing", populateFromOpenVms},
    {isTypeNetware, "Netware directory listing", populateFromNetware},
    {isTypeConnectEnterprise, "Connect:Enterprise EDI directory listing", populateFromConnectEnterprise},
    {isTypeEdi, "EDI directory listing", populateFromEdi},
    {isTypeMvs, "MVS directory listing", populateFromMvs},
    {isTypeMvsZos, "MVS z/OS directory listing", populateFromMvsZos},
    {isTypeGxs, "GXS directory listing", populateFromGxs},
    {isTypeAs400, "AS/400 directory listing", populateFromAs400},
    {isTypeU1, "U1 directory listing", populateFromU1},
    {isTypeEnterpriseGateway, "Enterprise Gateway listing", populateFromEnterpriseGateway},
    {isTypeCway, "CWAY directory listing", populateFromCway},
    {isTypeNonStopTandem, "NonStop Tandem directory listing", populateFromNonStopTandem},
    {isTypeGlobalExchangeSvcs, "Global eXchange Services listing", populateFromGlobalExchangeSvcs},
    {isSimpleOneFilePathPerLine, "Simple One FilePath per Line", populateFromSimpleFilePaths},
    {isSimpleTypeNamePerLine, "Simple Type/Name per Line", populateFromSimpleTypeName},
};

}  // namespace

FtpListingFormat parseDirListing(const ListingReader& in, bool quiet, LogBase& log) {
    if (in.lines.empty()) return FtpListingFormat::other;
    for (const auto& format : formats) {
        if (!format.recognizes(in.lines)) continue;
        if (!quiet) log.LogInfo(format.name);
        format.populate(in);
        return format.populate == populateFromOpenVms ? FtpListingFormat::openVms
               : format.populate == populateFromUnix || format.populate == populateFromType1 ||
                       format.populate == populateFromSimpleFilePaths
                   ? FtpListingFormat::common
                   : FtpListingFormat::other;
    }
    log.LogError("Unrecognized directory listing");
    return FtpListingFormat::other;
}

}  // namespace quarvel
