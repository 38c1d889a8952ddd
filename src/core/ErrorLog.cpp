#include "core/ErrorLog.h"

namespace quarvel {

namespace {

constexpr size_t maxChildren = 10000;
constexpr size_t roomForOutcome = 2;  // a full context still takes its last words
constexpr size_t maxDepth = 1000;

}  // namespace

_qvErrorLog::_qvErrorLog() { reset("QuarvelLog"); }

void _qvErrorLog::reset(TextView rootTag) {
    m_root = Entry{Kind::context, std::string(rootTag), {}, {}, {}};
    m_open.assign(1, &m_root);
    m_refused = 0;
    m_silent.clear();
    m_heapSize = 0;
}

void _qvErrorLog::enterContext(TextView tag, bool timed) {
    m_silent.push_back(false);
    if (m_refused || m_open.size() >= maxDepth || current().children.size() >= maxChildren) {
        ++m_refused;
        return;
    }
    Entry& entry = current().children.emplace_back(Entry{Kind::context, std::string(tag), {}, {}, {}});
    if (timed) entry.start = std::chrono::steady_clock::now();
    m_open.push_back(&entry);
}

uint32_t _qvErrorLog::leaveContext(bool timed) {
    const bool wasSilent = isInSilentContext();
    if (!m_silent.empty()) m_silent.pop_back();
    if (wasSilent) return 0;
    if (m_refused) {
        --m_refused;
        return 0;
    }
    if (m_open.size() <= 1) return 0;
    Entry& left = current();
    if (timed && left.start.time_since_epoch().count()) {
        auto took = std::chrono::steady_clock::now() - left.start;
        left.elapsedMs = uint32_t(std::chrono::duration_cast<std::chrono::milliseconds>(took).count());
    }
    uint32_t elapsed = left.elapsedMs;
    m_open.pop_back();
    // A nested context that stayed empty tells nothing; a method's own context stays.
    if (m_open.size() > 1 && left.children.empty()) current().children.pop_back();
    return elapsed;
}

void _qvErrorLog::add(Kind kind, TextView tag, TextView value) {
    bool outcome = kind == Kind::error || kind == Kind::info;
    if (m_refused || current().children.size() >= maxChildren + (outcome ? roomForOutcome : 0)) return;
    current().children.push_back(Entry{kind, std::string(tag), std::string(value), {}, {}});
    m_heapSize += sizeof(Entry) + tag.size() + value.size();
}

// Walks the tree without recursion: a writer is told of each entry, and of the end of each context.
template <class Writer>
void _qvErrorLog::render(const Writer& writer) const {
    struct Place {
        const Entry* context;
        size_t next;
    };
    std::vector<Place> path{{&m_root, 0}};
    writer.open(m_root, 0);
    while (!path.empty()) {
        Place& place = path.back();
        if (place.next == place.context->children.size()) {
            writer.close(*place.context, path.size() - 1);
            path.pop_back();
            continue;
        }
        const Entry& entry = place.context->children[place.next++];
        if (entry.kind == Kind::context) {
            writer.open(entry, path.size());
            path.push_back({&entry, 0});
        } else {
            writer.entry(entry, path.size());
        }
    }
}

void _qvErrorLog::renderText(StringBuffer& out) const {
    struct {
        StringBuffer& out;
        void open(const Entry& e, size_t depth) const {
            out.appendCharN(' ', 2 * depth);
            out.append(e.tag);
            if (e.elapsedMs) out.append3("(", std::to_string(e.elapsedMs), "ms)");
            out.append(":\r\n");
        }
        void close(const Entry& e, size_t depth) const {
            out.appendCharN(' ', 2 * depth);
            out.append3("--", e.tag, "\r\n");
        }
        void entry(const Entry& e, size_t depth) const {
            out.appendCharN(' ', 2 * depth);
            if (e.kind == Kind::data) out.append2(e.tag, ": ");
            out.append2(e.value, "\r\n");
        }
    } writer{out};
    render(writer);
}

void _qvErrorLog::renderHtml(StringBuffer& out) const {
    struct {
        StringBuffer& out;
        void escaped(TextView text) const {
            for (char c : text.view()) switch (c) {
                    case '&':
                        out.append("&amp;");
                        break;
                    case '<':
                        out.append("&lt;");
                        break;
                    case '>':
                        out.append("&gt;");
                        break;
                    case '"':
                        out.append("&quot;");
                        break;
                    default:
                        out.appendChar(c);
                }
        }
        void open(const Entry& e, size_t) const {
            escaped(e.tag);
            if (e.elapsedMs) out.append3("(", std::to_string(e.elapsedMs), "ms)");
            out.append(":<blockquote>\r\n");
        }
        void close(const Entry&, size_t) const { out.append("</blockquote>\r\n"); }
        void entry(const Entry& e, size_t) const {
            if (e.kind == Kind::data) {
                escaped(e.tag);
                out.append(": ");
            }
            escaped(e.value);
            out.append("<br>\r\n");
        }
    } writer{out};
    render(writer);
}

namespace {

// A tag as an element name: "_" stands for what a name cannot hold.
std::string elementName(std::string_view tag) {
    std::string name;
    for (unsigned char c : tag) {
        bool letter = (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
        bool later = (c >= '0' && c <= '9') || c == '-' || c == '.';
        if (name.empty() && later) name += '_';
        name += letter || later || c == '_' ? char(c) : '_';
    }
    return name.empty() ? "_" : name;
}

// A value as XML text: control characters that XML forbids go, and what would be markup stands in CDATA.
void appendXmlValue(std::string_view value, StringBuffer& out) {
    std::string text;
    for (size_t i = 0; i < value.size(); ++i) {
        unsigned char c = value[i];
        bool noncharacter =
            c == 0xEF && value.substr(i, 2) == "\xEF\xBF" && i + 2 < value.size() && uint8_t(value[i + 2]) >= 0xBE;
        if (noncharacter)
            i += 2;
        else if (c >= 0x20 || c == '\t' || c == '\n' || c == '\r')
            text += char(c);
    }
    if (text.find_first_of("\n\t&<>") == std::string::npos) {
        out.append(text);
        return;
    }
    out.append("<![CDATA[");
    size_t from = 0;
    for (size_t end; (end = text.find("]]>", from)) != std::string::npos; from = end + 2)
        out.append2(std::string_view(text).substr(from, end + 2 - from), "]]><![CDATA[");
    out.append2(std::string_view(text).substr(from), "]]>");
}

}  // namespace

void _qvErrorLog::renderXml(StringBuffer& out) const {
    struct {
        StringBuffer& out;
        void open(const Entry& e, size_t depth) const {
            out.appendCharN(' ', 2 * depth);
            out.append2("<", elementName(e.tag));
            if (e.elapsedMs) out.append3(" ms=\"", std::to_string(e.elapsedMs), "\"");
            out.append(">\r\n");
        }
        void close(const Entry& e, size_t depth) const {
            out.appendCharN(' ', 2 * depth);
            out.append3("</", elementName(e.tag), ">\r\n");
        }
        void entry(const Entry& e, size_t depth) const {
            out.appendCharN(' ', 2 * depth);
            if (e.kind == Kind::xml) {
                out.append2(e.value, "\r\n");
                return;
            }
            std::string name = e.kind == Kind::error ? "error" : e.kind == Kind::info ? "info" : elementName(e.tag);
            out.append3("<", name, ">");
            appendXmlValue(e.value, out);
            out.append3("</", name, ">\r\n");
        }
    } writer{out};
    render(writer);
}

}  // namespace quarvel
