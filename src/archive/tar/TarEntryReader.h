#pragma once

#include "archive/tar/TarHeader.h"

namespace quarvel {

class DataBuffer;

// Puts entries together from the headers of an archive: long names and extended fields stand in headers of their own,
// in front of the one that they belong to.
//
//     TarEntryReader reader;
//     for each header:
//         reader.parseHeader(raw, isEnd, log)
//         if (reader.wantsText()) reader.takeText(the data, log)
//         else if (reader.hasEntry()) … reader.entry() …
//         else                        // a header for programs of another kind: its data are passed over
class TarEntryReader {
public:
    static constexpr int64_t maxTextSize = 100000;

    [[nodiscard]] bool parseHeader(std::span<const uint8_t, TarHeader::blockSize> raw, bool& isEnd, LogBase& log);
    // The data of the header are to come to takeText, whole.
    bool wantsText() const { return m_entry.hasText(); }
    [[nodiscard]] bool takeText(const DataBuffer& text, LogBase& log);
    bool hasEntry() const {
        return m_entry.typeFlag != TarHeader::global && m_entry.typeFlag != TarHeader::volumeLabel && !wantsText();
    }
    const TarHeader& entry() const { return m_entry; }
    char typeFlag() const { return m_entry.typeFlag; }

private:
    enum Field : unsigned {
        path = 1,
        linkName = 2,
        userName = 4,
        groupName = 8,
        size = 16,
        userId = 32,
        groupId = 64,
        modified = 128,
        accessed = 256,
        changed = 512,
        gaps = 1024,
    };
    bool parsePaxExtendedHeader(std::string_view text, LogBase& log);
    bool setField(std::string_view keyword, std::string_view value, LogBase& log);
    void completeEntry();

    TarHeader m_entry;
    TarHeader m_given;  // by the headers in front of the entry
    unsigned m_fields = 0;
};

}  // namespace quarvel
