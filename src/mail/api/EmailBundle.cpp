#include "mail/api/EmailBundle.h"

#include <algorithm>

#include "api/StringArray.h"
#include "core/MethodFrame.h"
#include "mail/email/Expression.h"

namespace quarvel {

namespace {

constexpr char uidlField[] = "X-UIDL", idField[] = "Message-ID";

// Up to the first empty line
std::string_view headerOf(std::string_view mime) {
    for (size_t start = 0, end; start < mime.size(); start = end + 1) {
        end = std::min(mime.find('\n', start), mime.size());
        if (mime.substr(start, end - start).find_first_not_of('\r') == std::string_view::npos)
            return mime.substr(0, start);
    }
    return mime;
}

StringBuffer fieldOf(Email2& mail, TextView name) {
    LogNull quiet;
    StringBuffer value;
    mail.root().getHeaderField(name, value, quiet);
    return value;
}

}  // namespace

// Entries. Who holds the bundle may wait for a mail in it, and never the other way round.

size_t ClsEmailBundle::getHeapSize() const { return m_heapSize + getStoreHeapSize(); }

void ClsEmailBundle::append(Entry entry) {
    if (entry.email) {
        CritSecExitor lock(*entry.email);
        entry.heapSize = sizeof(ClsEmail) + entry.email->getHeapSize();
    } else {
        entry.heapSize = entry.mime->getSize();
    }
    CritSecExitor lock(*this);
    m_heapSize += entry.heapSize;
    m_entries.push_back(std::make_shared<Entry>(std::move(entry)));
}

void ClsEmailBundle::remove(size_t index) {
    m_heapSize -= m_entries[index]->heapSize;
    m_entries[index]->isRemoved = true;
    m_entries.erase(m_entries.begin() + ptrdiff_t(index));
}

bool ClsEmailBundle::injectEmail(Ref<ClsEmail> email) {
    if (!email) return false;
    append({.email = std::move(email)});
    return true;
}

void ClsEmailBundle::appendMimeText(StringBuffer mime, bool hasOwnFields) {
    append({.mime = std::make_shared<const StringBuffer>(std::move(mime)), .isForeign = !hasOwnFields});
}

void ClsEmailBundle::keepSettings(KeptSettings& kept) const {
    auto copy = makeRef<ClsEmailBundle>();
    copy->m_original = Ref(const_cast<ClsEmailBundle*>(this));
    copy->setSystemCerts(getSystemCerts());
    {
        CritSecExitor lock(*this);
        copy->m_entries.reserve(m_entries.size());
        for (auto& entry : m_entries)
            copy->m_entries.push_back(std::make_shared<Entry>(
                Entry{.mime = entry->mime,
                      .email = entry->email ? entry->email->cloneEmail() : nullptr,  // shares the contents of its parts
                      .isForeign = entry->isForeign,
                      .original = entry}));
    }
    ClsBase::keepSettings(kept.keepAs(m_ofTask, copy));
}

Ref<ClsEmailBundle> ClsEmailBundle::asSent() {
    const Ref<ClsEmailBundle> copy = m_ofTask.snapshot();
    return copy ? copy : Ref(this);
}

void ClsEmailBundle::showMessageId(int index, TextView before, LogBase& log) {
    const Ref<ClsEmail> sent = m_original ? getEmailReference(index, log) : nullptr;
    StringBuffer id;
    if (!sent || !sent->getHeaderField("Message-ID", id)) return;
    CritSecExitor lock(*m_original);
    Entry& own = *m_entries[size_t(index)]->original;
    if (own.email)
        own.email->renewMessageId(before, id, log);
    else if (!own.isRemoved)
        m_original->setEmail(own, sent);
}

Ref<ClsEmail> ClsEmailBundle::readEmail(const Entry& entry, LogBase& log) {
    if (entry.email) return entry.email;
    DataBuffer mime;
    mime.borrowData(entry.mime->getString(), entry.mime->getSize());
    auto email = ClsEmail::createNewCls();
    return email->loadDb(mime, getSystemCerts().get(), log, entry.isForeign) ? email : nullptr;
}

Ref<ClsEmail> ClsEmailBundle::getEmailReference(int index, LogBase& log) {
    LogContextExitor context(log, "getEmailReference");
    CritSecExitor lock(*this);
    if (index < 0 || index >= get_MessageCount()) {
        log.LogError("No email container at index.");
        log.LogDataLong("index", index);
        return nullptr;
    }
    Entry& entry = *m_entries[size_t(index)];
    if (entry.email) return entry.email;
    if (Ref<ClsEmail> email = readEmail(entry, log)) setEmail(entry, std::move(email));
    return entry.email;
}

// In place of its text: what a program changes in it is what the bundle has from now on.
void ClsEmailBundle::setEmail(Entry& entry, Ref<ClsEmail> email) {
    const size_t size = sizeof(ClsEmail) + email->getHeapSize();
    m_heapSize += size - entry.heapSize;
    entry.heapSize = size;
    entry.email = std::move(email);
    entry.mime = nullptr;
    entry.header = nullptr;
}

// Gives the mail, or one that has its header alone, to a function that nobody disturbs.
template <class Use>
auto ClsEmailBundle::withHeader(Entry& entry, Use use) {
    if (entry.email) {
        CritSecExitor lock(*entry.email);
        return use(entry.email->getEmail2());
    }
    if (!entry.header) {
        LogNull quiet;
        DataBuffer mime;
        mime.appendStr(headerOf(entry.mime->view()));
        mime.appendStr("\r\n\r\n");
        entry.header = Email2::createFromMimeDb(mime, {.isForeign = entry.isForeign}, quiet);
        if (!entry.header) entry.header = Email2::createFromMimeDb({}, {}, quiet);  // it is too long for any reader
        const size_t size = entry.header->getHeapSize();
        entry.heapSize += size;
        m_heapSize += size;
    }
    return use(*entry.header);
}

int ClsEmailBundle::findByField(TextView name, const StringBuffer& value) {
    for (size_t i = 0; i < m_entries.size(); ++i)
        if (withHeader(*m_entries[i], [&](Email2& mail) { return fieldOf(mail, name).equals(value); })) return int(i);
    return -1;
}

// Members

int ClsEmailBundle::get_MessageCount() const {
    CritSecExitor lock(*this);
    return int(m_entries.size());
}

bool ClsEmailBundle::AddEmail(ClsEmail& email) {
    MethodFrame frame(*this, "AddEmail");
    return frame.finish(injectEmail(email.cloneEmail()));
}

Ref<ClsEmail> ClsEmailBundle::GetEmail(int index) {
    MethodFrame frame(*this, "GetEmail");
    return getEmailReference(index, frame.log());
}

Ref<ClsEmail> ClsEmailBundle::FindByHeader(const XString& name, const XString& value) {
    MethodFrame frame(*this, "FindByHeader");
    const int found = findByField(name, value.getUtf8Sb());
    return found < 0 ? nullptr : getEmailReference(found, frame.log());
}

Ref<ClsStringArray> ClsEmailBundle::GetUidls() {
    MethodFrame frame(*this, "GetUidls");
    auto list = makeRef<ClsStringArray>();
    for (auto& entry : m_entries) {
        const StringBuffer uidl = withHeader(*entry, [](Email2& mail) { return fieldOf(mail, uidlField); });
        if (!uidl.isEmpty()) list->appendUtf8(uidl);
    }
    return list;
}

bool ClsEmailBundle::RemoveEmail(ClsEmail& email) {
    MethodFrame frame(*this, "RemoveEmail");
    StringBuffer uidl, id;
    {
        CritSecExitor lock(email);
        uidl = fieldOf(email.getEmail2(), uidlField);
        id = fieldOf(email.getEmail2(), idField);
    }
    int found = uidl.isEmpty() ? -1 : findByField(uidlField, uidl);
    if (found < 0 && !id.isEmpty()) found = findByField(idField, id);
    if (found >= 0) remove(size_t(found));
    return frame.finish(found >= 0);
}

bool ClsEmailBundle::RemoveEmailByIndex(int index) {
    MethodFrame frame(*this, "RemoveEmailByIndex");
    if (index < 0 || index >= get_MessageCount())
        return frame.finish(fail(frame.log(), "Email bundle index out of range."));
    remove(size_t(index));
    return frame.finish(true);
}

// Sorting. Each mail is asked once.

template <class KeyOf>
void ClsEmailBundle::sort(TextView method, bool ascending, KeyOf keyOf) {
    MethodFrame frame(*this, method);
    using Key = decltype(keyOf(std::declval<Email2&>()));
    std::vector<std::pair<Key, size_t>> order;
    order.reserve(m_entries.size());
    for (auto& entry : m_entries) order.emplace_back(withHeader(*entry, keyOf), order.size());
    std::stable_sort(order.begin(), order.end(),
                     [&](auto& a, auto& b) { return ascending ? a.first < b.first : b.first < a.first; });
    std::vector<std::shared_ptr<Entry>> sorted;
    sorted.reserve(order.size());
    for (auto& [key, from] : order) sorted.push_back(std::move(m_entries[from]));
    m_entries = std::move(sorted);
}

void ClsEmailBundle::SortByDate(bool ascending) {
    sort("SortByDate", ascending, [](Email2& mail) { return mail.getDate().getUnixTime64(); });
}

void ClsEmailBundle::SortBySubject(bool ascending) {
    sort("SortBySubject", ascending, [](Email2& mail) { return std::string(fieldOf(mail, "Subject").view()); });
}

void ClsEmailBundle::SortBySender(bool ascending) {
    sort("SortBySender", ascending, [](Email2& mail) {
        LogNull quiet;
        StringBuffer text;
        mail.getFromFull(text, quiet);
        return std::string(text.view());
    });
}

void ClsEmailBundle::SortByRecipient(bool ascending) {
    sort("SortByRecipient", ascending, [](Email2& mail) {
        LogNull quiet;
        StringBuffer text;
        mail.getRecipientFull(Email2::to, 0, text, quiet);
        return std::string(text.view());
    });
}

// XML. The last mail comes first, as in all files that there are.

void ClsEmailBundle::writeXml(StringBuffer& out, LogBase& log) {
    CritSecExitor lock(*this);
    log.LogDataLong("numEmails", get_MessageCount());
    out.append("<email_bundle>\n");
    for (size_t i = m_entries.size(); i-- > 0;) {
        StringBuffer xml;
        Ref<ClsEmail> email = readEmail(*m_entries[i], log);
        if (email && email->getEmailAsXml(false, xml, log))
            out.appendSb(xml);
        else
            log.LogDataLong("failedAt", int64_t(i));
    }
    out.append("</email_bundle>\n");
}

bool ClsEmailBundle::toString(XString& out) {
    LogNull quiet;
    StringBuffer xml;
    writeXml(xml, quiet);
    return out.takeUtf8Sb(xml);
}

void ClsEmailBundle::GetXml(XString& out) {
    MethodFrame frame(*this, "GetXml");
    StringBuffer xml;
    writeXml(xml, frame.log());
    out.takeUtf8Sb(xml);
}

bool ClsEmailBundle::SaveXml(const XString& path) {
    MethodFrame frame(*this, "SaveXml");
    StringBuffer xml("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n");
    writeXml(xml, frame.log());
    if (xml.saveToFile(path, &frame.log())) return frame.finish(true);
    frame.log().LogError("Failed to write XML file");
    frame.log().LogDataX("path", path);
    return frame.finish(false);
}

bool ClsEmailBundle::loadXmlSb(TextView xml, const Loading& how, LogBase& log) {
    std::vector<MimeMessage2::Part> messages;
    if (!MimeMessage2::loadAllFromXml(xml, messages, "mime_message", false, log)) return false;
    if (!how.filter.isEmpty()) log.LogDataSb("filter", how.filter);
    const _qvExpression filter(how.filter);
    const Ref<SystemCerts> keys = getSystemCerts();
    for (auto& message : messages) {
        Email2::Mail mail = Email2::createFromMimeObject(std::move(message), {.keys = keys.get()}, log);
        if (!mail || (!how.filter.isEmpty() && !filter.evaluate(*mail))) continue;
        // The blind recipients are in the mail's list, and in no field.
        mail->root().removeHeaderField("Bcc", true);
        if (how.resetDates) mail->setDateNow(log);
        injectEmail(ClsEmail::wrapEmail2(std::move(mail)));
    }
    return true;
}

bool ClsEmailBundle::loadXmlFile(const XString& path, const Loading& how, LogBase& log) {
    XString file(path);
    if (file.beginsWithUtf8("file:///", true)) file.replaceFirstOccuranceUtf8("file:///", "/", true);
    DataBuffer xml;
    return xml.loadFileX(file, log) && xml.convertXmlToUtf8(log) && loadXmlSb(xml.text(), how, log);
}

bool ClsEmailBundle::LoadXml(const XString& path) {
    MethodFrame frame(*this, "LoadXml");
    return frame.finish(loadXmlFile(path, {}, frame.log()));
}

bool ClsEmailBundle::LoadXmlString(const XString& xml) {
    MethodFrame frame(*this, "LoadXmlString");
    return frame.finish(loadXmlSb(xml, {}, frame.log()));
}

}  // namespace quarvel
