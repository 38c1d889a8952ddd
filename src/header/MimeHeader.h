#pragma once

#include <memory>
#include <vector>

#include "core/HeapTally.h"
#include "header/MimeField.h"

namespace quarvel {

class ClsXml;
template <class T>
class ExtPtrArray;
class _qvEmailAddress;

// The fields of a header, in order: of a message, of its parts, of HTTP requests and responses. Names are compared
// without regard to case; where a name may stand several times, "the field" is the first.
class MimeHeader {
public:
    MimeControl m_control;
    bool m_allowHeaderFolding = true;  // for the writers of HTTP headers

    MimeHeader() = default;
    MimeHeader(const MimeHeader& other) { copyFrom(other); }
    MimeHeader& operator=(const MimeHeader& other) { return (copyFrom(other), *this); }
    MimeHeader(MimeHeader&&) = default;
    MimeHeader& operator=(MimeHeader&&) = default;

    // Replaces the fields by those of a text, which the body may follow. Lines that are no fields are passed over.
    // The end marker is an empty line unless one is given; headers that end otherwise are understood too.
    void loadMimeHeaderText(TextView text, TextView endMarker, int knownCodePage, const StringBuffer& charsetClue,
                            LogBase& log);
    int getCodePage() const { return m_headerCodePage; }  // that the text was found to be in; 0: none
    void setCodePage(int codePage) { m_headerCodePage = codePage; }

    // Appends the fields, each on its line, without a line end after the last. Code page 0: the header's own.
    void getMimeHeader(StringBuffer& out, TextView skippedPrefix, int codePage, bool contentFieldsOnly,
                       LogBase& log) const;
    bool getMimeFieldLine(TextView name, StringBuffer& out, int codePage, LogBase& log);

    // HTTP requests, in the order in which browsers write them. Code page as above.
    struct Allowed {
        bool gzip = true, contentType = true;
    };
    // A request without a body, with the caller's cookie lines
    void getMimeHeaderHttp1(TextView verb, TextView cookieLines, StringBuffer& out, int codePage,
                            const Allowed& allowed, LogBase& log);
    struct SkippedFields {
        bool contentType = false, contentLength = false, expect = false, transferEncoding = false,
             contentEncoding = false, contentTransferEncoding = false;
    };
    // A REST request, or a part of one
    void getMimeHeaderHttp2(StringBuffer& out, int codePage, const SkippedFields& skip, LogBase& log);
    // A request with a body, with lines that the caller has ready
    void getMimeHeaderHttp3(StringBuffer& out, int codePage, TextView cookieLines, TextView contentTypeLine,
                            TextView contentLengthLine, bool expectContinue, LogBase& log);

    // Changing
    void addMimeField(TextView name, TextView value, bool atTop, LogBase& log);
    void appendMimeField(TextView name, TextView value, LogBase& log) { addMimeField(name, value, false, log); }
    // Leaves one field of that name; no value, or an empty one that isn't allowed, leaves none.
    struct Change {
        bool atTop = false, allowEmpty = false;
    };
    void replaceOrAddMimeField(TextView name, TextView value, const Change& change, LogBase& log);
    void replaceMimeFieldUtf8(TextView name, TextView value, LogBase& log) {
        replaceOrAddMimeField(name, value, {}, log);
    }
    void removeMimeField(TextView name, bool all);
    void removeFieldsWithPrefix(TextView prefix);
    void keepOnlyContentFields();
    void moveFieldToEnd(TextView name);
    // Joins the values of all fields of that name by commas.
    void collapseMultiple(TextView name, LogBase& log);
    void replaceInValues(TextView find, TextView by, LogBase& log);
    void setAllowEncoding(bool allow);
    void mergeFrom(const MimeHeader& other, LogBase& log);
    void copyFrom(const MimeHeader& other);
    void copyFieldsFrom(const MimeHeader& other);
    void clear();

    // Reading; values are appended
    bool getMimeFieldUtf8(TextView name, StringBuffer& out) const;
    bool getMimeFieldUtf8N(const char* name, size_t length, StringBuffer& out) const {
        return getMimeFieldUtf8({name, length}, out);
    }
    // One parameter of a field's value, which replaces the output.
    bool getSubFieldUtf8(TextView name, TextView parameter, StringBuffer& out) const;
    bool hasField(TextView name) const { return findField(name) != nullptr; }
    bool hasFieldWithValue(TextView name, TextView value) const;
    bool fieldValueMatches(TextView name, TextView pattern, bool ignoreCase) const;
    MimeField* findField(TextView name) const;
    int getNumFields() const { return int(m_fields.size()); }
    MimeField* getFieldAt(int index) const;
    bool getFieldNameByIndex(int index, StringBuffer& out) const;
    bool getFieldValueByIndex(int index, StringBuffer& out) const;
    // The boundary of a multipart type, which is given one if it has none. False for other types.
    bool getAddBoundary(StringBuffer& out, LogBase& log);
    // Adds an element "header" with one for each field; recipients that no field names go into a "bcc" of their own.
    bool mimeHeaderToXml(ClsXml& parent, int codePage, const ExtPtrArray<_qvEmailAddress>* hiddenRecipients,
                         LogBase& log) const;
    size_t estimateSize() const;
    size_t getHeapSize() const {
        return sampledHeapSize(m_fields.size(), [&](size_t i) { return 60 + m_fields[i]->estimateSize(); });
    }

private:
    int outputCodePage(int codePage) const;
    void readFields(std::string_view header, bool isKnownUtf8, LogBase& log);
    void appendLine(MimeField& field, StringBuffer& out, int codePage, LogBase& log);
    template <class Match>
    void removeFields(Match match);

    int m_headerCodePage = 0;
    std::vector<std::unique_ptr<MimeField>> m_fields;
};

}  // namespace quarvel
