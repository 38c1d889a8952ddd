// Writes the fraction of pi as words of 32 bits, for the ciphers and digests whose constants it is.
// Usage: pi-digits.js OUTPUT
const words = 1042;
const guard = 64n;
const one = 1n << (32n * BigInt(words) + guard);

function arctanOfInverse(x) {
    let power = one / x, sum = 0n;
    for (let n = 1n; power; n += 4n) {
        sum += power / n;
        power /= x * x;
        sum -= power / (n + 2n);
        power /= x * x;
    }
    return sum;
}

const pi = 16n * arctanOfInverse(5n) - 4n * arctanOfInverse(239n);
const digits = ((pi % one) >> guard).toString(16).padStart(8 * words, '0');
const rows = digits.match(/.{1,64}/g).map((row) => row.replace(/.{8}/g, '0x$&, '));
require('fs').writeFileSync(
    process.argv[2],
    `#include "crypto/PiDigits.h"\n\nconst uint32_t quarvel::piDigits[${words}] = {\n${rows.join('\n')}\n};\n`,
);
