#include "crypto/api/Prng.h"
#include "api/BinData.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsPrng::get_PrngName, &ClsPrng::put_PrngName>("PrngName"),
    method<&ClsPrng::AddEntropy>("AddEntropy"),
    method<&ClsPrng::AddEntropyBytes>("AddEntropyBytes"),
    method<&ClsPrng::ExportEntropy>("ExportEntropy"),
    method<&ClsPrng::FirebasePushId>("FirebasePushId"),
    method<&ClsPrng::GenRandom>("GenRandom"),
    method<&ClsPrng::GenRandomBd>("GenRandomBd"),
    method<&ClsPrng::GenRandomBytes>("GenRandomBytes"),
    method<&ClsPrng::GetEntropy>("GetEntropy"),
    method<&ClsPrng::GetEntropyBytes>("GetEntropyBytes"),
    method<&ClsPrng::ImportEntropy>("ImportEntropy"),
    method<&ClsPrng::RandomInt>("RandomInt", setsSuccessItself),
    method<&ClsPrng::RandomPassword>("RandomPassword"),
    method<&ClsPrng::RandomString>("RandomString"),
};

extern constinit const ClassBinding prngBinding = classBinding<ClsPrng>("Prng", members);

}  // namespace quarvel
