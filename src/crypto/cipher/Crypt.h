#pragma once

#include <memory>
#include <span>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/cipher/CryptContext.h"
#include "crypto/cipher/SymSettings.h"

namespace quarvel {

class _qvDataSource;
class _qvIoParams;
class _qvOutput;

// A symmetric cipher, and all that can be done with one: whole buffers, messages in chunks, sources.
//
// A cipher holds one key at a time and serves one operation at a time. What it encrypts or decrypts is appended
// to the output, which is another buffer than the input; a failed call takes back what it appended, so that no text
// that failed its check is ever seen.
// Bad padding is no failure: the text then comes with all its bytes.
class _qvCrypt {
public:
    using Bytes = std::span<const uint8_t>;

    virtual ~_qvCrypt() = default;
    _qvCrypt(const _qvCrypt&) = delete;
    _qvCrypt& operator=(const _qvCrypt&) = delete;

    const int algorithmId;
    const char* const name;
    const size_t blockSize;  // 8 or 16; 1 for a stream cipher
    const size_t unitSize;   // chunks are cut into multiples of this

    // What a cipher provides.

    // Sets the key, for both directions. Stream ciphers and counter modes start in the context, too.
    virtual bool initCrypt(bool encrypting, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) = 0;
    // Independent blocks. Input and output may be the same memory.
    virtual void encryptBlocks(const uint8_t* /*in*/, uint8_t* /*out*/, size_t /*count*/) {}
    virtual void decryptBlocks(const uint8_t* /*in*/, uint8_t* /*out*/, size_t /*count*/) {}
    virtual void encryptCbcBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t count);
    void encryptBlock(const uint8_t* in, uint8_t* out) { encryptBlocks(in, out, 1); }
    void decryptBlock(const uint8_t* in, uint8_t* out) { decryptBlocks(in, out, 1); }
    // The stream goes on from call to call.
    virtual bool encryptStream(_qvCryptContext&, Bytes /*in*/, DataBuffer& /*out*/, LogBase&) { return false; }
    virtual bool decryptStream(_qvCryptContext&, Bytes /*in*/, DataBuffer& /*out*/, LogBase&) { return false; }
    // A stream with a tag: set up after initCrypt, then the text, then the end.
    virtual bool aead_encrypt_setup(_qvCryptContext&, _qvSymSettings&, LogBase&) { return false; }
    virtual bool aead_encrypt_finalize(_qvCryptContext&, _qvSymSettings&, LogBase&) { return false; }
    virtual bool aead_decrypt_setup(_qvCryptContext&, _qvSymSettings&, LogBase&) { return false; }
    virtual bool aead_decrypt_finalize(_qvCryptContext&, _qvSymSettings&, LogBase&) { return false; }

    // Whole buffers: one message each, from the settings' IV on. The tag of GCM and AEAD is in the settings,
    // the computed one after encryption, the expected one before decryption.
    bool encryptAll(_qvSymSettings& settings, Bytes in, DataBuffer& out, LogBase& log);
    bool decryptAll(_qvSymSettings& settings, Bytes in, DataBuffer& out, LogBase& log);
    bool encryptAll(_qvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log) {
        return encryptAll(settings, in.bytes(), out, log);
    }
    bool decryptAll(_qvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log) {
        return decryptAll(settings, in.bytes(), out, log);
    }

    // A message in chunks of any size: begin it, then hand over each chunk and say which is the last, which may
    // be empty. Together they give what the whole buffer gives.
    bool beginMessage(bool encrypting, _qvSymSettings& settings, _qvCryptContext& context, LogBase& log);
    bool encryptChunk(_qvCryptContext& context, _qvSymSettings& settings, bool final, Bytes in, DataBuffer& out,
                      LogBase& log);
    bool decryptChunk(_qvCryptContext& context, _qvSymSettings& settings, bool final, Bytes in, DataBuffer& out,
                      LogBase& log);

    // Whole blocks, or the bytes of a stream, in the middle of a message: neither padding nor tag. Protocols that
    // frame their own records use these after beginMessage.
    bool encryptSegment(_qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out, LogBase& log);
    bool decryptSegment(_qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out, LogBase& log);

    // Everything that a source yields, up to a total. An empty source gives an empty output. When a tag is wrong,
    // the output is reset.
    bool encryptSourceToOutput(_qvSymSettings& settings, _qvDataSource& source, uint64_t total, _qvOutput& out,
                               const _qvIoParams& io, LogBase& log);
    bool decryptSourceToOutput(_qvSymSettings& settings, _qvDataSource& source, uint64_t total, _qvOutput& out,
                               const _qvIoParams& io, LogBase& log);

    bool usesPadding(const _qvSymSettings& settings) const;

    // The modes. CFB and OFB take a last block that is not whole, CTR cuts anywhere, the others need whole blocks.
    bool encryptCbc(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log);
    bool decryptCbc(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log);
    bool encryptEcb(Bytes in, DataBuffer& out, LogBase& log);
    bool decryptEcb(Bytes in, DataBuffer& out, LogBase& log);
    bool encryptCfb(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log);
    bool decryptCfb(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log);
    bool cryptOfb(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log);
    bool cryptCtr(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log);
    // The counter mode of encrypted zip entries, in place: the first bytes of the counter block count, the lowest
    // first, and each block is counted up before its use. Start with zeros and position 16.
    void cryptCtrLittleEndian(std::span<uint8_t> data, uint8_t* counter, size_t counterLength, uint8_t* keystream,
                              size_t& position);

    // GCM, for ciphers with blocks of 16 bytes. One key may serve many messages, each with its own setup.
    bool gcm_encrypt_setup(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log);
    bool gcm_decrypt_setup(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log);
    bool gcm_process(bool encrypting, _qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log);
    bool gcm_encrypt_finalize(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log);
    bool gcm_decrypt_finalize(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log);

protected:
    _qvCrypt(int id, const char* cipherName, size_t block, size_t unit)
        : algorithmId(id), name(cipherName), blockSize(block), unitSize(unit) {}

    // For the key setup of block ciphers: loads the counter when the mode counts.
    void initCounter(const _qvSymSettings& settings, _qvCryptContext* context) const;

private:
    bool segment(bool encrypting, _qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out,
                 LogBase& log);
    bool chunk(bool encrypting, _qvCryptContext& context, _qvSymSettings& settings, bool final, Bytes in,
               DataBuffer& out, LogBase& log);
    bool encryptLast(_qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out, LogBase& log);
    bool decryptLast(_qvCryptContext& context, _qvSymSettings& settings, Bytes in, DataBuffer& out, LogBase& log);
    bool sourceToOutput(bool encrypting, _qvSymSettings& settings, _qvDataSource& source, uint64_t total,
                        _qvOutput& out, const _qvIoParams& io, LogBase& log);
    size_t chunkUnit() const;

    bool refuseUnlessWhole(Bytes in, const char* message, LogBase& log) const;
    void gcmStart(_qvGcmContext& gcm, _qvSymSettings& settings);
    bool gcmTag(_qvGcmContext& gcm, uint8_t* tag, LogBase& log);
};

// Copies.
class _qvCryptNone final : public _qvCrypt {
public:
    _qvCryptNone() : _qvCrypt(CipherId::none, "none", 1, 1) {}
    bool initCrypt(bool, _qvSymSettings&, _qvCryptContext*, LogBase&) override { return true; }
};

// The cipher of an id. Null for ids that name none.
std::unique_ptr<_qvCrypt> createNewCrypt(int id);
// Appends the name; false for an id without one.
bool cryptAlgorithmIdToName(int id, StringBuffer& out);
// Reads a name as people write it. An unknown one means AES.
int cryptAlgorithmNameToId(TextView name, bool* found = nullptr);

// AES-GCM in one call, with the whole tag of 16 bytes. The output is replaced; it may be the input.
bool aesGcmEncrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& plain,
                   DataBuffer& out, DataBuffer& tag, LogBase& log);
bool aesGcmDecrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& encrypted,
                   const DataBuffer& tag, DataBuffer& out, LogBase& log);

}  // namespace quarvel
