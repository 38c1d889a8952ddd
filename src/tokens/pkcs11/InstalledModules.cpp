#include <algorithm>

#include "json/api/JsonObject.h"
#include "platform/Directory.h"
#include "platform/FileSystem.h"
#include "tokens/pkcs11/Pkcs11Report.h"

namespace quarvel {

namespace {

struct Candidate {
    std::string description, path;
};

// Packages register their modules here: "module: name.so" stands in a file of its own for each.
constexpr const char* registries[] = {"/usr/share/p11-kit/modules", "/etc/pkcs11/modules"};
constexpr const char* registeredModules = "/usr/lib/x86_64-linux-gnu/pkcs11/";

constexpr struct {
    const char *description, *path;
} wellKnown[] = {
    {"OpenSC", "/usr/lib/x86_64-linux-gnu/opensc-pkcs11.so"},
    {"SoftHSM", "/usr/lib/softhsm/libsofthsm2.so"},
    {"YubiKey PIV", "/usr/lib/x86_64-linux-gnu/libykcs11.so.2"},
    {"CACKey", "/usr/lib/x86_64-linux-gnu/libcackey.so"},
    {"TPM 2.0", "/usr/lib/x86_64-linux-gnu/libtpm2_pkcs11.so.1"},
    {"Belgian eID", "/usr/lib/x86_64-linux-gnu/libbeidpkcs11.so.0"},
    {"Portuguese eID", "/usr/local/lib/libpteidpkcs11.so"},
    {"SafeNet eToken", "/usr/lib/libeToken.so"},
    {"IDPrime", "/usr/lib/libIDPrimePKCS11.so"},
    {"ePass2003", "/usr/lib/libcastle.so.1.0.0"},
    {"Bit4id", "/usr/lib/libbit4xpki.so"},
    {"openCryptoki", "/usr/lib/opencryptoki/libopencryptoki.so"},
};

std::string moduleIn(const std::string& path) {
    DataBuffer file;
    LogNull quiet;
    if (!file.loadFileUtf8(path, quiet)) return {};
    constexpr std::string_view key = "module:";
    std::string_view rest = file.text();
    while (!rest.empty()) {
        std::string_view line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        if (!line.starts_with(key)) continue;
        XString name(line.substr(key.size()));
        name.trim2();
        if (name.isEmpty()) return {};
        return (name.view()[0] == '/' ? "" : registeredModules) + std::string(name.view());
    }
    return {};
}

std::vector<Candidate> candidates() {
    std::vector<Candidate> found;
    constexpr std::string_view ending = ".module";
    for (const char* registry : registries) {
        platform::Directory directory;
        if (!directory.open(registry)) continue;
        while (directory.next()) {
            const std::string name(directory.name());
            if (!name.ends_with(ending)) continue;
            std::string path = moduleIn(std::string(registry) + '/' + name);
            if (!path.empty()) found.push_back({name.substr(0, name.size() - ending.size()), std::move(path)});
        }
    }
    for (const auto& known : wellKnown) found.push_back({known.description, known.path});
    return found;
}

}  // namespace

void reportInstalledModules(ClsJsonObject& json, LogBase& log) {
    LogContextExitor context(log, "scan");
    std::vector<std::string> usable;  // the files behind all links: one module often has several names
    for (const Candidate& candidate : candidates()) {
        std::string file;
        platform::FileStatus status;
        if (!platform::getStatus(candidate.path, status) || !platform::resolveLinks(candidate.path, file)) continue;
        if (std::find(usable.begin(), usable.end(), file) != usable.end()) continue;
        LogContextExitor moduleContext(log, "checkModule");
        log.LogData("descrip", candidate.description);
        log.LogData("dllName", candidate.path);
        const auto module = Pkcs11Module::load(XString(candidate.path), log);
        if (!module || !module->initialize(log)) {
            log.LogInfo("Unavailable");
            continue;
        }
        log.LogInfo("Available");
        json.put_I(int(usable.size()));
        json.updateString("pkcs11[i].descrip", candidate.description, log);
        json.updateString("pkcs11[i].dll", candidate.path, log);
        usable.push_back(std::move(file));
    }
}

}  // namespace quarvel
