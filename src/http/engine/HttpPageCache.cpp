#include "http/engine/HttpPageCache.h"

#include <algorithm>
#include <charconv>

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpResult.h"
#include "io/DateParser.h"
#include "text/CharsetNames.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

// The seconds of "max-age" in a Cache-Control list; 0 without it.
int64_t maxAgeOf(const HttpResponseHeader& header) {
    StringBuffer control;
    header.getField("Cache-Control", control);
    control.removeWhitespace();
    control.toLowerCase();
    const size_t at = ("," + std::string(control.view())).find(",max-age=");
    if (at == std::string::npos) return 0;
    int64_t seconds = 0;
    const char* start = control.getString() + at + 8;
    std::from_chars(start + (*start == '"'), control.getString() + control.getSize(), seconds);
    return std::clamp<int64_t>(seconds, 0, 10LL * 365 * 86400);
}

bool readDate(const HttpResponseHeader& header, const char* name, QuarvelSysTime& out, LogBase& log) {
    StringBuffer text;
    return header.getField(name, text) && _qvDateParser::parseRfc822Date(text, out, log);
}

const char* whyNotStored(const HttpResponseHeader& header) {
    for (auto word : {"no-cache", "no-store", "private", "max-age=0", "s-maxage=0"})
        if (header.listHas("Cache-Control", word)) return "Not updating cache because of cache-control directive";
    for (auto word : {"cookie", "authorization", "*"})
        if (header.listHas("Vary", word)) return "Not updating cache because the page depends on who asks";
    if (header.listHas("Pragma", "no-cache")) return "Not updating cache because of no-cache pragma";
    if (header.hasFieldWithValue("Expires", "0")) return "Not updating cache because of Expires=0 header";
    return nullptr;
}

}  // namespace

HttpPageCache::Hit HttpPageCache::checkHttpCache(TextView url, const HttpControl& options, LogBase& log) {
    LogContextExitor context(log, "checkHttpCache");
    m_validators = {};
    DiskCache::Item item;
    if (!options.cache || options.cache->getNumRoots() == 0 || !options.cache->readCacheFile(url, item, log) ||
        item.bytes.getSize() <= 20)
        return Hit::none;
    ByteReader in(std::as_const(item.bytes).bytes());
    ByteReader::Bytes header;
    uint32_t offset = 0;
    if (!in.u32le(offset) || offset < 4 || !in.bytes(offset - 4, header)) {
        log.LogDataLong("cacheEntryOffset", offset);
        log.LogDataInt64("cacheEntrySize", int64_t(item.bytes.getSize()));
        log.LogError("Bad offset in cache file");
        return Hit::none;
    }
    m_header.clear();
    m_header.appendN(header.data(), header.size());
    m_body.clear();
    m_body.append(in.rest());
    log.LogInfo("cache hit.");
    if (!item.isExpired()) return Hit::fresh;

    log.LogInfo("cache entry expired.");
    m_validators.etag = item.etag;
    HttpResponseHeader stored;
    if (stored.loadFieldsOnly(m_header, log) && !stored.getField("Last-Modified", m_validators.modifiedSince))
        stored.getField("Date", m_validators.modifiedSince);
    return Hit::expired;
}

void HttpPageCache::useStored(HttpResult& result, DataBuffer& body, LogBase& log) {
    result.response.loadFieldsOnly(m_header, log);
    result.fromCache = true;
    body.takeDb(m_body);
}

void HttpPageCache::confirm(TextView url, HttpResult& result, DataBuffer& body, const HttpControl& options,
                            LogBase& log) {
    LogContextExitor context(log, "bodyFromCache");
    log.LogInfo("Updating cache entry with new expiration.");
    QuarvelSysTime expires;
    computeCacheExpiration(result.response, expires, options, log);
    options.cache->updateCacheFileExpiration(url, DiskCache::expiryOf(expires), log);
    useStored(result, body, log);
}

void HttpPageCache::updateCache(TextView url, const HttpResult& result, const DataBuffer& body,
                                const HttpControl& options, LogBase& log) {
    if (!options.cache || options.cache->getNumRoots() == 0) return;
    LogContextExitor context(log, "updateCache");
    if (result.status() != 200) {
        log.LogInfo("Not updating cache because status code != 200");
        return;
    }
    if (const char* reason = options.cacheControl.ignoreNoCache ? nullptr : whyNotStored(result.response)) {
        log.LogInfo(reason);
        return;
    }
    StringBuffer etag, charset, header;
    result.response.getField("ETag", etag);
    QuarvelSysTime expires;
    computeCacheExpiration(result.response, expires, options, log);
    log.LogData("UrlToCache", QuarvelUrl::forLog(url));
    log.LogDataSysTime("NewExpireTime", expires);
    result.response.getHeaderText(header, codepage::utf8, log);
    DataBuffer entry;
    entry.ensureBuffer(header.getSize() + body.getSize() + 4);
    entry.appendUint32LE(uint32_t(header.getSize() + 4));
    entry.appendSb(header);
    entry.appendDb(body);
    if (options.cache->saveToCache(url, DiskCache::expiryOf(expires), etag, std::as_const(entry).bytes(), log))
        log.LogInfo("Cache updated.");
    else
        log.LogError("Cache not updated.");
}

void HttpPageCache::computeCacheExpiration(const HttpResponseHeader& header, QuarvelSysTime& out,
                                           const HttpControl& options, LogBase& log) {
    if (readDate(header, "Expires", out, log)) return;
    out.getCurrentGmt();
    const CacheControl& rules = options.cacheControl;
    QuarvelSysTime modified;
    if (const int64_t seconds = maxAgeOf(header)) {
        out.addSeconds(seconds);
    } else if (rules.freshnessAlgorithm == 1 && readDate(header, "Last-Modified", modified, log) &&
               out.isAfter(modified)) {
        out.addSeconds((out.getUnixTime64() - modified.getUnixTime64()) * std::max(rules.lmFactor, 0) / 100);
    } else {
        out.addSeconds(std::max<int64_t>(int64_t(rules.defaultFreshPeriod) * 60, 600));
    }
}

}  // namespace quarvel
