#include "tokens/providers/CryptoSP.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/hash/HashNames.h"
#include "crypto/pk/KeyHolder.h"
#include "platform/Error.h"
#include "tokens/providers/StorageProviders.h"

namespace quarvel {

namespace {

constexpr uint32_t rsaFull = 1;

// Each item of an enumeration, until the function says to stop.
template <class Use>
void enumerate(SystemHandle provider, ProviderParam param, Use use) {
    DataBuffer item;
    for (uint32_t flags = LegacyFlag::first; CryptGetProvParam(provider, param, item, flags); flags = 0)
        if (!use(item)) return;
}

StringBuffer readName(SystemHandle provider, ProviderParam param) {
    DataBuffer name;
    return CryptGetProvParam(provider, param, name, 0) ? StringBuffer(name.text()) : StringBuffer();
}

class OwnedKey {
public:
    ~OwnedKey() {
        if (handle) CryptDestroyKey(handle);
    }
    SystemHandle handle = 0;
};

}  // namespace

bool CryptoAlg::getOid(StringBuffer& oid) const {
    const auto isNamed = [&](auto... names) { return (name.equalsNoCase(names) || ...); };
    const auto known = [&](const char* text) { return oid.append(text); };
    const auto guess = [&](const char* text) { return (oid.append(text), false); };
    if (isEncryptionAlg()) {
        if (isNamed("des")) return known("1.3.14.3.2.7");
        if (isNamed("3des", "3DES TWO KEY")) return known("1.2.840.113549.3.7");
        if (isNamed("rc2")) return known("1.2.840.113549.3.2");
        if (name.endsWith("c4") || name.endsWith("C4")) return known("1.2.840.113549.3.4");
        if (isNamed("GOST 28147-89")) return known("1.2.643.2.2.21");
        if (isNamed("aes", "aes 128", "aes 192", "aes 256"))
            return known(bits == 128   ? "2.16.840.1.101.3.4.1.2"
                         : bits == 192 ? "2.16.840.1.101.3.4.1.22"
                                       : "2.16.840.1.101.3.4.1.42");
        return guess("1.2.840.113549.3.2");
    }
    if (!isHashAlg()) return false;
    if (isNamed("sha1", "sha-1")) return known("1.3.14.3.2.26");
    if (isNamed("sha")) return known("1.3.14.3.2.18");
    if (isNamed("md5")) return known("1.2.840.113549.2.5");
    if (isNamed("md4")) return known("1.2.840.113549.2.4");
    if (isNamed("md2")) return known("1.2.840.113549.2.2");
    if (isNamed("GOST R 34.11-94")) return known("1.2.643.2.2.9");
    switch (algId & 0x1FF) {
        case 12:
            return known("2.16.840.1.101.3.4.2.1");
        case 13:
            return known("2.16.840.1.101.3.4.2.2");
        case 14:
            return known("2.16.840.1.101.3.4.2.3");
    }
    return guess("1.3.14.3.2.26");
}

uint32_t hashIdToAlgId(int hashId) {
    switch (hashId) {
        case HashId::none:
            return 0;
        case HashId::sha256:
            return 0x800C;
        case HashId::sha384:
            return 0x800D;
        case HashId::sha512:
            return 0x800E;
        case HashId::md5:
            return 0x8003;
    }
    return 0x8004;
}

// Providers

CryptoSP::CryptoSP(SystemHandle handle, uint32_t type)
    : m_handle(handle),
      m_type(type),
      m_containerName(readName(handle, ProviderParam::container)),
      m_providerName(readName(handle, ProviderParam::name)) {}

std::unique_ptr<CryptoSP> acquireCSP(TextView providerName, uint32_t providerType, TextView keyContainer,
                                     bool machineKeyset, bool verifyContext, LogBase& log) {
    LogContextExitor context(log, "acquireCSP");
    log.LogDataQpStr("providerName", providerName);
    log.LogDataQpStr("keyContainer", keyContainer);
    log.LogDataLong("verifyContext", verifyContext);
    log.LogDataLong("machineKeyset", machineKeyset);
    log.LogHex("providerType", providerType);
    StringBuffer provider(providerName), container(keyContainer);
    provider.trim();
    container.trim();
    const auto orNone = [](const StringBuffer& text) { return text.isEmpty() ? TextView() : TextView(text); };
    const uint32_t flags = (machineKeyset ? uint32_t(LegacyFlag::machineKeySet) : 0) |
                           (verifyContext ? uint32_t(LegacyFlag::verifyContext) : 0);
    SystemHandle handle;
    const auto acquire = [&](uint32_t more) {
        return CryptAcquireContext(handle, verifyContext ? TextView() : orNone(container), orNone(provider),
                                   providerType, flags | more);
    };
    if (!acquire(0)) {
        const uint32_t reason = platform::lastError();
        log.LogLastWindowsError();
        if (reason == KeyStatus::badKeySet || reason == KeyStatus::keySetNotDefined)
            log.LogInfo("Retry with new keyset...");
        else
            return (log.LogError("Failed"), nullptr);
        if (!acquire(LegacyFlag::newKeySet)) return (log.LogError("Failed"), nullptr);
    }
    return std::unique_ptr<CryptoSP>(new CryptoSP(handle, providerType));
}

bool listLegacyCsps(ExtPtrArraySb& out, LogBase& log) {
    if (log.hasOption("PreferCNG")) return msCngListStorageProviders(out, log);
    uint32_t index = 0, type;
    for (StringBuffer name; CryptEnumProviders(index, type, name); ++index) {
        if (log.isVerbose()) log.LogDataSb("provider", name);
        out.appendString(name);
    }
    return index > 0;
}

// Algorithms and containers

std::vector<CryptoAlg> CryptoSP::getAlgorithms() const {
    std::vector<CryptoAlg> algorithms;
    enumerate(m_handle, ProviderParam::algorithms, [&](const DataBuffer& item) {
        AlgorithmRecord record;
        if (item.getSize() < sizeof record) return false;
        memcpy(&record, item.getData(), sizeof record);
        const size_t size = std::min<size_t>(record.nameSize, sizeof record.name);
        algorithms.emplace_back(record.algId, record.bits, TextView(record.name, size));
        return true;
    });
    return algorithms;
}

std::optional<CryptoAlg> CryptoSP::chooseBestEncryptionAlg() const {
    constexpr struct {
        uint32_t algId;
        int rank;
    } ranks[] = {{0x6610, 100}, {0x660F, 90}, {0x660E, 80}, {0x6603, 30},
                 {0x6609, 10},  {0x6601, 8},  {0x6801, 6},  {0x6602, 5}};
    std::optional<CryptoAlg> best;
    int bestRank = 0;
    for (CryptoAlg& each : getAlgorithms()) {
        if (!each.isEncryptionAlg()) continue;
        const auto known = std::ranges::find(ranks, each.algId, [](auto& row) { return row.algId; });
        const int rank = known == std::end(ranks) ? 1 : known->rank;
        if (rank > bestRank) (best = std::move(each), bestRank = rank);
    }
    return best;
}

bool CryptoSP::hasEncryptionAlg(TextView name, uint32_t bits) const {
    return std::ranges::any_of(getAlgorithms(), [&](const CryptoAlg& each) {
        return each.isEncryptionAlg() && each.bits == bits && each.name.equalsNoCase(name);
    });
}

bool CryptoSP::hasHashAlg(TextView name, uint32_t bits) const {
    return std::ranges::any_of(getAlgorithms(), [&](const CryptoAlg& each) {
        return each.isHashAlg() && each.bits == bits && each.name.equalsNoCase(name);
    });
}

bool CryptoSP::getNthContainerName(int index, StringBuffer& out) const {
    const size_t before = out.getSize();
    enumerate(m_handle, ProviderParam::containers, [&](const DataBuffer& name) {
        if (index-- != 0) return index >= 0;
        return (out.append(name.text()), false);
    });
    return out.getSize() > before;
}

uint32_t CryptoSP::getNumContainers() const {
    uint32_t count = 0;
    enumerate(m_handle, ProviderParam::containers, [&](const DataBuffer&) { return ++count > 0; });
    return count;
}

// Keys that leave

bool cryptoKeyExport(SystemHandle key, DataBuffer& out, bool& notExportable, LogBase& log) {
    LogContextExitor context(log, "cryptoKeyExport");
    notExportable = false;
    out.clear();
    if (!key) return fail(log, "No key");
    DataBuffer blob;
    if (CryptExportKey(key, blob)) return rsaPrivateKeyBlobToDer(blob.bytes(), out, log);
    notExportable = true;
    const uint32_t reason = platform::lastError();
    if (reason == KeyStatus::badKeyState) {
        log.LogError("(warning) Cannot access private key because when installed, it was not marked as exportable.");
        log.LogError("(optional) Re-install the certificate and private key from a PFX.");
        return fail(log, "(optional) Make sure to mark the key as exportable.");
    }
    if (reason == KeyStatus::badType)
        return fail(log, "(warning) Cannot access private key because it may be on a smart card or usb token.");
    log.LogLastWindowsError();
    return fail(log, reason == KeyStatus::badKey            ? "(warning) Cannot export private key blob (bad key error)"
                     : reason == platform::invalidParameter ? "(warning) Cannot export private key blob (10)"
                     : reason == 0x80004001                 ? "Unable access/export private key (on smart card?)"
                                                            : "Failed to access private key blob (7)");
}

bool legacyExportPrivateKey(const XString& containerName, const XString& providerName, bool keyExchange,
                            bool machineKeyset, bool silent, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "legacyExportPrivateKey");
    out.clear();
    // The type under which the provider is there
    SystemHandle provider = 0;
    const uint32_t flags =
        (machineKeyset ? uint32_t(LegacyFlag::machineKeySet) : 0) | (silent ? uint32_t(LegacyFlag::silent) : 0);
    uint32_t type = rsaFull;
    for (const uint32_t each : {1u, 24u}) {
        type = each;
        if (CryptAcquireContext(provider, containerName, providerName, type, flags)) break;
        if (platform::lastError() != KeyStatus::providerTypeMismatch) break;
    }
    if (!provider) {
        log.LogLastWindowsError();
        return fail(log, "Unable to get cryptographic provider.");
    }
    const auto release = [&](bool result) { return (CryptReleaseContext(provider), result); };
    OwnedKey key;
    KeySpec spec = keyExchange ? KeySpec::exchange : KeySpec::signature;
    bool found = CryptGetUserKey(provider, spec, key.handle);
    if (!found && platform::lastError() == KeyStatus::noKey) {
        log.LogInfo("Warning: NTE_NO_KEY.  Trying the opposite...");
        spec = keyExchange ? KeySpec::signature : KeySpec::exchange;
        found = CryptGetUserKey(provider, spec, key.handle);
    }
    if (!found) {
        log.LogLastWindowsError();
        return release(fail(log, "CryptGetUserKey failed."));
    }
    constexpr uint8_t mayExport = 4;
    DataBuffer permissions, blob;
    if (!CryptGetKeyParam(key.handle, KeyParam::permissions, permissions) || !(permissions.firstByte() & mayExport))
        return release(fail(log, "This key is not exportable."));
    if (!CryptExportKey(key.handle, blob)) {
        log.LogLastWindowsError();
        log.LogHex("errorCode", platform::lastError());
        return release(fail(log, "Cannot export private key blob"));
    }
    if (type != rsaFull) {
        log.LogError("Unsupported provider type");
        log.LogDataUint32("providerType", type);
        return release(false);
    }
    return release(rsaPrivateKeyBlobToDer(blob.bytes(), out, log) ||
                   fail(log, "Failed to convert RSA private key blob to DER."));
}

}  // namespace quarvel
