/*
 * Compresses a source into an LZMA stream by searching for the cheapest sequence of literals,
 * repeats and matches. lzmaCompress writes the properties, fills the match finder and calls
 * encodeSome until the source is used up, passing on the coded bytes as they gather. In
 * encodeSome, findWay prices a stretch of at most 4096 bytes as a graph with one node per byte,
 * and code then puts the chosen steps through the range coder, which adapts the model. code has to
 * make the decoder's decisions bit for bit, while prices only guide the choice. No end mark is
 * written, so whoever decodes the stream needs its size.
 */
#include "compress/LzmaEncoder.h"

#include <algorithm>

#include "compress/LzmaMatchFinder.h"
#include "compress/LzmaPrices.h"
#include "compress/SourceWindow.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

using namespace lzma;

namespace {

// Turns decisions into bytes, as the counterpart of the decoder's Bits. m_low is the lower end of
// the current range, and its bit 32 is a carry that the bytes have yet to receive. The vector may
// be emptied at any time, because a byte goes into it only when no carry can reach it any more;
// finish comes once, at the end.
class RangeEncoder {
public:
    void put(uint16_t& probability, unsigned bit) {
        // A 0 gets the lower part of the range and a 1 the upper. The probability has to move just
        // as in the decoder, or the two would drift apart.
        const uint32_t bound = (m_range >> probabilityBits) * probability;
        if (bit == 0) {
            m_range = bound;
            probability = uint16_t(probability + (((1u << probabilityBits) - probability) >> moveBits));
        } else {
            m_low += bound;
            m_range -= bound;
            probability = uint16_t(probability - (probability >> moveBits));
        }
        normalize();
    }
    void putEven(uint32_t value, unsigned bits) {
        while (bits > 0) {
            m_range >>= 1;
            if (value >> --bits & 1) m_low += m_range;
            normalize();
        }
    }
    template <unsigned bits>
    void putTree(uint16_t* probabilities, unsigned value) {
        unsigned symbol = 1;
        // symbol is the path so far behind a leading 1: the value 5 in 3 bits uses entries 1, 3
        // and 6.
        for (unsigned i = bits; i-- > 0; symbol = 2 * symbol + (value >> i & 1))
            put(probabilities[symbol], value >> i & 1);
    }
    void putReverseTree(uint16_t* probabilities, unsigned bits, unsigned value) {
        for (unsigned symbol = 1; bits > 0; --bits, value >>= 1) {
            put(probabilities[symbol], value & 1);
            symbol = 2 * symbol + (value & 1);
        }
    }
    void finish() {
        for (int i = 0; i < 5; ++i) shift();
    }

    std::vector<uint8_t> bytes;

private:
    void normalize() {
        if (m_range >= 1u << 24) return;
        m_range <<= 8;
        shift();
    }
    // A byte of 0xFF waits, since a carry would change it and the byte before.
    void shift() {
        // With 0x12 held, two bytes of 0xFF behind it and a carry, 0x13, 0x00 and 0x00 go out.
        // Without a carry, a top byte of 0xFF is only counted.
        if (uint32_t(m_low) < 0xFF000000 || m_low >> 32) {
            const uint8_t carry = uint8_t(m_low >> 32);
            for (; m_waiting > 0; --m_waiting, m_held = 0xFF) bytes.push_back(uint8_t(m_held + carry));
            m_held = uint8_t(m_low >> 24);
        }
        ++m_waiting;
        m_low = uint32_t(m_low) << 8;
    }

    uint64_t m_low = 0;
    uint32_t m_range = 0xFFFFFFFF;
    uint8_t m_held = 0;
    // Includes the held byte. Starting with one held 0 makes the stream begin with the 0 byte that
    // the decoder demands.
    uint64_t m_waiting = 1;
};

// One thing to code: a literal, a repeat of one of the last four distances (0 to 3), or a match.
struct Step {
    // A match stores its distance plus 4, so distance 1 becomes 5 and the values 0 to 3 stay free
    // for repeats.
    static constexpr uint32_t literal = ~0u, firstDistance = 4;
    uint32_t length;
    uint32_t what;
};

// Follows the state and distances that the decoder will have at the same place. Distances are
// whole here, not minus 1, so they start at 1 where the decoder has 0.
struct History {
    unsigned state = 0;
    std::array<uint32_t, 4> distance{1, 1, 1, 1};

    void apply(const Step& step) {
        if (step.what == Step::literal) {
            state = afterLiteral(state);
        } else if (step.what < Step::firstDistance) {
            state = step.length == 1 ? afterShortRepeat(state) : afterRepeat(state);
            std::rotate(distance.begin(), distance.begin() + step.what, distance.begin() + step.what + 1);
        } else {
            state = afterMatch(state);
            distance = {step.what - Step::firstDistance, distance[0], distance[1], distance[2]};
        }
    }
};

uint32_t commonLength(const uint8_t* a, const uint8_t* b, uint32_t limit, uint32_t from = 0) {
    while (from < limit && a[from] == b[from]) ++from;
    return from;
}

// Codes data by the cheapest of many ways: it prices all steps from each byte to those behind it, as the
// probabilities stand, and then takes the way that costs least.
class Encoder {
public:
    explicit Encoder(const LzmaProperties& properties)
        : m_properties(properties),
          m_finder(properties.dictionary, horizon + 2 * maxMatch),
          m_literals(size_t(0x300) << (properties.lc + properties.lp), even),
          m_nodes(horizon + 1) {
        m_model.reset();
        updatePrices();
    }

    LzmaMatchFinder& finder() { return m_finder; }
    std::vector<uint8_t>& bytes() { return m_coder.bytes; }
    // Codes the next bytes; a part of them in any case.
    void encodeSome();
    void finish() { m_coder.finish(); }

private:
    static constexpr uint32_t horizon = 4096;
    static constexpr uint32_t niceLength = LzmaMatchFinder::longestSearched;
    static constexpr Price infinite = 1u << 30;

    // The cheapest way to a byte found so far: from an earlier one by one step, which may bring along a literal (not
    // after a literal) and a repeat of the distance in use then.
    struct Node {
        Price price;
        uint32_t from;
        Step step;
        uint32_t repeatLength;  // 0: the step alone
        // Valid only once findWay has reached the node; until then a cheaper offer may still
        // replace the step that leads here.
        History history;
    };

    unsigned positionState(uint32_t ahead) const {
        return unsigned(m_position + ahead) & ((1u << m_properties.pb) - 1);
    }
    uint16_t* literalModel(uint64_t position, uint8_t before) {
        const unsigned low = unsigned(position) & ((1u << m_properties.lp) - 1);
        return &m_literals[size_t(0x300) * ((low << m_properties.lc) + (before >> (8 - m_properties.lc)))];
    }

    void readMatches();
    uint32_t findWay();
    void relax(uint32_t at, const uint8_t* data, uint32_t available);
    void offer(uint32_t to, Price price, uint32_t from, Step step, uint32_t repeatLength = 0);
    void offerWithRepeat(uint32_t from, const uint8_t* data, uint32_t available, Price price, Step step,
                         uint32_t distance);
    Price literalPrice(const History& history, uint32_t ahead, const uint8_t* data);
    Price repeatPrice(unsigned state, unsigned positionState, uint32_t which) const;
    void updatePrices();

    void code(const Step& step, const uint8_t* data);
    void codeLength(LengthProbabilities& p, uint32_t length, unsigned positionState);

    const LzmaProperties m_properties;
    RangeEncoder m_coder;
    LzmaMatchFinder m_finder;
    Probabilities m_model;
    std::vector<uint16_t> m_literals;
    History m_history;
    uint64_t m_position = 0;  // of the next byte to code
    uint32_t m_read = 0;      // how far the finder is ahead of it

    BitPricer m_price;
    LengthPrices m_matchLengths, m_repeatLengths;
    DistancePrices m_distances;
    unsigned m_matchesUntilPrices = 0, m_alignsUntilPrices = 0;

    std::vector<Node> m_nodes;
    uint32_t m_last = 0;  // the furthest node that can be reached
    std::vector<Step> m_way;
    std::vector<LzmaMatchFinder::Match> m_matches;  // at the byte that the finder read last
};

// Tables of prices are a snapshot, while the probabilities move with each coded bit. Stale prices
// affect only which steps are chosen, not whether the stream can be decoded. They are renewed
// after 128 matches, and those of the align bits after 16 uses.
void Encoder::updatePrices() {
    m_matchLengths.update(m_model.matchLength, m_price);
    m_repeatLengths.update(m_model.repeatLength, m_price);
    m_distances.update(m_model, m_price);
    m_distances.updateAlign(m_model, m_price);
    m_matchesUntilPrices = 128;
    m_alignsUntilPrices = 16;
}

// The finder looks for no more than a nice length; the best match may go on.
void Encoder::readMatches() {
    // Position and limit are taken before next(), which moves the finder on.
    const uint8_t* const data = m_finder.current();
    const uint32_t limit = uint32_t(std::min<size_t>(m_finder.available(), maxMatch));
    const auto found = m_finder.next();
    m_matches.assign(found.begin(), found.end());
    if (!m_matches.empty() && m_matches.back().length == niceLength)
        m_matches.back().length = commonLength(data, data - m_matches.back().distance, limit, niceLength);
    ++m_read;
}

Price Encoder::literalPrice(const History& history, uint32_t ahead, const uint8_t* data) {
    const uint64_t position = m_position + ahead;
    const uint16_t* const model = literalModel(position, position ? data[-1] : 0);
    Price price = m_price(m_model.isMatch[history.state][positionState(ahead)], 0);
    if (history.state < firstMatchState) return price + m_price.tree<8>(model, data[0]);
    uint32_t offset = 0x100, match = *(data - history.distance[0]);
    // symbol >> 8 is the entry in the tree, a leading 1 and the bits already priced, and bit 7 is
    // the bit to price now. After eight shifts the leading 1 reaches 0x10000 and ends the loop.
    for (uint32_t symbol = data[0] | 0x100; symbol < 0x10000; symbol <<= 1) {
        match <<= 1;
        price += m_price(model[offset + (match & offset) + (symbol >> 8)], symbol >> 7 & 1);
        // Becomes 0 at the first bit that differs from the byte at the last distance, in step with
        // the decoder.
        offset &= ~(match ^ (symbol << 1));
    }
    return price;
}

// Without the length, or whole for a single byte.
inline Price Encoder::repeatPrice(unsigned state, unsigned positionState, uint32_t which) const {
    if (which == 0)
        return m_price(m_model.notFirstRepeat[state], 0) + m_price(m_model.isLongRepeat[state][positionState], 1);
    Price price = m_price(m_model.notFirstRepeat[state], 1) + m_price(m_model.notSecondRepeat[state], which > 1);
    if (which > 1) price += m_price(m_model.notThirdRepeat[state], which - 2);
    return price;
}

// Keeps the cheapest way to a byte; at an equal price the earlier offer stays. Nodes up to the
// furthest offer are opened as infinite, and none may lie beyond horizon, the last index of
// m_nodes.
inline void Encoder::offer(uint32_t to, Price price, uint32_t from, Step step, uint32_t repeatLength) {
    while (m_last < to) m_nodes[++m_last].price = infinite;
    Node& node = m_nodes[to];
    if (price >= node.price) return;
    node.price = price;
    node.from = from;
    node.step = step;
    node.repeatLength = repeatLength;
}

// Data often go on as before after one changed byte. Offers the step, that byte and what then repeats as one.
void Encoder::offerWithRepeat(uint32_t from, const uint8_t* data, uint32_t available, Price price, Step step,
                              uint32_t distance) {
    // A literal is itself the changed byte; behind any other step one more byte is needed. A match
    // of 20, a changed byte and a repeat of 6 thus lead to node from + 27 in one offer.
    const uint32_t covered = step.length + (step.what != Step::literal);
    if (covered + minMatch > available) return;
    const uint8_t* const rest = data + covered;
    const uint32_t length = commonLength(rest, rest - distance, std::min(available - covered, niceLength));
    if (length < minMatch) return;
    // The step is applied first, since the prices of what follows depend on the state and distance
    // that it leaves.
    History history = m_nodes[from].history;
    history.apply(step);
    if (step.what != Step::literal) {
        price += literalPrice(history, from + step.length, data + step.length);
        history.state = afterLiteral(history.state);
    }
    const unsigned position = positionState(from + covered);
    price += m_price(m_model.isMatch[history.state][position], 1) + m_price(m_model.isRepeat[history.state], 1) +
             repeatPrice(history.state, position, 0) + m_repeatLengths.of[position][length];
    offer(from + covered + length, price, from, step, length);
}

// Offers all steps from one byte.
void Encoder::relax(uint32_t at, const uint8_t* data, uint32_t available) {
    const Node& node = m_nodes[at];
    const History& history = node.history;
    const unsigned state = history.state, position = positionState(at);
    available = std::min(available, horizon - at);
    const uint32_t longest = std::min<uint32_t>(available, maxMatch);
    const uint64_t total = m_position + at;  // how far a distance may reach

    const Step literal{1, Step::literal};
    const Price withLiteral = node.price + literalPrice(history, at, data);
    offer(at + 1, withLiteral, at, literal);
    const Price withMatch = node.price + m_price(m_model.isMatch[state][position], 1);
    const Price withRepeat = withMatch + m_price(m_model.isRepeat[state], 1);
    if (history.distance[0] <= total) {
        if (data[0] == *(data - history.distance[0])) {
            offer(at + 1,
                  withRepeat + m_price(m_model.notFirstRepeat[state], 0) +
                      m_price(m_model.isLongRepeat[state][position], 0),
                  at, {1, 0});
        } else {
            // Only where the byte differs: an equal one can begin a repeat itself.
            offerWithRepeat(at, data, available, withLiteral, literal, history.distance[0]);
        }
    }

    uint32_t shortest = minMatch;  // shorter matches gain nothing over repeats
    for (uint32_t which = 0; which < 4; ++which) {
        const uint32_t distance = history.distance[which];
        if (distance > total) continue;
        const uint32_t length = commonLength(data, data - distance, longest);
        if (length < minMatch) continue;
        const Price price = withRepeat + repeatPrice(state, position, which);
        // Shorter lengths are offered as well, because a step that ends earlier may open a cheaper
        // way onwards.
        for (uint32_t i = length; i >= minMatch; --i)
            offer(at + i, price + m_repeatLengths.of[position][i], at, {i, which});
        offerWithRepeat(at, data, available, price + m_repeatLengths.of[position][length], {length, which}, distance);
        // Lengths that the last distance already reaches are not tried as matches, which would
        // have to code a distance.
        if (which == 0) shortest = length + 1;
    }

    const Price withDistance = withMatch + m_price(m_model.isRepeat[state], 0);
    uint32_t length = shortest;
    // length runs on from match to match, so each length takes the first match that reaches it.
    // With a match of 4 at distance 10 and one of 9 at distance 500, lengths 2 to 4 use 10 and 5
    // to 9 use 500.
    for (const auto& match : m_matches) {
        const uint32_t end = std::min(match.length, longest);
        for (; length <= end; ++length) {
            const Price price = withDistance + m_matchLengths.of[position][length] +
                                m_distances.of(std::min(length - minMatch, lengthClasses - 1), match.distance - 1);
            const Step step{length, match.distance + Step::firstDistance};
            offer(at + length, price, at, step);
            if (length == end) offerWithRepeat(at, data, available, price, step, match.distance);
        }
    }
}

// Fills m_way with steps; gives the number of bytes that they cover.
uint32_t Encoder::findWay() {
    m_way.clear();
    // m_read is 0 or 1 here. It is 1 when the last way stopped in front of a long match: the
    // finder has already read that byte, and m_matches still belongs to it.
    if (m_read == 0) readMatches();
    const uint8_t* const data = m_finder.current() - m_read;
    const uint32_t available = uint32_t(std::min<size_t>(m_finder.available() + m_read, horizon + maxMatch));

    // A long match is worth no further thought.
    Step best{1, Step::literal};
    for (uint32_t which = 0; which < 4; ++which) {
        const uint32_t distance = m_history.distance[which];
        if (distance > m_position) continue;
        const uint32_t length = commonLength(data, data - distance, std::min<uint32_t>(available, maxMatch));
        if (length >= niceLength && length > best.length) best = {length, which};
    }
    if (best.length == 1 && !m_matches.empty() && m_matches.back().length >= niceLength)
        best = {m_matches.back().length, m_matches.back().distance + Step::firstDistance};
    if (best.length > 1) {
        m_finder.skip(best.length - m_read);
        m_read = best.length;
        m_way.push_back(best);
        return best.length;
    }

    m_nodes[0] = {0, 0, {}, 0, m_history};
    m_last = 0;
    relax(0, data, available);
    uint32_t at = 1;
    // Steps lead only forward, so when at reaches a node, all offers to it have been made and its
    // price is final. The node before has offered at least a literal, so none is still infinite
    // here.
    for (; at < m_last; ++at) {
        readMatches();
        // The way ends in front of a long match; the next call then covers it with a single long
        // step.
        if (!m_matches.empty() && m_matches.back().length >= niceLength) break;
        Node& node = m_nodes[at];
        node.history = m_nodes[node.from].history;
        node.history.apply(node.step);
        if (node.repeatLength) {
            // Replays the bundled steps in the order in which they will be coded.
            if (node.step.what != Step::literal) node.history.apply({1, Step::literal});
            node.history.apply({node.repeatLength, 0});
        }
        relax(at, data + at, available - at);
    }
    // Walks back from the end along from. A bundle is taken apart last step first, since the whole
    // list is turned round afterwards.
    for (uint32_t i = at; i > 0; i = m_nodes[i].from) {
        const Node& node = m_nodes[i];
        if (node.repeatLength) {
            m_way.push_back({node.repeatLength, 0});
            if (node.step.what != Step::literal) m_way.push_back({1, Step::literal});
        }
        m_way.push_back(node.step);
    }
    std::reverse(m_way.begin(), m_way.end());
    return at;
}

void Encoder::encodeSome() {
    const uint32_t covered = findWay();
    const uint8_t* data = m_finder.current() - m_read;
    for (const Step& step : m_way) {
        code(step, data);
        data += step.length;
    }
    m_read -= covered;
    // The tables change only between two ways, so the prices compared within one search have the
    // same basis.
    if (m_matchesUntilPrices == 0) updatePrices();
    if (m_alignsUntilPrices == 0) {
        m_distances.updateAlign(m_model, m_price);
        m_alignsUntilPrices = 16;
    }
}

// With a minMatch of 2, length 12 becomes 10: the choices are 1 and 0, and the middle tree gets 2.
void Encoder::codeLength(LengthProbabilities& p, uint32_t length, unsigned positionState) {
    length -= minMatch;
    m_coder.put(p.choice[0], length >= 8);
    if (length < 8) return m_coder.putTree<3>(p.low[positionState], length);
    m_coder.put(p.choice[1], length >= 16);
    if (length < 16) return m_coder.putTree<3>(p.middle[positionState], length - 8);
    m_coder.putTree<8>(p.high, length - 16);
}

void Encoder::code(const Step& step, const uint8_t* data) {
    const unsigned state = m_history.state, position = positionState(0);
    m_coder.put(m_model.isMatch[state][position], step.what != Step::literal);
    if (step.what == Step::literal) {
        uint16_t* const model = literalModel(m_position, m_position ? data[-1] : 0);
        uint32_t offset = state < firstMatchState ? 0 : 0x100;
        uint32_t match = offset ? *(data - m_history.distance[0]) : 0;
        for (uint32_t symbol = data[0] | 0x100; symbol < 0x10000; symbol <<= 1) {
            match <<= 1;
            m_coder.put(model[offset + (match & offset) + (symbol >> 8)], symbol >> 7 & 1);
            offset &= ~(match ^ (symbol << 1));
        }
    } else if (step.what < Step::firstDistance) {
        m_coder.put(m_model.isRepeat[state], 1);
        m_coder.put(m_model.notFirstRepeat[state], step.what > 0);
        if (step.what == 0) {
            m_coder.put(m_model.isLongRepeat[state][position], step.length > 1);
        } else {
            m_coder.put(m_model.notSecondRepeat[state], step.what > 1);
            if (step.what > 1) m_coder.put(m_model.notThirdRepeat[state], step.what > 2);
        }
        if (step.length > 1) codeLength(m_model.repeatLength, step.length, position);
    } else {
        m_coder.put(m_model.isRepeat[state], 0);
        codeLength(m_model.matchLength, step.length, position);
        // The stream holds the distance minus 1. Distance 40 gives 39, which is slot 10 with base
        // 32 and 7 in its 4 low bits.
        const uint32_t distance = step.what - Step::firstDistance - 1;
        const unsigned slot = slotOf(distance);
        m_coder.putTree<6>(m_model.slot[std::min(step.length - minMatch, lengthClasses - 1)], slot);
        if (slot >= firstModelSlot) {
            const unsigned lowBits = slot / 2 - 1;
            const uint32_t base = (2 | (slot & 1)) << lowBits;
            if (slot < endModelSlot) {
                m_coder.putReverseTree(m_model.distance + base - slot, lowBits, distance - base);
            } else {
                // Distance 1000 gives 999: slot 19 with base 768 leaves 231, of which 14 goes out
                // as 4 even bits and 7 as the 4 align bits.
                m_coder.putEven((distance - base) >> alignBits, lowBits - alignBits);
                m_coder.putReverseTree(m_model.align, alignBits, distance & ((1u << alignBits) - 1));
                if (m_alignsUntilPrices) --m_alignsUntilPrices;
            }
        }
        if (m_matchesUntilPrices) --m_matchesUntilPrices;
    }
    // Comes last, because the decisions above depend on state, distances and position as they were
    // before the step.
    m_history.apply(step);
    m_position += step.length;
}

}  // namespace

bool lzmaCompress(_qvDataSource& source, _qvOutput& out, LogBase& log) {
    const _qvIoParams io;
    const LzmaProperties properties;
    const auto header = properties.written();
    if (!out.writeBytes(header.data(), header.size(), io, log)) return false;

    auto encoder = std::make_unique<Encoder>(properties);
    LzmaMatchFinder& finder = encoder->finder();
    auto passOn = [&](size_t most) {
        auto& bytes = encoder->bytes();
        if (bytes.size() <= most) return true;
        const bool written = out.writeBytes(bytes.data(), bytes.size(), io, log);
        bytes.clear();
        return written;
    };
    SourceWindow in(source, io, log);
    while (!in.ended() || finder.available() > 0) {
        // The finder is filled up before each search; only at the end of the source does it work
        // with less.
        while (finder.needsData() && !in.ended()) {
            if (!in.readMore()) return false;
            const auto bytes = in.unread();
            std::copy(bytes.begin(), bytes.end(), finder.room().begin());
            finder.arrived(bytes.size());
            // The finder holds its own copy now, so the window can let go of all its bytes.
            in.keep({});
        }
        // With an empty source nothing is ever available, and finish then puts out five zero
        // bytes.
        if (finder.available() > 0) encoder->encodeSome();
        if (!passOn(SourceWindow::size)) return false;
    }
    encoder->finish();
    return passOn(0);
}

}  // namespace quarvel
