#include "frame/Description.h"

#include <algorithm>

namespace quarvel::frame {

std::string describe(std::span<const ClassBinding* const> classes) {
    constexpr const char* kinds[] = {"none",   "boolean", "integer", "integer", "integer",
                                     "number", "text",    "bytes",   "date",    "object"};
    auto nameOf = [&](const Param& param) -> std::string {
        if (param.kind != Kind::object) return kinds[size_t(param.kind)];
        auto binding = std::ranges::find(classes, param.cls, &ClassBinding::key);
        return std::string((*binding)->name) + (param.optional ? "?" : "");
    };
    std::string text;
    for (auto* binding : classes) {
        if (binding->flags & forTests) continue;
        text += std::string(binding->name) + " " + std::to_string(binding->flags) + "\n";
        for (auto& member : std::span(binding->members, binding->memberCount)) {
            text += "  " + std::string(member.name) + " " + std::to_string(member.flags) + " " + nameOf(member.result);
            for (auto& param : std::span(member.params, member.paramCount)) text += " " + nameOf(param);
            text += "\n";
        }
    }
    return text;
}

}  // namespace quarvel::frame
