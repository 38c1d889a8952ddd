#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;

// The attributes of a bag in a PKCS#12 file, which keys and certificates carry along.
class SafeBagAttributes {
public:
    void exportPemBagAttributes(StringBuffer& out, LogBase& log) const;
    void setBagAttributes(TextView pemText, LogBase& log);

private:
    StringBuffer m_xml;
};

}  // namespace quarvel
