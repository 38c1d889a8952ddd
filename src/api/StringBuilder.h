#pragma once

#include "core/ClsBase.h"

namespace quarvel {

// One text to build and edit.
class ClsStringBuilder final : public ClsBase {
public:
    bool toString(XString& out) override;
    size_t getHeapSize() const override { return m_content.getSizeUtf8(); }

    int get_Length() const;
    bool Append(const XString& value);
    bool AppendSb(ClsStringBuilder& other);
    bool GetAsString(XString& out) const;

private:
    XString m_content;
};

}  // namespace quarvel
