/*
 * Opens the conversation with an SFTP server and carries a single request to its answer.
 * initialize has to run first: it settles the version and reads the extensions, which can set the
 * mainframe flag and the charset that packPathOrHandle uses for later paths. After that, ask
 * packs, flushes and waits by request id, and command builds on it for requests that a STATUS
 * answers. takeStatus leaves the server's verdict in lastStatus, where any thread can read it.
 */
#include "ssh/sftp/SftpSession.h"

#include "crypto/pk/SshWire.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr int oldestVersion = 3;

// Mainframe servers are known by extensions of their maker's.
constexpr std::string_view mainframeMaker = "@dovetail.com";

}  // namespace

SftpSession::SftpSession(Ref<Carrier> carrier, const Server& server, SshSessionLog* sessionLog)
    : m_packets(std::move(carrier), sessionLog), m_server(server) {}

// Set-up

bool SftpSession::initialize(uint32_t highestVersion, const SocketParams& io, LogBase& log) {
    packSshUint32(highestVersion, m_packets.begin(SftpMessage::init));
    m_packets.end();
    if (!m_packets.flush(idleTimeoutMs, io, log)) return fail(log, "Failed to send FXP_INIT");
    log.LogInfo("Sent FXP_INIT");
    Packet answer;
    if (!m_packets.receive(answer, idleTimeoutMs, io, log)) {
        explainFailure(io, log);
        return fail(log, "Failed to receive FXP_INIT reply");
    }
    if (answer.type != SftpMessage::version) {
        log.LogData("fxpMsgType", fxpMessageTypeName(answer.type));
        return fail(log, "This is no answer to FXP_INIT.");
    }
    // A VERSION packet has the version where other answers have their request id. The cap keeps
    // the conversion to int positive: 4294967295 becomes 1000, while without the cap it would turn
    // into -1 and pass for a version below 3.
    m_version = int(std::min<uint32_t>(answer.id, 1000));
    if (m_version < oldestVersion) {
        log.LogDataLong("protocolVersionFromServer", m_version);
        log.LogInfo("Server indicated a version less than 3.  Forcing version to 3.");
        m_version = oldestVersion;
    }
    log.LogDataLong("fxpVersion", m_version);
    readExtensions(answer.fields, log);
    return true;
}

// What cannot be read ends the list, and no more.
void SftpSession::readExtensions(ByteReader in, LogBase& log) {
    while (!in.atEnd()) {
        Extension extension;
        if (!parseSshString(in, extension.name)) return log.LogError("Unable to parse extension name.");
        if (extension.name.isEmpty()) return log.LogError("Extension name is empty.");
        log.LogDataSb("extensionName", extension.name);
        // A name without readable data is dropped; the extensions stored before it stay, and
        // initialize still succeeds.
        if (!parseSshString(in, extension.data)) return;
        log.LogDataQpSb("extensionData", extension.data);
        if (extension.name.contains(mainframeMaker)) {
            log.LogInfo("Server has this extension.  Detected to be a Co:Z SFTP server.");
            setMainframe();
        }
        if (extension.name.equalsNoCase("filename-charset"))
            filenameCharset.change([&](XString& charset) { charset.setFromSbUtf8(extension.data); });
        m_extensions.push_back(std::move(extension));
    }
}

// Single requests

bool SftpSession::explainFailure(const SocketParams& io, LogBase& log) const {
    // Where several flags are set, an abort outranks a timeout, and a timeout outranks a lost
    // connection.
    return fail(log, io.found.aborted                    ? "SSH read aborted by app."
                     : io.found.timedOut                 ? "SSH read timed out (IdleTimeoutMs)."
                     : io.found.closed || io.found.fatal ? "Socket connection lost, channel closed."
                                                         : "SSH read failed...");
}

bool SftpSession::ask(SftpMessage type, const Fields& fields, Packet& answer, const SocketParams& io, LogBase& log) {
    // The callback appends its fields to the packet that begin has started; end completes it and
    // gives the id by which awaitAnswer finds the reply.
    fields(m_packets.begin(type));
    const uint32_t id = m_packets.end();
    if (!m_packets.flush(idleTimeoutMs, io, log)) {
        log.LogData("fxpMsgType", fxpMessageTypeName(type));
        return fail(log, "Failed to send the SFTP request.");
    }
    return awaitAnswer(id, answer, io, log);
}

bool SftpSession::awaitAnswer(uint32_t id, Packet& answer, const SocketParams& io, LogBase& log) {
    if (m_packets.await(id, answer, idleTimeoutMs, io, log)) return true;
    explainFailure(io, log);
    return fail(log, "Failed to read expected SFTP packet.");
}

// An answer of an unexpected type fails too, but leaves the conversation open and lastStatus as it
// was; only a failed sending or a missing answer ends it here.
bool SftpSession::command(SftpMessage type, TextView name, const Fields& fields, const SocketParams& io, LogBase& log) {
    Packet answer;
    if (!ask(type, fields, answer, io, log)) {
        log.LogError("Failed to read expected status response, disconnecting...");
        end(log);
        return false;
    }
    return answer.type == SftpMessage::status ? takeStatus(answer, name, log) == SftpStatus::ok
                                              : failUnexpected(answer, "Expected status response.", log);
}

bool SftpSession::failUnexpected(const Packet& answer, const char* reason, LogBase& log) const {
    log.LogError(reason);
    log.LogData("fxpMsgType", fxpMessageTypeName(answer.type));
    return false;
}

// Reads through a copy of the answer's reader, so the packet itself stays unread. A code that
// cannot be read counts as failure.
uint32_t SftpSession::takeStatus(const Packet& answer, TextView name, LogBase& log) {
    ByteReader in = answer.fields;
    Status status{SftpStatus::failure, {}};
    if (!parseSshUint32(in, status.code)) status.code = SftpStatus::failure;
    parseSshStringUtf8(in, status.message);  // old servers send none
    const uint32_t code = status.code;
    if (code != SftpStatus::ok) {
        const LogContextExitor context(log, "StatusResponseFromServer");
        log.LogData("Request", name);
        const LogContextExitor information(log, "InformationReceivedFromServer");
        log.LogDataUint32("StatusCode", code);
        log.LogDataX("StatusMessage", status.message);
    }
    // Code and message are replaced together, so no thread sees the code of one answer with the
    // text of another. An OK also replaces an earlier refusal.
    lastStatus.change([&](Status& last) { last = std::move(status); });
    return code;
}

void SftpSession::packPathOrHandle(const Target& target, DataBuffer& out) const {
    if (!target.isHandle) {
        const XString name = filenameCharset.snapshot();
        _qvCharset charset;
        DataBuffer converted;
        // Without the characters that the charset lacks, it would be the name of another file.
        const bool isConverted = !name.isEmpty() && charset.setByName(name) && charset.getCodePage() != 0 &&
                                 EncodingConvert::convertWithoutLoss(charset.getCodePage(), target.name, converted);
        // The name goes out as it is when no charset is set, when the charset is unknown, or when
        // a character would be lost.
        return isConverted ? packSshString(converted, out) : packSshCString(target.name, out);
    }
    DataBuffer handle;
    // The text of a handle is hex, two digits for a byte: 0a1f goes out as the two bytes 0A and 1F
    // behind their length.
    handle.appendEncoded(target.name, "hex");
    packSshString(handle, out);
}

}  // namespace quarvel
