#pragma once

#include "http/engine/HttpRequestModel.h"
#include "io/Output.h"

namespace quarvel {

// The body of a request: what its header announces, byte for byte. It reads the request's data, which must stay, and
// its files, of which it sends what was there when they were measured.
class HttpBody {
public:
    enum Type : uint32_t { none = 0, formData = 1, params = 2, file = 3, memory = 4, multipart = 5 };

    Type type = none;
    uint64_t size = 0;
    StringBuffer boundary, charset;
    StringBuffer text;  // of type params

    // These choose the type. False, with the reason in the log, when a file cannot be read.
    bool setMultipart(const HttpRequestData& data, Type kind, TextView partBoundary, TextView textCharset,
                      LogBase& log);
    bool setFile(const HttpRequestData& data, LogBase& log);
    void setMemory(std::span<const uint8_t> bytes);
    void setParams(StringBuffer&& encoded);

    bool isAtHand() const { return type == params || type == memory; }

    bool genRequestBody(DataBuffer& out, const _qvIoParams& io, LogBase& log) const;
    bool genRequestBodygenRequestBodyOut(_qvOutput& out, const _qvIoParams& io, LogBase& log) const;

    const HttpRequestData* data() const { return m_data; }

private:
    class PartWriter;
    bool genMultipartFormData(PartWriter& writer, LogBase& log) const;

    const HttpRequestData* m_data = nullptr;
    std::span<const uint8_t> m_bytes;
    std::vector<uint64_t> m_fileSizes;  // of the items; of a body file, what is sent of it
};

// A request as it goes out.
struct RenderedRequest {
    StringBuffer startLine;      // with its line end
    StringBuffer requestTarget;  // of the start line
    StringBuffer header;         // with the empty line
    HttpBody body;
    bool expectsContinue = false;  // the server is asked first whether it wants the body
};

}  // namespace quarvel
