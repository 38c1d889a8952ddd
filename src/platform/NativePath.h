#pragma once

#include <string>
#include <string_view>

namespace quarvel::platform {

// A path as the system takes it. Callers may separate names with '\' or '/', but what is there with a '\' in its name,
// a file or a directory on the way, is meant by that name. "NUL" is the device that swallows everything. A text that
// holds a zero byte names nothing, where a C string would name its first part.
class Path {
public:
    Path(std::string_view text);
    Path(const std::string& text) : Path(std::string_view(text)) {}
    Path(const char* text) : Path(std::string_view(text)) {}
    // A name as the system gave it: a '\' in it is an ordinary character.
    static Path exactly(std::string_view text);

    const char* c_str() const { return m_text.c_str(); }
    const std::string& text() const { return m_text; }
    bool isEmpty() const { return m_text.empty(); }

private:
    Path() = default;
    std::string m_text;
};

}  // namespace quarvel::platform
