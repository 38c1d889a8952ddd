// Encryption from file to file, and of streams.

#include "api/Stream.h"
#include "compress/FileCodec.h"
#include "core/MethodFrame.h"
#include "crypto/cipher/api/Vedor2.h"
#include "io/DataSource.h"
#include "io/FileSys.h"
#include "io/Output.h"

namespace quarvel {

// A message that may begin as those of "openssl enc" do: in memory, in a stream and here they open alike.
bool ClsVedor2::decryptWithPassword(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    constexpr size_t pieceSize = 64000;
    Message message;
    DataBuffer piece, plain;
    plain.setSecure(true);
    for (bool end = in.endOfStream(); !end;) {
        size_t count = 0;
        piece.clear();
        plain.clear();
        if (!in.readSource(piece.getAppendPtr(pieceSize), pieceSize, count, end, io, 0, log)) return false;
        piece.addToSize(count);
        if (!cryptPiece(false, message, piece.bytes(), end, plain, log) || !out.writeDb(plain, io, log)) return false;
    }
    return true;
}

bool ClsVedor2::cryptFile(bool encrypting, const XString& inPath, const XString& outPath, ProgressMonitor& monitor,
                          LogBase& log) {
    LogContextExitor context(log, "qvEncDecFile");
    const int id = setting(&Settings::cipherId);
    StringBuffer method;
    cryptAlgorithmIdToName(id, method);
    log.LogBracketed("inputFile", inPath);
    log.LogBracketed("outputFile", outPath);
    log.LogDataSb("encryptionMethod", method);
    const _qvIoParams io(&monitor);
    if (isEnvelope(id)) {
        DataBuffer in, out;
        in.setSecure(true);
        return in.loadFileX(inPath, log) && cryptEnvelope(encrypting, id, in, out, log) &&
               FileSys::writeFileDb(outPath, out, log);
    }
    if (!canCrypt(encrypting, id, log)) return false;
    if (!encrypting && hasKeyPassword())
        return codeFile(inPath, outPath, io, log,
                        [&](_qvDataSource& in, _qvOutput& out) { return decryptWithPassword(in, out, io, log); });
    auto cipher = createNewCrypt(id);
    if (!cipher) return fail(log, "Cannot use the current encryption method.");
    _qvSymSettings settings = cipherSettings();
    const bool done = codeFile(inPath, outPath, io, log, [&](_qvDataSource& in, _qvOutput& out) {
        // Pipes and devices tell no size.
        constexpr uint64_t untilItsEnd = INT64_MAX;
        return encrypting ? cipher->encryptSourceToOutput(settings, in, untilItsEnd, out, io, log)
                          : cipher->decryptSourceToOutput(settings, in, untilItsEnd, out, io, log);
    });
    if (done) keepFindings(encrypting, settings);
    return done;
}

bool ClsVedor2::QvEncryptFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "QvEncryptFile");
    ProgressMonitor monitor(*this, progress);
    return frame.finish(cryptFile(true, inPath, outPath, monitor, frame.log()));
}

bool ClsVedor2::QvDecryptFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "QvDecryptFile");
    ProgressMonitor monitor(*this, progress);
    return frame.finish(cryptFile(false, inPath, outPath, monitor, frame.log()));
}

// Piece by piece, so that other threads may feed the source and drain the sink. They use the stream alone: this object
// stays locked meanwhile.
bool ClsVedor2::cryptStream(bool encrypting, ClsStream& stream, ProgressEvent* progress, LogBase& log) {
    if (!stream.beginRun()) return fail(log, "Stream already running.");
    if (stream.copiesOntoItself()) {
        stream.endRun();
        return fail(log, "The source and the sink are the same file.");
    }
    // Whoever reads the sink waits for its end, also when memory ran out here.
    struct SinkEnd {
        ~SinkEnd() { stream.finishSink(); }
        ClsStream& stream;
    } sinkEnd{stream};
    const int64_t length = std::max<int64_t>(stream.get_Length(), 0);
    ProgressMonitor monitor(*this, progress, length);
    const _qvIoParams io(&monitor);
    stream.initStreamBufs();
    if (!encrypting) log.LogDataInt64("streamSize", length);

    const int id = setting(&Settings::cipherId);
    const bool whole = isEnvelope(id);
    Message message;
    DataBuffer in, out;
    (encrypting ? in : out).setSecure(true);
    int64_t total = 0;
    bool end = false, done = true, wrote = false;
    while (done && !end) {
        const size_t held = in.getSize();
        done = stream.stream_read(in, false, 0, end, io, log);
        if (!done) break;
        const int64_t count = int64_t(in.getSize() - held);
        total += count;
        // A decryption needs no more than the announced length: its source may stay open.
        if (!encrypting && length > 0 && total >= length) end = true;
        if (!encrypting && log.isVerbose()) {
            if (total == count) log.LogDataInt64("firstChunkSize", count);
            if (end)
                log.LogInfo(total == count ? "Received last chunk (first chunk is last chunk)."
                                           : "Received last chunk.");
        }
        if (monitor.consumeProgress(count, log)) {
            done = fail(log, "Aborted by the application.");
        } else if (!whole) {
            done = (end && total == 0 && !cipherSettings().hasTag(encrypting)) ||
                   cryptPiece(encrypting, message, in.bytes(), end, out, log);
            in.clear();
        } else if (end && total > 0) {
            done = cryptEnvelope(encrypting, id, in, out, log);
        }
        if (done && !out.isEmpty()) done = wrote = stream.stream_write(out.getData(), out.getSize(), io, log);
        out.clear();
    }
    // A file is there, and empty, also when nothing was written.
    XString sinkFile;
    stream.get_SinkFile(sinkFile);
    if (done && !wrote && !sinkFile.isEmpty()) done = stream.stream_write("", 0, io, log);
    done = stream.finishSink() && done;
    if (done) monitor.consumeRemaining(log);
    return done;
}

bool ClsVedor2::EncryptStream(ClsStream& stream, ProgressEvent* progress) {
    MethodFrame frame(*this, "EncryptStream");
    return frame.finish(cryptStream(true, stream, progress, frame.log()));
}

bool ClsVedor2::DecryptStream(ClsStream& stream, ProgressEvent* progress) {
    MethodFrame frame(*this, "DecryptStream");
    return frame.finish(cryptStream(false, stream, progress, frame.log()));
}

}  // namespace quarvel
