#pragma once

#include <algorithm>
#include <utility>

#include "compress/PpmdModel.h"

namespace quarvel {

// The constants and formulas of PPMd variant I, revision 1, as zip archives use it.
struct PpmdVariantI {
    static constexpr auto gathering = PpmdHeap::Gathering::steady;
    static constexpr bool restores = true;

    static int32_t firstRunLength(unsigned order) { return -int32_t(std::min(order, 12u)) - 1; }
    static uint32_t firstEscapeShare(unsigned column) {
        constexpr uint16_t shares[] = {0x3CDD, 0x1F3F, 0x59BF, 0x48F3, 0x64A1, 0x5ABC, 0x6632, 0x6051};
        return shares[column % 8];
    }
    static unsigned firstEstimate(unsigned row) {
        unsigned count = 0;
        while (ppmdClassOf[count + 3] <= row + 3) ++count;
        return 2 * count + 5;
    }

    // Contexts with one symbol.
    static constexpr auto columnOfOnly = [] {
        std::array<uint8_t, 256> columns{};
        for (unsigned i = 0; i < 256; ++i) columns[i] = i < 2 ? uint8_t(2 * i) : i < 11 ? 4 : 6;
        return columns;
    }();
    static constexpr unsigned shareRounding = 32;
    static void learnFromOnly(unsigned& afterOnly, uint16_t, uint16_t shareAfter, bool found) {
        constexpr uint8_t escapes[16] = {25, 14, 9, 7, 5, 5, 4, 4, 4, 3, 3, 3, 2, 2, 2, 2};
        if (!found) afterOnly = escapes[shareAfter >> 10];
    }

    // Contexts with several.
    static constexpr bool firstSymbolsRun = true;
    static bool wellPredicted(unsigned frequency, unsigned sum) { return 2 * frequency >= sum; }
    static constexpr unsigned crowdedSum = 11;
    static unsigned estimateRow(unsigned count) { return ppmdClassOf[count + 2] - 3u; }
    template <class Estimate>
    static void foundDespite(Estimate& estimate) {
        if (estimate.shift >= 7 || --estimate.count != 0) return;
        estimate.sum = uint16_t(estimate.sum << 1);
        estimate.count = uint8_t(3 << estimate.shift++);
    }

    // Growth of the tree.
    static constexpr unsigned strongOnly = 32, strongOnlyBranch = 24, strongInSuffix = 115,
                              strongWithoutSuccessor = 115;
    static bool strengthensSuffix(unsigned frequency) { return frequency < 31; }
    static unsigned suffixStep(unsigned) { return 2; }
    static uint32_t othersThan(unsigned frequency, unsigned sum, unsigned count) { return sum - count - frequency; }
    static unsigned sumGrowth(unsigned oldCount, unsigned count) { return 3 * oldCount + 1 < count; }
    static constexpr unsigned fewSymbols = 2;
    static uint8_t noLongerOnly(unsigned frequency) { return uint8_t(frequency < 30 ? 2 * frequency : 120); }
    static std::pair<unsigned, unsigned> newSymbol(unsigned frequency, unsigned sum, uint32_t others) {
        const uint32_t own = 2 * frequency * (sum + 6), all = others + sum;
        if (own < 6 * all) return {1 + (own > all) + (own >= 4 * all), 4};
        const unsigned start = 4 + (own > 9 * all) + (own > 12 * all) + (own > 15 * all);
        return {start, start};
    }
    static unsigned inherited(uint32_t frequency, uint32_t others) {
        return 1 +
               (2 * frequency <= others ? 5 * frequency > others : (frequency + 2 * others - 3) / std::max(others, 1u));
    }

    // Halves all frequencies of the current context and sorts its symbols.
    template <class Model>
    static void rescale(Model& m);
};

template <class Model>
void PpmdVariantI::rescale(Model& m) {
    using State = typename Model::State;
    auto* const c = m.m_min;
    State* const first = m.states(c);
    std::rotate(first, m.m_found, m.m_found + 1);

    const unsigned adder = m.m_orderFall != 0 || m.m_restoration > Model::freeze;
    unsigned escape = c->sum - first->frequency;
    first->frequency = uint8_t((first->frequency + 4 + adder) >> 1);
    unsigned sum = first->frequency;
    State* const end = first + c->count + 1;
    for (State* state = first + 1; state != end; ++state) {
        escape -= state->frequency;
        const State halved{state->symbol, uint8_t((state->frequency + adder) >> 1), state->successor};
        sum += halved.frequency;
        State* place = state;
        for (; place != first && halved.frequency > place[-1].frequency; --place) *place = place[-1];
        *place = halved;
    }

    unsigned gone = 0;
    while (end[-1 - int(gone)].frequency == 0) ++gone;
    if (gone) {
        const unsigned oldUnits = Model::unitsFor(c->count);
        escape += gone;
        c->count = uint8_t(c->count - gone);
        if (c->count == 0) {
            State only = *first;
            only.frequency = uint8_t(std::min((2 * only.frequency + escape - 1) / escape, Model::maxFrequency / 3));
            m.m_heap.freeUnits(first, oldUnits);
            c->flags = uint8_t((c->flags & Model::afterHighSymbol) | Model::highSymbol(only.symbol));
            c->only = only;
            m.m_found = &c->only;
            return;
        }
        c->states = m.offsetOf(m.m_heap.shrink(first, oldUnits, Model::unitsFor(c->count)));
        c->flags &= uint8_t(~Model::hasHighSymbol);
        for (unsigned i = 0; i <= c->count; ++i) c->flags |= Model::highSymbol(m.states(c)[i].symbol);
    }
    c->sum = uint16_t(sum + escape - escape / 2);
    c->flags |= Model::rescaled;
    m.m_found = m.states(c);
}

}  // namespace quarvel
