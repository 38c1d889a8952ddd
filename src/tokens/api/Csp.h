#pragma once

#include "core/ClsBase.h"

namespace quarvel {

// A cryptographic service provider of the system, by its name. This system has none: lists are empty, and no algorithm
// can be chosen.
class ClsCsp final : public ClsBase {
public:
    static Ref<ClsCsp> createNewCls() { return makeRef<ClsCsp>(); }

    void get_ProviderName(XString& out) const { out = m_providerName.snapshot(); }
    void put_ProviderName(const XString& name);
    int get_ProviderType() const { return 0; }
    void get_EncryptAlgorithm(XString& out) const { out.clear(); }
    int get_EncryptAlgorithmID() const { return 0; }
    int get_EncryptNumBits() const { return 0; }
    void get_HashAlgorithm(XString& out) const { out.clear(); }
    int get_HashAlgorithmID() const { return 0; }
    int get_HashNumBits() const { return 0; }
    int get_NumEncryptAlgorithms() const { return 0; }
    int get_NumHashAlgorithms() const { return 0; }
    int get_NumKeyContainers() const { return 0; }
    int get_NumKeyExchangeAlgorithms() const { return 0; }
    int get_NumSignatureAlgorithms() const { return 0; }

    bool Initialize();
    bool HasEncryptAlgorithm(const XString& name, int numBits);
    bool HasHashAlgorithm(const XString& name, int numBits);
    int SetEncryptAlgorithm(const XString& name);
    int SetHashAlgorithm(const XString& name);
    bool NthEncryptionAlgorithm(int index, XString& out);
    int NthEncryptionNumBits(int index);
    bool NthHashAlgorithmName(int index, XString& out);
    int NthHashNumBits(int index);
    bool NthKeyContainerName(int index, XString& out);
    bool NthKeyExchangeAlgorithm(int index, XString& out);
    int NthKeyExchangeNumBits(int index);
    bool NthSignatureAlgorithm(int index, XString& out);
    int NthSignatureNumBits(int index);

private:
    bool failWithoutProvider(TextView method);

    Guarded<XString> m_providerName{XString("Microsoft Enhanced Cryptographic Provider v1.0")};
};

}  // namespace quarvel
