#include "crypto/api/Dh.h"

#include "bind/binding.h"

namespace quarvel {

// Two sides agree on a secret over a line that others hear (Diffie-Hellman). Both call UseKnownPrime with the same
// number, then CreateE; each sends its result to the other and gives what came to FindK: both get the same. Who the
// other one is, it doesn't tell.
static constexpr Member members[] = {
    // The generator.
    property<&ClsDh::get_G>("G"),
    // The prime. Numbers are hexadecimal digits here, behind four more that count their bits: "000D1234" is 0x1234.
    property<&ClsDh::get_P>("P"),
    // Makes a secret number of so many bits, 256 or more, and gives the text for the other side.
    method<&ClsDh::CreateE>("CreateE"),
    // The common secret, written as P. Programs that don't use this class have it without the first four digits. Hash
    // it before it becomes a key.
    method<&ClsDh::FindK>("FindK"),
    // Makes a new prime of so many bits, which takes long. UseKnownPrime is as good.
    method<&ClsDh::GenPG>("GenPG"),
    // The prime, written as P, and the generator as a number.
    method<&ClsDh::SetPG>("SetPG"),
    // 4: 2048 bits, the least to take today. 5: 3072, 6: 4096, 7: 6144, 8: 8192. 1 to 3 are weak, and any other number
    // means 2.
    method<&ClsDh::UseKnownPrime>("UseKnownPrime"),
};

extern constinit const ClassBinding dhBinding = classBinding<ClsDh>("Dh", members);

}  // namespace quarvel
