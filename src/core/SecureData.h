#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

class StringBuffer;
class XString;

// Bytes that stay in memory only enciphered: passwords and other secrets that objects keep. The owner keeps the
// key apart, in a buffer that it passes to every call. The first store fills an empty one with random bytes.
class qvSecureData {
public:
    qvSecureData() { m_enciphered.setSecure(true); }

    bool setSecData(DataBuffer& key, const void* bytes, size_t count, LogBase& log);
    bool setSecDataDb(DataBuffer& key, DataBuffer& data);
    // Replaces the output, which is wiped when it is freed.
    bool getSecData(DataBuffer& key, DataBuffer& out, LogBase& log) const;
    bool isEmpty() const { return m_enciphered.isEmpty(); }
    void secureClear() { m_enciphered.secureClear(); }

private:
    DataBuffer m_enciphered;
};

// The same for a text.
class qvSecureString {
public:
    bool setSecString(DataBuffer& key, TextView text, LogBase& log) {
        return m_data.setSecData(key, text.data(), text.size(), log);
    }
    bool getSecString(DataBuffer& key, XString& out, LogBase& log) const;
    bool getSecStringSb(DataBuffer& key, StringBuffer& out, LogBase& log) const;
    bool getSecData(DataBuffer& key, DataBuffer& out, LogBase& log) const { return m_data.getSecData(key, out, log); }
    bool isEmpty() const { return m_data.isEmpty(); }
    void secureClear() { m_data.secureClear(); }

private:
    qvSecureData m_data;
};

}  // namespace quarvel
