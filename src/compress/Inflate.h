#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "compress/InflateTable.h"

namespace quarvel {

class LogBase;
class _qvDataSource;
class _qvIoParams;
class _qvOutput;

// Decodes a deflate stream (RFC 1951), bare or in the zlib format (RFC 1950), from input that may be cut anywhere.
// Data that end early are no error: what they hold is given, and isFinished() stays false.
class InflateState {
public:
    // Deflate64 is the form of zip method 9: a window of 64 KiB, longer matches.
    explicit InflateState(bool zlib, bool deflate64 = false);
    virtual ~InflateState();

    // Decodes a chunk and passes on all that it gives. Unconsumed are the bytes of the chunk that follow the stream.
    bool inflateBlock(std::span<const uint8_t> input, size_t& unconsumed, _qvOutput& output, const _qvIoParams& io,
                      LogBase& log);
    // Decodes a whole stream and leaves the source behind it, as far as the source can go back.
    // A buffer size of 0 means the usual one.
    bool inflateSource(_qvDataSource& source, size_t bufferSize, _qvOutput& output, const _qvIoParams& io,
                       uint32_t timeoutMs, LogBase& log);

    bool isFinished() const { return m_state == State::finished; }
    // So end also data that their writer has flushed, and may go on with.
    bool isBetweenBlocks() const { return m_state == State::blockHeader; }
    // Whether the checksum that ends a zlib stream has come and is that of the data.
    bool hasRightChecksum() const { return m_zlib && isFinished() && m_receivedAdler == m_adler; }
    bool hasWrongChecksum() const { return m_zlib && isFinished() && m_receivedAdler != m_adler; }

private:
    enum class State {
        zlibHeader,
        blockHeader,
        dynamicHeader,
        codeLengthLengths,
        codeLengths,
        symbols,
        distance,
        copy,
        storedLength,
        storedCopy,
        trailer,
        finished
    };
    // The numbers that the log gives.
    enum class Error {
        none = 0,
        zlibHeader = 1,
        codeLengthCode = 2,
        literalCode = 3,
        writeAfterSymbol = 4,
        distanceCode = 5,
        writeInMatch = 6,
        storedLength = 7,
        writeInStored = 8,
        reservedBlock = 9,
        distanceUnknown = 10,
        distanceTooFar = 11
    };
    struct BitInput;
    struct Tables;

    Error decode(BitInput& in, _qvOutput& output, const _qvIoParams& io, LogBase& log);
    bool readBlockHeader(BitInput& in, Error& error);
    bool readCodeLengths(BitInput& in, Error& error);
    bool readSymbol(BitInput& in, Error& error);
    bool readDistance(BitInput& in, Error& error);
    void copyMatch();
    void copyStored(BitInput& in);
    Error decodeFast(BitInput& in);
    Error decodeFastPlain(BitInput& in);
    Error decodeFastNative(BitInput& in);
    bool passOn(_qvOutput& output, const _qvIoParams& io, LogBase& log);
    bool makeRoom(_qvOutput& output, const _qvIoParams& io, LogBase& log);

    const bool m_zlib, m_deflate64;
    State m_state;
    Error m_error = Error::none;  // it stays: what follows damaged data means nothing
    bool m_finalBlock = false;
    uint32_t m_adler = 1, m_receivedAdler = 0;

    uint64_t m_bits = 0;
    unsigned m_bitCount = 0;

    unsigned m_literalCodes = 0, m_distanceCodes = 0, m_codeLengthCodes = 0, m_lengthIndex = 0;
    std::array<uint8_t, 320> m_lengths;  // first those of the code lengths' own code
    std::unique_ptr<Tables> m_dynamic;
    const Tables* m_tables = nullptr;

    uint32_t m_matchLength = 0, m_distance = 0, m_storedLeft = 0;

    // The window and behind it what is decoded next; when it is full, its end becomes the window.
    std::unique_ptr<uint8_t[]> m_buffer;
    size_t m_position = 0, m_passedOn = 0;
};

}  // namespace quarvel
