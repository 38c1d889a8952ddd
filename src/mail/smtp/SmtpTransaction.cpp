// Sends one mail: the envelope, then what is in it.

#include <string>
#include <vector>

#include "core/AccountingPause.h"
#include "io/OutputFile.h"
#include "mail/smtp/SmtpDataOutput.h"
#include "mail/smtp/SmtpSession.h"
#include "platform/WindowsVersion.h"
#include "text/Punycode.h"

namespace quarvel {

namespace {

constexpr int64_t progressPerRecipient = 80;

// Without what would end the path early, and make options of the command from the rest of an address. A quoted name may
// have it.
std::string withoutBrackets(std::string_view address) {
    std::string out;
    for (size_t i = 0; i < address.size(); ++i) {
        size_t end = i;
        if (address[i] == '"')
            for (++end; end < address.size() && address[end] != '"'; ++end)
                if (address[end] == '\\') ++end;
        if (end > i && end < address.size()) {
            out += address.substr(i, end - i + 1);
            i = end;
        } else if (address[i] != '<' && address[i] != '>') {
            out += address[i];
        }
    }
    return out;
}

// An address as servers know it: labels of other scripts in their ASCII form (RFC 5891), in small letters and composed,
// since "MÜLLER.de" is the same domain.
void appendPath(TextView text, StringBuffer& line) {
    StringBuffer address(withoutBrackets(text));
    address.trim();
    if (address.lastChar() == ';') address.shorten(1);  // of a list
    const size_t at = address.view().rfind('@');
    if (address.is7bit() || at == std::string_view::npos) {
        line.append(address);
        return;
    }
    line.append(address.view().substr(0, at + 1));
    ExtPtrArraySb labels;
    StringBuffer(address.view().substr(at + 1)).split(labels, '.', false, false);
    for (int i = 0; i < labels.getSize(); ++i) {
        if (i) line.appendChar('.');
        XString label(*labels.sbAt(i)), ascii;
        if (!label.is7bit()) {
            label.toLowerCase();
            DataBuffer composed;
            composed.appendStr(label);
            composed.composeDiacritics();
            label.setFromUtf8(composed.text());
        }
        if (!label.is7bit() && punycodeEncode(label, ascii))
            line.append2("xn--", ascii);
        else
            line.append(label);
    }
}

// What goes to the connection, and to the log of all that is sent if there is one.
class SendingOutput final : public _qvOutput {
public:
    SendingOutput(Socket2& connection, const SmtpSettings& settings, LogBase& log)
        : m_connection(connection), m_settings(settings) {
        if (settings.sentMailLog.isEmpty()) return;
        m_copy = OutputFile::openForAppendUtf8(settings.sentMailLog, log);
        copy("--BEGIN SENT QUARVEL EMAIL--\n", log);
    }
    void end(LogBase& log) { copy("\n--END SENT QUARVEL EMAIL--\n", log); }

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        const std::span<const uint8_t> all(static_cast<const uint8_t*>(bytes), count);
        copy({static_cast<const char*>(bytes), count}, log);
        size_t went;
        const bool success =
            m_connection.sendBytes2(all, size_t(m_settings.sendBufferSize), went, m_settings.idleTimeoutMs,
                                    static_cast<const SocketParams&>(io), log);
        sent += went;
        return success;
    }

    uint64_t sent = 0;

private:
    // The mail goes out whatever becomes of its copy.
    void copy(TextView text, LogBase& log) {
        if (m_copy && !m_copy->writeString(text, nullptr, log)) m_copy = nullptr;
    }

    Socket2& m_connection;
    const SmtpSettings& m_settings;
    std::unique_ptr<OutputFile> m_copy;
};

// The form that an option's value has (RFC 3461). A text that has it already stays as it is.
void appendXtext(std::string_view text, StringBuffer& line) {
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        const std::string_view next = text.substr(i + 1, 2);
        const bool isEncoded = c == '+' && next.size() == 2 && next.find_first_not_of("0123456789ABCDEF") == next.npos;
        if (isEncoded || (c > ' ' && c <= '~' && c != '+' && c != '=')) {
            line.appendChar(c);
        } else {
            line.appendChar('+');
            line.appendHex(uint8_t(c), false, 2);
        }
    }
}

}  // namespace

struct SmtpConnImpl::Envelope {
    SmtpSend& send;
    std::vector<StringBuffer> lines{};  // MAIL, RCPT for each recipient, DATA if it can go with them
    bool isPipelined = false, hasData = false;

    int mailCode = 0, dataCode = 0;
    bool isServerClosing = false;
    ExtPtrArraySb accepted{}, refused{};
};

bool SmtpConnImpl::sendSmtpEmail(SmtpSend& send, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendSmtpEmail");
    io.initFlags();
    m_talk.setTimeoutMs(settings.idleTimeoutMs);
    send.serverClosing = false;
    state.change([](State& state) {
        state.lastStatus = 0;
        state.lastStatusMsg.clear();
    });
    if (send.recipients.getSize() == 0) {
        setFailReason("NoValidRecipients");
        log.LogError("No SMTP recipients.");
        log.LogError(
            "You have not added any TO, CC, or BCC recipients.  Make sure to call email.AddTo, AddCC, or AddBcc at "
            "least once.");
        return fail(log, "There is no point in trying to send an email if there are no recipients.");
    }

    if (!send.verifyOnly && !send.write && send.mime.empty()) return fail(log, "No MIME to send for this email?");

    Envelope envelope{send};
    const bool isEnvelopeAccepted = sendEnvelope(envelope, io, log);
    send.badAddresses.transferAllFrom(envelope.refused);
    if (!isEnvelopeAccepted) {
        send.serverClosing = envelope.isServerClosing && !io.found.aborted && !io.found.timedOut;
        if (send.serverClosing) closeSmtpSocket();
        return false;
    }
    if (send.verifyOnly) {
        (void)smtpRset(io, log);
    } else if (!sendData(send, io, log)) {
        return false;
    }
    send.acceptedAddresses.transferAllFrom(envelope.accepted);
    return true;
}

// The commands of an envelope and their replies. In a pipeline (RFC 2920) replies are read while commands go out, so
// that neither side waits for the other with full buffers.
bool SmtpConnImpl::sendEnvelope(Envelope& envelope, const SocketParams& io, LogBase& log) {
    SmtpSend& send = envelope.send;
    envelope.isPipelined = m_session.pipelining && settings.pipelining && !platform::WindowsVersion().isWin7OrEarlier();
    envelope.hasData = envelope.isPipelined && !send.verifyOnly && !settings.allOrNone;
    LogContextExitor context(log, envelope.isPipelined ? "sendWithPipelining" : "sendNonPipelining");

    log.LogDataSb("mailFrom", send.reversePath);
    if (send.reversePath.isEmpty()) log.LogError("Warning: No From Address");
    StringBuffer& mail = envelope.lines.emplace_back("MAIL FROM:<");
    appendPath(send.reversePath, mail);
    mail.appendChar('>');
    if (m_session.dsn && !settings.dsnRet.isEmpty()) mail.append2(" RET=", settings.dsnRet);
    if (m_session.dsn && !settings.dsnEnvid.isEmpty()) {
        mail.append(" ENVID=");
        appendXtext(settings.dsnEnvid.view(), mail);
    }
    for (auto& recipient : send.recipients) {
        StringBuffer& line = envelope.lines.emplace_back("RCPT TO:<");
        appendPath(*recipient, line);
        line.appendChar('>');
        if (m_session.dsn && !settings.dsnNotify.isEmpty()) line.append2(" NOTIFY=", settings.dsnNotify);
    }
    if (envelope.hasData) envelope.lines.emplace_back("DATA");
    // All or nothing: a command that cannot be sent must not leave others behind.
    for (const StringBuffer& line : envelope.lines)
        if (line.view().find_first_of(std::string_view("\r\n\0", 3)) != std::string_view::npos) {
            log.LogDataSb("address", line);
            return fail(log, "An address cannot have a line end or a zero byte in it.");
        }

    constexpr size_t mostAtOnce = 50;
    const size_t atOnce = envelope.isPipelined ? mostAtOnce : 1;
    std::vector<LineTalk::Command> group;
    SmtpReply reply;
    for (size_t next = 0, answered = 0; answered < envelope.lines.size(); ++answered) {
        if (next < envelope.lines.size() && next - answered <= atOnce / 2) {
            group.clear();
            for (; next < envelope.lines.size() && group.size() < atOnce; ++next)
                group.push_back({envelope.lines[next], envelope.lines[next]});
            if (!this->send(group, io, log)) return (envelope.isServerClosing = true), false;
        }
        if (!receive(reply, io, log)) return (envelope.isServerClosing = true), false;
        if (answered + 1 < next) m_connection->acknowledge();
        if (!takeReply(envelope, answered, reply, io, log)) return false;
    }
    return judgeEnvelope(envelope, io, log);
}

bool SmtpConnImpl::takeReply(Envelope& envelope, size_t index, const SmtpReply& reply, const SocketParams& io,
                             LogBase& log) {
    if (reply.isServerClosing()) envelope.isServerClosing = true;
    if (index == 0) {
        envelope.mailCode = reply.code;
        if (reply.code == 354) {
            // Nobody can tell what the next replies belong to.
            log.LogInfo("Strange that a 354 response was already received.");
            log.LogInfo("Try turning off the mailman.SmtpPipelining property by setting it equal to false/0.");
            settings.pipelining = false;
            envelope.isServerClosing = true;
        }
        return reply.isPositive() || (envelope.isPipelined && reply.code != 354) || judgeEnvelope(envelope, io, log);
    }
    if (index > size_t(envelope.send.recipients.getSize())) {
        envelope.dataCode = reply.code;
        return true;
    }
    const StringBuffer& address = *envelope.send.recipients.sbAt(int(index) - 1);
    log.LogDataSb(reply.isPositive() ? "recipient" : "bad_address", address);
    (reply.isPositive() ? envelope.accepted : envelope.refused).appendString(address);
    if (!io.monitor() || !io.monitor()->consumeProgress(progressPerRecipient, log)) return true;
    io.found.aborted = true;
    setFailReason("Aborted");
    closeSmtpSocket();
    return fail(log, "Aborted by application callback after receiving RCPT TO response.");
}

// True when the mail may follow.
bool SmtpConnImpl::judgeEnvelope(Envelope& envelope, const SocketParams& io, LogBase& log) {
    const bool isFromRefused = envelope.mailCode < 200 || envelope.mailCode > 299;
    const char *reason = nullptr, *message = nullptr;
    if (isFromRefused) {
        reason = envelope.send.reversePath.isEmpty() ? "NoFrom" : "FromFailure";
        message = "The server refuses the sender.";
        envelope.refused.removeAllObjects();  // for that alone
    } else if (envelope.send.verifyOnly) {
        return true;
    } else if (envelope.accepted.getSize() == 0) {
        reason = "NoValidRecipients";
        message = "No valid recipients";
    } else if (settings.allOrNone && envelope.refused.getSize() > 0) {
        reason = "SomeBadRecipients";
        message = "Some recipients were refused, and AllOrNone is set.  Nothing was sent.";
    }
    if (!reason && !envelope.hasData) {
        SmtpReply reply;
        if (!ask("DATA", reply, io, log)) return (envelope.isServerClosing = true), false;
        envelope.isServerClosing |= reply.isServerClosing();
        envelope.dataCode = reply.code;
    }
    if (!reason && envelope.dataCode == 354) return true;
    if (!reason) {
        reason = "DataFailure";
        message = "Non-success DATA response.";
    }
    log.LogError(message);
    setFailReason(reason);
    if (envelope.isServerClosing) return false;
    // A server that waits for a mail without recipients gets an empty one (RFC 2920, 3.1).
    SmtpReply reply;
    const State before = state.snapshot();
    if (envelope.dataCode != 354 || ask(".", reply, io, log)) (void)smtpRset(io, log);
    state.change([&](State& state) { state = before; });
    return false;
}

bool SmtpConnImpl::sendData(SmtpSend& send, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendDataToSmtp");
    // Behind half a mail no command would be one.
    struct Closing {
        SmtpConnImpl* session;
        ~Closing() {
            if (session) session->closeSmtpSocket();
        }
    } closing{this};
    SendingOutput connection(*m_connection, settings, log);
    SmtpDataOutput data(connection);
    const bool isSent =
        (send.write ? send.write(data, io, log) : data.writeBytes(send.mime.data(), send.mime.size(), io, log)) &&
        data.end(io, log);
    connection.end(log);
    StringBuffer note("{");
    note.appendUInt64(connection.sent);
    note.append(" bytes}\n");
    sessionLog.append(note);
    log.LogDataInt64("numBytesSent", int64_t(connection.sent));
    if (io.monitor()) io.monitor()->progressInfo(isSent ? "SmtpDataSent" : "SmtpDataSendFailed", "...");
    if (isSent) {
        if (!endData(io, log)) return false;
        closing.session = nullptr;
        return true;
    }

    io.logSocketResults("sendDataToSmtp", log);
    const SocketFindings found = io.found;
    setFailReason(found.aborted ? "Aborted" : found.timedOut ? "Timeout" : "ConnectionLost");
    if (found.aborted) return fail(log, "Aborted by application callback while sending MIME data.");
    // A server that has had enough says so before it closes.
    constexpr uint32_t lastWordsMs = 100;
    SmtpReply reply;
    LogNull quiet;
    if (!found.timedOut && m_talk.awaitLine(lastWordsMs, io, quiet) && receive(reply, io, log))
        setFailReason("DataFailure");
    return fail(log, "Failed when sending MIME body");
}

// Only the server's answer tells whether the mail is sent. So it has a little time for it even when the application
// wants to stop, and all of it when somebody just closes the connection: many look for viruses first.
bool SmtpConnImpl::endData(const SocketParams& io, LogBase& log) {
    if (io.monitor()) io.monitor()->mayBeSilent = true;
    const bool isAnswered = m_talk.awaitLine(settings.idleTimeoutMs, io, log);
    if (io.monitor()) io.monitor()->mayBeSilent = false;
    if (!isAnswered && io.found.aborted) {
        constexpr uint32_t graceMs = 1000;
        LogNull quiet;
        if (!m_talk.awaitLine(graceMs, SocketParams(), quiet)) {
            setFailReason("Aborted");
            return fail(log, "Aborted by application callback at DATA terminator.");
        }
    }
    SmtpReply reply;
    if (!receive(reply, io, log)) return fail(log, "SMTP failed when receiving the DATA terminator response.");
    if (reply.isPositive()) return true;
    setFailReason("DataFailure");
    return fail(log, "Non-success DATA terminator response.");
}

}  // namespace quarvel
