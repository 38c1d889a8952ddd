#pragma once

#include <vector>

#include "core/ClsBase.h"
#include "mail/api/Email.h"

namespace quarvel {

// A list of mails, as servers send many of them. One that came as text stays text until somebody asks for it; to sort
// or search, its header is enough.
class ClsEmailBundle final : public ClsBase, public SystemCertsHolder {
public:
    static Ref<ClsEmailBundle> createNewCls() { return makeRef<ClsEmailBundle>(); }

    bool toString(XString& out) override;
    size_t getHeapSize() const override;

    // For other classes. None of these clears the log.
    void keepSettings(KeptSettings& kept) const override;
    // What is sent or deleted: the bundle itself, or for a task a copy that was made with the task.
    Ref<ClsEmailBundle> asSent();
    // After one of a copy was sent: the program's own mail has its new Message-ID, too.
    void showMessageId(int index, TextView before, LogBase& log);
    Ref<ClsEmail> getEmailReference(int index, LogBase& log);  // as GetEmail
    bool injectEmail(Ref<ClsEmail> email);                     // itself, no copy; false for none
    // Of a mail as a server has it: private fields in it go, unless who appends it has written them.
    void appendMimeText(StringBuffer mime, bool hasOwnFields = false);

    struct Loading {
        StringBuffer filter;      // a mail that doesn't match is left out; empty: all come
        bool resetDates = false;  // to now
    };
    bool loadXmlSb(TextView xml, const Loading& how, LogBase& log);
    bool loadXmlFile(const XString& path, const Loading& how, LogBase& log);

    // From here on: what JavaScript sees.

    int get_MessageCount() const;

    bool AddEmail(ClsEmail& email);  // a copy
    Ref<ClsEmail> FindByHeader(const XString& name, const XString& value);
    Ref<ClsEmail> GetEmail(int index);  // the one in the list: changes to it are seen here
    Ref<ClsStringArray> GetUidls();
    void GetXml(XString& out);
    bool LoadXml(const XString& path);
    bool LoadXmlString(const XString& xml);
    bool RemoveEmail(ClsEmail& email);
    bool RemoveEmailByIndex(int index);
    bool SaveXml(const XString& path);
    void SortByDate(bool ascending);
    void SortByRecipient(bool ascending);
    void SortBySender(bool ascending);
    void SortBySubject(bool ascending);

private:
    // A text, with its header read apart from it if somebody needed that, or a mail.
    struct Entry {
        std::shared_ptr<const StringBuffer> mime{};
        Email2::Mail header{};
        Ref<ClsEmail> email{};
        size_t heapSize = 0;
        bool isForeign = true;
        bool isRemoved = false;
        std::shared_ptr<Entry> original{};  // of a copy, in its bundle
    };

    void append(Entry entry);
    void remove(size_t index);
    void setEmail(Entry& entry, Ref<ClsEmail> email);
    Ref<ClsEmail> readEmail(const Entry& entry, LogBase& log);
    template <class Use>
    auto withHeader(Entry& entry, Use use);
    int findByField(TextView name, const StringBuffer& value);  // -1: none
    template <class KeyOf>
    void sort(TextView method, bool ascending, KeyOf keyOf);
    void writeXml(StringBuffer& out, LogBase& log);

    std::vector<std::shared_ptr<Entry>> m_entries;
    size_t m_heapSize = 0;
    Ref<ClsEmailBundle> m_original;         // of a copy for a task
    Guarded<Ref<ClsEmailBundle>> m_ofTask;  // none but on the threads of tasks
};

}  // namespace quarvel
