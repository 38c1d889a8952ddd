#pragma once

#include "core/ClsBase.h"
#include "pki/x509/CertificateStore.h"

namespace quarvel {

class ClsCertStore;

// Opens and makes stores of certificates. Each method gives one, or none when it fails.
class ClsCreateCS final : public ClsBase {
public:
    static Ref<ClsCreateCS> createNewCls() { return makeRef<ClsCreateCS>(); }

    bool get_ReadOnly() const { return m_readOnly; }
    void put_ReadOnly(bool readOnly) { m_readOnly = readOnly; }

    Ref<ClsCertStore> OpenCurrentUserStore();
    Ref<ClsCertStore> OpenLocalMachineStore();  // can't be changed
    Ref<ClsCertStore> OpenFileStore(const XString& path);
    Ref<ClsCertStore> CreateFileStore(const XString& path);
    Ref<ClsCertStore> CreateMemoryStore();

private:
    template <class Open>
    Ref<ClsCertStore> store(TextView method, Open open);

    std::atomic<bool> m_readOnly{false};
};

}  // namespace quarvel
