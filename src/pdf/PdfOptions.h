#pragma once

#include "core/LogBase.h"
#include "json/api/JsonObject.h"

namespace quarvel {

// What an application wishes of a signature, by the paths of its JSON. Most of it is missing, which is nothing to log.
class PdfOptions {
public:
    explicit PdfOptions(ClsJsonObject& json) : m_json(json) {}

    bool has(TextView path) const { return m_json.hasMember(path, m_quiet); }
    bool flag(TextView path, bool usual = false) const { return has(path) ? m_json.boolOf(path, m_quiet) : usual; }
    int number(TextView path) const { return m_json.intOf(path, m_quiet); }
    int count(TextView path) const { return m_json.sizeOfArray(path, m_quiet); }  // -1 for no array
    StringBuffer text(TextView path, TextView usual = "") const {
        StringBuffer value = line(path, usual);
        value.trim();
        return value;
    }
    // With the blanks around it
    StringBuffer line(TextView path, TextView usual = "") const {
        StringBuffer value;
        if (!m_json.getStringOf(path, value, m_quiet)) value.setString(usual);
        return value;
    }

private:
    ClsJsonObject& m_json;
    mutable LogNull m_quiet;
};

}  // namespace quarvel
