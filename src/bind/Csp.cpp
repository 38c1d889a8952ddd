#include "tokens/api/Csp.h"

#include "bind/binding.h"

namespace quarvel {

// Tells what one of the system's older providers of keys can do. Encryption and signatures have classes of their own.
static constexpr Member members[] = {
    // The one that was chosen; empty until Initialize, SetEncryptAlgorithm or a change of ProviderName chooses one.
    property<&ClsCsp::get_EncryptAlgorithm>("EncryptAlgorithm"),
    property<&ClsCsp::get_EncryptAlgorithmID>("EncryptAlgorithmID"),
    // The length of its keys.
    property<&ClsCsp::get_EncryptNumBits>("EncryptNumBits"),
    // The one that was chosen; empty at first, like EncryptAlgorithm.
    property<&ClsCsp::get_HashAlgorithm>("HashAlgorithm"),
    property<&ClsCsp::get_HashAlgorithmID>("HashAlgorithmID"),
    property<&ClsCsp::get_HashNumBits>("HashNumBits"),
    property<&ClsCsp::get_NumEncryptAlgorithms>("NumEncryptAlgorithms"),
    property<&ClsCsp::get_NumHashAlgorithms>("NumHashAlgorithms"),
    // How many RSA keys of this user the provider has.
    property<&ClsCsp::get_NumKeyContainers>("NumKeyContainers"),
    property<&ClsCsp::get_NumKeyExchangeAlgorithms>("NumKeyExchangeAlgorithms"),
    property<&ClsCsp::get_NumSignatureAlgorithms>("NumSignatureAlgorithms"),
    // KeyContainer.GetStorageProviders lists the names under "legacy"; letter case doesn't matter. Another name also
    // chooses algorithms, the same ones where the new provider has them.
    property<&ClsCsp::get_ProviderName, &ClsCsp::put_ProviderName>("ProviderName"),
    // 1 for RSA; 0 where there is no such provider.
    property<&ClsCsp::get_ProviderType>("ProviderType"),
    // Has no effect.
    property<&ClsBase::get_UncommonOptions, &ClsBase::put_UncommonOptions>("UncommonOptions"),
    // With keys of exactly this length.
    method<&ClsCsp::HasEncryptAlgorithm>("HasEncryptAlgorithm"),
    method<&ClsCsp::HasHashAlgorithm>("HasHashAlgorithm"),
    // Chooses a cipher and a digest where none is chosen yet: the oldest ones, such as RC2 and SHA-1.
    method<&ClsCsp::Initialize>("Initialize"),
    // The first index is 0, here and below. Beyond the last one the result is null, and a length is 0.
    method<&ClsCsp::NthEncryptionAlgorithm>("NthEncryptionAlgorithm"),
    method<&ClsCsp::NthEncryptionNumBits>("NthEncryptionNumBits"),
    method<&ClsCsp::NthHashAlgorithmName>("NthHashAlgorithmName"),
    method<&ClsCsp::NthHashNumBits>("NthHashNumBits"),
    method<&ClsCsp::NthKeyContainerName>("NthKeyContainerName"),
    method<&ClsCsp::NthKeyExchangeAlgorithm>("NthKeyExchangeAlgorithm"),
    method<&ClsCsp::NthKeyExchangeNumBits>("NthKeyExchangeNumBits"),
    method<&ClsCsp::NthSignatureAlgorithm>("NthSignatureAlgorithm"),
    method<&ClsCsp::NthSignatureNumBits>("NthSignatureNumBits"),
    // Gives the length of its keys, or 0 when the provider has no such algorithm; then the choice stays as it was.
    method<&ClsCsp::SetEncryptAlgorithm>("SetEncryptAlgorithm"),
    // Gives the length of the digest in bits, or 0 as above. "sha1" also means "SHA-1".
    method<&ClsCsp::SetHashAlgorithm>("SetHashAlgorithm"),
};

extern constinit const ClassBinding cspBinding = classBinding<ClsCsp>("Csp", members);

}  // namespace quarvel
