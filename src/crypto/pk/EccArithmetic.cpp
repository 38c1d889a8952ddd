#include "crypto/pk/EccArithmetic.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <mutex>
#include <vector>

#include "crypto/Secrets.h"
#include "crypto/pk/P256Field.h"
#include "platform/Cpu.h"

namespace quarvel {

namespace {

template <size_t N>
std::array<uint64_t, N> readNumber(std::string_view hex) {
    std::array<uint64_t, N> out{};
    for (size_t i = 0; i < hex.size(); ++i) {
        const char digit = hex[hex.size() - 1 - i];
        out[i / 16] |= uint64_t(digit <= '9' ? digit - '0' : digit - 'A' + 10) << (i % 16 * 4);
    }
    return out;
}

template <size_t N>
std::array<uint64_t, N> fromWords(const Words& words) {
    std::array<uint64_t, N> out{};
    std::copy_n(words.begin(), std::min(N, words.size()), out.begin());
    return out;
}

// Field computes modulo p.
template <class Field, size_t N>
class Curve final : public EccArithmetic {
public:
    using Element = std::array<uint64_t, N>;

    explicit Curve(const EccCurveFacts& facts)
        : EccArithmetic(N, bitCount(readNumber<N>(facts.order))),
          m_field(readNumber<N>(facts.p)),
          m_scalars(readNumber<N>(facts.order)),
          m_a(m_field.enter(readNumber<N>(facts.a))),
          m_b(m_field.enter(readNumber<N>(facts.b))),
          m_3b(m_field.add(m_field.add(m_b, m_b), m_b)) {
        const Element minus3 = m_field.negate(m_field.add(m_field.add(m_field.one(), m_field.one()), m_field.one()));
        m_kindOfA = m_a == minus3 ? KindOfA::minus3 : m_a == Element{} ? KindOfA::zero : KindOfA::any;
        makeTable({m_field.enter(readNumber<N>(facts.generatorX)), m_field.enter(readNumber<N>(facts.generatorY)),
                   m_field.one()});
    }

    bool isOnCurve(const Point& point) const override {
        const Element x = fromWords<N>(point.x), y = fromWords<N>(point.y);
        if (m_field.leave(m_field.enter(x)) != x || m_field.leave(m_field.enter(y)) != y) return false;
        const Element xIn = m_field.enter(x);
        const Element right = m_field.add(m_field.multiply(m_field.add(m_field.square(xIn), m_a), xIn), m_b);
        return m_field.square(m_field.enter(y)) == right;
    }

    bool multiplyGenerator(const Words& scalar, Point& out) const override {
        Element x, y;
        const bool found = toAffine(multiplyGenerator(m_scalars.leave(enterScalar(scalar))), x, &y);
        out = {Words(x.begin(), x.end()), Words(y.begin(), y.end())};
        return found;
    }

    bool agree(const Words& scalar, const Point& point, Words& x) const override {
        Element shared;
        const Projective peer{m_field.enter(fromWords<N>(point.x)), m_field.enter(fromWords<N>(point.y)),
                              m_field.one()};
        const bool found = toAffine(multiply(m_scalars.leave(enterScalar(scalar)), peer), shared);
        x.assign(shared.begin(), shared.end());
        return found;
    }

    bool sign(const Words& digest, const Words& key, const Words& nonce, Words& r, Words& s) const override {
        Element x;
        const Element k = enterScalar(nonce);
        if (!toAffine(multiplyGenerator(m_scalars.leave(k)), x)) return false;
        const Element rIn = m_scalars.enter(x);
        const Element sum = m_scalars.add(enterScalar(digest), m_scalars.multiply(rIn, enterScalar(key)));
        const Element sOut = m_scalars.leave(m_scalars.multiply(sum, m_scalars.invert(k)));
        const Element rOut = m_scalars.leave(rIn);
        r.assign(rOut.begin(), rOut.end());
        s.assign(sOut.begin(), sOut.end());
        return rOut != Element{} && sOut != Element{};
    }

    bool verify(const Words& r, const Words& s, const Words& digest, const Point& key) const override {
        const Element inverse = m_scalars.invert(enterScalar(s));
        const Element forGenerator = m_scalars.leave(m_scalars.multiply(enterScalar(digest), inverse)),
                      forKey = m_scalars.leave(m_scalars.multiply(enterScalar(r), inverse));
        const Projective point{m_field.enter(fromWords<N>(key.x)), m_field.enter(fromWords<N>(key.y)), m_field.one()};
        Element x;
        return toAffine(add(multiplyGenerator(forGenerator), multiply(forKey, point)), x) &&
               m_scalars.leave(m_scalars.enter(x)) == fromWords<N>(r);
    }

    Words otherS(const Words& s) const override {
        const Element other = m_scalars.leave(m_scalars.negate(enterScalar(s)));
        return {other.begin(), other.end()};
    }
    bool isValidScalar(const Words& scalar) const override {
        const Element in = fromWords<N>(scalar);
        return scalar.size() == N && in != Element{} && m_scalars.leave(m_scalars.enter(in)) == in;
    }

private:
    enum class KindOfA { minus3, zero, any };
    // x / z and y / z. There is no point for z = 0, the neutral element.
    struct Projective {
        Element x{}, y{}, z{};
    };

    static int bitCount(const Element& number) {
        size_t word = N - 1;
        while (word > 0 && !number[word]) --word;
        return int(word * 64) + std::bit_width(number[word]);
    }

    Element enterScalar(const Words& scalar) const { return m_scalars.enter(fromWords<N>(scalar)); }

    Element timesA(const Element& value) const {
        switch (m_kindOfA) {
            case KindOfA::minus3:
                return m_field.negate(m_field.add(m_field.add(value, value), value));
            case KindOfA::zero:
                return {};
            default:
                return m_field.multiply(m_a, value);
        }
    }

    // The complete formulas of Renes, Costello and Batina for curves whose order is a prime: they have no exceptions,
    // neither for equal points nor for the neutral element.
    Projective add(const Projective& p, const Projective& q) const {
        const Field& f = m_field;
        const Element xx = f.multiply(p.x, q.x), yy = f.multiply(p.y, q.y), zz = f.multiply(p.z, q.z);
        const auto crossed = [&](const Element& p1, const Element& p2, const Element& q1, const Element& q2,
                                 const Element& squares) {
            return f.subtract(f.multiply(f.add(p1, p2), f.add(q1, q2)), squares);
        };
        const Element xy = crossed(p.x, p.y, q.x, q.y, f.add(xx, yy)), xz = crossed(p.x, p.z, q.x, q.z, f.add(xx, zz)),
                      yz = crossed(p.y, p.z, q.y, q.z, f.add(yy, zz));
        return combine(xx, yy, zz, xy, xz, yz);
    }
    Projective twice(const Projective& p) const {
        const Field& f = m_field;
        const auto doubled = [&](const Element& a, const Element& b) {
            const Element product = f.multiply(a, b);
            return f.add(product, product);
        };
        return combine(f.square(p.x), f.square(p.y), f.square(p.z), doubled(p.x, p.y), doubled(p.x, p.z),
                       doubled(p.y, p.z));
    }
    Projective combine(const Element& xx, const Element& yy, const Element& zz, const Element& xy, const Element& xz,
                       const Element& yz) const {
        const Field& f = m_field;
        const Element azz = timesA(zz);
        const Element u = f.add(timesA(xz), f.multiply(m_3b, zz));
        const Element v = f.add(f.add(f.add(xx, xx), xx), azz);
        const Element w = f.add(timesA(f.subtract(xx, azz)), f.multiply(m_3b, xz));
        const Element less = f.subtract(yy, u), more = f.add(yy, u);
        return {f.subtract(f.multiply(xy, less), f.multiply(yz, w)), f.add(f.multiply(less, more), f.multiply(v, w)),
                f.add(f.multiply(yz, more), f.multiply(xy, v))};
    }

    // 2^times the point. In Jacobian coordinates, x / z^2 and y / z^3, a doubling costs half as much, and the only
    // exception, the neutral element, stays what it is.
    Projective twice(const Projective& p, int times) const {
        const Field& f = m_field;
        Element x = f.multiply(p.x, p.z), zz = f.square(p.z), y = f.multiply(p.y, zz), z = p.z;
        // a z^4 goes along, so that any a will do.
        Element az4 = timesA(f.square(zz));
        for (int i = 0; i < times; ++i) {
            const Element xx = f.square(x), yy = f.square(y), twiceYy = f.add(yy, yy);
            const Element xyy = f.multiply(x, twiceYy), fourXyy = f.add(xyy, xyy);
            const Element slope = f.add(f.add(f.add(xx, xx), xx), az4);
            const Element square = f.square(twiceYy), eightY4 = f.add(square, square);
            const Element yz = f.multiply(y, z);
            if (i + 1 < times) {
                const Element product = f.multiply(az4, eightY4);
                az4 = f.add(product, product);
            }
            x = f.subtract(f.square(slope), f.add(fourXyy, fourXyy));
            y = f.subtract(f.multiply(slope, f.subtract(fourXyy, x)), eightY4);
            z = f.add(yz, yz);
        }
        const uint64_t isNeutral = Field::maskIfZero(p.z);
        return {f.multiply(x, z), Field::choose(isNeutral, f.one(), y), f.multiply(f.square(z), z)};
    }

    // False for the neutral element. Numbers come out of the field.
    bool toAffine(const Projective& p, Element& x, Element* y = nullptr) const {
        const Element inverse = m_field.invert(p.z);
        x = m_field.leave(m_field.multiply(p.x, inverse));
        if (y) *y = m_field.leave(m_field.multiply(p.y, inverse));
        return inverse != Element{};
    }

    // The scalar in digits from -8 to 8, the lowest first.
    struct Digits {
        Digits(const Element& scalar, size_t count) : used(count) {
            int carry = 0;
            for (size_t i = 0; i < count; ++i) {
                const int digit = (i < 16 * N ? int(scalar[i / 16] >> (i % 16 * 4) & 15) : 0) + carry;
                carry = (digit + 8) >> 4;
                values[i] = int8_t(digit - carry * 16);
            }
        }
        ~Digits() { wipeMemory(values, sizeof values); }
        size_t used;
        int8_t values[16 * N + 1];
    };
    size_t digitCount() const { return size_t(orderBits) / 4 + 1; }

    using Multiples = std::array<Projective, 8>;  // 1 to 8 times a point
    Multiples multiplesOf(const Projective& point) const {
        Multiples out{point};
        for (size_t i = 1; i < 8; ++i) out[i] = add(out[i - 1], point);
        return out;
    }
    // Reads all of them, whichever it takes.
    Projective choose(const Multiples& multiples, int digit) const {
        const int sign = digit >> 7, size = (digit ^ sign) - sign;
        Projective chosen{{}, m_field.one(), {}};
        for (int i = 0; i < 8; ++i) {
            const uint64_t isIt = words::maskIfZero(uint64_t(size ^ (i + 1)));
            chosen.x = Field::choose(isIt, multiples[size_t(i)].x, chosen.x);
            chosen.y = Field::choose(isIt, multiples[size_t(i)].y, chosen.y);
            chosen.z = Field::choose(isIt, multiples[size_t(i)].z, chosen.z);
        }
        chosen.y = Field::choose(uint64_t(int64_t(sign)), m_field.negate(chosen.y), chosen.y);
        return chosen;
    }

    Projective multiply(const Element& scalar, const Projective& point) const {
        const Digits digits(scalar, digitCount());
        const Multiples multiples = multiplesOf(point);
        Projective sum = choose(multiples, digits.values[digits.used - 1]);
        for (size_t i = digits.used - 1; i-- > 0;) {
            sum = add(twice(sum, 4), choose(multiples, digits.values[i]));
        }
        return sum;
    }

    // Row i of the table has the multiples of 256^i times the generator: enough for every second digit.
    void makeTable(Projective generator) {
        for (size_t i = 0; i < digitCount(); i += 2) {
            m_table.push_back(multiplesOf(generator));
            generator = m_table.back()[7];
            generator = twice(generator, 5);
        }
    }
    Projective multiplyGenerator(const Element& scalar) const {
        const Digits digits(scalar, digitCount());
        Projective sum{{}, m_field.one(), {}};
        for (size_t i = 1; i < digits.used; i += 2) sum = add(sum, choose(m_table[i / 2], digits.values[i]));
        sum = twice(sum, 4);
        for (size_t i = 0; i < digits.used; i += 2) sum = add(sum, choose(m_table[i / 2], digits.values[i]));
        return sum;
    }

    const Field m_field;
    const MontgomeryField<N> m_scalars;
    const Element m_a, m_b, m_3b;
    KindOfA m_kindOfA;
    std::vector<Multiples> m_table;
};

template <size_t N>
std::unique_ptr<EccArithmetic> make(const EccCurveFacts& facts) {
    return std::make_unique<Curve<MontgomeryField<N>, N>>(facts);
}

std::unique_ptr<EccArithmetic> makeFor(const EccCurveFacts& facts) {
    if (platform::cpu().adx && !std::strcmp(facts.name, "secp256r1"))
        return std::make_unique<Curve<P256Field, 4>>(facts);
    switch ((facts.size + 7) / 8) {
        case 3:
            return make<3>(facts);
        case 4:
            return make<4>(facts);
        case 5:
            return make<5>(facts);
        case 6:
            return make<6>(facts);
        case 8:
            return make<8>(facts);
        default:
            return make<9>(facts);
    }
}

}  // namespace

const EccArithmetic& EccArithmetic::of(const EccCurveFacts& curve) {
    static std::mutex lock;
    static auto& made = *new std::map<const EccCurveFacts*, std::unique_ptr<EccArithmetic>>;
    std::lock_guard guard(lock);
    auto& one = made[&curve];
    if (!one) one = makeFor(curve);
    return *one;
}

}  // namespace quarvel
