#include "json/Document.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace quarvel {

const char* jsonTypeName(int code) {
    static constexpr const char* names[] = {"unknown", "string", "number", "object", "array", "bool", "null"};
    return code >= 1 && code <= 6 ? names[code] : names[0];
}

JsonText JsonText::copy(std::string_view text) {
    if (text.size() > UINT32_MAX) throw std::bad_alloc();
    JsonText copied;
    if (text.empty()) return copied;
    char* data = new char[text.size()];
    HeapTally::take(text.size());
    std::memcpy(data, text.data(), text.size());
    copied.m_data = data;
    copied.m_size = uint32_t(text.size());
    copied.m_owned = true;
    return copied;
}

JsonNode::JsonNode(Kind kind) : m_kind(kind) {
    if (kind == Kind::object || kind == Kind::array) m_container = std::make_unique<JsonContainer>();
}

JsonNode::JsonNode(JsonNode&& other) noexcept
    : m_name(std::move(other.m_name)),
      m_text(std::move(other.m_text)),
      m_container(std::move(other.m_container)),
      m_kind(std::exchange(other.m_kind, Kind::missing)) {
    if (m_container && m_container->anchor) m_container->anchor->node = this;
}

JsonNode& JsonNode::operator=(JsonNode&& other) noexcept {
    if (this == &other) return *this;
    clear();
    m_name = std::move(other.m_name);
    m_text = std::move(other.m_text);
    m_container = std::move(other.m_container);
    m_kind = std::exchange(other.m_kind, Kind::missing);
    if (m_container && m_container->anchor) m_container->anchor->node = this;
    return *this;
}

// Containers are taken out of their parents before those go, so that no depth can exhaust the stack.
void JsonNode::clear() {
    m_text = {};
    m_kind = Kind::missing;
    if (!m_container) return;
    std::vector<std::unique_ptr<JsonContainer>> doomed;
    auto container = std::move(m_container);
    while (container) {
        for (JsonNode& child : container->children)
            if (child.m_container) doomed.push_back(std::move(child.m_container));
        container.reset();
        if (doomed.empty()) break;
        container = std::move(doomed.back());
        doomed.pop_back();
    }
}

void JsonNode::clearChildren() {
    for (JsonNode& child : children()) child.clear();
    m_container->children.clear();
    m_container->dropText();
    m_container->wasFilled = true;
}

JsonType JsonNode::type() const {
    switch (m_kind) {
        case Kind::missing:
            return JsonType::none;
        case Kind::string:
            return JsonType::string;
        case Kind::object:
            return JsonType::object;
        case Kind::array:
            return JsonType::array;
        case Kind::word:
            break;
    }
    std::string_view word = raw();
    return word == "true" || word == "false" ? JsonType::boolean : word == "null" ? JsonType::null : JsonType::number;
}

void JsonNode::setScalar(JsonText text, bool quoted) {
    clear();
    m_text = std::move(text);
    m_kind = quoted ? Kind::string : Kind::word;
}

void JsonNode::setContainer(Kind kind) {
    clear();
    m_kind = kind;
    m_container = std::make_unique<JsonContainer>();
}

bool JsonNode::appendText(StringBuffer& out) const {
    if (m_container) return emitJson(*this, {}, out);
    if (m_kind == Kind::missing) return false;
    return m_kind == Kind::string ? StringBuffer::appendJsonUnescaped(raw(), out) : out.append(raw());
}

JsonNode& JsonNodes::insert(size_t index, JsonNode node) {
    const size_t count = size();
    if (index >= count / 2) return *m_slots.insert(m_slots.begin() + ptrdiff_t(m_first + index), std::move(node));
    if (m_first == 0) {  // as much room as there is already, so that it is seldom made
        decltype(m_slots) wider;
        wider.reserve(2 * count + 1);
        wider.resize(count);
        std::move(m_slots.begin(), m_slots.end(), std::back_inserter(wider));
        m_slots.swap(wider);
        m_first = count;
    }
    std::move(begin(), begin() + index, begin() - 1);
    --m_first;
    return (*this)[index] = std::move(node);
}

void JsonNodes::erase(size_t index) {
    if (index >= size() / 2) {
        m_slots.erase(m_slots.begin() + ptrdiff_t(m_first + index));
        return;
    }
    std::move_backward(begin(), begin() + index, begin() + index + 1);
    *begin() = JsonNode();
    if (++m_first <= m_slots.size() / 2) return;
    m_slots.erase(m_slots.begin(), m_slots.begin() + ptrdiff_t(m_first));
    m_first = 0;
}

void JsonNode::forgetNames() {
    m_container->names.reset();
    m_container->numCompared = 0;
}

JsonNodes& JsonNode::children() {
    forgetNames();
    return m_container->children;
}
const JsonNodes& JsonNode::children() const { return m_container->children; }

JsonNode* JsonNode::childAt(int index) {
    return index >= 0 && index < size() ? &m_container->children[size_t(index)] : nullptr;
}

static bool hasEscapes(std::string_view name) { return name.find('\\') != name.npos; }

static std::string decodedName(std::string_view raw) {
    StringBuffer name;
    StringBuffer::appendJsonUnescaped(raw, name);
    return std::string(name.view());
}

void JsonNames::update(const JsonNodes& members) {
    for (; m_covered < members.size(); ++m_covered) {
        const std::string_view name = members[m_covered].name();
        const Place place{name.data(), m_covered + m_removedInFront + m_removedInside};
        const bool isNew = m_places.emplace(name, place).second &&
                           (!hasEscapes(name) || m_decoded.emplace(decodedName(name), place).second);
        if (!isNew) m_twins.insert(decodedName(name));
    }
}

int JsonNames::find(const Place& place, const JsonNodes& members) const {
    const size_t highest = place.number - m_removedInFront;
    for (size_t i = std::min(highest, members.size() - 1); i + m_removedInside + 1 > highest; --i) {
        if (members[i].name().data() == place.name) return int(i);
        if (i == 0) break;
    }
    return -1;
}

int JsonNames::indexOf(std::string_view rawName, const JsonNodes& members) const {
    if (auto found = m_places.find(rawName); found != m_places.end()) return find(found->second, members);
    if (m_decoded.empty() && !hasEscapes(rawName)) return -1;
    const std::string wanted = decodedName(rawName);
    if (auto found = m_decoded.find(wanted); found != m_decoded.end()) return find(found->second, members);
    if (hasEscapes(wanted)) return -1;
    auto found = m_places.find(wanted);
    return found == m_places.end() ? -1 : find(found->second, members);
}

bool JsonNames::drop(size_t index, const JsonNodes& members) {
    if (index >= m_covered) return true;
    const std::string_view name = members[index].name();
    if (!m_twins.empty() && m_twins.contains(decodedName(name))) return false;
    m_places.erase(name);
    if (hasEscapes(name)) m_decoded.erase(decodedName(name));
    --m_covered;
    if (index == 0)
        ++m_removedInFront;
    else if (index < m_covered)
        ++m_removedInside;
    // Beyond this, looking around costs more than new numbers.
    return m_removedInside * m_removedInside <= 64 * m_covered + 4096;
}

int JsonNode::indexOf(std::string_view rawName) const {
    if (!m_container) return -1;
    JsonContainer& here = *m_container;
    const JsonNodes& all = here.children;
    if (here.names) {
        here.names->update(all);
        return here.names->indexOf(rawName, all);
    }
    auto found = std::find_if(all.begin(), all.end(), [&](const JsonNode& child) { return child.name() == rawName; });
    constexpr size_t fewNames = 64;
    here.numCompared += size_t(found - all.begin());
    if (all.size() > fewNames && here.numCompared > 8 * all.size()) here.names = std::make_unique<JsonNames>();
    auto isEscaped = [](const JsonNode& child) { return hasEscapes(child.name()); };
    if (found == all.end() && (hasEscapes(rawName) || std::any_of(all.begin(), all.end(), isEscaped))) {
        const std::string wanted = decodedName(rawName);
        found = std::find_if(all.begin(), all.end(),
                             [&](const JsonNode& child) { return decodedName(child.name()) == wanted; });
    }
    return found == all.end() ? -1 : int(found - all.begin());
}

int JsonNode::indexOfGiven(TextView name) const {
    const int index = indexOf(rawJsonName(name));
    if (index >= 0 || !hasEscapes(name)) return index;
    StringBuffer escaped;
    escaped.appendJsonEscaped(name);
    return indexOf(escaped.view());
}

JsonNode& JsonNode::insert(int index, JsonNode child) {
    auto& all = m_container->children;
    m_container->wasFilled = true;
    if (index < 0 || index >= size()) return all.insert(all.size(), std::move(child));
    forgetNames();
    return all.insert(size_t(index), std::move(child));
}

bool JsonNode::removeAt(int index) {
    if (!childAt(index)) return false;
    JsonContainer& here = *m_container;
    if (here.names && !here.names->drop(size_t(index), here.children)) forgetNames();
    here.children.erase(size_t(index));
    return true;
}

JsonNode* JsonNode::findObjectWithMember(std::string_view rawName, int depth) {
    if (depth > maxJsonDepth || !m_container) return nullptr;
    if (isObject() && indexOf(rawName) >= 0) return this;
    for (JsonNode& child : m_container->children)
        if (JsonNode* found = child.findObjectWithMember(rawName, depth + 1)) return found;
    return nullptr;
}

Ref<JsonAnchor> _qvJsonDoc::anchorOf(JsonNode& node) {
    Ref<JsonAnchor>& anchor = node.container()->anchor;
    if (!anchor) {
        anchor = makeRef<JsonAnchor>();
        anchor->node = &node;
    }
    return anchor;
}

bool isPlainJsonWord(std::string_view text) {
    return std::none_of(text.begin(), text.end(), [](char c) {
        return uint8_t(c) < 0x20 || std::string_view("\"\\:{}[]").find(c) != std::string_view::npos;
    });
}

JsonText escapedJsonText(TextView text) {
    StringBuffer escaped;
    escaped.appendJsonEscaped(text);
    return JsonText::copy(escaped.view());
}

static bool beginsEscape(std::string_view afterBackslash) {
    if (!afterBackslash.starts_with('u'))
        return !afterBackslash.empty() &&
               std::string_view("\"\\/bfnrt").find(afterBackslash[0]) != std::string_view::npos;
    return afterBackslash.find_first_not_of("0123456789abcdefABCDEF", 1) > 4 && afterBackslash.size() > 4;
}

std::string rawJsonName(TextView name) {
    std::string_view text = name;
    std::string raw;
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        if (c == '\\' && beginsEscape(text.substr(i + 1))) {
            raw.append({c, text[++i]});
        } else if (c == '\\' || c == '"' || uint8_t(c) < 0x20) {
            StringBuffer escaped;
            escaped.appendJsonEscaped({&c, 1});
            raw.append(escaped.view());
        } else {
            raw += c;
        }
    }
    return raw;
}

}  // namespace quarvel
