#include "http/api/ServerSentEvent.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsServerSentEvent::get_Data>("Data"),
    property<&ClsServerSentEvent::get_EventName>("EventName"),
    property<&ClsServerSentEvent::get_LastEventId>("LastEventId"),
    property<&ClsServerSentEvent::get_Retry>("Retry"),
    method<&ClsServerSentEvent::LoadEvent>("LoadEvent"),
};

extern constinit const ClassBinding serverSentEventBinding =
    classBinding<ClsServerSentEvent>("ServerSentEvent", members, withoutLog);

}  // namespace quarvel
