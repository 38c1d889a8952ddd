#pragma once

#include "core/ClsBase.h"
#include "http/engine/HttpRequestModel.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;

// One HTTP request to be sent by Http, as often as the program likes. Parameters and uploads are one list: indexes
// count both.
class ClsHttpRequest final : public ClsBase {
public:
    static Ref<ClsHttpRequest> createNewCls() { return makeRef<ClsHttpRequest>(); }
    size_t getHeapSize() const override { return m_bodySize + m_itemsSize; }

    void keepSettings(KeptSettings& kept) const override;

    // For other classes, which lock the object while they use it. A task has the request as it was when the task was
    // made.
    _qvHttpRequest& model() {
        const auto ofTask = m_ofTask.snapshot();
        return ofTask ? *ofTask : content();
    }
    const XString& sourceUrl() const { return m_sourceUrl; }
    void addParamInternal(TextView name, TextView value);
    void setFromUrlInternal(TextView url, bool clearParams);

    void get_Boundary(XString& out) const { text(&_qvHttpRequest::boundary, out); }
    void put_Boundary(const XString& boundary) { setText(&_qvHttpRequest::boundary, boundary); }
    void get_Charset(XString& out) const { text(&_qvHttpRequest::charset, out); }
    void put_Charset(const XString& name) { setText(&_qvHttpRequest::charset, name); }
    void get_ContentType(XString& out) const;
    void put_ContentType(const XString& type);
    void get_EntireHeader(XString& out) const;
    void put_EntireHeader(const XString& header);
    void get_HttpVerb(XString& out) const;
    void put_HttpVerb(const XString& verb);
    void get_HttpVersion(XString& out) const { text(&_qvHttpRequest::httpVersion, out); }
    void put_HttpVersion(const XString& version) { setText(&_qvHttpRequest::httpVersion, version); }
    int get_NumHeaderFields() const;
    int get_NumParams() const;
    void get_Path(XString& out) const;
    void put_Path(const XString& path);
    bool get_SendCharset() const;
    void put_SendCharset(bool send);

    bool AddBdForUpload(const XString& name, const XString& fileName, ClsBinData& data, const XString& type);
    bool AddBytesForUpload(const XString& name, const XString& fileName, const DataBuffer& bytes);
    bool AddBytesForUpload2(const XString& name, const XString& fileName, const DataBuffer& bytes, const XString& type);
    bool AddFileForUpload(const XString& name, const XString& path);
    bool AddFileForUpload2(const XString& name, const XString& path, const XString& type);
    bool AddStringForUpload(const XString& name, const XString& fileName, const XString& text, const XString& charset);
    bool AddStringForUpload2(const XString& name, const XString& fileName, const XString& text, const XString& charset,
                             const XString& type);
    void AddHeader(const XString& name, const XString& value);
    bool AddMwsSignature(const XString& domain, const XBurnAfterUsing& secretKey);
    void AddParam(const XString& name, const XString& value);
    bool AddSubHeader(int index, const XString& name, const XString& value);
    bool GenerateRequestFile(const XString& path);
    bool GenerateRequestText(XString& out);
    bool GetHeaderField(const XString& name, XString& out);
    bool GetHeaderName(int index, XString& out);
    bool GetHeaderValue(int index, XString& out);
    bool GetParam(const XString& name, XString& out);
    bool GetParamName(int index, XString& out);
    bool GetParamValue(int index, XString& out);
    void GetUrlEncodedParams(XString& out);
    bool LoadBodyFromBd(ClsBinData& data);
    bool LoadBodyFromBytes(const DataBuffer& bytes);
    bool LoadBodyFromFile(const XString& path);
    bool LoadBodyFromSb(ClsStringBuilder& text, const XString& charset);
    bool LoadBodyFromString(const XString& text, const XString& charset);
    void RemoveAllParams();
    bool RemoveHeader(const XString& name);
    void RemoveParam(const XString& name);
    void SetFromUrl(const XString& url);
    bool StreamBodyFromFile(const XString& path);
    bool StreamChunkFromFile(const XString& path, const XString& offset, const XString& count);

private:
    void text(StringBuffer _qvHttpRequest::*field, XString& out) const;
    void setText(StringBuffer _qvHttpRequest::*field, const XString& value);
    const HttpRequestItem* itemAt(int index) const;
    bool loadText(const XString& text, const XString& charset, LogBase& log);
    void takeBody(DataBuffer& body);
    void itemsChanged();

    // Who may change it gets a copy while a task still has this one.
    const _qvHttpRequest& content() const { return *m_request; }
    _qvHttpRequest& content() {
        if (m_request.use_count() > 1) m_request = m_request->copy();
        return *m_request;
    }

    std::shared_ptr<_qvHttpRequest> m_request = std::make_shared<_qvHttpRequest>();
    Guarded<std::shared_ptr<_qvHttpRequest>> m_ofTask;  // none but on the threads of tasks
    XString m_sourceUrl;                                // that it was last set from
    std::atomic<size_t> m_bodySize{0}, m_itemsSize{0};
};

}  // namespace quarvel
