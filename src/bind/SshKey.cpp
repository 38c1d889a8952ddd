#include "ssh/api/SshKey.h"

#include "bind/base.h"

namespace quarvel {

// A key for SSH logins, from a file (FromOpenSshPrivateKey) or a new one (GenerateEd25519Key). Keep the private half,
// and put the line of ToOpenSshPublicKey into authorized_keys on the server.
static constexpr Member members[] = {
    // Goes into files of public keys, and comes from them.
    property<&ClsSshKey::get_Comment, &ClsSshKey::put_Comment>("Comment"),
    property<&ClsSshKey::get_IsDsaKey>("IsDsaKey"),
    // False for a public key, and when there is none.
    property<&ClsSshKey::get_IsPrivateKey>("IsPrivateKey"),
    property<&ClsSshKey::get_IsRsaKey>("IsRsaKey"),
    // "rsa", "dsa", "ecdsa", "ed25519", or "none".
    property<&ClsSshKey::get_KeyType>("KeyType"),
    // Set it before reading or writing a private key that is encrypted.
    property<&ClsSshKey::get_Password, &ClsSshKey::put_Password>("Password"),
    uncommonOptions,
    // Takes the text of a private key, or the path of its file. Other PEM files and those of PuTTY will do as well.
    // Encrypted ones need Password before. For what strangers send take FromPuttyPrivateKey: it knows the same texts,
    // and reads no file.
    method<&ClsSshKey::FromOpenSshPrivateKey>("FromOpenSshPrivateKey"),
    // Takes the text of a .pub file, not its path.
    method<&ClsSshKey::FromOpenSshPublicKey>("FromOpenSshPublicKey"),
    // Takes the text of a .ppk file, not its path: LoadText reads one.
    method<&ClsSshKey::FromPuttyPrivateKey>("FromPuttyPrivateKey"),
    // Takes a text that begins with "---- BEGIN SSH2 PUBLIC KEY ----".
    method<&ClsSshKey::FromRfc4716PublicKey>("FromRfc4716PublicKey"),
    // Takes what ToXml has written, and other texts of keys.
    method<&ClsSshKey::FromXml>("FromXml"),
    // The MD5 form, such as HostKeyFingerprint has. That of an Ed25519 key is not the one which ssh-keygen shows.
    method<&ClsSshKey::GenFingerprint>("GenFingerprint"),
    // For old servers only: new ones refuse such keys.
    method<&ClsSshKey::GenerateDsaKey>("GenerateDsaKey"),
    // On "nistp256", "nistp384" or "nistp521".
    method<&ClsSshKey::GenerateEcdsaKey>("GenerateEcdsaKey"),
    // The best choice, unless a server is old.
    method<&ClsSshKey::GenerateEd25519Key>("GenerateEd25519Key"),
    // 2048 bits or more, in the time of a second or so. The exponent is always 65537, whatever is given.
    method<&ClsSshKey::GenerateRsaKey>("GenerateRsaKey"),
    // The text of a file, for the methods that take one.
    method<&ClsSshKey::LoadText>("LoadText"),
    // Writes a text to a file. A new file with a private key is for its owner alone, as ssh wants it.
    method<&ClsSshKey::SaveText>("SaveText"),
    // True encrypts it by Password, which must not be empty.
    method<&ClsSshKey::ToOpenSshPrivateKey>("ToOpenSshPrivateKey"),
    // The line for authorized_keys.
    method<&ClsSshKey::ToOpenSshPublicKey>("ToOpenSshPublicKey"),
    // The text of a .ppk file. True encrypts it by Password, which must not be empty.
    method<&ClsSshKey::ToPuttyPrivateKey>("ToPuttyPrivateKey"),
    method<&ClsSshKey::ToRfc4716PublicKey>("ToRfc4716PublicKey"),
    // With the private half, if there is one, in the clear. Null for an Ed25519 key.
    method<&ClsSshKey::ToXml>("ToXml"),
};

extern constinit const ClassBinding sshKeyBinding = classBinding<ClsSshKey>("SshKey", members);

}  // namespace quarvel
