#include <algorithm>

#include "compress/api/CompressionCall.h"

namespace quarvel {

namespace {

enum EncodingId {
    base64 = 1,
    quotedPrintable = 2,
    hex = 3,
    url = 4,
    modBase64 = 10,
    urlRfc1738 = 11,
    urlRfc2396 = 12,
    urlRfc3986 = 13,
    urlOauth = 14,
    fingerprint = 18,
    base64url = 20,
    base64Mime = 24,
    hexLower = 25
};

// How many characters of an encoding stand for whole bytes together; 0 for one whose texts are taken by themselves.
size_t groupLength(int encodingId) {
    switch (encodingId) {
        case base64:
        case base64Mime:
        case base64url:
        case modBase64:
            return 4;
        case hex:
        case hexLower:
        case fingerprint:
            return 2;
        default:
            return 0;
    }
}

bool isInAlphabet(char c, size_t group) {
    const bool digit = c >= '0' && c <= '9', letter = (c | 0x20) >= 'a' && (c | 0x20) <= (group == 2 ? 'f' : 'z');
    return digit || letter || (group == 4 && (c == '+' || c == '/' || c == '-' || c == '_' || c == '='));
}

// Where the end of a piece may belong together with what follows: an escape of two digits that is cut, or the blanks
// that count only within a line of quoted-printable.
size_t unfinishedFrom(int encodingId, std::string_view text) {
    auto cutEscape = [](std::string_view text, char escape) {
        const size_t at = text.rfind(escape);
        return at != std::string_view::npos && text.size() - at < 3 ? text.substr(0, at) : text;
    };
    auto cutBlanks = [](std::string_view text) { return text.substr(0, text.find_last_not_of(" \t\r") + 1); };
    switch (encodingId) {
        case quotedPrintable:
            return cutBlanks(cutEscape(cutBlanks(text), '=')).size();
        case url:
        case urlRfc1738:
        case urlRfc2396:
        case urlRfc3986:
        case urlOauth:
            return cutEscape(text, '%').size();
        default:
            return text.size();
    }
}

}  // namespace

// Large pieces reach the codec in slices: between them progress is told, and a wish to stop is heard.
bool ClsCompression::runInSlices(Whole begin, Whole more, const DataBuffer& in, DataBuffer& out,
                                 ProgressMonitor& monitor, LogBase& log) {
    constexpr size_t sliceSize = size_t(1) << 20;
    std::span<const uint8_t> left = in.bytes();
    for (Whole work = begin;; work = more) {
        DataBuffer slice;
        slice.borrowData(left.first(std::min(left.size(), sliceSize)));
        left = left.subspan(slice.getSize());
        if (!(m_compress.*work)(slice, out, &monitor, log)) return false;
        if (left.empty()) return true;
        if (!monitor.consumeProgress(int64_t(slice.getSize()), log) && !monitor.abortCheck(log)) continue;
        log.LogError("Source read aborted by application callback.");
        return false;
    }
}

bool ClsCompression::compressPiece(Phase phase, const DataBuffer& in, DataBuffer& out, ProgressEvent* progress,
                                   LogBase& log) {
    constexpr Whole begin = &QuarvelCompress::beginCompress, more = &QuarvelCompress::moreCompress;
    ProgressMonitor monitor(*this, progress, int64_t(in.getSize()));
    const bool done = knowsAlgorithm(log) && (phase == Phase::end ? m_compress.endCompress(out, &monitor, log)
                                                                  : runInSlices(phase == Phase::begin ? begin : more,
                                                                                more, in, out, monitor, log));
    if (done)
        monitor.consumeRemaining(log);
    else
        out.clear();
    return done;
}

bool ClsCompression::decompressPiece(Phase phase, const DataBuffer& in, DataBuffer& out, ProgressEvent* progress,
                                     LogBase& log) {
    constexpr Whole begin = &QuarvelCompress::beginDecompress, more = &QuarvelCompress::moreDecompress;
    if (!knowsAlgorithm(log)) return false;
    const bool begins = phase == Phase::begin || m_isToBegin;
    m_isToBegin = begins && phase != Phase::end && in.isEmpty() && !m_textToDecode.isEmpty();
    if (m_isToBegin) return true;
    ProgressMonitor monitor(*this, progress, int64_t(in.getSize()));
    bool done = (phase == Phase::end && in.isEmpty() && !begins) ||
                runInSlices(begins ? begin : more, more, in, out, monitor, log);
    if (phase == Phase::end) done = m_compress.endWholeDecompress(out, &monitor, log) && done;
    if (done)
        monitor.consumeRemaining(log);
    else
        out.clear();
    return done;
}

// Encoded text

// Only groups of three bytes become text before the end, so that the texts together are one.
void ClsCompression::encodeCarrying(Phase phase, const DataBuffer& bytes, XString& out, LogBase& log) {
    if (groupLength(m_encode.getEncodingId()) != 4) {
        m_encode.encodeBinary(bytes, out, false, log);
        return;
    }
    m_bytesToEncode.appendDb(bytes);
    const size_t count = m_bytesToEncode.getSize();
    DataBuffer ready;
    ready.append(m_bytesToEncode.bytes().first(phase == Phase::end ? count : count - count % 3));
    m_bytesToEncode.removeHead(ready.getSize());
    if (!ready.isEmpty()) m_encode.encodeBinary(ready, out, false, log);
}

void ClsCompression::decodeCarrying(Phase phase, const XString& text, DataBuffer& out, LogBase& log) {
    const int encodingId = m_encode.getEncodingId();
    const size_t group = groupLength(encodingId);
    // Blanks alone finish nothing that waits.
    if (phase != Phase::end && encodingId == quotedPrintable &&
        text.view().find_first_not_of(" \t\r") == std::string_view::npos) {
        m_textToDecode.append(text);
        return;
    }
    std::string waiting(m_textToDecode.view());
    std::copy_if(text.view().begin(), text.view().end(), std::back_inserter(waiting),
                 [&](char c) { return group == 0 || isInAlphabet(c, group); });
    const size_t ready = phase == Phase::end ? waiting.size()
                         : group > 0         ? waiting.size() - waiting.size() % group
                                             : unfinishedFrom(encodingId, waiting);
    m_textToDecode.setString(std::string_view(waiting).substr(ready));
    if (ready) m_encode.decodeString(TextView(waiting.data(), ready), out, false, log);
}

// The forms of a piece

bool ClsCompression::compressBytesPiece(TextView method, Phase phase, const DataBuffer& in, DataBuffer& out,
                                        ProgressEvent* progress) {
    Call frame(*this, method);
    if (phase == Phase::begin) m_bytesToEncode.clear();
    if (phase != Phase::end) frame.log().LogDataInt64("InSize", int64_t(in.getSize()));
    const bool done = compressPiece(phase, in, out, progress, frame.log());
    if (phase == Phase::begin) frame.log().LogDataInt64("OutSize", int64_t(out.getSize()));
    return frame.finish(done);
}

bool ClsCompression::compressBytesPiece(TextView method, Phase phase, const DataBuffer& in, XString& out,
                                        ProgressEvent* progress) {
    Call frame(*this, method);
    if (phase == Phase::begin) m_bytesToEncode.clear();
    if (phase != Phase::end) frame.log().LogDataInt64("InSize", int64_t(in.getSize()));
    DataBuffer packed;
    if (!compressPiece(phase, in, packed, progress, frame.log())) return frame.finish(false);
    encodeCarrying(phase, packed, out, frame.log());
    return frame.finish(true);
}

template <class Out>
bool ClsCompression::compressTextPiece(TextView method, Phase phase, const XString& text, Out& out,
                                       ProgressEvent* progress) {
    Call frame(*this, method);
    if (phase == Phase::begin) m_bytesToEncode.clear();
    // A byte-order mark belongs to the first piece alone.
    _qvCharset charset;
    if (phase == Phase::begin)
        charset = m_charset;
    else
        charset.setByCodePage(m_charset.getCodePage());
    DataBuffer bytes, packed;
    if (!prepInputString(charset, text, bytes, false, true, frame.log()) ||
        !compressPiece(phase, bytes, packed, progress, frame.log()))
        return frame.finish(false);
    if constexpr (std::is_same_v<Out, XString>)
        encodeCarrying(phase, packed, out, frame.log());
    else
        out.takeDb(packed);
    return frame.finish(true);
}

template <class In, class Out>
bool ClsCompression::decompressAnyPiece(TextView method, Phase phase, const In& in, Out& out, ProgressEvent* progress) {
    Call frame(*this, method);
    LogBase& log = frame.log();
    if (phase == Phase::begin) {
        m_textToDecode.clear();
        m_text = TextPieces(textCodePage());
    }
    DataBuffer packed, bytes;
    if constexpr (std::is_same_v<In, XString>) {
        decodeCarrying(phase, in, packed, log);
        if (phase != Phase::end) log.LogDataInt64("InDecodedBytesLen", int64_t(packed.getSize()));
    } else {
        packed.borrowData(in.bytes());
        if (phase != Phase::end) log.LogDataInt64("InSize", int64_t(packed.getSize()));
    }
    if (!decompressPiece(phase, packed, bytes, progress, log)) return frame.finish(false);
    if constexpr (std::is_same_v<Out, DataBuffer>) {
        out.takeDb(bytes);
        return frame.finish(true);
    } else {
        DataBuffer ready;
        m_text.changeCodePage(textCodePage());
        m_text.add(bytes.bytes(), phase == Phase::end, ready);
        return frame.finish(appendText(m_text.codePage(), ready, out, log));
    }
}

// The members

bool ClsCompression::BeginCompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    return compressBytesPiece("BeginCompressBytes", Phase::begin, data, out, progress);
}

bool ClsCompression::MoreCompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    return compressBytesPiece("MoreCompressBytes", Phase::more, data, out, progress);
}

bool ClsCompression::EndCompressBytes(DataBuffer& out, ProgressEvent* progress) {
    return compressBytesPiece("EndCompressBytes", Phase::end, DataBuffer(), out, progress);
}

bool ClsCompression::BeginCompressBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress) {
    return compressBytesPiece("BeginCompressBytesENC", Phase::begin, data, out, progress);
}

bool ClsCompression::MoreCompressBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress) {
    return compressBytesPiece("MoreCompressBytesENC", Phase::more, data, out, progress);
}

bool ClsCompression::EndCompressBytesENC(XString& out, ProgressEvent* progress) {
    return compressBytesPiece("EndCompressBytesENC", Phase::end, DataBuffer(), out, progress);
}

bool ClsCompression::BeginCompressString(const XString& text, DataBuffer& out, ProgressEvent* progress) {
    return compressTextPiece("BeginCompressString", Phase::begin, text, out, progress);
}

bool ClsCompression::MoreCompressString(const XString& text, DataBuffer& out, ProgressEvent* progress) {
    return compressTextPiece("MoreCompressString", Phase::more, text, out, progress);
}

bool ClsCompression::EndCompressString(DataBuffer& out, ProgressEvent* progress) {
    return compressTextPiece("EndCompressString", Phase::end, XString(), out, progress);
}

bool ClsCompression::BeginCompressStringENC(const XString& text, XString& out, ProgressEvent* progress) {
    return compressTextPiece("BeginCompressStringENC", Phase::begin, text, out, progress);
}

bool ClsCompression::MoreCompressStringENC(const XString& text, XString& out, ProgressEvent* progress) {
    return compressTextPiece("MoreCompressStringENC", Phase::more, text, out, progress);
}

bool ClsCompression::EndCompressStringENC(XString& out, ProgressEvent* progress) {
    return compressTextPiece("EndCompressStringENC", Phase::end, XString(), out, progress);
}

bool ClsCompression::BeginDecompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    return decompressAnyPiece("BeginDecompressBytes", Phase::begin, data, out, progress);
}

bool ClsCompression::MoreDecompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    return decompressAnyPiece("MoreDecompressBytes", Phase::more, data, out, progress);
}

bool ClsCompression::EndDecompressBytes(DataBuffer& out, ProgressEvent* progress) {
    return decompressAnyPiece("EndDecompressBytes", Phase::end, XString(), out, progress);
}

bool ClsCompression::BeginDecompressBytesENC(const XString& text, DataBuffer& out, ProgressEvent* progress) {
    return decompressAnyPiece("BeginDecompressBytesENC", Phase::begin, text, out, progress);
}

bool ClsCompression::MoreDecompressBytesENC(const XString& text, DataBuffer& out, ProgressEvent* progress) {
    return decompressAnyPiece("MoreDecompressBytesENC", Phase::more, text, out, progress);
}

bool ClsCompression::EndDecompressBytesENC(DataBuffer& out, ProgressEvent* progress) {
    return decompressAnyPiece("EndDecompressBytesENC", Phase::end, XString(), out, progress);
}

bool ClsCompression::BeginDecompressString(const DataBuffer& data, XString& out, ProgressEvent* progress) {
    return decompressAnyPiece("BeginDecompressString", Phase::begin, data, out, progress);
}

bool ClsCompression::MoreDecompressString(const DataBuffer& data, XString& out, ProgressEvent* progress) {
    return decompressAnyPiece("MoreDecompressString", Phase::more, data, out, progress);
}

bool ClsCompression::EndDecompressString(XString& out, ProgressEvent* progress) {
    return decompressAnyPiece("EndDecompressString", Phase::end, XString(), out, progress);
}

bool ClsCompression::BeginDecompressStringENC(const XString& text, XString& out, ProgressEvent* progress) {
    return decompressAnyPiece("BeginDecompressStringENC", Phase::begin, text, out, progress);
}

bool ClsCompression::MoreDecompressStringENC(const XString& text, XString& out, ProgressEvent* progress) {
    return decompressAnyPiece("MoreDecompressStringENC", Phase::more, text, out, progress);
}

bool ClsCompression::EndDecompressStringENC(XString& out, ProgressEvent* progress) {
    return decompressAnyPiece("EndDecompressStringENC", Phase::end, XString(), out, progress);
}

}  // namespace quarvel
