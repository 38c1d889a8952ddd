#pragma once

#include <span>
#include <string>
#include <vector>

#include "core/Lock.h"
#include "core/XString.h"

namespace quarvel {

// What a connection sent and received, in order, each piece with the name of who moved it. Several threads may write
// while another reads.
class DataLog {
public:
    void addData(TextView name, std::span<const uint8_t> bytes);
    void clear();
    // Appends all pieces as text: "hex", or with escapes ("esc").
    void toText(TextView encoding, XString& out) const;

private:
    struct Record {
        std::string name;
        DataBuffer bytes;
    };

    QuarvelCritSec m_lock;
    std::vector<Record> m_records;
};

// Append bytes in lines of this width.
void escapeBytes(std::span<const uint8_t> bytes, size_t width, XString& out);
void hexBytes(std::span<const uint8_t> bytes, size_t width, XString& out);

}  // namespace quarvel
