#pragma once

#include "api/Stream.h"
#include "http/rest/RestExchange.h"

namespace quarvel {

// A Stream as the body of a request. Without a source of its own the program writes what is sent.
class StreamBody final : public RestStream {
public:
    explicit StreamBody(Ref<ClsStream> stream);

    int64_t length() override { return m_stream->get_Length(); }
    bool begin(bool again, LogBase& log) override;
    _qvDataSource& source() override { return m_source; }
    void end() override { m_reader->closeSourceFile(); }

private:
    class Source final : public _qvDataSource {
    public:
        explicit Source(ClsStream& stream) : m_stream(stream) {}
        bool readSourceChunk(uint8_t*, size_t, size_t&, bool&, const _qvIoParams&, uint32_t, LogBase&) override {
            return false;  // it is read by the piece
        }
        bool readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams& io, size_t, uint32_t timeoutMs,
                            LogBase& log) override {
            return m_stream.stream_read(out, true, timeoutMs, end, io, log);
        }
        bool endOfStream() override { return m_stream.get_EndOfStream(); }

    private:
        ClsStream& m_stream;
    };

    const Ref<ClsStream> m_stream, m_reader;
    Source m_source;
    int64_t m_lengthBefore = 0, m_receivedBefore = 0;
};

// A Stream that takes the bodies of some answers, or of one.
class StreamSink final : public RestBodySink {
public:
    struct Choice {
        Ref<ClsStream> stream;
        int lowest = 0, highest = 0;  // of the statuses
        bool setsCharset = true;
    };
    // A reader on another thread holds up who writes faster; without one everything is kept.
    StreamSink(const Choice& choice, bool hasReader) : m_choice(choice), m_hasReader(hasReader), m_out(choice.stream) {}

    bool takes(int status) const override { return status >= m_choice.lowest && status <= m_choice.highest; }
    _qvOutput& begin(TextView charset, LogBase& log) override;
    bool isClosed() const override { return m_choice.stream->get_IsWriteClosed(); }
    bool end(bool isWhole, LogBase& log) override;
    bool wasUsed() const { return m_wasUsed; }

private:
    const Choice m_choice;
    const bool m_hasReader;
    OutputStream m_out;
    bool m_wasUsed = false;
};

}  // namespace quarvel
