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

void LogBase::LogDataDouble(TextView tag, double value, int decimals) {
    StringBuffer text;
    doubleToFixed(value, decimals, text);
    writeData(tag, text);
}

void LogBase::LogDataBase64(TextView tag, const void* bytes, size_t count) {
    if (isSilent()) return;
    StringBuffer text;
    ContentCoding::encodeBase64NoCrLf(bytes, count, text);
    LogData(tag, text);
}

void LogBase::LogDataQP(TextView tag, const void* bytes, size_t count) {
    if (isSilent()) return;
    StringBuffer text;
    appendQuotedPrintable(bytes, count, text);
    LogBracketed(tag, text);
}

void LogBase::LogDataQpStr(TextView tag, TextView value) {
    if (isSilent()) return;
    StringBuffer text;
    appendQuotedPrintable(value.data(), value.size(), text);
    LogData(tag, text);
}

}  // namespace quarvel
