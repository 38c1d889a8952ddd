#pragma once

#include "core/Member.h"

namespace quarvel {

// A class for tests alone: it takes every kind of argument, gives every kind of result, reports progress, waits.
class ClsProbe final : public ClsBase {
public:
    ClsProbe() { ++s_alive; }
    ~ClsProbe() override { --s_alive; }

    int get_Alive() const { return s_alive; }
    uint32_t get_Unsigned() const { return m_unsigned; }
    void put_Unsigned(uint32_t value) { m_unsigned = value; }

    // Reports each percent with the given pause after it; false when it was stopped.
    bool Work(int pauseMs, ProgressEvent* progress);
    bool EchoText(const XString& text, bool succeed, XString& out);
    // Tells the listener once before it reads the bytes.
    bool EchoBytes(const DataBuffer& bytes, bool succeed, DataBuffer& out, ProgressEvent* progress);
    int64_t EchoInt64(int64_t value) { return value; }
    int CountOrFail(int count) { return count; }
    double Half(double value) { return value / 2; }
    Ref<ClsProbe> Other(bool succeed) { return succeed ? makeRef<ClsProbe>() : nullptr; }
    bool IsNone(ClsProbe* other) { return !other; }
    bool IsWiped(const XBurnAfterUsing& secret) { return secret.isSecure(); }
    bool TakeMemory(int64_t bytes);
    void Nothing() {}

private:
    static std::atomic<int> s_alive;
    uint32_t m_unsigned = 0;
};

}  // namespace quarvel
