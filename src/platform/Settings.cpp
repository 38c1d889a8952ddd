#include "platform/Settings.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <functional>

#include "platform/FileSystem.h"

namespace quarvel::platform {

namespace {

std::string_view trimmed(std::string_view text) {
    constexpr const char* blanks = " \t\r";
    size_t start = std::min(text.find_first_not_of(blanks), text.size());
    return text.substr(start, text.find_last_not_of(blanks) + 1 - start);
}

bool equal(std::string_view a, std::string_view b) {
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// A key without empty parts, whichever way it is separated.
std::string normalized(std::string_view key) {
    std::string out;
    for (char c : key) {
        if (c == '\\') c = '/';
        if (c != '/' || (!out.empty() && out.back() != '/')) out += c;
    }
    if (out.ends_with('/')) out.pop_back();
    return out;
}

// Calls back for each key, without a name, and for each value, until told to stop.
void walk(const std::function<bool(std::string_view key, std::string_view name, std::string_view value)>& goesOn) {
    std::ifstream file(settingsFolder() + "/settings");
    std::string key;
    for (std::string line; std::getline(file, line);) {
        std::string_view text = trimmed(line);
        if (text.empty() || text[0] == '#' || text[0] == ';') continue;
        size_t equals = text.find('=');
        if (text.front() == '[' && text.back() == ']') {
            key = normalized(text.substr(1, text.size() - 2));
            if (!goesOn(key, {}, {})) return;
        } else if (equals != text.npos) {
            if (!goesOn(key, trimmed(text.substr(0, equals)), trimmed(text.substr(equals + 1)))) return;
        }
    }
}

}  // namespace

std::string environmentVariable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

std::string settingsFolder() {
    const char* folder = std::getenv("XDG_CONFIG_HOME");
    return (folder && *folder ? folder : homeDirectory() + "/.config") + "/quarvel";
}

std::optional<std::string> readSetting(std::string_view key, std::string_view name) {
    std::optional<std::string> found;
    std::string wanted = normalized(key);
    walk([&](std::string_view at, std::string_view here, std::string_view value) {
        if (!here.empty() && equal(at, wanted) && equal(here, name)) found = value;
        return !found;
    });
    return found;
}

std::vector<std::string> settingKeysBelow(std::string_view key) {
    std::vector<std::string> names;
    std::string above = normalized(key) + '/';
    walk([&](std::string_view at, std::string_view, std::string_view) {
        if (at.size() <= above.size() || !equal(at.substr(0, above.size()), above)) return true;
        std::string_view name = at.substr(above.size());
        name = name.substr(0, name.find('/'));
        if (std::none_of(names.begin(), names.end(), [&](const std::string& known) { return equal(known, name); }))
            names.emplace_back(name);
        return true;
    });
    return names;
}

}  // namespace quarvel::platform
