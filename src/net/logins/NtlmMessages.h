#pragma once

#include <span>

#include "core/XString.h"

namespace quarvel {

class LogBase;

// The flags that matter here (MS-NLMP 2.2.2.5). In texts each known one is a letter, A to X.
struct NtlmFlag {
    enum : uint32_t {
        unicode = 0x00000001,
        oem = 0x00000002,
        requestTarget = 0x00000004,
        lmIsNt = 0x00000400,
        domainSupplied = 0x00001000,
        workstationSupplied = 0x00002000,
        extendedSecurity = 0x00080000,
        targetInfo = 0x00800000,
        version = 0x02000000,
    };
};
void ntlmFlagsToLetters(uint32_t flags, StringBuffer& out);
uint32_t ntlmFlagsFromLetters(TextView letters);  // what is no letter of a flag has no bit

// The messages as they were received. Parse fails, and says why, when a field lies outside of its message.
struct NtlmType1 {
    uint32_t flags = 0;
    XString domain, workstation;

    bool parse(std::span<const uint8_t> message, LogBase& log);
    void toXml(XString& out) const;
};

// Who the server is
struct NtlmTarget {
    XString netBiosComputer, netBiosDomain, dnsComputer, dnsDomain;

    bool isEmpty() const;
    void append(DataBuffer& out) const;
    void parse(std::span<const uint8_t> list);
};

struct NtlmType2 {
    uint32_t flags = 0;
    XString targetName;
    DataBuffer serverChallenge;  // 8 bytes
    DataBuffer targetInfo;
    NtlmTarget target;  // read from it

    // A proof needs no target name, and there are servers that send none that can be read.
    enum Needs { everything, onlyTheChallenge };
    bool parse(std::span<const uint8_t> message, Needs needs, LogBase& log);
    void toXml(XString& out) const;
};

struct NtlmType3 {
    uint32_t flags = 0;
    XString domain, userName, workstation;
    DataBuffer lmResponse, ntResponse;

    bool parse(std::span<const uint8_t> message, int oemCodePage, LogBase& log);
    void toXml(XString& out) const;
    // That of the second version: what follows its proof. Nothing in an answer of the first.
    std::span<const uint8_t> clientBlock() const;
};

// Builds a message: the head first, then the fields that it points to.
class NtlmWriter {
public:
    NtlmWriter(DataBuffer& out, uint32_t type);

    DataBuffer& head() { return m_out; }
    void field() { m_out.appendCharN(0, 8); }  // to be filled
    void version();
    void fill(size_t at, std::span<const uint8_t> content);
    bool isComplete() const { return !m_tooLong; }

private:
    DataBuffer& m_out;
    const size_t m_start;
    bool m_tooLong = false;
};

}  // namespace quarvel
