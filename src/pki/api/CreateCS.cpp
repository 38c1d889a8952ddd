#include "pki/api/CreateCS.h"

#include "core/MethodFrame.h"
#include "pki/api/CertStore.h"

namespace quarvel {

template <class Open>
Ref<ClsCertStore> ClsCreateCS::store(TextView method, Open open) {
    MethodFrame frame(*this, method);
    auto store = ClsCertStore::createFromStore(open(frame.log()));
    frame.finish(bool(store));
    return store;
}

Ref<ClsCertStore> ClsCreateCS::OpenCurrentUserStore() {
    MethodFrame frame(*this, "OpenCurrentUserStore");
    auto store = ClsCertStore::openCurrentUserStore(m_readOnly, frame.log());
    frame.finish(bool(store));
    return store;
}

Ref<ClsCertStore> ClsCreateCS::OpenLocalMachineStore() {
    return store("OpenLocalMachineStore", [](LogBase& log) { return CertificateStore::openLocalMachineStore(log); });
}

Ref<ClsCertStore> ClsCreateCS::OpenFileStore(const XString& path) {
    return store("OpenFileStore", [&](LogBase& log) { return CertificateStore::openFileStore(path, m_readOnly, log); });
}

Ref<ClsCertStore> ClsCreateCS::CreateFileStore(const XString& path) {
    return store("CreateFileStore", [&](LogBase& log) { return CertificateStore::createFileStore(path, log); });
}

Ref<ClsCertStore> ClsCreateCS::CreateMemoryStore() {
    return store("CreateMemoryStore", [](LogBase&) { return CertificateStore::createMemoryStore(); });
}

}  // namespace quarvel
