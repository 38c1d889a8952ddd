/*
 * Answers SFTP requests from memory. What the session sends reaches hear() through the carrier's
 * callback, is cut into packets there and offered to the test's answers hook; what the hook
 * declines goes to serve(), whose reply returns through say() into the same carrier. The carrier
 * makes this call within its send(), so a served reply has arrived before the sender goes on.
 * There is no lock around the file or the collected bytes, so only one thread at a time may send.
 */
#pragma once

#include <map>
#include <vector>

#include "ScriptedCarrier.h"
#include "crypto/pk/SshWire.h"
#include "ssh/sftp/SftpSession.h"

namespace quarvel {

// An SFTP server without a network, whose answers a test bends. It speaks version 3 and has one file.
class ScriptedSftpServer {
public:
    struct Request {
        SftpMessage type;
        // INIT has no request number; its protocol version lands here.
        uint32_t id;
        // What hear() has not read yet: for a WRITE the data string, for types other than READ and
        // WRITE all that follows the number.
        ByteReader fields;
        uint64_t offset = 0;  // of a READ or WRITE
        uint32_t size = 0;
    };

    std::string file;
    size_t mostAtOnce = SIZE_MAX;  // bytes that a READ gets
    bool tellsSize = true;
    // A test's own answer to a request; false leaves it to the server.
    std::function<bool(const Request&)> answers = [](const Request&) { return false; };

    const Ref<ScriptedCarrier> carrier = makeRef<ScriptedCarrier>();
    const Ref<SftpSession> session = makeRef<SftpSession>(carrier, SftpSession::Server());

    explicit ScriptedSftpServer(std::string content = "") : file(std::move(content)) {
        // The callback keeps this pointer, so the server must stay in place for as long as
        // something is sent on the carrier.
        carrier->answer = [this](std::string_view sent) { hear(sent); };
    }

    // An answer with these fields behind its request's number
    void say(SftpMessage type, uint32_t id, const DataBuffer& fields) const {
        DataBuffer packet;
        // The length counts the type byte and the four bytes of the number, but not itself: a
        // status with an empty message has 4 + 4 + 6 bytes of fields and gets 19.
        packSshUint32(uint32_t(fields.getSize() + 5), packet);
        packet.appendChar(uint8_t(type));
        packSshUint32(id, packet);
        packet.appendDb(fields);
        carrier->arrives(packet.text());
    }
    void sayStatus(uint32_t id, uint32_t code, const char* message = "") const {
        DataBuffer fields;
        packSshUint32(code, fields);
        packSshCString(message, fields);
        packSshCString("en", fields);
        say(SftpMessage::status, id, fields);
    }
    void sayData(uint32_t id, std::string_view data) const {
        DataBuffer fields;
        packSshCString(data, fields);
        say(SftpMessage::data, id, fields);
    }
    void serve(const Request& request) {
        DataBuffer fields;
        switch (request.type) {
            case SftpMessage::init:
                // VERSION carries the protocol version where other answers have the request's
                // number.
                return say(SftpMessage::version, 3, fields);
            case SftpMessage::open:
                packSshCString("h1", fields);
                return say(SftpMessage::handle, request.id, fields);
            case SftpMessage::stat:
            case SftpMessage::fstat: {
                SFtpFileAttr attributes;
                attributes.validFlags = SFtpFileAttr::hasPermissions;
                if (tellsSize) attributes.validFlags |= SFtpFileAttr::hasSize;
                attributes.permissions = 0100644;
                attributes.size = file.size();
                LogNull log;
                attributes.packFileAttr(3, fields, log);
                return say(SftpMessage::attrs, request.id, fields);
            }
            case SftpMessage::read:
                // This check also keeps substr from throwing on an offset past the end. With 10
                // bytes in the file and mostAtOnce 4, a READ of 100 at offset 8 gets the last 2.
                if (request.offset >= file.size()) return sayStatus(request.id, SftpStatus::eof, "End of file");
                return sayData(request.id, std::string_view(file).substr(request.offset,
                                                                         std::min<size_t>(request.size, mostAtOnce)));
            case SftpMessage::write: {
                ByteReader data = request.fields;
                ByteReader bytes;
                if (!data.prefixed32(bytes)) break;
                // Grows but never shrinks: 2 bytes written at offset 8 of a 6-byte file make it 10
                // long, with zeros at 6 and 7.
                file.resize(std::max<size_t>(file.size(), request.offset + bytes.left()));
                std::ranges::copy(bytes.rest(), file.begin() + ptrdiff_t(request.offset));
                break;
            }
            default:
                break;
        }
        sayStatus(request.id, SftpStatus::ok);
    }

private:
    void hear(std::string_view sent) {
        m_heard += sent;
        ByteReader packets({reinterpret_cast<const uint8_t*>(m_heard.data()), m_heard.size()});
        for (ByteReader packet; packets.prefixed32(packet);) {
            Request request{};
            uint8_t type = 0;
            ByteReader handle;
            if (!packet.u8(type) || !packet.u32(request.id)) return;
            request.type = SftpMessage(type);
            const bool isRead = request.type == SftpMessage::read, isWrite = request.type == SftpMessage::write;
            // READ and WRITE both start with handle and offset; the handle is read only to get
            // past it.
            if ((isRead || isWrite) && !(packet.prefixed32(handle) && packet.u64(request.offset))) return;
            if (isRead && !packet.u32(request.size)) return;
            request.fields = packet;
            if (!answers(request)) serve(request);
        }
        // Keeps an incomplete last packet until its rest arrives, which relies on a failed
        // prefixed32 consuming nothing.
        m_heard.erase(0, m_heard.size() - packets.left());
    }

    std::string m_heard;
};

}  // namespace quarvel
