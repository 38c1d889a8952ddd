#pragma once

#include "crypto/pk/UnshroudedKey.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

class PemCoder;

// What files of certificates hold: PEM texts, DER, its base64, and the P7B files in which authorities send a chain. A
// key is given to the certificates that it belongs to.
class CertificateFile {
public:
    std::vector<Ref<Certificate>> certificates;
    std::vector<std::unique_ptr<UnshroudedKey2>> keys;
    bool hasOthers = false;  // besides them, such as a list of revoked certificates

    // These replace the content, and fail where anything of it cannot be read. With no password at all, a null text,
    // keys that need one are left out.
    bool loadPem(TextView text, TextView password, LogBase& log);
    bool load(const DataBuffer& bytes, TextView password, LogBase& log);
    bool loadFile(TextView path, TextView password, LogBase& log);

    // The certificate with a private key, else the first one.
    Ref<Certificate> primary() const;

private:
    bool addPemBlock(const PemCoder& pem, TextView password, LogBase& log);
    bool addDer(std::span<const uint8_t> der, LogBase& log);
    void giveKeys();
};

// Appends a certificate as others write it: its bag attributes, "subject=/", "issuer=/" unless it is self-issued, and
// the PEM block.
void appendDescribedPem(const Certificate& certificate, StringBuffer& out, LogBase& log);
// The name in those lines: "C=US/O=Example/CN=Name" for "C=US, O=Example, CN=Name".
void convertDnToSlashForm(XString& name);

// Whether a text has PEM blocks in it.
bool hasPemMarker(TextView text);

}  // namespace quarvel
