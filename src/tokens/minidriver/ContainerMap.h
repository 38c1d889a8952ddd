#pragma once

#include "core/DataBuffer.h"
#include "core/Memory.h"
#include "core/XString.h"

namespace quarvel {

// The card's list of its key containers, the file "cmapfile": for each one a record with its name, two flags and the
// sizes of its keys in bits.
class ContainerMap {
public:
    static constexpr size_t recordSize = 86;

    static constexpr size_t maxCount = 256;  // a container's number is one byte

    int count() const { return int(std::min(bytes.getSize() / recordSize, maxCount)); }
    bool isValid(int index) const { return flags(index) & 1; }
    bool isDefault(int index) const { return flags(index) & 2; }
    int signatureBits(int index) const { return readUInt<uint16_t, std::endian::little>(at(index) + 82); }
    int exchangeBits(int index) const { return readUInt<uint16_t, std::endian::little>(at(index) + 84); }
    XString name(int index) const {
        XString name;
        for (size_t i = 0; i < nameUnits; ++i) {
            const char16_t unit = readUInt<uint16_t, std::endian::little>(at(index) + 2 * i);
            if (!unit) break;
            name.appendUtf16N(&unit, 1);
        }
        return name;
    }

    void grow(int count) {
        if (this->count() >= count) return;
        bytes.setDataSize(this->count() * recordSize);
        bytes.appendCharN(0, size_t(count) * recordSize - bytes.getSize());
    }
    void clear(int index) { std::memset(at(index), 0, recordSize); }
    void setName(int index, TextView ascii) {
        std::memset(at(index), 0, 2 * nameUnits);
        for (size_t i = 0; i < std::min(ascii.size(), nameUnits - 1); ++i) at(index)[2 * i] = uint8_t(ascii.data()[i]);
    }
    void setValid(int index) {
        at(index)[80] |= 1;
        at(index)[81] = 0;
    }
    void setDefault(int index) {
        for (int i = 0; i < count(); ++i) at(i)[80] &= ~2;
        at(index)[80] |= 2;
    }
    void setBits(int index, bool signature, uint32_t bits) {
        at(index)[signature ? 82 : 84] = uint8_t(bits);
        at(index)[signature ? 83 : 85] = uint8_t(bits >> 8);
    }

    DataBuffer bytes;

private:
    static constexpr size_t nameUnits = 40;
    uint8_t flags(int index) const { return at(index)[80]; }
    const uint8_t* at(int index) const { return bytes.getData() + size_t(index) * recordSize; }
    uint8_t* at(int index) { return bytes.getData() + size_t(index) * recordSize; }
};

}  // namespace quarvel
