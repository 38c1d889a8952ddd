#pragma once

#include <vector>

#include "pki/x509/SystemCerts.h"

namespace quarvel {

class MimeMessage2;

// What came of opening the signed and encrypted layers around a message. Two flags only go from true to false: one bad
// signature or closed envelope is enough.
struct UnwrapInfo {
    // Wishes
    bool stopAtMultipartMixed = true;  // what is in such a part is left as it is
    bool skipEncrypted = false;
    bool skipSigned = false;
    std::vector<Ref<Certificate>> expectedSigners;  // one of whom, or of whose issue, must have signed; none: anybody

    bool unwrapAttempted = false;
    bool signaturesValid = true;
    bool decryptOk = true;
    int numSignedLayers = 0;
    int numEncryptedLayers = 0;
    struct Signer {
        Ref<Certificate> certificate;
        StringBuffer signingTime;  // YYMMDDhhmmssZ, or empty
        Ref<SystemCerts> store;    // has the issuers that came with his signature, too
    };
    std::vector<Signer> signers;
    std::vector<Ref<Certificate>> decryptCerts;

    // A layer deeper in the message speaks for its own part alone: anybody can put a mail that somebody signed into his
    // own. Each part that had one has an entry here.
    std::vector<UnwrapInfo> deeper;
    MimeMessage2* part = nullptr;  // in such an entry

    void resetOutcome() {
        deeper.clear();
        unwrapAttempted = false;
        signaturesValid = decryptOk = true;
        numSignedLayers = numEncryptedLayers = 0;
    }
    // Whether what was signed or encrypted is in order, and in how many layers
    void logOutcome(LogBase& log) const;
};

}  // namespace quarvel
