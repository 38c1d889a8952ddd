#pragma once

#include <algorithm>
#include <utility>

#include "compress/PpmdModel.h"

namespace quarvel {

// The constants and formulas of this module's own PPMd streams (see PpmdDriver). They learn faster from one symbol
// than variant I of the zip format does, and start anew when memory runs out.
struct PpmdStreamRules {
    static constexpr auto gathering = PpmdHeap::Gathering::rarer;
    static constexpr bool restores = false;

    static int32_t firstRunLength(unsigned order) { return -int32_t(std::min(order, 13u)); }
    static uint32_t firstEscapeShare(unsigned column) {
        constexpr int weights[6][2] = {{16, -10}, {1, 51}, {14, 89}, {23, 35}, {64, 26}, {-42, 43}};
        int weight = 0;
        for (unsigned bit = 0; bit < 6; ++bit) weight += weights[bit][column >> bit & 1];
        return 128u * unsigned(std::clamp(weight, 32, 224));
    }
    static unsigned firstEstimate(unsigned row) { return 8 * row + 5; }

    // Contexts with one symbol.
    static constexpr auto columnOfOnly = [] {
        std::array<uint8_t, 256> columns{};
        for (unsigned i = 1; i < 256; ++i) columns[i] = i < 3 ? 2 : i < 29 ? 4 : 6;
        return columns;
    }();
    static constexpr unsigned shareRounding = 16;
    static void learnFromOnly(unsigned& afterOnly, uint16_t shareBefore, uint16_t, bool) {
        constexpr uint8_t escapes[16] = {51, 43, 18, 12, 11, 9, 8, 7, 6, 5, 4, 3, 3, 2, 2, 2};
        afterOnly = escapes[ppmdClassOf[shareBefore >> 8]];
    }

    // Contexts with several.
    static constexpr bool firstSymbolsRun = false;
    static bool wellPredicted(unsigned frequency, unsigned sum) { return 2 * frequency > sum; }
    static constexpr unsigned crowdedSum = 10;
    static unsigned estimateRow(unsigned count) { return ppmdClassOf[count + 3] - 4u; }
    template <class Estimate>
    static void foundDespite(Estimate& estimate) {
        if (--estimate.count != 0) return;
        const unsigned mean = estimate.sum >> estimate.shift;
        const unsigned wanted = 7 - (mean > 40) - (mean > 280) - (mean > 1020);
        if (wanted < estimate.shift) {
            estimate.sum >>= 1;
            --estimate.shift;
        } else if (wanted > estimate.shift) {
            estimate.sum = uint16_t(estimate.sum << 1);
            ++estimate.shift;
        }
        estimate.count = uint8_t(6 << estimate.shift);
    }

    // Growth of the tree.
    static constexpr unsigned strongOnly = 11, strongOnlyBranch = 11, strongInSuffix = 124,
                              strongWithoutSuccessor = 121;
    static bool strengthensSuffix(unsigned) { return true; }
    static unsigned suffixStep(unsigned frequency) { return frequency < 32 ? 2 : 1; }
    static uint32_t othersThan(unsigned frequency, unsigned sum, unsigned) { return sum - frequency; }
    static unsigned sumGrowth(unsigned, unsigned count) { return ppmdClassOf[count + 4] >> 3; }
    static constexpr unsigned fewSymbols = 1;
    static uint8_t noLongerOnly(unsigned frequency) { return uint8_t(frequency <= 41 ? 2 * frequency - 1 : 109); }
    static std::pair<unsigned, unsigned> newSymbol(unsigned frequency, unsigned sum, uint32_t others) {
        const uint32_t own = 2 * frequency * (sum + 4), all = others + sum;
        if (own <= 6 * all) return {1 + (own > all) + (own > 3 * all), 4};
        const unsigned start = 4 + (own > 8 * all) + (own > 10 * all) + (own > 13 * all);
        return {start, start};
    }
    static unsigned inherited(uint32_t frequency, uint32_t others) {
        return std::min(1 + (2 * frequency <= others ? 12 * frequency > others : (frequency + 2 * others) / others),
                        7u);
    }

    // Halves all frequencies of the current context and sorts its symbols. The first one then gets back some of the
    // lead that halving took from it.
    template <class Model>
    static void rescale(Model& m);
};

template <class Model>
void PpmdStreamRules::rescale(Model& m) {
    using State = typename Model::State;
    auto* const c = m.m_min;
    State* first = m.states(c);
    std::rotate(first, m.m_found, m.m_found + 1);

    const unsigned adder = m.m_orderFall != 0, firstBefore = first->frequency, sumBefore = c->sum;
    const bool again = c->flags & Model::rescaled;
    c->flags &= Model::rescaled | Model::afterHighSymbol;
    unsigned escape = sumBefore, sum = 0;
    State* const end = first + c->count + 1;
    for (State* state = first; state != end; ++state) {
        escape -= state->frequency;
        const State halved{state->symbol, uint8_t((state->frequency + adder) >> 1), state->successor};
        sum += halved.frequency;
        if (state != first && halved.frequency) c->flags |= Model::highSymbol(halved.symbol);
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
            only.frequency = uint8_t(std::min((2 * only.frequency - 1 + escape) / escape, 41u));
            c->flags &= Model::hasHighSymbol | Model::afterHighSymbol;
            m.m_heap.freeUnits(first, oldUnits);
            c->only = only;
            m.m_found = &c->only;
            return;
        }
        first = static_cast<State*>(m.m_heap.shrink(first, oldUnits, Model::unitsFor(c->count)));
        c->states = m.offsetOf(first);
    }
    sum += (escape + 1) >> 1;

    uint32_t lead = 2;
    if (m.m_orderFall != 0 || !again) {
        // Unsigned on purpose: a difference below 0 becomes the greatest lead.
        const uint32_t total = sumBefore - escape, others = total - firstBefore;
        lead = std::clamp((sum * firstBefore + others - 1 - first->frequency * total) / std::max(others, 1u), 2u, 44u);
    }
    first->frequency = uint8_t(first->frequency + lead);
    c->sum = uint16_t(sum + lead);
    c->flags |= Model::rescaled;
    m.m_found = first;
}

}  // namespace quarvel
