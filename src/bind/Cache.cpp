#include "http/api/Cache.h"

#include "api/DateTime.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCache::get_LastEtagFetched>("LastEtagFetched"),
    property<&ClsCache::get_LastExpirationFetchedStr>("LastExpirationFetchedStr"),
    property<&ClsCache::get_LastHitExpired>("LastHitExpired"),
    property<&ClsCache::get_LastKeyFetched>("LastKeyFetched"),
    property<&ClsCache::get_Level, &ClsCache::put_Level>("Level"),
    property<&ClsCache::get_NumRoots>("NumRoots"),
    method<&ClsCache::AddRoot>("AddRoot"),
    method<&ClsCache::DeleteAll>("DeleteAll"),
    method<&ClsCache::DeleteAllExpired>("DeleteAllExpired"),
    method<&ClsCache::DeleteFromCache>("DeleteFromCache"),
    method<&ClsCache::DeleteOlderDt>("DeleteOlderDt", succeedsUnlessNegative),
    method<&ClsCache::DeleteOlderStr>("DeleteOlderStr", succeedsUnlessNegative),
    method<&ClsCache::FetchFromCache>("FetchFromCache"),
    method<&ClsCache::FetchText>("FetchText"),
    method<&ClsCache::GetEtag>("GetEtag"),
    method<&ClsCache::GetExpirationDt>("GetExpirationDt"),
    method<&ClsCache::GetExpirationStr>("GetExpirationStr"),
    method<&ClsCache::GetFilename>("GetFilename"),
    method<&ClsCache::GetRoot>("GetRoot"),
    method<&ClsCache::IsCached>("IsCached"),
    method<&ClsCache::SaveTextDt>("SaveTextDt"),
    method<&ClsCache::SaveTextNoExpire>("SaveTextNoExpire"),
    method<&ClsCache::SaveTextStr>("SaveTextStr"),
    method<&ClsCache::SaveToCacheDt>("SaveToCacheDt"),
    method<&ClsCache::SaveToCacheNoExpire>("SaveToCacheNoExpire"),
    method<&ClsCache::SaveToCacheStr>("SaveToCacheStr"),
    method<&ClsCache::UpdateExpirationDt>("UpdateExpirationDt"),
    method<&ClsCache::UpdateExpirationStr>("UpdateExpirationStr"),
};

extern constinit const ClassBinding cacheBinding = classBinding<ClsCache>("Cache", members);

}  // namespace quarvel
