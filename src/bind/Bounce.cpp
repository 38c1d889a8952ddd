#include "mail/api/Bounce.h"

#include "bind/binding.h"
#include "mail/api/Email.h"

namespace quarvel {

// Tells what a mail is that no person wrote: ExamineEmail, then BounceType.
static constexpr Member members[] = {
    // Whose mail it was about: the address that could not be reached, or that answers by itself. Empty when it can't be
    // told.
    property<&ClsBounce::get_BounceAddress>("BounceAddress"),
    // The text on which the answer rests.
    property<&ClsBounce::get_BounceData>("BounceData"),
    // 0: a usual mail. 1: it came back for good. Mostly the address does not exist, but its server may also have been
    // down for days, or have refused this one mail. Where Email.GetDeliveryStatusInfo("Status") is "5.1.1", the server
    // says that the address is unknown; many bounces say nothing of it. 2: not now (mailbox full). 3: it came back,
    // whatever the reason. 5: refused as spam. 6: an automatic answer, out of office. 7: still on its way. 9: wants to
    // leave a list. 10: a virus warning. 11: perhaps a bounce. 12: wants you to prove that you are a person. 14:
    // delivered. 15: a reader's complaint.
    property<&ClsBounce::get_BounceType>("BounceType"),
    // Then BounceType tells what it is. True also for usual mails.
    method<&ClsBounce::ExamineEmail>("ExamineEmail"),
    // From a file.
    method<&ClsBounce::ExamineEml>("ExamineEml"),
    // From the text of a mail.
    method<&ClsBounce::ExamineMime>("ExamineMime"),
};

extern constinit const ClassBinding bounceBinding = classBinding<ClsBounce>("Bounce", members);

}  // namespace quarvel
