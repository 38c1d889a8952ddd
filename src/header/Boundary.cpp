/*
 * Makes MIME boundaries from twelve dashes and twelve random digits, each after a "0".
 */
#include "header/Boundary.h"

#include "core/StringBuffer.h"
#include "crypto/random/Random.h"

namespace quarvel {

void generateMimeBoundary(StringBuffer& out) {
    out.setString("------------");
    for (int i = 0; i < 12; ++i) out.appendChar2('0', uint8_t('0' + randomIntInRange(0, 9)));
}

}  // namespace quarvel
