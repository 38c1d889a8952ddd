#pragma once

#include <optional>
#include <vector>

#include "crypto/cipher/CipherChoice.h"
#include "crypto/hash/HashChoice.h"
#include "mail/mime/MimeWriter.h"
#include "pki/cms/Cades.h"
#include "pki/cms/CmsSigning.h"
#include "pki/cms/Enveloping.h"

namespace quarvel {

// Makes S/MIME messages (RFC 8551): a part becomes the signed or encrypted form of what it was. When that fails, it
// stays as it was. MimeSecurity.cpp goes the other way.
class MimeSealing {
public:
    // Where header fields go. Those that say what the content is go inside in any case.
    enum Fields { inside, outside, both };

    explicit MimeSealing(const _clsCades& options = {}) : cades(options) {}

    Fields fields = outside;
    CmsSigning signing;
    EnvelopeSettings envelope;
    const _clsCades cades;
    MimeWriter::Settings writing;          // of the content
    bool xPkcs7 = false;                   // the older names "application/x-pkcs7-…"
    std::optional<StringBuffer> filename;  // of what is signed or encrypted; else "smime.p7s", "smime.p7m"

    // Chooses the algorithms in "signing" and "envelope" as a program named them. With one that nobody knows nothing is
    // signed or encrypted.
    struct Algorithms {
        HashChoice signingHash, oaepHash, oaepMgfHash;
        CipherChoice cipher;
    };
    void choose(const Algorithms& algorithms);

    // The content, readable by everybody, and its signature beside it
    bool signBeside(MimeMessage2& part, const Ref<Certificate>& signer, SystemCerts& store, const _qvIoParams& io,
                    LogBase& log) const;
    // The content in the signature
    bool signAround(MimeMessage2& part, const Ref<Certificate>& signer, SystemCerts& store, const _qvIoParams& io,
                    LogBase& log) const;
    bool encrypt(MimeMessage2& part, const std::vector<Ref<Certificate>>& recipients, const _qvIoParams& io,
                 LogBase& log) const;

private:
    bool sign(const DataBuffer& mime, bool detached, const Ref<Certificate>& signer, SystemCerts& store,
              DataBuffer& der, const _qvIoParams& io, LogBase& log) const;
    void becomePkcs7(MimeMessage2& part, DataBuffer& der, const char* smimeType, LogBase& log) const;
    void write(const MimeMessage2& part, DataBuffer& mime, LogBase& log) const;

    Algorithms m_chosen{{HashId::sha256}, {HashId::sha256}, {HashId::sha1}, {}};
};

}  // namespace quarvel
