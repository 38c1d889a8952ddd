#include "core/HashMap.h"
#include "core/Indentation.h"
#include "json/Document.h"

namespace quarvel {

namespace {

class Emitter {
public:
    Emitter(const _qvJsonEmitParams& params, StringBuffer& out) : m_params(params), m_out(out) {}

    // An empty value is one that omitEmpty leaves out.
    bool value(const JsonNode& node, int depth, bool& empty) {
        empty = false;
        switch (node.kind()) {
            case JsonNode::Kind::missing:
                return false;
            case JsonNode::Kind::word:
                return m_out.append(node.raw());
            case JsonNode::Kind::string:
                return string(node.raw(), empty);
            default:
                empty = node.size() == 0;
                return container(node, depth);
        }
    }

    void lineEnd() {
        if (!m_params.compact) m_out.append(m_params.crlf ? "\r\n" : "\n");
    }

private:
    bool container(const JsonNode& node, int depth) {
        if (depth >= maxJsonDepth) return false;
        bool isObject = node.isObject();
        if (isObject && !node.container()->wasFilled) return m_out.append("{}");
        m_out.appendChar(isObject ? '{' : '[');
        bool any = false;
        for (const JsonNode& child : node.children()) {
            size_t mark = m_out.getSize();
            if (any) m_out.appendChar(',');
            newLine(depth + 1);
            bool empty = false;
            if (isObject) {
                m_out.append3("\"", child.name(), "\":");
                if (!m_params.compact) m_out.appendChar(' ');
            }
            if (!value(child, depth + 1, empty)) return false;
            if (isObject && empty && m_params.omitEmpty)
                m_out.truncateTo(mark);
            else
                any = true;
        }
        newLine(depth);
        return m_out.appendChar(isObject ? '}' : ']');
    }

    void newLine(int depth) {
        if (m_params.compact) return;
        lineEnd();
        m_out.appendCharN(' ', m_indentation.take(size_t(depth) * 2, m_out.getSize()));
    }

    // "{$i.count}" and "{$b.flag}" alone in a string stand for a number or a literal, without quotes. What is neither
    // keeps them: it must not add to the document.
    bool string(std::string_view text, bool& empty) {
        if (!m_params.vars || text.find("{$") == std::string_view::npos) {
            empty = text.empty();
            return m_out.append3("\"", text, "\"");
        }
        StringBuffer filled(text);
        filled.substituteVars(*m_params.vars, 22);
        empty = filled.isEmpty();
        bool bare = (text.starts_with("{$i.") || text.starts_with("{$b.")) && text.ends_with("}") &&
                    isPlainJsonWord(filled.view()) && filled.view().find_first_of(", ") == std::string_view::npos;
        return bare ? m_out.append(filled) : m_out.append3("\"", filled, "\"");
    }

    const _qvJsonEmitParams& m_params;
    StringBuffer& m_out;
    Indentation m_indentation;
};

}  // namespace

bool emitJson(const JsonNode& node, const _qvJsonEmitParams& params, StringBuffer& out) {
    Emitter emitter(params, out);
    bool empty;
    if (!emitter.value(node, 0, empty)) return false;
    if (node.isArray() || (node.isObject() && node.container()->wasFilled)) emitter.lineEnd();
    return true;
}

}  // namespace quarvel
