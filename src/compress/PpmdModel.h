#pragma once

#include <array>
#include <cstring>
#include <span>

#include "compress/PpmdHeap.h"
#include "compress/PpmdRangeCoder.h"

namespace quarvel {

// Maps a frequency or a number of symbols to one of few classes, finer for small values.
inline constexpr auto ppmdClassOf = [] {
    std::array<uint8_t, 260> classes{};
    for (unsigned i = 0; i < 5; ++i) classes[i] = uint8_t(i);
    for (unsigned i = 5, current = 5, left = 1; i < 260; ++i) {
        classes[i] = uint8_t(current);
        if (--left == 0) left = ++current - 4;
    }
    return classes;
}();

// A model of variant I of PPMd: a tree of contexts, each with the symbols seen after it and how often. A byte is
// coded in the longest context that knows it; an escape leads to the next shorter one.
//
// Rules holds the constants and formulas in which the formats built on this model differ (see PpmdVariantI.h and
// PpmdStreamRules.h). Encoder and decoder run the same steps, so every one of them is part of the format.
template <class Rules>
class PpmdModel {
public:
    static constexpr unsigned maxOrder = 16;
    static constexpr size_t smallestHeap = size_t(1) << 20, largestHeap = size_t(256) << 20;
    enum Restoration : unsigned { restart, cutOff, freeze, frozen };

    // Takes memory for a fresh model. The order is 2 to 16.
    bool start(unsigned order, size_t heapBytes, unsigned restoration);
    bool started() const { return m_heap.allocated(); }
    // Gives the memory back.
    void end() { m_heap.release(); }

    void encode(std::span<const uint8_t> bytes, PpmdRangeEncoder& coder, std::vector<uint8_t>& out);
    void encodeEnd(PpmdRangeEncoder& coder, std::vector<uint8_t>& out);

    // Decodes until out is full, the end mark is reached (ended becomes true), or no more than reserve() bytes of
    // input are left, unless these are the last ones. Gives the number of bytes decoded.
    size_t decode(PpmdRangeDecoder& coder, PpmdInput& in, bool lastInput, std::span<uint8_t> out, bool& ended);

    // More input than one byte can ever need.
    size_t reserve() const { return 4 * (m_order + 1); }

private:
    friend Rules;
    using Offset = PpmdHeap::Offset;

    struct [[gnu::packed, gnu::may_alias]] State {
        uint8_t symbol;
        uint8_t frequency;
        Offset successor;  // the next context, or a position in the text where it may be built from
    };

    struct [[gnu::packed, gnu::may_alias]] Context {
        uint8_t count;  // of its symbols, minus 1
        uint8_t flags;
        union {
            struct [[gnu::packed, gnu::may_alias]] {
                uint16_t sum;  // of all frequencies and the escape's
                Offset states;
            };
            State only;  // when there is just one symbol
        };
        Offset suffix;
    };
    static_assert(sizeof(State) == 6 && sizeof(Context) == PpmdHeap::unitSize);

    static constexpr uint8_t rescaled = 0x04, hasHighSymbol = 0x08, afterHighSymbol = 0x10;
    static constexpr uint8_t highSymbol(unsigned symbol) { return symbol >= 0x40 ? hasHighSymbol : 0; }
    static constexpr unsigned maxFrequency = 124;
    static constexpr unsigned shareBits = 14;

    // How often contexts of a kind were escaped from once some symbols had been ruled out.
    struct EscapeEstimate {
        uint16_t sum;
        uint8_t shift;
        uint8_t count;
    };

    Context* context(Offset offset) const { return m_heap.template at<Context>(offset); }
    State* states(const Context* c) const { return m_heap.template at<State>(c->states); }
    Context* suffix(const Context* c) const { return context(c->suffix); }
    Offset offsetOf(const void* p) const { return m_heap.offsetOf(p); }
    bool isContext(Offset successor) const { return successor >= m_heap.unitsStart(); }
    static unsigned unitsFor(unsigned count) { return (count + 2) / 2; }
    static State* find(State* state, uint8_t symbol) {
        while (state->symbol != symbol) ++state;
        return state;
    }

    void restartModel();

    // Coding.
    bool encodeSymbol(int symbol, PpmdRangeEncoder& coder, std::vector<uint8_t>& out);
    int decodeSymbol(PpmdRangeDecoder& coder, PpmdInput& in);
    uint16_t& shareOfOnly();
    EscapeEstimate& estimateEscape(unsigned ruledOut, uint32_t& escapeFrequency);
    bool leaveContext(unsigned& ruledOut);
    void ruleOutAll(const Context* c);
    void ruleOut(uint8_t symbol) { m_allowed[symbol] = 0; }
    void allowAll() { m_allowed.fill(0xFF); }
    unsigned allowedFrequency(const State* state) const { return state->frequency & m_allowed[state->symbol]; }

    // Learning from the symbol that was just coded.
    void foundOnly(uint16_t& share);
    void escapedFromOnly(uint16_t& share);
    void foundFirst();
    void foundLater();
    void foundAfterEscape();
    void moveOn();
    void rescale();
    void updateModel();
    Context* createSuccessors(bool skipFound, State* inSuffix, Context* c);
    Context* reduceOrder(State* inSuffix, Context* c);

    // When memory has run out.
    void restoreModel(Context* grownUpTo, Context* next);
    void refresh(Context* c, unsigned oldUnits, unsigned scale);
    Offset cutOffBranch(Context* c, unsigned order);
    Offset removeSingles(Context* c, unsigned order);
    void keepOnlyFirst(Context* c, unsigned units);

    Context* m_min = nullptr;  // where coding happens
    Context* m_max = nullptr;  // the longest context of the current position
    State* m_found = nullptr;  // what was coded last
    unsigned m_orderFall = 0;  // by how much the current context is shorter than the order allows
    int32_t m_runLength = 0;   // of well predicted symbols
    int32_t m_firstRunLength = 0;
    unsigned m_previousSuccess = 0;
    unsigned m_afterOnly = 0;  // what the last context with one symbol told about escapes (see Rules)
    unsigned m_order = 0;
    unsigned m_restoration = restart;
    std::array<uint8_t, 256> m_allowed{};  // 0 for symbols that an escape ruled out, else a mask that keeps all bits
    uint16_t m_shares[25][64];
    EscapeEstimate m_estimates[24][32];
    EscapeEstimate m_noEstimate{};
    PpmdHeap m_heap{Rules::gathering};
};

}  // namespace quarvel
