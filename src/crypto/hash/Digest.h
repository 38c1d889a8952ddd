#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace quarvel {

class DataBuffer;
class LogBase;
class ProgressMonitor;
class StringBuffer;
class _qvBufferSet;
class _qvDataSource;

// What all digest classes share. A new object is ready for its first message: update it with the bytes, in pieces
// of any size, and final writes the digest. After that, initialize starts the next message. An object is a plain
// value: a copy goes on from where the original stood. It is wiped when it goes.
//
// The one-shot forms start a message of their own each time.
class Digest {
public:
    using Bytes = std::span<const uint8_t>;

    virtual ~Digest() = default;

    virtual size_t blockSize() const = 0;  // in bytes; the length of an HMAC's padded key
    virtual size_t digestSize() const = 0;
    static constexpr size_t maxBlockSize = 144, maxDigestSize = 64;

    virtual void initialize() = 0;
    void update(const void* data, size_t size) {
        if (data && size) absorb({static_cast<const uint8_t*>(data), size});
    }
    void update(Bytes bytes) { update(bytes.data(), bytes.size()); }
    void final(uint8_t* out) {
        if (out) finish(out);
    }

    void digestBytes(const void* data, size_t size, uint8_t* out);
    void digestData(const DataBuffer& data, uint8_t* out);
    void digestString(const StringBuffer& text, uint8_t* out);
    void digestBufferSet(const _qvBufferSet& set, uint8_t* out);
    // Everything that a source delivers. The copy, if there is one, receives the bytes as well.
    bool digestSource(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor, LogBase& log);

protected:
    Digest() = default;
    Digest(const Digest&) = default;
    Digest& operator=(const Digest&) = default;

    virtual void absorb(Bytes bytes) = 0;
    virtual void finish(uint8_t* out) = 0;
    virtual const char* abortMessage() const = 0;
};

}  // namespace quarvel
