#pragma once

#include <functional>

#include "core/DataBuffer.h"
#include "crypto/cipher/SymSettings.h"

namespace quarvel {

class LogBase;

// What the encrypted key files of PEM, OpenSSH and PuTTY have in common.

// Whole blocks, or a counter mode, without any padding. Replaces the output, which is wiped when it goes.
struct KeyFileCipher {
    int cipherId = CipherId::aes;
    int mode = CipherMode::cbc;
    std::span<const uint8_t> key, iv;

    bool encrypt(const DataBuffer& in, DataBuffer& out, LogBase& log) const { return crypt(true, in, out, log); }
    bool decrypt(const DataBuffer& in, DataBuffer& out, LogBase& log) const { return crypt(false, in, out, log); }

private:
    bool crypt(bool encrypting, const DataBuffer& in, DataBuffer& out, LogBase& log) const;
};

// The texts of key files, passwords above all, are UTF-8. Where that fails and there are characters beyond ASCII, older
// files may have meant code page 1252. Calls with the one, then with the other.
bool tryTextForms(TextView utf8, const std::function<bool(TextView bytes)>& open);

}  // namespace quarvel
