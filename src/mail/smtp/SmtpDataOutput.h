#pragma once

#include "io/Output.h"

namespace quarvel {

// Gives a mail the form in which it goes over the connection (RFC 5321, 4.5.2): every line ends in CR LF, and one that
// begins with a dot has two. What is in that form already goes on without a copy, unless it is short.
class SmtpDataOutput final : public _qvOutput {
public:
    explicit SmtpDataOutput(_qvOutput& connection) : m_connection(connection) {}

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;
    // Ends the last line and the mail.
    [[nodiscard]] bool end(const _qvIoParams& io, LogBase& log);

private:
    bool emit(std::string_view bytes, const _qvIoParams& io, LogBase& log);
    bool flush(const _qvIoParams& io, LogBase& log);

    _qvOutput& m_connection;
    StringBuffer m_waiting;  // for more
    bool m_atLineStart = true;
    bool m_afterCr = false;
};

}  // namespace quarvel
