#include "mail/api/EmailBundle.h"

#include "api/StringArray.h"
#include "bind/binding.h"

namespace quarvel {

// A list of mails, as MailMan and Imap fetch many: GetEmail gives one.
static constexpr Member members[] = {
    property<&ClsEmailBundle::get_MessageCount>("MessageCount"),

    // A copy: later changes to the mail are not seen here.
    method<&ClsEmailBundle::AddEmail>("AddEmail"),
    // The first mail with exactly that value, in its own letters. Null when there is none.
    method<&ClsEmailBundle::FindByHeader>("FindByHeader"),
    // The first is 0. What you change in it is changed in the bundle. Null when there is none.
    method<&ClsEmailBundle::GetEmail>("GetEmail"),
    // For mails of a POP3 server.
    method<&ClsEmailBundle::GetUidls>("GetUidls"),
    // All mails, the last one first. LoadXmlString reads it.
    method<&ClsEmailBundle::GetXml>("GetXml"),
    // Adds the mails of a file that SaveXml has written, for a bundle or one mail. False, also for a file that is cut
    // off, adds none.
    method<&ClsEmailBundle::LoadXml>("LoadXml"),
    // Adds the mails of a text that GetXml gave. False adds none.
    method<&ClsEmailBundle::LoadXmlString>("LoadXmlString"),
    // The one with the same Uidl or Message-ID.
    method<&ClsEmailBundle::RemoveEmail>("RemoveEmail"),
    // Changes the numbers of those behind it.
    method<&ClsEmailBundle::RemoveEmailByIndex>("RemoveEmailByIndex"),
    // LoadXml reads it.
    method<&ClsEmailBundle::SaveXml>("SaveXml"),
    method<&ClsEmailBundle::SortByDate>("SortByDate"),
    // By the first one, with his name.
    method<&ClsEmailBundle::SortByRecipient>("SortByRecipient"),
    method<&ClsEmailBundle::SortBySender>("SortBySender"),
    // Capital letters come before small ones.
    method<&ClsEmailBundle::SortBySubject>("SortBySubject"),
};

extern constinit const ClassBinding emailBundleBinding =
    classBinding<ClsEmailBundle>("EmailBundle", members, withTaskResult);

}  // namespace quarvel
