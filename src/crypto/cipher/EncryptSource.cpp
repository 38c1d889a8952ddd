// From a source to an output, in pieces that stay in memory one at a time.

#include "crypto/cipher/Crypt.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

namespace {
// A multiple of 16, so full pieces being encrypted leave no remainder for savedData in units of 8
// or 16.
constexpr size_t pieceSize = 64000;
constexpr uint32_t readTimeoutMs = 30000;
}  // namespace

// The total is an upper limit: reading also stops when the source ends earlier. Input that fits in
// the first piece goes through encryptAll or decryptAll, anything longer through beginMessage and
// one chunk per piece.
bool _qvCrypt::sourceToOutput(bool encrypting, _qvSymSettings& settings, _qvDataSource& source, uint64_t total,
                              _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    _qvCryptContext context;
    DataBuffer piece, result;
    piece.setSecure(true);
    result.setSecure(true);
    uint64_t done = 0;
    bool started = false, end = source.endOfStream() || total == 0;
    do {
        piece.clear();
        result.clear();
        // A whole piece, if the source has it, from however many reads.
        while (!end && piece.getSize() < pieceSize) {
            // Never asks for more than is left of the total: of 100000 bytes, the first piece
            // takes 64000 and the second at most 36000.
            const size_t wanted = size_t(std::min<uint64_t>(pieceSize - piece.getSize(), total - done));
            size_t count = 0;
            if (!source.readSource(piece.getAppendPtr(wanted), wanted, count, end, io, readTimeoutMs, log)) {
                log.LogError("Failed to read next chunk from data source");
                return false;
            }
            piece.addToSize(count);
            done += count;
            end = end || done >= total || source.endOfStream();
            // A read of no bytes is not an error, and the loop tries again. Checking for an abort
            // here lets the caller stop a source that delivers nothing.
            if (count == 0 && !end && io.checkAborted(log)) return false;
        }
        bool success;
        if (!started && end) {
            // Empty input that needs no tag leaves the output empty, without a block of padding.
            if (piece.isEmpty() && !settings.hasTag(encrypting)) return true;
            success = encrypting ? encryptAll(settings, piece, result, log) : decryptAll(settings, piece, result, log);
        } else {
            if (!started && !beginMessage(encrypting, settings, context, log)) return false;
            started = true;
            // The end may only show after a full piece was processed. Then this piece is empty,
            // but the call is still needed to finish the saved bytes, the padding and the tag.
            success = chunk(encrypting, context, settings, end, piece.bytes(), result, log);
        }
        if (!success) {
            log.LogError(encrypting ? "Failed to encrypt data source to output..."
                                    : "Failed to decrypt data source to output...");
            return false;
        }
        // Each result is written before the next piece is read, so only one piece is in memory.
        // When decrypting with a tag, this text is not yet verified.
        if (!out.writeDb(result, io, log)) return false;
    } while (!end);
    return true;
}

bool _qvCrypt::encryptSourceToOutput(_qvSymSettings& settings, _qvDataSource& source, uint64_t total, _qvOutput& out,
                                     const _qvIoParams& io, LogBase& log) {
    LogContextExitor scope(log, "encryptSourceToOutput");
    return sourceToOutput(true, settings, source, total, out, io, log);
}

// An input that fits in one piece has its tag checked before anything is written. Only longer ones
// can fail after some output.
bool _qvCrypt::decryptSourceToOutput(_qvSymSettings& settings, _qvDataSource& source, uint64_t total, _qvOutput& out,
                                     const _qvIoParams& io, LogBase& log) {
    LogContextExitor scope(log, "decryptSourceToOutput");
    if (sourceToOutput(false, settings, source, total, out, io, log)) return true;
    // Pieces were written before the tag could be checked: nobody may take them for the text.
    if (settings.isGcmOrAead() && out.getBytesWritten()) out.resetOutput(log);
    return false;
}

}  // namespace quarvel
