#pragma once

namespace quarvel {

class DataBuffer;
class LogBase;
class StringBuffer;

// HTML text from bytes, as UTF-8, and the charset that they were in: the one that they show or declare, else UTF-8
// where they are that, else the given one or windows-1252.
void decodeHtmlBytes(const DataBuffer& bytes, const StringBuffer& otherCharset, StringBuffer& html,
                     StringBuffer& charset, LogBase& log);

}  // namespace quarvel
