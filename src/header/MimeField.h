#pragma once

#include <memory>

#include "core/StringBuffer.h"

namespace quarvel {

class ClsXml;
class LogBase;
class _qvCharset;
class _qvContentType;

// What kind of header the fields belong to.
struct MimeControl {
    bool m_httpMode = false;   // nothing is folded, nothing encoded that didn't come so, all is plain text
    bool m_emailMode = false;  // recipients are written as address lists
    // While both are set, each Content-Type field that is parsed goes into them too.
    _qvCharset* m_charset = nullptr;
    _qvContentType* m_contentType = nullptr;
};

// One header field: a name, and a value as UTF-8 on one line, without encoded words. Only the values of address
// fields keep both as they came, since the reader of addresses needs them.
//
// No value can end its line: a line break is never followed by anything but a blank.
class MimeField {
public:
    enum Kind : uint8_t { text = 1, attributes = 2, addresses = 3 };

    static std::unique_ptr<MimeField> createNewObject() { return std::make_unique<MimeField>(); }
    std::unique_ptr<MimeField> cloneMimeField() const { return std::make_unique<MimeField>(*this); }

    const StringBuffer& name() const { return m_mfName; }
    const StringBuffer& value() const { return m_value; }
    Kind kind() const { return m_fieldKind; }
    bool nameEquals(TextView name) const { return m_mfName.equalsNoCase(name); }
    size_t estimateSize() const { return m_mfName.getSize() + m_value.getSize() + 4; }

    void mfSetContents(TextView name, TextView value, const MimeControl& control, LogBase& log);
    // From one unfolded header line; false for a line that has no name.
    bool mfSetContentsSb(TextView line, const MimeControl& control, LogBase& log);
    // Changes the value's text and nothing else of the field.
    void setValue(TextView value);
    void setAllowFolding(bool allow) { m_allowFolding = allow; }
    void setAllowEncoding(bool allow) { m_allowEncoding = allow; }

    // Writes "Name: value" for a header in a code page, without a line end. The first replaces the output.
    void emitMfEncoded(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const;
    void appendMfEncoded(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const;
    void emitMfEncodedValue(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const;

    // Adds an element that has the field's name in lower case. Addresses become elements in it, parameters attributes.
    bool mimeFieldToXml(ClsXml& parent, int codePage, const MimeControl& control, LogBase& log) const;
    void attributesToXml(ClsXml& element) const;

    // Logs a field without what credentials and cookies it holds.
    void logField(LogBase& log) const { logField(m_mfName, m_value, log); }
    static void logField(TextView name, TextView value, LogBase& log);
    static void logLine(TextView tag, TextView line, LogBase& log);
    static std::string maskedValue(TextView name, TextView value);
    static bool holdsSecret(TextView name);

private:
    friend class FieldWriter;
    void setMfPostProcess(const MimeControl& control, LogBase& log);

    bool m_allowFolding = true;
    bool m_allowEncoding = true;
    bool m_isUrl = false;  // neither folded nor encoded as text is
    Kind m_fieldKind = text;
    StringBuffer m_mfName;
    StringBuffer m_value;
};

}  // namespace quarvel
