#include "http/api/Cache.h"

#include "api/DateTime.h"
#include "core/MethodFrame.h"
#include "io/DateParser.h"

namespace quarvel {
namespace {

std::span<const uint8_t> bytesOf(const XString& text) {
    return {reinterpret_cast<const uint8_t*>(text.getUtf8()), text.getSizeUtf8()};
}

bool readDate(const XString& text, QuarvelSysTime& out, LogBase& log) {
    if (_qvDateParser::parseRfc822Date(text, out, log)) return true;
    log.LogDataX("dateTime", text);
    return fail(log, "Not a date in the form of RFC 822.");
}

// An item that never expires has no date.
void expiryText(double expires, XString& out) {
    QuarvelSysTime date;
    out.clear();
    if (expires > 0 && date.setFromOleDate(true, expires)) date.getRfc822StringX(out);
}

}  // namespace

void ClsCache::get_LastEtagFetched(XString& out) const {
    m_last.read([&](const Fetched& last) { out = last.etag; });
}

void ClsCache::get_LastExpirationFetchedStr(XString& out) const {
    expiryText(m_last.read([](const Fetched& last) { return last.expires; }), out);
}

bool ClsCache::get_LastHitExpired() const {
    return DiskCache::isPast(m_last.read([](const Fetched& last) { return last.expires; }));
}

void ClsCache::get_LastKeyFetched(XString& out) const {
    m_last.read([&](const Fetched& last) { out = last.key; });
}

void ClsCache::AddRoot(const XString& path) {
    MethodFrame frame(*this, "AddRoot");
    frame.log().LogDataX("path", path);
    m_cache->addRoot(path);
}

bool ClsCache::GetRoot(int index, XString& out) {
    MethodFrame frame(*this, "GetRoot");
    return m_cache->getRoot(index, out.getUtf8SbRw(), frame.log());
}

bool ClsCache::GetFilename(const XString& key, XString& out) {
    MethodFrame frame(*this, "GetFilename");
    return m_cache->getCacheFilePath(key, out.getUtf8SbRw(), frame.log());
}

bool ClsCache::IsCached(const XString& key) {
    MethodFrame frame(*this, "IsCached");
    return m_cache->isCached(key, frame.log());
}

bool ClsCache::fetch(const XString& key, DiskCache::Item& item, LogBase& log) {
    const bool found = m_cache->readCacheFile(key, item, log);
    m_last.change([&](Fetched& last) {
        last = Fetched();
        if (found) last = {key, XString(item.etag), item.expires};
    });
    return found;
}

bool ClsCache::FetchFromCache(const XString& key, DataBuffer& out) {
    MethodFrame frame(*this, "FetchFromCache");
    DiskCache::Item item;
    const bool found = fetch(key, item, frame.log());
    out.takeDb(item.bytes);
    return frame.finish(found);
}

bool ClsCache::FetchText(const XString& key, XString& out) {
    MethodFrame frame(*this, "FetchText");
    DiskCache::Item item;
    const bool found = fetch(key, item, frame.log());
    out.takeUtf8Db(item.bytes);
    return frame.finish(found);
}

bool ClsCache::GetEtag(const XString& key, XString& out) {
    MethodFrame frame(*this, "GetEtag");
    DiskCache::Item item;
    const bool found = m_cache->readCacheHeader(key, DiskCache::HeaderPart::etag, item, frame.log());
    out.setFromUtf8(item.etag);
    return frame.finish(found);
}

Ref<ClsDateTime> ClsCache::GetExpirationDt(const XString& key) {
    MethodFrame frame(*this, "GetExpirationDt");
    DiskCache::Item item;
    QuarvelSysTime date;
    const bool found = m_cache->readCacheHeader(key, DiskCache::HeaderPart::expiry, item, frame.log());
    if (found && item.expires == 0) frame.log().LogInfo("The item never expires.");
    if (!frame.finish(found && item.expires > 0 && date.setFromOleDate(true, item.expires))) return nullptr;
    auto result = makeRef<ClsDateTime>();
    result->setFromSysTime(date);
    return result;
}

bool ClsCache::GetExpirationStr(const XString& key, XString& out) {
    MethodFrame frame(*this, "GetExpirationStr");
    DiskCache::Item item;
    const bool found = m_cache->readCacheHeader(key, DiskCache::HeaderPart::expiry, item, frame.log());
    expiryText(item.expires, out);
    return frame.finish(found);
}

bool ClsCache::SaveToCacheDt(const XString& key, ClsDateTime& expires, const XString& etag, const DataBuffer& bytes) {
    MethodFrame frame(*this, "SaveToCacheDt");
    const double expiry = DiskCache::expiryOf(expires.getSysTime());
    return frame.finish(m_cache->saveToCache(key, expiry, etag, bytes.bytes(), frame.log()));
}

bool ClsCache::SaveToCacheNoExpire(const XString& key, const XString& etag, const DataBuffer& bytes) {
    MethodFrame frame(*this, "SaveToCacheNoExpire");
    return frame.finish(m_cache->saveToCache(key, 0, etag, bytes.bytes(), frame.log()));
}

bool ClsCache::SaveToCacheStr(const XString& key, const XString& expires, const XString& etag,
                              const DataBuffer& bytes) {
    MethodFrame frame(*this, "SaveToCacheStr");
    QuarvelSysTime date;
    return frame.finish(readDate(expires, date, frame.log()) &&
                        m_cache->saveToCache(key, DiskCache::expiryOf(date), etag, bytes.bytes(), frame.log()));
}

bool ClsCache::SaveTextDt(const XString& key, ClsDateTime& expires, const XString& etag, const XString& text) {
    MethodFrame frame(*this, "SaveTextDt");
    const double expiry = DiskCache::expiryOf(expires.getSysTime());
    return frame.finish(m_cache->saveToCache(key, expiry, etag, bytesOf(text), frame.log()));
}

bool ClsCache::SaveTextNoExpire(const XString& key, const XString& etag, const XString& text) {
    MethodFrame frame(*this, "SaveTextNoExpire");
    return frame.finish(m_cache->saveToCache(key, 0, etag, bytesOf(text), frame.log()));
}

bool ClsCache::SaveTextStr(const XString& key, const XString& expires, const XString& etag, const XString& text) {
    MethodFrame frame(*this, "SaveTextStr");
    QuarvelSysTime date;
    return frame.finish(readDate(expires, date, frame.log()) &&
                        m_cache->saveToCache(key, DiskCache::expiryOf(date), etag, bytesOf(text), frame.log()));
}

bool ClsCache::UpdateExpirationDt(const XString& key, ClsDateTime& expires) {
    MethodFrame frame(*this, "UpdateExpirationDt");
    const double expiry = DiskCache::expiryOf(expires.getSysTime());
    return frame.finish(m_cache->updateCacheFileExpiration(key, expiry, frame.log()));
}

bool ClsCache::UpdateExpirationStr(const XString& key, const XString& expires) {
    MethodFrame frame(*this, "UpdateExpirationStr");
    QuarvelSysTime date;
    return frame.finish(readDate(expires, date, frame.log()) &&
                        m_cache->updateCacheFileExpiration(key, DiskCache::expiryOf(date), frame.log()));
}

bool ClsCache::DeleteFromCache(const XString& key) {
    MethodFrame frame(*this, "DeleteFromCache");
    frame.log().LogDataX("key", key);
    return frame.finish(m_cache->deleteItem(key, frame.log()));
}

int ClsCache::DeleteAll() {
    MethodFrame frame(*this, "DeleteAll");
    return m_cache->deleteAll(frame.log());
}

int ClsCache::DeleteAllExpired() {
    MethodFrame frame(*this, "DeleteAllExpired");
    return m_cache->deleteAllExpired(frame.log());
}

int ClsCache::DeleteOlderDt(ClsDateTime& date) {
    MethodFrame frame(*this, "DeleteOlderDt");
    return m_cache->deleteOlder(date.getSysTime(), frame.log());
}

int ClsCache::DeleteOlderStr(const XString& date) {
    MethodFrame frame(*this, "DeleteOlderStr");
    QuarvelSysTime than;
    return readDate(date, than, frame.log()) ? m_cache->deleteOlder(than, frame.log()) : -1;
}

}  // namespace quarvel
