#pragma once

#include <cstdint>

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;

// The kinds of objects, with the numbers that the log gives.
enum class PdfKind : uint8_t {
    none = 0,
    boolean = 1,
    number = 2,
    string = 3,
    name = 4,
    array = 5,
    dictionary = 6,
    stream = 7,
    null = 9,
    reference = 10
};

// What names an object: its number and its generation.
struct PdfRef {
    uint32_t number = 0;
    uint16_t generation = 0;

    bool operator==(const PdfRef&) const = default;
    // As others refer to it: "12 0 R".
    void appendRefText(StringBuffer& out) const;
    StringBuffer text() const {
        StringBuffer out;
        appendRefText(out);
        return out;
    }
};

// Logs what failed in a document by the number of its place, and is that failure.
bool logPdfParseError(LogBase& log, uint32_t code);

}  // namespace quarvel
