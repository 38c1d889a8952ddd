#include "mail/api/Bounce.h"

#include "core/MethodFrame.h"
#include "mail/api/Email.h"
#include "mail/bounce/BounceCheck.h"

namespace quarvel {

void ClsBounce::examine(Email2& mail, LogBase& log) {
    BounceCheck check(mail, log);
    Result result;
    result.type = check.checkEmail();
    result.address.setFromUtf8(check.address);
    result.data.setFromUtf8(check.data());
    log.LogDataLong("BounceType", result.type);
    log.LogDataX("BounceAddress", result.address);
    log.LogData("BounceTypeDescrip", BounceCheck::describe(result.type));
    m_result.change([&](Result& kept) { kept = std::move(result); });
}

bool ClsBounce::ExamineEmail(ClsEmail& email) {
    MethodFrame frame(*this, "ExamineEmail");
    // A copy shares the bodies, so that nobody waits for the mail.
    Email2::Mail copy;
    {
        CritSecExitor lock(email);
        copy = email.getEmail2().clone_v3();
    }
    examine(*copy, frame.log());
    return frame.finish(true);
}

bool ClsBounce::ExamineEml(const XString& path) {
    MethodFrame frame(*this, "ExamineEml");
    m_result.change([](Result& kept) { kept = {}; });
    DataBuffer bytes;
    if (!bytes.loadFileUtf8(path, frame.log())) return frame.finish(false);
    const auto email = ClsEmail::createNewCls();
    if (!email->setFromMimeBytes(bytes, "", nullptr, frame.log())) return frame.finish(false);
    examine(email->getEmail2(), frame.log());
    return frame.finish(true);
}

bool ClsBounce::ExamineMime(const XString& mime) {
    MethodFrame frame(*this, "ExamineMime");
    m_result.change([](Result& kept) { kept = {}; });
    const auto email = ClsEmail::createNewCls();
    if (!email->setFromMimeText(mime, nullptr, frame.log())) return frame.finish(false);
    examine(email->getEmail2(), frame.log());
    return frame.finish(true);
}

}  // namespace quarvel
