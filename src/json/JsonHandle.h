#pragma once

#include "core/MethodFrame.h"
#include "json/Document.h"

namespace quarvel {

// What JsonObject and JsonArray share: a handle on one object or array of a document, which other handles may
// share. A handle outlives its node: once that is removed, the handle finds nothing.
class _clsJsonMixin {
public:
    // Holds the document's lock, under which the node stays where it is.
    class Access {
    public:
        explicit Access(const _clsJsonMixin& handle)
            : m_document(handle.m_document),
              m_lock(m_document.get()),
              m_node(handle.m_anchor ? handle.m_anchor->node : nullptr) {}
        ~Access() {
            if (m_document) m_document->heapSize.update();
        }
        Access(const Access&) = delete;
        Access& operator=(const Access&) = delete;
        JsonNode* node() const { return m_node; }
        JsonNode* operator->() const { return m_node; }
        explicit operator bool() const { return m_node; }
        _qvJsonDoc& document() const { return *m_document; }
        bool hasDocument() const { return bool(m_document); }

    private:
        Ref<_qvJsonDoc> m_document;
        CritSecExitor m_lock;
        JsonNode* m_node;
    };

    // Makes this a handle on a node, an object or an array, of a document.
    void attach(Ref<_qvJsonDoc> document, JsonNode& node) {
        m_anchor = _qvJsonDoc::anchorOf(node);
        m_document = std::move(document);
    }

    // A copy of the members or elements here; a handle on nothing has none.
    bool copyTo(JsonNode& out) const;
    size_t documentSize() const {
        const Access access(*this);
        if (!access.hasDocument()) return 0;
        access.document().heapSize.update();
        return access.document().heapSize.tellTo(this);
    }

protected:
    ~_clsJsonMixin() { release(); }
    void release() {
        CritSecExitor lock(m_document.get());
        if (m_document) m_document->heapSize.forget(this);
        m_anchor = nullptr;
    }
    bool isAttached() const { return Access(*this).node(); }
    bool wasNeverAttached() const { return !m_document; }

    Ref<_qvJsonDoc> m_document;
    Ref<JsonAnchor> m_anchor;
};

// A copy that belongs to no document yet; false when the original is nested too deeply.
bool copyJson(const JsonNode& from, JsonNode& to, int depth = 0);

// A caller's text for a number. It is stored as it is, unless it would bring other values with it: then it fails.
bool readJsonNumber(TextView text, JsonNode& out, LogBase& log);
// Numbers and literals, and strings from plain text.
JsonNode jsonWord(TextView text);
JsonNode jsonString(TextView text);
inline JsonNode jsonBool(bool value) { return jsonWord(value ? "true" : "false"); }

}  // namespace quarvel
