#pragma once

#include <memory>
#include <vector>

#include "core/XString.h"
#include "header/MimeHeader.h"

namespace quarvel {

class ClsXml;
class HttpControl;
class LogBase;
class ProgressMonitor;
class UrlObject;
class _qvParamSet;
struct HttpRoute;
struct RenderedRequest;

// Appends text in a charset. A character that it lacks goes out as "&#x4E2D;", as browsers send it; an unknown charset
// is UTF-8.
void appendInCharset(TextView utf8, TextView charset, StringBuffer& out);

// Whose bytes a buffer borrows, where copies of a request share them.
using HttpBytesLender = std::shared_ptr<const DataBuffer>;

// One parameter or upload part of a request.
struct HttpRequestItem {
    XString name;
    DataBuffer data;
    HttpBytesLender lender;
    XString fileName;     // announced to the server; of a stream item the file's path
    bool stream = false;  // the file is read when the request is sent
    StringBuffer contentType;
    MimeHeader partHeader;
    bool strUtf8 = false;   // a text, which is sent in the request's charset
    bool noEquals = false;  // came from a URL without "=", and goes out so while it is empty

    // The value, from the file if there is one. Appends.
    bool loadValue(DataBuffer& out, LogBase& log) const;
    // Whether no log shows the values of such a parameter.
    static bool isSecretName(const XString& name);
};

// What becomes the body of a request, or the parameters of its URL.
struct HttpRequestData {
    DataBuffer body;
    HttpBytesLender bodyLender;
    XString bodyFile;  // instead of the bytes: from this offset on so many bytes, or (0) the rest
    uint64_t fileOffset = 0, fileChunkSize = 0;
    std::vector<HttpRequestItem> items;

    // Items as text in a charset; the first form percent-encodes. Outputs are replaced.
    void genUrlEncodedParams(TextView charset, StringBuffer& out) const;
    void genNameValueParams(TextView charset, StringBuffer& out) const;
    void copyToParamSet(_qvParamSet& out) const;
};

// An HTTP request before it is sent. Sending changes nothing in it.
class _qvHttpRequest {
public:
    _qvHttpRequest();

    StringBuffer httpVersion{"1.1"};
    StringBuffer boundary;  // of multipart bodies; a new one each time when empty
    StringBuffer charset;   // of texts
    bool sendCharset = false;
    StringBuffer contentType;
    bool contentTypeForced = false;  // written also without a body
    StringBuffer host;               // instead of the target's
    MimeHeader header;               // without Host, Content-Type and Content-Length
    HttpRequestData data;

    void setRequestVerb(TextView verb);
    const StringBuffer& getRequestVerb() const { return m_verb; }
    // '/' may be written as '\', and may be left out in front.
    void setPath(TextView path);
    const StringBuffer& getPath() const { return m_path; }
    // Takes path and parameters from a URL.
    void setFromUrl(TextView url, bool clearItems, LogBase& log);

    // Header fields; Host and Content-Type go to their own places, a Content-Length is left out. Without allowEmpty an
    // empty value removes the field.
    void setHeaderField(TextView name, TextView value, bool allowEmpty, LogBase& log);
    bool getHeaderField(TextView name, StringBuffer& out) const;
    bool hasHeaderField(TextView name) const;
    void setEntireHeader(TextView text, LogBase& log);
    void removeDigestAuthorization();

    // Items. Names of parameters lose their white space.
    void addParam(TextView name, TextView value);
    void removeParam(TextView name);
    const HttpRequestItem* getParam(TextView name) const;
    void addBytesForUpload(TextView name, TextView fileName, std::span<const uint8_t> bytes, TextView type);
    void addFileForUpload(TextView name, const XString& path, TextView type, LogBase& log);
    bool addStringForUpload(TextView name, TextView fileName, const XString& text, TextView textCharset, TextView type,
                            LogBase& log);
    bool addSubHeader(int index, TextView name, TextView value, bool allowEmpty, LogBase& log);

    // Whole requests with a body
    void setBodyBytes(std::span<const uint8_t> bytes);
    struct BodyOptions {
        bool md5 = false;   // adds Content-MD5
        bool gzip = false;  // for bodies in memory
    };
    // The bytes stay the caller's, until the request was sent.
    bool buildBinaryRequest(TextView verb, const UrlObject& url, const XString& path, std::span<const uint8_t> bytes,
                            TextView type, const BodyOptions& options, LogBase& log);
    bool buildTextRequest(TextView verb, const UrlObject& url, const XString& text, TextView textCharset, TextView type,
                          const BodyOptions& options, LogBase& log);

    // The request as it goes out, save for its body, whose bytes the result can produce while this object stays. With
    // authOnly it carries a message of a login and no body. An answer to a challenge replaces other credentials.
    bool generateRequestHeader(const HttpRoute& route, bool authOnly, TextView authorization, RenderedRequest& out,
                               const HttpControl& options, ProgressMonitor* monitor, LogBase& log) const;
    // Content-Type and the header fields.
    void genHeaderSb(StringBuffer& out, LogBase& log) const;
    bool hasMimeBody(LogBase& log) const;
    // The content type; where the application has set none, the one that its uploads need.
    StringBuffer getBodyType() const;

    // A copy that reads the bytes of this one, which must stay.
    std::unique_ptr<_qvHttpRequest> lend() const;
    // One that may outlive this. It has bytes of its own, save for those that copies share.
    std::unique_ptr<_qvHttpRequest> copy() const;
    // Lets copies share the bytes that there are now.
    void shareBytes();
    // Header and body together, nearly.
    uint64_t approximateSize(LogBase& log) const;

    void httpRequest(LogBase& log) const;  // logs it
    void toXml(ClsXml& element, LogBase& log) const;
    void loadFromXml(ClsXml& element, LogBase& log);

private:
    StringBuffer m_verb{"GET"};
    StringBuffer m_path{"/"};
};

}  // namespace quarvel
