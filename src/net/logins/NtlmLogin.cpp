#include "net/logins/NtlmLogin.h"

#include <algorithm>

#include "core/GlobalSettings.h"
#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/random/Random.h"
#include "io/SysTime.h"
#include "net/logins/NtlmResponses.h"
#include "platform/Identity.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

}  // namespace

NtlmLogin::NtlmLogin(const XString& user, const XString& secret, const XString& userDomain)
    : version(globalSettings().defaultNtlmVersion == 2 ? 2 : 1),
      domain(userDomain),
      workstation(platform::computerName()),
      userName(user) {
    password.copyFromX(secret);
}

void NtlmLogin::forgetClient() {
    m_clientBlock.clear();
    m_emptyLmResponse = false;
}

bool NtlmLogin::genType1(DataBuffer& out, LogBase& log) {
    forgetClient();
    auto set = [&](uint32_t flag, bool on) { flags = on ? flags | flag : flags & ~flag; };
    set(NtlmFlag::domainSupplied, !domain.isEmpty());
    set(NtlmFlag::workstationSupplied, !workstation.isEmpty());
    log.LogHex("t1_flags", flags);

    NtlmWriter message(out, 1);
    message.head().appendUint32LE(flags);
    message.field();
    message.field();
    if (flags & NtlmFlag::version) message.version();
    auto bytesOf = [](const XString& text) {
        return Bytes(reinterpret_cast<const uint8_t*>(text.getUtf8()), text.getSizeUtf8());
    };
    message.fill(16, bytesOf(domain));
    message.fill(24, bytesOf(workstation));
    return message.isComplete();
}

bool NtlmLogin::genType2(Bytes type1, DataBuffer& out, LogBase& log) {
    forgetClient();
    NtlmType1 hello;
    if (!hello.parse(type1, log)) return fail(log, "Invalid Type1 NTLM input message.");
    if (hello.flags & NtlmFlag::requestTarget && targetName.isEmpty())
        return fail(log, "Negotiate message requires that a target name be supplied.");
    if (!target.isEmpty() && (target.netBiosComputer.isEmpty() || target.netBiosDomain.isEmpty()))
        return fail(log, "NetBiosComputerName and NetBiosDomainName must be specified.");

    NtlmWriter message(out, 2);
    message.field();
    message.head().appendUint32LE(flags);
    if (serverChallenge.getSize() == 8)
        message.head().appendDb(serverChallenge);
    else if (!genRandomBytes(8, message.head(), log))
        return false;
    message.head().appendCharN(0, 8);
    message.field();
    if (flags & NtlmFlag::version) message.version();

    DataBuffer name, info;
    if (flags & NtlmFlag::unicode) {
        targetName.getUtf16Db(false, name);
    } else if (!targetName.isEmpty()) {
        name.appendSb(targetName.getUtf8Sb());
        flags |= NtlmFlag::oem;
    }
    if (!target.isEmpty()) target.append(info);
    message.fill(12, name.bytes());
    message.fill(40, info.bytes());
    return message.isComplete();
}

bool NtlmLogin::chooseClientChallenge(DataBuffer& out, LogBase& log) const {
    const bool preset = clientChallenge.getSize() == 8;
    log.LogInfo(preset ? "Using pre-set client challenge." : "Generating random client challenge.");
    if (preset ? !out.appendDb(clientChallenge) : !genRandomBytes(8, out, log)) return false;
    log.LogDataHexDb("ClientChallenge", out);
    log.LogDataLong("NtlmVersion", version);
    return true;
}

bool NtlmLogin::genType3(Bytes type2, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "genType3");
    NtlmType2 challenge;
    if (!challenge.parse(type2, NtlmType2::onlyTheChallenge, log))
        return fail(log, "Failed to decode TYPE2 input message.");
    log.LogDataX("TargetName", challenge.targetName);
    log.LogDataX("nbComputer", challenge.target.netBiosComputer);
    log.LogDataX("nbDomain", challenge.target.netBiosDomain);
    log.LogDataX("dnsComputer", challenge.target.dnsComputer);
    log.LogDataX("dnsDomain", challenge.target.dnsDomain);
    log.LogHex("t2_flags", challenge.flags);
    const uint32_t common = flags & challenge.flags;
    log.LogHex("t3_flags", common);

    NtlmWriter message(out, 3);
    for (int i = 0; i < 6; ++i) message.field();
    message.head().appendUint32LE(common);
    if (common & NtlmFlag::version) {
        log.LogInfo("Adding version structure to TYPE3 message.");
        message.version();
    }
    const struct {
        size_t at;
        const XString& text;
        const char* tag;
    } texts[] = {{28, domain, "ntlmDomain"}, {36, userName, "ntlmUsername"}, {44, workstation, "workstation"}};
    for (const auto& [at, text, tag] : texts) {
        DataBuffer bytes;
        common& NtlmFlag::unicode ? text.getUtf16Db(false, bytes) : void(text.getConverted(oemCodePage, bytes));
        message.fill(at, bytes.bytes());
        log.LogDataX(tag, text);
    }

    DataBuffer own;
    if (!chooseClientChallenge(own, log)) return false;
    const Bytes server = challenge.serverChallenge.bytes();
    NtlmResponses responses;
    if (version == 2 || !m_clientBlock.isEmpty()) {
        LogContextExitor version2(log, "ntlmVersion2");
        DataBuffer block(m_clientBlock);
        if (block.isEmpty()) {
            uint8_t now[8];
            currentFileTimeBytes(now);
            ntlmV2ClientBlock(now, own.bytes(), challenge.targetInfo.bytes(), block);
        }
        responses = ntlmV2Responses(userName, domain, password, server, own.bytes(), block.bytes());
        if (m_emptyLmResponse) std::ranges::fill(responses.lm.bytesRw(), uint8_t(0));
    } else {
        LogContextExitor version1(log, "ntlmVersion1");
        const NtlmV1Options options{(challenge.flags & NtlmFlag::extendedSecurity) != 0,
                                    (challenge.flags & NtlmFlag::lmIsNt) != 0, oemCodePage};
        responses = ntlmV1Responses(password, server, own.bytes(), options);
    }
    log.LogDataLong("LmResponseSize", int64_t(responses.lm.getSize()));
    log.LogDataLong("NtResponseSize", int64_t(responses.nt.getSize()));
    message.fill(12, responses.lm.bytes());
    message.fill(20, responses.nt.bytes());
    return message.isComplete() || fail(log, "A name is too long for an NTLM message.");
}

bool NtlmLogin::loadType3(Bytes type3, LogBase& log) {
    NtlmType3 proof;
    if (!proof.parse(type3, oemCodePage, log)) return false;
    if (proof.lmResponse.getSize() < 8) return fail(log, "LM Challenge Response not large enough.");
    StringBuffer letters;
    ntlmFlagsToLetters(proof.flags, letters);
    flags = ntlmFlagsFromLetters(letters);
    domain = proof.domain;
    userName = proof.userName;
    workstation = proof.workstation;
    log.LogDataSb("flags", letters);
    log.LogDataX("domain", domain);
    log.LogDataX("username", userName);
    log.LogDataX("workstation", workstation);

    // The second version's proof stands on what the client added to it, and its LM response, where it has one, ends in
    // the challenge. A client that was told the time leaves that response empty.
    forgetClient();
    const Bytes block = proof.clientBlock(), lm = proof.lmResponse.bytes();
    m_clientBlock.append(block);
    m_emptyLmResponse = !block.empty() && std::ranges::all_of(lm, [](uint8_t byte) { return byte == 0; });
    const bool second = !block.empty() && lm.size() == 24 && !m_emptyLmResponse;
    clientChallenge = DataBuffer(second ? lm.last(8) : m_emptyLmResponse ? block.subspan(16, 8) : lm.first(8));
    log.LogDataHexDb("clientChallenge", clientChallenge);
    return true;
}

bool NtlmLogin::compareType3(Bytes a, Bytes b, LogBase& log) {
    NtlmType3 proofs[2];
    {
        LogContextExitor context(log, "extractType3Hashes_1");
        if (!proofs[0].parse(a, 437, log)) return fail(log, "Failed to extract LM and NT responses.");
    }
    {
        LogContextExitor context(log, "extractType3Hashes_2");
        if (!proofs[1].parse(b, 437, log)) return fail(log, "Failed to extract LM and NT responses.");
    }
    auto equal = [](const DataBuffer& x, const DataBuffer& y) {
        return x.getSize() == y.getSize() && equalInConstantTime(x.getData(), y.getData(), x.getSize());
    };
    if (!equal(proofs[0].ntResponse, proofs[1].ntResponse) || !equal(proofs[0].lmResponse, proofs[1].lmResponse))
        return fail(log, "LM and/or NT responses do not match.");
    log.LogInfo("LM and NT responses match.");
    return true;
}

bool NtlmLogin::genType1Base64(StringBuffer& out, LogBase& log) {
    DataBuffer message;
    return genType1(message, log) && out.appendBase64(message.getData(), message.getSize());
}

bool NtlmLogin::genType3Base64(TextView type2, StringBuffer& out, LogBase& log) const {
    DataBuffer challenge, message;
    challenge.appendEncoded(type2, "base64");
    return genType3(challenge.bytes(), message, log) && out.appendBase64(message.getData(), message.getSize());
}

}  // namespace quarvel
