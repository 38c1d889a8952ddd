/*
 * Signs a document held as one string by inserting text at computed offsets. Each entry point
 * builds a Run, which lets Places find the insertion point and the referenced elements, then
 * inserts a Signature that has no SignedInfo yet. SignedInfo is written with a digest for each
 * reference, inserted behind the start tag and canonicalized there; the signature over that form
 * goes in last as SignatureValue. The steps share m_document, m_at and the sizes measured along
 * the way, so their order is fixed. Some steps also write to the caller's settings, which affects
 * later steps and later signatures.
 */
#include "xmldsig/XmlSigner.h"

#include <algorithm>
#include <map>
#include <optional>

#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"
#include "io/FileDataSource.h"
#include "text/CharsetChoice.h"
#include "xml/Canon.h"
#include "xmldsig/DocumentProfiles.h"
#include "xmldsig/SignedInfo.h"
#include "xmldsig/SigningProfile.h"
#include "xmldsig/XmlSax.h"

namespace quarvel {

namespace {

constexpr std::string_view dsig = "http://www.w3.org/2000/09/xmldsig#";
constexpr std::string_view xpathUri = "http://www.w3.org/TR/1999/REC-xpath-19991116";
constexpr std::string_view xpath2Uri = "http://www.w3.org/2002/06/xmldsig-filter2";

bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }
bool containsNoCase(const std::string& text, const char* part) { return StringBuffer(text).containsNoCase(part); }

// The one test of a canonicalization's name
std::string canonicalUri(const std::string& name, const char* mark11) {
    const bool withComments = containsNoCase(name, "WithComments");
    // An exclusive name returns before mark11 is looked at. "EXCL_C14N" gives the exc-c14n URI.
    // Otherwise mark11 decides, in exact case: with "C14N_11" as the mark, "C14N_11" gives the
    // 2006 URI and "C14N" the 2001 one. A name with neither mark, even an empty one, ends up as
    // inclusive 1.0.
    if (containsNoCase(name, "EXC"))
        return std::string("http://www.w3.org/2001/10/xml-exc-c14n#") + (withComments ? "WithComments" : "");
    return std::string(contains(name, mark11) ? "http://www.w3.org/2006/12/xml-c14n11"
                                              : "http://www.w3.org/TR/2001/REC-xml-c14n-20010315") +
           (withComments ? "#WithComments" : "");
}

std::string digestUri(const std::string& name) {
    // A hash without a case here gets the SHA-1 URI. hasDigest depends on that to recognise hashes
    // that cannot be named, so a new case here also makes that hash acceptable there.
    switch (hashNameToIdLenient(name)) {
        case HashId::sha256:
            return "http://www.w3.org/2001/04/xmlenc#sha256";
        case HashId::sha384:
            return "http://www.w3.org/2001/04/xmldsig-more#sha384";
        case HashId::sha512:
            return "http://www.w3.org/2001/04/xmlenc#sha512";
        case HashId::md5:
            return "http://www.w3.org/2001/04/xmldsig-more#md5";
        case HashId::ripemd160:
            return "http://www.w3.org/2001/04/xmlenc#ripemd160";
        default:
            return std::string(dsig) + "sha1";
    }
}

// Finds the place of the signature, and the elements that references name.
class Places final : public XmlSax {
public:
    Places(const XmlSignerSettings& settings) : m_settings(settings) {}

    // Has to be called before saxParse, since the walk records just the ids that already have an
    // entry. An id that is not met keeps an empty range, and callers take that as "not found".
    void wantId(const std::string& id) { m_wanted[id]; }
    const TextRange& element(const std::string& id) { return m_wanted[id]; }

    std::optional<size_t> location;  // the last one that fits
    std::string emptyElement;        // its name, where the signature is to go into one
    TextRange root;
    bool declaresPrefix = false;  // the root does

private:
    bool startElement(const Element& element) override {
        if (element.depth == 0) {
            root.start = element.start;
            // The prefix must be bound to the same URI as the signature's. A root that binds "ds"
            // to another namespace does not count, and the signature then still declares the
            // prefix itself.
            if (const auto* declared = element.tag.context.findPrefix(m_settings.sigNamespacePrefix))
                declaresPrefix = declared->uri == m_settings.sigNamespaceUri;
        }
        // The old length is kept so that leave() can cut the path back without searching for a
        // separator. Inside "a|b" the saved value is 3; entering c makes "a|b|c", and leaving it
        // resizes to 3 again.
        m_pathSizes.push_back(m_path.size());
        if (element.depth > 0) m_path += '|';
        m_path += element.tag.qname;
        // A place before an element is known at its start tag; the two other modes wait for
        // leave(). A later element with the same path overwrites the earlier one.
        if (m_settings.sigLocationMod == 2 && m_path == m_settings.sigLocation) location = element.start;
        for (const XmlTagAttribute& attribute : element.tag.attributes) {
            if (m_wanted.empty()) break;
            const std::string_view name = localName(attribute.name);
            if (!equalIgnoringCase(name, "Id") && !equalIgnoringCase(name, "AssertionID")) continue;
            const auto found = m_wanted.find(std::string(attribute.value));
            // An entry with a start or a size is already taken, so a later element with a
            // duplicate id leaves it alone.
            if (found == m_wanted.end() || found->second.start || found->second.size) continue;
            found->second.start = element.start;
            // The pointer stays valid because std::map does not move its nodes. The size is still
            // unknown here; leave() fills it in when the element at this depth closes.
            m_open.push_back({element.depth, &found->second});
            break;
        }
        // An empty element has no separate end tag, so it is left at once, with the end of its tag
        // serving as both offsets.
        if (element.tag.isEmptyElement) leave(element.tagEnd, element.tagEnd, element.depth, element.tag.qname);
        return true;
    }
    bool endElement(const End& end) override {
        leave(end.start, end.end, end.depth, {});
        return true;
    }

    // "inside" is where the end tag starts and "behind" is the first offset after it. The path
    // must be compared before it is shortened, as it still names the element being left.
    void leave(size_t inside, size_t behind, size_t depth, std::string_view emptyName) {
        if (m_settings.sigLocationMod != 2 && m_path == m_settings.sigLocation) {
            location = m_settings.sigLocationMod == 0 ? inside : behind;
            // Assigned on each match, so that a later match which is not empty clears the name
            // left by an earlier empty one. Otherwise findPlaces would rewrite two characters that
            // are not "/>".
            emptyElement = m_settings.sigLocationMod == 0 ? emptyName : "";
        }
        m_path.resize(m_pathSizes.back());
        m_pathSizes.pop_back();
        // Elements nest, so the innermost open range is at the back, and depth tells whether it
        // belongs to the element being left. An element without a wanted id finds a different
        // depth there and changes nothing.
        while (!m_open.empty() && m_open.back().depth == depth) {
            TextRange& range = *m_open.back().range;
            range.size = behind - range.start;
            m_open.pop_back();
        }
        if (depth == 0) root.size = behind - root.start;
    }

    struct Open {
        size_t depth;
        TextRange* range;
    };
    const XmlSignerSettings& m_settings;
    std::string m_path;
    std::vector<size_t> m_pathSizes;
    std::map<std::string, TextRange> m_wanted;
    std::vector<Open> m_open;
};

class Run {
public:
    Run(std::string_view document, XmlSignerSettings& settings, LogBase& log)
        : m_settings(settings), m_profile(document, settings, log), m_log(log), m_document(document) {}

    // Works on its own copy of the document, and "out" is assigned just on success. With
    // signedInfoOnly it stops at the canonical SignedInfo, before the private key or HMAC key is
    // used for a signature. A Run serves one call, since m_document is moved out and the offsets
    // belong to that one text.
    bool sign(bool signedInfoOnly, std::string& out) {
        // These may change the document's text or the settings, so they come before line ends are
        // detected and offsets are taken.
        if (!prepareDocument() || !xadesSubstitute(m_settings, m_profile, m_log)) return false;
        setLayout();
        if (!findPlaces() || !insertSkeleton(signedInfoOnly)) return false;
        std::string info;
        if (!writeSignedInfo(info)) return false;
        // SignedInfo goes directly behind the start tag. With m_at 100 and a start tag of 60
        // characters it begins at 160; if it has 500 characters, SignatureValue later goes in at
        // 660. Inserting it shifts KeyInfo and the objects, which is harmless because their
        // digests have been computed by now.
        m_document.insert(m_at + m_startTagSize, info);

        StringBuffer canonical;
        // Canonicalized from the document and not from "info" alone, because namespace
        // declarations on the Signature and its ancestors can be part of the canonical form.
        if (!canonicalizeSignedInfo(canonical)) return false;
        if (m_log.isVerbose()) m_log.LogDataSb("canonSignedInfo", canonical);
        if (signedInfoOnly) {
            out = canonical.view();
            return true;
        }
        DataBuffer signature;
        StringBuffer value;
        if (!signCanonical(m_settings, m_profile, canonical, signature, m_log)) return false;
        signature.encodeDB(m_profile.isColombiaTax || m_settings.has("Base64CrEntity") ? "base64_crEntity" : "base64",
                           value);
        SignatureWriter writer = newWriter();
        writer.open("SignatureValue");
        writer.optionalAttribute("Id", m_settings.sigValueId);
        writer.out.append(">").append(value.view());
        writer.close("SignatureValue");
        // This lies behind SignedInfo, so the bytes that were just signed stay as they are.
        // SignedInfo ends with the indentation that SignatureValue needs.
        m_document.insert(m_at + m_startTagSize + info.size(), writer.out);
        out = std::move(m_document);
        return true;
    }

private:
    // The document

    bool prepareDocument() {
        // A document without any "<" is passed on as it is; an empty one gets its XML declaration
        // in findPlaces. Compacting moves text, so it has to be finished before offsets are
        // measured.
        if (!m_settings.has("CompactSignedXml") || !contains(m_document, "<")) return true;
        return (isOneElement(m_document, true) && compactXml(m_document, contains(m_document, "<?xml"), m_log)) ||
               fail(m_log, "The document is not well-formed.");
    }

    void setLayout() {
        // Compact output wins when both keywords are set.
        m_layout.isIndented = m_settings.has("IndentedSignature") && !m_settings.has("CompactSignedXml");
        m_layout.hasShorthand = !m_settings.has("NoXmlShorthand");
        // New lines follow the document's own style. A document without line feeds gets CRLF, and
        // one CRLF is enough to choose CRLF for a mixed document.
        m_layout.lineEnd = contains(m_document, "\r\n") || !contains(m_document, "\n") ? "\r\n" : "\n";
        if (!m_settings.sigNamespacePrefix.empty()) m_layout.prefix = m_settings.sigNamespacePrefix + ':';
        m_isEbics =
            std::ranges::any_of(m_settings.references, [](const auto& reference) { return reference->isEbics; });
    }
    SignatureWriter newWriter() const { return m_layout; }

    // Tells references whose target is written by this class from those whose target is already in
    // the document. The former are looked up in the skeleton, the latter by findPlaces. A
    // same-document reference belongs to the former if its uri equals keyInfoId.
    bool isInSignature(const SignerReference& reference) const {
        return reference.kind == SignerReference::object ||
               (reference.kind == SignerReference::sameDocument && !reference.uri.empty() &&
                reference.uri == m_settings.keyInfoId);
    }
    // False for the whole document and for EBICS references. Both have no single element to look
    // up, so findPlaces uses the root's range for them.
    bool isNamed(const SignerReference& reference) const {
        return !reference.isExternal() && !reference.uri.empty() && !reference.isEbics;
    }

    // Sets m_at and records which references enclose it. Missing ids are logged one by one and the
    // result is false at the end, so a single run reports them together.
    bool findPlaces() {
        Places places(m_settings);
        for (const auto& reference : m_settings.references)
            if (isNamed(*reference) && !isInSignature(*reference)) places.wantId(reference->uri);
        if (m_document.empty()) {
            // For an empty document the signature becomes the root element, directly behind this
            // declaration.
            m_document = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>" + m_layout.lineEnd;
            places.location = m_document.size();
        } else {
            places.saxParse(m_document, m_log);
        }
        if (!places.location) {
            m_log.LogError("The location of where to insert the Signature was not found.");
            m_log.LogData("SigLocation", m_settings.sigLocation);
            m_log.LogDataLong("SigLocationMod", m_settings.sigLocationMod);
            return false;
        }
        m_at = *places.location;
        // For "<a/>" at offset 0 the location is 4, which is also the end of a's range, so a would
        // not count as enclosing. Stepping back to 3 puts the point within it.
        const size_t inside = m_at - !places.emptyElement.empty();  // of an empty element that is to have the signature
        bool allFound = true;
        for (const auto& reference : m_settings.references) {
            if (reference->isExternal() || isInSignature(*reference)) continue;
            const TextRange range = isNamed(*reference) ? places.element(reference->uri) : places.root;
            if (range.isEmpty() && isNamed(*reference)) {
                m_log.LogError("Did not find same-document Reference Id");
                m_log.LogData("referenceId", reference->uri);
                allFound = false;
            }
            // Both comparisons are strict, so a signature placed directly before or behind an
            // element is not inside it. The ranges refer to the text before the replacement below,
            // hence this loop has to come first.
            if (range.start < inside && inside < range.end()) m_enclosing.push_back(reference.get());
        }
        if (!places.emptyElement.empty()) {
            // Opens the empty element. "<a/>" with m_at 4 becomes "<a></a>", and m_at moves to 3,
            // between the two tags.
            m_document.replace(m_at - 2, 2, "></" + places.emptyElement + ">");
            --m_at;
        }
        m_omitsDeclaration = places.declaresPrefix && m_settings.has("OmitAlreadyDefinedSigNamespace");
        return allFound;
    }

    // The signature without what is signed last

    bool insertSkeleton(bool signedInfoOnly) {
        SignatureWriter writer = newWriter();
        writeStartTag(writer);
        m_startTagSize = writer.out.size();
        if (!signedInfoOnly) {
            if (!writeKeyInfo(m_settings, m_profile, writer, m_log)) return false;
            writeObjects(writer);
            writer.indent(0);
        }
        if (m_isEbics)
            writer.out += "</AuthSignature>";
        else
            writer.close("Signature");

        // The skeleton is parsed alone, before it goes into the document, so that a reference to
        // an Object or KeyInfo is satisfied by an id within the signature and not by an equal one
        // elsewhere.
        Places inside(m_settings);
        for (const auto& reference : m_settings.references)
            if (isInSignature(*reference)) inside.wantId(reference->uri);
        inside.saxParse(writer.out, m_log);
        for (const auto& reference : m_settings.references) {
            if (!isInSignature(*reference) || !inside.element(reference->uri).isEmpty()) continue;
            m_log.LogError("Did not find Object or KeyInfo Reference Id");
            m_log.LogData("referenceId", reference->uri);
            return false;
        }
        // Measured without SignedInfo and SignatureValue. It describes the signature as it stands
        // while references are digested.
        m_skeletonSize = writer.out.size();
        m_document.insert(m_at, writer.out);
        return true;
    }

    // The length of what this writes becomes m_startTagSize, the offset where SignedInfo is
    // inserted. It reads m_omitsDeclaration, so findPlaces has to run first. The Id comes before
    // the namespaces for the Colombian profile and behind them otherwise.
    void writeStartTag(SignatureWriter& writer) const {
        const std::string& prefix = m_settings.sigNamespacePrefix;
        if (m_isEbics)
            writer.out += "<AuthSignature";
        else
            writer.open("Signature");
        if (m_profile.isColombiaTax) writer.optionalAttribute("Id", m_settings.sigId);
        if (prefix.empty())
            writer.attribute("xmlns", m_settings.sigNamespaceUri);
        else if (!m_omitsDeclaration)
            writer.attribute("xmlns:" + prefix, m_settings.sigNamespaceUri);
        // The signature's own prefix is skipped because XML forbids the same attribute twice in a
        // tag. This also covers an empty prefix, which stands for plain "xmlns".
        for (const auto& [extra, uri] : m_settings.extraNamespaces)
            if (extra != prefix) writer.attribute(extra.empty() ? "xmlns" : "xmlns:" + extra, uri);
        if (!m_profile.isColombiaTax) writer.optionalAttribute("Id", m_settings.sigId);
        writer.out += '>';
    }

    void writeObjects(SignatureWriter& writer) {
        for (const SignerObject& object : m_settings.objects) {
            writer.indent(1);
            writer.open("Object");
            if (!object.id.empty() && contains(object.content, documentMarker::polishGovernment)) {
                // Takes effect within the same run: writeSignedInfo comes later and then repeats
                // the namespace declaration on SignedInfo. The flag also stays set for later
                // signatures made with these settings.
                m_settings.isCompact = true;
                if (m_settings.sigNamespacePrefix == "ds") writer.attribute("xmlns:ds", dsig);
            }
            writer.optionalAttribute("Id", object.id);
            writer.optionalAttribute("MimeType", object.mimeType);
            writer.optionalAttribute("Encoding", object.encoding);
            writer.out += '>';
            const size_t first = object.content.find_first_not_of(" \t\r\n");
            // White space is put in front of markup but not in front of text, where it would
            // become part of the object's data.
            if (first != object.content.npos && object.content[first] == '<') writer.indent(2);
            writer.out += object.content;
            writer.close("Object");
        }
    }

    // SignedInfo

    // Those that have an identifier
    bool hasDigest(const std::string& name) const {
        int hashId;
        if (!findHash(name, hashId, m_log)) return false;
        // A hash that is not SHA-1 but maps to the SHA-1 URI has no name of its own. Without this
        // test the signature would announce SHA-1 for a digest made with another hash.
        if (hashId == HashId::sha1 || digestUri(name) != digestUri("sha1")) return true;
        m_log.LogData("digestMethod", name);
        return fail(m_log, "XML signatures have no name for this digest.");
    }

    bool writeSignedInfo(std::string& out) {
        if (!hasDigest(m_settings.signedInfoDigestMethod)) return false;
        SignatureWriter writer = newWriter();
        writer.indent(1);
        writer.open("SignedInfo");
        if (m_settings.isCompact && !m_settings.sigNamespacePrefix.empty() && !m_omitsDeclaration)
            writer.attribute("xmlns:" + m_settings.sigNamespacePrefix, m_settings.sigNamespaceUri);
        writer.optionalAttribute("Id", m_settings.signedInfoId);
        writer.out += '>';

        // Overwrites the setting itself, so the choice persists after this signature. The URI is
        // kept in m_signedInfoMethod, from which canonicalizeSignedInfo takes its method, so the
        // form announced and the form signed agree.
        if (m_profile.isPeruTax) m_settings.signedInfoCanonAlg = "C14N";
        m_signedInfoMethod = canonicalUri(m_settings.signedInfoCanonAlg, "11");
        writer.indent(2);
        writer.open("CanonicalizationMethod");
        writer.attribute("Algorithm", m_signedInfoMethod);
        // A prefix list has a meaning in exclusive canonicalization alone; for the inclusive
        // methods it is ignored.
        if (contains(m_signedInfoMethod, "exc-c14n") && !m_settings.signedInfoPrefixList.empty()) {
            writer.out += '>';
            writeInclusiveNamespaces(writer, m_settings.signedInfoPrefixList);
            writer.close("CanonicalizationMethod");
        } else {
            writer.closeEmpty("CanonicalizationMethod");
        }
        writer.indent(2);
        writer.open("SignatureMethod");
        writer.attribute("Algorithm", signatureMethodUri(m_settings));
        writer.closeEmpty("SignatureMethod");

        SignaturePlace place;
        // The place is given as start and size. SignedInfo is still in the writer, so the skeleton
        // is the whole signature at this moment, and m_document must not change until the loop
        // below has finished.
        place.element = {m_at, m_skeletonSize};
        // Finds the first Object, if there is one within the signature; a match behind the
        // skeleton belongs to the rest of the document. The size runs up to and including the
        // first end tag that follows.
        if (const size_t object = m_document.find('<' + m_layout.prefix + "Object", m_at);
            object < place.element.end()) {
            const std::string end = "</" + m_layout.prefix + "Object>";
            place.object = {object, m_document.find(end, object) + end.size() - object};
        }
        ReferenceData data(m_document, place);
        bool done = true;
        // "&=" does not short-circuit, so the remaining references are still tried and their
        // errors logged after one has failed. The incomplete text is discarded, since sign() stops
        // on false.
        for (const auto& reference : m_settings.references) done &= writeReference(*reference, data, writer);
        writer.indent(1);
        writer.close("SignedInfo");
        writer.indent(1);
        out = std::move(writer.out);
        return done;
    }

    void writeInclusiveNamespaces(SignatureWriter& writer, const std::string& prefixList) {
        std::string& prefix = m_settings.incNamespacePrefix;
        // Cleans the setting in place, so a prefix given as "ec:" is used as "ec" from here on. If
        // nothing is left, the element is written without a prefix and declares a default
        // namespace.
        std::erase_if(prefix, [](char c) { return c == ':' || c == ' '; });
        const auto declare = [&] {
            writer.attribute(prefix.empty() ? "xmlns" : "xmlns:" + prefix, m_settings.incNamespaceUri);
        };
        writer.out.append("<").append(prefix).append(prefix.empty() ? "" : ":").append("InclusiveNamespaces");
        if (!m_profile.isColombiaTax) declare();
        writer.attribute("PrefixList", prefixList);
        if (m_profile.isColombiaTax) declare();
        writer.out += "/>";
    }

    // Writes the element with an empty DigestValue, digests according to that text, then inserts
    // the value at the remembered offset. A failure leaves an unfinished element in the writer.
    bool writeReference(const SignerReference& reference, ReferenceData& data, SignatureWriter& writer) {
        LogContextExitor context(m_log, "buildingReference");
        if (!hasDigest(reference.digestMethod)) return false;
        writer.indent(2);
        const size_t start = writer.out.size();
        writer.open("Reference");
        writer.optionalAttribute("Id", reference.idAttribute);
        if (!reference.type.empty() || m_settings.has("EmptyTypeAttrs")) writer.attribute("Type", reference.type);
        // An external uri is written as given and an empty one stays empty, which means the whole
        // document. An id such as "body" becomes "#body".
        if (!reference.omitsUri)
            writer.attribute("URI", reference.isExternal() || reference.uri.empty() ? reference.uri
                                    : reference.isEbics ? "#xpointer(//*[@authenticate='true'])"
                                                        : '#' + reference.uri);
        m_log.LogData("URI", reference.uri);
        writer.out += '>';
        if (!writeTransforms(reference, writer)) return false;
        writer.indent(3);
        writer.open("DigestMethod");
        writer.attribute("Algorithm", digestUri(reference.digestMethod));
        writer.closeEmpty("DigestMethod");
        writer.indent(3);
        writer.open("DigestValue");
        writer.out += '>';
        const size_t digestAt = writer.out.size();
        writer.close("DigestValue");
        writer.indent(2);
        writer.close("Reference");

        // What is written decides which bytes are digested: a verifier knows nothing else.
        const SignedReference written = SignedReference::parse(std::string_view(writer.out).substr(start));
        DataBuffer digest;
        StringBuffer text;
        if (!digestReference(reference, written, data, digest)) return false;
        digest.encodeDB("base64", text);
        writer.out.insert(digestAt, text.view());
        return true;
    }

    // External data is read from the reference itself; the other kinds go through ReferenceData,
    // which gets the parsed element with its transforms. The hash comes from "written" in each
    // case, so it is the one that DigestMethod names.
    bool digestReference(const SignerReference& reference, const SignedReference& written, ReferenceData& data,
                         DataBuffer& digest) {
        DataBuffer bytes;
        if (reference.kind == SignerReference::externalFile) {
            _qvFileDataSource file;
            return file.openDataSourceFile(reference.path, m_log) &&
                   hashDataSource(file, digest, nullptr, written.hashId(), nullptr, m_log);
        }
        if (reference.kind == SignerReference::externalText) {
            _qvCharset charset;
            const XString text(reference.data.text());
            // An unknown or empty charset name falls back to UTF-8, code page 65001.
            if (!charset.setByName(reference.charset)) charset.setByCodePage(65001);
            if (!(reference.hasBom ? text.getConvertedCharsetWithPreamble(charset, bytes)
                                   : text.getConvertedCharset(charset, bytes)))
                return fail(m_log, "The charset of an external text lacks some of its characters.");
        } else if (reference.kind == SignerReference::externalXml) {
            // Uses the same mark, "C14N_11", as writeTransforms, so that the URI written and the
            // form digested come from one mapping.
            const CanonicalMethod method(canonicalUri(reference.canonMethod, "C14N_11"));
            XmlCanon canon;
            canon.method = method.method;
            canon.forSignature = true;
            canon.withComments = method.withComments;
            canon.legacyAttrSort = m_profile.sortsAttributes;
            StringBuffer canonical;
            if (!canon.xmlCanonicalize(reference.data.text(), "", 0, canonical, m_log)) return false;
            bytes.appendSb(canonical);
        } else if (reference.isExternal()) {
            bytes.appendDb(reference.data);
        } else if (data.get(written, {.sortsAttributes = m_profile.sortsAttributes}, bytes, m_log) !=
                   ReferenceData::Failure::none) {
            return false;
        }
        doHashToDb(bytes.getData(), bytes.getSize(), digest, written.hashId());
        return true;
    }

    // Transforms

    void writeTransform(SignatureWriter& writer, std::string_view algorithm) const {
        writer.indent(4);
        writer.open("Transform");
        writer.attribute("Algorithm", algorithm);
        writer.closeEmpty("Transform");
    }
    // With an expression, and the element that holds it. In the latter "P:" stands for the signature's prefix.
    void writeXPath(SignatureWriter& writer, std::string_view algorithm, std::string_view startTag,
                    std::string_view expression) const {
        // Two prefixes are needed. An element name may go without one, but XPath 1.0 does not
        // apply the default namespace to names in an expression, so there "ds:" is used when the
        // signature has no prefix.
        const std::string& own = m_settings.sigNamespacePrefix;
        const std::string prefix = own.empty() ? "ds:" : own + ':';
        std::string text(startTag);
        // The end tag is derived from the start tag while "P:" is still in it: "<P:XPath>" gives
        // "P:XPath". The loop then replaces both alike.
        const std::string name = text.substr(1, text.find_first_of(" >") - 1);
        text.append(expression).append("</").append(name).append(">");
        for (size_t at = 0; (at = text.find("P:", at)) != text.npos;) {
            const std::string& by = text.compare(at, 7, "P:XPath") == 0 ? m_layout.prefix : prefix;
            text.replace(at, 2, by);
            // Continues behind the inserted prefix, so that one which itself ends in "P:" is not
            // replaced again.
            at += by.size();
        }
        writer.indent(4);
        writer.open("Transform");
        writer.attribute("Algorithm", algorithm);
        writer.out.append(">").append(text);
        writer.close("Transform");
    }

    // The transform finds the element by the signature in it.
    bool isInUblSignatures() const {
        for (std::string_view path = m_settings.sigLocation; !path.empty();) {
            const size_t end = std::min(path.find('|'), path.size());
            // Each step but the last is an ancestor of the signature. The last one is around it
            // just in mode 0: for "Invoice|sig:UBLDocumentSignatures" mode 0 gives true, mode 1
            // false.
            const bool isAround = end < path.size() || m_settings.sigLocationMod == 0;
            if (isAround && localName(path.substr(0, end)) == "UBLDocumentSignatures") return true;
            path.remove_prefix(std::min(end + 1, path.size()));
        }
        return false;
    }

    // Verifiers apply transforms in the order written here. Removal of the signature by here() or
    // enveloped-signature precedes canonicalization, while exclusive canonicalization comes last,
    // behind the XPath filters.
    bool writeTransforms(const SignerReference& reference, SignatureWriter& writer) {
        if (reference.isExternal()) {
            // A verifier is told in which form XML was digested.
            if (reference.kind != SignerReference::externalXml || reference.canonMethod.empty()) return true;
        }
        const std::string method = m_profile.isPeruTax && !reference.isExternal() ? "C14N" : reference.canonMethod;
        const bool isInternal = !reference.isExternal();
        const bool isEnclosing =
            std::ranges::find(m_enclosing, &reference) != m_enclosing.end() ||
            (isInternal && !isInSignature(reference) && m_settings.has("ForceAddEnvelopedSignatureTransform"));
        const bool isEnveloped = isEnclosing && !m_settings.has("NoEnvelopedSignatureTransform");
        // The ways to exclude the signature have a precedence: TransformSignatureXPath before
        // TransformSubtractSignature, that before UBLDocumentSignatures, and plain
        // enveloped-signature when none is set.
        const bool subtracts = isEnveloped && m_settings.has("TransformSubtractSignature");
        const bool isUbl = isEnveloped && !subtracts && m_settings.has("UBLDocumentSignatures");
        const bool isEbXml = isInternal && m_settings.has("ebXmlTransform");
        const bool isExclusive = containsNoCase(method, "EXC");
        // Exclusive names contain "C14N" too, so they have to be ruled out first.
        const bool isInclusive = !isExclusive && containsNoCase(method, "C14N");
        const bool isBase64 = containsNoCase(method, "Base64");
        // Without a transform the element is omitted entirely, since the XML signature schema
        // requires at least one Transform in Transforms.
        if (!isEbXml && !isBase64 && !isExclusive && !isInclusive && !isEnveloped) return true;

        const std::string declaration =
            " xmlns:" + (m_settings.sigNamespacePrefix.empty() ? "ds" : m_settings.sigNamespacePrefix) + "=\"" +
            std::string(dsig) + "\"";
        writer.indent(3);
        writer.open("Transforms");
        writer.out += '>';
        if (isEbXml)
            writeXPath(writer, xpathUri, "<P:XPath xmlns:SOAP-ENV=\"http://schemas.xmlsoap.org/soap/envelope/\">",
                       "not(ancestor-or-self::node()[@SOAP-ENV:actor=\"urn:oasis:names:tc:ebxml-msg:actor:nextMSH\"] | "
                       "ancestor-or-self::node()[@SOAP-ENV:actor=\"http://schemas.xmlsoap.org/soap/actor/next\"])");
        if (isBase64) {
            writer.indent(4);
            writer.open("Transform");
            writer.attribute("Algorithm", std::string(dsig) + "base64");
            writer.out += "/>";
        }
        // Behind a canonicalization here() would find nothing.
        const bool hasXPath = isEnveloped && m_settings.has("TransformSignatureXPath");
        if (isUbl && !hasXPath && !isInUblSignatures())
            return fail(m_log,
                        "The signature is not to go into a UBLDocumentSignatures element: nobody could verify it.");
        // The expression keeps nodes that are not within the UBLDocumentSignatures element around
        // the signature: for these the union on the left has one member more. The "sig" prefix is
        // not declared on this element, so it must be in scope where the signature goes.
        if (isUbl && !hasXPath)
            writeXPath(writer, xpathUri, "<P:XPath>",
                       "count(ancestor-or-self::sig:UBLDocumentSignatures | "
                       "here()/ancestor::sig:UBLDocumentSignatures[1]) &gt; "
                       "count(ancestor-or-self::sig:UBLDocumentSignatures)");
        // Behind a canonicalization others would not find the signature any more.
        if (hasXPath || (isEnveloped && !isUbl && !subtracts))
            writeTransform(writer, std::string(dsig) + "enveloped-signature");
        if (isInclusive) writeTransform(writer, canonicalUri(method, "C14N_11"));
        if (hasXPath) {
            writeXPath(writer, xpathUri, "<P:XPath" + declaration + ">", "not(ancestor-or-self::P:Signature)");
        } else if (subtracts) {
            // The declaration is added just when the signature has no prefix. Otherwise the prefix
            // used in the expression is already in scope from the elements around it.
            writeXPath(writer, xpath2Uri,
                       "<dsig-xpath:XPath xmlns:dsig-xpath=\"" + std::string(xpath2Uri) + "\"" +
                           (m_settings.sigNamespacePrefix.empty() ? declaration : "") + " Filter=\"subtract\">",
                       "/descendant::P:Signature");
        }
        if (isExclusive) {
            const std::string uri = canonicalUri(method, "C14N_11");
            if (reference.prefixList.empty()) {
                writeTransform(writer, uri);
            } else {
                writer.indent(4);
                writer.open("Transform");
                writer.attribute("Algorithm", uri);
                writer.out += '>';
                // "_EMPTY_" asks for an InclusiveNamespaces element with an empty list, whereas an
                // empty prefixList writes no such element.
                writeInclusiveNamespaces(writer, reference.prefixList == "_EMPTY_" ? "" : reference.prefixList);
                writer.close("Transform");
            }
        }
        writer.indent(3);
        writer.close("Transforms");
        return true;
    }

    // Needs SignedInfo to be in the document already. The prefixes passed here are the ones
    // writeSignedInfo put into InclusiveNamespaces; if the two differed, a verifier would compute
    // another form.
    bool canonicalizeSignedInfo(StringBuffer& out) {
        const CanonicalMethod method(m_signedInfoMethod);
        XmlCanon canon;
        canon.method = method.method;
        canon.forSignature = true;
        canon.withComments = method.withComments;
        canon.legacyAttrSort = m_profile.sortsAttributes;
        if (method.method == XmlCanon::exclusive)
            canon.inclusivePrefixes = splitAtBlanks(m_settings.signedInfoPrefixList);
        return canon.xmlCanonicalize(m_document, "", m_at + m_startTagSize, out, m_log);
    }

    XmlSignerSettings& m_settings;
    // Built from the caller's document, before m_document is compacted or changed.
    const SigningProfile m_profile;
    LogBase& m_log;
    std::string m_document;
    SignatureWriter m_layout;
    bool m_isEbics = false, m_omitsDeclaration = false;
    size_t m_at = 0;  // where the signature begins
    size_t m_startTagSize = 0, m_skeletonSize = 0;
    std::string m_signedInfoMethod;
    // Not owned; the settings' shared pointers keep the references alive while the Run exists.
    std::vector<const SignerReference*> m_enclosing;  // to elements around the signature
};

}  // namespace

bool signXml(std::string_view document, XmlSignerSettings& settings, std::string& out, LogBase& log) {
    LogContextExitor context(log, "createXmlDSig");
    return Run(document, settings, log).sign(false, out);
}

bool constructSignedInfo(std::string_view document, XmlSignerSettings& settings, std::string& out, LogBase& log) {
    LogContextExitor context(log, "constructSignedInfo");
    return Run(document, settings, log).sign(true, out);
}

// Objects are written in the order in which they are added. Call it before signing, as it may
// switch on settings that decide the layout of the whole document.
void addSignerObject(SignerObject object, XmlSignerSettings& settings, LogBase& log) {
    std::string& content = object.content;
    const size_t declaration = content.find("<?xml"), end = content.find("?>", declaration);
    // Cuts from the very beginning, so anything in front of the declaration goes as well. A
    // declaration without its "?>" is left in place.
    if (declaration != content.npos && end != content.npos) content.erase(0, end + 2);
    // Once set, the flag makes later objects compact even if they lack the marker. Objects added
    // earlier are not revisited.
    if (settings.isCompact || contains(content, documentMarker::polishGovernment)) {
        log.LogInfo("Everything is made as compact as the Polish administration wants it.");
        settings.isCompact = true;
        // The keyword makes prepareDocument compact the document and setLayout drop the
        // indentation. "IndentedSignature" becomes "IndentedSignature,CompactSignedXml"; the test
        // avoids adding it twice.
        if (!settings.has("CompactSignedXml"))
            settings.behaviors += settings.behaviors.empty() ? "CompactSignedXml" : ",CompactSignedXml";
        // Content that is not a single element, such as text, is kept unchanged.
        if (isOneElement(content, false)) compactXml(content, false, log);
    }
    settings.objects.push_back(std::move(object));
}

}  // namespace quarvel
