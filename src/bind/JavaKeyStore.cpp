#include "pki/api/JavaKeyStore.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/Pem.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsJavaKeyStore::get_NumPrivateKeys>("NumPrivateKeys"),
    property<&ClsJavaKeyStore::get_NumSecretKeys>("NumSecretKeys"),
    property<&ClsJavaKeyStore::get_NumTrustedCerts>("NumTrustedCerts"),
    property<&ClsJavaKeyStore::get_RequireCompleteChain, &ClsJavaKeyStore::put_RequireCompleteChain>(
        "RequireCompleteChain"),
    property<&ClsJavaKeyStore::get_VerifyKeyedDigest, &ClsJavaKeyStore::put_VerifyKeyedDigest>("VerifyKeyedDigest"),
    method<&ClsJavaKeyStore::AddPfx>("AddPfx"),
    method<&ClsJavaKeyStore::AddPrivateKey>("AddPrivateKey"),
    method<&ClsJavaKeyStore::AddSecretKey>("AddSecretKey"),
    method<&ClsJavaKeyStore::AddTrustedCert>("AddTrustedCert"),
    method<&ClsJavaKeyStore::ChangePassword>("ChangePassword"),
    method<&ClsJavaKeyStore::FindCertChain>("FindCertChain"),
    method<&ClsJavaKeyStore::FindPrivateKey>("FindPrivateKey"),
    method<&ClsJavaKeyStore::FindTrustedCert>("FindTrustedCert"),
    method<&ClsJavaKeyStore::GetCertChain>("GetCertChain"),
    method<&ClsJavaKeyStore::GetPrivateKey>("GetPrivateKey"),
    method<&ClsJavaKeyStore::GetPrivateKeyAlias>("GetPrivateKeyAlias"),
    method<&ClsJavaKeyStore::GetSecretKey>("GetSecretKey"),
    method<&ClsJavaKeyStore::GetSecretKeyAlias>("GetSecretKeyAlias"),
    method<&ClsJavaKeyStore::GetTrustedCert>("GetTrustedCert"),
    method<&ClsJavaKeyStore::GetTrustedCertAlias>("GetTrustedCertAlias"),
    method<&ClsJavaKeyStore::LoadBd>("LoadBd"),
    method<&ClsJavaKeyStore::LoadBinary>("LoadBinary"),
    method<&ClsJavaKeyStore::LoadEncoded>("LoadEncoded"),
    method<&ClsJavaKeyStore::LoadFile>("LoadFile"),
    method<&ClsJavaKeyStore::LoadJwkSet>("LoadJwkSet"),
    method<&ClsJavaKeyStore::RemoveEntry>("RemoveEntry"),
    method<&ClsJavaKeyStore::SetAlias>("SetAlias"),
    method<&ClsJavaKeyStore::ToBinary>("ToBinary"),
    method<&ClsJavaKeyStore::ToEncodedString>("ToEncodedString"),
    method<&ClsJavaKeyStore::ToFile>("ToFile"),
    method<&ClsJavaKeyStore::ToJwkSet>("ToJwkSet"),
    method<&ClsJavaKeyStore::ToPem>("ToPem"),
    method<&ClsJavaKeyStore::ToPfx>("ToPfx"),
    method<&ClsJavaKeyStore::UseCertVault>("UseCertVault"),
};

extern constinit const ClassBinding javaKeyStoreBinding = classBinding<ClsJavaKeyStore>("JavaKeyStore", members);

}  // namespace quarvel
