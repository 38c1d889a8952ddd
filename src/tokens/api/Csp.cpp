#include "tokens/api/Csp.h"

#include "core/MethodFrame.h"

namespace quarvel {

bool ClsCsp::failWithoutProvider(TextView method) {
    MethodFrame frame(*this, method);
    frame.log().LogError("Failed to acquire CSP (1)");
    frame.log().LogDataX("providerName", m_providerName.snapshot());
    return frame.finish(false);
}

void ClsCsp::put_ProviderName(const XString& name) {
    if (!name.isEmpty()) m_providerName.change([&](XString& own) { own.copyFromX(name); });
}

bool ClsCsp::Initialize() { return failWithoutProvider("Initialize"); }
bool ClsCsp::HasEncryptAlgorithm(const XString&, int) { return failWithoutProvider("HasEncryptAlgorithm"); }
bool ClsCsp::HasHashAlgorithm(const XString&, int) { return failWithoutProvider("HasHashAlgorithm"); }
int ClsCsp::SetEncryptAlgorithm(const XString&) { return failWithoutProvider("SetEncryptAlgorithm"); }
int ClsCsp::SetHashAlgorithm(const XString&) { return failWithoutProvider("SetHashAlgorithm"); }
bool ClsCsp::NthEncryptionAlgorithm(int, XString&) { return failWithoutProvider("NthEncryptionAlgorithm"); }
int ClsCsp::NthEncryptionNumBits(int) { return failWithoutProvider("NthEncryptionNumBits"); }
bool ClsCsp::NthHashAlgorithmName(int, XString&) { return failWithoutProvider("NthHashAlgorithmName"); }
int ClsCsp::NthHashNumBits(int) { return failWithoutProvider("NthHashNumBits"); }
bool ClsCsp::NthKeyContainerName(int, XString&) { return failWithoutProvider("NthKeyContainerName"); }
bool ClsCsp::NthKeyExchangeAlgorithm(int, XString&) { return failWithoutProvider("NthKeyExchangeAlgorithm"); }
int ClsCsp::NthKeyExchangeNumBits(int) { return failWithoutProvider("NthKeyExchangeNumBits"); }
bool ClsCsp::NthSignatureAlgorithm(int, XString&) { return failWithoutProvider("NthSignatureAlgorithm"); }
int ClsCsp::NthSignatureNumBits(int) { return failWithoutProvider("NthSignatureNumBits"); }

}  // namespace quarvel
