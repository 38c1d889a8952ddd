#include "tokens/api/Pkcs11.h"

#include "bind/binding.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsPkcs11::get_NumCerts>("NumCerts"),
    property<&ClsPkcs11::get_SharedLibPath, &ClsPkcs11::put_SharedLibPath>("SharedLibPath"),
    method<&ClsPkcs11::CloseSession>("CloseSession"),
    method<&ClsPkcs11::Discover>("Discover"),
    method<&ClsPkcs11::FindAllCerts>("FindAllCerts"),
    method<&ClsPkcs11::FindCert>("FindCert"),
    method<&ClsPkcs11::GetCert>("GetCert"),
    method<&ClsPkcs11::Initialize>("Initialize"),
    // User type 1 is the user, 0 the security officer. The PIN is kept until the session ends, for keys that want it
    // for each signature; where they have one of their own, all go into one text: {"user": "1234", "sign": "5678"}.
    // After a card was pulled out, call CloseSession and OpenSession first.
    method<&ClsPkcs11::Login>("Login"),
    method<&ClsPkcs11::Logout>("Logout"),
    method<&ClsPkcs11::OpenSession>("OpenSession"),
};

extern constinit const ClassBinding pkcs11Binding = classBinding<ClsPkcs11>("Pkcs11", members);

}  // namespace quarvel
