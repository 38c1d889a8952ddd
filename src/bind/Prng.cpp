#include "crypto/api/Prng.h"
#include "api/BinData.h"

#include "bind/binding.h"

namespace quarvel {

// Random numbers, bytes and texts that nobody can foresee: GenRandom, RandomInt, RandomPassword. It needs no
// preparation.
static constexpr Member members[] = {
    // Always "fortuna". Setting it has no effect.
    property<&ClsPrng::get_PrngName, &ClsPrng::put_PrngName>("PrngName"),
    // Stirs in more that is random. No need to.
    method<&ClsPrng::AddEntropy>("AddEntropy"),
    // As AddEntropy.
    method<&ClsPrng::AddEntropyBytes>("AddEntropyBytes"),
    // A text for ImportEntropy at the next start. No need to.
    method<&ClsPrng::ExportEntropy>("ExportEntropy"),
    // A new key of 20 characters, as Firebase makes them: later ones sort behind earlier ones.
    method<&ClsPrng::FirebasePushId>("FirebasePushId"),
    // So many bytes, in "hex", "base64" and so on: see BinData.GetEncoded.
    method<&ClsPrng::GenRandom>("GenRandom"),
    // Added to what the object has.
    method<&ClsPrng::GenRandomBd>("GenRandomBd"),
    method<&ClsPrng::GenRandomBytes>("GenRandomBytes"),
    // As GenRandom, from the operating system alone.
    method<&ClsPrng::GetEntropy>("GetEntropy"),
    // As GenRandomBytes, from the operating system alone.
    method<&ClsPrng::GetEntropyBytes>("GetEntropyBytes"),
    // Stirs in what ExportEntropy gave.
    method<&ClsPrng::ImportEntropy>("ImportEntropy"),
    // Both ends can come out. They have 32 bits: from -2147483648 to 2147483647.
    method<&ClsPrng::RandomInt>("RandomInt", setsSuccessItself),
    // mustHaveOneOf are characters of which it has one, exclude those that it never has, such as "0O1l". Null when the
    // length can't hold all that it must have.
    method<&ClsPrng::RandomPassword>("RandomPassword"),
    // Of the characters that are allowed. Null when none are.
    method<&ClsPrng::RandomString>("RandomString"),
};

extern constinit const ClassBinding prngBinding = classBinding<ClsPrng>("Prng", members);

}  // namespace quarvel
