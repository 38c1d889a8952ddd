#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"

namespace quarvel {

void LogBase::LogDataHash(TextView tag, TextView hash, TextView encoding, const void* bytes, size_t count) {
    DataBuffer digest;
    StringBuffer text;
    doHashToDb(bytes, count, digest, hashNameToIdLenient(hash));
    digest.encodeDB(encoding, text);
    LogDataSb(tag, text);
}

}  // namespace quarvel
