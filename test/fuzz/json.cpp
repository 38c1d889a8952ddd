#include "fuzz.h"
#include "json/Document.h"

// Seed: printf '{"a":[1,-2.5e3,true,null],"b":{"c":"d\\u00e9\\n"},"e":""}'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase&) {
    const auto rewrite = [&](std::string_view text, StringBuffer& out) {
        const bool isArray = choice & 1;
        JsonNode node(isArray ? JsonNode::Kind::array : JsonNode::Kind::object);
        DataBuffer kept(bytesOf(text));
        if (!isArray)
            parseJson(kept, node, choice & 2);
        else if (parseJsonArray(kept, node) == JsonFound::nothing)
            return false;
        _qvJsonEmitParams form;
        form.compact = choice & 4;
        return emitJson(node, form, out);
    };
    StringBuffer written, again;
    if (rewrite(textOf(input), written)) require(rewrite(written.view(), again), "What was written can be read.");
}
