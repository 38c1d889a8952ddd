#pragma once

#include <functional>

#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// The traditional encryption of PEM blocks: its "DEK-Info" line names the cipher and the IV, and MD5 makes the key.

// 32 bytes, of which a cipher takes as many as it needs.
bool setOpenSshPassword(TextView password, std::span<const uint8_t> iv, DataBuffer& key, LogBase& log);

// Decrypts and hands the result to a reader, which says whether it is a key: a wrong password shows there at the
// latest.
bool decryptPemBlock(const PemCoder& pem, TextView password,
                     const std::function<bool(const DataBuffer& der, LogBase& log)>& read, LogBase& log);

// Appends the block. AES-128-CBC, or triple DES.
bool writeEncryptedPemBlock(TextView label, const DataBuffer& der, TextView password, const KeyEncryption& encryption,
                            StringBuffer& out, LogBase& log);

}  // namespace quarvel
