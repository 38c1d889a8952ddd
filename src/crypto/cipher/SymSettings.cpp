#include "crypto/cipher/SymSettings.h"

#include <algorithm>
#include <cstring>

namespace quarvel {

_qvSymSettings::_qvSymSettings() {
    key.setSecure(true);
    iv.setSecure(true);
    m_longIv.setSecure(true);
}

int _qvSymSettings::setKeyLength(int bits, int cipherId) {
    switch (cipherId) {
        case CipherId::aes:
        case CipherId::twofish:
            bits = bits <= 128 ? 128 : bits <= 192 ? 192 : 256;
            break;
        case CipherId::blowfish:
        case CipherId::oldBlowfish:
            bits = std::max(32, std::min(bits, 448) / 8 * 8);
            break;
        case CipherId::des:
        case CipherId::tripleDes:
            bits = bits < 112 ? 56 : bits < 168 ? 112 : 168;
            break;
    }
    return keyLength = bits;
}

void _qvSymSettings::setIvBytes(const void* bytes, size_t count) {
    iv.secureClear();
    m_longIv.secureClear();
    if (!bytes && count) return;
    ivLength = count;
    iv.append(bytes, std::min<size_t>(count, 16));
    iv.appendCharN(0, 16 - iv.getSize());
    if (count > 16) m_longIv.append(bytes, count);
}

void _qvSymSettings::copyKey(uint8_t* out, size_t size) const {
    const size_t given = std::min(size, key.getSize());
    std::memcpy(out, key.getData(), given);
    std::memset(out + given, 0, size - given);
}

std::span<const uint8_t> _qvSymSettings::wholeIv() const {
    if (ivLength > 16 && m_longIv.getSize() == ivLength) return m_longIv.bytes();
    return iv.bytes().first(std::min(ivLength, iv.getSize()));
}

}  // namespace quarvel
