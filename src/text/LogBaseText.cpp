// Members of LogBase that need the encodings.

#include "core/LogBase.h"
#include "core/Numbers.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

void appendQuotedPrintable(const void* bytes, size_t count, StringBuffer& out) {
    ContentCoding coding;
    coding.setLineLength(2048);
    coding.encodeQuotedPrintable(bytes, count, out);
}

}  // namespace

bool LogBase::LogDataDouble(TextView tag, double value, int decimals) {
    StringBuffer text;
    doubleToFixed(value, decimals, text);
    return writeData(tag, text);
}

bool LogBase::LogDataBase64(TextView tag, const void* bytes, size_t count) {
    if (isSilent()) return true;
    StringBuffer text;
    ContentCoding::encodeBase64NoCrLf(bytes, count, text);
    return LogData(tag, text);
}

bool LogBase::LogDataQP(TextView tag, const void* bytes, size_t count) {
    if (isSilent()) return true;
    StringBuffer text;
    appendQuotedPrintable(bytes, count, text);
    return LogBracketed(tag, text);
}

bool LogBase::LogDataQpStr(TextView tag, TextView value) {
    if (isSilent()) return true;
    StringBuffer text;
    appendQuotedPrintable(value.data(), value.size(), text);
    return LogData(tag, text);
}

}  // namespace quarvel
