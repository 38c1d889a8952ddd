#pragma once

namespace quarvel {

class Email2;
class LogBase;
class MimeMessage2;

// What the reader mends: much mail comes from programs that didn't care. The parts are changed where they stand.

// The whole: recipients in one field, two forms of a text as alternatives, a text beside a file.
void arrangeMail(MimeMessage2& root, LogBase& log);
// Items of an HTML text that stand apart join the first enclosure of such.
void joinRelated(MimeMessage2& root);
bool isAttachmentAlone(const MimeMessage2& root);
void giveEmptyText(MimeMessage2& root, LogBase& log);  // to a file alone, which becomes its attachment
// An enclosure for an HTML text with its images, around others that belong outside: they change places.
void untangleRelated(MimeMessage2& root, LogBase& log);

// Each part: texts in a charset that nobody named, files within texts, wrong types. Chooses the charset of the mail.
void mendParts(Email2& mail, LogBase& log);

}  // namespace quarvel
