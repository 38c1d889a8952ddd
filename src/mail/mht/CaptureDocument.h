#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>

#include "core/TextHash.h"
#include "mail/mht/Mhtml.h"
#include "mail/mime/MimeMessage2.h"

namespace quarvel {

// Where a page or a style sheet is, which decides what its references mean.
struct CapturePlace {
    std::string url;        // local ones stand below thismessage:/
    std::string directory;  // of a local one
    bool isLocal = false;
    bool fromWeb = false;  // names no files
    int depth = 0;         // in how many frames
};

// A document that is being made: what was embedded in it, and the parts.
class CaptureDocument {
public:
    static constexpr std::string_view ownRoot = "thismessage:/";

    CaptureDocument(const CaptureSettings& settings, CaptureSource& source, LogBase& log)
        : settings(settings), log(log), m_source(source) {}

    const CaptureSettings& settings;
    LogBase& log;

    // What a reference leads to; nothing for what stands for itself, or may not be had.
    struct Target {
        std::string source;           // the URL to fetch it from, or a path that tells files apart
        std::string directory, file;  // instead, for one of this machine: as the page writes it, and from where
        std::string location;         // its URL, without a login
        std::string reference;        // how the page may go on to write it
        bool isWeb = false;
        explicit operator bool() const { return !source.empty(); }
    };
    Target resolve(std::string_view reference, const CapturePlace& from) const;
    bool shouldEmbed(const Target& target) const {
        return target && settings.embedImages && !(settings.embedLocalOnly && target.isWeb);
    }

    // The bytes of a target, and where they really were.
    bool fetch(const Target& target, CaptureSource::Answer& out, CapturePlace& place);
    // Makes a part of it, once, and gives what pages have to call it by. Frames are pages of their own.
    std::string embed(const Target& target, const CapturePlace& from, bool isFrame = false);
    // A style sheet as an element of the page that begins with this tag; empty when it can't be had.
    std::string styleElement(const Target& target, std::string_view startTag);
    // The text of a style sheet with what it imports. Where it was moved, its references are made whole.
    std::string rewriteStyle(std::string_view css, const CapturePlace& place, bool wasMoved, int depth = 0);
    // A page whose references lead to parts. What they lead to is embedded on the way.
    std::string rewritePage(std::string html, const CapturePlace& place, std::string_view newCharset);

    bool dropsScripts(std::string_view html) const;

    // The whole document of the page, which was read so.
    struct PageText {
        std::string html;      // in UTF-8
        StringBuffer charset;  // to be written in
        bool isDeclared = true;
        std::string location{};  // of the page itself
    };
    static PageText readPage(CaptureSource::Answer& answer, LogBase& log);
    bool makeDocument(PageText page, const CapturePlace& place, StringBuffer& out);

private:
    using Part = MimeMessage2::Part;
    struct Embedded {
        std::string contentId, location;  // none where it isn't in the document
    };
    std::string referenceTo(const Target& target, const Embedded& embedded) const;

    Part makePart(const Target& target, const Embedded& embedded, const std::string& type) const;
    std::string typeOf(const Target& target, const CaptureSource::Answer& answer, bool isFrame) const;
    void setText(MimeMessage2& part, PageText& page) const;
    void writeDebugFile(const XString& path, std::string_view html) const;

    CaptureSource& m_source;
    std::unordered_map<std::string, Embedded, TextHash> m_embedded;
    std::unordered_map<std::string, std::string, TextHash> m_ownLocations;  // below thismessage:/, and whose they are
    std::unordered_set<std::string, TextHash> m_imported;                   // style sheets of the page at work
    std::vector<Part> m_parts;
    int m_numFetched = 0;
    int m_numFrames = 0;
};

}  // namespace quarvel
