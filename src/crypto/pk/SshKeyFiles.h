#pragma once

#include "core/XString.h"

namespace quarvel {

class LogBase;
class _qvPublicKey;
struct KeyEncryption;

// The files that OpenSSH reads. These replace their output. A comment stands on one line, whatever it holds.

// A private key: traditional PEM, or "openssh-key-v1" for Ed25519. An empty password leaves it in the clear.
bool writeOpenSshPrivateKey(const _qvPublicKey& key, TextView password, StringBuffer& out,
                            const KeyEncryption& encryption, LogBase& log);
// The line of a .pub file or of authorized_keys, without its end.
bool writeOpenSshPublicKey(const _qvPublicKey& key, TextView comment, StringBuffer& out, LogBase& log);
// "---- BEGIN SSH2 PUBLIC KEY ----"
bool writeRfc4716PublicKey(const _qvPublicKey& key, TextView comment, StringBuffer& out, LogBase& log);

// A comment with blanks for its line ends: a second line would be another key to whoever reads the file.
StringBuffer oneLineComment(TextView comment);

}  // namespace quarvel
