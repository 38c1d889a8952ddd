#include "archive/zip/ZipSystem.h"

#include <algorithm>

#include "core/HeapTally.h"
#include "crypto/random/Random.h"
#include "text/CharsetNames.h"

namespace quarvel {

int ZipSettings::passwordCodePage() const {
    const int codePage = charsetNameToCodePageStr(pwdProtCharset);
    return codePage ? codePage : codepage::ansi;
}

std::string ZipSettings::extensionKey(TextView extension) {
    XString key(extension);
    key.trim2();
    key.removeCharOccurances('.');
    key.toLowerCase();
    return std::string(key.view());
}

XBurnAfterUsing ZipSystem::password(qvSecureString Passwords::*which) const {
    return m_passwords.change([&](Passwords& passwords) {
        LogNull quiet;
        XBurnAfterUsing text;
        (passwords.*which).getSecString(passwords.key, text, quiet);
        return text;
    });
}

void ZipSystem::setPassword(qvSecureString Passwords::*which, const XString& text) {
    m_passwords.change([&](Passwords& passwords) {
        LogNull quiet;
        (passwords.*which).setSecString(passwords.key, text, quiet);
    });
}

ZipEntryBase* ZipSystem::entryAt(int index) const {
    CritSecExitor lock(*this);
    return index >= 0 && size_t(index) < m_entries.size() ? m_entries[size_t(index)].get() : nullptr;
}

// Entries stand in the order in which they got their ids. These may begin again at 1, so that only their distance from
// the first one counts.
size_t ZipSystem::placeOf(uint32_t id) const {
    if (m_entries.empty() || id == 0) return m_entries.size();
    const uint32_t first = m_entries.front()->m_id;
    const auto found =
        std::ranges::lower_bound(m_entries, id - first, {}, [&](const auto& entry) { return entry->m_id - first; });
    return found != m_entries.end() && (*found)->m_id == id ? size_t(found - m_entries.begin()) : m_entries.size();
}

ZipEntryBase* ZipSystem::getEntryById(uint32_t id) const {
    CritSecExitor lock(*this);
    return entryAt(int(placeOf(id)));
}

ZipEntryBase* ZipSystem::getNextEntry(uint32_t id) const {
    CritSecExitor lock(*this);
    return id == 0 ? entryAt(0) : entryAt(int(placeOf(id)) + 1);
}

ZipEntryBase& ZipSystem::appendEntry(std::unique_ptr<ZipEntryBase> entry) {
    CritSecExitor lock(*this);
    entry->m_id = nextUniqueId();
    m_numDirectories += entry->isDirectory();
    m_entries.push_back(std::move(entry));
    ++m_numEntries;
    if (m_names) m_names->add(*m_entries.back());
    return *m_entries.back();
}

bool ZipSystem::deleteEntry(uint32_t id) {
    CritSecExitor lock(*this);
    const size_t place = placeOf(id);
    if (place == m_entries.size()) return false;
    if (m_names) m_names->remove(*m_entries[place]);
    m_numDirectories -= m_entries[place]->isDirectory();
    --m_numEntries;
    m_entries.erase(m_entries.begin() + ptrdiff_t(place));
    return true;
}

bool ZipSystem::replaceEntry(uint32_t id, std::unique_ptr<ZipEntryBase> by) {
    CritSecExitor lock(*this);
    const size_t place = placeOf(id);
    if (place == m_entries.size()) return false;
    by->takeStateOf(*m_entries[place]);
    m_numDirectories += by->isDirectory() - m_entries[place]->isDirectory();
    m_entries[place] = std::move(by);
    return true;
}

void ZipSystem::clearZipSystem() {
    CritSecExitor lock(*this);
    m_names.reset();
    m_entries.clear();
    m_numEntries = m_numDirectories = 0;
}

size_t ZipSystem::getHeapSize() const {
    CritSecExitor lock(*this);
    return sampledHeapSize(m_entries.size(), [&](size_t i) { return m_entries[i]->getHeapSize(); });
}

void ZipSystem::detectEncryption(LogBase& log) {
    CritSecExitor lock(*this);
    int encryption = ZipSettings::none;
    const auto file = std::ranges::find_if(m_entries, [](const auto& entry) { return !entry->isDirectory(); });
    if (file != m_entries.end()) {
        if ((*file)->isAesEncrypted()) encryption = ZipSettings::aes;
        if ((*file)->isZipCryptoEncrypted()) encryption = ZipSettings::traditional;
        if (log.isVerbose())
            log.LogInfo(encryption == ZipSettings::aes           ? "This zip is AES encrypted."
                        : encryption == ZipSettings::traditional ? "This zip is password protected."
                                                                 : "The 1st non-directory entry in this zip is not "
                                                                   "encrypted.");
    }
    settings.change([&](ZipSettings& settings) { settings.encryption = encryption; });
}

// Names

std::string ZipSystem::nameKey(const StringBuffer& name, bool caseSensitive) {
    XString key(name);
    if (!caseSensitive) key.toLowerCase();
    std::string text(key.view());
    while (text.ends_with('/')) text.pop_back();
    return text;
}

void ZipSystem::Names::add(const ZipEntryBase& entry) {
    keys.emplace(nameKey(entry.getFileName(), caseSensitive), entry.id());
}

void ZipSystem::Names::remove(const ZipEntryBase& entry) {
    keys.erase({nameKey(entry.getFileName(), caseSensitive), entry.id()});
}

ZipEntryBase* ZipSystem::findEntryByName(TextView name) const {
    CritSecExitor lock(*this);
    const auto [caseSensitive, oemCodePage] =
        settings.read([](auto& settings) { return std::pair(settings.caseSensitive, settings.oemCodePage); });
    if (!m_names || m_names->caseSensitive != caseSensitive || m_names->oemCodePage != oemCodePage) {
        m_names = std::make_unique<Names>(Names{caseSensitive, oemCodePage, {}});
        for (const auto& entry : m_entries) m_names->add(*entry);
    }
    const std::string key = nameKey(ZipEntryBase::sanitizedName(name), caseSensitive);
    const auto found = m_names->keys.lower_bound({key, 0});
    return found != m_names->keys.end() && found->first == key ? getEntryById(found->second) : nullptr;
}

}  // namespace quarvel
