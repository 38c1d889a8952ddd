#pragma once

#include <memory>
#include <span>
#include <variant>
#include <vector>

#include "core/DataBuffer.h"
#include "core/ParamSet.h"
#include "core/XString.h"
#include "header/MimeHeader.h"

namespace quarvel {

class _qvDataSource;

// A stream that is sent as a body, or as that of a part.
class RestStream {
public:
    virtual ~RestStream() = default;
    virtual int64_t length() = 0;  // -1: nobody knows
    // Before each sending. False when a part of it was read already and cannot be read again.
    virtual bool begin(LogBase& log) = 0;
    virtual _qvDataSource& source() = 0;
    virtual void end() = 0;
};

// One part of a multipart request. Copies share the body.
struct RestPart {
    bool exists = false;  // else it is a gap in the list
    MimeHeader header;
    std::variant<std::shared_ptr<const DataBuffer>, std::shared_ptr<const XString>, std::shared_ptr<RestStream>> body;
    std::vector<RestPart> parts;
};

// What the next request will carry. It stays from one request to the next.
struct RestRequest {
    RestRequest();

    MimeHeader header;
    _qvParamSet queryParams, pathParams;
    std::vector<RestPart> parts;
    bool hasParts = false;

    // The part at a place such as "2.1.3", made when it is not there; none for a text that names no place.
    RestPart* selectPart(TextView place);
};

// What a request sends behind its head.
struct RestBody {
    enum Kind : uint8_t { none, bytes, text, form, multipart, stream };

    static RestBody ofBytes(std::span<const uint8_t> data) { return {bytes, data, {}, nullptr}; }
    static RestBody ofText(const XString& content) { return {text, {}, &content, nullptr}; }
    static RestBody ofStream(RestStream& source) { return {stream, {}, nullptr, &source}; }

    Kind kind = none;  // of a form, the query parameters; of a multipart, the request's parts
    std::span<const uint8_t> data;
    const XString* content = nullptr;  // sent in the charset that the Content-Type names
    RestStream* source = nullptr;
};

}  // namespace quarvel
