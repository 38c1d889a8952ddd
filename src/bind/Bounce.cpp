#include "mail/api/Bounce.h"

#include "bind/binding.h"
#include "mail/api/Email.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsBounce::get_BounceAddress>("BounceAddress"),
    property<&ClsBounce::get_BounceData>("BounceData"),
    property<&ClsBounce::get_BounceType>("BounceType"),
    method<&ClsBounce::ExamineEmail>("ExamineEmail"),
    method<&ClsBounce::ExamineEml>("ExamineEml"),
    method<&ClsBounce::ExamineMime>("ExamineMime"),
};

extern constinit const ClassBinding bounceBinding = classBinding<ClsBounce>("Bounce", members);

}  // namespace quarvel
