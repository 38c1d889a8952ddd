#include "net/logins/NtlmMessages.h"

#include "core/ByteReader.h"
#include "core/LogBase.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint32_t lettered[] = {0x00000001, 0x00000002, 0x00000004, 0x00000010, 0x00000020, 0x00000040,
                                 0x00000080, 0x00000200, 0x00000400, 0x00000800, 0x00001000, 0x00002000,
                                 0x00008000, 0x00010000, 0x00020000, 0x00040000, 0x00080000, 0x00100000,
                                 0x00400000, 0x00800000, 0x02000000, 0x20000000, 0x40000000, 0x80000000};

enum TargetId : uint16_t { endOfList, netBiosComputerId, netBiosDomainId, dnsComputerId, dnsDomainId };

// A field of a message: its length (twice) and place stand in the head.
bool fieldAt(Bytes message, size_t at, Bytes& out) {
    ByteReader head(message);
    uint16_t length, maximum;
    uint32_t offset;
    if (!head.skip(at) || !head.u16le(length) || !head.u16le(maximum) || !head.u32le(offset)) return false;
    out = {};
    ByteReader content(message);
    return length == 0 || (content.skip(offset) && content.bytes(length, out));
}

bool fieldAt(Bytes message, size_t at, const char* failure, Bytes& out, LogBase& log) {
    return fieldAt(message, at, out) || fail(log, failure);
}

uint32_t numberAt(Bytes message, size_t at) {
    uint32_t value = 0;
    ByteReader reader(message);
    return reader.skip(at) && reader.u32le(value) ? value : 0;
}

void setText(Bytes bytes, bool unicode, XString& out) {
    out.clear();
    if (unicode)
        out.appendFromCharsetN(bytes.data(), bytes.size() & ~size_t(1), "utf-16");
    else
        out.setFromAnsi({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

bool checkHead(Bytes message, int type, size_t leastSize, LogBase& log) {
    const std::string name = "TYPE" + std::to_string(type);
    if (message.size() < leastSize) return fail(log, name + " message is not long enough.");
    if (!ByteReader(message).expect({'N', 'T', 'L', 'M', 'S', 'S', 'P'}))
        return fail(log, "Expected " + name + " message to begin with NTLMSSP.");
    return numberAt(message, 8) == uint32_t(type) ||
           fail(log, name + " message type not equal to " + std::to_string(type));
}

// An element for each value; their names are fixed, and readers look for them.
class Xml {
public:
    Xml(const char* root, uint32_t flags) : m_root(root) {
        m_text.append("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<");
        m_text.append2(root, ">\r\n");
        StringBuffer number, letters;
        number.appendHex(flags, false, 8);
        ntlmFlagsToLetters(flags, letters);
        element("flags", number);
        element("flagChars", letters);
    }
    void element(const char* tag, TextView text) {
        m_text.append3("\t<", tag, ">");
        m_text.appendXmlEscaped(text);
        m_text.append3("</", tag, ">\r\n");
    }
    void bytes(const char* tag, const DataBuffer& bytes) {
        StringBuffer hex;
        bytes.toHexSb(hex);
        element(tag, hex);
    }
    void finish(XString& out) {
        m_text.append3("</", m_root, ">\r\n");
        out.clear();
        out.takeUtf8Sb(m_text);
    }

private:
    const char* m_root;
    StringBuffer m_text;
};

void appendEntry(uint16_t id, const XString& name, DataBuffer& out) {
    DataBuffer text;
    name.getUtf16Db(false, text);
    out.appendUint16LE(id);
    out.appendUint16LE(uint16_t(text.getSize()));
    out.append(text.bytes().first(uint16_t(text.getSize())));
}

}  // namespace

void ntlmFlagsToLetters(uint32_t flags, StringBuffer& out) {
    for (size_t i = 0; i < std::size(lettered); ++i)
        if (flags & lettered[i]) out.appendChar(uint8_t('A' + i));
}

uint32_t ntlmFlagsFromLetters(TextView letters) {
    uint32_t flags = 0;
    for (char c : letters)
        if (c >= 'A' && c <= 'X') flags |= lettered[c - 'A'];
    return flags;
}

bool NtlmType1::parse(Bytes message, LogBase& log) {
    Bytes domainBytes, workstationBytes;
    if (!checkHead(message, 1, 32, log) ||
        !fieldAt(message, 16, "Failed to get domain name from TYPE1 message.", domainBytes, log) ||
        !fieldAt(message, 24, "Failed to get workstation name from TYPE1 message.", workstationBytes, log))
        return false;
    flags = numberAt(message, 12);
    setText(domainBytes, false, domain);
    setText(workstationBytes, false, workstation);
    return true;
}

void NtlmType1::toXml(XString& out) const {
    Xml xml("ntmlType1", flags);
    xml.element("domain", domain);
    xml.element("workstation", workstation);
    xml.finish(out);
}

bool NtlmTarget::isEmpty() const {
    return netBiosComputer.isEmpty() && netBiosDomain.isEmpty() && dnsComputer.isEmpty() && dnsDomain.isEmpty();
}

void NtlmTarget::append(DataBuffer& out) const {
    appendEntry(netBiosDomainId, netBiosDomain, out);
    appendEntry(netBiosComputerId, netBiosComputer, out);
    if (!dnsDomain.isEmpty()) appendEntry(dnsDomainId, dnsDomain, out);
    if (!dnsComputer.isEmpty()) appendEntry(dnsComputerId, dnsComputer, out);
    out.appendUint32LE(endOfList);
}

void NtlmTarget::parse(Bytes list) {
    XString* const names[] = {&netBiosComputer, &netBiosDomain, &dnsComputer, &dnsDomain};
    ByteReader in(list), value;
    for (uint16_t id; in.u16le(id) && id != endOfList && in.prefixed16le(value);)
        if (id <= dnsDomainId) setText(value.rest(), true, *names[id - 1]);
}

bool NtlmType2::parse(Bytes given, Needs needs, LogBase& log) {
    // What a short message leaves out counts as zero.
    DataBuffer filled(given);
    filled.appendCharN(0, 48);
    const Bytes message = filled.bytes();
    Bytes name, info;
    if (!checkHead(message, 2, 0, log)) return false;
    flags = numberAt(message, 20);
    if (!fieldAt(message, 12, "Failed to get target name from TYPE2 message.", name, log) && needs == everything)
        return false;
    // An old server has no such field, and its name may stand there.
    if (!fieldAt(message, 40, info) && flags & NtlmFlag::targetInfo)
        return fail(log, "Failed to get target info data from TYPE2 message.");
    setText(name, flags & NtlmFlag::unicode, targetName);
    serverChallenge = DataBuffer(message.subspan(24, 8));
    targetInfo = DataBuffer(info);
    target.parse(info);
    return true;
}

void NtlmType2::toXml(XString& out) const {
    Xml xml("ntmlType2", flags);
    xml.element("targetName", targetName);
    xml.element("netBiosComputerName", target.netBiosComputer);
    xml.element("netBiosDomainName", target.netBiosDomain);
    xml.element("dnsComputerName", target.dnsComputer);
    xml.element("dnsDomainName", target.dnsDomain);
    xml.bytes("serverChallenge", serverChallenge);
    xml.bytes("targetInfo", targetInfo);
    xml.finish(out);
}

bool NtlmType3::parse(Bytes message, int oemCodePage, LogBase& log) {
    if (!checkHead(message, 3, 64, log)) return false;
    flags = numberAt(message, 60);
    constexpr const char* failures[] = {"Failed to get LM Challenge Reponse from TYPE3 message.",
                                        "Failed to get NT Challenge Reponse from TYPE3 message.",
                                        "Failed to get Domain Name from TYPE3 message.",
                                        "Failed to get Username from TYPE3 message.",
                                        "Failed to get Workstation name from TYPE3 message.",
                                        "Failed to get encrypted random session key from TYPE3 message."};
    Bytes fields[6];
    for (size_t i = 0; i < 6; ++i)
        if (!fieldAt(message, 12 + 8 * i, failures[i], fields[i], log)) return false;
    lmResponse = DataBuffer(fields[0]);
    ntResponse = DataBuffer(fields[1]);
    XString* const texts[] = {&domain, &userName, &workstation};
    for (size_t i = 0; i < 3; ++i) {
        if (flags & NtlmFlag::unicode)
            setText(fields[i + 2], true, *texts[i]);
        else
            texts[i]->setFromEncoded(oemCodePage, DataBuffer(fields[i + 2]), nullptr);
    }
    return true;
}

void NtlmType3::toXml(XString& out) const {
    Xml xml("ntmlType3", flags);
    xml.element("domain", domain);
    xml.element("username", userName);
    xml.element("workstation", workstation);
    xml.bytes("lmChallengeResponse", lmResponse);
    xml.bytes("ntChallengeResponse", ntResponse);
    xml.finish(out);
}

Bytes NtlmType3::clientBlock() const {
    constexpr size_t proof = 16, leastBlock = 28;  // up to the target information
    return ntResponse.getSize() >= proof + leastBlock ? ntResponse.bytes().subspan(proof) : Bytes();
}

NtlmWriter::NtlmWriter(DataBuffer& out, uint32_t type) : m_out(out), m_start(out.getSize()) {
    out.appendStr({"NTLMSSP\0", 8});
    out.appendUint32LE(type);
}

void NtlmWriter::version() {
    // Windows 10, and the revision of the messages' format
    m_out.appendTwoBytes(10, 0);
    m_out.appendUint16LE(19041);
    m_out.appendCharN(0, 3);
    m_out.appendChar(15);
}

void NtlmWriter::fill(size_t at, Bytes content) {
    if (content.empty()) return;
    m_tooLong |= content.size() > 0xFFFF;
    DataBuffer place;
    place.appendUint16LE(uint16_t(content.size()));
    place.appendUint16LE(uint16_t(content.size()));
    place.appendUint32LE(uint32_t(m_out.getSize() - m_start));
    std::memcpy(m_out.getData() + m_start + at, place.getData(), place.getSize());
    m_out.append(content);
}

}  // namespace quarvel
