#pragma once

#include "api/DtObj.h"
#include "io/SysTime.h"

namespace quarvel {

// One point in time, which goes to and comes from every form that people and programs write times in. Where a
// member takes "local", the answer is the time on the clock here, else UTC.
class ClsDateTime final : public ClsBase {
public:
    ClsDateTime() { m_time.getCurrentGmt(); }
    bool toString(XString& out) override;

    // For other classes
    QuarvelSysTime getSysTime() const;
    void setFromSysTime(const QuarvelSysTime& time);
    bool setFromDateText(TextView text);
    void toFileTime64(FileTime64& out) const;
    static void sysTimeToDtObj(const QuarvelSysTime& time, bool local, ClsDtObj& out);

    int get_IsDst() const { return getSysTime().isDst(); }
    int get_UtcOffset() const { return getSysTime().getUtcOffsetSeconds(); }

    bool AddDays(int days);
    bool AddSeconds(int64_t seconds);
    int DiffSeconds(ClsDateTime& other) const;  // 0 when it is more than an int holds
    bool ExpiresWithin(int n, const XString& units) const;
    bool OlderThan(int n, const XString& units) const;

    void GetAsDateTime(bool local, QuarvelSysTime& out) const;
    int64_t GetAsDateTimeTicks(bool local) const;
    int GetAsDosDate(bool local);
    void GetAsIso8601(const XString& format, bool local, XString& out) const;
    double GetAsOleDate(bool local) const;
    void GetAsRfc822(bool local, XString& out) const;
    void GetAsTimestamp(bool local, XString& out) const;
    int64_t GetAsUnixTime(bool local) const;
    void GetAsUnixTimeStr(bool local, XString& out) const;
    Ref<ClsDtObj> GetDtObj(bool local) const;
    void Serialize(XString& out) const;

    bool DeSerialize(const XString& text);
    bool SetFromCurrentSystemTime();
    bool SetFromDateTime(bool local, const QuarvelSysTime& date);
    bool SetFromDateTimeTicks(bool local, int64_t ticks);
    bool SetFromDosDate(bool local, uint32_t value);
    bool SetFromDtObj(ClsDtObj& from);
    bool SetFromNtpTime(int64_t seconds);
    bool SetFromOleDate(bool local, double date);
    bool SetFromRfc822(const XString& text);
    bool SetFromTimestamp(const XString& text);
    bool SetFromUnixTime(bool local, int64_t seconds);

private:
    QuarvelSysTime inForm(bool local) const;

    QuarvelSysTime m_time;
};

}  // namespace quarvel
