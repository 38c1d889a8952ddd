#pragma once

#include <span>

#include "core/XString.h"
#include "io/IoParams.h"

namespace quarvel {

// The traditional encryption of zip entries (PKWARE's APPNOTE, 6.1): a stream behind 12 bytes, of which the last one
// tells most wrong passwords, but not all.
class PwdProtect final : public _qvTransform {
public:
    static constexpr size_t headerSize = 12;

    // The password, as bytes in this charset, begins each entry anew.
    void initKeys(const XString& password, int codePage);
    ~PwdProtect() override;

    // The stream goes on behind what these two read or write.
    [[nodiscard]] bool buildHeader(uint32_t crc, uint8_t (&header)[headerSize], LogBase& log);
    // The check byte is the highest one of the CRC-32, or of the time where the sizes follow the data.
    [[nodiscard]] bool checkHeader(std::span<const uint8_t, headerSize> header, uint8_t checkByte);

    bool decryptInPlace(uint8_t* bytes, size_t count, LogBase& log) override;
    bool encryptInPlace(uint8_t* bytes, size_t count, LogBase& log) override;

private:
    uint8_t keyByte() const;
    void update(uint8_t plain);

    uint32_t m_keys[3] = {};
};

}  // namespace quarvel
