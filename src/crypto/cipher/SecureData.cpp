#include "core/SecureData.h"

#include "core/LogBase.h"
#include "core/XString.h"
#include "crypto/cipher/CryptAes.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

_qvSymSettings settingsFor(const DataBuffer& key) {
    _qvSymSettings settings;
    settings.key.appendDb(key);
    return settings;
}

}  // namespace

bool qvSecureData::setSecData(DataBuffer& key, const void* bytes, size_t count, LogBase& log) {
    key.setSecure(true);
    if (key.isEmpty() && !appendRandomBytes(32, key)) {
        log.LogError("Failed to generate 32 random bytes.");
        return false;
    }
    m_enciphered.secureClear();
    if (!bytes || count == 0) return true;
    _qvSymSettings settings = settingsFor(key);
    return _qvCryptAes2().encryptAll(settings, {static_cast<const uint8_t*>(bytes), count}, m_enciphered, log);
}

bool qvSecureData::setSecDataDb(DataBuffer& key, DataBuffer& data) {
    data.setSecure(true);
    LogNull log;
    return setSecData(key, data.getData(), data.getSize(), log);
}

bool qvSecureData::getSecData(DataBuffer& key, DataBuffer& out, LogBase& log) const {
    key.setSecure(true);
    out.setSecure(true);
    out.clear();
    if (isEmpty()) return true;
    if (key.isEmpty()) return false;
    _qvSymSettings settings = settingsFor(key);
    return _qvCryptAes2().decryptAll(settings, m_enciphered, out, log);
}

bool qvSecureString::getSecString(DataBuffer& key, XString& out, LogBase& log) const {
    out.setSecure(true);
    out.secureClear();
    return getSecStringSb(key, out.getUtf8SbRw(), log);
}

bool qvSecureString::getSecStringSb(DataBuffer& key, StringBuffer& out, LogBase& log) const {
    out.clear();
    DataBuffer text;
    return getSecData(key, text, log) && out.append(text.text());
}

}  // namespace quarvel
