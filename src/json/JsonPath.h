#pragma once

#include "json/Document.h"

namespace quarvel {

// A path names a value below an object: member names joined by a delimiter, a quoted name where it holds one,
// and indexes such as [2], or [i], [j], [k] for the numbers given here.
struct JsonPathSettings {
    char delimiter = '.';
    int i = 0, j = 0, k = 0;
};

// What is done where the path leads. All but finding make missing members and elements on the way; the last three
// make what is missing at its end too.
enum class JsonPathEnd { find, remove, makeString, makeArray, makeObject };

// The value at a path, or none with the reason in the log. Removing gives none.
JsonNode* walkJsonPath(JsonNode& object, TextView path, const JsonPathSettings& settings, JsonPathEnd end,
                       LogBase& log);

}  // namespace quarvel
