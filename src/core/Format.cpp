#include "core/Format.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Numbers.h"

namespace quarvel {

namespace {

constexpr std::string_view blanks = " \t\r\n";

// What follows a "%": a width, when there is one, and the conversion character.
struct Specification {
    size_t width = std::string_view::npos;
    bool zeroFill = false;
    char conversion = 0;

    explicit Specification(std::string_view& format) {
        std::string_view rest = format;
        if (!rest.empty() && isDigit(rest[0])) {
            size_t digits;
            zeroFill = rest[0] == '0';
            width = parseDecimalUIntEx(rest, digits);
            rest.remove_prefix(digits);
        }
        if (rest.empty()) return;
        conversion = rest[0];
        if (std::string_view("sdubwxXo").find(conversion) != rest.npos) format = rest.substr(1);
    }
    bool hasWidth() const { return width != std::string_view::npos; }
};

}  // namespace

bool FormatValue::write(char conversion, StringBuffer& out) const {
    switch (conversion) {
        case 's':
            return !m_isNumber && out.append(m_text);
        case 'd':
            return m_isNumber && out.appendInt64(m_number);
        case 'u':
        case 'b':
        case 'w':
            return m_isNumber && out.appendUInt64(uint64_t(m_number));
        case 'x':
        case 'X':
            return m_isNumber && out.appendHex(uint32_t(m_number), conversion == 'x', 0);
        default:
            return false;
    }
}

void formatValues(StringBuffer& out, TextView format, std::initializer_list<FormatValue> values) {
    std::string_view rest = format;
    auto value = values.begin();
    StringBuffer text;
    while (!rest.empty()) {
        size_t ordinary = std::min(rest.find('%'), rest.size());
        out.append(rest.substr(0, ordinary));
        rest.remove_prefix(std::min(ordinary + 1, rest.size()));
        if (rest.empty()) break;
        Specification spec(rest);
        if (value == values.end()) continue;
        text.weakClear();
        value->write(spec.conversion, text);
        if (spec.zeroFill && value->isNumber() && text.getSize() < spec.width && !text.isEmpty())
            out.appendCharN('0', std::min<size_t>(spec.width, 1000) - text.getSize());
        out.append(text.view().substr(0, spec.width));
        ++value;
    }
}

int scanValues(TextView text, TextView format, std::initializer_list<ScanTarget> targets) {
    std::string_view from = text, rest = format;
    auto skipBlanks = [](std::string_view& view, std::string_view set) {
        view.remove_prefix(std::min(view.find_first_not_of(set), view.size()));
    };
    int stored = 0;
    auto target = targets.begin();
    while (!from.empty() && !rest.empty() && target != targets.end()) {
        char c = rest[0];
        rest.remove_prefix(1);
        if (blanks.find(c) != blanks.npos) {
            skipBlanks(from, blanks);
            continue;
        }
        if (c != '%') {
            if (from[0] != c) break;
            from.remove_prefix(1);
            continue;
        }
        Specification spec(rest);
        size_t consumed = 0;
        if (spec.conversion == 's') {
            if (!target->text()) break;
            consumed = std::min(spec.hasWidth() ? spec.width : from.find_first_of(blanks), from.size());
            target->text()->setString(from.substr(0, consumed));
        } else {
            std::string_view field = from.substr(0, spec.width);
            uint32_t value = 0;
            switch (spec.conversion) {
                case 'd':
                    value = uint32_t(parseDecimalIntEx(field, consumed));
                    break;
                case 'u':
                case 'b':
                case 'w':
                    value = parseDecimalUIntEx(field, consumed);
                    break;
                case 'x':
                case 'X':
                    value = spec.hasWidth() ? hexToUInt32N(from, spec.width, consumed) : hexToUInt32Ex(from, consumed);
                    break;
                case 'o':
                    if (!spec.hasWidth()) value = octalToUInt32Ex(from, consumed);
                    break;
                default:
                    break;
            }
            target->store(value);
        }
        if (consumed == 0) break;
        from.remove_prefix(consumed);
        ++target;
        ++stored;
    }
    return stored;
}

}  // namespace quarvel
