#pragma once

#include "core/ClsBase.h"

namespace quarvel {

// One event of a "text/event-stream", as Rest puts it into a Stream.
class ClsServerSentEvent final : public ClsBase {
public:
    void get_Data(XString& out) const { text(&Event::data, out); }  // each line ends in CR LF
    void get_EventName(XString& out) const { text(&Event::name, out); }
    void get_LastEventId(XString& out) const { text(&Event::id, out); }
    int get_Retry() const {
        return m_event.read([](auto& event) { return event.retry; });
    }

    bool LoadEvent(const XString& eventText);

private:
    struct Event {
        StringBuffer name, data, id;
        int retry = 0;
    };
    void text(StringBuffer Event::*which, XString& out) const {
        m_event.read([&](auto& event) { out.setFromUtf8(event.*which); });
    }

    Guarded<Event> m_event;
};

}  // namespace quarvel
