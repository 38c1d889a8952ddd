#include "json/ItidaJson.h"

#include "core/LogBase.h"
#include "json/Document.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

class Writer {
public:
    explicit Writer(DataBuffer& out) : m_out(out) {}

    // False for a document that is cut off or nested too deeply.
    bool object(const JsonNode& node, int depth = 0) {
        for (const JsonNode& member : node.children()) {
            XString name;
            member.appendNameDecoded(name.getUtf8SbRw());
            name.toUpperCase();
            quoted(name);
            if (!value(member, name, depth)) return false;
        }
        return true;
    }

private:
    // The name of an array stands before each of its elements again, but not before those of an array within.
    bool value(const JsonNode& node, TextView name, int depth) {
        if (depth >= maxJsonDepth || node.kind() == JsonNode::Kind::missing) return false;
        if (node.isObject()) return object(node, depth + 1);
        if (!node.isArray()) {
            StringBuffer text;
            node.appendText(text);
            text.replaceAllOccurrences("\"", "\\\"");
            return quoted(text);
        }
        for (const JsonNode& element : node.children()) {
            if (!name.empty()) quoted(name);
            if (!value(element, "", depth + 1)) return false;
        }
        return true;
    }

    bool quoted(TextView text) { return m_out.appendChar('"') && m_out.appendStr(text) && m_out.appendChar('"'); }

    DataBuffer& m_out;
};

}  // namespace

bool canonicalizeItida(const DataBuffer& json, DataBuffer& out, LogBase& log) {
    DataBuffer text;
    const int codePage = json.detectObviousCodePage();
    if (codePage > 0 && codePage != codepage::utf8) {
        log.LogInfo("Converting to utf-8...");
        log.LogDataLong("fromCodePage", codePage);
        EncodingConvert().EncConvert(codePage, codepage::utf8, json.getData(), json.getSize(), text, log);
    } else {
        text.appendDb(json);
    }
    out.clear();

    // The parser takes whatever comes, but what is signed must be a document.
    const size_t start = text.text().find_first_not_of("\xEF\xBB\xBF \t\r\n");
    if (start == std::string_view::npos || text.byteAt(start) != '{') return fail(log, "Failed to load ITIDA JSON (1)");
    JsonNode document(JsonNode::Kind::object);
    if (parseJson(text, document, false, &log) == JsonFound::cut) return fail(log, "Failed to load ITIDA JSON (1)");
    const JsonNode* top = &document;
    if (JsonNode* documents = document.member("documents")) {
        top = documents->isArray() ? documents->childAt(0) : nullptr;
        if (!top || !top->isObject()) return fail(log, "Failed to load ITIDA JSON (2)");
    }
    if (Writer(out).object(*top)) return true;
    out.clear();
    return fail(log, "Failed to load ITIDA JSON (1)");
}

}  // namespace quarvel
