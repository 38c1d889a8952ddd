#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace quarvel {

// A text argument without a copy: a C string, a view, a std::string, a StringBuffer or an XString.
// A null C string is "none", which an operation may tell from an empty text.
class TextView {
public:
    constexpr TextView() = default;
    constexpr TextView(std::nullptr_t) {}
    constexpr TextView(const char* text) : m_data(text), m_size(text ? std::char_traits<char>::length(text) : 0) {}
    constexpr TextView(const char* text, size_t size) : m_data(text), m_size(size) {}
    constexpr TextView(std::string_view text) : m_data(text.data()), m_size(text.size()) {}
    TextView(const std::string& text) : m_data(text.data()), m_size(text.size()) {}

    constexpr bool isNone() const { return !m_data; }
    constexpr bool empty() const { return m_size == 0; }
    constexpr const char* data() const { return m_data; }
    constexpr size_t size() const { return m_size; }
    constexpr const char* begin() const { return m_data; }
    constexpr const char* end() const { return m_data + m_size; }
    constexpr std::string_view view() const { return {m_data, m_size}; }
    constexpr operator std::string_view() const { return view(); }

private:
    const char* m_data = nullptr;
    size_t m_size = 0;
};

}  // namespace quarvel
