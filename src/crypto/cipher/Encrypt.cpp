// Whole buffers, chunks and segments: what callers of a cipher use.

#include "crypto/Secrets.h"
#include "crypto/cipher/Crypt.h"

namespace quarvel {

namespace {

// The length of a tag at the end of a message in chunks; chunk holds back this many bytes until
// the last call.
constexpr size_t tagSize = 16;

// Takes back what a call appended, unless it is told to keep it.
class AppendedText {
public:
    // Remembers where the new text starts, so what the caller already had in the buffer survives a
    // failure. The buffer must outlive this object.
    explicit AppendedText(DataBuffer& out) : m_out(out), m_before(out.getSize()) {}
    // Runs on each return that did not go through keep(), so a failing path needs no cleanup of
    // its own. The bytes are wiped before the size shrinks, while they still count as content.
    ~AppendedText() {
        if (m_keep || m_out.getSize() <= m_before) return;
        wipeMemory(m_out.getData() + m_before, m_out.getSize() - m_before);
        m_out.setDataSize(m_before);
    }
    // Returns true so that a successful call can end with it.
    bool keep() { return m_keep = true; }
    size_t size() const { return m_out.getSize() - m_before; }

private:
    DataBuffer& m_out;
    const size_t m_before;
    bool m_keep = false;
};

bool failWith(const char* message, LogBase& log) {
    log.LogError(message);
    return false;
}

// These two schemes add at least one byte, even to a text that already fills its blocks.
// encryptLast and chunk both rely on that.
bool removesPadding(const _qvSymSettings& settings) {
    return settings.paddingScheme == CipherPadding::pkcs7 || settings.paddingScheme == CipherPadding::countAfterRandom;
}

// Padding that counts its bytes fills the old Blowfish up to 16 bytes, unless the text ends between two blocks.
size_t paddingBlock(const _qvCrypt& cipher, const _qvSymSettings& settings, size_t textSize) {
    if (cipher.algorithmId == CipherId::oldBlowfish && removesPadding(settings) && textSize % 8 == 0) return 16;
    return cipher.blockSize;
}

}  // namespace

// The other modes turn out as many bytes as they take in, and so does a cipher whose block is one
// byte.
bool _qvCrypt::usesPadding(const _qvSymSettings& settings) const {
    return blockSize > 1 && (settings.cipherMode == CipherMode::cbc || settings.cipherMode == CipherMode::ecb);
}

// chunk passes on multiples of this until the last call. The old Blowfish needs 16 because its
// padding may fill up to 16 bytes.
size_t _qvCrypt::chunkUnit() const { return algorithmId == CipherId::oldBlowfish ? 16 : unitSize; }

bool _qvCrypt::segment(bool encrypting, _qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out,
                       LogBase& log) {
    // An empty piece succeeds without a look at the mode or the state. encryptLast and chunk count
    // on this when they have nothing for one of their calls.
    if (in.empty()) return true;
    if (algorithmId == CipherId::none) return out.append(in);
    // Stream ciphers leave here whatever the mode says. That is how the aead mode works for them,
    // while a block cipher set to it falls through the switch to the error.
    if (blockSize < 2) return encrypting ? encryptStream(context, in, out, log) : decryptStream(context, in, out, log);
    const int mode = algorithmId == CipherId::oldBlowfish ? int(CipherMode::ecb) : settings.cipherMode;
    switch (mode) {
        case CipherMode::cbc:
            return encrypting ? encryptCbc(context, in, out, log) : decryptCbc(context, in, out, log);
        case CipherMode::ecb:
            return encrypting ? encryptEcb(in, out, log) : decryptEcb(in, out, log);
        case CipherMode::cfb:
            return encrypting ? encryptCfb(context, in, out, log) : decryptCfb(context, in, out, log);
        case CipherMode::ofb:
            return cryptOfb(context, in, out, log);
        case CipherMode::ctr:
            return cryptCtr(context, in, out, log);
        case CipherMode::gcm:
            return gcm_process(encrypting, context, in, out, log);
    }
    return failWith(
        encrypting ? "No valid cipher mode found for encryption." : "No valid cipher mode found for decryption.", log);
}

bool _qvCrypt::encryptSegment(_qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out,
                              LogBase& log) {
    return segment(true, context, settings, in, out, log);
}

bool _qvCrypt::decryptSegment(_qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out,
                              LogBase& log) {
    return segment(false, context, settings, in, out, log);
}

// Must run before the first chunk of each message. The order matters: the cipher needs its key
// schedule before the GCM setup, which encrypts blocks with it. Input left over from an earlier
// message is dropped first.
bool _qvCrypt::beginMessage(bool encrypting, _qvSymSettings& settings, _qvCryptContext& context, LogBase& log) {
    context.savedData.secureClear();
    if (algorithmId == CipherId::none) return true;
    context.initIvFromSettings(blockSize, settings);
    if (!initCrypt(encrypting, settings, &context, log)) return failWith("initCrypt failed.", log);
    if (settings.cipherMode == CipherMode::gcm) {
        if (encrypting) return gcm_encrypt_setup(context, settings, log) || failWith("gcm_encrypt_setup failed.", log);
        return gcm_decrypt_setup(context, settings, log) || failWith("gcm_decrypt_setup failed.", log);
    }
    if (settings.cipherMode == CipherMode::aead) {
        if (encrypting)
            return aead_encrypt_setup(context, settings, log) || failWith("stream aead_encrypt_setup failed.", log);
        return aead_decrypt_setup(context, settings, log) || failWith("stream aead_decrypt_setup failed.", log);
    }
    return true;
}

// The end of a message, or all of it.
bool _qvCrypt::encryptLast(_qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out,
                           LogBase& log) {
    // From here on, any return except the last one takes back what was appended to out.
    AppendedText appended(out);
    SecretBytes padded;  // the last bytes of the text with their padding: the caller's memory is not touched
    if (usesPadding(settings)) {
        const size_t block = paddingBlock(*this, settings, in.size());
        // Splitting at 16 leaves whole blocks in front for block sizes of 8 and 16 alike. A text
        // of 37 bytes gives 32 that are encrypted in place and 5 that are copied and padded; with
        // PKCS7 and 16-byte blocks, 11 more bytes complete them.
        padded.append(in.last(in.size() % 16));
        in = in.first(in.size() - padded.getSize());
        // A scheme that counts its bytes adds at least one, so 0 means failure. For the others, 0
        // may just mean that the text already fits.
        if (padded.appendPadding(settings.paddingScheme, block) == 0 && removesPadding(settings))
            return failWith("Failed to generate random bytes.", log);
        out.getAppendPtr(in.size() + padded.getSize());  // at once: a long text is not moved for its last block
    }
    // Both calls continue the same state in context, so the output equals that of one run over the
    // padded text.
    if (!segment(true, context, settings, in, out, log) || !segment(true, context, settings, padded.bytes(), out, log))
        return failWith("encrypt segment failed.", log);
    if (algorithmId != CipherId::none) {
        // The tag covers the whole encrypted text, so it can only be made now. It ends up in
        // settings.authTag.
        if (settings.cipherMode == CipherMode::gcm && !gcm_encrypt_finalize(context, settings, log))
            return failWith("gcm_encrypt_finalize failed.", log);
        if (settings.cipherMode == CipherMode::aead && !aead_encrypt_finalize(context, settings, log))
            return failWith("stream aead_encrypt_finalize failed.", log);
    }
    return appended.keep();
}

bool _qvCrypt::decryptLast(_qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out,
                           LogBase& log) {
    AppendedText appended(out);
    if (!segment(false, context, settings, in, out, log)) return failWith("decryptSegment failed.", log);
    if (algorithmId != CipherId::none) {
        // The tag is checked before keep(), so a text whose tag does not match is wiped from out
        // and never reaches the caller.
        if (settings.cipherMode == CipherMode::gcm && !gcm_decrypt_finalize(context, settings, log)) return false;
        if (settings.cipherMode == CipherMode::aead && !aead_decrypt_finalize(context, settings, log))
            return failWith("stream aead_decrypt_finalize failed.", log);
    }
    // The last byte may be the count of padding bytes. If it is larger than what this call
    // appended, removing that many would cut into what out held before. With 16 new bytes and a
    // last byte of 32, unpad is not called, and the call still succeeds.
    if (usesPadding(settings) && out.lastByte() <= appended.size())
        out.unpad(settings.paddingScheme, paddingBlock(*this, settings, in.size()));
    return appended.keep();
}

bool _qvCrypt::encryptAll(_qvSymSettings& settings, Bytes in, DataBuffer& out, LogBase& log) {
    if (algorithmId == CipherId::none) return out.append(in);
    // A fresh context for each call, so nothing carries over between messages.
    _qvCryptContext context;
    return beginMessage(true, settings, context, log) && encryptLast(context, settings, in, out, log);
}

bool _qvCrypt::decryptAll(_qvSymSettings& settings, Bytes in, DataBuffer& out, LogBase& log) {
    if (algorithmId == CipherId::none) return out.append(in);
    // Nothing to decrypt is a success, except with a tag: then even an empty text must have its
    // tag checked.
    if (in.empty() && !settings.isGcmOrAead()) return true;
    _qvCryptContext context;
    return beginMessage(false, settings, context, log) && decryptLast(context, settings, in, out, log);
}

// Call beginMessage first, then this for each piece, with final set on the last one, which may be
// empty. The output of a call can be shorter than its input, because some bytes wait in savedData.
bool _qvCrypt::chunk(bool encrypting, _qvCryptContext& context, _qvSymSettings& settings, bool final, Bytes in,
                     DataBuffer& out, LogBase& log) {
    if (algorithmId == CipherId::none) return out.append(in);
    DataBuffer& saved = context.savedData;
    const bool mayEndInTag = !encrypting && settings.cipherMode == CipherMode::aead;
    if (final) {
        if (!saved.isEmpty()) {
            // From here in is a view of saved, which is why saved is cleared only after the last
            // use of in.
            saved.append(in);
            in = saved.bytes();
        }
        if (in.empty() && !encrypting && log.isVerbose()) log.LogInfo("Zero input bytes for final chunk.");
        // There are messages in chunks that end in their tag. It is not text: the tag that is expected, or, where none
        // is given, the one to check.
        const bool tagGiven = !settings.authTag.isEmpty();
        // A tag that was given is compared with the last 16 bytes: if they match, they are cut
        // off; if not, they stay text. With none given, the end itself becomes the expected tag,
        // so it matches and is cut. Either way decryptLast then checks the tag against the text.
        if (mayEndInTag && in.size() >= tagSize) {
            const Bytes end = in.last(tagSize);
            if (!tagGiven) settings.authTag.append(end);
            if (settings.authTag.getSize() == tagSize &&
                equalInConstantTime(end.data(), settings.authTag.getData(), tagSize))
                in = in.first(in.size() - tagSize);
        }
        const bool success =
            encrypting ? encryptLast(context, settings, in, out, log) : decryptLast(context, settings, in, out, log);
        if (mayEndInTag && !tagGiven) settings.authTag.clear();  // the next message has its own
        saved.secureClear();
        return success;
    }

    AppendedText appended(out);
    // What may turn out to be padding or a tag waits for the last chunk.
    const size_t keep = mayEndInTag ? tagSize : !encrypting && usesPadding(settings) && removesPadding(settings);
    const size_t unit = chunkUnit(), available = saved.getSize() + in.size();
    // For removable padding keep is 1, which is enough to hold back the last unit: 32 bytes in
    // units of 16 give 31 / 16 * 16 = 16. With 10 bytes saved and 30 new ones, 39 / 16 * 16 = 32
    // can go now.
    size_t now = available > keep ? (available - keep) / unit * unit : 0;
    if (now == 0 && !encrypting && log.isVerbose()) log.LogInfo("Not enough accumulated input for a single block...");
    if (now && !saved.isEmpty()) {
        // Saved bytes go first, filled up to a whole unit from the new input. With 10 saved and
        // now = 32, first is 16 and 6 bytes are taken over; the rest of the input is then used
        // where it lies, without a copy.
        const size_t first = std::min(now, (saved.getSize() + unit - 1) / unit * unit);
        if (first > saved.getSize()) {
            const size_t filling = first - saved.getSize();
            saved.append(in.first(filling));
            in = in.subspan(filling);
        }
        if (!segment(encrypting, context, settings, saved.bytes().first(first), out, log)) return false;
        // Afterwards either saved is empty or now is 0. So no new byte is processed ahead of an
        // older one that still waits, and the append below keeps the order.
        saved.removeHead(first);
        now -= first;
    }
    if (!segment(encrypting, context, settings, in.first(now), out, log)) return false;
    // With now = 0 this saves the whole input, and nothing comes out.
    saved.append(in.subspan(now));
    return appended.keep();
}

bool _qvCrypt::encryptChunk(_qvCryptContext& context, _qvSymSettings& settings, bool final, Bytes in, DataBuffer& out,
                            LogBase& log) {
    return chunk(true, context, settings, final, in, out, log);
}

bool _qvCrypt::decryptChunk(_qvCryptContext& context, _qvSymSettings& settings, bool final, Bytes in, DataBuffer& out,
                            LogBase& log) {
    // Opens its log scope with the verbose flag, as it may be called for many small pieces.
    LogContextExitor scope(log, "decryptChunk", log.isVerbose());
    return chunk(false, context, settings, final, in, out, log);
}

}  // namespace quarvel
