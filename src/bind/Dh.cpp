#include "crypto/api/Dh.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsDh::get_G>("G"),
    property<&ClsDh::get_P>("P"),
    method<&ClsDh::CreateE>("CreateE"),
    method<&ClsDh::FindK>("FindK"),
    method<&ClsDh::GenPG>("GenPG"),
    method<&ClsDh::SetPG>("SetPG"),
    method<&ClsDh::UseKnownPrime>("UseKnownPrime"),
};

extern constinit const ClassBinding dhBinding = classBinding<ClsDh>("Dh", members);

}  // namespace quarvel
