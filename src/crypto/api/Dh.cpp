#include "crypto/api/Dh.h"

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"

namespace quarvel {

namespace {

bool toHex(const QuarvelBignum& number, XString& out) {
    SecretBytes bytes;
    StringBuffer text;
    text.setSecure(true);
    return number.appendMpi(bytes) && bytes.encodeDB("hex", text) && out.takeUtf8Sb(text);
}

}  // namespace

uint32_t ClsDh::get_G() const {
    CritSecExitor lock(*this);
    return m_dh.g.toUInt32();
}

void ClsDh::get_P(XString& out) const {
    CritSecExitor lock(*this);
    toHex(m_dh.p, out);
}

void ClsDh::UseKnownPrime(int index) {
    MethodFrame frame(*this, "UseKnownPrime");
    m_dh.useKnownPrime(index, frame.log());
}

bool ClsDh::SetPG(const XString& p, int g) {
    MethodFrame frame(*this, "SetPG");
    LogBase& log = frame.log();
    DataBuffer bytes;
    QuarvelBignum prime, generator;
    if (!bytes.appendEncoded(p, "hex")) return frame.finish(fail(log, "Invalid hex input."));
    if (!prime.loadMpi(bytes.bytes())) return frame.finish(fail(log, "Invalid P."));
    if (!generator.setUInt32(uint32_t(g))) return frame.finish(fail(log, "Invalid G."));
    return frame.finish(m_dh.setPG(prime, generator));
}

bool ClsDh::GenPG(int bits, int g) {
    MethodFrame frame(*this, "GenPG");
    return frame.finish(m_dh.genPG(bits, g));
}

bool ClsDh::CreateE(int bits, XString& out) {
    MethodFrame frame(*this, "CreateE");
    return frame.finish(bits > 0 && m_dh.create_E(uint32_t(bits), frame.log()) && toHex(m_dh.E, out));
}

bool ClsDh::FindK(const XString& peersE, XString& out) {
    MethodFrame frame(*this, "FindK");
    LogBase& log = frame.log();
    DataBuffer bytes;
    QuarvelBignum peer;
    if (!bytes.appendEncoded(peersE, "hex") || !peer.loadMpi(bytes.bytes()))
        return frame.finish(fail(log, "Input is not a bignum."));
    if (!m_dh.find_K(peer)) return frame.finish(fail(log, "Failed to find K."));
    return frame.finish(toHex(m_dh.K, out) || fail(log, "Failed to write output bignum."));
}

}  // namespace quarvel
