#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quarvel {

class Digest;

// A message as DKIM and DomainKeys see it: header fields and a body, where they stand. Nothing is decoded.
class DkimMessage {
public:
    // False for a message whose header does not end.
    bool parse(std::string_view message);

    struct Field {
        std::string_view name;   // as written
        std::string_view whole;  // with its line end
        std::string_view value() const { return whole.substr(whole.find(':') + 1); }
    };
    const std::vector<Field>& fields() const { return m_fields; }
    std::string_view body() const { return m_body; }
    // Whether all programs find the same fields and the same body. Where a header has a line that is no field, an empty
    // line of another kind, a lone CR or a zero byte, some see other fields behind it, or the body begin there.
    bool isUnambiguous() const { return m_isUnambiguous; }

    std::vector<const Field*> named(std::string_view name) const;  // from the top

private:
    std::vector<Field> m_fields;
    std::string_view m_body;
    bool m_isUnambiguous = true;
};

// The value of a tag in a list like "v=1; a=rsa-sha256".
std::optional<std::string_view> dkimTag(std::string_view list, std::string_view tag);
// Names separated by ":"
std::vector<std::string> splitFieldNames(std::string_view list);

// Canonical forms
std::string relaxedField(std::string_view field);  // with its line end
// Digests a body as DKIM has it, up to a limit, and gives the number of bytes.
enum class DkimBody { simple, relaxed };
uint64_t digestBody(std::string_view body, DkimBody form, uint64_t limit, Digest& digest);
// DomainKeys: a body of which at least one line is not empty, with the line end in front of it.
enum class DomainKeyForm { simple, nofws };
void digestDomainKeyBody(std::string_view body, DomainKeyForm form, Digest& digest);
std::string domainKeyField(std::string_view field, DomainKeyForm form);

}  // namespace quarvel
