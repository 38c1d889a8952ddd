#include "http/api/RestStreams.h"

namespace quarvel {

namespace {

Ref<ClsStream> readerOf(Ref<ClsStream> stream) {
    if (stream->hasSource()) return stream;
    Ref<ClsStream> reader = makeRef<ClsStream>();
    reader->SetSourceStream(*stream);
    return reader;
}

}  // namespace

StreamBody::StreamBody(Ref<ClsStream> stream)
    : m_stream(std::move(stream)), m_reader(readerOf(m_stream)), m_source(*m_reader) {}

bool StreamBody::begin(bool again, LogBase& log) {
    if (!again) {
        if (m_reader->get_EndOfStream() && !m_reader->restartSourceFile() && m_reader->get_NumReceived())
            return fail(log, "The stream has been read to its end already.");
        m_lengthBefore = length();
        m_receivedBefore = m_reader->get_NumReceived();
        return true;
    }
    // A file may have been read in part before the request.
    const bool isWhole =
        m_reader->restartSourceFile() ? length() == m_lengthBefore : m_reader->get_NumReceived() == m_receivedBefore;
    return isWhole || fail(log, "The stream was read from already, so that the request cannot be sent once more.");
}

_qvOutput& StreamSink::begin(TextView charset, LogBase& log) {
    m_wasUsed = true;
    if (m_choice.setsCharset && !charset.empty()) {
        log.LogData("settingStreamCharset", charset);
        m_choice.stream->put_StringCharset(charset);
    }
    m_choice.stream->beginOutputWrites(m_hasReader);
    return m_out;
}

bool StreamSink::end(bool isWhole, LogBase& log) {
    XString file;
    m_choice.stream->get_SinkFile(file);
    // An empty body is an empty file, not the one that was there.
    const bool isMissing = isWhole && !file.isEmpty() && m_out.getBytesWritten() == 0;
    const bool isThere = !isMissing || m_choice.stream->stream_write("", 0, nullptr, log);
    m_choice.stream->endOutputWrites();
    const bool isClosed = m_choice.stream->WriteClose();
    return (isThere && isClosed) || fail(log, "Failed to close the sink of the stream.");
}

}  // namespace quarvel
