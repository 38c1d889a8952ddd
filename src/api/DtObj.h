#pragma once

#include "core/ClsBase.h"

namespace quarvel {

// A calendar date and time as plain numbers, which take any value until they are written as text.
class ClsDtObj final : public ClsBase {
public:
    bool toString(XString& out) override;

    int get_Year() const { return m_year; }
    void put_Year(int value) { m_year = value; }
    int get_Month() const { return m_month; }
    void put_Month(int value) { m_month = value; }
    int get_Day() const { return m_day; }
    void put_Day(int value) { m_day = value; }
    int get_Hour() const { return m_hour; }
    void put_Hour(int value) { m_hour = value; }
    int get_Minute() const { return m_minute; }
    void put_Minute(int value) { m_minute = value; }
    int get_Second() const { return m_second; }
    void put_Second(int value) { m_second = value; }
    bool get_Utc() const { return m_utc; }
    void put_Utc(bool value) { m_utc = value; }
    // As the C library counts: years since 1900, months from 0.
    int get_StructTmYear() const { return int(int64_t(m_year) - 1900); }
    void put_StructTmYear(int value) { m_year = int(int64_t(value) + 1900); }
    int get_StructTmMonth() const { return int(int64_t(m_month) - 1); }
    void put_StructTmMonth(int value) { m_month = int(int64_t(value) + 1); }

    // "2021 9 2 11 15 0 1": the last number says UTC. Writing first brings each field into its range.
    bool Serialize(XString& out);
    bool DeSerialize(const XString& text);

private:
    int m_month = 1;
    int m_day = 1;
    int m_year = 1900;
    int m_hour = 0;
    int m_minute = 0;
    int m_second = 0;
    bool m_utc = false;
};

}  // namespace quarvel
