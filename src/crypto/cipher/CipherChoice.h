#pragma once

#include "core/XString.h"
#include "crypto/cipher/SymSettings.h"

namespace quarvel {

// A cipher for messages that a program chose by its name. One that nobody knows can be read again, and fails those who
// need it.
struct CipherChoice {
    int id = CipherId::aes;
    XString unknown{};  // the name, where there is no cipher

    void choose(const XString& name);
    void getName(XString& out) const;
    bool isKnown(TextView property, LogBase& log) const;
};

}  // namespace quarvel
