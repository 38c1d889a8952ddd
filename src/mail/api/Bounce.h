#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsEmail;
class Email2;

// Tells whether a mail is a bounce, an automatic answer or the like, and whom it is about. A failure leaves the last
// results.
class ClsBounce final : public ClsBase {
public:
    void get_BounceAddress(XString& out) const { out = m_result.snapshot().address; }
    void get_BounceData(XString& out) const { out = m_result.snapshot().data; }
    int get_BounceType() const { return m_result.snapshot().type; }

    bool ExamineEmail(ClsEmail& email);
    bool ExamineEml(const XString& path);
    bool ExamineMime(const XString& mime);

private:
    void examine(Email2& mail, LogBase& log);

    struct Result {
        XString address, data;
        int type = 0;
    };
    Guarded<Result> m_result;
};

}  // namespace quarvel
