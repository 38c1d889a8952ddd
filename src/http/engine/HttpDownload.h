#pragma once

#include "http/engine/HttpClient.h"
#include "http/engine/HttpConnection.h"
#include "io/OutputFile.h"

namespace quarvel {

class GunzipOutput;

// The body of an answer in memory, in place of what was there. What is beyond the most, if there is one, is dropped.
class HttpMemoryTarget final : public HttpBodyTarget {
public:
    explicit HttpMemoryTarget(DataBuffer& body, size_t most = SIZE_MAX) : m_output(body, most) {}
    _qvOutput* begin(const HttpResponseHeader& header, LogBase& log) override;
    void expect(uint64_t size) override { m_expected = size_t(size); }

private:
    struct Output final : public _qvOutput {
        Output(DataBuffer& target, size_t atMost) : body(target), most(atMost) {}
        bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase&) override {
            return body.append(bytes, std::min(count, most - std::min(most, body.getSize())));
        }
        DataBuffer& body;
        const size_t most;
    } m_output;
    size_t m_expected = 0;
};

// The body of a good answer in a file, of any other in memory. The file is opened once a good answer has begun, and is
// written under its own name, so that a broken transfer can go on later. What comes compressed is inflated on the way.
class HttpFileTarget final : public HttpBodyTarget {
public:
    HttpFileTarget(TextView path, HttpClient::FileMode mode, DataBuffer& errorBody, size_t mostOfError = SIZE_MAX);
    ~HttpFileTarget() override;

    _qvOutput* begin(const HttpResponseHeader& header, LogBase& log) override;
    bool isMemory() const override { return false; }
    // After the last answer. False when the file did not get all of it.
    bool finish(LogBase& log);

    uint64_t resumePoint() const { return m_resumePoint; }
    int64_t bytesWritten() const { return m_bytesWritten; }

private:
    const std::string m_path;
    const HttpClient::FileMode m_mode;
    HttpMemoryTarget m_errors;
    uint64_t m_resumePoint = 0;
    std::unique_ptr<OutputFile> m_file;
    std::unique_ptr<GunzipOutput> m_gunzip;
    int64_t m_before = 0, m_bytesWritten = 0;
};

}  // namespace quarvel
