#pragma once

#include <memory>
#include <vector>

#include "core/XString.h"
#include "mail/mime/MimeMessage2.h"

namespace quarvel {

class LogBase;

// What the parts of a mail mean: which are enclosures, texts, attachments, attached messages, reports, and where they
// are. Some tests of MimeMessage2 have like names and narrower rules.
//
// Parts that are found stay in the mail, which owns them. They have their own operations: names, fields, bodies.

// Enclosures

enum class Enclosure { mixed = 1, alternative, related, digest, report };
bool isEnclosure(const MimeMessage2& part, Enclosure kind);
bool isMixedLike(const MimeMessage2& part);  // and some that are rare, with a text and files behind it
// The part itself or one in it, at most four levels below. The depth is that of the part, if not a mail's root.
MimeMessage2* findEnclosure(MimeMessage2& part, Enclosure kind, int depth = 0);
// Where an HTML text stands with its images
inline MimeMessage2* findRelatedEnclosure(MimeMessage2& part) { return findEnclosure(part, Enclosure::related); }

// Places. A part that is in no other has the index -1, and stays where it is.
int indexInParent(const MimeMessage2& part);
// Behind attached files that stand in front. The number of parts: there is nothing else.
int firstUnattached(const MimeMessage2& enclosure);
MimeMessage2::Part detachFromParent(MimeMessage2& part);
std::vector<MimeMessage2::Part> detachParts(MimeMessage2& enclosure);  // all of them, in order
// What calls itself an attachment in an enclosure, in order; among the images of a text, too.
std::vector<MimeMessage2::Part> detachAttachments(MimeMessage2& enclosure);
// Two enclosures take each other's type and parts; neither may be in the other.
void swapEnclosures(MimeMessage2& a, MimeMessage2& b, LogBase& log);

// One of those that were collected below; none outside.
inline MimeMessage2* elementAt(const std::vector<MimeMessage2*>& found, int index) {
    return index >= 0 && size_t(index) < found.size() ? found[size_t(index)] : nullptr;
}

// Attachments, numbered from 0

// The rules for a part among others in a mixed enclosure, or elsewhere.
bool isEmailAttachment(const MimeMessage2& part, bool inMixed, LogBase& log);
// The narrower rules for what stands beside an HTML text
bool isStrictAttachment(const MimeMessage2& part, LogBase& log);
std::vector<MimeMessage2*> collectAttachments(MimeMessage2& root, LogBase& log);
int getNumAttachments(MimeMessage2& root, LogBase& log);
MimeMessage2* getAttachment(MimeMessage2& root, int index);
// The name to show and to save it under: of its fields, else one made from its type.
void getFilename(const MimeMessage2& part, StringBuffer& out, LogBase& log);
StringBuffer filenameOfType(const StringBuffer& mediaType);

// Texts

// One for each media type, in order: what a reader chooses from.
std::vector<MimeMessage2*> collectAlternatives(MimeMessage2& root);
MimeMessage2* getAlternative(MimeMessage2& root, int index);
int getAlternativeIndex(MimeMessage2& root, TextView mediaType);             // -1: none
MimeMessage2* findAlternative(MimeMessage2& root, TextView mediaType);       // the first of that type
MimeMessage2* getHtmlBodyPart(MimeMessage2& root);                           // that a new HTML text replaces
bool hasTextBody(MimeMessage2& root, TextView mediaType);                    // where a reader looks first
bool hasFilesAlone(MimeMessage2& root);                                      // and no text
MimeMessage2& getLeaf(MimeMessage2& part);                                   // the first part that is no enclosure
MimeMessage2* findBodyPart(MimeMessage2& part);                              // the first text; none for a file
bool getBodyData(MimeMessage2& part, DataBuffer& out);                       // what is in it; appends
bool getHtmlBody(MimeMessage2& root, StringBuffer& out, LogBase& log);       // appends
bool getPlainTextBody(MimeMessage2& root, StringBuffer& out, LogBase& log);  // appends

// Parts of one type, wherever they are; what is nearest to the root comes first.
struct PartsOfType {
    TextView mediaType;
    bool inlineOnly = false, noAttachments = false;
};
std::vector<MimeMessage2*> findPartsOfType(MimeMessage2& root, const PartsOfType& which);

// What belongs to an HTML text: images, style sheets
int getNumRelatedItems(MimeMessage2& root);
MimeMessage2* getRelatedItem(MimeMessage2& root, int index);

// Messages in the mail. Email2 reads them.
std::vector<MimeMessage2*> collectAttachedMessages(MimeMessage2& root);
int getNumAttachedMessages(MimeMessage2& root, LogBase& log);
MimeMessage2* findAttachedMessage(MimeMessage2& root, int index);
int getNumDigestMessages(MimeMessage2& root);
MimeMessage2* findDigestMessage(MimeMessage2& root, int index);

// Reports of mail servers and readers
int getNumReportParts(MimeMessage2& root);
bool getReportPart(MimeMessage2& root, int index, StringBuffer& out);  // replaces
bool getDeliveryStatusText(MimeMessage2& root, XString& out, LogBase& log);
bool getDeliveryStatusField(MimeMessage2& root, TextView name, XString& out, LogBase& log);
bool getDsnFinalRecipients(MimeMessage2& root, ExtPtrArraySb& out, LogBase& log);  // appends

// New parts, for Email2 to put in their place. An empty media type is told by the name. What cannot be read gives none.

MimeMessage2::Part createAttachmentFromData(TextView filename, TextView mediaType, std::span<const uint8_t> bytes,
                                            LogBase& log);
MimeMessage2::Part createEmailAttachmentFromFile(const XString& path, TextView mediaType, LogBase& log);
// That an HTML text calls by an id ("cid:…"), which is made here …
MimeMessage2::Part createRelatedFromData(TextView name, TextView mediaType, std::span<const uint8_t> bytes,
                                         LogBase& log);
MimeMessage2::Part createRelatedFromFile(const XString& path, TextView mediaType, LogBase& log);
// … or by a name
MimeMessage2::Part createRelatedFromData2(TextView location, std::span<const uint8_t> bytes, LogBase& log);
MimeMessage2::Part createRelatedFromFile2(const XString& path, TextView location, LogBase& log);
MimeMessage2::Part createMessagePart(std::span<const uint8_t> mime, LogBase& log);
MimeMessage2::Part createCalendarPart(DataBuffer& utf8, TextView method, const _qvCharset& charset, LogBase& log);

bool generateContentId(MimeMessage2& part, LogBase& log);
// Whether lines may be joined when they are shown (RFC 3676): not those that are indented or end in a blank.
bool mayFlow(std::string_view text);

}  // namespace quarvel
