#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

// The tree of what an object's last method did: contexts, and in each its entries in order.
// It renders as the text, HTML and XML that callers read after a method.
//
// A context holds a limited number of entries and the tree a limited depth; what comes beyond is
// counted or dropped, so that a log neither grows without end nor loses its place.
class _qvErrorLog {
public:
    _qvErrorLog();

    // Starts a new tree, whose root has this name.
    void reset(TextView rootTag);
    void enterContext(TextView tag, bool timed);
    // One of which nothing is to be seen. It is left like the others.
    void enterSilently() { m_silent.push_back(true); }
    bool isInSilentContext() const { return !m_silent.empty() && m_silent.back(); }
    // Gives the milliseconds that a timed context took.
    uint32_t leaveContext(bool timed);
    void logData(TextView tag, TextView value) { add(Kind::data, tag, value); }
    void logError(TextView text) { add(Kind::error, {}, text); }
    void logInfo(TextView text) { add(Kind::info, {}, text); }
    void logXml(TextView text) { add(Kind::xml, {}, text); }

    size_t getHeapSize() const { return m_heapSize; }
    void renderText(StringBuffer& out) const;
    void renderHtml(StringBuffer& out) const;
    void renderXml(StringBuffer& out) const;

private:
    enum class Kind : uint8_t { context, error, info, data, xml };
    struct Entry {
        Kind kind;
        std::string tag;
        std::string value;
        std::vector<Entry> children;
        std::chrono::steady_clock::time_point start;
        uint32_t elapsedMs = 0;
    };

    void add(Kind kind, TextView tag, TextView value);
    Entry& current() { return *m_open.back(); }
    template <class Writer>
    void render(const Writer& writer) const;

    Entry m_root;
    std::vector<Entry*> m_open;  // from the root to the current context; only the last one's children grow
    size_t m_heapSize = 0;
    size_t m_refused = 0;        // contexts that were entered without room for them
    std::vector<bool> m_silent;  // for each context that was entered
};

}  // namespace quarvel
