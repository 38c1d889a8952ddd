// Members of StringBuffer that need the charsets and encodings.

#include "core/LogBase.h"
#include "core/StringBuffer.h"
#include "text/ContentCoding.h"
#include "text/Encode.h"
#include "text/EncodingConvert.h"

namespace quarvel {

bool StringBuffer::appendBase64(const void* bytes, size_t count) {
    return ContentCoding::encodeBase64NoCrLf(bytes, count, *this);
}

bool StringBuffer::decodeBinary(TextView encoding, DataBuffer& out, LogBase& log) const {
    if (int id = _clsEncode::encodingIdFromName(encoding)) return _clsEncode::decodeById(id, *this, out, true, log);
    log.LogError("Unrecognized binary encoding");
    log.LogData("binaryEncodingName", encoding);
    return false;
}

bool StringBuffer::decodeMimeWordsIfPresent(LogBase& log) {
    return containsNoCase("?B?") || containsNoCase("?Q?") ? ContentCoding::QB_DecodeToUtf8(*this, log) : true;
}

bool StringBuffer::convertEncoding(int from, int to, LogBase* log) {
    if (isEmpty() || from == 0 || to == 0 || from == to) return true;
    LogNull silent;
    DataBuffer converted;
    bool success = EncodingConvert().EncConvert(from, to, getString(), getSize(), converted, log ? *log : silent);
    setString(converted.text());
    return success;
}

void StringBuffer::convertAnsiTo(int codePage) {
    LogNull log;
    DataBuffer converted;
    EncodingConvert().convertFromAnsi(codePage, getString(), getSize(), converted, log);
    setString(converted.text());
}

void StringBuffer::convertToAnsi(int codePage) { convertEncoding(codePage, codepage::ansi, nullptr); }
void StringBuffer::utf8ToAnsi() {}
void StringBuffer::ansiToUtf8() { convertAnsiTo(codepage::utf8); }

}  // namespace quarvel
