#include "mail/mime/MimeMessage2.h"

#include <algorithm>
#include <atomic>

#include "core/Ascii.h"
#include "core/Crc32.h"
#include "core/LogBase.h"
#include "header/Boundary.h"
#include "header/EmailAddress.h"
#include "header/ParamPieces.h"
#include "header/ParamString.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr char typeField[] = "Content-Type", dispositionField[] = "Content-Disposition",
               encodingField[] = "Content-Transfer-Encoding", idField[] = "Content-ID";

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n";
    size_t from = text.find_first_not_of(blanks);
    return from == npos ? std::string_view() : text.substr(from, text.find_last_not_of(blanks) + 1 - from);
}

// The value without what may follow it.
void readPlainValue(const MimeHeader& header, TextView name, StringBuffer& out, const char* ends = ";") {
    const MimeField* field = header.findField(name);
    std::string_view value = field ? field->value().view() : std::string_view();
    out.setString(trimmed(value.substr(0, value.find_first_of(ends))));
}

bool isIn(const StringBuffer& text, std::initializer_list<const char*> texts) {
    return std::any_of(texts.begin(), texts.end(), [&](const char* one) { return text.equals(one); });
}

void stripPath(StringBuffer& name) {
    size_t slash = name.view().find_last_of("/\\");
    if (slash != npos) name.removeChunk(0, slash + 1);
}

}  // namespace

uint64_t MimeMessage2::nextId() {
    static std::atomic<uint64_t> last{0};
    return ++last;
}

MimeMessage2::~MimeMessage2() {
    if (m_index) m_index->erase(m_id);
}

void MimeMessage2::clear() {
    m_sentBytes.reset();
    m_isCharsetGuessed = false;
    m_rawMime.clearWithDeallocate();
    m_body.clearWithDeallocate();
    m_rawLender.reset();
    m_bodyLender.reset();
    m_watchedSum = 0;
    m_fileCharset.clear();
    m_contentType.clear();
    m_header.clear();
    for (StringBuffer* text : {&m_disposition, &m_filename, &m_transferEncoding, &m_contentId}) text->weakClear();
    m_parts.clear();
}

void MimeMessage2::takeContentsOf(MimeMessage2& other, LogBase&) {
    if (this == &other) return;
    // The other one may be in this one.
    std::vector<Part> parts;
    parts.swap(other.m_parts);
    std::vector<Part> former;
    former.swap(m_parts);
    clear();
    // As they are: an attachment's charset is in its header alone.
    m_charset = other.m_charset;
    m_fileCharset = other.m_fileCharset;
    m_contentType = other.m_contentType;
    m_disposition = other.m_disposition;
    m_filename = other.m_filename;
    m_transferEncoding = other.m_transferEncoding;
    m_contentId = other.m_contentId;
    m_header.copyFrom(other.m_header);
    m_body.takeDb(other.m_body);
    m_rawMime.takeDb(other.m_rawMime);
    m_watchedSum = other.m_watchedSum;
    m_sentBytes = std::move(other.m_sentBytes);
    m_sentSum = other.m_sentSum;
    for (Part& part : parts) addPart(std::move(part));
}

// A buffer copies what it borrowed before it changes anything.
void MimeMessage2::copyShared(DataBuffer& from, Lender& lender, DataBuffer& to, Lender& toLender) {
    constexpr size_t worthSharing = 1000;
    if (from.getSize() < worthSharing) {
        to.copyFrom(from);
        return;
    }
    if (!from.isBorrowed()) {
        lender = std::make_shared<const DataBuffer>(std::move(from));
        from.borrowData(lender->bytes());
    }
    toLender = lender;
    to.borrowData(from.bytes());
}

MimeMessage2::Part MimeMessage2::clone() {
    auto copy = createNewObject();
    copy->m_charset = m_charset;
    copy->m_fileCharset = m_fileCharset;
    copy->m_contentType = m_contentType;
    copy->m_disposition = m_disposition;
    copy->m_filename = m_filename;
    copy->m_transferEncoding = m_transferEncoding;
    copy->m_contentId = m_contentId;
    copy->m_useMmDescription = m_useMmDescription;
    copy->m_watchedSum = m_watchedSum;
    copy->m_sentBytes = m_sentBytes;
    copy->m_sentSum = m_sentSum;
    copy->m_header.copyFrom(m_header);
    copyShared(m_body, m_bodyLender, copy->m_body, copy->m_bodyLender);
    copyShared(m_rawMime, m_rawLender, copy->m_rawMime, copy->m_rawLender);
    for (Part& part : m_parts) copy->addPart(part->clone());
    return copy;
}

// Parts

void MimeMessage2::joinIndex(Index* index) {
    if (m_index) m_index->erase(m_id);
    m_index = index;
    if (m_index) m_index->emplace(m_id, this);
    for (Part& part : m_parts) part->joinIndex(index);
}

void MimeMessage2::insertPart(size_t at, Part part) {
    if (!part) return;
    part->m_parent = this;
    if (m_index || part->m_index) part->joinIndex(m_index);
    m_parts.insert(m_parts.begin() + ptrdiff_t(at), std::move(part));
}

MimeMessage2* MimeMessage2::getPart(int index) const {
    return index >= 0 && index < getNumParts() ? m_parts[size_t(index)].get() : nullptr;
}

MimeMessage2::Part MimeMessage2::detachPart(int index) {
    if (!getPart(index)) return nullptr;
    Part part = std::move(m_parts[size_t(index)]);
    m_parts.erase(m_parts.begin() + index);
    part->m_parent = nullptr;
    if (part->m_index) part->joinIndex(nullptr);
    return part;
}

void MimeMessage2::removeAllParts() { m_parts.clear(); }

int MimeMessage2::getLevel() const {
    int level = 0;
    for (const MimeMessage2* part = m_parent; part; part = part->m_parent) ++level;
    return level;
}

int MimeMessage2::getHeight() const {
    int height = 0;
    for (const Part& part : m_parts) height = std::max(height, part->getHeight() + 1);
    return height;
}

uint64_t MimeMessage2::checksum() const {
    uint64_t sum = 1;
    auto add = [&](const void* bytes, size_t size) {
        constexpr uint64_t prime = 0x100000001B3;
        sum = (sum ^ (uint64_t(size) << 32 | crc32(0, bytes, size))) * prime;
    };
    for (int i = 0; i < m_header.getNumFields(); ++i)
        for (const StringBuffer* text : {&m_header.getFieldAt(i)->name(), &m_header.getFieldAt(i)->value()})
            add(text->getString(), text->getSize());
    add(m_body.getData(), m_body.getSize());
    for (const Part& part : m_parts) {
        uint64_t inner = part->checksum();
        add(&inner, sizeof inner);
    }
    return sum == 0 ? 1 : sum;
}

size_t MimeMessage2::getHeapSize(bool withParts) const {
    auto shareOf = [](const DataBuffer& buffer, const Lender& lender) {
        return buffer.isBorrowed() ? buffer.getSize() / size_t(std::max(1L, lender.use_count())) : buffer.getCapacity();
    };
    size_t size =
        sizeof *this + m_header.getHeapSize() + shareOf(m_body, m_bodyLender) + shareOf(m_rawMime, m_rawLender);
    if (m_sentBytes) size += m_sentBytes->getSize() / size_t(std::max(1L, m_sentBytes.use_count()));
    if (withParts)
        for (const Part& part : m_parts) size += part->getHeapSize(true);
    return size;
}

MimeMessage2::Part MimeMessage2::replacePart(int index, Part part) {
    if (!part || !getPart(index)) return nullptr;
    std::swap(part, m_parts[size_t(index)]);
    m_parts[size_t(index)]->m_parent = this;
    m_parts[size_t(index)]->joinIndex(m_index);
    part->m_parent = nullptr;
    part->joinIndex(nullptr);
    return part;
}

MimeMessage2::Part MimeMessage2::extractAppleDoubleDataFork() {
    return getContentType().equals("multipart/appledouble") ? detachPart(1) : nullptr;
}

void MimeMessage2::takeBody(DataBuffer& out) {
    out.clear();
    out.takeDb(m_body);
}

// Header fields

bool MimeMessage2::getHeaderField(TextView name, StringBuffer& out, LogBase& log) const {
    out.weakClear();
    return m_header.getMimeFieldUtf8(name, out) && (out.decodeMimeWordsIfPresent(log), true);
}

bool MimeMessage2::getHeaderFieldValue(int index, bool decode, StringBuffer& out, LogBase& log) const {
    out.weakClear();
    if (!m_header.getFieldValueByIndex(index, out)) return false;
    if (decode) out.decodeMimeWordsIfPresent(log);
    return true;
}

bool MimeMessage2::getHeaderFieldName(int index, StringBuffer& out) const {
    out.weakClear();
    return m_header.getFieldNameByIndex(index, out);
}

bool MimeMessage2::getHeaderFieldParam(TextView fieldName, TextView paramName, StringBuffer& out) const {
    return m_header.getSubFieldUtf8(fieldName, paramName, out);
}

void MimeMessage2::getHeaderAddresses(TextView name, ExtPtrArray<_qvEmailAddress>& list, LogBase& log) const {
    const MimeField* field = m_header.findField(name);
    if (!field) return;
    int first = list.getSize();
    _qvEmailAddress::parseEmailAddressList(field->value(), list, 0, log);
    for (int i = first; i < list.getSize(); ++i) list.elementAt(i)->displayName.qbDecodeToUtf8();
}

void MimeMessage2::addHeaderField(TextView name, TextView value, LogBase& log, bool atTop) {
    if (name.isNone()) return;
    m_header.addMimeField(trimmed(name), value.isNone() ? "" : trimmed(value), atTop, log);
    refreshCachedField(trimmed(name), log);
}

void MimeMessage2::changeHeaderField(TextView name, TextView value, const MimeHeader::Change& change, LogBase& log) {
    if (name.isNone()) return;
    m_header.replaceOrAddMimeField(trimmed(name), trimmed(value), change, log);
    refreshCachedField(trimmed(name), log);
}

void MimeMessage2::removeHeaderField(TextView name, bool all) {
    LogNull log;
    m_header.removeMimeField(trimmed(name), all);
    refreshCachedField(trimmed(name), log);
}

void MimeMessage2::refreshCachedFields(LogBase& log) {
    for (const char* name : {typeField, dispositionField, encodingField, idField}) refreshCachedField(name, log);
}

void MimeMessage2::refreshCachedField(TextView name, LogBase& log) {
    if (equalIgnoringCase(name, typeField))
        readContentType(log);
    else if (equalIgnoringCase(name, dispositionField))
        readContentDisposition(log);
    else if (equalIgnoringCase(name, encodingField))
        readPlainValue(m_header, encodingField, m_transferEncoding, ";(");  // a comment
    else if (equalIgnoringCase(name, idField))
        readPlainValue(m_header, idField, m_contentId);
}

// Content-Type

void MimeMessage2::readContentType(LogBase& log) {
    const MimeField* field = m_header.findField(typeField);
    m_contentType.parseValue(field ? TextView(field->value()) : nullptr, m_charset, log);
}

void MimeMessage2::getContentTypeValue(const _qvCharset& charset, StringBuffer& out) const {
    m_contentType.buildValue(out, charset, false, false);
    // These two have other names among mail programs.
    if (charset.getCodePage() == codepage::utf16)
        out.replaceFirstOccurrence("charset=unicode", "charset=utf-16", false);
    else if (charset.getCodePage() == codepage::utf16BE)
        out.replaceFirstOccurrence("charset=unicodefffe", "charset=utf-16be", false);
}

void MimeMessage2::rewriteContentTypeField(LogBase& log) {
    // Parameters need a type. This is the one that no type means.
    if (getContentType().isEmpty() && getCodePage() != 0) m_contentType.m_mediaType.setString("text/plain");
    StringBuffer value;
    getContentTypeValue(getCodePage() != 0 ? m_charset : m_fileCharset, value);
    m_header.replaceMimeFieldUtf8(typeField, value, log);
}

bool MimeMessage2::changeContentType(TextView type) {
    StringBuffer& current = m_contentType.m_mediaType;
    std::string_view text = trimmed(type);
    if (current.equalsNoCase(text)) return false;
    StringBuffer changed(text);
    changed.toLowerCase();
    current.takeSb(changed);
    if (current.beginsWith("image/") || current.beginsWith("text/") ||
        isIn(current, {"application/octet-stream", "multipart/mixed", "multipart/alternative", "multipart/related",
                       "message/rfc822"}))
        for (StringBuffer* field : {&m_contentType.m_protocol, &m_contentType.m_micalg, &m_contentType.m_smimeType})
            field->weakClear();
    return true;
}

void MimeMessage2::setContentType(TextView type, bool rewrite, LogBase& log) {
    if (changeContentType(type) && rewrite) rewriteContentTypeField(log);
}

void MimeMessage2::setTypeField(StringBuffer& field, TextView text, LogBase& log) {
    if (field.equals(trimmed(text))) return;
    field.setString(StringBuffer(trimmed(text)));
    rewriteContentTypeField(log);
}

void MimeMessage2::setContentTypeFields(const TypeFields& fields, LogBase& log) {
    if (!fields.type.isNone()) changeContentType(fields.type);
    const std::pair<StringBuffer&, TextView> texts[] = {
        {m_contentType.m_name, fields.name},           {m_contentType.m_protocol, fields.protocol},
        {m_contentType.m_micalg, fields.micalg},       {m_contentType.m_boundary, fields.boundary},
        {m_contentType.m_smimeType, fields.smimeType}, {m_contentType.m_typeParam, fields.typeParam}};
    for (auto& [field, text] : texts)
        if (!text.isNone()) field.setString(StringBuffer(trimmed(text)));
    if (fields.boundary.isNone() && !isMultipart()) m_contentType.m_boundary.weakClear();
    rewriteContentTypeField(log);
}

void MimeMessage2::setNewContentType(const TypeFields& fields, LogBase& log) {
    m_contentType.clear();
    setContentTypeFields(fields, log);
}

void MimeMessage2::setFormatFlowed(bool isFlowed, LogBase& log) {
    if (m_contentType.m_formatFlowed == isFlowed) return;
    m_contentType.m_formatFlowed = isFlowed;
    rewriteContentTypeField(log);
}

void MimeMessage2::appendTextCharset(StringBuffer& out) const {
    if (getContentType().beginsWith("text") || getContentType().beginsWith("message")) out.append(getCharsetName());
}

void MimeMessage2::setCharset(const _qvCharset& charset, LogBase& log) {
    if (charset.getCodePage() == getCodePage()) return;
    m_charset = charset;
    rewriteContentTypeField(log);
}

void MimeMessage2::setFileCharset(const _qvCharset& charset, LogBase& log) {
    m_fileCharset = charset;
    rewriteContentTypeField(log);
}

bool MimeMessage2::setCharsetName(TextView name, LogBase& log) {
    _qvCharset charset;
    if (!charset.setByName(name)) return false;
    setCharset(charset, log);
    return true;
}

void MimeMessage2::clearCharset(LogBase& log) { setCharset({}, log); }

// Content-Disposition and Content-Transfer-Encoding

void MimeMessage2::readContentDisposition(LogBase& log) {
    m_disposition.weakClear();
    m_filename.weakClear();
    const MimeField* field = m_header.findField(dispositionField);
    if (!field) return;
    ParamString protectedText;
    protectedText.setString(field->value(), true);
    // Blanks mean nothing outside of quotes.
    std::string text(protectedText.view());
    std::erase_if(text, [](char c) { return c == ' ' || c == '\t'; });
    std::string_view rest = text;
    m_disposition.setString(rest.substr(0, rest.find(';')));

    ParamPieces pieces;
    for (size_t at = m_disposition.getSize(); (at = rest.find_first_not_of(";=", at)) != npos;) {
        size_t equals = rest.find('=', at), from = rest.find_first_not_of('=', equals);
        if (equals == npos || from == npos) break;
        std::string_view name = rest.substr(at, equals - at), marked = rest.substr(from, rest.find(';', from) - from);
        name.remove_prefix(name.find_last_of(';') + 1);  // a word without a value before it
        const std::string value = protectedText.original(marked);
        at = from + marked.size();
        if (equalIgnoringCase(name, "filename")) {
            m_filename.setString(value);
            return;
        }
        if (equalIgnoringCase(name.substr(0, 9), "filename*")) pieces.add(name, value);
    }
    pieces.decode(m_filename, log);
}

void MimeMessage2::setDisposition(TextView disposition, TextView filename, LogBase& log) {
    StringBuffer value(disposition);
    value.trim();
    if (!filename.empty()) {
        value.append(value.isEmpty() ? "attachment; filename=\"" : "; filename=\"");
        ParamString::appendEscaped(filename, value);
        value.appendChar('"');
    }
    setHeaderField(dispositionField, value, log);
}

void MimeMessage2::setDispositionValue(TextView disposition, LogBase& log) {
    setDisposition(disposition, trimmed(disposition).empty() ? TextView() : TextView(m_filename), log);
}

std::string_view MimeMessage2::getBareContentId() const {
    std::string_view id = m_contentId.view();
    if (id.starts_with('<')) id.remove_prefix(1);
    if (id.ends_with('>')) id.remove_suffix(1);
    return id;
}

void MimeMessage2::setFilename(TextView filename, LogBase& log) { setDisposition(m_disposition, filename, log); }

void MimeMessage2::setTransferEncoding(TextView encoding, LogBase& log) {
    setHeaderField(encodingField, encoding, log);
}

void MimeMessage2::stripPathsFromNames(LogBase& log) {
    if (m_filename.containsAnyOf("/\\")) {
        StringBuffer name(m_filename);
        stripPath(name);
        setFilename(name, log);
    }
    if (getName().containsAnyOf("/\\")) {
        stripPath(m_contentType.m_name);
        rewriteContentTypeField(log);
    }
    for (Part& part : m_parts) part->stripPathsFromNames(log);
}

// Other kinds of messages

void MimeMessage2::newMultipart(TextView type, TextView reportType, LogBase& log) {
    clear();
    m_contentType.m_mediaType.setString(type);
    m_contentType.m_reportType.setString(trimmed(reportType));
    m_contentType.m_reportType.toLowerCase();
    generateMimeBoundary(m_contentType.m_boundary);
    rewriteContentTypeField(log);
}

void MimeMessage2::wrapContent(TextView multipartType, LogBase& log) {
    auto inner = createNewObject();
    inner->takeContentsOf(*this, log);
    MimeHeader former(inner->header());
    inner->removeNonContentFields();
    newMultipart(multipartType, nullptr, log);
    for (int i = 0; i < former.getNumFields(); ++i) {
        const MimeField& field = *former.getFieldAt(i);
        if (!inner->header().hasField(field.name())) addHeaderField(field.name(), field.value(), log);
    }
    moveHeaderFieldToEnd(typeField);
    addPart(std::move(inner));
}

void MimeMessage2::newMessageRfc822(TextView mime, LogBase& log) {
    StringBuffer text(mime);  // it may be of this part
    clear();
    m_charset.clear();  // the message has its own
    setContentType("message/rfc822", true, log);
    m_body.takeSb(text);
}

void MimeMessage2::replaceContentBy(MimeMessage2& other, LogBase& log) {
    std::vector<Part> parts, former;
    parts.swap(other.m_parts);
    former.swap(m_parts);  // the other one may be among them
    for (const char* name : {typeField, dispositionField, encodingField}) m_header.removeMimeField(name, true);
    m_header.mergeFrom(other.m_header, log);
    refreshCachedFields(log);
    m_charset = other.m_charset;
    m_body.takeDb(other.m_body);
    m_sentBytes = std::move(other.m_sentBytes);
    m_sentSum = other.m_sentSum;
    m_rawMime.clearWithDeallocate();
    for (Part& part : parts) addPart(std::move(part));
}

}  // namespace quarvel
