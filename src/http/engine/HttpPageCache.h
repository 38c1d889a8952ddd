#pragma once

#include "http/engine/DiskCache.h"
#include "http/engine/HttpRequestBuilder.h"

namespace quarvel {

class HttpResponseHeader;
class HttpResult;

// What the disk cache holds of one URL, for one request: an answer as it was received, behind its header. It is there
// for everybody: who asks with a login gets nothing from it, and leaves nothing.
class HttpPageCache {
public:
    enum class Hit { none, fresh, expired };
    Hit checkHttpCache(TextView url, const HttpControl& options, LogBase& log);
    // For a request that asks whether an expired page has changed.
    const HttpRequestBuilder::Validators& validators() const { return m_validators; }
    // Makes the stored page the answer. After a 304 its new date is stored too.
    void useStored(HttpResult& result, DataBuffer& body, LogBase& log);
    void confirm(TextView url, HttpResult& result, DataBuffer& body, const HttpControl& options, LogBase& log);
    // Stores an answer unless it forbids that.
    static void updateCache(TextView url, const HttpResult& result, const DataBuffer& body, const HttpControl& options,
                            LogBase& log);
    static void computeCacheExpiration(const HttpResponseHeader& header, QuarvelSysTime& out,
                                       const HttpControl& options, LogBase& log);

private:
    StringBuffer m_header;
    DataBuffer m_body;
    HttpRequestBuilder::Validators m_validators;
};

}  // namespace quarvel
