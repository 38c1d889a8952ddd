#pragma once

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

class DistinguishedName {
public:
    bool loadDer(const DataBuffer& der, LogBase& log);
    bool toDnString(StringBuffer& out, LogBase& log) const;
    bool getPart(TextView name, StringBuffer& out) const;

private:
    DataBuffer m_der;
};
bool sameName(const DistinguishedName& a, const DistinguishedName& b);

}  // namespace quarvel
