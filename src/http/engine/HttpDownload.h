#pragma once

#include "http/engine/HttpClient.h"
#include "http/engine/HttpConnection.h"
#include "io/OutputFile.h"

namespace quarvel {

class GunzipOutput;

// Whether a path or URL names a file that is compressed itself, and is wanted so. One that the server has compressed
// once more on its way is not wanted so.
bool staysPacked(TextView path, const DataBuffer& start);

// The body of an answer in memory, in place of what was there. One that is longer fails, or loses what is beyond.
class HttpMemoryTarget final : public HttpBodyTarget {
public:
    enum class Longer { fails, isCut };
    HttpMemoryTarget(DataBuffer& body, uint64_t most, Longer longer = Longer::fails) : m_output(body, most, longer) {}
    _qvOutput* begin(const HttpResponseHeader& header, LogBase& log) override;
    void expect(uint64_t size) override { m_expected = size_t(size); }

private:
    struct Output final : public _qvOutput {
        Output(DataBuffer& target, uint64_t atMost, Longer then) : body(target), most(atMost), longer(then) {}
        bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) override;
        DataBuffer& body;
        const uint64_t most;
        const Longer longer;
    } m_output;
    size_t m_expected = 0;
};

// The body of a good answer in a file, of any other in memory. The file is opened once a good answer has begun, and is
// written under its own name, so that a broken transfer can go on later. What comes compressed is inflated on the way.
class HttpFileTarget final : public HttpBodyTarget {
public:
    HttpFileTarget(TextView path, HttpClient::FileMode mode, DataBuffer& errorBody, uint64_t mostOfError,
                   HttpMemoryTarget::Longer longer = HttpMemoryTarget::Longer::fails);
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
