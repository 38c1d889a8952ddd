#pragma once

#include "core/PtrArray.h"
#include "core/XString.h"

namespace quarvel {

class ClsXml;
class LogBase;

// Whether encoded words are best in the form that leaves letters as they are: not for those with several bytes a
// character, nor for other scripts.
bool readsWellAsQ(int codePage);

// One address of an e-mail: a display name and the address proper, without angle brackets.
//
// The readers take what people and programs write: names with commas and "@" in them, quoted local parts, addresses
// inside encoded words, X.400 addresses. They never refuse a text; they give what can be made of it. Encoded words in
// a display name stay as they are, for callers who need them decoded.
class _qvEmailAddress {
public:
    using List = ExtPtrArray<_qvEmailAddress>;

    XString displayName;
    XString address;

    static std::unique_ptr<_qvEmailAddress> createNewObject() { return std::make_unique<_qvEmailAddress>(); }
    void clear();
    void copyFrom(const _qvEmailAddress& other) { *this = other; }

    // Appends the addresses of a header value. The depth is 0, but for the reader itself, whose texts may hold texts.
    static bool parseEmailAddressList(TextView text, List& list, int depth, LogBase& log);
    // The first address of a text; false when there is none. A comma before "<" belongs to the name here.
    bool loadSingleEmailAddr(TextView text, int depth, LogBase& log);

    // How names are written
    struct Form {
        int codePage = 0;         // of encoded words; 0: UTF-8
        bool quoteNames = true;   // those with special characters
        bool encodeNames = true;  // other than ASCII ones, as encoded words
        bool useQ = true;         // in those, rather than base64
    };
    // Appends a list as a header value, folded.
    static void emitAsMimeField(const List& list, StringBuffer& out, const Form& form, LogBase& log);
    bool emitOneAsMimeField(StringBuffer& out, const Form& form, LogBase& log) const;

    // The domain of an address; a text without "@" is a domain already.
    static bool getEmailDomain(TextView text, StringBuffer& domain, LogBase& log);
    // In both texts; true when there was anything to replace.
    bool replaceInBoth(TextView from, TextView to);
    static void appendAddresses(const List& list, ExtPtrArraySb& out);
    // Adds an element "address" with "addr" and "name" in it.
    bool addToXml(ClsXml& parent) const;

private:
    static bool readList(TextView text, List& list, int maxItems, int depth, LogBase& log);
};

}  // namespace quarvel
