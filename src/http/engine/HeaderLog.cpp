#include "http/engine/HeaderLog.h"

#include "header/MimeField.h"
#include "text/UrlObject.h"

namespace quarvel {

std::string httpHeaderForLog(TextView header) {
    std::string shown;
    bool hidden = false;
    std::string_view rest = header;
    for (bool first = true; !rest.empty(); first = false) {
        size_t end = rest.find('\n');
        auto line = rest.substr(0, end == rest.npos ? rest.size() : end + 1);
        rest.remove_prefix(line.size());
        size_t colon = line.find(':');
        bool isContinued = line.starts_with(' ') || line.starts_with('\t');
        if (isContinued) {
            if (!hidden) shown += line;
        } else if (first && line.find("HTTP/") != line.npos) {
            shown += QuarvelUrl::forLog(line);
        } else if ((hidden = colon != line.npos && MimeField::holdsSecret(line.substr(0, colon)))) {
            auto name = line.substr(0, colon);
            shown += std::string(name) + ": " + MimeField::maskedValue(name, line.substr(colon + 1)) + "\r\n";
        } else if (colon != line.npos) {
            shown.append(line.substr(0, colon + 1)) +=
                MimeField::maskedValue(line.substr(0, colon), line.substr(colon + 1));
        } else {
            shown += line;
        }
    }
    return shown;
}

void logHttpHeader(TextView tag, TextView header, LogBase& log) { log.LogData(tag, httpHeaderForLog(header)); }

}  // namespace quarvel
