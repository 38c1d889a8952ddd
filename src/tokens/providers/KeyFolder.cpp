#include "tokens/providers/KeyFolder.h"

#include <algorithm>
#include <charconv>

#include "core/LogBase.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/hash/Sha2.h"
#include "crypto/random/Random.h"
#include "io/EnsureDir.h"
#include "platform/Directory.h"
#include "platform/Error.h"
#include "platform/FileSystem.h"
#include "platform/Settings.h"
#include "tokens/providers/KeyStorage.h"

namespace quarvel {

namespace {

constexpr std::string_view nameLine = "Name: ", algorithmLine = "Algorithm: ", policyLine = "Export policy: ";
constexpr const char* label = "PRIVATE KEY";

// On one line, and as readable as it was: so a key's file can be found by its name.
std::string escaped(std::string_view name) {
    std::string out;
    for (const char c : name) {
        char code[4];
        if (uint8_t(c) >= ' ' && c != '%' && c != 127)
            out += c;
        else
            out.append(code, size_t(snprintf(code, sizeof code, "%%%02X", uint8_t(c))));
    }
    return out;
}

std::string unescaped(std::string_view text) {
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        uint8_t byte = 0;
        if (text[i] == '%' && i + 2 < text.size() &&
            std::from_chars(&text[i + 1], &text[i + 1] + 2, byte, 16).ptr == &text[i + 1] + 2) {
            out += char(byte);
            i += 2;
        } else {
            out += text[i];
        }
    }
    return out;
}

std::string_view valueOf(std::string_view header, std::string_view line) {
    const size_t at = header.starts_with(line) ? 0 : header.find("\n" + std::string(line));
    if (at == header.npos) return {};
    const auto value = header.substr(header.find(line, at) + line.size());
    return value.substr(0, value.find_first_of("\r\n"));
}

bool failWith(uint32_t status) { return (platform::setLastError(status), false); }

bool readText(const platform::Path& path, SecretBytes& out) {
    platform::File file;
    platform::FileStatus status;
    constexpr uint64_t largest = 1 << 20;
    if (!platform::getStatus(path, status)) return false;
    // A FIFO would wait for its writer.
    if (!status.isRegular() || status.size > largest) return failWith(KeyStatus::badKey);
    if (!file.open(path, {.read = true})) return false;
    for (size_t count = 1; count && out.getSize() < largest; out.addToSize(count))
        if (!file.read(out.getAppendPtr(4096), 4096, count)) return false;
    return true;
}

bool readFile(const platform::Path& path, KeptKey& out) {
    SecretBytes content;
    if (!readText(path, content)) return false;
    const std::string_view text = content.text();
    const size_t key = text.find("\n-----BEGIN ");  // a name may have that, too, but no line end
    LogNull log;
    PemCoder pem(text.substr(key == text.npos ? 0 : key));
    if (!pem.next(log) || !pem.label.equals(label)) return failWith(KeyStatus::badKey);
    const std::string_view header = text.substr(0, key), policy = valueOf(header, policyLine);
    out.name.setFromUtf8(unescaped(valueOf(header, nameLine)));
    out.algorithm = valueOf(header, algorithmLine);
    out.exportPolicy = 0;
    std::from_chars(policy.data(), policy.data() + policy.size(), out.exportPolicy);
    out.pkcs8 = std::move(pem.der);
    return true;
}

}  // namespace

std::string keyAlgorithmName(const _qvPublicKey& key) {
    if (key.isRsa()) return "RSA";
    if (!key.isEcc()) return {};
    StringBuffer curve;
    key.eccKey()->getCurveOid(curve);
    return curve.equals("1.2.840.10045.3.1.7") ? "ECDSA_P256"
           : curve.equals("1.3.132.0.34")      ? "ECDSA_P384"
           : curve.equals("1.3.132.0.35")      ? "ECDSA_P521"
                                               : "ECDSA";
}

KeyFolder KeyFolder::ofUser() { return KeyFolder(platform::settingsFolder() + "/keys"); }

std::string KeyFolder::pathOf(TextView name) const {
    uint8_t digest[32];
    _qvSha2::sha256Bytes(name.data(), name.size(), digest);
    StringBuffer hex;
    hex.appendHexBytes(digest, sizeof digest, false);
    hex.toLowerCase();
    return m_path + '/' + std::string(hex.view());
}

bool KeyFolder::makeFolder() const {
    platform::FileStatus status;
    const auto path = platform::Path::exactly(m_path);
    if (platform::getStatus(path, status)) return true;
    LogNull log;
    if (!ensureDirUtf8(m_path.substr(0, m_path.rfind('/')), log)) return false;
    if (platform::makeDirectory(path)) return platform::setPermissions(path, 0700);
    return platform::getStatus(path, status);  // somebody else has just made it
}

bool KeyFolder::store(const KeptKey& key, bool overwrite) const {
    StringBuffer text;
    text.setSecure(true);
    text.append3(nameLine, escaped(key.name.view()), "\n");
    text.append3(algorithmLine, key.algorithm, "\n");
    text.append2(policyLine, std::to_string(key.exportPolicy));
    writePemBlock(label, key.pkcs8.bytes(), text);

    uint64_t random;
    if (!makeFolder() || !fillRandomBytes(sizeof random, &random)) return false;
    const auto temporary = platform::Path::exactly(m_path + "/.new-" + std::to_string(random));
    platform::File file;
    if (!file.openTemporary(temporary, 0600)) return false;
    size_t written;
    const bool stored = file.setPermissions(0600) && file.write(text.getString(), text.getSize(), written) &&
                        written == text.getSize() && file.close() &&
                        platform::rename(temporary, platform::Path::exactly(pathOf(key.name)), overwrite);
    if (stored) return true;
    const uint32_t reason = platform::lastError();
    platform::removeFile(temporary);
    platform::setLastError(reason == platform::alreadyExists || reason == platform::fileExists ? KeyStatus::exists
                                                                                               : reason);
    return false;
}

bool KeyFolder::load(TextView name, KeptKey& out) const {
    if (readFile(platform::Path::exactly(pathOf(name)), out)) return true;
    if (platform::lastError() == platform::fileNotFound || platform::lastError() == platform::pathNotFound)
        platform::setLastError(KeyStatus::badKeySet);
    return false;
}

bool KeyFolder::remove(TextView name) const { return platform::removeFile(platform::Path::exactly(pathOf(name))); }

std::vector<KeptKey> KeyFolder::all() const {
    std::vector<KeptKey> keys;
    platform::Directory folder;
    if (!folder.open(platform::Path::exactly(m_path))) return keys;
    while (folder.next()) {
        KeptKey key;
        const std::string path = m_path + '/' + std::string(folder.name());
        // Also a key whose file was given another name is reached by no name.
        if (readFile(platform::Path::exactly(path), key) && pathOf(key.name) == path) keys.push_back(std::move(key));
    }
    std::ranges::sort(keys, {}, [](const KeptKey& key) { return key.name.view(); });
    return keys;
}

}  // namespace quarvel
