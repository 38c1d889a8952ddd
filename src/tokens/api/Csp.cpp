#include "tokens/api/Csp.h"

#include <algorithm>

#include "core/MethodFrame.h"
#include "platform/Identity.h"

namespace quarvel {

namespace {

constexpr uint32_t rsaFull = 1;

StringBuffer normalizedHashName(TextView name) {
    StringBuffer out(name);
    out.toLowerCase();
    out.removeCharOccurrences('-');
    out.removeCharOccurrences(' ');
    out.trim();
    return out;
}

}  // namespace

ClsCsp::ClsCsp() : m_containerName(platform::userName()) {
    LogNull quiet;
    countAlgorithms(quiet);
}

bool ClsCsp::isOfKind(const CryptoAlg& algorithm, Kind kind) {
    return kind == encryption    ? algorithm.isEncryptionAlg()
           : kind == hash        ? algorithm.isHashAlg()
           : kind == keyExchange ? algorithm.isKeyExchangeAlg()
                                 : algorithm.isSignatureAlg();
}

// The provider

bool ClsCsp::acquireProvider(LogBase& log) {
    if (!m_provider) m_provider = acquireCSP(m_providerName, rsaFull, m_containerName, false, true, log);
    if (m_provider) return true;
    log.LogError("Failed to acquire CSP (1)");
    log.LogDataSb("providerName", m_providerName);
    log.LogDataSb("containerName", m_containerName);
    log.LogDataBool("verifyContext", true);
    log.LogDataBool("machineKeyset", false);
    return false;
}

void ClsCsp::count(const std::vector<CryptoAlg>& algorithms) {
    for (int kind = 0; kind < numKinds; ++kind)
        m_counts[kind] =
            int(std::ranges::count_if(algorithms, [&](const CryptoAlg& each) { return isOfKind(each, Kind(kind)); }));
}

bool ClsCsp::countAlgorithms(LogBase& log) {
    if (!acquireProvider(log)) return false;
    count(m_provider->getAlgorithms());
    return true;
}

bool ClsCsp::selectDefaultAlgorithms(LogBase& log) {
    if (!acquireProvider(log)) return false;
    const Algorithm wantedHash = std::exchange(m_hash, {}), wantedCipher = std::exchange(m_encryption, {});
    const auto algorithms = m_provider->getAlgorithms();
    count(algorithms);
    const auto choose = [&](Algorithm& chosen, Kind kind, auto fits) {
        if (chosen) return;
        for (const CryptoAlg& each : algorithms)
            if (isOfKind(each, kind) && fits(each)) return void(chosen = each);
    };
    if (wantedHash) choose(m_hash, hash, [&](auto& each) { return each.name.equalsSb(wantedHash->name); });
    if (wantedCipher)
        choose(m_encryption, encryption,
               [&](auto& each) { return each.name.equalsSb(wantedCipher->name) && each.bits == wantedCipher->bits; });
    for (const char* name : {"SHA-1", "MD2", "MD5", "MD4"})
        choose(m_hash, hash, [&](auto& each) { return each.name.equalsNoCase(name); });
    choose(m_encryption, encryption, [](auto& each) { return each.name.equalsNoCase("RC2") && each.bits == 40; });
    choose(m_encryption, encryption, [](auto& each) { return each.name.equalsNoCase("RC2"); });
    choose(m_encryption, encryption,
           [](auto& each) { return each.name.endsWithNoCase("c4") || each.name.equalsNoCase("arcfour"); });
    for (const char* name : {"DES", "3DES"})
        choose(m_encryption, encryption, [&](auto& each) { return each.name.equalsNoCase(name); });
    m_providerName.setStringSb(m_provider->getProviderName());
    m_containerName.setStringSb(m_provider->getContainerName());
    return true;
}

bool ClsCsp::setProviderName(const XString& name, LogBase& log) {
    log.LogDataX("providerName", name);
    if (name.isEmpty()) return fail(log, "Empty provider name");
    if (m_providerName.equals(name)) {
        log.LogError("Provider name did not change.");
        return true;
    }
    m_provider = nullptr;
    count({});
    m_providerName.setString(name);
    return countAlgorithms(log) && selectDefaultAlgorithms(log);
}

void ClsCsp::get_ProviderName(XString& out) {
    CritSecExitor lock(*this);
    out.setFromUtf8(m_providerName);
}

void ClsCsp::put_ProviderName(const XString& name) {
    MethodFrame frame(*this, "ProviderName", MethodFrame::brief);
    setProviderName(name, frame.log());
}

int ClsCsp::get_ProviderType() {
    CritSecExitor lock(*this);
    LogNull quiet;
    return acquireProvider(quiet) ? int(m_provider->getProviderType()) : 0;
}

int ClsCsp::get_NumKeyContainers() {
    CritSecExitor lock(*this);
    LogNull quiet;
    return acquireProvider(quiet) ? int(m_provider->getNumContainers()) : 0;
}

bool ClsCsp::Initialize() {
    MethodFrame frame(*this, "Intialize");  // logs have always spelled it so
    return frame.finish(selectDefaultAlgorithms(frame.log()));
}

// The current algorithms

void ClsCsp::getName(const Algorithm& algorithm, XString& out) const {
    CritSecExitor lock(*this);
    out.clear();
    if (algorithm) out.setFromUtf8(algorithm->name);
}

int ClsCsp::numberOf(const Algorithm& algorithm, uint32_t CryptoAlg::*number) const {
    CritSecExitor lock(*this);
    return algorithm ? int((*algorithm).*number) : 0;
}

bool ClsCsp::HasEncryptAlgorithm(const XString& name, int numBits) {
    MethodFrame frame(*this, "HasEncryptAlgorithm", MethodFrame::brief);
    StringBuffer wanted(name);
    wanted.trim();
    return acquireProvider(frame.log()) && m_provider->hasEncryptionAlg(wanted, uint32_t(numBits));
}

bool ClsCsp::HasHashAlgorithm(const XString& name, int numBits) {
    MethodFrame frame(*this, "HasHashAlgorithm", MethodFrame::brief);
    StringBuffer wanted(name);
    wanted.trim();
    return acquireProvider(frame.log()) && m_provider->hasHashAlg(wanted, uint32_t(numBits));
}

int ClsCsp::SetEncryptAlgorithm(const XString& name) {
    MethodFrame frame(*this, "SetEncryptAlgorithm", MethodFrame::brief);
    LogBase& log = frame.log();
    LogContextExitor context(log, "setEncryptAlgorithm");
    if (!acquireProvider(log)) return fail(log, "Failed.");
    log.LogDataX("targetAlg", name);
    StringBuffer wanted(name);
    wanted.trim();
    int numBits = 0;
    for (CryptoAlg& each : m_provider->getAlgorithms()) {
        if (!each.isEncryptionAlg()) continue;
        log.LogDataSb("Checking", each.name);
        if (!each.name.equalsNoCaseSb(wanted)) continue;
        numBits = int(each.bits);
        m_encryption = std::move(each);
        break;
    }
    log.LogDataLong("numBits", numBits);
    return numBits;
}

int ClsCsp::SetHashAlgorithm(const XString& name) {
    MethodFrame frame(*this, "SetHashAlgorithm");
    LogBase& log = frame.log();
    int numBits = 0;
    {
        LogContextExitor context(log, "setHashAlgorithm");
        if (!acquireProvider(log)) return frame.finish(fail(log, "Failed."));
        log.LogDataSb("providerName", m_providerName);
        log.LogDataX("requestedHashAlgorithm", name);
        const StringBuffer wanted = normalizedHashName(name);
        log.LogDataSb("normalizedName", wanted);
        for (CryptoAlg& each : m_provider->getAlgorithms()) {
            if (!each.isHashAlg()) continue;
            const StringBuffer own = normalizedHashName(each.name);
            log.LogDataSb("hashAlg", each.name);
            log.LogDataSb("normalizedName", own);
            if (!own.equalsSb(wanted)) continue;
            log.LogInfo("Found match!");
            numBits = int(each.bits);
            m_hash = std::move(each);
            break;
        }
        log.LogDataLong("numBits", numBits);
    }
    frame.finish(numBits > 0);
    return numBits;
}

// Lists

ClsCsp::Algorithm ClsCsp::nth(TextView method, Kind kind, int index) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    if (index < 0 || !acquireProvider(frame.log())) return {};
    for (CryptoAlg& each : m_provider->getAlgorithms())
        if (isOfKind(each, kind) && index-- == 0) return std::move(each);
    return {};
}

bool ClsCsp::nthName(TextView method, Kind kind, int index, XString& out) {
    const Algorithm found = nth(method, kind, index);
    return found && out.setFromUtf8(found->name);
}

int ClsCsp::nthBits(TextView method, Kind kind, int index) {
    const Algorithm found = nth(method, kind, index);
    return found ? int(found->bits) : 0;
}

bool ClsCsp::NthEncryptionAlgorithm(int index, XString& out) {
    return nthName("NthEncryptionAlgorithm", encryption, index, out);
}
int ClsCsp::NthEncryptionNumBits(int index) { return nthBits("NthEncryptionNumBits", encryption, index); }
bool ClsCsp::NthHashAlgorithmName(int index, XString& out) { return nthName("NthHashAlgorithmName", hash, index, out); }
int ClsCsp::NthHashNumBits(int index) { return nthBits("NthHashNumBits", hash, index); }
bool ClsCsp::NthKeyExchangeAlgorithm(int index, XString& out) {
    return nthName("NthKeyExchangeAlgorithm", keyExchange, index, out);
}
int ClsCsp::NthKeyExchangeNumBits(int index) { return nthBits("NthKeyExchangeNumBits", keyExchange, index); }
bool ClsCsp::NthSignatureAlgorithm(int index, XString& out) {
    return nthName("NthSignatureAlgorithm", signature, index, out);
}
int ClsCsp::NthSignatureNumBits(int index) { return nthBits("NthSignatureNumBits", signature, index); }

bool ClsCsp::NthKeyContainerName(int index, XString& out) {
    MethodFrame frame(*this, "NthKeyContainerName", MethodFrame::brief);
    StringBuffer name;
    return acquireProvider(frame.log()) && m_provider->getNthContainerName(index, name) && out.setFromUtf8(name);
}

}  // namespace quarvel
