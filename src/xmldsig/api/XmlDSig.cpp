/*
 * Loads an XML document, locates its signatures and checks the one that the selector names, or
 * reads keys and certificates out of it. Loading comes first: it fills the places into which the
 * later calls index, and an XmlSignature is built from such a place when it is first asked for.
 * Verification checks the digests of the references, then the signature's value with the keys that
 * checkingKeys picks. Keys and external data are kept under the selector's index, so the selector
 * has to be set before them. Two calls at the end only canonicalize text and use nothing of the
 * loaded document.
 */
#include "xmldsig/api/XmlDSig.h"

#include "api/BinData.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "io/FileSys.h"
#include "pki/api/PublicKey.h"
#include "pki/api/XmlCertVault.h"
#include "text/Encode.h"
#include "xml/Canon.h"
#include "xml/api/Xml.h"
#include "xmldsig/KeyInfoReader.h"

namespace quarvel {

// The document

void ClsXmlDSig::put_ExternalRefDirs(const XString& directories) {
    m_externalRefDirs.change([&](XString& kept) { kept = directories; });
}

// With 3 signatures, 7 becomes 2 and -1 becomes 0. With none, the upper bound is 0 and not -1,
// which keeps the range valid for std::clamp and the selector from ever being negative.
void ClsXmlDSig::put_Selector(int index) { m_selector = std::clamp(index, 0, std::max(m_numSignatures - 1, 0)); }

bool ClsXmlDSig::load(StringBuffer& text, LogBase& log) {
    // What was given for references of another document says nothing about this one.
    if (m_isLoaded) m_externalData.clear();
    // Each XmlSignature was built on a view of the old text, so they go before that text is
    // replaced.
    m_signatures.clear();
    m_selector = 0;
    // The places are positions within m_document, so the text must be in its final home before
    // they are looked for.
    m_document.takeSb(text);
    m_places = locateSignatures(m_document.view(), log);
    // A new index instead of an emptied one: it is shared among the signatures of a single
    // document and must not carry anything over from the last.
    m_index = std::make_shared<ReferenceData::Index>();
    m_profile = CheckingProfile::of(m_document.view());
    m_numSignatures = int(m_places.size());
    m_heapSize = m_document.getSize();
    if (m_profile.sortsAttributes) log.LogInfo("Will duplicate the XML canonicalization attribute sorting bug...");
    // A single '<' is enough to count as XML. A document without signatures therefore loads
    // successfully, and only verify or a look at a signature fails.
    m_isLoaded = m_document.view().find('<') != std::string_view::npos;
    return m_isLoaded || fail(log, "This is no XML.");
}

bool ClsXmlDSig::LoadSignature(const XString& xml) {
    MethodFrame frame(*this, "LoadSignature");
    StringBuffer text(xml);
    return frame.finish(load(text, frame.log()));
}

bool ClsXmlDSig::LoadSignatureSb(ClsStringBuilder& builder) {
    MethodFrame frame(*this, "LoadSignatureSb");
    StringBuffer text(builder.copy());
    return frame.finish(load(text, frame.log()));
}

bool ClsXmlDSig::LoadSignatureBd(ClsBinData& data) {
    MethodFrame frame(*this, "LoadSignatureBd");
    DataBuffer bytes = data.copy();
    // The bytes may be in another encoding, and all that follows works on UTF-8 text, so the
    // conversion precedes taking the text.
    bytes.convertXmlToUtf8(frame.log());
    StringBuffer text(bytes.text());
    return frame.finish(load(text, frame.log()));
}

XmlSignature* ClsXmlDSig::signature(LogBase& log) {
    const int index = m_selector;
    // Before a document is loaded m_places is empty, so this also catches calls that come too
    // early.
    if (size_t(index) >= m_places.size()) {
        log.LogError("No object in dsig array at the current selector index.");
        log.LogDataLong("selectorIndex", index);
        return nullptr;
    }
    // The lookup puts an empty entry into the map when there is none, and the next step fills it.
    // The pointer handed out stays good until the next load clears the map.
    auto& signature = m_signatures[index];
    if (!signature)
        signature = std::make_unique<XmlSignature>(m_document.view(), m_places[size_t(index)], m_profile, m_index);
    return signature.get();
}

// References

const SignedReference* ClsXmlDSig::reference(int index, LogBase& log) {
    XmlSignature* const selected = signature(log);
    if (!selected) return nullptr;
    const auto& references = selected->signedInfo(log).references;
    // The sign is tested before the cast, since -1 would turn into a huge unsigned number.
    if (index >= 0 && size_t(index) < references.size()) return &references[size_t(index)];
    log.LogError("No Reference element at the requested index.");
    log.LogDataLong("index", index);
    return nullptr;
}

int ClsXmlDSig::get_NumReferences() {
    CritSecExitor lock(*this);
    LogNull quiet;
    // Having no signatures is an ordinary state for this property and gives 0.
    XmlSignature* const selected = m_places.empty() ? nullptr : signature(quiet);
    return selected ? int(selected->signedInfo(quiet).references.size()) : 0;
}

bool ClsXmlDSig::IsReferenceExternal(int index) {
    MethodFrame frame(*this, "IsReferenceExternal", MethodFrame::brief);
    const SignedReference* const found = reference(index, frame.log());
    return found && found->isExternal();
}

bool ClsXmlDSig::ReferenceUri(int index, XString& out) {
    MethodFrame frame(*this, "ReferenceUri", MethodFrame::brief);
    const SignedReference* const found = reference(index, frame.log());
    return found && out.setFromUtf8(found->uri);
}

// A document reads nothing outside of the directories.
bool ClsXmlDSig::findExternalFile(const std::string& uri, XString& out, LogBase& log) const {
    // The search runs on its own copy, so setting the property meanwhile doesn't pull the text
    // away from under the view in rest.
    const XString directories = m_externalRefDirs.snapshot();
    XString name(uri);
    // The URI comes from the document. Without its root it is a relative name, which combineInside
    // can then put below each directory.
    FileSys::stripRoot(name);
    std::string_view rest = directories.view();
    if (!rest.empty()) log.LogData("externalRefFileName", uri);
    while (!rest.empty()) {
        const size_t end = std::min(rest.find(';'), rest.size());
        const XString directory(rest.substr(0, end));
        // Takes the separator along, but never more than is left, as remove_prefix may not go past
        // the end. For "a;;b" the rounds see "a", an empty entry that is skipped, and "b"; there
        // end is 1, and min(2, 1) empties the rest and ends the loop.
        rest.remove_prefix(std::min(end + 1, rest.size()));
        if (directory.isEmpty() || !FileSys::combineInside(directory, name, out)) continue;
        log.LogDataX("pathToCheck", out);
        if (!FileSys::fileExists(out, nullptr, log)) continue;
        log.LogDataX("usingFile", out);
        return true;
    }
    return false;
}

// Whether the signature's value is good is found out once, when it matters.
XmlSignature::Reason ClsXmlDSig::checkReference(int index, std::optional<bool>& isSigned, LogBase& log) {
    // Set ahead of the early return, so that the property doesn't keep the reason of an earlier
    // check.
    m_refFailReason = XmlSignature::noReference;
    XmlSignature* const selected = signature(log);
    if (!selected) return XmlSignature::noReference;
    const auto& references = selected->signedInfo(log).references;
    const XmlSignature::ExternalData* data = nullptr;
    XmlSignature::ExternalData found;
    // An index out of range gets no data and no hints here; it goes on to the signature's own
    // checkReference with a null pointer.
    if (index >= 0 && size_t(index) < references.size() && references[size_t(index)].isExternal()) {
        // Data that the application set for this very reference wins over a file in the
        // directories.
        if (const auto given = m_externalData.find({m_selector, index}); given != m_externalData.end()) {
            data = &given->second;
        } else if (findExternalFile(references[size_t(index)].uri, found.path, log)) {
            // The file is only named here. The pointer to found is good because found lives until
            // this method returns.
            found.isFile = true;
            data = &found;
        } else {
            log.LogError("No external data defined for this reference.");
            log.LogInfo(
                "Hint 1: Set the IgnoreExternalRefs property to verify without checking digests for external file "
                "references.");
            log.LogInfo(
                "Hint 2: Set the ExternalRefDirs property to specify a set of directories to look for the referenced "
                "file.");
        }
    }
    // The function passed along is called only if the check needs to know whether the signature's
    // value is good. Its answer goes into the caller's isSigned, so a loop over ten references
    // verifies the value at most once for this purpose.
    const auto reason = selected->checkReference(
        size_t(index), data,
        [&] {
            LogNull quiet;
            if (!isSigned) isSigned = selected->verifyValue(checkingKeys(quiet), quiet);
            return *isSigned;
        },
        log);
    m_refFailReason = reason;
    return reason;
}

bool ClsXmlDSig::VerifyReferenceDigest(int index) {
    MethodFrame frame(*this, "VerifyReferenceDigest");
    // Starts out empty, so a single check never relies on what an earlier call found out.
    std::optional<bool> isSigned;
    return frame.finish(checkReference(index, isSigned, frame.log()) == XmlSignature::matches);
}

bool ClsXmlDSig::setRefData(int index, XmlSignature::ExternalData data, LogBase& log) {
    log.LogDataLong("index", index);
    // The limit is fixed and not taken from the document, because data may be set before anything
    // is loaded. The first load keeps such data; later ones discard it.
    if (index < 0 || index > 100) return fail(log, "References have indexes from 0 to 100.");
    m_externalData[{m_selector, index}] = std::move(data);
    return true;
}

bool ClsXmlDSig::SetRefDataBd(int index, ClsBinData& data) {
    MethodFrame frame(*this, "SetRefDataBd");
    return frame.finish(setRefData(index, {.bytes = data.copy(), .path = {}}, frame.log()));
}

bool ClsXmlDSig::SetRefDataFile(int index, const XString& path) {
    MethodFrame frame(*this, "SetRefDataFile");
    // Only the path is stored, so a missing file doesn't make this call fail.
    return frame.finish(setRefData(index, {{}, path, true}, frame.log()));
}

bool ClsXmlDSig::SetRefDataSb(int index, ClsStringBuilder& text, const XString& charset) {
    MethodFrame frame(*this, "SetRefDataSb");
    XmlSignature::ExternalData data;
    // The conversion comes first: if it fails, nothing is stored and data set earlier for this
    // reference stays.
    return frame.finish(convertToBytesByCharsetName(charset, text.copy(), data.bytes, false, frame.log()) &&
                        setRefData(index, std::move(data), frame.log()));
}

// The signature

// Whoever sets a key wants no other, also when it could not be read: anybody can put his own into a document.
XmlSignature::Keys ClsXmlDSig::checkingKeys(LogBase& log) {
    XmlSignature::Keys keys;
    keys.hmacKey = m_hmacKey.bytes();
    // An entry counts even if its key is empty. The list then stays empty and the document's keys
    // are still left out. Public keys belong to one signature, while the HMAC key counts for
    // whichever is selected.
    const auto given = m_publicKeys.find(m_selector);
    const bool isGiven = given != m_publicKeys.end();
    if (isGiven && !given->second.isEmpty()) keys.publicKeys.emplace_back().copyFromPublicKey(given->second, log);
    if (isGiven || !m_hmacKey.isEmpty() || m_hasUnreadHmacKey)
        log.LogInfo("Only the application's key is used, none of the document's.");
    else
        keys.publicKeys = documentKeys();
    return keys;
}

// Where there are certificates, one of them must be the signer's: a key beside them could be anybody's, while GetCerts
// tells whom to trust.
std::vector<_qvPublicKey> ClsXmlDSig::documentKeys() {
    LogNull quiet;
    std::vector<_qvPublicKey> keys;
    std::vector<std::string> certs;
    if (const auto info = keyInfo(quiet)) {
        KeyInfoReader(m_document.view(), getSystemCerts()).certsFromKeyInfo(*info, certs, keys, quiet);
        // Asked only when no certificate was found. With certificates, the list holds just the
        // keys that certsFromKeyInfo put there.
        if (certs.empty()) KeyInfoReader(m_document.view(), getSystemCerts()).publicKeyFromKeyInfo(*info, keys, quiet);
    }
    return keys;
}

bool ClsXmlDSig::verify(bool verifyReferenceDigests, LogBase& log) {
    log.LogDataBool("verifyReferenceDigests", verifyReferenceDigests);
    log.LogDataLong("selector", m_selector);
    if (m_places.empty()) return fail(log, "There are no signatures.");
    XmlSignature* const selected = signature(log);
    if (!selected) return false;
    log.LogData("SignatureId", m_places[size_t(m_selector)].id);
    const int numReferences = int(selected->signedInfo(log).references.size());
    // The value covers the document's content only by way of the references, so a signature
    // without them would vouch for nothing.
    if (numReferences == 0) return fail(log, "There are no references.");

    int numFailures = 0;
    std::optional<bool> isSigned;
    // Goes on after a failure, so the log names each bad reference. Without verifyReferenceDigests
    // the loop doesn't run, and the signature's value alone decides.
    for (int i = 0; verifyReferenceDigests && i < numReferences; ++i) {
        const auto reason = checkReference(i, isSigned, log);
        if (reason == XmlSignature::matches) continue;
        log.LogError("Failed to verify reference digest");
        log.LogDataLong("referenceIndex", i);
        // Only missing data can be forgiven. If external data was found and its digest differs,
        // the reason is another one and the failure counts.
        const bool isIgnored = reason == XmlSignature::noExternalData && m_ignoreExternalRefs;
        if (!isIgnored) ++numFailures;
    }
    if (numFailures > 0) {
        log.LogDataLong("refFailureCount", numFailures);
        return false;
    }

    // Verified here in any case, with the real log: the check inside checkReference may not have
    // run, and it logs nothing.
    return selected->verifyValue(checkingKeys(log), log);
}

bool ClsXmlDSig::VerifySignature(bool verifyReferenceDigests) {
    MethodFrame frame(*this, "VerifySignature");
    return frame.finish(verify(verifyReferenceDigests, frame.log()));
}

// Keys

Ref<ClsXml> ClsXmlDSig::keyInfo(LogBase& log) {
    // Called for its check of the selector, which makes the index into m_places below valid.
    if (!signature(log)) return nullptr;
    const TextRange& range = m_places[size_t(m_selector)].keyInfo;
    auto xml = ClsXml::createNewCls();
    if (!range.isEmpty() && xml->loadXmlSb(StringBuffer(range.in(m_document.view())), true, log)) return xml;
    log.LogError("No KeyInfo child.");
    return nullptr;
}

Ref<ClsXml> ClsXmlDSig::GetKeyInfo() {
    MethodFrame frame(*this, "GetKeyInfo");
    auto xml = keyInfo(frame.log());
    frame.finish(bool(xml));
    return xml;
}

bool ClsXmlDSig::GetCerts(ClsStringArray& out) {
    MethodFrame frame(*this, "GetCert");
    std::vector<std::string> certs;
    XmlSignature::Keys keys;
    const auto info = keyInfo(frame.log());
    const bool done =
        info &&
        KeyInfoReader(m_document.view(), getSystemCerts()).certsFromKeyInfo(*info, certs, keys.publicKeys, frame.log());
    // The signer's comes first: whoever signs can put in others' certificates as well.
    LogNull quiet;
    size_t signer = 0;
    // The signer is a position among the keys, used here for the certificates, so certsFromKeyInfo
    // has to fill both lists in step. For signer 2, the rotation turns a, b, c, d into c, a, b, d:
    // the others keep their order. More than one certificate implies that keyInfo succeeded, so
    // signature can't return null here.
    if (certs.size() > 1 && signature(quiet)->verifyValue(keys, quiet, &signer))
        std::rotate(certs.begin(), certs.begin() + ptrdiff_t(signer), certs.begin() + ptrdiff_t(signer) + 1);
    for (const std::string& cert : certs) out.appendUtf8(cert);
    return frame.finish(done);
}

Ref<ClsPublicKey> ClsXmlDSig::GetPublicKey() {
    MethodFrame frame(*this, "GetPublicKey");
    std::vector<_qvPublicKey> keys;
    const auto info = keyInfo(frame.log());
    if (info) KeyInfoReader(m_document.view(), getSystemCerts()).publicKeyFromKeyInfo(*info, keys, frame.log());
    // The signer's, where there are several: whoever signs can put in others' keys as well.
    LogNull quiet;
    size_t signer = 0;
    if (keys.size() > 1) {
        XmlSignature::Keys known;
        known.publicKeys = documentKeys();
        // The signer is a position in known.publicKeys, so that list has to replace keys along
        // with it. If no key fits, keys stays as it was read.
        if (signature(quiet)->verifyValue(known, quiet, &signer)) keys = std::move(known.publicKeys);
    }
    auto key = keys.empty() ? nullptr : ClsPublicKey::createNewCls();
    if (key && !key->setPublicKey(keys[signer], frame.log())) key = nullptr;
    frame.finish(bool(key));
    return key;
}

bool ClsXmlDSig::SetPublicKey(ClsPublicKey& key) {
    MethodFrame frame(*this, "SetPublicKey");
    _qvPublicKey copy;
    const bool isRead = key.copyPublicKeyTo(copy, frame.log());
    // Stored even if reading failed: the entry alone makes checkingKeys pass over the document's
    // keys. It belongs to the signature selected now, and a load sets the selector back to 0.
    m_publicKeys[m_selector] = std::move(copy);
    return frame.finish(isRead);
}

bool ClsXmlDSig::SetHmacKey(const XBurnAfterUsing& key, const XString& encoding) {
    MethodFrame frame(*this, "SetHmacKey");
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    m_hmacKey.secureClear();
    m_hmacKey.setSecure(true);
    // Text that decodes to nothing counts as unread, too, so a wrong encoding doesn't quietly
    // bring back the document's keys. An empty key that decodes without error does: it takes back
    // the one set before.
    m_hasUnreadHmacKey =
        !encode.decodeString(key, m_hmacKey, false, frame.log()) || (m_hmacKey.isEmpty() && !key.isEmpty());
    return frame.finish(!m_hasUnreadHmacKey);
}

bool ClsXmlDSig::UseCertVault(ClsXmlCertVault& vault) {
    MethodFrame frame(*this, "UseCertVault");
    return frame.finish(useCertVault(vault, frame.log()));
}

// Canonical forms

static bool canonicalize(const XString& xml, TextView fragmentId, const XString& version, TextView prefixList,
                         bool withComments, XString& out, LogBase& log) {
    XString name(version);
    name.trim2();
    XmlCanon canon;
    // Every name but this one means the inclusive form, unknown and empty ones included. Blanks
    // around it and its case don't matter.
    canon.method = name.equalsIgnoreCaseUsAscii("excl_c14n") ? XmlCanon::exclusive : XmlCanon::inclusive;
    canon.withComments = withComments;
    // The prefix list has a meaning only in the exclusive form, so it is dropped for the other.
    if (canon.method == XmlCanon::exclusive) canon.inclusivePrefixes = splitAtBlanks(prefixList.view());
    StringBuffer canonical;
    return canon.xmlCanonicalize(xml, fragmentId, 0, canonical, log) && out.takeUtf8Sb(canonical);
}

bool ClsXmlDSig::CanonicalizeXml(const XString& xml, const XString& version, bool withComments, XString& out) {
    MethodFrame frame(*this, "CanonicalizeXml");
    return frame.finish(canonicalize(xml, "", version, "", withComments, out, frame.log()));
}

bool ClsXmlDSig::CanonicalizeFragment(const XString& xml, const XString& fragmentId, const XString& version,
                                      const XString& prefixList, bool withComments, XString& out) {
    MethodFrame frame(*this, "CanonicalizeFragment");
    frame.log().LogDataX("fragmentId", fragmentId);
    frame.log().LogDataX("canonicalization", version);
    frame.log().LogDataX("prefixList", prefixList);
    return frame.finish(canonicalize(xml, fragmentId, version, prefixList, withComments, out, frame.log()));
}

}  // namespace quarvel
