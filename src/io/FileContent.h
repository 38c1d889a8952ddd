#pragma once

#include "io/FileHandle.h"

namespace quarvel {

// Work on the content of files, which streams: a file of any size takes the same memory.

// Cuts a file into parts of this size, named prefix1.extension, prefix2.extension and so on.
[[nodiscard]] bool splitFile(TextView path, TextView prefix, TextView extension, int64_t partSize, TextView directory,
                             LogBase& log);
// Joins such parts, up to the first number that is missing.
[[nodiscard]] bool reassembleFile(TextView directory, TextView prefix, TextView extension, TextView path, LogBase& log);

[[nodiscard]] bool fileContentsEqual(TextView path1, TextView path2, LogBase& log);

// Finds stretches of an open file that start with a begin marker and end with an end marker.
class FragmentScanner {
public:
    // A begin marker that is an XML start tag also stands for that tag with attributes.
    [[nodiscard]] bool setMarkers(const XString& begin, const XString& end, TextView charset, LogBase& log);
    // Appends the next fragment from a position on, markers included, and moves the position behind it.
    // 1: found, 0: there is none, -1: failed.
    int next(QuarvelHandle& file, int64_t& position, DataBuffer& fragment, LogBase& log);

private:
    const uint8_t* findBegin(const DataBuffer& window) const;

    std::vector<DataBuffer> m_begin;  // forms of the same length
    DataBuffer m_end;
};

}  // namespace quarvel
