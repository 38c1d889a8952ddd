#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "archive/tar/TarHeader.h"
#include "archive/tar/TarPatterns.h"
#include "core/TextHash.h"

namespace quarvel {

class LogBase;
class OutputFile;

struct UntarSettings {
    XString directory{"."};
    TarPatterns patterns;
    XString charset{"utf-8"};  // of the names in headers
    bool discardsPaths = false;
    bool noAbsolutePaths = true;
    bool suppressesOutput = false;
    bool capturesListing = false;
    bool logsEntries = false;
    uint32_t maxCount = 0;  // 0: no limit
};

// Makes the files, directories and links of an archive's entries. Nothing gets outside of the directory, whatever an
// archive says.
class TarUnpacker {
public:
    explicit TarUnpacker(const UntarSettings& settings) : m_settings(settings) {}

    // Where an entry belongs. Excluded are also names that lead out of the directory.
    struct Place {
        XString entryPath, outputPath;
        bool isExcluded = false;
    };
    Place place(const TarHeader& entry) const;

    [[nodiscard]] bool makeDirectory(const Place& place, const TarHeader& entry, LogBase& log) const;
    // Null when it cannot be made.
    std::unique_ptr<OutputFile> createFile(const Place& place, const TarHeader& entry, LogBase& log);
    // Sets the file's times and closes it. False when data were lost.
    [[nodiscard]] static bool finishFile(OutputFile& file, const TarHeader& entry, LogBase& log);

    // Links wait for the end, since what they point to may come behind them.
    static bool isLink(const TarHeader& entry) {
        return entry.typeFlag == TarHeader::hardLink || entry.typeFlag == TarHeader::symbolicLink;
    }
    void addLink(const Place& place, const TarHeader& entry);
    // Gives the files that were unpacked the further names. What a link points to outside of the archive stays out of
    // reach: such links are left out, and the log says so.
    [[nodiscard]] bool makeLinks(LogBase& log);
    uint32_t numLinksLeftOut() const { return m_numLeftOut; }

    // The listing of the entries, as XML
    static void beginListing(StringBuffer& out) {
        out.setString("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<tar>\r\n");
    }
    static void endListing(StringBuffer& out) { out.append("</tar>\r\n"); }

private:
    struct Link {
        std::string name, target;  // both as keys of m_files
        XString outputPath;
    };
    std::string toText(TextView stored) const;
    static std::string toKey(std::string path);
    bool makeLink(const Link& link, const std::string& target, LogBase& log) const;

    const UntarSettings m_settings;
    // What was unpacked, and where, by its path in the archive
    std::unordered_map<std::string, std::string, TextHash> m_files;
    std::vector<Link> m_links;
    uint32_t m_numLeftOut = 0;
};

}  // namespace quarvel
