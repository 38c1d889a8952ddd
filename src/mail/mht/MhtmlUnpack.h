#pragma once

#include <memory>
#include <unordered_set>
#include <vector>

#include "core/TextHash.h"
#include "core/XString.h"

namespace quarvel {

class DataBuffer;
class LogBase;
class MimeMessage2;
class PageReferences;
struct PartLink;

// Makes files of a web page that came in one document, or of a mail's HTML text: one of the page, and one of each part
// that belongs to it, to which the page refers from then on. An object serves one run. What was written before a
// failure stays.
class MhtmlUnpack {
public:
    XString unpackDir;     // receives everything, and is made where it is missing
    XString htmlFilename;  // in it, unless the path is absolute
    XString partsDir;      // in it, for the parts; empty or ".": they stand beside each other
    XString partsUrl;      // by which the page calls that directory on a web server; empty: by its path
    XString namePrefix;    // of the parts
    bool writeHtmlFile = true;
    bool keepWholeDocument = true;  // else what is in its body, in UTF-8
    bool relativeUrls = true;       // else the page calls the parts by whole paths
    // Else the page stays as it is, and each part goes where its Content-Location says. Only locations without a host
    // lead to a file.
    bool rewriteHtml = true;

    bool unpackFile(const XString& path, LogBase& log);
    // The page is appended to the output, if there is one.
    bool unpackMime(const DataBuffer& mime, DataBuffer* html, LogBase& log);
    // A text that became UTF-8, whatever its parts say
    bool unpackText(const XString& mime, LogBase& log);
    bool unpackMessage(MimeMessage2& message, DataBuffer* html, LogBase& log);

private:
    void getPage(const MimeMessage2& html, std::vector<PartLink>& parts, DataBuffer& out, LogBase& log);
    bool writePartFile(const XString& path, const MimeMessage2& part, LogBase& log) const;
    std::string uniqueName(const MimeMessage2& part, LogBase& log);
    std::string urlOf(const std::string& name) const;
    bool placeOf(const PartLink& part, XString& path, LogBase& log) const;

    XString m_folder;                              // of the parts
    std::shared_ptr<PageReferences> m_references;  // unless they stay as they are
    std::unordered_set<std::string, TextHash> m_taken;
    int m_lastNumber = 0;
};

}  // namespace quarvel
