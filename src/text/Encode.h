#pragma once

#include "core/XString.h"

namespace quarvel {

class LogBase;

// Bytes as text by the name of an encoding: the EncodingMode of the classes that have one, and the way in which
// every method finds its codec that takes an encoding's name. A new object encodes base64.
class _clsEncode {
public:
    virtual ~_clsEncode() = default;

    // The only table of encoding names. "-", blanks and letter case don't count; 0 for a name that is none.
    static int encodingIdFromName(TextView name);
    static const char* encodingIdToName(int id);

    void get_EncodingMode(XString& out) const { out.setFromUtf8(encodingIdToName(m_id)); }
    void put_EncodingMode(const XString& name);  // an unknown name changes nothing
    void setEncodingId(int id) { m_id = id; }
    int getEncodingId() const { return m_id; }
    void get_UuMode(XString& out) const { out.setFromUtf8(m_uuMode); }
    void put_UuMode(const XString& mode) { m_uuMode.setString(mode); }
    void get_UuFilename(XString& out) const { out.copyFromX(m_uuFilename); }
    void put_UuFilename(const XString& name) { m_uuFilename.copyFromX(name); }
    void setCharset(const XString& charset) { m_charset.copyFromX(charset); }

    // With append, the output keeps what it held.
    bool encodeBinary(const DataBuffer& data, XString& out, bool append, LogBase& log) const;
    bool decodeString(TextView text, DataBuffer& out, bool append, LogBase& log);
    bool encodeString(TextView charset, const XString& text, bool append, XString& out, LogBase& log) const;
    bool decodeToString(const XString& text, const XString& charset, bool append, XString& out, LogBase& log);
    // With the settings of a new object; what is made is appended. False for a number that is no encoding.
    static bool encodeById(int id, std::span<const uint8_t> bytes, StringBuffer& out);
    static bool decodeById(int id, TextView text, DataBuffer& out, bool append, LogBase& log);
    void logEncodingMode(LogBase& log) const;

private:
    int m_id = 1;
    StringBuffer m_uuMode{"644"};
    XString m_uuFilename{"file.dat"};
    XString m_charset{"utf-8"};
};

}  // namespace quarvel
