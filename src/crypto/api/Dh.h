#pragma once

#include "core/ClsBase.h"
#include "crypto/pk/DhEngine.h"

namespace quarvel {

// Diffie-Hellman key agreement: choose a group, send what CreateE gives, and give FindK what the peer sent.
//
// Numbers are upper-case hexadecimal text: two bytes with the count of bits, then the number.
class ClsDh final : public ClsBase {
public:
    uint32_t get_G() const;
    void get_P(XString& out) const;

    void UseKnownPrime(int index);
    bool SetPG(const XString& p, int g);
    bool GenPG(int bits, int g);
    bool CreateE(int bits, XString& out);
    bool FindK(const XString& peersE, XString& out);

private:
    QuarvelDh m_dh;
};

}  // namespace quarvel
