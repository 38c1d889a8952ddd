/*
 * Offers the IMAP commands on mailboxes, searches, copying and moving, and waiting for changes.
 * Nearly all of it is a thin layer: a method passes its name and a lambda to run, and the lambda
 * calls m_session, which holds the connection and the selected mailbox. Results are gathered in
 * locals and become an object only after success, or go straight into the caller's string. The
 * lists of messages made by find carry a mark for UIDs or sequence numbers, which CopyMultiple and
 * MoveMessages read again to address the same messages.
 */
#include "json/api/JsonObject.h"
#include "mail/api/Imap.h"
#include "mail/api/Mailboxes.h"
#include "mail/api/MessageSet.h"

namespace quarvel {

bool ClsImap::SelectMailbox(const XString& name, ProgressEvent* progress) {
    return run("SelectMailbox", progress,
               [&](auto& io, auto& log) { return m_session.selectMailbox(name, false, io, log); });
}

// Differs from SelectMailbox in the flag alone: true opens the mailbox for reading only, as
// EXAMINE does in IMAP.
bool ClsImap::ExamineMailbox(const XString& name, ProgressEvent* progress) {
    return run("ExamineMailbox", progress,
               [&](auto& io, auto& log) { return m_session.selectMailbox(name, true, io, log); });
}

// It is the selected one that is closed.
bool ClsImap::CloseMailbox(const XString& name, ProgressEvent* progress) {
    return run("CloseMailbox", progress, [&](auto& io, auto& log) {
        log.LogDataX("mailbox", name);
        return m_session.closeMailbox(io, log);
    });
}

bool ClsImap::CreateMailbox(const XString& name, ProgressEvent* progress) {
    return run("CreateMailbox", progress, [&](auto& io, auto& log) { return m_session.createMailbox(name, io, log); });
}

bool ClsImap::DeleteMailbox(const XString& name, ProgressEvent* progress) {
    return run("DeleteMailbox", progress, [&](auto& io, auto& log) { return m_session.deleteMailbox(name, io, log); });
}

bool ClsImap::RenameMailbox(const XString& from, const XString& to, ProgressEvent* progress) {
    return run("RenameMailbox", progress,
               [&](auto& io, auto& log) { return m_session.renameMailbox(from, to, io, log); });
}

bool ClsImap::Subscribe(const XString& name, ProgressEvent* progress) {
    return run("Subscribe", progress, [&](auto& io, auto& log) { return m_session.subscribe(name, true, io, log); });
}

bool ClsImap::Unsubscribe(const XString& name, ProgressEvent* progress) {
    return run("Unsubscribe", progress, [&](auto& io, auto& log) { return m_session.subscribe(name, false, io, log); });
}

Ref<ClsMailboxes> ClsImap::list(TextView method, const XString& reference, const XString& pattern, bool subscribedOnly,
                                ProgressEvent* progress) {
    std::vector<ImapMailbox> found;
    // In IMAP "%" matches names within one level of the hierarchy, where "*" would go through all
    // levels. An empty pattern therefore lists one level below the reference.
    const TextView wanted = pattern.isEmpty() ? TextView("%") : TextView(pattern);
    const bool success = run(method, progress, [&](auto& io, auto& log) {
        return m_session.listMailboxes(reference, wanted, subscribedOnly, found, io, log);
    });
    // Null is for failure only. If nothing matches, the caller gets an object with an empty list.
    return success ? makeRef<ClsMailboxes>(std::move(found)) : nullptr;
}

Ref<ClsMailboxes> ClsImap::ListMailboxes(const XString& reference, const XString& pattern, ProgressEvent* progress) {
    return list("ListMailboxes", reference, pattern, false, progress);
}

Ref<ClsMailboxes> ClsImap::ListSubscribed(const XString& reference, const XString& pattern, ProgressEvent* progress) {
    return list("ListSubscribed", reference, pattern, true, progress);
}

bool ClsImap::GetMailboxStatus(const XString& name, XString& out, ProgressEvent* progress) {
    // The session writes into the buffer of out itself, without a local in between; the quota
    // queries below do the same. What it wrote before a failure stays there.
    return run("GetMailboxStatus", progress,
               [&](auto& io, auto& log) { return m_session.getMailboxStatus(name, out.getUtf8SbRw(), io, log); });
}

bool ClsImap::GetQuota(const XString& root, XString& out, ProgressEvent* progress) {
    return run("GetQuota", progress,
               [&](auto& io, auto& log) { return m_session.getQuota(root, out.getUtf8SbRw(), io, log); });
}

bool ClsImap::GetQuotaRoot(const XString& mailbox, XString& out, ProgressEvent* progress) {
    return run("GetQuotaRoot", progress,
               [&](auto& io, auto& log) { return m_session.getQuotaRoot(mailbox, out.getUtf8SbRw(), io, log); });
}

bool ClsImap::SetQuota(const XString& root, const XString& resource, int limit, ProgressEvent* progress) {
    return run("SetQuota", progress,
               [&](auto& io, auto& log) { return m_session.setQuota(root, resource, limit, io, log); });
}

// Messages

template <class Find>
Ref<ClsMessageSet> ClsImap::find(TextView method, bool uid, ProgressEvent* progress, Find find) {
    // Filled by the lambda while run is at work and moved into the set only after run succeeded.
    // The flag uid has to match what the command returned, because the set passes it on: UID 812
    // taken for a sequence number would mean another message.
    MessageNumbers found;
    return run(method, progress, [&](auto& io, auto& log) { return find(found, io, log); })
               ? ClsMessageSet::create(std::move(found), uid)
               : nullptr;
}

Ref<ClsMessageSet> ClsImap::Search(const XString& criteria, bool uid, ProgressEvent* progress) {
    // The same uid goes to the command and to the set, which keeps the two in agreement.
    return find("Search", uid, progress,
                [&](auto& found, auto& io, auto& log) { return m_session.search(criteria, uid, found, io, log); });
}

Ref<ClsMessageSet> ClsImap::Sort(const XString& sortCriteria, const XString& charset, const XString& searchCriteria,
                                 bool uid, ProgressEvent* progress) {
    return find("Sort", uid, progress, [&](auto& found, auto& io, auto& log) {
        return m_session.sort(sortCriteria, charset, searchCriteria, uid, found, io, log);
    });
}

Ref<ClsMessageSet> ClsImap::GetAllUids(ProgressEvent* progress) {
    // This command yields UIDs, so the mark is fixed to true; the caller has no choice as in
    // Search. CheckForNewEmail does likewise.
    return find("GetAllUids", true, progress,
                [&](auto& found, auto& io, auto& log) { return m_session.getAllUids(found, io, log); });
}

Ref<ClsMessageSet> ClsImap::CheckForNewEmail(ProgressEvent* progress) {
    return find("CheckForNewEmail", true, progress,
                [&](auto& found, auto& io, auto& log) { return m_session.checkForNewEmail(found, io, log); });
}

Ref<ClsJsonObject> ClsImap::ThreadCmd(const XString& algorithm, const XString& charset, const XString& searchCriteria,
                                      bool uid, ProgressEvent* progress) {
    Ref<ClsJsonObject> threads;
    run("ThreadCmd", progress, [&](auto& io, auto& log) {
        StringBuffer json;
        if (!m_session.thread(algorithm, charset, searchCriteria, uid, json, io, log)) return false;
        const Ref<ClsJsonObject> loaded = makeRef<ClsJsonObject>();
        // The reply is turned into JSON text and parsed here. threads is set only if that works,
        // so the caller gets either a loaded object or null.
        if (loaded->loadJson(json, log)) threads = loaded;
        return bool(threads);
    });
    return threads;
}

bool ClsImap::Copy(uint32_t id, bool uid, const XString& mailbox, ProgressEvent* progress) {
    StringBuffer number;
    // One message is sent as a set of one: the copy command takes text, as it does for
    // CopyMultiple and CopySequence.
    number.appendUInt32(id);
    return run("Copy", progress, [&](auto& io, auto& log) {
        // Only a sequence number is refused for being 0. The test sits inside run, so that the
        // message lands in the log of this call.
        if (!id && !uid) return fail(log, "Invalid sequence number. IMAP sequence numbers begin at 1 (not 0).");
        return m_session.copyMessages(number, uid, mailbox, "imapCopyResponse", io, log);
    });
}

bool ClsImap::CopyMultiple(ClsMessageSet& messages, const XString& mailbox, ProgressEvent* progress) {
    // Taken once before run, so the test for emptiness and the copying work on the same numbers.
    const MessageNumbers numbers = messages.getNumbers();
    if (!numbers.empty())
        return run("CopyMultiple", progress, [&](auto& io, auto& log) {
            // Called for one set at a time. It uses the uid it is handed with the set, not the
            // flag of the caller's message set.
            const auto copy = [&](TextView set, bool uid) {
                return m_session.copyMessages(set, uid, mailbox, "imapCopyMultipleResponse", io, log);
            };
            // Without a selected mailbox the numbers have no meaning, so this is tested before
            // forMovingSets begins.
            return m_session.checkSelected(log) &&
                   ImapMessages(m_session, io, log).forMovingSets(numbers, messages.get_HasUids(), copy);
        });
    // An empty set never reaches run: nothing is sent, only a log entry is made, and the call
    // succeeds.
    MethodFrame frame(*this, "CopyMultiple", MethodFrame::waiting);
    frame.log().LogInfo("Message set is empty.");
    return true;
}

bool ClsImap::CopySequence(uint32_t start, int count, const XString& mailbox, ProgressEvent* progress) {
    StringBuffer set;
    set.appendUInt32(start);
    if (count > 1) {
        set.append(":");
        // The last number is included, hence the - 1: start 5 and count 3 give "5:7", while count
        // 1 gives just "5". The sum is made in 64 bits and capped: start 4294967290 with count 10
        // would reach 4294967299, which in 32 bits wraps to 3 and would name quite different
        // messages.
        set.appendUInt32(uint32_t(std::min<uint64_t>(uint64_t(start) + uint32_t(count) - 1, UINT32_MAX)));
    }
    // A count of zero or less is no failure: it is logged below and reported as success, again
    // without run.
    if (count > 0)
        return run("CopySequence", progress, [&](auto& io, auto& log) {
            return m_session.copyMessages(set, false, mailbox, "imapCopySequenceResponse", io, log);
        });
    MethodFrame frame(*this, "CopySequence", MethodFrame::waiting);
    frame.log().LogInfo("Count is <= 0.");
    return true;
}

bool ClsImap::MoveMessages(ClsMessageSet& messages, const XString& mailbox, ProgressEvent* progress) {
    return run("MoveMessages", progress, [&](auto& io, auto& log) {
        const MessageNumbers numbers = messages.getNumbers();
        // Unlike in CopyMultiple, the empty set is found inside run, so what run does happens in
        // this case too. The comma expression logs first and then yields true, which keeps the
        // lambda's return type bool.
        if (numbers.empty()) return (log.LogInfo("The message set is empty."), true);
        const auto move = [&](TextView set, bool uid) { return m_session.moveMessages(set, uid, mailbox, io, log); };
        // The numbers are split into sets, and move is called for them with their own uid flag,
        // just as copy is above.
        return ImapMessages(m_session, io, log).forMovingSets(numbers, messages.get_HasUids(), move);
    });
}

bool ClsImap::Expunge(ProgressEvent* progress) {
    return run("Expunge", progress, [&](auto& io, auto& log) { return m_session.expunge(io, log); });
}

bool ClsImap::ExpungeAndClose(ProgressEvent* progress) {
    return run("ExpungeAndClose", progress, [&](auto& io, auto& log) { return m_session.expungeAndClose(io, log); });
}

// Waiting for news

bool ClsImap::IdleStart(ProgressEvent* progress) {
    // The three idle calls belong together: start, then any number of checks, then done. An IMAP
    // server in IDLE expects no other command until the client has ended it, so IdleDone has to
    // come before the next fetch or search.
    return run("IdleStart", progress, [&](auto& io, auto& log) { return m_session.idleStart(io, log); });
}

bool ClsImap::IdleCheck(int timeoutMs, XString& out, ProgressEvent* progress) {
    return run("IdleCheck", progress, [&](auto& io, auto& log) {
        // A negative timeout is taken as 0. Converted directly, -1 would become 4294967295 ms, a
        // wait of more than 49 days.
        return m_session.idleCheck(uint32_t(std::max(timeoutMs, 0)), out.getUtf8SbRw(), io, log);
    });
}

bool ClsImap::IdleDone(ProgressEvent* progress) {
    return run("IdleDone", progress, [&](auto& io, auto& log) { return m_session.idleDone(io, log); });
}

}  // namespace quarvel
