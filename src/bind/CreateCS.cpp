#include "pki/api/CreateCS.h"

#include "bind/binding.h"
#include "pki/api/CertStore.h"

namespace quarvel {

// Opens stores of certificates: OpenCurrentUserStore the user's own, certificates.pem in ~/.config/quarvel,
// OpenFileStore any other. Each method gives a CertStore, or null when it failed.
static constexpr Member members[] = {
    // True lets OpenFileStore and OpenCurrentUserStore open stores that can't be changed, and make no files. False at
    // first.
    property<&ClsCreateCS::get_ReadOnly, &ClsCreateCS::put_ReadOnly>("ReadOnly"),
    // Makes a PEM file. Fails when the file is there and not empty.
    method<&ClsCreateCS::CreateFileStore>("CreateFileStore"),
    // It ends with the object.
    method<&ClsCreateCS::CreateMemoryStore>("CreateMemoryStore"),
    // Its certificates know the private keys that the system keeps for them (see KeyContainer).
    method<&ClsCreateCS::OpenCurrentUserStore>("OpenCurrentUserStore"),
    // Reads PEM, DER and P7B files, and makes one that is missing. A file with private keys or lists of revoked
    // certificates opens only when ReadOnly is true.
    method<&ClsCreateCS::OpenFileStore>("OpenFileStore"),
    // The root certificates that the system trusts. They can't be changed.
    method<&ClsCreateCS::OpenLocalMachineStore>("OpenLocalMachineStore"),
};

extern constinit const ClassBinding createCSBinding = classBinding<ClsCreateCS>("CreateCS", members);

}  // namespace quarvel
