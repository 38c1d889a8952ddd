/*
 * Estimates how many bits a choice would take, so that choices can be compared without coding
 * them. BitPricer turns a probability into a price by table; LengthPrices and DistancePrices add
 * such prices along the bit trees and keep the sums. These sums follow the probabilities only when
 * the update methods are called, and must not be read before the first call.
 */
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

#include "compress/LzmaTables.h"

namespace quarvel::lzma {

// What coding costs, in sixteenths of a bit.
using Price = uint32_t;

inline const auto& bitPrices() {
    static const auto table = [] {
        std::array<uint8_t, (1u << probabilityBits) / 16> prices{};
        // Each entry stands for 16 neighbouring probabilities and is computed for their middle,
        // which also keeps 0 away from log2. Entry 64, about an even chance, gives 16, and entry 0
        // gives 128, which still fits a byte.
        for (size_t i = 0; i < prices.size(); ++i)
            prices[i] = uint8_t(std::lround(-16 * std::log2((double(i) + 0.5) / double(prices.size()))));
        return prices;
    }();
    return table;
}

// Looks up prices by the probabilities as they are now.
struct BitPricer {
    const uint8_t* table = bitPrices().data();

    Price operator()(uint16_t probability, unsigned bit) const {
        // The probability is that of bit 0, and the xor makes it 2047 minus itself for bit 1. For
        // 1800, bit 0 uses entry 112 and costs 3; bit 1 uses 247 / 16 = 15 and costs 49.
        return table[(probability ^ ((0 - bit) & ((1u << probabilityBits) - 1))) / 16];
    }
    template <unsigned bits>
    Price tree(const uint16_t* probabilities, unsigned value) const {
        Price price = 0;
        // Climbs from leaf to root: value 5 in 3 bits starts as 13 and adds nodes 6, 3 and 1 with
        // bits 1, 0 and 1.
        for (unsigned symbol = value | 1u << bits; symbol > 1; symbol >>= 1)
            price += (*this)(probabilities[symbol >> 1], symbol & 1);
        return price;
    }
    Price reverseTree(const uint16_t* probabilities, unsigned bits, unsigned value) const {
        Price price = 0;
        for (unsigned symbol = 1; bits > 0; --bits, value >>= 1) {
            price += (*this)(probabilities[symbol], value & 1);
            symbol = 2 * symbol + (value & 1);
        }
        return price;
    }
};

constexpr unsigned slotOf(uint32_t distance) {  // of a distance minus 1
    // Keeps 0 away from __builtin_clz, which is undefined for it.
    if (distance < 4) return distance;
    const unsigned top = 31u - unsigned(__builtin_clz(distance));
    // For 10, binary 1010, top is 3 and the next bit 0, which gives slot 6; 12 gives 7.
    return 2 * top + (distance >> (top - 1) & 1);
}

// The prices of all lengths in one kind of match.
struct LengthPrices {
    // Indexed by the length itself, so entries 0 and 1 stay unset.
    std::array<std::array<Price, maxMatch + 1>, 4> of;  // by position state

    void update(const LengthProbabilities& p, const BitPricer& pricer) {
        for (unsigned state = 0; state < of.size(); ++state) {
            for (unsigned i = 0; i <= maxMatch - minMatch; ++i) {
                Price price = pricer(p.choice[0], i >= 8);
                if (i >= 8) price += pricer(p.choice[1], i >= 16);
                price += i < 8    ? pricer.tree<3>(p.low[state], i)
                         : i < 16 ? pricer.tree<3>(p.middle[state], i - 8)
                                  : pricer.tree<8>(p.high, i - 16);
                of[state][i + minMatch] = price;
            }
        }
    }
};

// The prices of all distances, each minus 1.
struct DistancePrices {
    std::array<std::array<Price, 64>, lengthClasses> slot;
    std::array<std::array<Price, modelledDistances>, lengthClasses> near;
    std::array<Price, 1u << alignBits> align;

    void updateAlign(const Probabilities& p, const BitPricer& pricer) {
        for (unsigned i = 0; i < align.size(); ++i) align[i] = pricer.reverseTree(p.align, alignBits, i);
    }
    void update(const Probabilities& p, const BitPricer& pricer) {
        for (unsigned lengthClass = 0; lengthClass < lengthClasses; ++lengthClass) {
            for (unsigned i = 0; i < 64; ++i) {
                slot[lengthClass][i] = pricer.tree<6>(p.slot[lengthClass], i);
                // Adds the bits that have no probabilities, 16 for each: slot 20 has 9 low bits, 4
                // of them priced by align, so 5 * 16 = 80.
                if (i >= endModelSlot) slot[lengthClass][i] += 16 * (i / 2 - 1 - alignBits);
            }
            for (unsigned distance = 0; distance < modelledDistances; ++distance) {
                const unsigned i = slotOf(distance), lowBits = i / 2 - 1;
                Price price = slot[lengthClass][i];
                if (i >= firstModelSlot) {
                    // Distance 10 has slot 6, so base is 8 and the tree codes 2. The trees lie
                    // packed, this one in entries 3 to 5 of p.distance.
                    const unsigned base = (2 | (i & 1)) << lowBits;
                    price += pricer.reverseTree(p.distance + base - i, lowBits, distance - base);
                }
                near[lengthClass][distance] = price;
            }
        }
    }
    Price of(unsigned lengthClass, uint32_t distance) const {
        if (distance < modelledDistances) return near[lengthClass][distance];
        return slot[lengthClass][slotOf(distance)] + align[distance & (align.size() - 1)];
    }
};

}  // namespace quarvel::lzma
