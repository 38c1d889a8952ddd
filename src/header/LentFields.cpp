/*
 * Replaces header fields for a time and puts back what they held. lend records the value it
 * replaced and the value the header then returns; takeBack restores or removes a field while it
 * still holds the lent value.
 */
#include "header/LentFields.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "core/LogBase.h"

namespace quarvel {

static std::optional<StringBuffer> valueOf(const MimeHeader& header, TextView name) {
    StringBuffer value;
    return header.getMimeFieldUtf8(name, value) ? std::optional(std::move(value)) : std::nullopt;
}

void LentFields::lend(MimeHeader& header, TextView name, TextView value) {
    LogNull log;
    std::optional<StringBuffer> before = valueOf(header, name);
    const auto former =
        std::ranges::find_if(m_fields, [&](auto& field) { return equalIgnoringCase(field.name, name); });
    if (former != m_fields.end()) {
        // Lend A over X, then B: before stays X, unless A was changed in between.
        if (before && before->equals(former->value)) before = std::move(former->before);
        m_fields.erase(former);
    }
    header.replaceMimeFieldUtf8(name, value, log);
    // Read back, since the header may store the text altered and takeBack compares stored values.
    m_fields.push_back({std::string(name.view()), valueOf(header, name).value_or(StringBuffer()), std::move(before)});
}

void LentFields::takeBack(MimeHeader& header) {
    LogNull log;
    for (const Field& field : std::exchange(m_fields, {})) {
        const std::optional<StringBuffer> now = valueOf(header, field.name);
        if (!now || !now->equals(field.value)) continue;
        if (field.before)
            header.replaceMimeFieldUtf8(field.name, *field.before, log);
        else
            header.removeMimeField(field.name, true);
    }
}

}  // namespace quarvel
