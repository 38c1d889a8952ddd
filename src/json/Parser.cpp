// Reads JSON text in one forward scan, without recursion and without complaint.

#include <emmintrin.h>

#include <bit>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/XString.h"
#include "json/Document.h"

namespace quarvel {

namespace {

bool endsWord(char c) { return isBlank(c) || c == ',' || c == ']' || c == '}'; }

class Parser {
public:
    Parser(DataBuffer& text, bool lowerCaseNames)
        : m_at(reinterpret_cast<char*>(text.getData())),
          m_end(m_at + text.getSize()),
          m_lowerCaseNames(lowerCaseNames) {}

    bool skipTo(char c) {
        auto found = m_at < m_end ? static_cast<char*>(std::memchr(m_at, c, size_t(m_end - m_at))) : nullptr;
        m_at = found ? found : m_end;
        return found;
    }
    char skipBlanks() {
        while (m_at < m_end && isBlank(*m_at)) ++m_at;
        return m_at < m_end ? *m_at : 0;
    }

    // Fills a container from its opening bracket on. What the text's end cuts off is closed there, and makes this
    // false.
    bool fill(JsonNode& container) {
        ++m_at;
        m_open.push_back({std::move(container), 0});
        while (m_open.size() > 1 || !m_rootClosed) {
            bool goesOn = m_open.back().node.isObject() ? readMember() : readElement();
            if (!goesOn) closeContainer();
        }
        container = std::move(m_open.back().node);
        return !m_isCut;
    }

    // The path of what the text's end cut off.
    const std::string& cutPath() const { return m_cutPath; }
    bool isAtEnd() const { return m_at == m_end; }

private:
    // A container under way. Its children so far are the last of m_ready.
    struct Open {
        JsonNode node;
        size_t firstChild;
    };

    // The end of a string that begins here, at its closing quote; the text's end when there is none.
    char* endOfString(char* at) const {
        while (true) {
            const __m128i quote = _mm_set1_epi8('"'), backslash = _mm_set1_epi8('\\');
            while (m_end - at >= 16) {
                __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
                auto hits = unsigned(
                    _mm_movemask_epi8(_mm_or_si128(_mm_cmpeq_epi8(bytes, quote), _mm_cmpeq_epi8(bytes, backslash))));
                if (hits) {
                    at += std::countr_zero(hits);
                    break;
                }
                at += 16;
            }
            while (at < m_end && *at != '"' && *at != '\\') ++at;
            if (at >= m_end || *at == '"') return at;
            if (m_end - at < 2) return m_end;
            at += 2;
        }
    }

    // A quoted text and what follows it; false when it is cut off.
    bool readQuoted(JsonText& text) {
        char* from = ++m_at;
        char* to = endOfString(from);
        m_at = to;
        if (to >= m_end) return false;
        ++m_at;
        text = JsonText::refer(from, size_t(to - from));
        return true;
    }

    void lowerName(JsonText& name) {
        std::string_view old = name.view();
        XString lowered(old);
        lowered.toLowerCase();
        if (lowered.getSizeUtf8() > old.size()) return;
        char* at = const_cast<char*>(old.data());  // it lies in the text that this parser owns
        std::memcpy(at, lowered.getUtf8(), lowered.getSizeUtf8());
        name = JsonText::refer(at, lowered.getSizeUtf8());
    }

    // False, for whoever reads on.
    bool cut(std::string_view member = {}) {
        if (m_isCut) return false;
        m_isCut = true;
        auto step = [&](const JsonNode& parent, std::string_view name, size_t index) {
            if (parent.isArray())
                m_cutPath += "[" + std::to_string(index) + "]";
            else
                m_cutPath.append(m_cutPath.empty() ? "" : ".").append(name);
        };
        constexpr size_t longest = 500;
        for (size_t i = 1; i < m_open.size() && m_cutPath.size() < longest; ++i)
            step(m_open[i - 1].node, m_open[i].node.name(), m_open[i].firstChild - m_open[i - 1].firstChild);
        if (!member.empty()) step(m_open.back().node, member, 0);
        if (m_cutPath.size() > longest) m_cutPath.replace(longest, std::string::npos, "...");
        return false;
    }

    bool readMember() {
        while (m_at < m_end && *m_at != '"' && *m_at != '}') ++m_at;
        if (m_at >= m_end) return cut();
        if (*m_at == '}') return (++m_at, false);
        JsonText name;
        if (!readQuoted(name)) return cut();
        if (m_lowerCaseNames) lowerName(name);
        if (skipTo(':')) ++m_at;
        readValue(std::move(name));
        return true;
    }

    bool readElement() {
        char c = skipBlanks();
        while (c == ',') {
            ++m_at;
            c = skipBlanks();
        }
        if (m_at >= m_end) return cut();
        if (c == ']' || c == '}') return (++m_at, false);
        readValue({});
        return true;
    }

    void readValue(JsonText name) {
        char c = skipBlanks();
        if (c == '{' || c == '[') {
            ++m_at;
            m_open.push_back({JsonNode(c == '{' ? JsonNode::Kind::object : JsonNode::Kind::array), m_ready.size()});
            m_open.back().node.setName(std::move(name));
            return;
        }
        bool isElement = m_open.back().node.isArray();
        const std::string_view member = name.view();
        JsonNode node;
        node.setName(std::move(name));
        if (m_at >= m_end) {
            cut(member);
        } else if (c == '"') {
            JsonText text;
            if (readQuoted(text))
                node.setScalar(std::move(text), true);
            else
                cut(member);
        } else {
            char* from = m_at;
            while (m_at < m_end && !endsWord(*m_at)) ++m_at;
            if (m_at < m_end)
                node.setScalar(JsonText::refer(from, size_t(m_at - from)), false);
            else
                cut(member);
        }
        if (node.kind() != JsonNode::Kind::missing || !isElement) m_ready.push_back(std::move(node));
    }

    void closeContainer() {
        Open& open = m_open.back();
        auto first = m_ready.begin() + ptrdiff_t(open.firstChild);
        auto& children = open.node.children();
        children.take(first, m_ready.end());
        m_ready.erase(first, m_ready.end());
        if (!children.empty()) open.node.container()->wasFilled = true;
        if (m_open.size() == 1) {
            m_rootClosed = true;
            return;
        }
        JsonNode closed = std::move(open.node);
        m_open.pop_back();
        m_ready.push_back(std::move(closed));
    }

    char* m_at;
    char* const m_end;
    const bool m_lowerCaseNames;
    bool m_rootClosed = false, m_isCut = false;
    std::string m_cutPath;
    std::vector<Open> m_open;
    std::vector<JsonNode> m_ready;
};

void keepText(DataBuffer& text, JsonNode& into) {
    auto kept = std::make_unique<DataBuffer>();
    kept->takeDb(text);
    into.container()->keepText(std::move(kept));
}

}  // namespace

static JsonFound cutOff(const Parser& parser, size_t size, LogBase* log) {
    if (log) {
        log->LogError("The JSON text ends before its root is complete.");
        log->LogDataInt64("numBytes", int64_t(size));
        log->LogData("endsIn", parser.cutPath());
    }
    return JsonFound::cut;
}

JsonFound parseJson(DataBuffer& text, JsonNode& into, bool lowerCaseNames, LogBase* log) {
    if (into.size()) into.clearChildren();
    const size_t size = text.getSize();
    keepText(text, into);
    Parser parser(*into.container()->text, lowerCaseNames);
    if (!parser.skipTo('{')) return JsonFound::nothing;
    return parser.fill(into) ? JsonFound::whole : cutOff(parser, size, log);
}

JsonFound parseJsonArray(DataBuffer& text, JsonNode& into, LogBase* log) {
    if (text.beginsWith("\xEF\xBB\xBF", 3)) text.removeHead(3);
    const size_t size = text.getSize();
    text.appendChar('}');  // ends a last number that the text's end cuts off from its bracket
    into.setContainer(JsonNode::Kind::array);
    keepText(text, into);
    Parser parser(*into.container()->text, false);
    if (parser.skipBlanks() != '[') return JsonFound::nothing;
    // An array that needs the added bracket has none of its own.
    return parser.fill(into) && !parser.isAtEnd() ? JsonFound::whole : cutOff(parser, size, log);
}

}  // namespace quarvel
