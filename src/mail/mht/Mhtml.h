#pragma once

#include <vector>

#include "core/DataBuffer.h"
#include "core/XString.h"

namespace quarvel {

class LogBase;

// How a capture goes about it.
struct CaptureSettings {
    bool isMht = true;          // a web archive; else a mail, which has no scripts and no frames within the page
    bool preferScripts = true;  // else a page that has a <noscript> loses its scripts
    bool noScripts = false;
    bool embedImages = true, embedLocalOnly = false;
    bool useCids = false;  // the page calls its parts by Content-ID, else by Content-Location
    bool useFilename = true, useInline = true;
    bool isUnsent = false;  // mail programs then open the document as a draft
    bool logTags = false;
    XString debugHtmlBefore, debugHtmlAfter;  // files that the page is written to
    std::vector<StringBuffer> styleSheets;    // of the application, by URL or path
    std::vector<StringBuffer> excludedImages;
};

// Where a capture has from what is on the web: the web, or a test's memory.
class CaptureSource {
public:
    struct Answer {
        DataBuffer bytes;
        StringBuffer charset, contentType;
        StringBuffer redirectedTo;  // empty without a redirect
    };
    virtual ~CaptureSource() = default;
    // A resource, or the page itself, which always comes fresh. False unless there is a good answer.
    virtual bool fetch(TextView url, bool isPage, Answer& out, LogBase& log) = 0;
    virtual bool isAborted(LogBase&) const { return false; }
};

// Makes one document of a web page and all that belongs to it. An object serves one document, which is appended to the
// output.
//
// What comes from the web names nothing but the web: only pages of the application may name files.
class Mhtml {
public:
    Mhtml(const CaptureSettings& settings, CaptureSource& source) : m_settings(settings), m_source(source) {}

    bool convertUrl(TextView url, StringBuffer& out, LogBase& log);
    // References are relative to the base URL, if there is one, else to the file.
    bool convertFile(TextView path, TextView baseUrl, StringBuffer& out, LogBase& log);
    bool convertHtml(TextView html, TextView baseUrlOrDirectory, StringBuffer& out, LogBase& log);

private:
    const CaptureSettings& m_settings;
    CaptureSource& m_source;
};

}  // namespace quarvel
