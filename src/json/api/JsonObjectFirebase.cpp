#include <algorithm>

#include "json/api/JsonObject.h"

// Keeps a copy of a Firebase database by the events that its server sends.

namespace quarvel {

namespace {

// Firebase parts its paths with slashes.
class SlashPaths {
public:
    explicit SlashPaths(JsonPathSettings& path) : m_path(path), m_before(path.delimiter) { path.delimiter = '/'; }
    ~SlashPaths() { m_path.delimiter = m_before; }

private:
    JsonPathSettings& m_path;
    char m_before;
};

std::string trimmed(TextView text) {
    StringBuffer copied(text);
    copied.trim();
    return std::string(copied.view());
}

bool isRoot(const std::string& path) { return path.empty() || path == "/"; }

// An index and a date, 007 and 2026-01-05, are made of digits, and are none.
bool isPlainNumber(std::string_view text) {
    if (text.starts_with('-')) text.remove_prefix(1);
    auto digits = [&] {
        size_t count = std::min(text.find_first_not_of("0123456789"), text.size());
        text.remove_prefix(count);
        return count;
    };
    bool zero = text.starts_with('0');
    size_t whole = digits();
    if (!whole || (zero && whole > 1)) return false;
    if (text.empty()) return true;
    if (text[0] != '.') return false;
    text.remove_prefix(1);
    return digits() && text.empty();
}

// A number of an event may be 1.5e-9 too.
bool isNumber(std::string_view text) {
    const size_t mark = text.find_first_of("eE");
    if (mark == text.npos) return isPlainNumber(text);
    std::string_view exponent = text.substr(mark + 1);
    if (exponent.starts_with('-') || exponent.starts_with('+')) exponent.remove_prefix(1);
    return isPlainNumber(text.substr(0, mark)) && !exponent.empty() &&
           exponent.find_first_not_of("0123456789") == exponent.npos;
}

JsonNode parsed(std::string_view text, JsonNode::Kind kind) {
    JsonNode node(kind);
    DataBuffer data;
    data.appendStr(text);
    if (kind == JsonNode::Kind::object)
        parseJson(data, node, false);
    else
        parseJsonArray(data, node);
    return node;
}

JsonNode valueFor(TextView given, JsonType type) {
    const std::string text = trimmed(given);
    const bool isWord =
        text == "true" || text == "false" || (type == JsonType::number ? isNumber(text) : isPlainNumber(text));
    if (type == JsonType::string && !isWord) return jsonString(given);
    if (text.starts_with('{')) return parsed(text, JsonNode::Kind::object);
    if (type == JsonType::array) return parsed(text, JsonNode::Kind::array);
    if (text.starts_with('"')) {
        size_t end = text.rfind('"');
        if (!end) return jsonString(text);
        JsonNode node;
        node.setScalar(JsonText::copy(rawJsonName(std::string_view(text).substr(1, end - 1))), true);
        return node;
    }
    return isWord ? jsonWord(text) : jsonString(text);
}

}  // namespace

bool ClsJsonObject::firebasePut(TextView path, TextView dataText, JsonType type, LogBase& log) {
    LogContextExitor context(log, "firebasePut");
    if (log.isVerbose()) {
        log.LogData("path", path);
        log.LogData("dataType", jsonTypeName(int(type)));
    }
    checkCreateDoc();
    const std::string where = trimmed(path), text = trimmed(dataText);
    if (isRoot(where)) {
        if (log.isVerbose()) log.LogInfo("Simple load...");
        return loadJson(dataText, log);
    }
    Access object(*this);
    if (!object) return false;
    if (type == JsonType::none && text == "null") type = JsonType::null;
    const bool removes = type == JsonType::null;
    JsonNode* found =
        walkJsonPath(*object.node(), path, m_path, removes ? JsonPathEnd::remove : JsonPathEnd::makeString, log);
    if (!found) {
        if (!removes) log.LogError("Failed to navigate to path.");
        return removes;
    }
    if (found->isObject() && where.ends_with(']')) {
        log.LogError("Path did not end at a JSON value (6)");
        return false;
    }
    found->setValue(removes ? jsonWord("null") : valueFor(dataText, type));
    return true;
}

bool ClsJsonObject::firebasePatch(TextView path, TextView dataText, LogBase& log) {
    LogContextExitor context(log, "firebasePatch");
    checkCreateDoc();
    const std::string text = trimmed(dataText);
    if (text.empty()) {
        log.LogError("Patch data is empty.");
        return false;
    }
    if (!text.starts_with('{')) {
        log.LogError("Expected JSON data for patch.");
        log.LogData("patchData", text);
        return false;
    }
    JsonNode patch = parsed(text, JsonNode::Kind::object);
    Access object(*this);
    if (!object) return false;
    JsonNode* target = isRoot(trimmed(path)) ? object.node()
                                             : walkJsonPath(*object.node(), path, m_path, JsonPathEnd::makeObject, log);
    if (!target || !target->isObject()) {
        log.LogError(target ? "Path did not end at a JSON object." : "Failed to navigate to path.");
        return false;
    }
    if (log.isVerbose()) log.LogDataLong("numPatchMembers", patch.size());
    for (const JsonNode& member : patch.children()) {
        if (member.kind() == JsonNode::Kind::missing) continue;
        int index = target->indexOf(member.name());
        LogContextExitor memberContext(log, "patchMember", log.isVerbose());
        if (log.isVerbose()) {
            log.LogData("patchMemberType", jsonTypeName(int(member.type())));
            log.LogData("patchMemberName", member.name());
            log.LogInfo(index < 0 ? "patch member does not yet exist, adding new member..."
                                  : "patch member already exists, replacing member...");
        }
        JsonNode copied;
        if (!copyJson(member, copied)) return false;
        if (index >= 0) {
            target->childAt(index)->setValue(std::move(copied));
        } else {
            copied.setName(JsonText::copy(member.name()));
            target->insert(-1, std::move(copied));
        }
    }
    return true;
}

bool ClsJsonObject::FirebasePut(const XString& path, const XString& value) {
    MethodFrame frame(*this, "FirebasePut", MethodFrame::brief);
    SlashPaths slashes(m_path);
    return firebasePut(prefixed(path), value, JsonType::none, frame.log());
}

bool ClsJsonObject::FirebasePatch(const XString& path, const XString& jsonData) {
    MethodFrame frame(*this, "FirebasePatch", MethodFrame::brief);
    SlashPaths slashes(m_path);
    return firebasePatch(prefixed(path), jsonData, frame.log());
}

bool ClsJsonObject::FirebaseApplyEvent(const XString& name, const XString& data) {
    MethodFrame frame(*this, "FirebaseApplyEvent", MethodFrame::brief);
    _qvLogger& log = frame.log();
    SlashPaths slashes(m_path);
    if (log.isVerbose()) {
        log.LogDataX("name", name);
        log.LogDataX("data", data);
    }
    if (name.view() == "rules_debug" || name.view() == "keep-alive") {
        log.LogInfo("Nothing to do");
        log.LogDataX("eventName", name);
        return true;
    }
    JsonNode event = parsed(data.view(), JsonNode::Kind::object);
    StringBuffer path, text;
    if (JsonNode* member = event.member("path")) member->appendText(path);
    JsonNode* content = event.member("data");
    if (!content) {
        log.LogError("No data member found in event.");
        return false;
    }
    if (!content->appendText(text)) {
        log.LogError("No data found in event.");
        return false;
    }
    if (log.isVerbose()) log.LogDataSb("path", path);
    const std::string what = trimmed(name);
    if (StringBuffer(what).equalsNoCase("put")) return frame.finish(firebasePut(path, text, content->type(), log));
    if (what == "patch") return frame.finish(firebasePatch(path, text, log));
    log.LogData("badEventName", what);
    return frame.finish(false);
}

}  // namespace quarvel
