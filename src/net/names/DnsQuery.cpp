#include "net/names/DnsQuery.h"

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "platform/Resolver.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

// A name, whose rest may stand earlier in the message: each jump goes further to the front.
bool readName(Bytes message, ByteReader& in, std::string& out) {
    out.clear();
    ByteReader rest = in;
    for (size_t limit = message.size() - in.left(), jumped = 0;;) {
        uint8_t length = 0, low = 0;
        Bytes label;
        if (!rest.u8(length)) return false;
        if (length >= 0xC0) {
            if (!rest.u8(low)) return false;
            if (!jumped++) in = rest;
            const size_t target = size_t(length & 0x3F) << 8 | low;
            if (target >= limit) return false;
            limit = target;
            rest = ByteReader(message.subspan(target));
            continue;
        }
        if (length > 63 || !rest.bytes(length, label) || out.size() > 255) return false;
        if (length == 0) {
            if (!jumped) in = rest;
            return true;
        }
        if (!out.empty()) out += '.';
        out.append(label.begin(), label.end());
    }
}

// Calls a function with each answer of the type, as a reader of its data.
template <class Use>
bool forEachAnswer(Bytes message, uint16_t wanted, Use use) {
    ByteReader in(message);
    uint16_t questions, answers, type, kind;
    std::string name;
    if (!in.skip(4) || !in.u16(questions) || !in.u16(answers) || !in.skip(4)) return false;
    for (int i = 0; i < questions; ++i)
        if (!readName(message, in, name) || !in.skip(4)) return false;
    for (int i = 0; i < answers; ++i) {
        ByteReader data;
        if (!readName(message, in, name) || !in.u16(type) || !in.u16(kind) || !in.skip(4) || !in.prefixed16(data))
            return false;
        if (type == wanted && !use(data)) return false;
    }
    return true;
}

bool query(TextView domain, platform::DnsRecord type, std::vector<uint8_t>& answer, const char* failure, LogBase& log) {
    const uint32_t error = platform::queryDns(std::string(domain.view()), type, answer);
    if (!error) return true;
    log.LogError(failure);
    log.LogData("domain", domain);
    log.LogHex("dnsQueryError", error);
    if (error == platform::noDnsRecords) log.LogError("No records found for DNS query.");
    return false;
}

}  // namespace

bool dnsQueryMx(TextView domain, std::vector<MxRecord>& out, LogBase& log) {
    out.clear();
    constexpr const char* failure = "Failed to lookup MX record";
    std::vector<uint8_t> answer;
    if (!query(domain, platform::DnsRecord::mx, answer, failure, log)) return false;
    return forEachAnswer(answer, uint16_t(platform::DnsRecord::mx),
                         [&](ByteReader& data) {
                             uint16_t preference;
                             MxRecord record;
                             if (!data.u16(preference) || !readName(answer, data, record.exchange)) return false;
                             record.preference = preference;
                             out.push_back(std::move(record));
                             return true;
                         }) ||
           fail(log, failure);
}

bool dnsQueryTxt(TextView domain, std::vector<std::string>& out, LogBase& log) {
    out.clear();
    constexpr const char* failure = "Failed to lookup DKIM record";
    std::vector<uint8_t> answer;
    if (!query(domain, platform::DnsRecord::txt, answer, failure, log)) return false;
    return forEachAnswer(answer, uint16_t(platform::DnsRecord::txt),
                         [&](ByteReader& data) {
                             out.emplace_back();
                             for (ByteReader text; !data.atEnd();) {
                                 if (!data.prefixed8(text)) return false;
                                 out.back().append(text.rest().begin(), text.rest().end());
                             }
                             return true;
                         }) ||
           fail(log, failure);
}

bool domainKeyDnsLookup(TextView domain, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "domainKeyDnsLookup");
    log.LogData("domain", domain);
    std::vector<std::string> texts;
    if (!dnsQueryTxt(domain, texts, log)) return false;
    for (const std::string& text : texts) out.append(text);
    if (out.isEmpty()) return false;
    log.LogDataTrimmed("DnsText", out);
    return true;
}

}  // namespace quarvel
