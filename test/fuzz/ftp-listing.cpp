#include "ftp/listing/ListingFormats.h"
#include "fuzz.h"

// Seed: printf 'total 8\n-rw-r--r-- 1 ann staff 12 Dec 24 04:11 a.txt\ndrwxr-xr-x 2 ann staff 4096 Jan  1  2020 b c\n'
// Seed: printf '12-24-26  04:11AM       <DIR>          My Documents\r\n12-24-26  04:11AM                  12 a.txt\r\n'
// Seed: printf 'type=file;size=12;modify=20261224041129;UNIX.mode=0644; a.txt\r\n'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    std::vector<std::string_view> lines;
    for (std::string_view rest = textOf(input); !rest.empty();) {
        lines.push_back(rest.substr(0, rest.find('\n')));
        rest.remove_prefix(std::min(lines.back().size() + 1, rest.size()));
    }
    QuarvelSysTime now;
    now.getCurrentLocal();
    FtpListing listing;
    const ListingReader in{.lines = lines, .now = now, .out = listing, .filter = "*"};
    using Parser = void (*)(const ListingReader&);
    constexpr Parser parsers[] = {populateFromUnix,
                                  populateFromType1,
                                  populateFromOpenVms,
                                  populateFromNetware,
                                  populateFromAs400,
                                  populateFromMvs,
                                  populateFromMvsZos,
                                  populateFromNonStopTandem,
                                  populateFromU1,
                                  populateFromSimpleFilePaths,
                                  populateFromSimpleTypeName,
                                  populateFromConnectEnterprise,
                                  populateFromEdi,
                                  populateFromGxs,
                                  populateFromGlobalExchangeSvcs,
                                  populateFromEnterpriseGateway,
                                  populateFromCway};
    if (choice < std::size(parsers))
        parsers[choice](in);
    else if (choice & 1)
        parseMlsdEntries(in, log);
    else
        parseDirListing(in, false, log);
}
