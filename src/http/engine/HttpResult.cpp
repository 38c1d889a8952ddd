#include "http/engine/HttpResult.h"

#include <charconv>
#include <limits>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Memory.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

std::string_view trimmed(std::string_view text) {
    size_t start = std::min(text.find_first_not_of(" \t"), text.size());
    text.remove_prefix(start);
    while (!text.empty() && (text.back() == ' ' || text.back() == '\t')) text.remove_suffix(1);
    return text;
}

// Reading stops at the first character that is no digit. What is beyond 64 bits, or no number at all, is as much as
// there can be: no such answer is ever whole.
uint64_t lengthOf(std::string_view text) {
    uint64_t length = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), length);
    return result.ec == std::errc() ? length : std::numeric_limits<uint64_t>::max();
}

void readFields(TextView text, HttpResponseHeader& header, LogBase& log) {
    header.fields.loadMimeHeaderText(text, nullptr, 0, "", log);
    StringBuffer length;
    header.getField("Content-Length", length);
    length.trim();
    header.hasContentLength = !length.isEmpty();
    header.contentLength = header.hasContentLength ? lengthOf(length.view()) : 0;
    // Nobody knows which of two is right.
    for (int i = 0; i < header.fields.getNumFields(); ++i) {
        auto& field = *header.fields.getFieldAt(i);
        if (field.nameEquals("Content-Length") && lengthOf(trimmed(field.value().view())) != header.contentLength)
            header.contentLength = std::numeric_limits<uint64_t>::max();
    }
}

}  // namespace

bool HttpResponseHeader::loadResponseHeader(TextView text, LogBase& log) {
    clear();
    std::string_view all = text;
    size_t end = all.find_first_of("\r\n");
    auto line = all.substr(0, end);
    statusLine.setString(line);
    size_t space = line.find(' ');
    if (end == all.npos || !line.starts_with("HTTP") || space == line.npos) return false;
    size_t digits = std::min(line.find_first_not_of(' ', space), line.size());
    auto code = line.substr(digits, line.find_first_not_of("0123456789", digits) - digits);
    if (code.empty()) return false;
    std::from_chars(code.data(), code.data() + code.size(), statusCode);
    line.remove_prefix(digits + code.size());
    statusText.setString(trimmed(line));
    all.remove_prefix(std::min(all.find_first_not_of("\r\n", end), all.size()));
    readFields(all, *this, log);
    return true;
}

bool HttpResponseHeader::loadFieldsOnly(TextView text, LogBase& log) {
    clear();
    if (text.isNone()) return false;
    statusCode = 200;
    statusText.setString("200 OK");
    readFields(text, *this, log);
    return true;
}

bool HttpResponseHeader::getField(TextView name, StringBuffer& out) const {
    out.clear();
    return fields.getMimeFieldUtf8(name, out);
}

bool HttpResponseHeader::getSubField(TextView name, TextView parameter, StringBuffer& out) const {
    return fields.getSubFieldUtf8(name, parameter, out);
}

bool HttpResponseHeader::listHas(TextView name, TextView word) const {
    for (int i = 0; i < fields.getNumFields(); ++i) {
        auto& field = *fields.getFieldAt(i);
        if (!field.nameEquals(name)) continue;
        std::string_view list = field.value().view();
        while (!list.empty()) {
            size_t comma = std::min(list.find(','), list.size());
            if (equalIgnoringCase(trimmed(list.substr(0, comma)), word)) return true;
            list.remove_prefix(std::min(comma + 1, list.size()));
        }
    }
    return false;
}

// "bytes 0-99/200", "bytes */200"
bool HttpResponseHeader::isPartFrom(uint64_t offset) const {
    StringBuffer range;
    getField("Content-Range", range);
    range.trim();
    if (!range.beginsWithNoCase("bytes")) return false;
    auto text = trimmed(range.view().substr(5));
    uint64_t first = 0, last = 0;
    const size_t dash = std::min(text.find('-'), text.size()), slash = std::min(text.find('/'), text.size());
    if (std::from_chars(text.data(), text.data() + dash, first).ptr != text.data() + dash || dash == 0) return false;
    if (dash >= slash || std::from_chars(text.data() + dash + 1, text.data() + slash, last).ec != std::errc())
        return false;
    const int64_t whole = sizeOfWhole();
    return first == offset && last >= first && (whole < 0 || last + 1 == uint64_t(whole));
}

int64_t HttpResponseHeader::sizeOfWhole() const {
    StringBuffer range;
    getField("Content-Range", range);
    range.trim();
    const size_t slash = range.view().find('/');
    if (slash == std::string_view::npos) return -1;
    int64_t size = -1;
    const char* end = range.getString() + range.getSize();
    return std::from_chars(range.getString() + slash + 1, end, size).ptr == end ? size : -1;
}

void HttpResponseHeader::getHeaderText(StringBuffer& out, int codePage, LogBase& log) const {
    out.clear();
    fields.getMimeHeader(out, nullptr, codePage, false, log);
}

void HttpResponseHeader::getFullHeaderText(StringBuffer& out, int codePage, LogBase& log) const {
    StringBuffer lines;
    getHeaderText(lines, codePage, log);
    out.setString(statusLine);
    out.append2("\r\n", lines);
}

bool HttpResponseHeader::getProxyAuthMethod(StringBuffer& out) const {
    static constexpr const char* name = "Proxy-Authenticate";
    if (!getField(name, out)) return false;
    // Those need a security package, which others don't.
    if (!out.beginsWithNoCase("Negotiate") && !out.beginsWithNoCase("Kerberos")) return true;
    for (auto simpler : {"NTLM", "Digest", "Basic"})
        if (fieldMatches(name, std::string(simpler) + "*")) return out.setString(simpler);
    return true;
}

void HttpResult::clearResponse() {
    response.clear();
    redirectFailed = fromCache = isWhole = false;
}

bool HttpResult::getRedirectUrl(TextView requestUrl, StringBuffer& location, StringBuffer& newUrl, LogBase& log) const {
    LogContextExitor context(log, "getRedirectUrl");
    newUrl.clear();
    if (!response.getField("Location", location)) return fail(log, "No Location response header field for redirect.");
    location.trim();
    if (location.isEmpty()) return fail(log, "Location response header is empty.");
    log.LogData("Location", QuarvelUrl::forLog(location));
    location.replaceAllOccurrences(" ", "%20");
    if (location.containsNoCase("PageNotFound")) return fail(log, "Redirect is a page-not-found error.");
    QuarvelUrl::joinUrl(requestUrl, location, newUrl);
    if (!newUrl.isEmpty()) return true;
    log.LogData("url", QuarvelUrl::forLog(requestUrl));
    return fail(log, "Failed to construct new URL");
}

}  // namespace quarvel
