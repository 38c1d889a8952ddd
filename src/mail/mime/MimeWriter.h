#pragma once

#include "mail/mime/MimeMessage2.h"

namespace quarvel {

// Writes parts behind each other into one text.
class MimeWriter {
public:
    // For strings, what is written without an encoding stays UTF-8, and bodies that are no text become base64.
    enum Form { forBytes, forString };

    MimeWriter(StringBuffer& out, Form form, LogBase& log) : m_out(out), m_form(form), m_log(log) {}

    void part(const MimeMessage2& part, bool skipHeader, bool withPreamble);
    void header(const MimeMessage2& part) { header(part, Body(part, m_form, m_log), m_out); }
    void body(const MimeMessage2& part) { body(part, Body(part, m_form, m_log)); }

private:
    // How the body of a part without parts is written.
    struct Body {
        Body(const MimeMessage2& part, Form form, LogBase& log);

        enum Encoding { none, base64, quotedPrintable } encoding = none;
        bool lacksCharacters = false;  // the charset does
        bool needsBase64 = false;      // without saying so
        bool isConverted = false;
        DataBuffer converted;
    };
    void header(const MimeMessage2& part, const Body& how, StringBuffer& out);
    void writeFields(const MimeHeader& header, int codePage, StringBuffer& out);
    void body(const MimeMessage2& part, const Body& how);
    void appendKept(std::string_view bytes, const MimeMessage2& part);

    StringBuffer& m_out;
    const Form m_form;
    LogBase& m_log;
};

}  // namespace quarvel
