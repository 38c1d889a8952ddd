#include "tokens/providers/NcryptApi.h"

#include "core/StringBuffer.h"

namespace quarvel {

NcryptApi& NcryptApi::ofProcess() {
    static NcryptApi api;
    return api;
}

bool NcryptApi::load(LogBase& log) {
    if (m_state == unknown) {
        std::lock_guard lock(m_lock);
        if (m_state == unknown) m_state = findAll(log) ? complete : incomplete;
    }
    return m_state == complete;
}

void NcryptApi::forget() { m_state = unknown; }

bool NcryptApi::findAll(LogBase& log) {
    const auto find = [&](auto*& function, const char* name) {
        function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(findKeyStorageFunction(name));
        if (function) return true;
        StringBuffer text;
        text.append2(name, " function not found.");
        return fail(log, text);
    };
    NcryptFunctions& all = m_functions;
    return find(all.decrypt, "NCryptDecrypt") && find(all.openKey, "NCryptOpenKey") &&
           find(all.importKey, "NCryptImportKey") && find(all.createPersistedKey, "NCryptCreatePersistedKey") &&
           find(all.finalizeKey, "NCryptFinalizeKey") && find(all.exportKey, "NCryptExportKey") &&
           find(all.enumKeys, "NCryptEnumKeys") && find(all.freeBuffer, "NCryptFreeBuffer") &&
           find(all.enumStorageProviders, "NCryptEnumStorageProviders") &&
           find(all.openStorageProvider, "NCryptOpenStorageProvider") && find(all.signHash, "NCryptSignHash") &&
           find(all.freeObject, "NCryptFreeObject") && find(all.setProperty, "NCryptSetProperty") &&
           find(all.getProperty, "NCryptGetProperty");
}

}  // namespace quarvel
