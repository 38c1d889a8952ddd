#include "http/api/ServerSentEvent.h"

#include "bind/binding.h"

namespace quarvel {

// Takes an event apart that a server has sent ("text/event-stream"): LoadEvent, then Data. Rest.ReadRespBodyStream
// brings them.
static constexpr Member members[] = {
    // Each line ends with CRLF, and has lost the blanks around it: a stream of single words needs its text as it came.
    property<&ClsServerSentEvent::get_Data>("Data"),
    // Empty where the event has none.
    property<&ClsServerSentEvent::get_EventName>("EventName"),
    // To send as "Last-Event-ID" after a new connect, so that the server goes on from there.
    property<&ClsServerSentEvent::get_LastEventId>("LastEventId"),
    // Milliseconds after which to connect again. 0: the event says nothing of it.
    property<&ClsServerSentEvent::get_Retry>("Retry"),
    // Takes the text up to the empty line, which Stream.ReadUntilMatch('\n\n') gives with most servers, and
    // ReadUntilMatch('\r\n\r\n') with those that end lines so or send no chunks. True for any text.
    method<&ClsServerSentEvent::LoadEvent>("LoadEvent"),
};

extern constinit const ClassBinding serverSentEventBinding =
    classBinding<ClsServerSentEvent>("ServerSentEvent", members, withoutLog);

}  // namespace quarvel
