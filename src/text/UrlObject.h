#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;

// A URL taken apart. The reader is lenient: what it doesn't recognise ends up in the host or the path.
class UrlObject {
public:
    // Blanks of the text become "%20". Fails, with the reason in the log, for a URL without a host.
    bool urlObject_loadUrl(TextView url, LogBase& log);
    void clear() { *this = UrlObject(); }
    // The path, then "?" and the query if there is one.
    void getPathWithQuery(StringBuffer& out) const;

    StringBuffer host;  // in lower case; an IPv6 address without its brackets
    int port = 80;
    bool tls = false;
    bool ipv6 = false;
    StringBuffer login, password;
    StringBuffer path, query, fragment;
    StringBuffer url;  // as loaded, without login and password
};

// What else is done with URLs. Outputs are replaced.
class QuarvelUrl {
public:
    // Takes a URL apart, whatever it is; false only for none.
    static bool crackUrl(TextView url, UrlObject& out, LogBase* log = nullptr);

    // The URL that a link or a redirect leads to from a page. Where one is empty, it is the other.
    static void joinUrl(TextView base, TextView link, StringBuffer& out);
    // Resolves "." and ".." in the path alone.
    static void removeDotSegments(StringBuffer& url);
    // One form for all spellings of a page's URL; it has no fragment.
    static bool normalizeUrl(TextView url, StringBuffer& out);
    // What OAuth 1.0a signs of a URL: scheme, host, port and path.
    static bool oauthBaseUrl(TextView url, StringBuffer& out);
    // The part of a host name that a site registers: "example.co.uk" of "www.example.co.uk".
    static void getBaseDomain(TextView host, StringBuffer& out);
    static bool getHostFromUrl(TextView url, StringBuffer& out);
    static bool getPathFromUrl(TextView url, StringBuffer& out);
    static bool hasNoLetters(TextView text);
    // As logs may show it: without login and password, and without the values that sign a URL or open a door.
    static std::string forLog(TextView url);
};

}  // namespace quarvel
