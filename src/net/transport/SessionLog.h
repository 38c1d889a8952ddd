#pragma once

#include "core/Guarded.h"
#include "core/StringBuffer.h"

namespace quarvel {

// What was said on a connection, for the application to read at any time. Of a long talk the beginning falls away.
class SessionLog {
public:
    static constexpr size_t most = 25'000'000, kept = 20'000'000;

    static void keepEnd(StringBuffer& text) {
        if (text.getSize() > most) text.removeChunk(0, text.getSize() - kept);
    }

    void append(TextView text) { append({}, text); }
    // The heading begins a line.
    void append(TextView heading, TextView text) {
        m_text.change([&](auto& all) {
            if (!heading.empty() && !all.isEmpty() && all.lastChar() != '\n') all.appendCrlf();
            all.append2(heading, text);
            keepEnd(all);
        });
    }
    void get(StringBuffer& out) const {
        m_text.read([&](auto& all) { out.setString(all); });
    }
    size_t getSize() const {
        return m_text.read([](auto& all) { return all.getSize(); });
    }
    void clear() {
        m_text.change([](auto& all) { all.clear(); });
    }

private:
    Guarded<StringBuffer> m_text;
};

}  // namespace quarvel
