#include "tokens/api/Csp.h"

#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCsp::get_EncryptAlgorithm>("EncryptAlgorithm"),
    property<&ClsCsp::get_EncryptAlgorithmID>("EncryptAlgorithmID"),
    property<&ClsCsp::get_EncryptNumBits>("EncryptNumBits"),
    property<&ClsCsp::get_HashAlgorithm>("HashAlgorithm"),
    property<&ClsCsp::get_HashAlgorithmID>("HashAlgorithmID"),
    property<&ClsCsp::get_HashNumBits>("HashNumBits"),
    property<&ClsCsp::get_NumEncryptAlgorithms>("NumEncryptAlgorithms"),
    property<&ClsCsp::get_NumHashAlgorithms>("NumHashAlgorithms"),
    property<&ClsCsp::get_NumKeyContainers>("NumKeyContainers"),
    property<&ClsCsp::get_NumKeyExchangeAlgorithms>("NumKeyExchangeAlgorithms"),
    property<&ClsCsp::get_NumSignatureAlgorithms>("NumSignatureAlgorithms"),
    property<&ClsCsp::get_ProviderName, &ClsCsp::put_ProviderName>("ProviderName"),
    property<&ClsCsp::get_ProviderType>("ProviderType"),
    uncommonOptions,
    method<&ClsCsp::HasEncryptAlgorithm>("HasEncryptAlgorithm"),
    method<&ClsCsp::HasHashAlgorithm>("HasHashAlgorithm"),
    method<&ClsCsp::Initialize>("Initialize"),
    method<&ClsCsp::NthEncryptionAlgorithm>("NthEncryptionAlgorithm"),
    method<&ClsCsp::NthEncryptionNumBits>("NthEncryptionNumBits"),
    method<&ClsCsp::NthHashAlgorithmName>("NthHashAlgorithmName"),
    method<&ClsCsp::NthHashNumBits>("NthHashNumBits"),
    method<&ClsCsp::NthKeyContainerName>("NthKeyContainerName"),
    method<&ClsCsp::NthKeyExchangeAlgorithm>("NthKeyExchangeAlgorithm"),
    method<&ClsCsp::NthKeyExchangeNumBits>("NthKeyExchangeNumBits"),
    method<&ClsCsp::NthSignatureAlgorithm>("NthSignatureAlgorithm"),
    method<&ClsCsp::NthSignatureNumBits>("NthSignatureNumBits"),
    method<&ClsCsp::SetEncryptAlgorithm>("SetEncryptAlgorithm"),
    method<&ClsCsp::SetHashAlgorithm>("SetHashAlgorithm"),
};

extern constinit const ClassBinding cspBinding = classBinding<ClsCsp>("Csp", members);

}  // namespace quarvel
