#include "tokens/api/Pkcs11.h"

#include "bind/binding.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"

namespace quarvel {

// Keys and certificates on a card or token, by the PKCS#11 module of its maker: set SharedLibPath, call OpenSession and
// Login, then FindCert. Who signs with that certificate signs on the token.
static constexpr Member members[] = {
    // After FindAllCerts or FindCert.
    property<&ClsPkcs11::get_NumCerts>("NumCerts"),
    // The path of the module, as in "/usr/lib/softhsm/libsofthsm2.so". Discover tells which ones are installed.
    property<&ClsPkcs11::get_SharedLibPath, &ClsPkcs11::put_SharedLibPath>("SharedLibPath"),
    // Certificates that came from here can't sign any more.
    method<&ClsPkcs11::CloseSession>("CloseSession"),
    // Without SharedLibPath it tells which modules are installed (pkcs11[i].dll is the path); else what the module says
    // of its slots (slot[i].id is for OpenSession) and the tokens in them.
    method<&ClsPkcs11::Discover>("Discover"),
    // For GetCert. After Login call it anew: before, the certificates know no private keys.
    method<&ClsPkcs11::FindAllCerts>("FindAllCerts"),
    // 'PrivateKey' and '' find the first one with a private key, after Login. CertStore.FindCert has the other words.
    method<&ClsPkcs11::FindCert>("FindCert"),
    // Call FindAllCerts before. The first index is 0.
    method<&ClsPkcs11::GetCert>("GetCert"),
    // Discover and OpenSession do it by themselves.
    method<&ClsPkcs11::Initialize>("Initialize"),
    // User type 1 is the user, 0 the security officer. The PIN is kept until the session ends, for keys that want it
    // for each signature; where they have one of their own, all go into one text: {"user": "1234", "sign": "5678"}.
    // After a card was pulled out, call CloseSession and OpenSession first.
    method<&ClsPkcs11::Login>("Login"),
    // Counts for everybody in this program who uses the token.
    method<&ClsPkcs11::Logout>("Logout"),
    // -1: the first slot that has a token. Signing needs no readWrite.
    method<&ClsPkcs11::OpenSession>("OpenSession"),
};

extern constinit const ClassBinding pkcs11Binding = classBinding<ClsPkcs11>("Pkcs11", members);

}  // namespace quarvel
