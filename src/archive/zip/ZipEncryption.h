#pragma once

#include <functional>

#include "archive/zip/ZipWriting.h"

namespace quarvel {

// The encryption that an archive's settings choose, for entries on their way into it.
class ZipEncryption {
public:
    explicit ZipEncryption(const ZipWriting& writing) : m_writing(writing) {}

    // The bytes that it adds to an entry's data
    size_t overhead() const;
    // Makes a header that of an encrypted entry, whose extra fields, in both headers, get what readers need to know.
    void applyTo(ZipHeader& header, DataBuffer& extra) const;
    // Writes what the function gives, enciphered. The CRC-32 is that of the content; AES needs none.
    using Give = std::function<bool(_qvOutput& enciphered)>;
    [[nodiscard]] bool write(_qvOutput& out, uint32_t crc, const Give& give, const _qvIoParams& io, LogBase& log) const;

private:
    bool isAes() const { return m_writing.settings.encryption == ZipSettings::aes; }

    const ZipWriting& m_writing;
};

}  // namespace quarvel
