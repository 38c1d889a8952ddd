#include "api/DtObj.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "core/Ascii.h"

namespace quarvel {

bool ClsDtObj::toString(XString& out) { return Serialize(out); }

bool ClsDtObj::Serialize(XString& out) {
    m_year = std::clamp(m_year, 1, 9999);
    m_month = std::clamp(m_month, 1, 12);
    m_day = std::clamp(m_day, 1, 31);
    m_hour = std::clamp(m_hour, 0, 23);
    m_minute = std::clamp(m_minute, 0, 59);
    m_second = std::clamp(m_second, 0, 59);
    char text[96];
    snprintf(text, sizeof text, "%d %d %d %d %d %d %d", m_year, m_month, m_day, m_hour, m_minute, m_second, m_utc);
    return out.setFromUtf8(text);
}

bool ClsDtObj::DeSerialize(const XString& text) {
    int utc = 0;
    const char *at = text.getUtf8(), *end = at + text.getSizeUtf8();
    for (int* field : {&m_year, &m_month, &m_day, &m_hour, &m_minute, &m_second, &utc}) {
        while (at < end && isBlank(uint8_t(*at))) ++at;
        auto [behind, error] = std::from_chars(at, end, *field);
        if (error != std::errc()) return false;
        at = behind;
    }
    m_utc = utc != 0;
    return true;
}

}  // namespace quarvel
