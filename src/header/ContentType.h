#pragma once

#include "core/ParamSet.h"
#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;
class _qvCharset;

// The value of a Content-Type field: the media type and what MIME needs of its parameters by name, the charset in an
// object of its own, the other parameters as they came.
class _qvContentType {
public:
    StringBuffer m_mediaType;  // in lower case, as are protocol, micalg and the types
    StringBuffer m_name;
    StringBuffer m_protocol;
    StringBuffer m_micalg;
    StringBuffer m_boundary;
    StringBuffer m_smimeType;
    StringBuffer m_typeParam;
    StringBuffer m_reportType;
    bool m_formatFlowed = false;  // written for plain text
    _qvParamSet m_params;

    void clear();
    void copyFrom(const _qvContentType& other) { *this = other; }
    void parseValue(TextView value, _qvCharset& charset, LogBase& log);
    // Appends the value. Text without a charset may be called us-ascii, and other types may go without theirs.
    void buildValue(StringBuffer& out, const _qvCharset& charset, bool usAsciiDefault, bool charsetOnlyForText) const;

    // Whether "format=flowed" stays out of what this process writes.
    static void setNoFormatFlowed(bool isOff);
};

}  // namespace quarvel
