#pragma once

#include "core/ClsBase.h"
#include "http/engine/DiskCache.h"

namespace quarvel {

class ClsDateTime;

// Items that are kept on disk under a key, for as long as they are fresh. Http stores pages in the same way.
class ClsCache final : public ClsBase {
public:
    int get_Level() const { return m_cache->getLevel(); }
    void put_Level(int level) { m_cache->setLevel(level); }
    int get_NumRoots() const { return m_cache->getNumRoots(); }

    // Of the last item that was fetched
    void get_LastEtagFetched(XString& out) const;
    void get_LastExpirationFetchedStr(XString& out) const;
    bool get_LastHitExpired() const;
    void get_LastKeyFetched(XString& out) const;

    void AddRoot(const XString& path);
    bool GetRoot(int index, XString& out);
    bool GetFilename(const XString& key, XString& out);
    bool IsCached(const XString& key);

    bool FetchFromCache(const XString& key, DataBuffer& out);
    bool FetchText(const XString& key, XString& out);
    bool GetEtag(const XString& key, XString& out);
    Ref<ClsDateTime> GetExpirationDt(const XString& key);
    bool GetExpirationStr(const XString& key, XString& out);

    bool SaveToCacheDt(const XString& key, ClsDateTime& expires, const XString& etag, const DataBuffer& bytes);
    bool SaveToCacheNoExpire(const XString& key, const XString& etag, const DataBuffer& bytes);
    bool SaveToCacheStr(const XString& key, const XString& expires, const XString& etag, const DataBuffer& bytes);
    bool SaveTextDt(const XString& key, ClsDateTime& expires, const XString& etag, const XString& text);
    bool SaveTextNoExpire(const XString& key, const XString& etag, const XString& text);
    bool SaveTextStr(const XString& key, const XString& expires, const XString& etag, const XString& text);
    bool UpdateExpirationDt(const XString& key, ClsDateTime& expires);
    bool UpdateExpirationStr(const XString& key, const XString& expires);

    bool DeleteFromCache(const XString& key);
    int DeleteAll();
    int DeleteAllExpired();
    int DeleteOlderDt(ClsDateTime& date);
    int DeleteOlderStr(const XString& date);

private:
    struct Fetched {
        XString key, etag;
        double expires = 0;
    };
    bool fetch(const XString& key, DiskCache::Item& item, LogBase& log);

    Ref<DiskCache> m_cache = makeRef<DiskCache>();
    Guarded<Fetched> m_last;
};

}  // namespace quarvel
