#include "ftp/DownloadSize.h"

#include <charconv>

namespace quarvel {

namespace {

std::optional<uint64_t> leadingNumber(std::string_view text) {
    uint64_t number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || number > INT64_MAX) return {};
    return number;
}

// "(1234 bytes)": what stands behind the last parenthesis before the last of these words. A file's name may have both,
// too.
std::optional<uint64_t> numberBefore(std::string_view text, std::string_view word) {
    const size_t end = text.rfind(word);
    const size_t open = text.rfind('(', end);
    if (end == std::string_view::npos || open == std::string_view::npos) return {};
    return leadingNumber(text.substr(open + 1, end - open - 1));
}

bool knownForWrongSizes(const ServerManner& server) {
    for (const char* name :
         {"One Communications FTP Server", "EdiBasic FTP Server", "Oracle Internet", " EC/FTP server"})
        if (server.greeting.containsNoCase(name)) return true;
    return server.syst.containsNoCase("UNIX TCPware");
}

// "Opening data connection for FILE.TXT;3": a version, as OpenVMS has them
bool namesVersion(const StringBuffer& reply) {
    constexpr std::string_view phrase = "opening data connection for";
    StringBuffer lower(reply);
    lower.toLowerCase();
    const size_t at = lower.view().find(phrase);
    if (at == std::string_view::npos) return false;
    StringBuffer name(lower.view().substr(at + phrase.size()));
    name.trim();
    return name.view().substr(0, name.view().find(' ')).find(';') != std::string_view::npos;
}

}  // namespace

AnnouncedSize parseIntermediateRetrReply(const StringBuffer& reply, const ServerManner& server) {
    AnnouncedSize size;
    const std::string_view text = reply.view();
    if (server.ignoreSizes || namesVersion(reply) || reply.contains("_ bytes") || reply.contains("( 0 : ") ||
        knownForWrongSizes(server)) {
        size.isExact = false;
        return size;
    }
    if (reply.contains("Bytes)")) {
        size.bytes = numberBefore(text, "Bytes)");
    } else if (reply.contains("bytes)")) {
        size.bytes = numberBefore(text, "bytes)");
    } else if (const size_t at = text.find("kbytes to"); at != std::string_view::npos) {
        StringBuffer before(text.substr(0, at));
        before.trimRight();
        const double kilobytes = StringBuffer(before.view().substr(before.view().rfind(' ') + 1)).doubleValue();
        if (kilobytes >= 0 && kilobytes < 1e15) size.bytes = uint64_t(kilobytes * 1000);
        size.isExact = false;
    } else if (text.ends_with(')')) {
        const std::string_view last = text.substr(text.rfind('(') + 1);
        if (last.find_first_of(".,") == std::string_view::npos) size.bytes = leadingNumber(last);
    }
    if (server.isOpenVms || reply.contains("IMAGE retrieve of")) size.isExact = false;
    const bool saysZeroForAll = server.syst.contains("UNIX Cway") || server.syst.contains("UNKNOWN") ||
                                server.greeting.contains("IDC FTP Gateway");
    if (size.bytes == 0u && saysZeroForAll) size.bytes.reset();
    return size;
}

const char* whyIncomplete(const DownloadEnd& end) {
    switch (end.data) {
        case DownloadEnd::notWritten:
            return "Failed to send received data to output.";
        case DownloadEnd::aborted:
            return "Returning false because application aborted the download.";
        case DownloadEnd::notInflated:
            return "Failed to decompress the received data.";
        default:
            break;
    }
    if (end.lastStatus == 0) return "No final status reply.";
    if (end.lastStatus < 200 || end.lastStatus > 299) return "Reply status code indicates an error.";
    if (end.data == DownloadEnd::broken) return "Returning false because of fatal error on data socket.";
    if (end.expected && end.received < *end.expected) return "Downloaded byte count less than expected byte count.";
    return nullptr;
}

}  // namespace quarvel
