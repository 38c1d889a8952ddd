#include "pki/api/CreateCS.h"

#include "bind/binding.h"
#include "pki/api/CertStore.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCreateCS::get_ReadOnly, &ClsCreateCS::put_ReadOnly>("ReadOnly"),
    method<&ClsCreateCS::CreateFileStore>("CreateFileStore"),
    method<&ClsCreateCS::CreateMemoryStore>("CreateMemoryStore"),
    method<&ClsCreateCS::OpenCurrentUserStore>("OpenCurrentUserStore"),
    method<&ClsCreateCS::OpenFileStore>("OpenFileStore"),
    method<&ClsCreateCS::OpenLocalMachineStore>("OpenLocalMachineStore"),
};

extern constinit const ClassBinding createCSBinding = classBinding<ClsCreateCS>("CreateCS", members);

}  // namespace quarvel
