#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

class DataBuffer;
class LogBase;

// What the head of an HTML document says of it, and documents in another charset. Documents are texts here, never
// trees.
class _qvHtmlHelp {
public:
    // Takes out the tags. Those without an end stay, with all behind them.
    static void stripMarkup(StringBuffer& html);

    // The charset that a document declares, or none. UTF-16 and UTF-32 don't count: a text in which the name can be
    // read is in neither.
    static void getCharset(TextView html, StringBuffer& out);
    // Where a document sends its reader on. False when it doesn't.
    static bool getMetaRefreshUrl(TextView html, StringBuffer& out);

    // The title as it stands there, and what META tags say by this name or HTTP-EQUIV. Outputs are replaced: by nothing
    // where there is none.
    static void getTitle(TextView html, StringBuffer& out);
    static void getMetaContent(TextView html, TextView name, StringBuffer& out);
    static void getMetaDescription(TextView html, StringBuffer& out) { getMetaContent(html, "description", out); }
    static void getMetaKeywords(TextView html, StringBuffer& out) { getMetaContent(html, "keywords", out); }

    // Makes sure of <html>, <head> and <body>; true when anything was missing.
    static bool ensureHtmlHeadBody(StringBuffer& html);
    static void removeCharsetMeta(StringBuffer& html, LogBase& log);
    static void addCharsetMetaTag(StringBuffer& html, TextView charset, LogBase& log);
    // Converts a document, which says so afterwards, and gives the charset that it was in.
    static bool convertHtml(DataBuffer& html, TextView toCharset, TextView defaultFromCharset,
                            StringBuffer& fromCharset, LogBase& log);
};

}  // namespace quarvel
