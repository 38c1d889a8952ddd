#pragma once

#include <cstdint>
#include <vector>

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// Numbers of messages, in any order: UIDs, or places in a mailbox.
using MessageNumbers = std::vector<uint32_t>;

// Appends "1:3,7": a run is written by its ends. The numbers keep their order.
void writeMessageSet(const MessageNumbers& numbers, StringBuffer& out);
// The same in texts that each fit in one command, since servers refuse longer lines, and have at most so many numbers.
std::vector<StringBuffer> writeMessageSets(const MessageNumbers& numbers, size_t mostNumbers = SIZE_MAX);
// Replaces the numbers. False where a text is no set; what was read up to there is kept.
bool readMessageSet(TextView text, MessageNumbers& numbers);

}  // namespace quarvel
