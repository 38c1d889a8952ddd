/*
 * Works out the bytes that a signature's reference covers. The transforms are folded into one
 * plan; then signatures and other unwanted parts are cut from the text, the whole of it or the
 * element with the wanted Id is canonicalized, and base64 is decoded last. The cut text is kept
 * for later references that need the same cuts, and it has an index of elements apart from the
 * document's. Passes over the text add to one running count, and work stops when that exceeds a
 * limit that grows with the document.
 */
#include "xmldsig/ReferenceData.h"

#include <utility>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "text/ContentCoding.h"
#include "xml/Canon.h"
#include "xml/Scan.h"
#include "xmldsig/DocumentProfiles.h"
#include "xmldsig/XmlSax.h"

namespace quarvel {

namespace {

bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// What all transforms of a reference do together.
struct Plan {
    XmlCanon canon;
    XmlRemoval removal;
    bool isEnveloped = false, isBase64 = false;

    Plan(const ReferenceTransforms& reference, size_t place) {
        // Inclusive is the default that XML Signature prescribes where no transform names a
        // canonicalization.
        canon.method = XmlCanon::inclusive;
        canon.forSignature = true;
        removal.place = place;
        for (const auto& transform : reference.transforms) {
            const std::string& algorithm = transform.algorithm;
            // These flags stay set once a transform has set them, so the place of a transform in
            // the list doesn't matter for them.
            isBase64 |= contains(algorithm, "xmldsig#base64");
            isEnveloped |= contains(algorithm, "enveloped-signature");
            const CanonicalMethod method(algorithm);
            if (method.method == XmlCanon::exclusive) canon.inclusivePrefixes = splitAtBlanks(transform.prefixList);
            // Exclusive wins over the others wherever it stands in the list: exclusive followed by
            // inclusive stays exclusive. Among the inclusive ones the later replaces the earlier,
            // and transforms that are no canonicalization have method 0 and change nothing.
            if (method.method && canon.method != XmlCanon::exclusive) canon.method = method.method;
            canon.withComments = method.withComments;
            if (contains(algorithm, "REC-xpath") || contains(algorithm, "xmldsig-filter2"))
                readXPaths(transform.xpaths);
        }
    }

    // No other expressions than these are known.
    void readXPaths(const std::vector<std::string>& xpaths) {
        // The order of the tests matters: "UBLDocumentSignatures" contains "Signature" too, so the
        // general test has to come last.
        for (const std::string& xpath : xpaths) {
            if (contains(xpath, "actor:nextMSH")) {
                removal.nextActorParts = true;
            } else if (contains(xpath, "UBLDocumentSignatures")) {
                removal.ublSignatures = true;
            } else if (contains(xpath, "ancestor::ext:UBLExtensions/ext:UBLExtension")) {
                removal.ublExtensions = true;
            } else if (contains(xpath, "Signature") &&
                       (contains(xpath, "not(ancestor-or-self") || contains(xpath, "/descendant::"))) {
                removal.signatures = true;
            }
        }
    }
};

// All text of an element, also of those inside it.
class TextCollector final : public XmlSax {
public:
    StringBuffer text;
    int numChildren = 0;

private:
    bool startElement(const Element& element) override {
        numChildren += element.depth == 1;
        return true;
    }
    bool characters(size_t, std::string_view part) override { return text.append(part); }
};

void decodeContent(const StringBuffer& canonical, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "base64Transform");
    TextCollector collector;
    collector.saxParse(canonical.view(), log);
    if (collector.numChildren) {
        log.LogError("Expected 0 XML children.");
        log.LogDataLong("numChildren", collector.numChildren);
    }
    StringBuffer& content = collector.text;
    // Canonical XML writes a carriage return as "&#xD;", which is no base64, so it is turned back
    // into the character before decoding.
    content.replaceAllOccurrences("&#xD;", "\r");
    content.decodeXmlEntitiesFrom(0);
    log.LogDataInt64("base64_string_length", int64_t(content.getSize()));
    if (!ContentCoding::decodeBase64ToDb(content, out)) {
        log.LogError("base64 decoding failed.  Maybe this was not actually base64?");
        log.LogDataMax("base64_string", content, 200);
    }
    log.LogDataInt64("decodedSize", int64_t(out.getSize()));
}

}  // namespace

std::vector<std::string> splitAtBlanks(std::string_view text) {
    std::vector<std::string> words;
    // " ds  xs " gives "ds" and "xs": words start at 1 and 5, and the skip from 7 reaches the
    // size, 8, which ends the loop. Text of mere blanks gives no words. The minimum serves a last
    // word with no blank behind it.
    for (size_t at = 0; (at = skipXmlSpace(text, at)) < text.size();) {
        const size_t end = std::min(text.find_first_of(" \t\r\n", at), text.size());
        words.emplace_back(text.substr(at, end - at));
        at = end;
    }
    return words;
}

// "xml-c14n11" contains "xml-c14n", so the longer name has to be tested first.
CanonicalMethod::CanonicalMethod(std::string_view algorithm)
    : method(contains(algorithm, "xml-exc-c14n") ? XmlCanon::exclusive
             : contains(algorithm, "xml-c14n11") ? XmlCanon::inclusive11
             : contains(algorithm, "xml-c14n")   ? XmlCanon::inclusive
                                                 : 0),
      withComments(StringBuffer(algorithm).containsNoCase("WithComments")) {}

// Canonicalizes the element and drops the result, as success is all that matters. It looks at the
// uncut document and counts as reading like any other pass.
bool ReferenceData::hasOneElement(std::string_view id, LogBase& log) {
    XmlCanon canon;
    StringBuffer unused;
    return canonicalizeElement(canon, m_document, id, unused, log);
}

bool ReferenceData::hasReadMuch() const {
    // That is 32 MiB and eight times the document: for one of 1 MiB, more than 40 MiB.
    constexpr uint64_t always = 32 << 20, times = 8;
    return m_numRead > always + times * m_document.size();
}

// Anybody can write thousands of references that each want all of a document.
bool ReferenceData::mayRead(size_t size, LogBase& log) {
    // 256 MiB and 64 times the document, so 320 MiB for one of 1 MiB. The size is added before the
    // text is read, and the count never shrinks: once over the limit, all later calls fail too.
    constexpr uint64_t always = 1 << 28, times = 64;
    m_numRead += size;
    return m_numRead <= always + times * m_document.size() || fail(log, tooMany);
}

// Of EBICS: all elements that are marked, one after the other.
bool ReferenceData::canonicalizeMarked(XmlCanon& canon, std::string_view text, StringBuffer& out, LogBase& log) {
    log.LogInfo("Canonicalizeing for EBICS...");
    canon.authenticateMode = true;
    if (!mayRead(text.size(), log) || !canon.xmlCanonicalize(text, "", 0, out, log)) return false;
    LogNull quiet;
    // The first marked element must succeed, while a failure here just means that there are no
    // more, hence the quiet log. Every round goes over the full text again and is counted so; 99
    // rounds are the most.
    for (canon.authenticateIndex = 1; canon.authenticateIndex < 100; ++canon.authenticateIndex) {
        if (!mayRead(text.size(), log)) return false;
        if (!canon.xmlCanonicalize(text, "", 0, out, quiet)) break;
    }
    return true;
}

bool ReferenceData::canonicalizeWhole(XmlCanon& canon, std::string_view text, StringBuffer& out, LogBase& log) {
    return mayRead(text.size(), log) && canon.xmlCanonicalize(text, "", 0, out, log);
}

// The element with this Id, in the document or in what was cut from it last.
bool ReferenceData::canonicalizeElement(XmlCanon& canon, std::string_view text, std::string_view id, StringBuffer& out,
                                        LogBase& log) {
    // Tells the two texts apart by their address, so callers have to pass the document itself or
    // the cut text, not a copy. The signature's object doesn't come here, because it is used only
    // where there is no Id.
    Index& index = text.data() == m_document.data() ? *m_index : m_cut.index;
    std::string excerpt;
    if (index.excerpt(text, id, excerpt))
        text = excerpt;
    else if (std::exchange(index.isWanted, true) && !index.isComplete())
        canon.index = &index;
    const bool done = mayRead(text.size(), log) && canon.xmlCanonicalize(text, id, 0, out, log);
    // The canonicalizer belongs to the caller, and the pointer must not outlast this call.
    canon.index = nullptr;
    return done;
}

void removeLau(StringBuffer& canonical, LogBase& log) {
    const std::string_view text = canonical.view();
    // Not an element whose name only begins so: what stands between the two would go, too.
    const size_t start = std::min(text.find("<LAU>"), text.find("<LAU ")), end = text.find("</LAU>");
    if (start == text.npos || end == text.npos || end < start) return;
    // "</LAU>" has 6 characters. In "<a><LAU>x</LAU></a>" the start is 3 and the end 9, so "<a>"
    // and the text from 15 on, "</a>", remain.
    const std::string_view before = text.substr(0, start), behind = text.substr(end + 6);
    // Where only the part itself says so, it could hide anything.
    if (!contains(before, documentMarker::interbankMessages) && !contains(behind, documentMarker::interbankMessages))
        return;
    log.LogInfo("Adjusting XML to canonicalized by removing <LAU ... </LAU>");
    // Both parts are views into the buffer that is replaced here, so they are copied first.
    canonical.setString(std::string(before) + std::string(behind));
}

std::string_view ReferenceData::without(const XmlRemoval& removal, std::vector<TextRange> signatures, LogBase& log) {
    if (!removal.isAny() && signatures.empty()) return m_document;
    // Comparing the number of signatures is enough: get builds the list from the same place in the
    // same order, so equal numbers mean equal ranges.
    if (m_cut.text.empty() || m_cut.removal != removal || m_cut.numSignatures != signatures.size()) {
        // The empty view needs no check by the caller, since the exceeded count makes the
        // canonicalization that follows fail as well.
        if (!mayRead(m_document.size(), log)) return {};
        // The index describes the old cut and has to go with it.
        m_cut.index = {};
        m_cut.removal = removal;
        m_cut.numSignatures = signatures.size();
        const std::vector<TextRange> removed = findRemoved(m_document, removal, log);
        signatures.insert(signatures.end(), removed.begin(), removed.end());
        m_cut.text = cutOut(m_document, std::move(signatures));
    }
    return m_cut.text;
}

ReferenceData::Failure ReferenceData::get(const ReferenceTransforms& reference, const Variant& variant, DataBuffer& out,
                                          LogBase& log) {
    out.clear();
    Plan plan(reference, m_signature.element.start);
    std::string_view id = reference.uri;
    if (id.starts_with('#')) id.remove_prefix(1);
    const bool isWhole = id.empty();

    std::string_view text;
    std::vector<TextRange> signatures;
    if (isWhole && !plan.isEnveloped && !plan.removal.isAny()) {
        // Nothing else says that the signature does not cover itself.
        if (!reference.hasUri && !m_signature.object.isEmpty())
            text = m_signature.object.in(m_document);
        else
            plan.removal.signatures = true;
    }
    // The signature's own element goes with the others too, whatever its namespace.
    if (plan.isEnveloped || plan.removal.signatures) {
        if (!m_signature.element.isEmpty()) signatures.push_back(m_signature.element);
        // Each must start exactly where the one before ends: if this signature ends at 150, one at
        // 150 is cut, but one at 151 stays, as do those behind it.
        if (variant.leavesOutFollowing && mayRead(m_document.size(), log))
            for (const SignaturePlace& next : locateSignatures(m_document, log))
                if (next.isXmlDsig && !signatures.empty() && next.element.start == signatures.back().end())
                    signatures.push_back(next.element);
    }
    if (text.empty()) text = without(plan.removal, std::move(signatures), log);

    plan.canon.legacyAttrSort = variant.sortsAttributes;
    plan.canon.withComments = plan.canon.withComments && variant.keepsComments;
    StringBuffer canonical;
    const bool isEbics = contains(id, "xpointer") && contains(id, "authenticate") && contains(id, "true");
    const bool isCut = text.size() != m_document.size();
    // A second element with this Id could stand in a part that was cut, where the canonicalization
    // below would not meet it. So the uncut document is asked first.
    if (!isWhole && !isEbics && isCut && !hasOneElement(id, log)) return Failure::notCanonicalized;
    if (!(isEbics   ? canonicalizeMarked(plan.canon, text, canonical, log)
          : isWhole ? canonicalizeWhole(plan.canon, text, canonical, log)
                    : canonicalizeElement(plan.canon, text, id, canonical, log))) {
        log.LogError("Failed to canonicalize XML fragment.");
        return Failure::notCanonicalized;
    }
    removeLau(canonical, log);
    if (plan.isBase64)
        decodeContent(canonical, out, log);
    else
        out.appendSb(canonical);
    return Failure::none;
}

}  // namespace quarvel
