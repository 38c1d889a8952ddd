// Writes the fields of HTTP requests: those that browsers send in their order, then the others as they were added.

#include <algorithm>
#include <initializer_list>

#include "core/LogBase.h"
#include "header/MimeHeader.h"

namespace quarvel {

namespace {

bool isOneOf(const MimeField& field, std::initializer_list<const char*> names) {
    return std::any_of(names.begin(), names.end(), [&](const char* name) { return field.nameEquals(name); });
}

}  // namespace

void MimeHeader::appendLine(MimeField& field, StringBuffer& out, int codePage, LogBase& log) {
    // This stays set on the field after the call, one reason why the writers here can't be const.
    if (!m_allowHeaderFolding) field.setAllowFolding(false);
    // Remembers where this line starts, since the output already holds earlier ones and the log is
    // to show this one alone.
    size_t start = out.getSize();
    field.appendMfEncoded(out, outputCodePage(codePage), m_control, log);
    if (log.isVerbose()) MimeField::logLine("headerField", out.view().substr(start), log);
    out.appendCrlf();
}

bool MimeHeader::getMimeFieldLine(TextView name, StringBuffer& out, int codePage, LogBase& log) {
    MimeField* field = findField(name);
    if (field) appendLine(*field, out, codePage, log);
    // The result tells whether there was such a field, so that a caller can write a default in its
    // place.
    return field != nullptr;
}

void MimeHeader::getMimeHeaderHttp1(TextView verb, TextView cookieLines, StringBuffer& out, int codePage,
                                    const Allowed& allowed, LogBase& log) {
    LogContextExitor context(log, "getMimeHeaderHttp1");
    // Names written one by one must also be in the list that the loop below passes over, or their
    // fields would go out twice.
    for (auto name : {"User-Agent", "Accept", "Accept-Language"}) getMimeFieldLine(name, out, codePage, log);
    // There is one Accept-Encoding line in any case: the field's own, or a default that is empty
    // when gzip isn't allowed.
    if (!getMimeFieldLine("Accept-Encoding", out, codePage, log))
        out.append(allowed.gzip ? "Accept-Encoding: gzip\r\n" : "Accept-Encoding: \r\n");
    getMimeFieldLine("Referer", out, codePage, log);
    // Goes out as it is, so it must be empty or end in CRLF.
    out.append(cookieLines);
    for (auto name : {"Connection", "Upgrade-Insecure-Requests", "DNT"}) getMimeFieldLine(name, out, codePage, log);
    // Content-Length, Transfer-Encoding and Expect are passed over without having been written
    // above: a field's own length never reaches the output.
    for (auto& field : m_fields)
        if (!isOneOf(*field, {"User-Agent", "Accept", "Accept-Language", "Accept-Encoding", "Referer", "Connection",
                              "Upgrade-Insecure-Requests", "DNT", "Content-Length", "Transfer-Encoding", "Expect"}) &&
            (allowed.contentType || !field->nameEquals("Content-Type")))
            appendLine(*field, out, codePage, log);
    // The only length written here, and it says that there is no body. The verb is compared
    // exactly, in capitals; other verbs get no such line.
    if (verb.view() == "PUT" || verb.view() == "POST") out.append("Content-Length: 0\r\n");
}

void MimeHeader::getMimeHeaderHttp2(StringBuffer& out, int codePage, const SkippedFields& skip, LogBase& log) {
    LogContextExitor context(log, "getMimeHeaderHttp2");
    // One list serves both for writing these fields first and for passing over them later, so the
    // two can't drift apart.
    static constexpr std::initializer_list<const char*> first = {
        "User-Agent", "Accept", "Accept-Language", "Accept-Encoding", "Connection", "Upgrade-Insecure-Requests", "DNT"};
    for (auto name : first) getMimeFieldLine(name, out, codePage, log);
    // True leaves the field out. With false it isn't moved to the front, but written in its place
    // among the others.
    const std::pair<const char*, bool> optional[] = {{"Content-Type", skip.contentType},
                                                     {"Content-Length", skip.contentLength},
                                                     {"Expect", skip.expect},
                                                     {"Transfer-Encoding", skip.transferEncoding},
                                                     {"Content-Encoding", skip.contentEncoding},
                                                     {"Content-Transfer-Encoding", skip.contentTransferEncoding}};
    for (auto& field : m_fields) {
        bool isSkipped = std::any_of(std::begin(optional), std::end(optional),
                                     [&](auto& entry) { return entry.second && field->nameEquals(entry.first); });
        if (isSkipped || isOneOf(*field, first)) continue;
        if (field->nameEquals("Content-Disposition")) {
            if (field->value().isEmpty()) continue;
            // Readers of forms want the quotes, and know no encoded words (RFC 7578).
            if (field->value().beginsWithNoCase("form-data")) {
                // Bypasses appendLine, so the value is neither encoded nor folded, and the line
                // isn't logged. Other values of this field take the usual way.
                out.append3(field->name(), ": ", field->value());
                out.appendCrlf();
                continue;
            }
        }
        appendLine(*field, out, codePage, log);
    }
}

void MimeHeader::getMimeHeaderHttp3(StringBuffer& out, int codePage, TextView cookieLines, TextView contentTypeLine,
                                    TextView contentLengthLine, bool expectContinue, LogBase& log) {
    LogContextExitor context(log, "getMimeHeaderHttp3");
    for (auto name : {"User-Agent", "Accept", "Accept-Language", "Accept-Encoding", "Referer"})
        getMimeFieldLine(name, out, codePage, log);
    // Three finished lines from the caller, each empty or with its own CRLF. The loop below passes
    // over the fields Content-Type and Content-Length even when these lines are empty, so the
    // caller alone decides about both.
    out.append3(contentTypeLine, contentLengthLine, cookieLines);
    for (auto name : {"Cookie", "DNT", "Connection", "Upgrade-Insecure-Requests"})
        getMimeFieldLine(name, out, codePage, log);
    // An Expect field of the header is passed over only in this case, which keeps the line from
    // appearing twice. Otherwise it goes out like any other field.
    if (expectContinue) out.append("Expect: 100-continue\r\n");
    // What is left follows in the order of m_fields. Transfer-Encoding is in the list although
    // nothing above writes it, so it never goes out from here.
    for (auto& field : m_fields)
        if (!isOneOf(*field, {"User-Agent", "Accept", "Accept-Language", "Accept-Encoding", "Referer", "Cookie", "DNT",
                              "Connection", "Upgrade-Insecure-Requests", "Content-Type", "Content-Length",
                              "Transfer-Encoding"}) &&
            !(expectContinue && field->nameEquals("Expect")))
            appendLine(*field, out, codePage, log);
}

}  // namespace quarvel
