#pragma once

#include "header/LentFields.h"
#include "http/api/RestStreams.h"
#include "net/transport/api/ConnectionBase.h"

namespace quarvel {

class ClsAuthAws;
class ClsAuthAzureAD;
class ClsAuthAzureSAS;
class ClsAuthAzureStorage;
class ClsAuthGoogle;
class ClsBinData;
class ClsOAuth1;
class ClsOAuth2;
class ClsSecureString;
class ClsSocket;
class ClsStringBuilder;
class ClsUrl;

// A client for REST services. It speaks HTTP over one connection, and keeps what its next request will carry: header
// fields, parameters, parts and who signs it.
//
// A method that waits for the server holds no lock of the object. Other requests wait for their turn; Disconnect ends
// the one that is at work, and all else answers at once.
class ClsRest final : public _clsTls {
public:
    ClsRest();
    ~ClsRest() override;

    size_t getHeapSize() const override;
    void keepSettings(KeptSettings& kept) const override;

    // For other classes
    // A field for the next request alone.
    void lendHeader(TextView name, TextView value);
    bool getResponseHeaderField(TextView name, StringBuffer& out, LogBase& log) const;  // replaces the output
    // Its own connection, or else that of the socket it was given; none without either.
    Ref<Socket2> getConnectionRef() const;

    bool get_AllowHeaderFolding() const { return m_allowHeaderFolding; }
    void put_AllowHeaderFolding(bool allow) { m_allowHeaderFolding = allow; }
    bool get_AllowHeaderQB() const { return m_allowHeaderQB; }
    void put_AllowHeaderQB(bool allow) { m_allowHeaderQB = allow; }
    void get_Authorization(XString& out) const { getField("Authorization", out); }
    void put_Authorization(const XString& value) { putField("Authorization", value); }
    bool get_DebugMode() const { return m_debugMode; }
    void put_DebugMode(bool on) { m_debugMode = on; }
    void get_Host(XString& out) const { getField("Host", out); }
    void put_Host(const XString& host) { putField("Host", host); }
    int get_IdleTimeoutMs() const { return m_idleTimeoutMs; }
    void put_IdleTimeoutMs(int ms) { m_idleTimeoutMs = std::max(ms, 0); }
    void get_LastRequestHeader(XString& out) const;
    void get_LastRequestStartLine(XString& out) const;
    int get_NumResponseHeaders() const;
    void get_PartSelector(XString& out) const;
    void put_PartSelector(const XString& place);
    bool get_PercentDoneOnSend() const { return m_percentDoneOnSend; }
    void put_PercentDoneOnSend(bool on) { m_percentDoneOnSend = on; }
    void get_ResponseHeader(XString& out) const;
    int get_ResponseStatusCode() const;
    void get_ResponseStatusText(XString& out) const;
    bool get_StreamNonChunked() const { return m_streamNonChunked; }
    void put_StreamNonChunked(bool on) { m_streamNonChunked = on; }

    // The connection
    bool Connect(const XString& host, int port, bool tls, bool autoReconnect, ProgressEvent* progress);
    bool Disconnect(int maxWaitMs, ProgressEvent* progress);
    bool UseConnection(ClsSocket& connection, bool autoReconnect);

    // What the next request carries
    bool AddHeader(const XString& name, const XString& value);
    bool RemoveHeader(const XString& name);
    bool ClearAllHeaders();
    bool AddQueryParam(const XString& name, const XString& value);
    bool AddQueryParamSb(const XString& name, ClsStringBuilder& value);
    bool AddQueryParams(const XString& queryString);
    bool RemoveQueryParam(const XString& name);
    bool ClearAllQueryParams();
    bool AddPathParam(const XString& name, const XString& value);
    bool ClearAllPathParams();
    bool AddMwsSignature(const XString& httpVerb, const XString& uriPath, const XString& domain,
                         const XBurnAfterUsing& mwsSecretKey);
    bool SetMultipartBodyBd(ClsBinData& data);
    bool SetMultipartBodyBinary(const DataBuffer& bytes);
    bool SetMultipartBodySb(ClsStringBuilder& text);
    bool SetMultipartBodyStream(ClsStream& stream);
    bool SetMultipartBodyString(const XString& text);
    bool ClearAllParts();
    bool SetResponseBodyStream(int expectedStatus, bool autoSetStreamCharset, ClsStream& responseStream);
    void ClearResponseBodyStream();

    // Who signs the requests. All that are set take part.
    bool SetAuthAws(ClsAuthAws& auth);
    bool SetAuthAzureAD(ClsAuthAzureAD& auth);
    bool SetAuthAzureSas(ClsAuthAzureSAS& auth);
    bool SetAuthAzureStorage(ClsAuthAzureStorage& auth);
    bool SetAuthBasic(const XString& login, const XBurnAfterUsing& password);
    bool SetAuthBasicSecure(ClsSecureString& login, ClsSecureString& password);
    bool SetAuthGoogle(ClsAuthGoogle& auth);
    bool SetAuthOAuth1(ClsOAuth1& auth, bool useQueryParams);
    bool SetAuthOAuth2(ClsOAuth2& auth);
    bool ClearAuth();

    // Whole requests
    bool FullRequestNoBody(const XString& httpVerb, const XString& uriPath, XString& out, ProgressEvent* progress);
    bool FullRequestNoBodySb(const XString& httpVerb, const XString& uriPath, ClsStringBuilder& out,
                             ProgressEvent* progress);
    bool FullRequestNoBodyBd(const XString& httpVerb, const XString& uriPath, ClsBinData& out, ProgressEvent* progress);
    bool FullRequestString(const XString& httpVerb, const XString& uriPath, const XString& bodyText, XString& out,
                           ProgressEvent* progress);
    bool FullRequestSb(const XString& httpVerb, const XString& uriPath, ClsStringBuilder& requestBody,
                       ClsStringBuilder& responseBody, ProgressEvent* progress);
    bool FullRequestBinary(const XString& httpVerb, const XString& uriPath, const DataBuffer& bodyBytes, XString& out,
                           ProgressEvent* progress);
    bool FullRequestBd(const XString& httpVerb, const XString& uriPath, ClsBinData& body,
                       ClsStringBuilder& responseBody, ProgressEvent* progress);
    bool FullRequestFormUrlEncoded(const XString& httpVerb, const XString& uriPath, XString& out,
                                   ProgressEvent* progress);
    bool FullRequestMultipart(const XString& httpVerb, const XString& uriPath, XString& out, ProgressEvent* progress);
    bool FullRequestStream(const XString& httpVerb, const XString& uriPath, ClsStream& stream, XString& out,
                           ProgressEvent* progress);

    // The same in steps
    bool SendReqNoBody(const XString& httpVerb, const XString& uriPath, ProgressEvent* progress);
    bool SendReqStringBody(const XString& httpVerb, const XString& uriPath, const XString& bodyText,
                           ProgressEvent* progress);
    bool SendReqSb(const XString& httpVerb, const XString& uriPath, ClsStringBuilder& bodySb, ProgressEvent* progress);
    bool SendReqBinaryBody(const XString& httpVerb, const XString& uriPath, const DataBuffer& body,
                           ProgressEvent* progress);
    bool SendReqBd(const XString& httpVerb, const XString& uriPath, ClsBinData& body, ProgressEvent* progress);
    bool SendReqFormUrlEncoded(const XString& httpVerb, const XString& uriPath, ProgressEvent* progress);
    bool SendReqMultipart(const XString& httpVerb, const XString& uriPath, ProgressEvent* progress);
    bool SendReqStreamBody(const XString& httpVerb, const XString& uriPath, ClsStream& stream, ProgressEvent* progress);
    int ReadResponseHeader(ProgressEvent* progress);
    bool ReadRespBodyString(XString& out, ProgressEvent* progress);
    bool ReadRespSb(ClsStringBuilder& out, ProgressEvent* progress);  // appends
    bool ReadRespBd(ClsBinData& out, ProgressEvent* progress);
    bool ReadRespBodyBinary(DataBuffer& out, ProgressEvent* progress);
    bool ReadRespBodyStream(ClsStream& stream, bool autoSetStreamCharset, ProgressEvent* progress);

    // What came of the last one
    bool ResponseHdrByName(const XString& name, XString& out);
    bool ResponseHdrName(int index, XString& out);
    bool ResponseHdrValue(int index, XString& out);
    Ref<ClsUrl> RedirectUrl();
    bool GetLastDebugRequest(ClsBinData& out);

private:
    class Call;
    struct Auth;

    void getField(TextView name, XString& out) const;
    void putField(TextView name, const XString& value);

    struct Next {
        MimeHeader& selectedHeader();

        RestRequest request;
        StringBuffer partSelector;
        StreamSink::Choice bodyStream;
        LentFields lentFields;  // for one request
        uint32_t changes = 0;   // by the application
        size_t bodySizes = 0;   // of the parts
    };
    template <class Change>
    auto change(Change change) {
        return m_next.change([&](Next& next) {
            ++next.changes;
            return change(next);
        });
    }
    template <class Set>
    bool setAuth(TextView method, Set set);
    void checkAws(TextView host, LogBase& log);
    bool setPartBody(TextView method, decltype(RestPart::body) body);
    bool fullRequest(TextView method, const XString& verb, const XString& path, const RestBody& body, XString& out,
                     ProgressEvent* progress);
    bool fullRequest(TextView method, const XString& verb, const XString& path, const RestBody& body,
                     ClsStringBuilder& out, ProgressEvent* progress);
    bool readText(TextView method, XString& out, ProgressEvent* progress);  // appends
    bool sendRequest(TextView method, const XString& verb, const XString& path, const RestBody& body,
                     ProgressEvent* progress);

    Guarded<Next> m_next;
    const std::unique_ptr<Guarded<Auth>> m_auth;

    TurnLine m_turn;  // of the requests
    RestExchange m_exchange;
    Guarded<Ref<ClsSocket>> m_adopted;  // whose connection it uses

    Setting<bool> m_allowHeaderFolding{true}, m_allowHeaderQB{true}, m_debugMode{false}, m_percentDoneOnSend{false},
        m_streamNonChunked{true};
    Setting<int> m_idleTimeoutMs{30000};
};

}  // namespace quarvel
