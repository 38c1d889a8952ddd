#include "json/JsonHandle.h"

#include "core/LogBase.h"

namespace quarvel {

bool copyJson(const JsonNode& from, JsonNode& to, int depth) {
    if (depth >= maxJsonDepth) return false;
    if (!from.container()) {
        if (from.kind() == JsonNode::Kind::string) {
            StringBuffer text;
            from.appendText(text);
            to.setScalar(escapedJsonText(text), true);
        } else {
            to.setScalar(JsonText::copy(from.raw()), false);
        }
        return true;
    }
    to.setContainer(from.kind());
    for (const JsonNode& child : from.children()) {
        if (child.kind() == JsonNode::Kind::missing) continue;
        JsonNode copied;
        copied.setName(JsonText::copy(child.name()));
        if (!copyJson(child, copied, depth + 1)) return false;
        to.insert(-1, std::move(copied));
    }
    return true;
}

bool _clsJsonMixin::copyTo(JsonNode& out) const {
    Access from(*this);
    return !from || copyJson(*from.node(), out);
}

bool readJsonNumber(TextView text, JsonNode& out, LogBase& log) {
    if (isPlainJsonWord(text) && text.view().find_first_not_of(" \t\r\n") != std::string_view::npos) {
        out.setScalar(JsonText::copy(text), false);
        return true;
    }
    log.LogError("The text is not a number.");
    log.LogData("number", text);
    return false;
}

JsonNode jsonWord(TextView text) {
    JsonNode node;
    node.setScalar(JsonText::copy(text), false);
    return node;
}

JsonNode jsonString(TextView text) {
    JsonNode node;
    node.setScalar(escapedJsonText(text), true);
    return node;
}

}  // namespace quarvel
