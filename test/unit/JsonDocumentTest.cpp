#include <gtest/gtest.h>

#include "core/HashMap.h"
#include "json/Document.h"

using namespace quarvel;

namespace {

std::string reemit(std::string_view text, bool compact = true) {
    DataBuffer data;
    data.appendStr(text);
    JsonNode root(JsonNode::Kind::object);
    parseJson(data, root, false);
    _qvJsonEmitParams params;
    params.compact = compact;
    params.crlf = false;
    StringBuffer out;
    return emitJson(root, params, out) ? std::string(out.view()) : "failed";
}

}  // namespace

TEST(JsonDocument, ReadsLenientlyAndKeepsWhatWasWritten) {
    struct Case {
        const char *text, *emitted;
    } cases[] = {
        {R"({"a":1.50,"b":1e3,"c":"caf\u00e9 \"x\"","d":[1,{"e":null},[]],"f":{}})",
         R"({"a":1.50,"b":1e3,"c":"caf\u00e9 \"x\"","d":[1,{"e":null},[]],"f":{}})"},
        {"", "{}"},
        {"[1,2,3]", "{}"},
        {R"(x [{"a":1},{"b":2}])", R"({"a":1})"},
        {R"({"a":1 "b":2,,,"c":[1,,2,]} {"d":1})", R"({"a":1,"b":2,"c":[1,2]})"},
        {R"({"a":,"b":tru,"a":2})", R"({"a":,"b":tru,"a":2})"},
        {R"({"a":[1,2},"b":3})", R"({"a":[1,2],"b":3})"},
        {R"({"a":[1,{"b":"x")", R"({"a":[1,{"b":"x"}]})"},
        {R"(/*{"a":1}*/)", R"({"a":1})"},
        {R"({"a":"cut)", "failed"},
        {R"({"a":)", "failed"},
    };
    for (auto& c : cases) EXPECT_EQ(reemit(c.text), c.emitted) << c.text;
}

TEST(JsonDocument, Indents) {
    EXPECT_EQ(reemit(R"({"a":{"b":1},"c":[1,2],"d":[],"e":{}})", false),
              "{\n  \"a\": {\n    \"b\": 1\n  },\n  \"c\": [\n    1,\n    2\n  ],\n  \"d\": [\n  ],\n  \"e\": {}\n}\n");
}

TEST(JsonDocument, SubstitutesAndOmits) {
    DataBuffer data;
    data.appendStr(R"({"n":"{$i.count}","s":"Hi {$name}","x":"{$none}","y":{},"z":""})");
    JsonNode root(JsonNode::Kind::object);
    parseJson(data, root, false);
    _qvHashMap vars;
    vars.insertString("count", "42");
    vars.insertString("name", "a\"b");
    for (bool compact : {true, false}) {
        StringBuffer out;
        EXPECT_TRUE(emitJson(root, {.compact = compact, .crlf = false, .omitEmpty = true, .vars = &vars}, out));
        EXPECT_EQ(out.view(), compact ? R"({"n":42,"s":"Hi a\"b"})" : "{\n  \"n\": 42,\n  \"s\": \"Hi a\\\"b\"\n}\n");
    }
}

TEST(JsonDocument, DeepNestingHarmsNothing) {
    std::string deep = "{\"a\":" + std::string(1000000, '[');
    EXPECT_EQ(reemit(deep), "failed");
    EXPECT_EQ(reemit("{\"a\":" + std::string(1000, '[') + std::string(1000, ']') + "}").size(), 2006u);
}
