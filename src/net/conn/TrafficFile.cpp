#include "net/conn/TrafficFile.h"

#include "io/FileSys.h"

namespace quarvel {

// Opened anew each time, so that it can be read, moved or deleted meanwhile. It holds mails and logins: nobody else may
// read it.
void TrafficFile::write(std::span<const uint8_t> bytes) {
    if (m_path.isEmpty() || bytes.empty()) return;
    LogNull quiet;
    QuarvelHandle file;
    int reason;
    const platform::OpenMode mode{
        .write = true, .append = true, .creation = platform::Creation::existingOrNew, .permissions = 0600};
    if (FileSys::openInto(file, m_path, mode, reason, quiet))
        void(file.writeBytes(bytes.data(), bytes.size(), quiet));  // no reason to end a connection
}

void TrafficFile::turnTo(Direction direction) {
    static constexpr std::string_view markers[] = {"", "\r\n---- Sending ----\r\n", "\r\n---- Received ----\r\n",
                                                   "\r\n---- Not Connected ----\r\n"};
    if (std::exchange(m_last, direction) == direction) return;
    const std::string_view marker = markers[size_t(direction)];
    write({reinterpret_cast<const uint8_t*>(marker.data()), marker.size()});
}

}  // namespace quarvel
