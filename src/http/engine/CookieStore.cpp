#include "http/engine/CookieStore.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "io/FileChangeLock.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "text/UrlObject.h"
#include "xml/api/Xml.h"

namespace quarvel {
namespace {

constexpr std::pair<char, const char*> words[] = {
    {'*', "__ASTERISK__"}, {'|', "__VERTBAR__"}, {'%', "__PCT__"}, {'[', "__LBRACK__"}, {']', "__RBRACK__"}};

bool isTagChar(uint8_t c, bool first) {
    return isLetter(c) || c == '_' || (!first && (isDigit(c) || c == '-' || c == '.'));
}

// A cookie's name as an XML tag: characters that no tag can have become words, "__X3A__" where they have none.
StringBuffer tagOfName(const StringBuffer& name) {
    StringBuffer tag;
    for (char c : name.view()) {
        if (isTagChar(uint8_t(c), tag.isEmpty())) {
            tag.appendChar(uint8_t(c));
            continue;
        }
        auto word = std::find_if(std::begin(words), std::end(words), [c](auto& word) { return word.first == c; });
        if (word != std::end(words)) {
            tag.append(word->second);
        } else {
            tag.append("__X");
            tag.appendHexBytes(&c, 1, false);
            tag.append("__");
        }
    }
    return tag;
}

StringBuffer nameOfTag(std::string_view tag) {
    StringBuffer name;
    while (!tag.empty()) {
        auto word = std::find_if(std::begin(words), std::end(words),
                                 [tag](auto& word) { return tag.starts_with(word.second); });
        if (word != std::end(words)) {
            name.appendChar(uint8_t(word->first));
            tag.remove_prefix(std::string_view(word->second).size());
        } else if (tag.size() >= 7 && tag.starts_with("__X") && tag.substr(5, 2) == "__" &&
                   StringBuffer(tag.substr(3, 2)).isHexDigits()) {
            name.appendChar(uint8_t(StringBuffer::parseHexUInt32(tag.substr(3, 2))));
            tag.remove_prefix(7);
        } else {
            name.appendChar(uint8_t(tag[0]));
            tag.remove_prefix(1);
        }
    }
    return name;
}

// The key "domain,path,name" of a stored cookie.
bool splitKey(std::string_view key, std::string_view& domain, std::string_view& path) {
    const size_t first = key.find(','), last = key.rfind(',');
    if (first == key.npos || first == 0 || last == first || last + 1 == key.size()) return false;
    domain = key.substr(0, first);
    path = key.substr(first + 1, last - first - 1);
    return true;
}

// Servers write the path "/" of one cookie now and leave it out then, and likewise the dot before its domain.
bool removeSpellings(ClsXml& xml, const _qvCookie& cookie, const StringBuffer& kept) {
    const auto without = [](char c, std::string_view text) { return text.starts_with(c) ? text.substr(1) : text; };
    bool removed = false;
    for (const char* dot : {"", "."})
        for (const char* slash : {",", ",/"}) {
            StringBuffer key(dot);
            key.append3(without('.', cookie.domain.view()), slash, without('/', cookie.path.view()));
            key.append2(",", cookie.name);
            const auto element = key.equals(kept) ? nullptr : xml.getChildWithAttrUtf8("cookie", "key", key);
            if (element) element->RemoveFromTree();
            removed |= bool(element);
        }
    return removed;
}

void setAttribute(ClsXml& element, const char* name, TextView value) {
    value.empty() ? element.removeAttributeUtf8(name) : element.updateAttributeUtf8(name, value);
}

// Only its owner may read a file of credentials.
bool writeCookieFile(TextView path, TextView text, LogBase& log) {
    FileReplacement file;
    platform::FileStatus status;
    if (!file.begin(path, log)) return false;
    file.handle().file().setPermissions(0600);
    if (!file.handle().file().getStatus(status)) return false;
    status.mode = 0600;
    file.keep(status);
    return file.handle().writeBytes(text.data(), text.size(), log) && file.commit(log);
}

bool saveCookieFile(TextView path, ClsXml& xml, LogBase& log) {
    StringBuffer text;
    return xml.emitXmlSb(false, text, log) && writeCookieFile(path, text, log);
}

// Puts a cookie into its site's document, or takes out one that has expired. False: there was nothing to change.
bool putCookie(ClsXml& xml, const _qvCookie& cookie, LogBase& log) {
    constexpr int mostOfASite = 300;
    const bool expired = cookie.isExpired(log);
    if (expired) {
        log.LogInfo("Cookie is expired.  Not saving and will delete if already exists.");
        log.LogDataSb("expiration", cookie.expire);
    }
    StringBuffer key;
    key.append3(cookie.domain, ",", cookie.path);
    key.append2(",", cookie.name);
    const bool removed = removeSpellings(xml, cookie, expired ? StringBuffer() : key);
    if (expired) return removed;
    auto element = xml.getChildWithAttrUtf8("cookie", "key", key);
    if (!element) {
        while (xml.get_NumChildren() >= mostOfASite) xml.RemoveChildByIndex(0);  // the oldest
        element = xml.newChildUtf8("cookie", "");
        element->addAttributeUtf8("key", key);
    }
    element->updateAttributeIntUtf8("v", cookie.version, log);
    setAttribute(*element, "expire", cookie.expire);
    setAttribute(*element, "priority", cookie.priority);
    cookie.maxAge ? element->updateAttributeIntUtf8("maxAge", cookie.maxAge, log)
                  : element->removeAttributeUtf8("maxAge");
    setAttribute(*element, "secure", cookie.secure ? "yes" : "");
    setAttribute(*element, "discard", cookie.discard ? "yes" : "");
    element->removeAllChildrenQuiet();
    element->newChildAtUtf8(-1, tagOfName(cookie.name), cookie.value);
    return true;
}

constexpr const char* byteOrderMark = "\xEF\xBB\xBF";

bool nameOrFail(TextView domain, StringBuffer& name, LogBase& log) {
    if (!CookieMgr::getCookieFilename(domain, name)) {
        log.LogData("BaseDomain", domain);
        return fail(log, "Failed to get cookie filename.");
    }
    log.LogDataSb("cookieFilename", name);
    return true;
}

QuarvelCritSec& fileLock() {
    static auto& lock = *new QuarvelCritSec;
    return lock;
}

}  // namespace

bool MemoryCookies::lookup(TextView name, StringBuffer& xml) const {
    CritSecExitor lock(this);
    return m_texts.lookupString(name, xml);
}

void MemoryCookies::store(TextView name, TextView xml) {
    CritSecExitor lock(this);
    m_texts.insertString(name, xml);
}

void MemoryCookies::clear() {
    CritSecExitor lock(this);
    m_texts.removeAll();
}

bool CookieMgr::isInMemory(TextView cookieDir) {
    return cookieDir.empty() || StringBuffer(cookieDir).equalsNoCase("memory");
}

bool CookieMgr::getCookieFilename(TextView domain, StringBuffer& out) {
    StringBuffer host(domain);
    normalizeCookieDomain(host);
    if (host.beginsWith(".")) host.removeChunk(0, 1);
    QuarvelUrl::getBaseDomain(host, out);
    if (out.isEmpty() || out.containsAnyOf("/\\")) return false;
    out.replaceChar('.', '_');
    return out.append(".xml");
}

bool CookieMgr::getCookieFilePath(TextView cookieDir, TextView domain, StringBuffer& out) {
    StringBuffer name;
    if (!getCookieFilename(domain, name)) return false;
    out.setString(cookieDir);
    if (!out.endsWith("/") && !out.endsWith("\\")) out.appendChar('/');
    return out.append(name);
}

bool CookieMgr::GetDomainCookiesXml(TextView cookieDir, MemoryCookies* memory, TextView domain, ClsXml& out,
                                    LogBase& log) {
    LogContextExitor context(log, "GetDomainCookiesXml");
    log.LogData("CookieDir", cookieDir);
    log.LogData("Domain", domain);
    StringBuffer name, text;
    if (!getCookieFilename(domain, name)) {
        log.LogData("BaseDomain", domain);
        return fail(log, "Failed to get cookie filename.");
    }
    if (memory && isInMemory(cookieDir)) {
        log.LogDataSb("HashKey", name);
        if (memory->lookup(name, text)) return out.loadXmlSb(text, true, log);
        log.LogInfo("No cookies exist yet.");
        return false;
    }
    StringBuffer path;
    getCookieFilePath(cookieDir, domain, path);
    if (!FileSys::fileExists(path, nullptr, log)) {
        log.LogInfo("Cookie file does not yet exist. (this is not an error)");
        log.LogDataSb("CookieFilename", path);
        return false;
    }
    if (out.loadXmlFileUtf8(path, true, log)) return true;
    log.LogDataSb("CookieFilename", path);
    return fail(log, "Failed to load cookie jar XML.");
}

bool CookieMgr::getCookieText(TextView cookieDir, const MemoryCookies& memory, TextView domain, StringBuffer& out,
                              LogBase& log) {
    StringBuffer name, path;
    if (!nameOrFail(domain, name, log)) return false;
    if (isInMemory(cookieDir)) return memory.lookup(name, out);
    getCookieFilePath(cookieDir, domain, path);
    DataBuffer bytes;
    if (!bytes.loadFileUtf8(path, log)) return false;
    out.setString(bytes.text().substr(bytes.beginsWith(byteOrderMark, 3) ? 3 : 0));
    return true;
}

bool CookieMgr::setCookieText(TextView cookieDir, MemoryCookies& memory, TextView domain, TextView text, LogBase& log) {
    StringBuffer name, path, marked(byteOrderMark);
    if (!nameOrFail(domain, name, log)) return false;
    if (isInMemory(cookieDir)) {
        memory.store(name, text);
        return true;
    }
    getCookieFilePath(cookieDir, domain, path);
    marked.append(text);
    CritSecExitor lock(fileLock());
    FileChangeLock others;
    return others.take(path, log) && writeCookieFile(path, marked, log);
}

std::optional<_qvCookieJar> CookieMgr::loadCookieJar(TextView cookieDir, MemoryCookies* memory, TextView domain,
                                                     TextView path, LogBase& log) {
    LogContextExitor context(log, "loadCookieJar");
    log.LogData("Path", path);
    auto xml = ClsXml::createNewCls();
    if (!GetDomainCookiesXml(cookieDir, memory, domain, *xml, log)) return {};
    if (xml->get_NumChildren() == 0) log.LogInfo("Cookie XML is empty");
    _qvCookieJar jar;
    for (int i = 0; i < xml->get_NumChildren(); ++i) {
        auto element = xml->getChildUtf8(i);
        StringBuffer key;
        std::string_view cookieDomain, cookiePath;
        element->getAttrValueUtf8("key", key);
        if (!splitKey(key.view(), cookieDomain, cookiePath)) continue;
        _qvCookie cookie;
        cookie.setDomain(cookieDomain);
        cookie.path.setString(cookiePath);
        element->getAttrValueUtf8("expire", cookie.expire);
        element->getAttrValueUtf8("priority", cookie.priority);
        cookie.version = element->getAttrValueIntUtf8("v");
        cookie.maxAge = element->getAttrValueIntUtf8("maxAge");
        cookie.secure = element->hasAttrWithValueUtf8("secure", "yes");
        cookie.discard = element->hasAttrWithValueUtf8("discard", "yes");
        if (cookie.isExpired(log)) {
            LogContextExitor expired(log, "expiredCookie");
            log.LogDataSb("key", key);
            log.LogDataSb("expiration", cookie.expire);
            continue;
        }
        if (element->get_NumChildren() == 0) continue;
        auto pair = element->getChildUtf8(0);
        cookie.name = nameOfTag(pair->getTagPtr());
        pair->getContentSb(cookie.value);
        jar.cookies.push_back(std::move(cookie));
    }
    if (jar.cookies.empty()) return {};
    // Of two with one name, that of the folder itself counts (RFC 6265, 5.4). No path is as good as "/".
    const auto depth = [](auto& cookie) { return std::max<size_t>(cookie.path.getSize(), 1); };
    std::stable_sort(jar.cookies.begin(), jar.cookies.end(), [&](auto& a, auto& b) { return depth(a) > depth(b); });
    return jar;
}

bool CookieMgr::saveCookies(TextView cookieDir, MemoryCookies* memory, TextView host,
                            std::span<const _qvCookie> cookies, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "saveCookie");
    log.LogData("CookieDir", cookieDir);
    log.LogData("Domain", host);
    const bool inMemory = memory && isInMemory(cookieDir);
    StringBuffer name, path;
    if (!getCookieFilename(host, name)) {
        log.LogData(inMemory ? "BaseDomain" : "CookieDomain", host);
        return fail(log, inMemory ? "Failed to get cookie hashkey." : "Failed to get cookie filename.");
    }
    if (!inMemory) getCookieFilePath(cookieDir, host, path);

    // Reading, changing and writing are one step for every other thread and process.
    CritSecExitor lock(inMemory ? static_cast<const QuarvelCritSec*>(memory) : &fileLock());
    FileChangeLock others;
    if (!inMemory && !others.take(path, log)) return false;
    auto xml = ClsXml::createNewCls();
    StringBuffer text;
    const bool exists = inMemory ? memory->lookup(name, text) && xml->loadXmlSb(text, true, log)
                                 : FileSys::fileExists(path, nullptr, log) && xml->loadXmlFileUtf8(path, true, log);
    if (!exists) {
        xml = ClsXml::createNewCls();
        xml->setTagUtf8("cookies");
    }
    bool changed = false;
    for (const _qvCookie& cookie : cookies) {
        cookie.reportSavingCookie(cookieDir, monitor);
        changed |= putCookie(*xml, cookie, log);
    }
    if (!changed) return true;
    if (inMemory) {
        xml->put_EmitXmlDecl(false);
        text.clear();
        xml->emitXmlSb(true, text, log);
        memory->store(name, text);
        return true;
    }
    if (saveCookieFile(path, *xml, log)) return true;
    log.LogDataSb("CookieFilename", path);
    return fail(log, "Failed to save cookie jar XML");
}

}  // namespace quarvel
