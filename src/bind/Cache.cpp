#include "http/api/Cache.h"

#include "api/DateTime.h"
#include "bind/binding.h"

namespace quarvel {

// Keeps texts and bytes in files by a key, such as a URL, until they expire: AddRoot, then SaveTextStr and FetchText.
// Http has a cache of its own kind by AddCacheRoot.
static constexpr Member members[] = {
    // Of the last item fetched: a mark of its version, as a web server gives it.
    property<&ClsCache::get_LastEtagFetched>("LastEtagFetched"),
    // Of the last item fetched, as in "Thu, 02 Sep 2021 13:15:00 +0200". Empty: it never expires.
    property<&ClsCache::get_LastExpirationFetchedStr>("LastExpirationFetchedStr"),
    // Items are given after their time, too. This says so.
    property<&ClsCache::get_LastHitExpired>("LastHitExpired"),
    // Empty: the last fetch found nothing.
    property<&ClsCache::get_LastKeyFetched>("LastKeyFetched"),
    // 0 to 2: folders within folders, for caches of many thousands of items. Items that were saved with another level
    // are not found.
    property<&ClsCache::get_Level, &ClsCache::put_Level>("Level"),
    property<&ClsCache::get_NumRoots>("NumRoots"),
    // A folder. Several share the load, as on several disks; with others, or in another order, items are not found.
    method<&ClsCache::AddRoot>("AddRoot"),
    // Gives how many it has deleted.
    method<&ClsCache::DeleteAll>("DeleteAll"),
    // Gives how many it has deleted.
    method<&ClsCache::DeleteAllExpired>("DeleteAllExpired"),
    // True when there was no such item, too.
    method<&ClsCache::DeleteFromCache>("DeleteFromCache"),
    // Deletes what was saved before a time, and gives how many those were. -1: it failed.
    method<&ClsCache::DeleteOlderDt>("DeleteOlderDt", succeedsUnlessNegative),
    // As DeleteOlderDt, with a time as in "Thu, 02 Sep 2021 13:15:00 GMT".
    method<&ClsCache::DeleteOlderStr>("DeleteOlderStr", succeedsUnlessNegative),
    // Also what has expired: LastHitExpired. When there is no such item, LastMethodSuccess is false.
    method<&ClsCache::FetchFromCache>("FetchFromCache"),
    // Also what has expired: LastHitExpired. null: there is no such item.
    method<&ClsCache::FetchText>("FetchText"),
    method<&ClsCache::GetEtag>("GetEtag"),
    // null: it never expires, or there is no such item.
    method<&ClsCache::GetExpirationDt>("GetExpirationDt"),
    // As in "Thu, 02 Sep 2021 13:15:00 +0200". Empty: it never expires. null: there is no such item.
    method<&ClsCache::GetExpirationStr>("GetExpirationStr"),
    // Where an item of that key is kept, whether it is there or not.
    method<&ClsCache::GetFilename>("GetFilename"),
    // The first folder is 0.
    method<&ClsCache::GetRoot>("GetRoot"),
    // Also true for what has expired.
    method<&ClsCache::IsCached>("IsCached"),
    // etag is a mark of the version, and may be empty.
    method<&ClsCache::SaveTextDt>("SaveTextDt"),
    // etag is a mark of the version, and may be empty.
    method<&ClsCache::SaveTextNoExpire>("SaveTextNoExpire"),
    // expires is as in "Thu, 02 Sep 2021 13:15:00 GMT"; etag is a mark of the version, and may be empty.
    method<&ClsCache::SaveTextStr>("SaveTextStr"),
    // etag is a mark of the version, and may be empty.
    method<&ClsCache::SaveToCacheDt>("SaveToCacheDt"),
    // etag is a mark of the version, and may be empty.
    method<&ClsCache::SaveToCacheNoExpire>("SaveToCacheNoExpire"),
    // expires is as in "Thu, 02 Sep 2021 13:15:00 GMT"; etag is a mark of the version, and may be empty.
    method<&ClsCache::SaveToCacheStr>("SaveToCacheStr"),
    method<&ClsCache::UpdateExpirationDt>("UpdateExpirationDt"),
    // expires is as in "Thu, 02 Sep 2021 13:15:00 GMT".
    method<&ClsCache::UpdateExpirationStr>("UpdateExpirationStr"),
};

extern constinit const ClassBinding cacheBinding = classBinding<ClsCache>("Cache", members);

}  // namespace quarvel
