#pragma once

#include <algorithm>
#include <iterator>
#include <memory>
#include <new>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/DataBuffer.h"
#include "core/HeapTally.h"
#include "core/Ref.h"
#include "core/StringBuffer.h"
#include "core/TextHash.h"

namespace quarvel {

class LogBase;
class _qvHashMap;
class _qvJsonDoc;
struct JsonContainer;

enum class JsonType : uint8_t { none = 0, string = 1, number = 2, object = 3, array = 4, boolean = 5, null = 6 };
const char* jsonTypeName(int code);

// Names or strings in the form that stands between quotes in JSON text. They refer to the text that was parsed,
// which their container keeps, or own a copy.
class JsonText {
public:
    JsonText() = default;
    JsonText(JsonText&& other) noexcept
        : m_data(std::exchange(other.m_data, nullptr)), m_size(std::exchange(other.m_size, 0)), m_owned(other.m_owned) {
        other.m_owned = false;
    }
    JsonText& operator=(JsonText&& other) noexcept {
        std::swap(m_data, other.m_data);
        std::swap(m_size, other.m_size);
        std::swap(m_owned, other.m_owned);
        return *this;
    }
    ~JsonText() {
        if (!m_owned) return;
        HeapTally::giveBack(m_size);
        delete[] m_data;
    }

    static JsonText refer(const char* data, size_t size) {
        if (size > UINT32_MAX) throw std::bad_alloc();
        JsonText text;
        text.m_data = data;
        text.m_size = uint32_t(size);
        return text;
    }
    static JsonText copy(std::string_view text);
    std::string_view view() const { return {m_data, m_size}; }

private:
    const char* m_data = nullptr;
    uint32_t m_size = 0;
    bool m_owned = false;
};

class JsonNode;
class JsonNodes;

// One value of a document, with its name when it is a member of an object. Scalars keep their text as it was
// written: a number's digits and a string's escapes survive a load and an emit.
class JsonNode {
public:
    enum class Kind : uint8_t { missing, word, string, object, array };

    JsonNode() = default;
    explicit JsonNode(Kind kind);  // an empty string, object or array
    JsonNode(JsonNode&& other) noexcept;
    JsonNode& operator=(JsonNode&& other) noexcept;
    ~JsonNode() { clear(); }

    Kind kind() const { return m_kind; }
    bool isObject() const { return m_kind == Kind::object; }
    bool isArray() const { return m_kind == Kind::array; }
    JsonType type() const;
    int typeCode() const { return m_kind == Kind::missing ? -1 : int(type()); }  // as callers know it

    std::string_view name() const { return m_name.view(); }  // as written
    void setName(JsonText name) { m_name = std::move(name); }
    void appendNameDecoded(StringBuffer& out) const { StringBuffer::appendJsonUnescaped(name(), out); }

    // A scalar's text as written; a container has none.
    std::string_view raw() const { return m_container ? std::string_view() : m_text.view(); }
    void setScalar(JsonText text, bool quoted);
    // Takes another's value, and keeps its own name.
    void setValue(JsonNode value) {
        value.m_name = std::move(m_name);
        *this = std::move(value);
    }
    // Makes this an empty object or array. Whoever has a handle on what was here before, loses it.
    void setContainer(Kind kind);
    // A string decoded, another scalar as it is, an object or array as compact JSON.
    bool appendText(StringBuffer& out) const;

    // The members or elements of a container. Whoever renames members, or changes their order, in another way than by
    // these, says so.
    void forgetNames();
    JsonNodes& children();
    const JsonNodes& children() const;
    int size() const;
    JsonNode* childAt(int index);
    // The first member whose name is written like this, else the first that is written otherwise ("gr\\u00f6\\u00dfe")
    // and means the same; -1 without one.
    int indexOf(std::string_view rawName) const;
    JsonNode* member(std::string_view rawName) { return childAt(indexOf(rawName)); }
    // The same for a caller's name: as rawJsonName() writes it, else as plain text, whose backslashes are no escapes.
    int indexOfGiven(TextView name) const;
    // Before a valid index, else at the end. Children move when others come or go: an address doesn't last.
    JsonNode& insert(int index, JsonNode child);
    bool removeAt(int index);
    // The first object with such a member: this one before its children, and those in order.
    JsonNode* findObjectWithMember(std::string_view rawName, int depth = 0);

    // Frees what is here, whatever its depth.
    void clear();
    // Frees the members or elements alone: handles on this node keep it.
    void clearChildren();

    JsonContainer* container() const { return m_container.get(); }

private:
    friend struct JsonContainer;

    JsonText m_name;
    JsonText m_text;
    std::unique_ptr<JsonContainer> m_container;
    Kind m_kind = Kind::missing;
};

// The members of an object or the elements of an array. Inserting and removing moves the shorter side of them, so that
// both ends are cheap.
class JsonNodes {
public:
    JsonNode* begin() { return m_slots.data() + m_first; }
    JsonNode* end() { return m_slots.data() + m_slots.size(); }
    const JsonNode* begin() const { return m_slots.data() + m_first; }
    const JsonNode* end() const { return m_slots.data() + m_slots.size(); }
    size_t size() const { return m_slots.size() - m_first; }
    bool empty() const { return size() == 0; }
    JsonNode& operator[](size_t index) { return m_slots[m_first + index]; }
    const JsonNode& operator[](size_t index) const { return m_slots[m_first + index]; }

    JsonNode& insert(size_t index, JsonNode node);
    void erase(size_t index);
    template <class Matches>
    size_t eraseIf(Matches matches) {
        const size_t before = size();
        m_slots.erase(std::remove_if(m_slots.begin() + ptrdiff_t(m_first), m_slots.end(), matches), m_slots.end());
        return before - size();
    }
    template <class Iterator>
    void take(Iterator first, Iterator last) {
        m_slots.reserve(m_slots.size() + size_t(last - first));
        m_slots.insert(m_slots.end(), std::make_move_iterator(first), std::make_move_iterator(last));
    }
    void clear() {
        m_slots.clear();
        m_first = 0;
    }

private:
    std::vector<JsonNode, TallyAllocator<JsonNode>> m_slots;
    size_t m_first = 0;  // those before it are free
};

// Finds the members of a large object by their names.
class JsonNames {
public:
    // The names that came at the end since the last time
    void update(const JsonNodes& members);
    int indexOf(std::string_view rawName, const JsonNodes& members) const;
    // Before a member goes. False when all names must be collected anew.
    bool drop(size_t index, const JsonNodes& members);

private:
    // A member is where its number says, or before: as many places at most as were removed in between.
    struct Place {
        const char* name;  // which is the member's own
        size_t number;
    };
    int find(const Place& place, const JsonNodes& members) const;

    std::unordered_map<std::string_view, Place, TextHash> m_places;
    std::unordered_map<std::string, Place, TextHash> m_decoded;  // of those with escapes
    size_t m_covered = 0;
    size_t m_removedInFront = 0, m_removedInside = 0;
    // Names that came more than once, decoded: the first member is found.
    std::unordered_set<std::string, TextHash> m_twins;
};

// What a handle holds on to: it knows where its object or array is, or that it is gone.
class JsonAnchor final : public RefCountedObject {
public:
    JsonNode* node = nullptr;
};

struct JsonContainer {
    JsonNodes children;
    std::unique_ptr<JsonNames> names;  // made once looks in a large object have cost more than that
    size_t numCompared = 0;            // since the names were last forgotten
    Ref<JsonAnchor> anchor;            // made for the first handle
    std::unique_ptr<DataBuffer> text;  // what the children were parsed from
    void keepText(std::unique_ptr<DataBuffer> parsed) {
        dropText();
        text = std::move(parsed);
        HeapTally::take(text->getSize());
    }
    void dropText() {
        if (text) HeapTally::giveBack(text->getSize());
        text.reset();
    }
    bool wasFilled = false;  // an object that never had a member is written on one line
    JsonContainer() { HeapTally::take(sizeof *this); }
    ~JsonContainer() {
        HeapTally::giveBack(sizeof *this);
        dropText();
        if (anchor) anchor->node = nullptr;
    }
};

inline int JsonNode::size() const { return m_container ? int(m_container->children.size()) : 0; }

// A document that handles share, and its lock: every work on its nodes is done under it.
class _qvJsonDoc final : public RefCountedObject {
public:
    _qvJsonDoc() : m_root(JsonNode::Kind::object) {}

    JsonNode& root() { return m_root; }
    SharedHeapSize heapSize;
    static Ref<JsonAnchor> anchorOf(JsonNode& node);

private:
    JsonNode m_root;
};

enum class JsonFound { nothing, cut, whole };

// Reads JSON text into an object, whose members it replaces, or lets be when there is none. It takes whatever
// comes: only the bytes that part names and values count, and what is cut off ends where it ends. An array at
// the top gives its first object. The text is taken over. Where a text ends inside of its root, the log says.
JsonFound parseJson(DataBuffer& text, JsonNode& into, bool lowerCaseNames, LogBase* log = nullptr);
// The same for text whose top level is an array.
JsonFound parseJsonArray(DataBuffer& text, JsonNode& into, LogBase* log = nullptr);

struct _qvJsonEmitParams {
    bool compact = true;
    bool crlf = true;
    bool omitEmpty = false;            // leaves out members whose value is empty
    const _qvHashMap* vars = nullptr;  // values for the marks "{$name}" in strings
};

// Appends a node's JSON text. False when it is nested too deeply, or was cut off when it was read.
bool emitJson(const JsonNode& node, const _qvJsonEmitParams& params, StringBuffer& out);

// A name from a caller in the form that a document holds: only what cannot stand between quotes is escaped.
std::string rawJsonName(TextView name);
JsonText escapedJsonText(TextView text);
// Whether a text can stand without quotes and adds no member or nested value to the document.
bool isPlainJsonWord(std::string_view text);

// Deeper trees are kept, and freed, but not emitted, copied or searched.
inline constexpr int maxJsonDepth = 2000;

}  // namespace quarvel
