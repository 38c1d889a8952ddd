#pragma once

#include "core/ClsBase.h"

namespace quarvel {

// A log that a program writes itself, with the tree and the renderings that every object's own log has.
// Its methods add to it; Clear alone empties it.
class ClsLog final : public ClsBase {
public:
    void Clear(const XString& initialTag);
    void EnterContext(const XString& tag);
    void LeaveContext();
    void LogData(const XString& tag, const XString& message);
    void LogDataBase64(const XString& tag, const DataBuffer& data);
    void LogDataHex(const XString& tag, const DataBuffer& data);
    void LogDataMax(const XString& tag, const XString& message, int maxBytes);
    void LogDateTime(const XString& tag, bool gmt);
    void LogError(const XString& message);
    void LogInfo(const XString& message);
    void LogInt(const XString& tag, int64_t value);
    void LogInt64(const XString& tag, int64_t value);
    void LogTimestamp(const XString& tag);
};

}  // namespace quarvel
