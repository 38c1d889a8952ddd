#pragma once

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;

// Walks through the blocks of a PEM text, which must outlive it, whatever stands between them:
//
//     for (PemCoder pem(text); pem.next(log);) use(pem.label, pem.der);
class PemCoder {
public:
    PemCoder() = default;
    explicit PemCoder(TextView text) : m_rest(text) {}

    // Reads the next block; false at the end of the text, and for a block that is damaged, which the log tells.
    bool next(LogBase& log);
    // Reads the first block of a text; next goes on behind it.
    bool loadPemSb(TextView text, LogBase& log) { return (m_rest = text, next(log)); }

    // Of the block read last
    StringBuffer label;     // "CERTIFICATE"
    StringBuffer procType;  // "4,ENCRYPTED"
    StringBuffer dekInfo;   // "AES-128-CBC,1F0E…"
    DataBuffer der;
    StringBuffer before;  // the text since the block before, such as "Bag Attributes"

    // Whether it was a damaged block that ended the walk.
    bool isDamaged() const { return m_damaged; }

    bool isEncrypted() const { return procType.containsNoCase("ENCRYPTED"); }

private:
    bool readBlock(std::string_view rest, LogBase& log);
    bool readBody(std::string_view body, LogBase& log);

    TextView m_rest;
    bool m_damaged = false;
};

// Appends a block whose lines end in CRLF; the output's own last line is ended first.
void writePemBlock(TextView label, std::span<const uint8_t> der, StringBuffer& out);
// The same with header lines, of which the last has no end yet.
void writePemBlock(TextView label, TextView headers, std::span<const uint8_t> der, StringBuffer& out);

// Base64 that is whole: blanks and line ends may stand in it, but no other character, and nothing after its padding.
// Appends.
bool decodeWholeBase64(TextView text, DataBuffer& out);

}  // namespace quarvel
