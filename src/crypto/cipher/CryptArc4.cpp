#include "crypto/cipher/CryptArc4.h"

#include <algorithm>

namespace quarvel {

namespace {

// Writes each byte of the input xor the next of the key stream. The state stays in registers meanwhile.
void crypt(_qvArc4Context& state, const uint8_t* in, uint8_t* out, size_t size) {
    uint8_t i = state.i, j = state.j, *const s = state.S;
    for (size_t at = 0; at < size; ++at) {
        const uint8_t a = s[++i];
        j = uint8_t(j + a);
        const uint8_t b = s[j];
        s[i] = b;
        s[j] = a;
        out[at] = in[at] ^ s[uint8_t(a + b)];
    }
    state.i = i;
    state.j = j;
}

}  // namespace

bool _qvCryptArc4::initCrypt(bool, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) {
    LogContextExitor scope(log, "initCrypt_arc4");
    if (!context) {
        log.LogError("ARC4 needs context for initialization.");
        return false;
    }
    // A key shorter than its announced length is repeated as it is, which is what others do with it.
    static constexpr uint8_t noKey[1] = {};
    const int asked = settings.keyLength / 8;
    const size_t wanted = asked > 256 || asked < 0 ? 256 : size_t(std::max(asked, 1));
    const Bytes key =
        settings.key.isEmpty() ? Bytes(noKey) : settings.key.bytes().first(std::min(wanted, settings.key.getSize()));

    _qvArc4Context& state = context->arc4;
    state.i = state.j = 0;
    for (int k = 0; k < 256; ++k) state.S[k] = uint8_t(k);
    uint8_t j = 0;
    for (size_t k = 0; k < 256; ++k) {
        j = uint8_t(j + state.S[k] + key[k % key.size()]);
        std::swap(state.S[k], state.S[j]);
    }
    if (settings.arc4Drop1536) {
        uint8_t dropped[1536] = {};
        crypt(state, dropped, dropped, sizeof dropped);
    }
    return true;
}

bool _qvCryptArc4::encryptStream(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase&) {
    crypt(context.arc4, in.data(), out.getAppendPtr(in.size()), in.size());
    out.addToSize(in.size());
    return true;
}

}  // namespace quarvel
