// Mailings: a copy for each recipient, in which his name stands where the text has a word for it.

#include "core/LogBase.h"
#include "mail/email/Email2.h"

namespace quarvel {

namespace {

// Names in encoded words hide what is looked for.
void replaceInEncodedNames(MimeField& field, const Email2::Replacements& texts, LogBase& log) {
    // The field is taken apart into addresses, changed there and put together again.
    _qvEmailAddress::List list;
    _qvEmailAddress::parseEmailAddressList(field.value(), list, 0, log);
    bool isChanged = false;
    for (auto& address : list) {
        address->displayName.qbDecodeToUtf8();
        // Uses |= and not ||, so that the remaining pairs are still applied after one has changed
        // something.
        for (auto& pair : texts) isChanged |= address->replaceInBoth(pair->getKeySb(), pair->getValueSb());
    }
    // Without a hit the field keeps its value exactly as it was, encoding included.
    if (!isChanged) return;
    StringBuffer value;
    _qvEmailAddress::emitAsMimeField(list, value, {}, log);
    field.setValue(value);
}

void replaceInPart(MimeMessage2& part, const Email2::Replacements& texts, LogBase& log) {
    if (part.getContentType().beginsWith("text")) {
        // Works on a copy and compares, so a body without any of the words isn't written.
        StringBuffer body(part.getBodyDb().text());
        Email2::applyReplacements(texts, body);
        if (body.view() != part.getBodyDb().text()) part.getBodyDb().takeSb(body);
    }
    for (int i = 0; i < part.getNumHeaderFields(); ++i) {
        MimeField& field = *part.header().getFieldAt(i);
        // The name is copied as well, because setHeaderField below may change the field that it
        // comes from.
        StringBuffer value(field.value()), name(field.name());
        // "=?" begins an encoded word. Address fields without one are treated as plain text below.
        if (field.kind() == MimeField::addresses && value.contains("=?")) {
            replaceInEncodedNames(field, texts, log);
            continue;
        }
        Email2::applyReplacements(texts, value);
        if (value.equals(field.value())) continue;
        // What is kept beside these must follow.
        if (name.beginsWithNoCase("Content-"))
            part.setHeaderField(name, value, log);
        else
            field.setValue(value);
    }
    for (int i = 0; i < part.getNumParts(); ++i) replaceInPart(*part.getPart(i), texts, log);
}

}  // namespace

// The pairs are applied in their order, and a later one sees what an earlier one put in: with
// "GREETING" to "Dear NAME" and "NAME" to "customer", "GREETING" becomes "Dear customer".
void Email2::applyReplacements(const Replacements& texts, StringBuffer& text) {
    for (auto& pair : texts) text.replaceAllOccurrences(pair->getKeySb(), pair->getValueSb());
}

void Email2::replaceStrings(const Replacements& texts, LogBase& log) {
    if (texts.getSize() == 0) return;
    LogContextExitor context(log, "replaceStrings");
    // Fields that say what is kept beside them are written anew, since names may get commas and quotes.
    auto isOwn = [&](TextView name, const StringBuffer& value) {
        // A field is the mail's own if it has exactly the value that the kept addresses would give
        // now. One that was set in another form differs and only has its text replaced.
        StringBuffer current;
        return getHeaderField(name, current) && current.equals(value);
    };
    // This and the lists below must be compared before any replacement, because afterwards neither
    // the fields nor the addresses have their old values.
    StringBuffer from;
    m_from.emitOneAsMimeField(from, addressForm(), log);
    const bool writesFrom = isOwn("From", from);
    bool writesList[2];
    for (auto [kind, name] : {std::pair(to, "To"), {cc, "Cc"}}) {
        StringBuffer list;
        _qvEmailAddress::emitAsMimeField(recipients(kind), list, addressForm(), log);
        writesList[kind - 1] = isOwn(name, list);
    }
    // Changes the fields as text, also those that are written anew later. The kept addresses
    // follow separately in the loop below.
    replaceInPart(root(), texts, log);
    for (auto& pair : texts) {
        m_from.replaceInBoth(pair->getKeySb(), pair->getValueSb());
        for (const auto& list : m_recipients)
            for (auto& address : list) address->replaceInBoth(pair->getKeySb(), pair->getValueSb());
    }
    // From is written at once, while To and Cc are only marked as outdated. With |= a mark that
    // was set earlier isn't lost.
    if (writesFrom) writeFrom(log);
    for (Kind kind : {to, cc}) m_isNewerThanField[kind - 1] |= writesList[kind - 1];
}

Email2::Mail Email2::cloneAndReplace(const Replacements& texts, LogBase& log) {
    // Call this on the same mail for each recipient, with his own texts. Cloning from a copy that
    // is already filled in would find no placeholders left.
    LogContextExitor context(log, "cloneAndReplace");
    Mail copy = clone_v3();
    copy->replaceStrings(texts, log);
    return copy;
}

}  // namespace quarvel
