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
    // Before each sending. False when the same request was tried before and has read what cannot be read again.
    virtual bool begin(bool again, LogBase& log) = 0;
    virtual _qvDataSource& source() = 0;
    virtual void end() = 0;
};

// One part of a multipart request. Copies share the body.
struct RestPart {
    bool exists = false;  // else it is a gap in the list
    MimeHeader header;
    std::variant<std::shared_ptr<const DataBuffer>, std::shared_ptr<const XString>, std::shared_ptr<RestStream>> body;
    std::vector<RestPart> parts;

    size_t bodySize() const;  // in memory
};

// What the next request will carry. It stays from one request to the next.
struct RestRequest {
    MimeHeader header;
    _qvParamSet queryParams, pathParams;
    std::vector<RestPart> parts;

    // The part at a place such as "2.1.3", made when it is not there; none for a text that names no place.
    RestPart* selectPart(TextView place);
};

// What a request sends behind its head.
struct RestBody {
    enum Kind : uint8_t { none, bytes, text, form, multipart, stream };

    RestBody(Kind kind = none) : kind(kind) {}
    static RestBody ofBytes(std::span<const uint8_t> data) {
        RestBody body(bytes);
        body.data = data;
        return body;
    }
    static RestBody ofText(const XString& content) {
        RestBody body(text);
        body.content = &content;
        return body;
    }
    static RestBody ofStream(RestStream& source) {
        RestBody body(stream);
        body.source = &source;
        return body;
    }

    Kind kind;  // of a form, the query parameters; of a multipart, the request's parts
    std::span<const uint8_t> data;
    const XString* content = nullptr;  // sent in the charset that the Content-Type names
    RestStream* source = nullptr;
};

}  // namespace quarvel
