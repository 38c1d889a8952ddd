#pragma once

#include <string_view>
#include <vector>

namespace quarvel {

// The order that sorts texts by their bytes, or without regard to the case of A to Z: the first number tells
// which text comes first. Equal texts keep their order.
std::vector<size_t> sortedOrder(const std::vector<std::string_view>& texts, bool ascending, bool caseSensitive);

}  // namespace quarvel
