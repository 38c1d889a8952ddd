#pragma once

#include <cstddef>
#include <cstdint>

#include "core/TextView.h"

namespace quarvel {

class DataBuffer;
class LogBase;
class StringBuffer;

// Random bytes for everyone: keys, nonces, paddings, boundaries, temporary names. All of them come from the
// system's own source, from any thread, without a state of ours that could be copied, forked or guessed.
// Where that source gives nothing, nothing stands in for it: the function fails, and one that has no way to
// say so throws, which ends the caller's method as a failure.

[[nodiscard]] bool fillRandomBytes(size_t count, void* out);
// These append. On failure the buffer stays as it was.
bool genRandomBytes(size_t count, DataBuffer& out, LogBase& log);
bool appendRandomBytes(size_t count, DataBuffer& out);
// No byte is zero, as the padding of RSA encryption wants it.
bool genRandomBytesNoZeros(size_t count, DataBuffer& out, LogBase& log);
// As text in an encoding that DataBuffer knows by name.
bool genRandomEncoded(size_t count, TextView encoding, StringBuffer& out);

uint32_t randomUint32();
// Both ends belong to the range; every number in it is as likely as any other.
uint32_t randomIntInRange(uint32_t low, uint32_t high);
// A random UUID (version 4) in lower case.
bool generateUuid(StringBuffer& out);

// 1, 2, 3 … for the life of the process, never 0: a name, not a secret.
uint32_t nextUniqueId();

// Straight from the system's source.
bool getEntropy(int count, void* out, LogBase& log);

// What a caller has collected is mixed into the system's source. It can only add to it.
bool r250Reseed(const DataBuffer& entropy);
bool r250ImportEntropy(TextView base64, LogBase& log);
// 32 bytes as base64, for a later import.
bool r250ExportEntropy(StringBuffer& out);

}  // namespace quarvel
