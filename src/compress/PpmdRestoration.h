#pragma once

// What PpmdModel does when its memory has run out. Part of PpmdModelCode.h.

#include "compress/PpmdModel.h"

namespace quarvel {

// The contexts from the longest one up to grownUpTo already got the new symbol; next is where coding was to go on.
template <class Rules>
void PpmdModel<Rules>::restoreModel(Context* grownUpTo, [[maybe_unused]] Context* next) {
    if (!Rules::restores || m_restoration == restart) return restartModel();

    m_heap.restartText(0);
    Context* c = m_max;
    for (; c != grownUpTo; c = suffix(c)) {
        if (--c->count == 0) {
            State* state = states(c);
            c->flags = uint8_t((c->flags & afterHighSymbol) | highSymbol(state->symbol));
            const State only = *state;
            m_heap.freeLowestUnit(state);
            c->only = {only.symbol, uint8_t((only.frequency + 11) >> 3), only.successor};
        } else {
            refresh(c, (c->count + 3) / 2, 0);
        }
    }
    for (; c != m_min; c = suffix(c)) {
        if (c->count == 0)
            c->only.frequency = uint8_t(c->only.frequency - c->only.frequency / 2);
        else if ((c->sum = uint16_t(c->sum + 4)) > 128 + 4 * c->count)
            refresh(c, unitsFor(c->count), 1);
    }

    if (m_restoration > freeze) {
        m_max = next;
        m_heap.gatherLaterIfEven();
        return;
    }
    if (m_restoration == cutOff && m_heap.usedBytes() < m_heap.size() / 2) return restartModel();

    while (m_max->suffix) m_max = suffix(m_max);
    if (m_restoration == freeze) {
        removeSingles(m_max, 0);
        m_restoration = frozen;
    } else {
        do {
            cutOffBranch(m_max, 0);
            m_heap.expandText();
        } while (m_heap.usedBytes() > 3 * (m_heap.size() / 4));
    }
    m_heap.gatherSoon();
    m_orderFall = m_order;
}

// Fits the memory to the symbols that are left and counts anew; scale 1 halves the frequencies.
template <class Rules>
void PpmdModel<Rules>::refresh(Context* c, unsigned oldUnits, unsigned scale) {
    auto* state = static_cast<State*>(m_heap.shrink(states(c), oldUnits, unitsFor(c->count)));
    c->states = offsetOf(state);
    unsigned flags = c->flags & (afterHighSymbol | (scale ? rescaled : 0));
    unsigned escape = c->sum, sum = 0;
    for (unsigned i = 0; i <= c->count; ++i, ++state) {
        escape -= state->frequency;
        state->frequency = uint8_t((state->frequency + scale) >> scale);
        sum += state->frequency;
        flags |= highSymbol(state->symbol);
    }
    c->sum = uint16_t(sum + ((escape + scale) >> scale));
    c->flags = uint8_t(flags);
}

template <class Rules>
void PpmdModel<Rules>::keepOnlyFirst(Context* c, unsigned units) {
    State* state = states(c);
    const State only = *state;
    c->flags = uint8_t((c->flags & afterHighSymbol) | highSymbol(only.symbol));
    m_heap.freeUnits(state, units);
    c->only = {only.symbol, uint8_t((only.frequency + 11) >> 3), only.successor};
}

// Removes the leaves of the tree below c. Gives c, or 0 when nothing of it is left.
template <class Rules>
auto PpmdModel<Rules>::cutOffBranch(Context* c, unsigned order) -> Offset {
    auto cutSuccessor = [&](State* state) {
        state->successor = order < m_order ? cutOffBranch(context(state->successor), order + 1) : 0;
    };
    if (c->count == 0) {
        if (isContext(c->only.successor)) {
            cutSuccessor(&c->only);
            if (c->only.successor || order <= 9) return offsetOf(c);
        }
        m_heap.freeLowestUnit(c);
        return 0;
    }

    const unsigned units = unitsFor(c->count);
    auto* first = static_cast<State*>(m_heap.moveUp(states(c), units));
    c->states = offsetOf(first);
    int last = c->count;
    for (State* state = first + last; state >= first; --state) {
        if (isContext(state->successor)) {
            cutSuccessor(state);
        } else {
            state->successor = 0;
            std::swap(*state, first[last--]);
        }
    }
    if (last != c->count && order != 0) {
        c->count = uint8_t(last);
        if (last < 0) {
            m_heap.freeUnits(first, units);
            m_heap.freeLowestUnit(c);
            return 0;
        }
        if (last == 0)
            keepOnlyFirst(c, units);
        else
            refresh(c, units, c->sum > 16 * last);
    }
    return offsetOf(c);
}

// Removes the contexts with one symbol that lead nowhere. Gives c, or 0 when it was one of them.
template <class Rules>
auto PpmdModel<Rules>::removeSingles(Context* c, unsigned order) -> Offset {
    auto visit = [&](State* state) {
        state->successor =
            isContext(state->successor) && order < m_order ? removeSingles(context(state->successor), order + 1) : 0;
    };
    if (c->count == 0) {
        visit(&c->only);
        // The suffix may be gone already, as several symbols can lead to one context: then its flags are a free mark.
        if (c->only.successor || (suffix(c)->count != 0 && suffix(c)->flags != 0xFF)) return offsetOf(c);
        m_heap.freeUnits(c, 1);
        return 0;
    }
    for (State* state = states(c) + c->count; state >= states(c); --state) visit(state);
    return offsetOf(c);
}

}  // namespace quarvel
