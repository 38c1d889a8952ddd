#pragma once

#include <deque>
#include <span>
#include <string>

#include "core/Lock.h"
#include "core/XString.h"

namespace quarvel {

// What a connection sent and received, in order, each piece with the name of who moved it. Several threads may write
// while another reads. Of a long talk the beginning falls away.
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
        size_t size() const { return sizeof(Record) + bytes.getSize(); }
    };

    QuarvelCritSec m_lock;
    std::deque<Record> m_records;
    size_t m_size = 0;
};

// Append bytes in lines of this width.
void escapeBytes(std::span<const uint8_t> bytes, size_t width, XString& out);
void hexBytes(std::span<const uint8_t> bytes, size_t width, XString& out);

}  // namespace quarvel
