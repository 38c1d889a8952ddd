#pragma once

#include "crypto/pk/EccCurveFacts.h"
#include "crypto/pk/Words.h"

namespace quarvel {

// Computes on one curve. What works with a secret takes a time that tells nothing of it. Numbers have wordCount words;
// scalars are taken modulo the order.
class EccArithmetic {
public:
    // There is one for each curve, made when it is first asked for.
    static const EccArithmetic& of(const EccCurveFacts& curve);
    virtual ~EccArithmetic() = default;

    struct Point {
        Words x, y;
    };
    size_t wordCount;
    int orderBits;

    virtual bool isOnCurve(const Point& point) const = 0;
    // The scalar times the generator. A multiple of the order gives no point: false.
    virtual bool multiplyGenerator(const Words& scalar, Point& out) const = 0;
    // The x of the scalar times a point of the curve.
    virtual bool agree(const Words& scalar, const Point& point, Words& x) const = 0;

    // ECDSA. False for a nonce that gives no signature.
    virtual bool sign(const Words& digest, const Words& key, const Words& nonce, Words& r, Words& s) const = 0;
    // Whether r and s, which are residues other than 0, sign the digest for the key, a point of the curve.
    virtual bool verify(const Words& r, const Words& s, const Words& digest, const Point& key) const = 0;
    // n - s, which signs as well as s.
    virtual Words otherS(const Words& s) const = 0;
    virtual bool isValidScalar(const Words& scalar) const = 0;  // from 1 to the order less 1

protected:
    EccArithmetic(size_t words, int bits) : wordCount(words), orderBits(bits) {}
};

}  // namespace quarvel
