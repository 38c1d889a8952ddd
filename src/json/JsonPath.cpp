#include "json/JsonPath.h"

#include "core/Ascii.h"
#include "core/LogBase.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

class Walk {
public:
    Walk(const JsonPathSettings& settings, JsonPathEnd end, LogBase& log)
        : m_settings(settings), m_end(end), m_log(log) {}

    JsonNode* from(JsonNode& start, std::string_view path) {
        m_rest = path;
        JsonNode* at = &start;
        bool inArray = false;
        while (at) {
            while (!m_rest.empty() && isBlank(m_rest[0])) m_rest.remove_prefix(1);
            if (m_rest.empty()) return nullptr;
            bool ended = false;
            at = inArray ? element(*at, ended) : member(*at, ended);
            if (ended || !at) return at;
            inArray = m_rest[0] == '[';
            if (!inArray) m_rest.remove_prefix(1);  // the delimiter; member() takes one more
        }
        return nullptr;
    }

private:
    JsonNode* fail(std::initializer_list<const char*> messages, const char* tag, std::string_view path) {
        for (auto* message : messages) m_log.LogError(message);
        m_log.LogData(tag, path);
        return nullptr;
    }
    bool creates() const { return m_end != JsonPathEnd::find; }

    static JsonNode emptyString() {
        JsonNode node;
        node.setScalar({}, true);
        return node;
    }
    // What a new value holds depends on how the path goes on.
    JsonNode newValue() const {
        if (m_rest.empty() && m_end == JsonPathEnd::makeString) return emptyString();
        bool array = m_rest.empty() ? m_end == JsonPathEnd::makeArray : m_rest[0] == '[';
        return JsonNode(array ? JsonNode::Kind::array : JsonNode::Kind::object);
    }

    bool readName(std::string_view& name) {
        if (m_rest[0] != '"') {
            const char stops[] = {m_settings.delimiter, '[', '\t', '\r', '\n'};
            name = m_rest.substr(0, m_rest.find_first_of(std::string_view(stops, sizeof stops)));
            m_rest.remove_prefix(name.size());
            return true;
        }
        size_t end = 1;
        while (end < m_rest.size() && m_rest[end] != '"') end += m_rest[end] == '\\' ? 2 : 1;
        if (end > m_rest.size()) return false;
        name = m_rest.substr(1, end - 1);
        m_rest.remove_prefix(std::min(end + 1, m_rest.size()));
        return true;
    }

    JsonNode* member(JsonNode& object, bool& ended) {
        if (m_rest[0] == m_settings.delimiter) m_rest.remove_prefix(1);
        if (m_rest.empty()) return nullptr;
        std::string_view path = m_rest, name;
        if (!readName(name)) {
            m_log.LogError("JSON path syntax error..");
            return nullptr;
        }
        int index = object.indexOfGiven(name);
        // A member whose value was cut off has nothing to find.
        if (!creates() && index >= 0 && object.childAt(index)->kind() == JsonNode::Kind::missing) index = -1;
        if (index < 0) {
            if (!creates()) {
                m_log.LogError("JSON member not found.");
                m_log.LogData("memberName", name);
                m_log.LogData("jsonPath2", path);
                return nullptr;
            }
            JsonNode made = newValue();
            made.setName(JsonText::copy(rawJsonName(name)));
            index = object.size();
            object.insert(-1, std::move(made));
        }
        if (m_rest.empty()) {
            ended = true;
            if (m_end != JsonPathEnd::remove) return object.childAt(index);
            if (m_log.isVerbose()) m_log.LogDataLong("removingMemberAt", index);
            object.removeAt(index);
            return nullptr;
        }
        JsonNode* found = object.childAt(index);
        if (m_rest[0] == m_settings.delimiter)
            return found->isObject()
                       ? found
                       : fail({"Value expected to be an object.", "JSON path syntax error.."}, "jsonPath2", path);
        if (m_rest[0] == '[')
            return found->isArray()
                       ? found
                       : fail({"Value expected to be an array.", "JSON path syntax error.."}, "jsonPath2", path);
        return fail({"Expected a '.' or '[' char.", "JSON path syntax error (2)."}, "jsonPath2", path);
    }

    int indexFrom(std::string_view text) const {
        if (text.empty() || text[0] == '*') return -1;
        switch (text[0] | 0x20) {
            case 'i':
                return m_settings.i;
            case 'j':
                return m_settings.j;
            case 'k':
                return m_settings.k;
        }
        return StringBuffer(text).intValue();
    }

    JsonNode* element(JsonNode& array, bool& ended) {
        std::string_view path = m_rest;
        size_t close = m_rest.find(']');
        if (close == npos) return fail({"Did not find closing ']' in JSON path."}, "jsonPath", path);
        int index = indexFrom(m_rest.substr(1, close - 1));
        m_rest.remove_prefix(close + 1);
        while (!m_rest.empty() && isBlank(m_rest[0])) m_rest.remove_prefix(1);
        bool goesOn = !m_rest.empty() && (m_rest[0] == m_settings.delimiter || m_rest[0] == '[');
        if (!array.childAt(index)) {
            if (!creates()) {
                m_log.LogError("JSON array index out-of-bounds");
                m_log.LogDataLong("index", index);
                m_log.LogData("jsonPath", path);
                return nullptr;
            }
            if (!m_rest.empty() && !goesOn) return fail({"invalid path during auto-create (2)"}, "jsonPath", path);
            array.insert(-1, m_rest.empty() ? emptyString() : newValue());
            index = array.size() - 1;
        }
        JsonNode* found = array.childAt(index);
        ended = m_rest.empty();
        if (ended) return found;
        if (m_rest[0] == m_settings.delimiter && !found->isObject())
            return fail(
                {"JSON path error: expected an object.", "Expected a '.' or '[' char.", "JSON path syntax error (1)."},
                "jsonPath", path);
        if (m_rest[0] == '[' && found->isObject())
            return fail(
                {"JSON path error: expected an array.", "Expected a '.' or '[' char.", "JSON path syntax error (1)."},
                "jsonPath", path);
        if (m_rest[0] == '[' && !found->isArray()) return fail({"Not an array value"}, "jsonPath", m_rest);
        return goesOn ? found : fail({"Expected a '.' or '[' char.", "JSON path syntax error (1)."}, "jsonPath", path);
    }

    const JsonPathSettings& m_settings;
    JsonPathEnd m_end;
    LogBase& m_log;
    std::string_view m_rest;
};

}  // namespace

JsonNode* walkJsonPath(JsonNode& object, TextView path, const JsonPathSettings& settings, JsonPathEnd end,
                       LogBase& log) {
    return Walk(settings, end, log).from(object, path);
}

}  // namespace quarvel
