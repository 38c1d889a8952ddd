#pragma once

#include "crypto/pk/MontgomeryField.h"

namespace quarvel {

// The field of P-256 for processors with BMI2 and ADX, which carry in two chains at once: the same numbers in the same
// form as in MontgomeryField, in half the time. Its modulus is 2^256 - 2^224 + 2^192 + 2^96 - 1, so that taking the
// lowest word away costs two shifts and one product.
class P256Field : public MontgomeryField<4> {
public:
    using MontgomeryField<4>::MontgomeryField;

    static Element multiply(const Element& a, const Element& b) {
        uint64_t t0 = 0, t1 = 0, t2 = 0, t3 = 0, t4 = 0, t5 = 0;
        addProduct(a, b[0], t0, t1, t2, t3, t4, t5);
        takeAway(t0, t1, t2, t3, t4, t5);
        addProduct(a, b[1], t1, t2, t3, t4, t5, t0);
        takeAway(t1, t2, t3, t4, t5, t0);
        addProduct(a, b[2], t2, t3, t4, t5, t0, t1);
        takeAway(t2, t3, t4, t5, t0, t1);
        addProduct(a, b[3], t3, t4, t5, t0, t1, t2);
        takeAway(t3, t4, t5, t0, t1, t2);
        return subtractOnce(t4, t5, t0, t1, t2);
    }
    static Element square(const Element& a) { return multiply(a, a); }

    // The formulas of points have twice as many of these as products.
    [[gnu::always_inline]] static Element add(const Element& a, const Element& b) {
        uint64_t t0 = a[0], t1 = a[1], t2 = a[2], t3 = a[3], top = 0;
        asm("addq %[b0], %[t0]\n adcq %[b1], %[t1]\n adcq %[b2], %[t2]\n adcq %[b3], %[t3]\n adcq $0, %[top]\n"
            : [t0] "+&r"(t0), [t1] "+&r"(t1), [t2] "+&r"(t2), [t3] "+&r"(t3), [top] "+&r"(top)
            : [b0] "rm"(b[0]), [b1] "rm"(b[1]), [b2] "rm"(b[2]), [b3] "rm"(b[3])
            : "cc");
        return subtractOnce(t0, t1, t2, t3, top);
    }
    [[gnu::always_inline]] static Element subtract(const Element& a, const Element& b) {
        uint64_t t0 = a[0], t1 = a[1], t2 = a[2], t3 = a[3], borrowed, first = p1, last = p3;
        asm("subq %[b0], %[t0]\n sbbq %[b1], %[t1]\n sbbq %[b2], %[t2]\n sbbq %[b3], %[t3]\n"
            "sbbq %[borrowed], %[borrowed]\n andq %[borrowed], %[first]\n andq %[borrowed], %[last]\n"
            "addq %[borrowed], %[t0]\n adcq %[first], %[t1]\n adcq $0, %[t2]\n adcq %[last], %[t3]\n"
            : [t0] "+&r"(t0), [t1] "+&r"(t1), [t2] "+&r"(t2), [t3] "+&r"(t3), [borrowed] "=&r"(borrowed),
              [first] "+&r"(first), [last] "+&r"(last)
            : [b0] "rm"(b[0]), [b1] "rm"(b[1]), [b2] "rm"(b[2]), [b3] "rm"(b[3])
            : "cc");
        return {t0, t1, t2, t3};
    }
    static Element negate(const Element& a) { return subtract(Element{}, a); }

private:
    static constexpr uint64_t p1 = 0xFFFFFFFF, p3 = 0xFFFFFFFF00000001;

    // t += a * b, with the lower halves of the products in one chain and the upper ones in the other.
    static void addProduct(const Element& a, uint64_t b, uint64_t& t0, uint64_t& t1, uint64_t& t2, uint64_t& t3,
                           uint64_t& t4, uint64_t& t5) {
        uint64_t low, high, zero;
        asm("xorl %k[zero], %k[zero]\n"
            "mulx (%[a]), %[low], %[high]\n adcx %[low], %[t0]\n adox %[high], %[t1]\n"
            "mulx 8(%[a]), %[low], %[high]\n adcx %[low], %[t1]\n adox %[high], %[t2]\n"
            "mulx 16(%[a]), %[low], %[high]\n adcx %[low], %[t2]\n adox %[high], %[t3]\n"
            "mulx 24(%[a]), %[low], %[high]\n adcx %[low], %[t3]\n adox %[high], %[t4]\n"
            "adcx %[zero], %[t4]\n adox %[zero], %[t5]\n adcx %[zero], %[t5]\n"
            : [t0] "+&r"(t0), [t1] "+&r"(t1), [t2] "+&r"(t2), [t3] "+&r"(t3), [t4] "+&r"(t4), [t5] "+&r"(t5),
              [low] "=&r"(low), [high] "=&r"(high), [zero] "=&r"(zero)
            : [a] "r"(a.data()), "d"(b), "m"(a)
            : "cc");
    }
    // t += t0 * p, which leaves t0 zero.
    static void takeAway(uint64_t& t0, uint64_t& t1, uint64_t& t2, uint64_t& t3, uint64_t& t4, uint64_t& t5) {
        uint64_t low = t0 << 32, high = t0 >> 32;
        asm("addq %[low], %[t1]\n adcq %[high], %[t2]\n"
            "mulx %[p3], %[low], %[high]\n"
            "adcq %[low], %[t3]\n adcq %[high], %[t4]\n adcq $0, %[t5]\n"
            : [t1] "+&r"(t1), [t2] "+&r"(t2), [t3] "+&r"(t3), [t4] "+&r"(t4), [t5] "+&r"(t5), [low] "+&r"(low),
              [high] "+&r"(high)
            : "d"(t0), [p3] "r"(p3)
            : "cc");
        t0 = 0;
    }
    static Element subtractOnce(uint64_t a0, uint64_t a1, uint64_t a2, uint64_t a3, uint64_t top) {
        uint64_t d0 = a0, d1 = a1, d2 = a2, d3 = a3;
        asm("subq $-1, %[d0]\n sbbq %[p1], %[d1]\n sbbq $0, %[d2]\n sbbq %[p3], %[d3]\n sbbq $0, %[top]\n"
            "cmovcq %[a0], %[d0]\n cmovcq %[a1], %[d1]\n cmovcq %[a2], %[d2]\n cmovcq %[a3], %[d3]\n"
            : [d0] "+&r"(d0), [d1] "+&r"(d1), [d2] "+&r"(d2), [d3] "+&r"(d3), [top] "+&r"(top)
            : [a0] "r"(a0), [a1] "r"(a1), [a2] "r"(a2), [a3] "r"(a3), [p1] "r"(p1), [p3] "r"(p3)
            : "cc");
        return {d0, d1, d2, d3};
    }
};

}  // namespace quarvel
