#pragma once

#include "net/transport/Carrier.h"
#include "ssh/scp/ScpFileInfo.h"

namespace quarvel {

class _qvDataSource;
class _qvOutput;

// The talk with a remote scp program, over the channel that it runs on. Either side sends files and the other takes
// them: each item waits for the taker's word.
class ScpTalk {
public:
    // How long the other side may look for its next file, and how long it may be silent in the middle of one, or of a
    // line
    struct Patience {
        uint32_t lineMs, contentMs;
    };
    ScpTalk(Ref<Carrier> carrier, Patience patience, const SocketParams& io, LogBase& log)
        : m_carrier(std::move(carrier)), m_patience(patience), m_io(io), m_log(log) {}

    // As the one who takes. Begin by accept.

    enum class Heard {
        item,
        warning,  // the sender left something out, and goes on without an answer
        end,      // it has ended
        failed,
    };
    Heard receiveFileInfo(ScpFileInfo& out);
    bool accept() { return send({"\0", 1}); }
    bool refuse() { return send("\1skip\n"); }
    bool abortRemainder() { return send("\2abort\n"); }
    // The content of a file that was accepted. Accept it then, too. What the sender could not read to its end is a
    // warning.
    Heard receiveFileData(const ScpFileInfo& info, _qvOutput& out);

    // As the one who sends

    // The word on what was sent before, and at first on the beginning
    [[nodiscard]] bool waitForReady();
    // All but the word on the content
    [[nodiscard]] bool sendFile(const ScpFileInfo& info, _qvDataSource& source);
    [[nodiscard]] bool sendLine(const std::string& line);

private:
    bool send(std::string_view bytes);
    bool receive(uint32_t timeoutMs);
    bool readByte(uint8_t& out);
    bool readLine(std::string& out, bool hasBegun = false);
    std::string_view held() const { return std::as_const(m_in).text().substr(m_read); }

    const Ref<Carrier> m_carrier;
    const Patience m_patience;
    const SocketParams& m_io;
    LogBase& m_log;
    DataBuffer m_in;
    size_t m_read = 0;  // what lies before it was used
};

}  // namespace quarvel
