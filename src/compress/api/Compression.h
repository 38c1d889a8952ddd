#pragma once

#include "compress/AnyCodec.h"
#include "core/ClsBase.h"
#include "core/DataBuffer.h"
#include "core/ProgressEvent.h"
#include "text/CharsetChoice.h"
#include "text/Encode.h"
#include "text/TextPieces.h"

namespace quarvel {

class ClsBinData;
class ClsStream;
class ClsStringBuilder;

// Compresses and decompresses bytes, text and files by an algorithm that is chosen by name. Methods whose name ends
// in "ENC" have the compressed bytes as text. Begin, More and End work on data that come in pieces: each gives what
// its piece brought, and the results together are the whole.
class ClsCompression final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override {
        ClsBase::keepSettings(kept.keep(m_settings, m_deflateLevel));
    }
    ClsCompression();
    size_t getHeapSize() const override { return m_compress.getHeapSize(); }

    void get_Algorithm(XString& out) const;
    void put_Algorithm(const XString& name);
    void get_Charset(XString& out) const;
    void put_Charset(const XString& name);
    int get_DeflateLevel() const { return m_deflateLevel; }
    void put_DeflateLevel(int level) { m_deflateLevel = level < 0 || level > 9 ? 6 : level; }
    void get_EncodingMode(XString& out) const;
    void put_EncodingMode(const XString& name);

    bool CompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool CompressBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress);
    bool CompressString(const XString& text, DataBuffer& out, ProgressEvent* progress);
    bool CompressStringENC(const XString& text, XString& out, ProgressEvent* progress);
    bool CompressBd(ClsBinData& data, ProgressEvent* progress);
    bool CompressSb(ClsStringBuilder& text, ClsBinData& out, ProgressEvent* progress);
    bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool CompressStream(ClsStream& stream, ProgressEvent* progress);
    bool DecompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool DecompressBytesENC(const XString& text, DataBuffer& out, ProgressEvent* progress);
    bool DecompressString(const DataBuffer& data, XString& out, ProgressEvent* progress);
    bool DecompressStringENC(const XString& text, XString& out, ProgressEvent* progress);
    bool DecompressBd(ClsBinData& data, ProgressEvent* progress);
    bool DecompressSb(ClsBinData& data, ClsStringBuilder& out, ProgressEvent* progress);
    bool DecompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool DecompressStream(ClsStream& stream, ProgressEvent* progress);

    bool BeginCompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool MoreCompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool EndCompressBytes(DataBuffer& out, ProgressEvent* progress);
    bool BeginCompressBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress);
    bool MoreCompressBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress);
    bool EndCompressBytesENC(XString& out, ProgressEvent* progress);
    bool BeginCompressString(const XString& text, DataBuffer& out, ProgressEvent* progress);
    bool MoreCompressString(const XString& text, DataBuffer& out, ProgressEvent* progress);
    bool EndCompressString(DataBuffer& out, ProgressEvent* progress);
    bool BeginCompressStringENC(const XString& text, XString& out, ProgressEvent* progress);
    bool MoreCompressStringENC(const XString& text, XString& out, ProgressEvent* progress);
    bool EndCompressStringENC(XString& out, ProgressEvent* progress);

    bool BeginDecompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool MoreDecompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool EndDecompressBytes(DataBuffer& out, ProgressEvent* progress);
    bool BeginDecompressBytesENC(const XString& text, DataBuffer& out, ProgressEvent* progress);
    bool MoreDecompressBytesENC(const XString& text, DataBuffer& out, ProgressEvent* progress);
    bool EndDecompressBytesENC(DataBuffer& out, ProgressEvent* progress);
    bool BeginDecompressString(const DataBuffer& data, XString& out, ProgressEvent* progress);
    bool MoreDecompressString(const DataBuffer& data, XString& out, ProgressEvent* progress);
    bool EndDecompressString(XString& out, ProgressEvent* progress);
    bool BeginDecompressStringENC(const XString& text, XString& out, ProgressEvent* progress);
    bool MoreDecompressStringENC(const XString& text, XString& out, ProgressEvent* progress);
    bool EndDecompressStringENC(XString& out, ProgressEvent* progress);

private:
    class Call;
    enum class Phase { begin, more, end };
    using Whole = bool (QuarvelCompress::*)(const DataBuffer&, DataBuffer&, const _qvIoParams&, LogBase&);
    using WholeFile = bool (QuarvelCompress::*)(const XString&, const XString&, const _qvIoParams&, LogBase&);

    bool run(Whole work, const DataBuffer& in, DataBuffer& out, ProgressEvent* progress, LogBase& log);
    bool runFile(TextView method, WholeFile work, const XString& inPath, const XString& outPath,
                 ProgressEvent* progress);
    struct Pieces {
        Whole begin, more;
        bool (QuarvelCompress::*end)(DataBuffer&, const _qvIoParams&, LogBase&);
        size_t bzip2AtOnce;
    };
    bool runStream(TextView method, const Pieces& work, ClsStream& stream, ProgressEvent* progress);
    bool runBinData(TextView method, Whole work, ClsBinData& data, ProgressEvent* progress);
    bool toBytes(const XString& text, DataBuffer& out, LogBase& log);
    int textCodePage();
    bool appendCharsetText(const DataBuffer& bytes, XString& out, LogBase& log);
    static bool appendText(int codePage, const DataBuffer& bytes, XString& out, LogBase& log);

    bool runInSlices(Whole begin, Whole more, const DataBuffer& in, DataBuffer& out, ProgressMonitor& monitor,
                     LogBase& log);

    // One piece, in the four forms that input and output have
    bool compressPiece(Phase phase, const DataBuffer& in, DataBuffer& out, ProgressEvent* progress, LogBase& log);
    bool decompressPiece(Phase phase, const DataBuffer& in, DataBuffer& out, ProgressEvent* progress, LogBase& log);
    bool compressBytesPiece(TextView method, Phase phase, const DataBuffer& in, DataBuffer& out,
                            ProgressEvent* progress);
    bool compressBytesPiece(TextView method, Phase phase, const DataBuffer& in, XString& out, ProgressEvent* progress);
    template <class Out>
    bool compressTextPiece(TextView method, Phase phase, const XString& text, Out& out, ProgressEvent* progress);
    template <class In, class Out>
    bool decompressAnyPiece(TextView method, Phase phase, const In& in, Out& out, ProgressEvent* progress);

    void encodeCarrying(Phase phase, const DataBuffer& bytes, XString& out, LogBase& log);
    void decodeCarrying(Phase phase, const XString& text, DataBuffer& out, LogBase& log);

    struct Settings {
        XString algorithm;  // as it reads
        int algorithmId = QuarvelCompress::ppmd;
        _qvCharset charset;
        _clsEncode encode;
    };
    static constexpr int unknownAlgorithm = -1;
    bool knowsAlgorithm(LogBase& log);

    Guarded<Settings> m_settings;
    Setting<int> m_deflateLevel{6};

    // The settings as the running method found them
    _qvCharset m_charset;
    _clsEncode m_encode;
    QuarvelCompress m_compress;

    // What waits for the next piece: compressed bytes for their group of three, characters of encoded text for theirs,
    // and the first bytes of a character
    DataBuffer m_bytesToEncode;
    StringBuffer m_textToDecode;
    TextPieces m_text;
    bool m_isToBegin = false;  // the codec, with the first whole byte of encoded text
};

}  // namespace quarvel
