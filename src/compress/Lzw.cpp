/*
 * Compresses and restores LZW streams: a flags byte, after two mark bytes in the full form, then
 * codes of 9 to 16 bits, lowest bits first. Compressor extends a known string byte by byte and
 * writes its code through CodeWriter when it can grow no further; Decompressor rebuilds the same
 * entries from the codes alone. Both must change the width and skip the rest of a group at the
 * same code, or all that follows is misread. Both keep their state between calls, so strings and
 * codes may cross the borders of the chunks that the stream functions read.
 */
#include "compress/Lzw.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "compress/FileCodec.h"
#include "compress/SourceWindow.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

namespace {

constexpr uint8_t mark[2] = {0x1F, 0x9D};
constexpr uint8_t blockMode = 0x80;  // flag: code 256 clears the dictionary
constexpr unsigned firstWidth = 9, mostWidth = 16;
constexpr unsigned clearCode = 256;

// Codes come in groups of eight. A new width, and a clear code, start a new group; what is left of the old one is
// skipped.
constexpr unsigned groupSize = 8;

class CodeWriter {
public:
    explicit CodeWriter(std::vector<uint8_t>& out) : m_out(out) {}

    unsigned width() const { return m_width; }
    // The code must fit the current width, since nothing is masked off. At most 7 bits are waiting
    // from before, so m_bits has ample room.
    void put(unsigned code) {
        m_bits |= uint64_t(code) << m_count;
        m_count += m_width;
        m_inGroup = (m_inGroup + 1) % groupSize;
        while (m_count >= 8) putByte();
    }
    void startGroup(unsigned width) {
        // The loop counts on its own variable because put() changes m_inGroup: after three codes
        // it writes five zeros in the old width and leaves m_inGroup at 0. Eight codes fill whole
        // bytes at any width, so the new group starts on a byte.
        for (unsigned i = m_inGroup; i % groupSize; ++i) put(0);
        m_width = width;
    }
    void finish() {
        // Fills the last byte up with zeros. m_count falls below 0 here, so nothing may be put
        // afterwards.
        if (m_count > 0) putByte();
    }

private:
    void putByte() {
        m_out.push_back(uint8_t(m_bits));
        m_bits >>= 8;
        m_count -= 8;
    }

    std::vector<uint8_t>& m_out;
    uint64_t m_bits = 0;
    int m_count = 0;
    unsigned m_width = firstWidth, m_inGroup = 0;
};

// Finds the code of a known string followed by a byte.
class Dictionary {
public:
    // The codes can stay, since they are read only where a key is known.
    void clear() { std::fill(m_keys.begin(), m_keys.end(), noKey); }

    // The place of the pair, or the free one where it belongs.
    size_t find(unsigned code, uint8_t byte) const {
        // A code has at most 16 bits, so no key equals noKey. At most 65536 - 257 pairs share
        // 131072 places, so the search always ends at the key or a free place.
        const uint32_t key = code << 8 | byte;
        size_t slot = (key * 0x9E3779B1u) >> (32 - slotBits);
        while (m_keys[slot] != key && m_keys[slot] != noKey) slot = (slot + 1) % slots;
        return slot;
    }
    bool known(size_t slot) const { return m_keys[slot] != noKey; }
    unsigned codeAt(size_t slot) const { return m_codes[slot]; }
    // The slot must come from find() for the same pair, with no change in between, or later
    // searches will miss the entry.
    void add(size_t slot, unsigned code, uint8_t byte, unsigned newCode) {
        m_keys[slot] = code << 8 | byte;
        m_codes[slot] = uint16_t(newCode);
    }

private:
    static constexpr unsigned slotBits = 17;
    static constexpr size_t slots = size_t(1) << slotBits;
    static constexpr uint32_t noKey = ~0u;
    std::vector<uint32_t> m_keys = std::vector<uint32_t>(slots, noKey);
    std::vector<uint16_t> m_codes = std::vector<uint16_t>(slots);
};

class Compressor {
public:
    explicit Compressor(std::vector<uint8_t>& out) : m_writer(out) {}

    // flushed: bytes of output that have left the buffer.
    void add(std::span<const uint8_t> in, uint64_t flushed, const std::vector<uint8_t>& out) {
        for (uint8_t byte : in) {
            ++m_read;
            // True only for the very first byte; after it a string is always in progress, even
            // from one call to the next.
            if (m_current == none) {
                m_current = byte;
                continue;
            }
            const size_t slot = m_dictionary.find(m_current, byte);
            if (m_dictionary.known(slot)) {
                m_current = m_dictionary.codeAt(slot);
                continue;
            }
            m_writer.put(m_current);
            if (m_next < 1u << mostWidth) {
                m_dictionary.add(slot, m_current, byte, m_next++);
                // When m_next reaches 513, code 512 has just been given out and may be the next
                // one written, so ten bits are needed now. The reader adds the same entry one code
                // later, which is why it compares with >= instead.
                if (m_next > 1u << m_writer.width() && m_writer.width() < mostWidth)
                    m_writer.startGroup(m_writer.width() + 1);
            } else if (m_read >= m_nextCheck) {
                // Must come after put(): the old string's code belongs before the clear code. The
                // new string is a single byte, which an empty dictionary knows too.
                considerClearing(flushed + out.size());
            }
            m_current = byte;
        }
    }
    void finish() {
        // The string still in progress has not been written yet; without input there is none.
        if (m_current != none) m_writer.put(m_current);
        m_writer.finish();
    }

private:
    static constexpr unsigned none = ~0u;
    static constexpr uint64_t checkInterval = 10000;

    // Once the dictionary is full: starts a new one when the old one no longer fits the data.
    void considerClearing(uint64_t written) {
        m_nextCheck = m_read + checkInterval;
        // Bytes read for each byte written since the start, times 256. 30000 read and 10000
        // written give 768; if 40000 and 14000 follow, the 731 is lower and clears the dictionary.
        const uint64_t ratio = m_read * 256 / std::max<uint64_t>(written, 1);
        if (ratio >= m_bestRatio) {
            m_bestRatio = ratio;
            return;
        }
        // With 0 here, the first check after the dictionary has filled again only sets a new mark
        // to beat.
        m_bestRatio = 0;
        m_writer.put(clearCode);
        // The clear code and the filling after it still have the old width, so the width falls
        // only now.
        m_writer.startGroup(firstWidth);
        m_dictionary.clear();
        m_next = clearCode + 1;
    }

    CodeWriter m_writer;
    Dictionary m_dictionary;
    unsigned m_current = none;  // the code of the string read so far
    unsigned m_next = clearCode + 1;
    uint64_t m_read = 0, m_nextCheck = checkInterval, m_bestRatio = 0;
};

class Decompressor {
public:
    // The low five bits of the flags give the largest width, and values below 9 count as 9.
    // Without block mode 256 is an ordinary code, so the entries start there.
    explicit Decompressor(uint8_t flags)
        : m_lastWidth(std::clamp<unsigned>(flags & 0x1F, firstWidth, mostWidth)),
          m_clears(flags & blockMode),
          m_next(m_clears ? clearCode + 1 : clearCode) {
        for (unsigned byte = 0; byte < 256; ++byte) m_entries[byte] = {1, 0, uint8_t(byte), uint8_t(byte)};
    }

    // Decodes the whole codes at the start of in, which it takes away; stops early when out is full.
    bool decode(std::span<const uint8_t>& in, std::vector<uint8_t>& out, size_t& filled) {
        const uint64_t bits = uint64_t(in.size()) * 8;
        bool valid = true;
        // Asks for room for the longest string before each code, as output() does not check. A
        // string is at most one byte longer than the one before it, so 65536 entries cannot make
        // one that exceeds this room.
        while (valid && filled + longest <= out.size()) {
            // The skipped codes have the old width, so the width grows after the skip. If the
            // input runs out next, the new width keeps the skip from being repeated in the next
            // call.
            if (m_next >= 1u << m_width && m_width < m_lastWidth) {
                startGroup();
                ++m_width;
            }
            if (m_bit + m_width > bits) break;
            const size_t at = size_t(m_bit / 8);
            uint32_t word = 0;
            // A code starts within the first byte and ends by bit 23, so four bytes are enough.
            // Near the end fewer are copied and the rest stay zero.
            std::memcpy(&word, in.data() + at, std::min<size_t>(4, in.size() - at));
            const unsigned code = word >> (m_bit % 8) & ((1u << m_width) - 1);
            m_bit += m_width;
            m_inGroup = (m_inGroup + 1) % groupSize;

            if (code == clearCode && m_clears) {
                startGroup();
                m_width = firstWidth;
                m_next = clearCode;  // the code that follows adds an entry that nothing can name
            } else {
                valid = output(code, out, filled);
            }
        }
        // A skip can end behind the input: with 100 bytes and m_bit at 880, all 100 are taken and
        // m_bit stays at 80, so the next call passes over ten more bytes. Bytes that are not taken
        // must come again, in front of the new ones.
        const size_t used = size_t(std::min<uint64_t>(m_bit / 8, in.size()));
        m_bit -= uint64_t(used) * 8;
        in = in.subspan(used);
        return valid;
    }

    // After the last decode: whether the input ends within a code. A whole stream fills up its last byte with zeros.
    bool isCutOff(std::span<const uint8_t> rest) const {
        const uint64_t bits = uint64_t(rest.size()) * 8;
        // Fewer than 8 remaining bits lie in the last byte alone, so looking at that one is
        // enough.
        return m_bit < bits && (bits - m_bit >= 8 || rest.back() >> (m_bit % 8) != 0);
    }

    static constexpr size_t longest = 1u << mostWidth;

private:
    // A string is stored as the code of its beginning and its last byte. The first byte is kept as
    // well, so that output() need not walk the chain to find it.
    struct Entry {
        uint32_t length;
        uint16_t prefix;
        uint8_t last, first;
    };
    static constexpr unsigned none = ~0u;

    void startGroup() {
        m_bit += (groupSize - m_inGroup) % groupSize * m_width;
        m_inGroup = 0;
    }

    bool output(unsigned code, std::vector<uint8_t>& out, size_t& filled) {
        // The first code has no string before it, so it must be a plain byte and adds no entry.
        if (m_previous == none) {
            if (code >= 256) return false;
        } else {
            // A code equal to m_next names the entry made just below: the previous string followed
            // by its own first byte. In block mode, 257 right after the code for a thus means aa.
            // Higher codes have no string yet.
            if (code > m_next) return false;
            if (m_next < 1u << m_lastWidth) {
                const Entry& previous = m_entries[m_previous];
                const uint8_t last = code == m_next ? previous.first : m_entries[code].first;
                // Must be stored before the length is read below, as code may be this very entry.
                m_entries[m_next++] = {previous.length + 1, uint16_t(m_previous), last, previous.first};
            }
        }
        const size_t length = m_entries[code].length;
        uint8_t* const start = out.data() + filled;
        unsigned from = code;
        // The chain leads from the last byte to the first, so the string is written backwards from
        // its known end.
        for (uint8_t* to = start + length; to != start; from = m_entries[from].prefix) *--to = m_entries[from].last;
        filled += length;
        m_previous = code;
        return true;
    }

    std::unique_ptr<Entry[]> m_entries = std::make_unique<Entry[]>(size_t(1) << mostWidth);
    const unsigned m_lastWidth;
    const bool m_clears;
    unsigned m_width = firstWidth, m_next, m_previous = none;
    unsigned m_inGroup = 0;
    uint64_t m_bit = 0;  // where the next code starts; may lie behind the input when a group is skipped
};

}  // namespace

bool QuarvelLzw::compressStream(_qvDataSource& in, _qvOutput& out, bool fullForm, const _qvIoParams& io, LogBase& log) {
    std::vector<uint8_t> made;
    if (fullForm) made.assign(std::begin(mark), std::end(mark));
    made.push_back(blockMode | mostWidth);

    // The compressor holds a reference to made, so this vector is cleared and reused below. The
    // header in it leaves with the first codes and counts as written.
    auto compressor = std::make_unique<Compressor>(made);
    SourceWindow window(in, io, log);
    uint64_t written = 0;
    while (!window.ended()) {
        if (!window.readMore()) return false;
        compressor->add(window.unread(), written, made);
        window.keep({});
        if (!out.writeBytes(made.data(), made.size(), io, log)) return false;
        written += made.size();
        made.clear();
    }
    compressor->finish();
    return out.writeBytes(made.data(), made.size(), io, log);
}

bool QuarvelLzw::decompressStream(_qvDataSource& in, _qvOutput& out, bool fullForm, const _qvIoParams& io,
                                  LogBase& log) {
    SourceWindow window(in, io, log);
    const size_t headerSize = fullForm ? 3 : 1;
    bool readSuccess = true;
    while (readSuccess && window.unread().size() < headerSize && !window.ended()) readSuccess = window.readMore();
    const auto header = window.unread();
    if (!readSuccess || header.size() < headerSize) {
        log.LogError("Failed to read header.");
        return false;
    }
    if (fullForm && !std::equal(std::begin(mark), std::end(mark), header.begin())) {
        log.LogError("Invalid header.");
        return false;
    }
    const uint8_t flags = header[headerSize - 1];
    // Larger values end here, so the clamp in the constructor only has to raise small ones.
    if ((flags & 0x1F) > mostWidth) {
        log.LogError("maxbits too large.");
        return false;
    }
    window.keep(header.subspan(headerSize));

    Decompressor decompressor(flags);
    std::vector<uint8_t> made(4 * Decompressor::longest);
    for (;;) {
        auto unread = window.unread();
        size_t filled = 0;
        const bool valid = decompressor.decode(unread, made, filled);
        window.keep(unread);
        // decode() stops for want of input or of room. Only when a longest string would still have
        // fitted is the input known to be used up; otherwise another round with an empty buffer
        // comes before any reading.
        const bool last = window.ended() && filled + Decompressor::longest <= made.size();
        // Comes before the check of valid, so what was decoded ahead of a bad code is still
        // written.
        if (!out.writeBytes(made.data(), filled, io, log)) {
            log.LogError(last ? "Failed to write final amount to LZW output." : "Failed to write more to LZW output.");
            return false;
        }
        if (!valid) {
            log.LogError("Internal LZW failure.");
            return false;
        }
        if (last) return !decompressor.isCutOff(unread) || fail(log, "The compressed data are cut off.");
        if (filled + Decompressor::longest > made.size()) continue;
        if (!window.readMore()) {
            log.LogError("Failed to read more from LZW source.");
            log.LogDataBool("eof", window.ended());
            log.LogDataLong("readSuccess", 0);
            log.LogDataLong("numBytesReceived", 0);
            return false;
        }
    }
}

bool QuarvelLzw::compressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    // Empty data succeed without writing even the flags byte. decompressDb() accepts empty input
    // in turn, while decompressStream() would fail for want of a header.
    if (in.isEmpty()) return true;
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return compressStream(source, output, false, io, log);
}

bool QuarvelLzw::decompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    if (in.isEmpty()) return true;
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return decompressStream(source, output, false, io, log);
}

bool QuarvelLzw::compressFileToFile(const XString& inPath, const XString& outPath, const _qvIoParams& io,
                                    LogBase& log) {
    return codeFile(inPath, outPath, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return compressStream(in, out, false, io, log); });
}

bool QuarvelLzw::decompressFileToFile(const XString& inPath, const XString& outPath, const _qvIoParams& io,
                                      LogBase& log) {
    // Files use the short form too, so both directions must pass false. A full form file would
    // fail here: its first mark byte is taken for the flags and gives a width of 31.
    return codeFile(inPath, outPath, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return decompressStream(in, out, false, io, log); });
}

}  // namespace quarvel
