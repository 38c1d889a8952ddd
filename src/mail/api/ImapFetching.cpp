/*
 * Fetches messages and headers from an IMAP mailbox and hands them out as mail objects, bundles,
 * MIME text or raw bytes. The fetching methods give run a lambda, which works through a
 * short-lived ImapMessages over m_session. For many messages a Many carries the request and the
 * outcome: chooseRange turns a range into numbers, then fetchMany takes one message at a time,
 * while fetchHeaders asks for whole sets. Mail objects and headers get extra fields through
 * ImapFields; MIME text and bytes go without them. Certificates must be added before a fetch to be
 * in the store that loadDb is given.
 */
#include <algorithm>
#include <map>

#include "api/BinData.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "mail/api/EmailBundle.h"
#include "mail/api/Imap.h"
#include "mail/api/ImapFields.h"
#include "mail/api/MessageSet.h"
#include "mail/imap/MimeAsText.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

// One message

Ref<ClsEmail> ClsImap::fetchEmail(ImapMessages& messages, ImapMessageId id, ImapMsgSummary* structure, LogBase& log) {
    ImapMsgSummary message;
    DataBuffer mime;
    // The caller chooses with structure: null when attachments are to come along, otherwise a
    // summary whose attachment list is read further down, after this call.
    if (!messages.fetchComplete(id, structure, message, mime)) return nullptr;
    Ref<ClsEmail> email = makeRef<ClsEmail>();
    if (!email->loadDb(mime, getSystemCerts().get(), log)) {
        log.LogError("Failed to load MIME");
        return nullptr;
    }
    ImapFields fields;
    if (!message.internalDate.isEmpty()) fields.add("qvx-imap-internaldate", message.internalDate);
    // The id asked for is only the fallback. If message 5 was fetched by sequence number and its
    // summary tells UID 812, addId writes 812 and "YES".
    fields.addId(id, message, known(&ImapState::place));
    fields.addFlags(message.flags);
    // A mail that was fetched whole gets no attachment fields at all, not even a count of 0.
    if (structure) fields.addAttachments(structure->attachments);
    fields.setIn(*email, log);
    return email;
}

// The result of run is dropped here: a null return is what tells the caller of a failure.
Ref<ClsEmail> ClsImap::FetchSingle(uint32_t id, bool uid, ProgressEvent* progress) {
    Ref<ClsEmail> email;
    run("FetchSingle", progress, [&](auto& io, auto& log) {
        ImapMessages messages(m_session, io, log);
        ImapMsgSummary structure;
        // The empty summary lives in the lambda, so fetchEmail has to be done with it before the
        // lambda returns; the mail keeps only the fields made from it.
        email = fetchEmail(messages, {id, uid}, get_AutoDownloadAttachments() ? nullptr : &structure, log);
        return bool(email);
    });
    return email;
}

// Serves both text variants, which differ in where the text goes. The method name is passed in so
// that run is told the public one. On a failed fetch out isn't touched.
bool ClsImap::fetchAsText(TextView method, ImapMessageId id, XString& out, ProgressEvent* progress) {
    return run(method, progress, [&](auto& io, auto& log) {
        ImapMsgSummary message;
        DataBuffer mime;
        if (!ImapMessages(m_session, io, log).fetchComplete(id, nullptr, message, mime)) return false;
        mimeToText(mime, out, log);
        return true;
    });
}

bool ClsImap::FetchSingleAsMime(uint32_t id, bool uid, XString& out, ProgressEvent* progress) {
    return fetchAsText("FetchSingleAsMime", {id, uid}, out, progress);
}

// The builder is replaced after a failure too, then with the empty text, so its earlier content
// never outlasts the call.
bool ClsImap::FetchSingleAsMimeSb(uint32_t id, bool uid, ClsStringBuilder& out, ProgressEvent* progress) {
    XString text;
    const bool success = fetchAsText("FetchSingleAsMimeSb", {id, uid}, text, progress);
    out.replace(text);
    return success;
}

bool ClsImap::FetchSingleBd(uint32_t id, bool uid, ClsBinData& out, ProgressEvent* progress) {
    DataBuffer mime;
    const bool success = run("FetchSingleBd", progress, [&](auto& io, auto& log) {
        ImapMsgSummary message;
        return ImapMessages(m_session, io, log).fetchComplete({id, uid}, nullptr, message, mime);
    });
    // As with the string builder, this happens on failure as well: out then holds whatever the
    // fetch left in mime, not its old bytes.
    out.replace(mime);
    return success;
}

// Headers

static void addSummary(const ImapMsgSummary& message, const ImapPlace& place, ImapFields& fields) {
    // The sequence number goes in marked as such, and addId prefers the UID if the summary has
    // one. Both the single header and the bundles of headers get their id this way.
    fields.addId({message.sequenceNumber, false}, message, place);
    fields.addFlags(message.flags);
}

Ref<ClsEmail> ClsImap::FetchSingleHeader(uint32_t id, bool uid, ProgressEvent* progress) {
    Ref<ClsEmail> email;
    run("FetchSingleHeader", progress, [&](auto& io, auto& log) {
        ImapMsgSummary message;
        if (!ImapMessages(m_session, io, log).fetchSummary({id, uid}, ImapMessages::headerItems, message))
            return fail(log, "fetchSummary failed.");
        const DataBuffer* const header = message.getBody("HEADER");
        // A local mail is filled first and handed to email as the last step, so a failure on the
        // way leaves the caller with null and not with a half-made mail.
        const Ref<ClsEmail> made = makeRef<ClsEmail>();
        if (!header || !made->loadDb(*header, getSystemCerts().get(), log)) return fail(log, "Failed to load MIME");
        // Signature parts must go before the attachments are counted and numbered. Of "a.pdf" and
        // "smime.p7s" one is left: the count field says 1 and only the fields ending in "-1" are
        // written.
        std::erase_if(message.attachments, [](auto& own) { return own.filename.endsWith(".p7s"); });
        ImapFields fields;
        addSummary(message, known(&ImapState::place), fields);
        fields.addNumber("qvx-imap-totalSize", message.totalSize);
        fields.addAttachments(message.attachments);
        fields.setIn(*made, log);
        email = made;
        return true;
    });
    return email;
}

bool ClsImap::FetchSingleHeaderAsMime(uint32_t id, bool uid, XString& out, ProgressEvent* progress) {
    return run("FetchSingleHeaderAsMime", progress, [&](auto& io, auto& log) {
        ImapMsgSummary message;
        if (!ImapMessages(m_session, io, log).fetchSummary({id, uid}, ImapMessages::headerItems, message)) return false;
        const DataBuffer* const header = message.getBody("HEADER");
        if (!header) return false;
        std::string_view text = header->text();
        // Line breaks before the first field are cut off. With nothing but line breaks the search
        // returns npos, and min turns that into the full length, so the text becomes empty;
        // remove_prefix must not be given more than the size.
        text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
        out.setFromAnsi(text);
        return true;
    });
}

bool ClsImap::SetDecryptCert(ClsCert& cert) {
    MethodFrame frame(*this, "SetDecryptCert", MethodFrame::waiting);
    // The certificate stays locked while it is merged and added. If merging fails, the addition is
    // not tried.
    CritSecExitor lock(cert);
    return frame.finish(mergeSysCerts(cert, frame.log()) &&
                        getSystemCerts()->addCertificate(cert.getCertPtr(), frame.log()));
}

bool ClsImap::SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetDecryptCert2", MethodFrame::waiting);
    CritSecPairExitor lock(cert, key);
    // The key has to be set before the certificate goes into the store, and the pointer is tested
    // because cert may hold no certificate.
    const bool success = cert.setPrivateKey(key, frame.log()) && cert.getCertPtr() &&
                         getSystemCerts()->addCertificate(cert.getCertPtr(), frame.log());
    // Runs whether or not the steps above worked, and its own outcome is not part of the result,
    // unlike in SetDecryptCert.
    mergeSysCerts(cert, frame.log());
    return frame.finish(success);
}

// Many messages

struct ClsImap::Many {
    // Either given by the caller or, for a range, filled by chooseRange. The numbers are UIDs or
    // sequence numbers as isUid says; ranges leave that false, since they count by position.
    MessageNumbers wanted{};
    bool isUid = false;
    // Instead of these, so many from this place on
    bool isRange = false;
    uint32_t start = 0;
    // Signed, as it comes from the public methods; chooseRange refuses zero and negative values
    // before it calculates with it.
    int count = 0;

    // What the log says of wrong ones
    const char* badStart = "Invalid sequence number. IMAP sequence numbers begin at 1 (not 0).";
    const char *badCount = "Invalid fetchCount", *countTag = "fetchCount";

    bool byUid = false;      // a mail then tells its UID, where the server has told it before
    bool endsAtGap = false;  // nothing is fetched behind a message that is gone

    // They hold numbers of the same kind as wanted, even where a message was fetched by its UID
    // instead. After an early stop, the numbers not yet tried are in neither. Numbers behind the
    // end of the mailbox come first in failed, before those that failed while fetching.
    MessageNumbers fetched{}, failed{};
};

// In the mailbox as it is. What lies behind its end counts as not fetched.
bool ClsImap::chooseRange(Many& many, LogBase& log) const {
    // Bounds the list of failed numbers when count is huge. With 10 messages, start 1 and count
    // 2,000,000,000, the loop ends after 1,000,010: 10 wanted and 1,000,000 failed. Numbers that
    // exist are not cut off by this, as the limit lies above last.
    constexpr uint64_t mostListed = 1'000'000;
    const auto [start, count] = std::pair(many.start, many.count);
    // A set from the caller passes unchecked, even an empty one.
    if (!many.isRange) return true;
    if (!start) return fail(log, many.badStart);
    // Must come before the conversion to uint64_t below, which would make a negative count
    // enormous.
    if (count <= 0) {
        log.LogDataLong(many.countTag, count);
        return fail(log, many.badCount);
    }
    // With 10 messages, start 8 and count 5, end is 13: 8, 9 and 10 are wanted, 11 and 12 go to
    // failed. One existing message is enough for success.
    const uint64_t end = uint64_t(start) + uint64_t(count), last = m_session.getMessageCount();
    for (uint64_t number = start; number < end && number < start + last + mostListed; ++number)
        (number <= last ? many.wanted : many.failed).push_back(uint32_t(number));
    if (!many.wanted.empty()) return true;
    log.LogDataUint32("numMessages", uint32_t(last));
    return fail(log, "There are no messages with these sequence numbers.");
}

// False when the connection was lost on the way, or the server didn't describe them.
template <class Take>
bool ClsImap::fetchMany(Many& many, const SocketParams& io, LogBase& log, Take take) {
    if (!chooseRange(many, log)) return false;
    // Only a caller's set can be empty here, because chooseRange fails for a range without
    // messages. Nothing is sent, and that counts as success.
    if (many.wanted.empty()) return true;
    ImapMessages messages(m_session, io, log);
    // The total must be known before the first message for percentages to mean anything. It is
    // asked for only if someone listens for them, as it takes an extra request.
    if (ProgressMonitor* const monitor = io.monitor(); monitor && monitor->getProgressEvent().wantsPercentages()) {
        uint64_t size;
        if (!messages.getSize(many.wanted, many.isUid, size))
            return fail(log, "Failed to get size for progress monitoring");
        monitor->progressReset(int64_t(size));
    }
    const bool isWhole = get_AutoDownloadAttachments();
    std::map<uint32_t, ImapMsgSummary> structures;
    const auto keep = [&](ImapMsgSummary&& message) {
        // The key has to be the kind of number that wanted holds, or the lookup below would miss.
        // For a set of UIDs, a message with UID 812 at position 5 is kept under 812. It is read
        // before the summary is moved away.
        const uint32_t number = many.isUid ? message.uid : message.sequenceNumber;
        // A description without UID or parts is dropped, and its message then ends up in failed
        // without being fetched.
        if (message.uid && !message.parts.empty()) structures[number] = std::move(message);
    };
    const auto describe = [&](TextView set, bool uid) { return messages.fetch(set, uid, "(UID BODYSTRUCTURE)", keep); };
    // When attachments are downloaded anyway no structures are needed: the map stays empty and
    // take gets null.
    if (!isWhole && !messages.forSets(many.wanted, many.isUid, describe))
        return fail(log, "Failed to fetch message summary info");
    for (const uint32_t number : many.wanted) {
        const auto known = structures.find(number);
        ImapMsgSummary* const structure = known == structures.end() ? nullptr : &known->second;
        ImapMessageId id{number, many.isUid};
        // Changes only how the message is addressed. One wanted as number 5 with UID 812 is
        // fetched as 812 but still recorded as 5.
        if (many.byUid && structure) id = {structure->uid, true};
        const bool success = (isWhole || structure) && take(messages, id, structure);
        (success ? many.fetched : many.failed).push_back(number);
        if (success) continue;
        // One message that can't be fetched doesn't stop the others; a lost connection does. What
        // was taken so far stays with the caller.
        if (!m_session.isConnected()) return false;
        if (many.endsAtGap) break;
    }
    if (io.monitor()) io.monitor()->consumeRemaining(log);
    log.LogDataLong("SuccessCount", int64_t(many.fetched.size()));
    // If all messages of a caller's set are gone, the call still succeeds with nothing fetched; a
    // range in the same case fails.
    return !many.isRange || !many.fetched.empty();
}

Ref<ClsEmailBundle> ClsImap::fetchToBundle(TextView method, Many& many, ProgressEvent* progress) {
    const Ref<ClsEmailBundle> bundle = makeRef<ClsEmailBundle>();
    put_LastMethodSuccess(run(method, progress, [&](auto& io, auto& log) {
        return fetchMany(many, io, log, [&](ImapMessages& messages, ImapMessageId id, ImapMsgSummary* structure) {
            // fetchEmail may return null, so it is the answer of injectEmail that decides whether
            // the number counts as fetched.
            return bundle->injectEmail(fetchEmail(messages, id, structure, log));
        });
    }));
    // A partial result is not thrown away. If the connection breaks after 7 of 10 mails, the
    // caller gets a bundle of 7 while LastMethodSuccess is false. Null means failure with nothing
    // gathered; success with nothing gathered gives an empty bundle.
    return get_LastMethodSuccess() || bundle->get_MessageCount() ? bundle : nullptr;
}

Ref<ClsStringArray> ClsImap::fetchAsMime(TextView method, Many& many, ProgressEvent* progress) {
    const Ref<ClsStringArray> texts = makeRef<ClsStringArray>();
    put_LastMethodSuccess(run(method, progress, [&](auto& io, auto& log) {
        return fetchMany(many, io, log, [&](ImapMessages& messages, ImapMessageId id, ImapMsgSummary* structure) {
            ImapMsgSummary message;
            DataBuffer mime;
            XString text;
            if (!messages.fetchComplete(id, structure, message, mime)) return false;
            mimeToText(mime, text, log);
            // The texts carry no number of their own. Where messages in the middle fail, the later
            // texts move up, and an index no longer tells which message it was.
            return texts->appendUtf8(text);
        });
    }));
    return get_LastMethodSuccess() || texts->get_Count() ? texts : nullptr;
}

Ref<ClsEmailBundle> ClsImap::FetchBundle(ClsMessageSet& set, ProgressEvent* progress) {
    Many many{.wanted = set.getNumbers(), .isUid = set.get_HasUids(), .byUid = true};
    return fetchToBundle("FetchBundle", many, progress);
}

Ref<ClsStringArray> ClsImap::FetchBundleAsMime(ClsMessageSet& set, ProgressEvent* progress) {
    Many many{.wanted = set.getNumbers(), .isUid = set.get_HasUids()};
    return fetchAsMime("FetchBundleAsMime", many, progress);
}

constexpr char badFirst[] = "Invalid starting sequence number.  IMAP sequence numbers begin at 1 (not 0).";

Ref<ClsEmailBundle> ClsImap::FetchSequence(uint32_t start, int count, ProgressEvent* progress) {
    Many many{.isRange = true, .start = start, .count = count, .badStart = badFirst, .badCount = "Invalid fetchCount."};
    return fetchToBundle("FetchSequence", many, progress);
}

Ref<ClsStringArray> ClsImap::FetchSequenceAsMime(uint32_t start, int count, ProgressEvent* progress) {
    // Because of endsAtGap the text at index i belongs to message start + i. If 6 is gone in a
    // range from 5 to 7, only the text of 5 is returned, not that of 7 in second place.
    Many many{.isRange = true,
              .start = start,
              .count = count,
              .badCount = "Invalid count",
              .countTag = "count",
              .endsAtGap = true};
    return fetchAsMime("FetchSequenceAsMime", many, progress);
}

Ref<ClsEmailBundle> ClsImap::FetchChunk(uint32_t start, int count, ClsMessageSet& failed, ClsMessageSet& fetched,
                                        ProgressEvent* progress) {
    Many many{.isRange = true, .start = start, .count = count, .badStart = badFirst, .badCount = "Invalid fetchCount."};
    Ref<ClsEmailBundle> bundle = fetchToBundle("FetchChunk", many, progress);
    // Both sets are replaced even if the bundle is null, and false marks their numbers as sequence
    // numbers. They are moved out of many, so this must follow the fetch.
    failed.setNumbers(std::move(many.failed), false);
    fetched.setNumbers(std::move(many.fetched), false);
    return bundle;
}

// Many headers come with one command.
Ref<ClsEmailBundle> ClsImap::fetchHeaders(TextView method, Many& many, ProgressEvent* progress) {
    constexpr size_t mostInCommand = 1000;
    // No sizes are asked for beforehand, so the total is an estimate: 100 headers count as 100 *
    // 2830 + 2000 = 285,000.
    constexpr int64_t usualSize = 2830, usualRest = 2000;  // for the progress
    const Ref<ClsEmailBundle> bundle = makeRef<ClsEmailBundle>();
    put_LastMethodSuccess(run(method, progress, [&](auto& io, auto& log) {
        if (!chooseRange(many, log)) return false;
        if (io.monitor()) io.monitor()->progressReset(int64_t(many.wanted.size()) * usualSize + usualRest);
        // The place is looked up once, when the lambda is made, and then goes into the fields of
        // each header.
        const auto add = [&, place = known(&ImapState::place)](ImapMsgSummary&& message) {
            const DataBuffer* const header = message.getBody("HEADER");
            if (!message.uid || !header) return;  // of messages that nobody asked for
            ImapFields fields;
            addSummary(message, place, fields);
            // An untold size leaves the field out here, where FetchSingleHeader writes 0.
            if (message.totalSize) fields.addNumber("qvx-imap-totalSize", message.totalSize);
            fields.addAttachments(message.attachments);
            StringBuffer mime;
            fields.completeHeader(*header, mime);
            bundle->appendMimeText(std::move(mime), true);
        };
        ImapMessages messages(m_session, io, log);
        // The sets are fetched one after the other, and add fills the bundle as replies arrive. If
        // a later set fails, the headers from earlier ones are still returned below.
        for (const StringBuffer& set : writeMessageSets(many.wanted, mostInCommand))
            if (!messages.fetch(set, many.isUid, ImapMessages::headerItems, add))
                return fail(log, "Failed to fetch multiple summaries");
        if (io.monitor()) io.monitor()->consumeRemaining(log);
        return true;
    }));
    return get_LastMethodSuccess() || bundle->get_MessageCount() ? bundle : nullptr;
}

Ref<ClsEmailBundle> ClsImap::FetchHeaders(ClsMessageSet& set, ProgressEvent* progress) {
    Many many{.wanted = set.getNumbers(), .isUid = set.get_HasUids()};
    return fetchHeaders("FetchHeaders", many, progress);
}

Ref<ClsEmailBundle> ClsImap::FetchSequenceHeaders(uint32_t start, int count, ProgressEvent* progress) {
    Many many{.isRange = true, .start = start, .count = count};
    return fetchHeaders("FetchSequenceHeaders", many, progress);
}

}  // namespace quarvel
