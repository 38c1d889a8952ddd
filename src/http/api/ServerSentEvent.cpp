#include "http/api/ServerSentEvent.h"

#include "core/MethodFrame.h"
#include "core/PtrArray.h"

namespace quarvel {

bool ClsServerSentEvent::LoadEvent(const XString& eventText) {
    MethodFrame frame(*this, "LoadEvent", MethodFrame::brief);
    Event event;
    ExtPtrArraySb lines;
    eventText.getUtf8Sb().splitLinesAnyBreak(lines);
    for (const auto& line : lines) {
        line->trim();
        if (line->isEmpty() || line->beginsWith(":")) continue;  // a comment
        const std::string_view text = line->view();
        const size_t colon = std::min(text.find(':'), text.size());
        const std::string_view name = text.substr(0, colon);
        StringBuffer value(text.substr(std::min(colon + 1, text.size())));
        value.trim();
        if (name == "data") event.data.append2(value, "\r\n");
        if (name == "event") event.name = value;
        if (name == "id") event.id = value;
        if (name == "retry") event.retry = value.intValue();
    }
    m_event.change([&](Event& last) { last = std::move(event); });
    return true;
}

}  // namespace quarvel
