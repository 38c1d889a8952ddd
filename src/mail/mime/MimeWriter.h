#pragma once

#include "io/Output.h"
#include "mail/mime/MimeMessage2.h"

namespace quarvel {

// Writes parts behind each other into an output: memory, a file, a connection. Large bodies go there piece by piece.
class MimeWriter {
public:
    struct Settings {
        // For strings, what is written without an encoding stays UTF-8, and bodies that are no text become base64.
        bool forString = false;
        bool withPreamble = true;          // where a part wishes for one
        bool contentFieldsOnly = false;    // in the first header: all that is signed or encrypted
        TextView skippedPrefix = nullptr;  // of header fields that stay here
        int fieldCodePage = 0;             // of encoded words; 0: each part's own
        // Tells the texts that people read from other parts. They are written as mail wants them: with CR LF at their
        // line ends, and HTML that names the charset in which it is written.
        bool (*isMailText)(const MimeMessage2& part) = nullptr;
    };

    MimeWriter(_qvOutput& out, const Settings& settings, const _qvIoParams& io, LogBase& log)
        : m_out(out), m_settings(settings), m_io(io), m_log(log) {}

    // False when the output takes no more.
    bool message(const MimeMessage2& part, bool skipHeader);
    bool header(const MimeMessage2& part);
    bool body(const MimeMessage2& part);

private:
    // How the body of a part without parts is written.
    struct Body {
        Body(const MimeMessage2& part, const Settings& settings, LogBase& log);

        enum Encoding { none, base64, quotedPrintable } encoding = none;
        bool lacksCharacters = false;  // the charset does
        bool needsBase64 = false;      // without saying so
        bool isConverted = false;
        DataBuffer converted;
        const DataBuffer* sent = nullptr;  // a file that goes out as it came

    private:
        void choose(const MimeMessage2& part, const Settings& settings, LogBase& log);
    };
    void part(const MimeMessage2& part, bool skipHeader, bool isFirst);
    void header(const MimeMessage2& part, const Body& how, bool isFirst, StringBuffer& out);
    void writeFields(const MimeHeader& header, int codePage, bool isFirst, StringBuffer& out);
    void body(const MimeMessage2& part, const Body& how);
    void base64(std::span<const uint8_t> bytes);
    void appendKept(std::string_view bytes, const MimeMessage2& part);
    void large(std::string_view bytes);
    bool flush();

    _qvOutput& m_out;
    const Settings m_settings;
    const _qvIoParams& m_io;
    LogBase& m_log;
    StringBuffer m_text;  // that waits for more
    bool m_good = true;
};

}  // namespace quarvel
