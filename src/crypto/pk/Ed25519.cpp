#include "crypto/pk/Ed25519.h"

#include <algorithm>
#include <array>

#include "core/DataBuffer.h"
#include "crypto/Secrets.h"
#include "crypto/hash/Sha2.h"
#include "crypto/pk/Field25519.h"
#include "crypto/pk/MontgomeryField.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;
using Field = FieldElem25519;

// Scalars: residues modulo L, the order of the base point.
using Scalar = std::array<uint64_t, 4>;
constexpr MontgomeryField<4> scalars({0x5812631A5CF5D3ED, 0x14DEF9DEA2F79CD6, 0, 0x1000000000000000});

Scalar readScalar(const uint8_t* bytes) {
    Scalar out;
    for (size_t i = 0; i < 4; ++i) out[i] = readUInt<uint64_t, std::endian::little>(bytes + 8 * i);
    return out;
}

void writeScalar(const Scalar& scalar, uint8_t* bytes) {
    for (size_t i = 0; i < 4; ++i) writeUInt<std::endian::little>(scalar[i], bytes + 8 * i);
}

// The digest of up to three pieces as a residue.
Scalar hashToScalar(Bytes a, Bytes b, Bytes c) {
    uint8_t digest[64];
    Sha512 sha;
    for (Bytes piece : {a, b, c}) sha.update(piece.data(), piece.size());
    sha.final(digest);
    // To enter a number is to multiply it by 2^256, which is what the upper half lacks.
    const Scalar residue =
        scalars.add(scalars.enter(readScalar(digest)), scalars.enter(scalars.enter(readScalar(digest + 32))));
    wipeMemory(digest, sizeof digest);
    return residue;
}

// The curve is -x^2 + y^2 = 1 + d x^2 y^2.
constexpr Field curveD = -Field(121665) * Field(121666).inverse();
constexpr Field curveTwiceD = curveD + curveD;
// 2 is no square, so its power to (p - 1) / 4 is a root of -1.
constexpr Field rootOfMinusOne = Field(2).rootPower().squared() * Field(2);

// (x / z, y / z), and t = x y / z. Where a doubling comes next, nobody asks for t.
struct Point25519 {
    Field x, y = Field(1), z = Field(1), t;
};

// A point as it is added: with z = 1 in the tables, and with twice the z in general.
struct Addend {
    Field yPlusX = Field(1), yMinusX = Field(1), t2d;
    void negateIf(uint64_t condition) {
        Field::swapIf(condition, yPlusX, yMinusX);
        t2d.replaceIf(condition, -t2d);
    }
};
struct WideAddend : Addend {
    WideAddend() = default;
    explicit WideAddend(const Point25519& p) : Addend{p.y + p.x, p.y - p.x, p.t * curveTwiceD}, twiceZ(p.z + p.z) {}
    Field twiceZ = Field(2);
};

// What the formulas of Hisil and others give: (x / z, y / t).
struct Sum {
    Field x, y, z, t;
    Point25519 point() const { return {x * t, y * z, z * t, x * y}; }
    Point25519 forDoubling() const { return {x * t, y * z, z * t, {}}; }
};

Sum twice(const Point25519& p) {
    const Field xx = p.x.squared(), yy = p.y.squared(), zz = p.z.squared(), both = (p.x + p.y).squared();
    return {both - (yy + xx), yy + xx, yy - xx, zz + zz + xx - yy};
}

Sum add(const Point25519& p, const Addend& q, const Field& twiceZs) {
    const Field a = (p.y + p.x) * q.yPlusX, b = (p.y - p.x) * q.yMinusX, c = p.t * q.t2d;
    return {a - b, a + b, twiceZs + c, twiceZs - c};
}
Sum add(const Point25519& p, const Addend& q) { return add(p, q, p.z + p.z); }
Sum add(const Point25519& p, const WideAddend& q) { return add(p, q, p.z * q.twiceZ); }

Addend tableEntry(const Point25519& p) {
    const Field zInverse = p.z.inverse(), x = p.x * zInverse, y = p.y * zInverse;
    return {y + x, y - x, x * y * curveTwiceD};
}

void encode(const Point25519& p, uint8_t* bytes) {
    const Field zInverse = p.z.inverse();
    uint8_t x[32];
    (p.x * zInverse).toBytes(x);
    (p.y * zInverse).toBytes(bytes);
    bytes[31] |= x[0] << 7;
}

bool isZero(const Field& a) {
    uint8_t bytes[32], any = 0;
    a.toBytes(bytes);
    for (uint8_t byte : bytes) any |= byte;
    return !any;
}

// RFC 8032, 5.1.3: x^2 = u / v.
bool decode(const uint8_t* bytes, Point25519& out) {
    const Field y(bytes), yy = y.squared(), u = (yy - Field(1)).reduced(), v = yy * curveD + Field(1);
    const Field v3 = v.squared() * v, uv7 = u * v3.squared() * v;
    Field x = u * v3 * uv7.rootPower();
    const Field check = x.squared() * v;
    if (!isZero(check - u)) {
        if (!isZero(check + u)) return false;
        x = x * rootOfMinusOne;
    }
    uint8_t xBytes[32];
    x.toBytes(xBytes);
    if ((xBytes[0] & 1) != bytes[31] >> 7) x = -x;
    out = {x, y, Field(1), x * y};
    return true;
}

// Multiples of the base point, computed once.
struct BaseTables {
    BaseTables() {
        uint8_t base[32];
        (Field(4) * Field(5).inverse()).toBytes(base);
        Point25519 row;
        decode(base, row);

        const WideAddend twiceBase(twice(row).point());
        Point25519 odd = row;
        for (Addend& entry : odds) {
            entry = tableEntry(odd);
            odd = add(odd, twiceBase).point();
        }
        for (auto& entries : rows) {
            const WideAddend first(row);
            Point25519 multiple = row;
            for (Addend& entry : entries) {
                entry = tableEntry(multiple);
                row = multiple;
                multiple = add(multiple, first).point();
            }
            for (int i = 0; i < 5; ++i) row = twice(row).point();
        }
    }
    Addend rows[32][8];  // row i: 1 to 8 times 256^i
    Addend odds[64];     // 1, 3, 5 … times
};

const BaseTables& baseTables() {
    static const BaseTables tables;
    return tables;
}

// A scalar below L times the base point. Which entries are read, and what happens, does not depend on the scalar.
Point25519 multiplyBase(const Scalar& scalar) {
    const BaseTables& tables = baseTables();
    int8_t digits[64];  // from -8 to 8
    int carry = 0;
    for (size_t i = 0; i < 64; ++i) {
        const int digit = int(scalar[i / 16] >> (i % 16 * 4) & 15) + carry;
        carry = (digit + 8) >> 4;
        digits[i] = int8_t(digit - carry * 16);
    }
    Point25519 sum;
    const auto addDigit = [&](size_t position) {
        const int digit = digits[position], sign = digit >> 7, size = (digit ^ sign) - sign;
        Addend chosen;
        for (int i = 0; i < 8; ++i) {
            const uint64_t isIt = words::maskIfZero(uint64_t(size ^ (i + 1)));
            const Addend& entry = tables.rows[position / 2][i];
            chosen.yPlusX.replaceIf(isIt, entry.yPlusX);
            chosen.yMinusX.replaceIf(isIt, entry.yMinusX);
            chosen.t2d.replaceIf(isIt, entry.t2d);
        }
        chosen.negateIf(uint64_t(int64_t(sign)));
        sum = add(sum, chosen).point();
    };
    for (size_t i = 1; i < 64; i += 2) addDigit(i);
    for (int i = 0; i < 3; ++i) sum = twice(sum).forDoubling();
    sum = twice(sum).point();
    for (size_t i = 0; i < 64; i += 2) addDigit(i);
    wipeMemory(digits, sizeof digits);
    return sum;
}

// The scalar as a sum of odd digits below 2^width, far apart.
void slidingDigits(Scalar scalar, int width, int8_t (&digits)[256]) {
    std::fill_n(digits, 256, 0);
    const auto bits = [&](int at, int count) {
        uint64_t word = scalar[size_t(at) / 64] >> (at % 64);
        if (at % 64 + count > 64 && at / 64 < 3) word |= scalar[size_t(at) / 64 + 1] << (64 - at % 64);
        return int(word & ((1u << count) - 1));
    };
    int carry = 0;
    for (int at = 0; at < 256;) {
        if ((bits(at, 1) ^ carry) == 0) {
            ++at;
            continue;
        }
        const int digit = bits(at, width + 1) + carry;
        carry = digit >> width & 1;
        digits[at] = int8_t(digit - (carry << (width + 1)));
        at += width + 1;
    }
}

// s B - k A, in a time that depends on all of them.
Point25519 multiplyBoth(const Scalar& s, const Scalar& k, Point25519 a) {
    a.x = -a.x;
    a.t = -a.t;
    WideAddend odds[8];
    const WideAddend twiceA(twice(a).point());
    for (WideAddend& entry : odds) {
        entry = WideAddend(a);
        a = add(a, twiceA).point();
    }
    const BaseTables& tables = baseTables();
    int8_t sDigits[256], kDigits[256];
    slidingDigits(s, 6, sDigits);
    slidingDigits(k, 4, kDigits);
    Point25519 sum;
    int at = 255;
    while (at > 0 && !sDigits[at] && !kDigits[at]) --at;
    for (; at >= 0; --at) {
        Sum next = twice(sum);
        const auto addDigit = [&](int digit, auto entry) {
            entry.negateIf(digit < 0 ? ~uint64_t(0) : 0);
            next = add(next.point(), entry);
        };
        if (const int digit = kDigits[at]) addDigit(digit, odds[std::abs(digit) / 2]);
        if (const int digit = sDigits[at]) addDigit(digit, tables.odds[std::abs(digit) / 2]);
        sum = at ? next.forDoubling() : next.point();
    }
    return sum;
}

// Makes 32 random bytes a scalar for either form of the curve.
void clamp(uint8_t* scalar) {
    scalar[0] &= 248;
    scalar[31] = (scalar[31] & 63) | 64;
}

// The digest of an Ed25519 seed: a scalar, and what makes the nonces.
struct SecretHalves {
    explicit SecretHalves(Bytes seed) {
        Sha512 sha;
        sha.update(seed.data(), seed.size());
        sha.final(bytes);
        clamp(bytes);
    }
    ~SecretHalves() { wipeMemory(bytes, sizeof bytes); }
    Scalar scalar() const { return scalars.enter(readScalar(bytes)); }
    Bytes prefix() const { return Bytes(bytes).subspan(32); }

    uint8_t bytes[64];
};

void sign(Bytes message, Bytes seed, Bytes publicKey, uint8_t* signature) {
    const SecretHalves secret(seed);
    const Scalar nonce = hashToScalar(secret.prefix(), message, {});
    encode(multiplyBase(scalars.leave(nonce)), signature);
    const Scalar challenge = hashToScalar({signature, 32}, publicKey, message);
    writeScalar(scalars.leave(scalars.add(nonce, scalars.multiply(challenge, secret.scalar()))), signature + 32);
}

// The ladder of RFC 7748 on the curve's other form, where a point is x / z.
void multiplyX(const uint8_t* privateKey, const uint8_t* point, uint8_t* out) {
    uint8_t scalar[32];
    std::copy_n(privateKey, 32, scalar);
    clamp(scalar);
    const Field x1(point);
    Field x2(1), z2, x3 = x1, z3(1);
    uint64_t swapped = 0;
    for (int bit = 254; bit >= 0; --bit) {
        const uint64_t isSet = -uint64_t(scalar[bit / 8] >> (bit % 8) & 1);
        Field::swapIf(swapped ^ isSet, x2, x3);
        Field::swapIf(swapped ^ isSet, z2, z3);
        swapped = isSet;
        const Field sum = x2 + z2, difference = x2 - z2, a = sum.squared(), b = difference.squared(), e = a - b;
        const Field c = (x3 - z3) * sum, d = (x3 + z3) * difference;
        x3 = (c + d).squared();
        z3 = (c - d).squared() * x1;
        x2 = a * b;
        z2 = e * (a + e.times(121665));
    }
    Field::swapIf(swapped, x2, x3);
    Field::swapIf(swapped, z2, z3);
    (x2 * z2.inverse()).toBytes(out);
    wipeMemory(scalar, sizeof scalar);
}

}  // namespace

bool ed25519KeyPairFromSeed(Bytes seed, std::span<uint8_t, 32> publicKey) {
    if (seed.size() != 32) return false;
    encode(multiplyBase(scalars.leave(SecretHalves(seed).scalar())), publicKey.data());
    wipeStack();
    return true;
}

bool ed25519Sign(Bytes message, Bytes seed, Bytes publicKey, std::span<uint8_t, 64> signature) {
    if (seed.size() != 32 || publicKey.size() != 32) return false;
    sign(message, seed, publicKey, signature.data());
    wipeStack();
    return true;
}

bool ed25519Verify(Bytes signature, Bytes message, Bytes publicKey) {
    Point25519 key;
    if (signature.size() != 64 || publicKey.size() != 32 || !decode(publicKey.data(), key)) return false;
    const Scalar s = readScalar(signature.data() + 32);
    if (scalars.leave(scalars.enter(s)) != s) return false;  // it is not below L
    const Scalar challenge = scalars.leave(hashToScalar(signature.first(32), publicKey, message));
    uint8_t expected[32];
    encode(multiplyBoth(s, challenge, key), expected);
    return std::equal(expected, expected + 32, signature.data());
}

bool ed25519SignAttached(Bytes message, Bytes seed, Bytes publicKey, DataBuffer& out) {
    uint8_t signature[64];
    return ed25519Sign(message, seed, publicKey, signature) && out.append(signature, 64) && out.append(message);
}

bool ed25519Open(Bytes signedMessage, Bytes publicKey, Bytes& message) {
    message = {};
    if (signedMessage.size() < 64 || !ed25519Verify(signedMessage.first(64), signedMessage.subspan(64), publicKey))
        return false;
    message = signedMessage.subspan(64);
    return true;
}

bool x25519PublicKey(Bytes privateKey, std::span<uint8_t, 32> publicKey) {
    if (privateKey.size() != 32) return false;
    // The base points of both forms of the curve are one point, and there is a table for this one.
    uint8_t scalar[32];
    std::copy_n(privateKey.data(), 32, scalar);
    clamp(scalar);
    const Point25519 point = multiplyBase(scalars.leave(scalars.enter(readScalar(scalar))));
    ((point.z + point.y) * (point.z - point.y).inverse()).toBytes(publicKey.data());
    wipeMemory(scalar, sizeof scalar);
    wipeStack();
    return true;
}

bool x25519SharedSecret(Bytes privateKey, Bytes peerKey, std::span<uint8_t, 32> secret) {
    std::fill(secret.begin(), secret.end(), 0);
    if (privateKey.size() != 32 || peerKey.size() != 32) return false;
    multiplyX(privateKey.data(), peerKey.data(), secret.data());
    wipeStack();
    static constexpr uint8_t zeros[32] = {};
    return !equalInConstantTime(secret.data(), zeros, 32);
}

}  // namespace quarvel
