#pragma once

#include "core/ClsBase.h"
#include "core/DataBuffer.h"

namespace quarvel {

class Pkcs11Session : public ClsBase {
public:
    virtual bool isLoggedIn() const = 0;
    virtual bool logIn(const XString& pin, LogBase& log) = 0;
    virtual bool sign(uint64_t keyHandle, int keyType, int padding, int hashId, const DataBuffer& data, DataBuffer& out,
                      LogBase& log) = 0;
};
class MinidriverSession : public ClsBase {
public:
    virtual bool sign(int containerIndex, bool keyExchange, int padding, int hashId, const DataBuffer& hash,
                      DataBuffer& out, LogBase& log) = 0;
};

}  // namespace quarvel
