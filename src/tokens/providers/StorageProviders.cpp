#include "tokens/providers/StorageProviders.h"

#include <algorithm>
#include <memory>

#include "crypto/Secrets.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "crypto/random/Random.h"
#include "platform/Error.h"

namespace quarvel {

namespace {

bool failWith(TextView reason, uint32_t status, LogBase& log) {
    log.LogError(reason);
    log.LogHex("secStatus", status);
    platform::setLastError(status);
    return false;
}

bool openProvider(TextView name, KeyStorageHandle& provider, uint32_t& status, LogBase& log) {
    XString trimmed(name);
    trimmed.trim2();
    status = NcryptApi::ofProcess()->openStorageProvider(provider.out(), trimmed.getUtf16(), 0);
    return !status || failWith("NCryptOpenStorageProvider failed.", status, log);
}

void logPlace(const KeyPlace& place, LogBase& log) {
    log.LogDataX("keyName", place.keyName);
    log.LogDataX("storageProvider", place.provider);
    log.LogDataBool("machineKeyset", place.machineKeyset);
    log.LogDataBool("silentFlag", place.silent);
}

uint32_t flagsOf(const KeyPlace& place) {
    return (place.machineKeyset ? uint32_t(KeyFlag::machineKey) : 0) | (place.silent ? uint32_t(KeyFlag::silent) : 0);
}

// The provider would read the name up to a zero byte, and take another key.
bool isWhole(const XString& keyName, LogBase& log) {
    return keyName.view().find('\0') == std::string_view::npos ||
           fail(log, "A key's name cannot have a zero byte in it.");
}

uint32_t sizeWithZero(const XString& text) { return uint32_t(text.getSizeUtf16() + sizeof(char16_t)); }

// Whether the key's policy lets it go.
bool mayLeave(SystemHandle key, LogBase& log) {
    uint32_t policy;
    if (!msCngGetKeyExportPolicy(key, policy, log)) {
        log.LogError("Unable to get key export policy, assuming exportable.");
        return true;
    }
    log.LogDataBool("exportAllowed", policy & ExportPolicy::allowed);
    log.LogDataBool("exportAllowedInPlainText", policy & ExportPolicy::plaintextAllowed);
    log.LogDataBool("exportOnceAllowed", policy & ExportPolicy::onceAllowed);
    log.LogDataBool("exportOnceAllowedInPlainText", policy & ExportPolicy::oncePlaintextAllowed);
    if (!(policy & (ExportPolicy::allowed | ExportPolicy::plaintextAllowed)))
        return fail(log, "This private key is non-exportable.");
    return !(policy & (ExportPolicy::onceAllowed | ExportPolicy::oncePlaintextAllowed)) ||
           fail(log, "This private key may only be exported once for archive purposes.");
}

}  // namespace

bool msCngListStorageProviders(ExtPtrArraySb& names, LogBase& log) {
    LogContextExitor context(log, "msCngListStorageProviders", log.isVerbose());
    NcryptApi& api = NcryptApi::ofProcess();
    uint32_t count = 0;
    ProviderNameList* list = nullptr;
    if (!api.load(log)) return false;
    api->enumStorageProviders(&count, &list, KeyFlag::silent);
    if (!list) return false;
    for (const ProviderNameRecord& each : list->providers) {
        XString name;
        name.setFromUtf16(each.name.c_str());
        if (log.isVerbose()) log.LogDataX("providerName", name);
        names.appendString(name);
    }
    api->freeBuffer(list);
    return count > 0;
}

void logCngStorageProviders(LogBase& log) {
    ExtPtrArraySb names;
    log.pushVerbose(true);
    msCngListStorageProviders(names, log);
    log.popVerbose();
}

bool cng_addKeyContainerNames(TextView providerName, std::vector<_qvKeyContainerInfo>& out, LogBase& log) {
    LogContextExitor context(log, "cng_addKeyContainerNames");
    NcryptApi& api = NcryptApi::ofProcess();
    if (!api.load(log)) return false;
    KeyStorageHandle provider(api);
    uint32_t status;
    if (!openProvider(providerName, provider, status, log)) return (log.LogLastWindowsError(), false);
    KeyNameRecord* record;
    SystemBuffer* state = nullptr;
    while (api->enumKeys(provider, nullptr, &record, &state, 0) == KeyStatus::done) {
        _qvKeyContainerInfo key;
        key.name.setFromUtf16(record->name.c_str());
        XString algorithm;
        algorithm.setFromUtf16(record->algorithm.c_str());
        key.algorithmId.setString(algorithm);
        key.storageProvider.setFromUtf8(providerName);
        key.machineKey = record->flags & KeyFlag::machineKey;
        key.isCng = true;
        key.legacyKeySpec = record->legacyKeySpec;
        api->freeBuffer(record);
        if (std::ranges::any_of(out, [&](const auto& known) { return known.name.equalsX(key.name); })) continue;
        if (log.isVerbose()) {
            log.LogDataX("keyContainer", key.name);
            log.LogData("csp", providerName);
            log.LogDataSb("algId", key.algorithmId);
        }
        out.push_back(std::move(key));
    }
    api->freeBuffer(state);
    return true;
}

bool msCngGetKeyAlgorithmGroup(SystemHandle key, StringBuffer& group, LogBase& log) {
    if (!key) return false;
    LogContextExitor context(log, "msCngGetKeyAlgorithmGroup");
    char16_t text[66] = {};
    constexpr uint32_t room = 128;
    uint32_t count;
    const uint32_t status =
        NcryptApi::ofProcess()->getProperty(key, u"Algorithm Group", reinterpret_cast<uint8_t*>(text), room, &count, 0);
    if (status) return failWith("Failed to get NCRYPT_ALGORITHM_GROUP_PROPERTY", status, log);
    XString name;
    name.setFromUtf16(text);
    return group.setString(name);
}

bool msCngGetKeyExportPolicy(SystemHandle key, uint32_t& policy, LogBase& log) {
    policy = 0;
    if (!key) return false;
    LogContextExitor context(log, "msCngGetKeyExportPolicy");
    uint32_t count;
    const uint32_t status = NcryptApi::ofProcess()->getProperty(
        key, u"Export Policy", reinterpret_cast<uint8_t*>(&policy), sizeof policy, &count, 0);
    return !status || failWith("Failed to get NCRYPT_EXPORT_POLICY_PROPERTY", status, log);
}

bool cng_exportPrivateKey(const KeyPlace& place, const XString& password, DataBuffer& out, KeyExportFailure& failure,
                          LogBase& log) {
    LogContextExitor context(log, "cng_exportPrivateKey");
    failure = {};
    out.clear();
    logPlace(place, log);
    NcryptApi& api = NcryptApi::ofProcess();
    if (!isWhole(place.keyName, log) || !api.load(log)) return false;
    KeyStorageHandle provider(api), key(api);
    const auto failAt = [&](KeyExportFailure::Stage stage) { return (failure.stage = stage, false); };
    if (!openProvider(place.provider, provider, failure.status, log)) return failAt(KeyExportFailure::openingProvider);
    failure.status = api->openKey(provider, key.out(), place.keyName.getUtf16(), 0, flagsOf(place));
    if (failure.status) {
        failWith("NCryptOpenKey failed.", failure.status, log);
        return failAt(KeyExportFailure::openingKey);
    }
    StringBuffer group;
    if (!msCngGetKeyAlgorithmGroup(key, group, log)) {
        log.LogError("Unable to get key algorithm group, assuming RSA.");
        group = "RSA";
    }
    log.LogDataSb("keyAlgorithmGroup", group);
    if (!mayLeave(key, log)) return (failure.notExportable = true, false);

    constexpr char oid[] = "1.2.840.113549.1.12.1.3";  // pbeWithSHAAnd3-KeyTripleDES-CBC
    struct {
        PasswordParameters parameters{2048, 8};
        uint8_t salt[8];
    } how;
    if (!fillRandomBytes(sizeof how.salt, how.salt)) return false;
    const KeyParameter items[] = {{sizeWithZero(password), KeyParameter::password, password.getUtf16()},
                                  {sizeof oid, KeyParameter::algorithmOid, oid},
                                  {sizeof how, KeyParameter::algorithmParameters, &how}};
    const KeyParameterList parameters{0, uint32_t(std::size(items)), items};
    const auto exportInto = [&](uint8_t* to, uint32_t room, uint32_t& size) {
        failure.status = api->exportKey(key, 0, u"PKCS8_PRIVATEKEY", &parameters, to, room, &size,
                                        place.silent ? uint32_t(KeyFlag::silent) : 0);
        return !failure.status || failWith("NCryptExportKey failed.", failure.status, log);
    };
    uint32_t size = 0;
    if (!exportInto(nullptr, 0, size)) return failAt(KeyExportFailure::askingSize);
    log.LogDataUint32("exportBlobSize", size);
    const uint32_t room = size + 256;
    if (!exportInto(out.getAppendPtr(room), room, size)) return failAt(KeyExportFailure::exporting);
    log.LogDataUint32("exportBlobSize", size);
    out.setDataSize(size);
    return true;
}

bool exportStoredKey(const KeyPlace& place, DataBuffer& pkcs8, KeyExportFailure& failure, LogBase& log) {
    constexpr size_t passwordSize = 11;
    StringBuffer text;
    DataBuffer encrypted;
    text.setSecure(true);
    pkcs8.setSecure(true);
    pkcs8.clear();
    if (!genRandomEncoded(passwordSize, "base64", text)) return false;
    text.truncateTo(passwordSize);
    XString password(text);
    password.setSecure(true);
    if (!cng_exportPrivateKey(place, password, encrypted, failure, log)) return false;
    const auto root = DecodeToAsn(encrypted.bytes(), nullptr, log);
    return root ? pkcs8_decrypt(*root, password, pkcs8, nullptr, nullptr, log)
                : fail(log, "(error) Unable to parse PCKS8 exported via CNG.");
}

bool cng_importPrivateKey(const KeyPlace& place, bool allowOverwrite, bool allowExport, const DataBuffer& pkcs8,
                          LogBase& log) {
    LogContextExitor context(log, "cng_importPrivateKey");
    logPlace(place, log);
    NcryptApi& api = NcryptApi::ofProcess();
    if (!isWhole(place.keyName, log) || !api.load(log)) return false;
    KeyStorageHandle provider(api), key(api);
    uint32_t status;
    if (!openProvider(place.provider, provider, status, log)) return false;
    const uint32_t flags = KeyFlag::legacyStore | KeyFlag::doNotFinalize |
                           (allowOverwrite ? uint32_t(KeyFlag::overwrite) : 0) | flagsOf(place);
    const KeyParameter name{sizeWithZero(place.keyName), KeyParameter::keyName, place.keyName.getUtf16()};
    const KeyParameterList parameters{0, 1, &name};
    status = api->importKey(provider, 0, u"PKCS8_PRIVATEKEY", &parameters, key.out(), pkcs8.getData(),
                            uint32_t(pkcs8.getSize()), flags);
    if (status) return failWith("NCryptImportKey failed.", status, log);
    if (allowExport) {
        constexpr uint32_t policy = ExportPolicy::plaintextAllowed;
        status = api->setProperty(key, u"Export Policy", reinterpret_cast<const uint8_t*>(&policy), sizeof policy,
                                  KeyFlag::persist | (place.silent ? uint32_t(KeyFlag::silent) : 0));
        if (status) return failWith("NCryptSetProperty failed.", status, log);
    }
    status = api->finalizeKey(key, 0);
    return !status || failWith("NCryptFinalizeKey failed.", status, log);
}

}  // namespace quarvel
