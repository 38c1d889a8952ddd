#include "mail/mime/api/Mime.h"

#include "core/MethodFrame.h"
#include "header/Boundary.h"
#include "io/SysTime.h"
#include "mail/mime/api/AddressedPart.h"

namespace quarvel {

ClsMime::Addressed::Addressed(ClsMime& object, LogBase& log, Reach reach)
    : m_objectLock(object), m_message(object.m_message), m_reach(reach) {
    m_messageLock.emplace(*m_message);
    m_part = m_message->findPart(object.m_partId);
    if (!m_part) {
        log.LogInfo("Internal MIME part no longer exists within the MIME document.");
        m_messageLock.reset();
        object.startNewMessage();
        m_message = object.m_message;
        m_messageLock.emplace(*m_message);
        m_part = &m_message->root();
    }
    if (reach == newContent) {
        object.m_results = {};
        object.m_resultsFromUnwrap = false;
    }
    m_sizeBefore = heapSize();
}

ClsMime::Addressed::~Addressed() {
    HeapTally::take(heapSize() - m_sizeBefore);
    m_message->heapSize.update();
}

// What was found out about the old message, and who could read it, goes with it.
void ClsMime::startNewMessage() {
    m_results = {};
    m_encryptCerts.clear();
    m_message->heapSize.forget(this);
    m_message = makeRef<SharedMime>();
    m_partId = m_message->root().getObjectId();
}

// Properties of the part

template <class Read>
void ClsMime::readText(XString& out, bool lowerCase, Read read) {
    Addressed part(*this, log());
    out.setFromUtf8(read(*part));
    if (lowerCase) out.toLowerCase();
}

void ClsMime::get_Boundary(XString& out) {
    readText(out, false, [](auto& part) { return part.getBoundary(); });
}
void ClsMime::put_Boundary(const XString& value) { Addressed(*this, log())->setBoundary(value, log()); }

void ClsMime::get_Charset(XString& out) {
    readText(out, true, [](auto& part) { return StringBuffer(part.getCharsetName()); });
}
void ClsMime::put_Charset(const XString& name) { Addressed(*this, log())->setCharsetName(name, log()); }

void ClsMime::get_ContentType(XString& out) {
    readText(out, true, [](auto& part) { return part.getContentType(); });
}
void ClsMime::put_ContentType(const XString& type) { Addressed(*this, log())->setContentType(type, true, log()); }

void ClsMime::get_Disposition(XString& out) {
    readText(out, true, [](auto& part) { return part.getDisposition(); });
}
void ClsMime::put_Disposition(const XString& value) { Addressed(*this, log())->setDispositionValue(value, log()); }

void ClsMime::get_Encoding(XString& out) {
    readText(out, true, [](auto& part) { return part.getTransferEncoding(); });
}
void ClsMime::put_Encoding(const XString& value) { Addressed(*this, log())->setTransferEncoding(value, log()); }

void ClsMime::get_Filename(XString& out) {
    readText(out, false, [](auto& part) { return part.getFilename(); });
}
void ClsMime::put_Filename(const XString& name) { Addressed(*this, log())->setFilename(name, log()); }

void ClsMime::get_Micalg(XString& out) {
    readText(out, true, [](auto& part) { return part.contentTypeFields().m_micalg; });
}
void ClsMime::put_Micalg(const XString& hashName) {
    HashChoice hash{HashId::none};
    hash.choose(hashName);
    m_settings.change([&](Settings& settings) { settings.signingHash = hash; });
    XString name;
    if (hash.id != HashId::none) hash.getName(name);
    Addressed(*this, log())->setMicalg(name, log());
}

void ClsMime::get_Name(XString& out) {
    readText(out, false, [](auto& part) { return part.getName(); });
}
void ClsMime::put_Name(const XString& name) { Addressed(*this, log())->setName(name, log()); }

int ClsMime::get_NumHeaderFields() { return Addressed(*this, log())->getNumHeaderFields(); }
int ClsMime::get_NumParts() { return Addressed(*this, log())->getNumParts(); }

void ClsMime::get_Protocol(XString& out) {
    readText(out, true, [](auto& part) { return part.contentTypeFields().m_protocol; });
}
void ClsMime::put_Protocol(const XString& value) { Addressed(*this, log())->setProtocol(value, log()); }

bool ClsMime::get_UseMmDescription() { return Addressed(*this, log())->getUseMmDescription(); }
void ClsMime::put_UseMmDescription(bool use) { Addressed(*this, log())->setUseMmDescription(use); }

void ClsMime::get_CurrentDateTime(XString& out) const {
    QuarvelSysTime now;
    now.getCurrentLocal();
    now.getRfc822StringX(out);
}

// What kind of part it is

template <class Test>
bool ClsMime::test(TextView method, Test test) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    return test(*Addressed(*this, frame.log()));
}

bool ClsMime::IsApplicationData() {
    return test("IsApplicationData", [](auto& part) { return part.getContentType().beginsWith("application/"); });
}
bool ClsMime::IsAttachment() {
    return test("IsAttachment", [](auto& part) { return part.isAttachment(); });
}
bool ClsMime::IsAudio() {
    return test("IsAudio", [](auto& part) { return part.getContentType().beginsWith("audio/"); });
}
bool ClsMime::IsHtml() {
    return test("IsHtml", [](auto& part) { return part.getContentType().equals("text/html"); });
}
bool ClsMime::IsImage() {
    return test("IsImage", [](auto& part) { return part.getContentType().beginsWith("image/"); });
}
bool ClsMime::IsMultipart() {
    return test("IsMultipart", [&](auto& part) {
        if (log().isVerbose()) log().LogDataBool("isMultipart", part.isMultipart());
        return part.isMultipart();
    });
}
bool ClsMime::IsMultipartAlternative() {
    return test("IsMultipartAlternative", [](auto& part) { return part.isMultipartAlternative(); });
}
bool ClsMime::IsMultipartMixed() {
    return test("IsMultipartMixed", [](auto& part) { return part.isMultipartMixed(); });
}
bool ClsMime::IsMultipartRelated() {
    return test("IsMultipartRelated", [](auto& part) { return part.isMultipartRelated(); });
}
bool ClsMime::IsPlainText() {
    return test("IsPlainText", [](auto& part) { return part.getContentType().equals("text/plain"); });
}
bool ClsMime::IsText() {
    return test("IsText", [](auto& part) { return part.isText(); });
}
bool ClsMime::IsVideo() {
    return test("IsVideo", [](auto& part) { return part.getContentType().beginsWith("video/"); });
}
bool ClsMime::IsXml() {
    return test("IsXml", [](auto& part) {
        return part.getContentType().equals("text/xml") || part.getContentType().equals("application/xml");
    });
}
bool ClsMime::IsEncrypted() {
    return test("IsEncrypted", [](auto& part) { return part.isEncrypted(); });
}
bool ClsMime::IsSigned() {
    return test("IsSigned", [](auto& part) { return part.isMultipartSigned() || part.isSignedData(); });
}
bool ClsMime::ContainsEncryptedParts() {
    return test("ContainsEncryptedParts", [](auto& part) { return part.containsEncryptedParts(); });
}
bool ClsMime::ContainsSignedParts() {
    return test("ContainsSignedParts", [](auto& part) { return part.containsSignedParts(); });
}

// Parts

namespace {

bool fits(const MimeMessage2& parent, const MimeMessage2& part, LogBase& log) {
    return parent.getLevel() + 1 + part.getHeight() <= MimeMessage2::maxDepth ||
           fail(log, "The parts would be nested too deeply.");
}

// A part with the boundary of one that it is in could not be told from it.
void renewBoundaries(MimeMessage2& part, const MimeMessage2& parent, LogBase& log) {
    for (const MimeMessage2* outer = &parent; outer; outer = outer->getParent()) {
        if (!part.isMultipart() || !part.getBoundary().equals(outer->getBoundary())) continue;
        StringBuffer boundary;
        generateMimeBoundary(boundary);
        part.setBoundary(boundary, log);
        break;
    }
    for (int i = 0; i < part.getNumParts(); ++i) renewBoundaries(*part.getPart(i), parent, log);
}

bool addInnerPart(MimeMessage2& parent, MimeMessage2::Part part, LogBase& log) {
    if (!fits(parent, *part, log)) return false;
    if (parent.getBoundary().isEmpty()) {
        StringBuffer boundary;
        generateMimeBoundary(boundary);
        parent.setBoundary(boundary, log);
    }
    renewBoundaries(*part, parent, log);
    HeapTally::take(part->getHeapSize(true));
    parent.addPart(std::move(part));
    return true;
}

MimeMessage2::Part parsePart(const DataBuffer& mime, LogBase& log) {
    auto part = MimeMessage2::createNewObject();
    part->loadMimeDb(mime, log);
    return part;
}

}  // namespace

void ClsMime::getMimeDb(DataBuffer& out, LogBase& log) { Addressed(*this, log)->getMimeTextDb(out, false, log); }

// The part becomes the first one in a new message. Who shares the old one keeps it as it is.
void ClsMime::makeMultipart(LogBase& log) {
    DataBuffer mime;
    {
        Addressed part(*this, log);
        if (part->isMultipart()) return;
        log.LogDataSb("content-type", part->getContentType());
        log.LogInfo("Not already multipart, therefore changing to multipart/mixed...");
        part->getMimeTextDb(mime, false, log);
    }
    startNewMessage();
    Addressed root(*this, log);
    root->newMultipartMixed(log);
    addInnerPart(*root, parsePart(mime, log), log);
}

bool ClsMime::AppendPart(ClsMime& other) {
    CritSecPairExitor lock(*this, other);
    MethodFrame frame(*this, "AppendPart");
    LogBase& log = frame.log();
    DataBuffer mime;
    other.getMimeDb(mime, log);
    makeMultipart(log);
    return frame.finish(addInnerPart(*Addressed(*this, log), parsePart(mime, log), log));
}

bool ClsMime::AppendPartFromFile(const XString& path) {
    MethodFrame frame(*this, "AppendPartFromFile");
    LogBase& log = frame.log();
    log.LogDataX("path", path);
    auto part = MimeMessage2::createNewObject();
    if (!fillFromFile(*part, path, true, log)) return frame.finish(false);
    makeMultipart(log);
    return frame.finish(addInnerPart(*Addressed(*this, log), std::move(part), log));
}

bool ClsMime::convertToMultipart(TextView method, bool alternative) {
    MethodFrame frame(*this, method);
    LogBase& log = frame.log();
    Addressed part(*this, log, Addressed::partsToo);
    if (!fits(*part, *part, log)) return frame.finish(false);
    part->wrapContent(alternative ? "multipart/alternative" : "multipart/mixed", log);
    return frame.finish(true);
}

bool ClsMime::ConvertToMultipartAlt() { return convertToMultipart("ConvertToMultipartAlt", true); }
bool ClsMime::ConvertToMultipartMixed() { return convertToMultipart("ConvertToMultipartMixed", false); }

Ref<ClsMime> ClsMime::GetPart(int index) {
    MethodFrame frame(*this, "GetPart", MethodFrame::brief);
    Addressed part(*this, frame.log());
    const MimeMessage2* inner = part->getPart(index);
    if (!inner) {
        frame.log().LogError("Failed to get MIME message part");
        frame.log().LogDataLong("num_parts", part->getNumParts());
        frame.log().LogDataLong("requested_part_index", index);
        return nullptr;
    }
    auto object = Ref<ClsMime>::adopt(new ClsMime(m_message, inner->getObjectId()));
    object->put_UseXPkcs7(get_UseXPkcs7());
    return object;
}

bool ClsMime::NewMessageRfc822(ClsMime& other) {
    CritSecPairExitor lock(*this, other);
    MethodFrame frame(*this, "NewMessageRfc822");
    DataBuffer mime;
    other.getMimeDb(mime, frame.log());
    Addressed(*this, frame.log(), Addressed::newContent)->newMessageRfc822(mime.text(), frame.log());
    return frame.finish(true);
}

bool ClsMime::newMultipart(TextView method, void (MimeMessage2::*become)(LogBase&)) {
    MethodFrame frame(*this, method);
    Addressed part(*this, frame.log(), Addressed::newContent);
    ((*part).*become)(frame.log());
    return frame.finish(true);
}

bool ClsMime::NewMultipartAlternative() {
    return newMultipart("NewMultipartAlternative", &MimeMessage2::newMultipartAlternative);
}
bool ClsMime::NewMultipartMixed() { return newMultipart("NewMultipartMixed", &MimeMessage2::newMultipartMixed); }
bool ClsMime::NewMultipartRelated() { return newMultipart("NewMultipartRelated", &MimeMessage2::newMultipartRelated); }

bool ClsMime::RemovePart(int index) {
    MethodFrame frame(*this, "RemovePart");
    Addressed part(*this, frame.log());
    if (auto removed = part->detachPart(index)) HeapTally::giveBack(removed->getHeapSize(true));
    return frame.finish(true);
}

// Header fields

void ClsMime::AddContentLength() {
    MethodFrame frame(*this, "AddContentLength");
    Addressed part(*this, frame.log());
    DataBuffer body;
    part->getEntireBodyDb(body, frame.log());
    part->removeHeaderField("Content-Length", true);
    part->addHeaderField("Content-Length", std::to_string(body.getSize()), frame.log());
}

bool ClsMime::AddHeaderField(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddHeaderField");
    Addressed(*this, frame.log())->addHeaderField(name, value, frame.log());
    return frame.finish(true);
}

void ClsMime::GetEntireHead(XString& out) {
    MethodFrame frame(*this, "GetEntireHead");
    StringBuffer head;
    Addressed(*this, frame.log())->getHeaderText(head, frame.log());
    head.ansiToUtf8();  // some fields are never encoded
    out.takeUtf8Sb(head);
}

bool ClsMime::GetHeaderField(const XString& name, XString& out) {
    MethodFrame frame(*this, "GetHeaderField");
    frame.log().LogDataX("fieldName", name);
    StringBuffer value;
    if (!Addressed(*this, frame.log())->getHeaderField(name, value, frame.log())) return false;
    frame.log().LogData("fieldValue", MimeField::maskedValue(name, value));
    return out.takeUtf8Sb(value);
}

bool ClsMime::GetHeaderFieldAttribute(const XString& name, const XString& parameter, XString& out) {
    MethodFrame frame(*this, "GetHeaderFieldAttribute");
    StringBuffer value;
    return Addressed(*this, frame.log())->getHeaderFieldParam(name, parameter, value) && out.takeUtf8Sb(value);
}

void ClsMime::GetHeaderFieldName(int index, XString& out) {
    MethodFrame frame(*this, "GetHeaderFieldName", MethodFrame::brief);
    StringBuffer name;
    Addressed(*this, frame.log())->getHeaderFieldName(index, name);
    out.takeUtf8Sb(name);
}

void ClsMime::GetHeaderFieldValue(int index, XString& out) {
    MethodFrame frame(*this, "GetHeaderFieldValue", MethodFrame::brief);
    StringBuffer value;
    Addressed(*this, frame.log())->getHeaderFieldValue(index, true, value, frame.log());
    out.takeUtf8Sb(value);
}

void ClsMime::RemoveHeaderField(const XString& name, bool all) {
    MethodFrame frame(*this, "RemoveHeaderField");
    frame.log().LogDataX("fieldName", name);
    frame.log().LogDataBool("allOccurances", all);
    Addressed(*this, frame.log())->removeHeaderField(name, all);
}

bool ClsMime::SetHeaderField(const XString& name, const XString& value) {
    MethodFrame frame(*this, "SetHeaderField");
    Addressed(*this, frame.log())->setHeaderField(name, value, frame.log());
    return frame.finish(true);
}

}  // namespace quarvel
