// Ciphers by number and by name.

#include "core/StringBuffer.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/cipher/CryptAes.h"
#include "crypto/cipher/CryptArc4.h"
#include "crypto/cipher/CryptBlowfish.h"
#include "crypto/cipher/CryptChaCha.h"
#include "crypto/cipher/CryptDes.h"
#include "crypto/cipher/CryptRc2.h"
#include "crypto/cipher/CryptTwofish.h"

namespace quarvel {

std::unique_ptr<_qvCrypt> createNewCrypt(int id) {
    switch (id) {
        case CipherId::aes:
            return std::make_unique<_qvCryptAes2>();
        case CipherId::oldBlowfish:
            return std::make_unique<_qvCryptOldBlowfish>();
        case CipherId::twofish:
            return std::make_unique<_qvCryptTwofish>();
        case CipherId::none:
            return std::make_unique<_qvCryptNone>();
        case CipherId::blowfish:
            return std::make_unique<_qvCryptBlowfish>();
        case CipherId::des:
        case CipherId::tripleDes:
            return std::make_unique<_qvCryptDes>(id);
        case CipherId::rc2:
            return std::make_unique<_qvCryptRc2>();
        case CipherId::arc4:
            return std::make_unique<_qvCryptArc4>();
        case CipherId::chacha:
        case CipherId::sshChacha:
            return std::make_unique<_qvCryptChaCha>(id);
    }
    return nullptr;
}

bool cryptAlgorithmIdToName(int id, StringBuffer& out) {
    static constexpr const char* names[] = {nullptr, "pki", "aes",  "blowfish_old", "twofish", "none",  "blowfish",
                                            "des",   "rc2", "arc4", "pbes1",        "pbes2",   "chacha"};
    return id > 0 && size_t(id) < std::size(names) && out.append(names[id]);
}

// How long the key is, and that blocks are chained, other settings say.
static bool isAes(StringBuffer name) {
    for (const char* said : {" ", "_", "cbc", "128", "192", "256"}) name.replaceAllOccurrences(said, "");
    return name.equals("aes");
}

int cryptAlgorithmNameToId(TextView name, bool* found) {
    StringBuffer text(name);
    text.removeCharOccurrences('-');
    text.trim();
    text.toLowerCase();
    if (found) *found = true;
    if (isAes(text) || text.beginsWith("rijn") || text.beginsWith("rjin")) return CipherId::aes;
    if (text.equals("blowfish2")) return CipherId::blowfish;
    if (text.equals("pbes1")) return CipherId::pbes1;
    if (text.equals("pbes2")) return CipherId::pbes2;
    if (text.equals("twofish")) return CipherId::twofish;
    if (text.equals("des") || text.equals("3des") || text.equals("tripledes") || text.equals("tdes"))
        return CipherId::des;
    if (text.equals("rc2")) return CipherId::rc2;
    if (text.beginsWith("chacha")) return CipherId::chacha;
    if (text.contains("rc4") || text.contains("arcfour")) return CipherId::arc4;
    if (text.equals("pki")) return CipherId::pki;
    if (text.equals("none")) return CipherId::none;
    if (text.equals("blowfish")) return CipherId::retiredBlowfish;
    if (text.equals("blowfish_old")) return CipherId::oldBlowfish;
    if (found) *found = text.isEmpty();
    return CipherId::aes;
}

}  // namespace quarvel
