#include "crypto/cipher/SymSettings.h"

#include <algorithm>

#include "crypto/hash/PasswordKeys.h"

namespace quarvel {

_qvSymSettings::_qvSymSettings(const _qvSymSettings& other)
    : cipherMode(other.cipherMode),
      paddingScheme(other.paddingScheme),
      keyLength(other.keyLength),
      ivLength(other.ivLength),
      aad(other.aad),
      authTag(other.authTag),
      initialCount(other.initialCount),
      rc2EffectiveKeyLength(other.rc2EffectiveKeyLength),
      arc4Drop1536(other.arc4Drop1536) {
    key.append(other.key.bytes());
    iv.append(other.iv.bytes());
    m_longIv.append(other.m_longIv.bytes());
}

int _qvSymSettings::usedKeyLength(int bits, int cipherId) {
    switch (cipherId) {
        case CipherId::aes:
        case CipherId::twofish:
            return bits <= 128 ? 128 : bits <= 192 ? 192 : 256;
        case CipherId::blowfish:
        case CipherId::oldBlowfish:
            return std::max(32, std::min(bits, 448) / 8 * 8);
        case CipherId::des:
        case CipherId::tripleDes:
            return bits < 112 ? 56 : bits < 168 ? 112 : 168;
    }
    return bits;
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

void _qvSymSettings::setKeyFromPassword(TextView password) { md5KeyMaterialFromCStr(password, key); }

void _qvSymSettings::copyKey(uint8_t* out, size_t size) const {
    const size_t given = std::min(size, key.getSize());
    std::copy_n(key.getData(), given, out);
    std::fill_n(out + given, size - given, uint8_t(0));
}

std::span<const uint8_t> _qvSymSettings::wholeIv() const {
    if (ivLength > 16 && m_longIv.getSize() == ivLength) return m_longIv.bytes();
    return iv.bytes().first(std::min(ivLength, iv.getSize()));
}

}  // namespace quarvel
