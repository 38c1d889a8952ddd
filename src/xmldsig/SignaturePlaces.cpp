/*
 * Finds the places of signatures and other elements in XML text, and cuts ranges out of such text,
 * without building a tree. Each finder listens to parse events: a start tag of interest is pushed
 * with its offset and depth, and the end event of the same depth turns that entry into a range.
 * The free functions run one finder over the text once and hand back what it gathered. The ranges
 * are offsets into that very text, so after a change to it they must be found anew.
 */
#include "xmldsig/SignaturePlaces.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "xmldsig/XmlSax.h"

namespace quarvel {

namespace {

constexpr std::string_view signatureNamespace = "http://www.w3.org/2000/09/xmldsig#";

class Locator final : public XmlSax {
public:
    std::vector<SignaturePlace> found;

private:
    // Refers to its signature by index, because found may reallocate when a nested signature is
    // added while this one is still open.
    struct Open {
        size_t index;  // in found
        size_t depth;
        std::string_view prefix;
        bool isEbics;
        TextRange SignaturePlace::*child = nullptr;  // which one is open
    };

    bool startElement(const Element& element) override {
        const std::string_view name = localName(element.tag.qname), prefix = namePrefix(element.tag.qname);
        // Must come before the push below: the element is judged as a child of the signature
        // already open around it, not of itself. Only direct children count, so with a signature
        // at depth 2 a "SignedInfo" at depth 3 is noted and one at depth 5 is not.
        if (!m_open.empty() && element.depth == m_open.back().depth + 1) noteChild(element, name, prefix);
        if ((name == "Signature" || name == "AuthSignature") && !element.tag.isEmptyElement) {
            SignaturePlace place;
            place.element.start = element.start;
            place.isXmlDsig = element.uri == signatureNamespace;
            for (const XmlTagAttribute& attribute : element.tag.attributes)
                if (attribute.name == "Id") place.id = attribute.value;
            // The index is taken before the place is added, so it is that of the new entry. Adding
            // at the start tag puts an outer signature before those inside it.
            m_open.push_back({found.size(), element.depth, prefix, name == "AuthSignature"});
            found.push_back(std::move(place));
        }
        return true;
    }

    void noteChild(const Element& element, std::string_view name, std::string_view prefix) {
        Open& open = m_open.back();
        // A child may be unprefixed or share its signature's prefix. Under "ds:Signature",
        // "x:SignedInfo" is passed over; under "AuthSignature" any prefix will do, so
        // "ds:SignedInfo" counts there.
        if (!prefix.empty() && prefix != open.prefix && !open.isEbics) return;
        static constexpr std::pair<std::string_view, TextRange SignaturePlace::*> children[] = {
            {"SignedInfo", &SignaturePlace::signedInfo},
            {"SignatureValue", &SignaturePlace::signatureValue},
            {"KeyInfo", &SignaturePlace::keyInfo},
            {"Object", &SignaturePlace::object}};
        for (const auto& [known, child] : children) {
            TextRange& range = found[open.index].*child;
            // A start of 0 can mean "not found yet", since a child begins after its parent's tag
            // and never at offset 0. A second child of the same name therefore leaves the first in
            // place.
            if (name != known || range.start != 0) continue;
            range.start = element.start;
            if (element.tag.isEmptyElement)
                range.size = element.tagEnd - element.start;
            else
                open.child = child;
        }
    }

    bool endElement(const End& end) override {
        if (m_open.empty()) return true;
        Open& open = m_open.back();
        SignaturePlace& place = found[open.index];
        // Only a child that noteChild left open is closed here; clearing the pointer keeps a later
        // sibling's end from stretching the range. A child that starts at 40 and ends at 100 gets
        // size 60.
        if (end.depth == open.depth + 1 && open.child) {
            TextRange& range = place.*std::exchange(open.child, nullptr);
            range.size = end.end - range.start;
        } else if (end.depth == open.depth) {
            place.element.size = end.end - place.element.start;
            m_open.pop_back();
        }
        return true;
    }

    std::vector<Open> m_open;
};

class RemovalFinder final : public XmlSax {
public:
    explicit RemovalFinder(const XmlRemoval& removal) : m_removal(removal) {}

    // To be called once, after the parse. The UBL range waits until now because a later element
    // can still replace it, and it has to be sorted in among the others.
    std::vector<TextRange> take() {
        if (m_ublSignatures) found.push_back(*m_ublSignatures);
        std::ranges::sort(found, {}, &TextRange::start);
        return std::move(found);
    }

private:
    bool startElement(const Element& element) override {
        // Inside an element that is being removed nothing is looked at: it goes with its parent,
        // and a "UBLExtensions" there does not count as the first.
        if (m_removed) return true;
        const std::string_view name = localName(element.tag.qname);
        if (name == "UBLDocumentSignatures" && m_removal.ublSignatures && !element.tag.isEmptyElement)
            m_openUbl.push_back({element.start, element.depth});
        // The flag for extensions is set only when the option is on and the name fits, so the
        // first such element is removed and later ones stay.
        const bool isRemoved =
            (m_removal.signatures && name == "Signature" && element.uri == signatureNamespace) ||
            (m_removal.ublExtensions && name == "UBLExtensions" && !std::exchange(m_hasExtensions, true)) ||
            (m_removal.nextActorParts && isForNextActor(element));
        if (!isRemoved) return true;
        if (element.tag.isEmptyElement)
            found.push_back({element.start, element.tagEnd - element.start});
        else
            m_removed = {element.start, element.depth};
        return true;
    }

    static bool isForNextActor(const Element& element) {
        return std::ranges::any_of(element.tag.attributes, [&](const XmlTagAttribute& attribute) {
            const std::string_view prefix = namePrefix(attribute.name);
            // An unprefixed attribute is in no namespace, hence the demand for a prefix before its
            // namespace is compared.
            return localName(attribute.name) == "actor" && !prefix.empty() &&
                   element.namespaces.find(prefix).uri() == "http://schemas.xmlsoap.org/soap/envelope/" &&
                   (attribute.value == "urn:oasis:names:tc:ebxml-msg:actor:nextMSH" ||
                    attribute.value == "http://schemas.xmlsoap.org/soap/actor/next");
        });
    }

    bool endElement(const End& end) override {
        if (!m_openUbl.empty() && m_openUbl.back().depth == end.depth) {
            const TextRange range{m_openUbl.back().start, end.end - m_openUbl.back().start};
            m_openUbl.pop_back();
            const bool isAround = range.start < m_removal.place && m_removal.place < range.end();
            // Until an element around the place has closed, the first one to close is kept. With
            // place 500, a range 100 to 200 is taken first and then replaced by 400 to 900. Inner
            // elements close before outer ones, so one from 50 to 950 changes nothing any more.
            if (!m_isAround && (isAround || !m_ublSignatures)) m_ublSignatures = range;
            m_isAround |= isAround;
        }
        if (m_removed && m_removed->depth == end.depth) {
            found.push_back({m_removed->start, end.end - m_removed->start});
            m_removed.reset();
        }
        return true;
    }

    struct Open {
        size_t start, depth;
    };
    const XmlRemoval m_removal;
    std::vector<TextRange> found;
    std::optional<Open> m_removed;
    std::vector<Open> m_openUbl;
    std::optional<TextRange> m_ublSignatures;
    bool m_isAround = false, m_hasExtensions = false;
};

class AroundFinder final : public XmlSax {
public:
    AroundFinder(std::string_view text, std::string_view tagStart, size_t place)
        : m_text(text), m_tagStart(tagStart), m_place(place) {}

    TextRange found;

private:
    bool startElement(const Element& element) override {
        // Compares the text as written, prefix included, and only its beginning: a tagStart of
        // "<ds:Sign" also fits "<ds:SignedInfo". Elements that start at the place or after it
        // cannot be around it.
        if (element.start < m_place && !element.tag.isEmptyElement &&
            m_text.substr(element.start).starts_with(m_tagStart))
            m_open.emplace_back(element.start, element.depth);
        // False once the place is passed and no candidate is open, as nothing that begins later
        // can surround it.
        return element.start < m_place || !m_open.empty();
    }

    bool endElement(const End& end) override {
        if (m_open.empty() || m_open.back().second != end.depth) return true;
        const size_t start = m_open.back().first;
        m_open.pop_back();
        // A candidate that ended before the place is dropped. Since inner elements close first,
        // the first to end beyond the place is the innermost.
        if (end.end <= m_place) return true;
        found = {start, end.end - start};
        return false;
    }

    const std::string_view m_text, m_tagStart;
    const size_t m_place;
    std::vector<std::pair<size_t, size_t>> m_open;  // start and depth
};

}  // namespace

TextRange findAround(std::string_view text, std::string_view tagStart, size_t place, LogBase& log) {
    AroundFinder finder(text, tagStart, place);
    finder.saxParse(text, log);
    return finder.found;
}

std::vector<SignaturePlace> locateSignatures(std::string_view text, LogBase& log) {
    Locator locator;
    locator.saxParse(text, log);
    // An element whose end was not seen still has size 0 and is dropped here, as is one without
    // SignedInfo or SignatureValue. KeyInfo and Object may be empty, so callers have to check
    // those two.
    std::erase_if(locator.found, [](const SignaturePlace& place) {
        return place.element.isEmpty() || place.signedInfo.isEmpty() || place.signatureValue.isEmpty();
    });
    return std::move(locator.found);
}

std::vector<TextRange> findRemoved(std::string_view text, const XmlRemoval& removal, LogBase& log) {
    if (!removal.isAny()) return {};
    RemovalFinder finder(removal);
    finder.saxParse(text, log);
    return finder.take();
}

// Cutting 2 to 5, 3 to 4 and 6 to 8 from "abcdefghij" adds "ab", skips the second range, adds "f"
// and then "ij", which makes "abfij". Where ranges overlap in part, only the position moves on. An
// empty range removes nothing. Each range must end within the text, or the last substr throws.
std::string cutOut(std::string_view text, std::vector<TextRange> ranges) {
    std::ranges::sort(ranges, {}, &TextRange::start);
    std::string out;
    out.reserve(text.size());
    size_t at = 0;
    for (const TextRange& range : ranges) {
        if (range.end() <= at) continue;  // in one that is cut already
        if (range.start > at) out += text.substr(at, range.start - at);
        at = range.end();
    }
    return out += text.substr(at);
}

}  // namespace quarvel
