/*
 * Predicts each byte from the contexts before it, codes it with a range coder and then learns from
 * it. encodeSymbol() and decodeSymbol() start at m_min, go to shorter contexts after each escape
 * and pass the symbol they found to one of the learning methods, which raise counts and leave
 * m_min and m_max at the next context. m_found, m_orderFall and m_allowed carry the outcome
 * between these steps. start() must succeed before anything is coded. Each step changes the
 * statistics the next one reads, so coding and learning must keep their order in both directions.
 */
#pragma once

// The bodies of PpmdModel's hot and growing parts. Only the formats that instantiate the model include this.

#include <algorithm>

#include "compress/PpmdModel.h"

namespace quarvel {

template <class Rules>
bool PpmdModel<Rules>::start(unsigned order, size_t heapBytes, unsigned restoration) {
    if (order < 2 || order > maxOrder) return false;
    if (heapBytes < smallestHeap || heapBytes > largestHeap || !m_heap.allocate(heapBytes)) return false;
    // Set before restartModel(), which reads the order and leaves both values alone.
    // restoreModel() may turn freeze into frozen later on, and only a new start() sets that back.
    m_order = order;
    m_restoration = restoration;
    // For the root, which knows all 256 symbols. estimateEscape() fixes the frequency of its
    // escape at 1, so whatever is added to this sum has no effect on coding.
    m_noEstimate = {0, 7, 64};
    restartModel();
    return true;
}

template <class Rules>
void PpmdModel<Rules>::restartModel() {
    m_heap.clear();
    m_orderFall = m_order;
    m_runLength = m_firstRunLength = Rules::firstRunLength(m_order);
    m_previousSuccess = 0;
    m_afterOnly = 0;

    m_min = m_max = static_cast<Context*>(m_heap.allocateContext());
    m_min->count = 255;
    m_min->flags = 0;
    // 256 symbols of frequency 1, and 1 for the escape. The root is never left for a byte, as it
    // knows them all; only the end mark escapes from it.
    m_min->sum = 256 + 1;
    m_min->suffix = 0;
    m_found = static_cast<State*>(m_heap.allocateUnits(256 / 2));
    m_min->states = offsetOf(m_found);
    for (unsigned symbol = 0; symbol < 256; ++symbol) m_found[symbol] = {uint8_t(symbol), 1, 0};

    // leading ends as the highest frequency of the row, because shareOfOnly() looks up the
    // frequency minus 1. Row 0 stands for frequency 1 and divides by 2; row 6 stands for 7 and 8,
    // so leading stops at 8 and the divisor is 9. The escape thus starts out rarer the more often
    // the symbol was seen.
    for (unsigned row = 0, leading = 0; row < std::size(m_shares); ++row) {
        while (ppmdClassOf[leading] <= row) ++leading;
        for (unsigned column = 0; column < 64; ++column)
            m_shares[row][column] = uint16_t((1u << shareBits) - Rules::firstEscapeShare(column) / (leading + 1));
    }
    // The sum is kept scaled up by its shift: 3 bits down, it gives firstEstimate() back as the
    // first mean.
    for (unsigned row = 0; row < std::size(m_estimates); ++row)
        std::fill(std::begin(m_estimates[row]), std::end(m_estimates[row]),
                  EscapeEstimate{uint16_t(Rules::firstEstimate(row) << 3), 3, 7});
}

// Coding

template <class Rules>
inline uint16_t& PpmdModel<Rules>::shareOfOnly() {
    // The row comes from the frequency: 196, where foundOnly() stops counting, gives index 195 and
    // class 24, the last of the 25 rows. In the column, the last term is the sign bit of
    // m_runLength moved to 0x20, so negative run lengths use the upper 32 columns. A suffix
    // exists, since the root never has just one symbol.
    return m_shares[ppmdClassOf[m_min->only.frequency - 1u]][Rules::columnOfOnly[suffix(m_min)->count] +
                                                             m_previousSuccess + m_min->flags +
                                                             ((uint32_t(m_runLength) >> 26) & 0x20)];
}

// Takes the mean out of the sum at once; the caller adds total and escape frequency back only
// after an escape. With shift 3 and sum 80 the mean is 10 and 70 stay; an escape with a total of
// 20 makes it 100, so the next mean is 12.
template <class Rules>
inline auto PpmdModel<Rules>::estimateEscape(unsigned ruledOut, uint32_t& escapeFrequency) -> EscapeEstimate& {
    unsigned count = m_min->count;
    // The root has to return here: it has no suffix for the comparison below.
    if (count == 255) {
        escapeFrequency = 1;
        return m_noEstimate;
    }
    EscapeEstimate& estimate =
        m_estimates[Rules::estimateRow(count)][(m_min->sum > Rules::crowdedSum * (count + 1)) +
                                               2 * (2 * count < suffix(m_min)->count + ruledOut) + m_min->flags];
    uint32_t mean = estimate.sum >> estimate.shift;
    estimate.sum = uint16_t(estimate.sum - mean);
    // At least 1, or the escape would have no part of the range and could not be coded.
    escapeFrequency = mean + (mean == 0);
    return estimate;
}

// Goes to the next shorter context that knows more symbols; false when there is none.
template <class Rules>
inline bool PpmdModel<Rules>::leaveContext(unsigned& ruledOut) {
    ruledOut = m_min->count;
    // A shorter context knows all symbols of the longer one, so an equal count means the same
    // symbols, all ruled out by now. Such contexts are skipped without coding, but each still adds
    // to m_orderFall.
    do {
        ++m_orderFall;
        if (!m_min->suffix) return false;
        m_min = suffix(m_min);
    } while (m_min->count == ruledOut);
    return true;
}

template <class Rules>
inline void PpmdModel<Rules>::ruleOutAll(const Context* c) {
    const State* state = states(c);
    for (unsigned i = 0; i <= c->count; ++i) ruleOut(state[i].symbol);
}

// Codes one symbol, -1 for the end mark; false when it escaped from every context.
template <class Rules>
bool PpmdModel<Rules>::encodeSymbol(int symbol, PpmdRangeEncoder& coder, std::vector<uint8_t>& out) {
    // Symbols take their parts of the range in the order of the states, and the escape gets what
    // is left of the sum. In a fresh root, symbol 97 gets part 97 of 257 and the escape part 256.
    // The end mark, -1, equals no stored symbol and so escapes everywhere.
    if (m_min->count != 0) {
        State* state = states(m_min);
        const uint32_t total = m_min->sum;
        if (state->symbol == symbol) {
            coder.encode(0, state->frequency, total, out);
            m_found = state;
            foundFirst();
            return true;
        }
        m_previousSuccess = 0;
        uint32_t below = state->frequency;
        for (unsigned left = m_min->count; left; --left) {
            if ((++state)->symbol == symbol) {
                coder.encode(below, state->frequency, total, out);
                m_found = state;
                foundLater();
                return true;
            }
            below += state->frequency;
        }
        coder.encode(below, total - below, total, out);
        // The masks still hold what an earlier symbol ruled out, so they are reset at the first
        // escape, before anything is ruled out for this one.
        allowAll();
        ruleOutAll(m_min);
    } else {
        uint16_t& share = shareOfOnly();
        if (m_min->only.symbol == symbol) {
            coder.encodeBits(0, share, shareBits, out);
            foundOnly(share);
            return true;
        }
        // Coded before the learning step, which changes share through the reference. The decoder
        // likewise takes its sizes from the old value.
        coder.encodeBits(share, (1u << shareBits) - share, shareBits, out);
        allowAll();
        escapedFromOnly(share);
    }

    for (unsigned ruledOut; leaveContext(ruledOut);) {
        uint32_t escapeFrequency;
        EscapeEstimate& estimate = estimateEscape(ruledOut, escapeFrequency);
        State* state = states(m_min);
        State* match = nullptr;
        uint32_t total = 0, below = 0;
        for (State* end = state + m_min->count + 1; state != end; ++state) {
            if (state->symbol == symbol) {
                match = state;
                below = total;
            }
            // Symbols ruled out add 0. The match itself is never among them, as a longer context
            // that knew it would have coded it.
            total += allowedFrequency(state);
        }
        if (match) {
            coder.encode(below, match->frequency, total + escapeFrequency, out);
            Rules::foundDespite(estimate);
            m_found = match;
            foundAfterEscape();
            return true;
        }
        coder.encode(total, escapeFrequency, total + escapeFrequency, out);
        estimate.sum = uint16_t(estimate.sum + total + escapeFrequency);
        ruleOutAll(m_min);
    }
    return false;
}

// A step that the coder cannot express does not stop the loop; it shows in coder.failed()
// afterwards.
template <class Rules>
void PpmdModel<Rules>::encode(std::span<const uint8_t> bytes, PpmdRangeEncoder& coder, std::vector<uint8_t>& out) {
    for (uint8_t byte : bytes) encodeSymbol(byte, coder, out);
}

template <class Rules>
void PpmdModel<Rules>::encodeEnd(PpmdRangeEncoder& coder, std::vector<uint8_t>& out) {
    // Escapes from every context down to and including the root, which no byte does; the decoder
    // takes this for the end.
    encodeSymbol(-1, coder, out);
    coder.finish(out);
}

// Gives -1 at the end mark. A code beyond all frequencies, which only damaged data have, counts as an escape.
template <class Rules>
[[gnu::always_inline]] inline int PpmdModel<Rules>::decodeSymbol(PpmdRangeDecoder& coder, PpmdInput& in) {
    if (m_min->count != 0) {
        State* state = states(m_min);
        const uint32_t total = m_min->sum;
        const uint32_t part = coder.split(total);
        const uint32_t code = coder.code();
        if (part == 0) return -1;
        uint32_t above = state->frequency * part;
        if (code < above) {
            coder.take(0, above, in);
            m_found = state;
            // Read before learning, which may reorder the states, move them or restart the whole
            // model.
            int symbol = state->symbol;
            foundFirst();
            return symbol;
        }
        m_previousSuccess = 0;
        for (unsigned left = m_min->count; left; --left) {
            uint32_t size = (++state)->frequency * part;
            above += size;
            if (code < above) {
                coder.take(above - size, size, in);
                m_found = state;
                int symbol = state->symbol;
                foundLater();
                return symbol;
            }
        }
        // The frequencies fill the whole sum, so no room is left for an escape. Taking a size of 0
        // would make the range 0, and take() would then shift forever.
        if (above >= total * part) return -1;
        coder.take(above, total * part - above, in);
        allowAll();
        ruleOutAll(m_min);
    } else {
        uint16_t& share = shareOfOnly();
        const uint32_t part = coder.splitByBits(shareBits);
        const uint32_t size = share * part;
        if (coder.code() < size) {
            coder.take(0, size, in);
            int symbol = m_min->only.symbol;
            foundOnly(share);
            return symbol;
        }
        coder.take(size, (part << shareBits) - size, in);
        allowAll();
        escapedFromOnly(share);
    }

    for (unsigned ruledOut; leaveContext(ruledOut);) {
        uint32_t escapeFrequency;
        EscapeEstimate& estimate = estimateEscape(ruledOut, escapeFrequency);
        State* const first = states(m_min);
        State* const end = first + m_min->count + 1;
        uint32_t total = 0;
#pragma GCC unroll 4
        for (const State* state = first; state != end; ++state) total += allowedFrequency(state);
        const uint32_t part = coder.split(total + escapeFrequency);
        const uint32_t code = coder.code();
        if (part == 0) return -1;
        // A code at or above this bound is the escape. Below it, position is less than total, so
        // the search ends within the states. With allowed frequencies 3, 0 and 2, part 100 and
        // code 350, position is 3: the sum goes 3, 3, 5 and stops at the third state, which takes
        // 200 from 300 on.
        if (code < total * part) {
            State* state = first;
            const uint32_t position = code / part;
            uint32_t above = allowedFrequency(state);
            while (above <= position) above += allowedFrequency(++state);
            const uint32_t size = state->frequency;
            coder.take((above - size) * part, size * part, in);
            Rules::foundDespite(estimate);
            m_found = state;
            int symbol = state->symbol;
            foundAfterEscape();
            return symbol;
        }
        coder.take(total * part, escapeFrequency * part, in);
        estimate.sum = uint16_t(estimate.sum + total + escapeFrequency);
        ruleOutAll(m_min);
    }
    // Even the root was escaped from: the end mark.
    return -1;
}

template <class Rules>
size_t PpmdModel<Rules>::decode(PpmdRangeDecoder& coder, PpmdInput& in, bool lastInput, std::span<uint8_t> out,
                                bool& ended) {
    // Copies, so that the compiler can keep them in registers.
    PpmdRangeDecoder localCoder = coder;
    PpmdInput localIn = in;
    // With order 8, reserve() is 36, so decoding goes on while at least 37 bytes are there. For
    // the last input 0 lets it run on past the end, where the coder supplies missing bytes.
    const size_t needed = lastInput ? 0 : reserve() + 1;
    size_t count = 0;
    while (count < out.size() && localIn.available() >= needed) {
        int symbol = decodeSymbol(localCoder, localIn);
        if (symbol < 0) {
            // Only ever set to true here, so the caller has to clear it first.
            ended = true;
            break;
        }
        out[count++] = uint8_t(symbol);
    }
    // Both must go back in every case, as the next call continues from this range and this input
    // position.
    coder = localCoder;
    in = localIn;
    return count;
}

// Learning

template <class Rules>
inline void PpmdModel<Rules>::foundOnly(uint16_t& share) {
    const uint16_t before = share;
    // Moves the share 1/128 of the way towards 2 to the 14th, rounding aside: 8192 becomes 8192 +
    // 128 - 64 = 8256. After an escape it falls by 1/128 instead, to 8128.
    share = uint16_t(before + 128 - ((before + Rules::shareRounding) >> 7));
    Rules::learnFromOnly(m_afterOnly, before, share, true);
    m_found = &m_min->only;
    m_found->frequency = uint8_t(m_found->frequency + (m_found->frequency < 196));
    m_previousSuccess = 1;
    ++m_runLength;
    moveOn();
}

template <class Rules>
inline void PpmdModel<Rules>::escapedFromOnly(uint16_t& share) {
    const uint16_t before = share;
    share = uint16_t(before - ((before + Rules::shareRounding) >> 7));
    Rules::learnFromOnly(m_afterOnly, before, share, false);
    ruleOut(m_min->only.symbol);
    m_previousSuccess = 0;
}

template <class Rules>
inline void PpmdModel<Rules>::foundFirst() {
    // Judged by the counts the symbol was coded with, hence before they are raised.
    m_previousSuccess = Rules::wellPredicted(m_found->frequency, m_min->sum);
    if (Rules::firstSymbolsRun) m_runLength += int32_t(m_previousSuccess);
    m_min->sum = uint16_t(m_min->sum + 4);
    if ((m_found->frequency = uint8_t(m_found->frequency + 4)) > maxFrequency) rescale();
    moveOn();
}

template <class Rules>
inline void PpmdModel<Rules>::foundLater() {
    m_min->sum = uint16_t(m_min->sum + 4);
    m_found->frequency = uint8_t(m_found->frequency + 4);
    // Moves up by one place at most: 7 after 9 becomes 11 and changes places. m_found is never the
    // first state here, so a predecessor exists. Without a swap the predecessor is at least as
    // frequent, and no rescaling is looked into.
    if (m_found[0].frequency > m_found[-1].frequency) {
        std::swap(m_found[0], m_found[-1]);
        --m_found;
        if (m_found->frequency > maxFrequency) rescale();
    }
    moveOn();
}

template <class Rules>
inline void PpmdModel<Rules>::foundAfterEscape() {
    m_min->sum = uint16_t(m_min->sum + 4);
    if ((m_found->frequency = uint8_t(m_found->frequency + 4)) > maxFrequency) rescale();
    m_runLength = m_firstRunLength;
    // Called directly, as leaveContext() has raised m_orderFall and the short way of moveOn()
    // cannot apply.
    updateModel();
    m_min = m_max;
}

template <class Rules>
inline void PpmdModel<Rules>::moveOn() {
    // At full order with the next context already built, no longer context lacks the symbol and
    // nothing is to be added. Otherwise updateModel() leaves the next context in m_max, even when
    // memory ran out.
    if (m_orderFall == 0 && isContext(m_found->successor)) {
        m_min = m_max = context(m_found->successor);
    } else {
        updateModel();
        m_min = m_max;
    }
}

template <class Rules>
[[gnu::noinline]] void PpmdModel<Rules>::rescale() {
    Rules::rescale(*this);
}

// Adds the coded symbol to the contexts that were too long to know it, and finds the next context.
template <class Rules>
[[gnu::noinline]] void PpmdModel<Rules>::updateModel() {
    // A copy, because the successor behind m_found is overwritten below while the old one is still
    // needed.
    const State found = *m_found;
    State* inSuffix = nullptr;
    if (m_min->suffix && Rules::strengthensSuffix(found.frequency)) {
        Context* c = suffix(m_min);
        if (c->count == 0) {
            inSuffix = &c->only;
            inSuffix->frequency = uint8_t(inSuffix->frequency + (inSuffix->frequency < Rules::strongOnly));
        } else {
            inSuffix = states(c);
            if (inSuffix->symbol != found.symbol) {
                // The search has no end check: it relies on the suffix knowing every symbol of the
                // longer context. The state found is passed on, so that later steps neither search
                // for it again nor strengthen it twice.
                inSuffix = find(inSuffix + 1, found.symbol);
                if (inSuffix[0].frequency >= inSuffix[-1].frequency) {
                    std::swap(inSuffix[0], inSuffix[-1]);
                    --inSuffix;
                }
            }
            if (inSuffix->frequency < Rules::strongInSuffix) {
                unsigned step = Rules::suffixStep(found.frequency);
                inSuffix->frequency = uint8_t(inSuffix->frequency + step);
                c->sum = uint16_t(c->sum + step);
            }
        }
    }

    Context* c = m_max;
    // moveOn() has dealt with successors that are contexts, so this one is a position in the text,
    // and the contexts it stands for are built now.
    if (m_orderFall == 0 && found.successor) {
        Context* next = createSuccessors(true, inSuffix, m_min);
        m_found->successor = next ? offsetOf(next) : 0;
        if (next)
            m_max = next;
        else
            restoreModel(c, context(found.successor));
        return;
    }

    if (!m_heap.appendText(found.symbol)) return restoreModel(c, context(found.successor));
    // Taken after the symbol was appended, so it points to where the following symbol will be
    // stored. createSuccessors() reads it from there.
    Offset successor = m_heap.text();
    Context* next;
    if (!found.successor)
        next = reduceOrder(inSuffix, m_min);
    else if (!isContext(found.successor))
        next = createSuccessors(false, inSuffix, m_min);
    else
        next = context(found.successor);
    if (!next) return restoreModel(c, nullptr);

    if (--m_orderFall == 0) {
        successor = offsetOf(next);
        // With m_max equal to m_min, reduceOrder() may have taken the byte back already, and a
        // second time would remove one too many.
        if (m_max != m_min) m_heap.takeBackText();
    } else if (Rules::restores && m_restoration > freeze) {
        successor = offsetOf(next);
        // A frozen model keeps no text: new symbols point straight to the next context.
        m_heap.restartText(0);
        m_orderFall = 0;
    }

    const unsigned count = m_min->count;
    const uint32_t others = Rules::othersThan(found.frequency, m_min->sum, count);
    // Visits exactly the contexts that escaped. None of them has 256 symbols, so the count cannot
    // overflow.
    for (; c != m_min; c = suffix(c)) {
        const unsigned oldCount = c->count;
        if (oldCount != 0) {
            // An odd count means an even number of symbols, which fill their units: 4 symbols have
            // count 3 and 2 full units. With 3 symbols the second unit still has a free place.
            if (oldCount & 1) {
                void* grown = m_heap.growByOne(states(c), (oldCount + 1) / 2);
                // c has not got the symbol yet, which is what restoreModel() expects of its first
                // argument: it takes the symbol back from the longer ones only.
                if (!grown) return restoreModel(c, next);
                c->states = offsetOf(grown);
            }
            c->sum = uint16_t(c->sum + Rules::sumGrowth(oldCount, count));
        } else {
            auto* state = static_cast<State*>(m_heap.allocateUnits(1));
            // The single state shares its bytes with sum and states, so it is copied out before
            // either is written.
            if (!state) return restoreModel(c, next);
            *state = c->only;
            state->frequency = Rules::noLongerOnly(state->frequency);
            c->states = offsetOf(state);
            c->sum = uint16_t(state->frequency + m_afterOnly + (count > Rules::fewSymbols));
        }
        // Needs the sum as the lines above left it, before the new symbol's own growth.
        const auto [frequency, growth] = Rules::newSymbol(found.frequency, c->sum, others);
        c->sum = uint16_t(c->sum + growth);
        states(c)[oldCount + 1] = {found.symbol, uint8_t(frequency), successor};
        c->flags |= highSymbol(found.symbol);
        c->count = uint8_t(oldCount + 1);
    }
    m_max = m_min = next;
}

// Builds the contexts that follow the found symbol, from the longest existing one up; null when memory runs out.
template <class Rules>
auto PpmdModel<Rules>::createSuccessors(bool skipFound, State* inSuffix, Context* c) -> Context* {
    const uint8_t symbol = m_found->symbol;
    const Offset branch = m_found->successor;
    std::array<State*, maxOrder + 2> waiting;
    unsigned count = 0;

    // The states collected here still point to the same place in the text, from longer to shorter
    // contexts. With skipFound the caller sets the successor of m_found itself.
    if (!skipFound) waiting[count++] = m_found;
    while (c->suffix) {
        c = suffix(c);
        State* state;
        if (inSuffix) {
            state = inSuffix;
            inSuffix = nullptr;
        } else if (c->count != 0) {
            state = find(states(c), symbol);
            if (state->frequency < Rules::strongInSuffix) {
                ++state->frequency;
                c->sum = uint16_t(c->sum + 1);
            }
        } else {
            state = &c->only;
            state->frequency =
                uint8_t(state->frequency + (!suffix(c)->count & (state->frequency < Rules::strongOnlyBranch)));
        }
        // This context already has a real successor, which becomes the suffix of the shortest new
        // one. If none is waiting, it is the result itself.
        if (state->successor != branch) {
            c = context(state->successor);
            if (count == 0) return c;
            break;
        }
        waiting[count++] = state;
    }

    // Each new context knows one symbol, the one stored at branch, and that symbol points to the
    // text position after it. Longer contexts are thus built only when they are reached again.
    State next{*m_heap.at(branch), 0, branch + 1};
    if (c->count == 0) {
        next.frequency = c->only.frequency;
    } else {
        // Splits the sum into the symbol's share and the rest: with 3 symbols, sum 20 and
        // frequency 7, these are 6 and 20 - 2 - 6 = 12.
        uint32_t frequency = find(states(c), next.symbol)->frequency - 1u;
        next.frequency = uint8_t(Rules::inherited(frequency, c->sum - c->count - frequency));
    }
    const uint8_t flags = uint8_t((symbol >= 0x40 ? afterHighSymbol : 0) | highSymbol(next.symbol));

    // From the shortest to the longest, as each needs the one before as its suffix.
    while (count) {
        auto* child = static_cast<Context*>(m_heap.allocateContext());
        if (!child) return nullptr;
        child->count = 0;
        child->flags = flags;
        child->only = next;
        child->suffix = offsetOf(c);
        waiting[--count]->successor = offsetOf(child);
        c = child;
    }
    return c;
}

// The found symbol has no successor yet: notes the place in the text and looks for one in shorter contexts.
template <class Rules>
auto PpmdModel<Rules>::reduceOrder(State* inSuffix, Context* c) -> Context* {
    const uint8_t symbol = m_found->symbol;
    const Offset branch = m_heap.text();
    Context* const start = c;
    State* state = nullptr;
    std::array<State*, maxOrder + 2> passed;
    unsigned count = 0;
    const bool isFrozen = Rules::restores && m_restoration > freeze;
    auto point = [&](Context* target) {
        while (count) passed[--count]->successor = offsetOf(target);
        // The 1 in m_orderFall is taken away again by updateModel(), which then counts the model
        // as being at full order.
        m_heap.restartText(1);
        m_orderFall = 1;
        return target;
    };

    passed[count++] = m_found;
    m_found->successor = branch;
    ++m_orderFall;
    for (;;) {
        if (inSuffix) {
            c = suffix(c);
            state = inSuffix;
            inSuffix = nullptr;
        } else {
            if (!c->suffix) return isFrozen ? point(c) : c;
            c = suffix(c);
            if (c->count != 0) {
                state = find(states(c), symbol);
                if (state->frequency < Rules::strongWithoutSuccessor) {
                    state->frequency = uint8_t(state->frequency + 2);
                    c->sum = uint16_t(c->sum + 2);
                }
            } else {
                state = &c->only;
                state->frequency = uint8_t(state->frequency + (state->frequency < Rules::strongOnly));
            }
        }
        // The first context that has a successor ends the walk. Those passed before it now point
        // to the current text position, and each has cost one order.
        if (state->successor) break;
        passed[count++] = state;
        state->successor = branch;
        ++m_orderFall;
    }
    if (isFrozen) return point(context(state->successor));

    // Text lies below all contexts, so a successor up to branch is a text position and has to be
    // built first. createSuccessors() works on m_found, which is therefore exchanged for the call
    // and put back.
    if (state->successor <= branch) {
        State* const found = m_found;
        m_found = state;
        Context* next = createSuccessors(false, nullptr, c);
        state->successor = next ? offsetOf(next) : 0;
        m_found = found;
    }
    // Only the found state was passed, and no longer context waits for the symbol. It can point to
    // the context directly, and the text byte is not needed.
    if (m_orderFall == 1 && start == m_max) {
        m_found->successor = state->successor;
        m_heap.takeBackText();
    }
    return state->successor ? context(state->successor) : nullptr;
}

}  // namespace quarvel

#include "compress/PpmdRestoration.h"
