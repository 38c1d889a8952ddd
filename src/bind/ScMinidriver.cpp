#include "tokens/api/ScMinidriver.h"

#include "api/BinData.h"
#include "api/StringTable.h"
#include "bind/base.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsScMinidriver::get_Atr>("Atr"),
    property<&ClsScMinidriver::get_CardName>("CardName"),
    property<&ClsScMinidriver::get_MaxContainers>("MaxContainers"),
    property<&ClsScMinidriver::get_RsaPaddingHash, &ClsScMinidriver::put_RsaPaddingHash>("RsaPaddingHash"),
    property<&ClsScMinidriver::get_RsaPaddingScheme, &ClsScMinidriver::put_RsaPaddingScheme>("RsaPaddingScheme"),
    uncommonOptions,
    method<&ClsScMinidriver::AcquireContext>("AcquireContext"),
    method<&ClsScMinidriver::CardDeleteFile>("CardDeleteFile"),
    method<&ClsScMinidriver::DeleteCert>("DeleteCert"),
    method<&ClsScMinidriver::DeleteContext>("DeleteContext"),
    method<&ClsScMinidriver::DeleteKeyContainer>("DeleteKeyContainer"),
    method<&ClsScMinidriver::EnumFiles>("EnumFiles"),
    method<&ClsScMinidriver::FindCert>("FindCert"),
    method<&ClsScMinidriver::GenerateKey>("GenerateKey"),
    method<&ClsScMinidriver::GetCardProperties>("GetCardProperties"),
    method<&ClsScMinidriver::GetCert>("GetCert"),
    method<&ClsScMinidriver::GetContainerKeys>("GetContainerKeys"),
    method<&ClsScMinidriver::GetCspContainerMap>("GetCspContainerMap"),
    method<&ClsScMinidriver::ImportCert>("ImportCert"),
    method<&ClsScMinidriver::ImportKey>("ImportKey"),
    method<&ClsScMinidriver::ListCerts>("ListCerts"),
    method<&ClsScMinidriver::PinAuthenticate>("PinAuthenticate", succeedsUnlessNegative),
    method<&ClsScMinidriver::PinAuthenticateHex>("PinAuthenticateHex", succeedsUnlessNegative),
    method<&ClsScMinidriver::PinChange>("PinChange", succeedsUnlessNegative),
    method<&ClsScMinidriver::PinDeauthenticate>("PinDeauthenticate"),
    method<&ClsScMinidriver::ReadFile>("ReadFile"),
    method<&ClsScMinidriver::SignData>("SignData"),
    method<&ClsScMinidriver::WriteFile>("WriteFile"),
};

extern constinit const ClassBinding scMinidriverBinding = classBinding<ClsScMinidriver>("ScMinidriver", members);

}  // namespace quarvel
