#pragma once

#include "core/ProgressMonitor.h"
#include "http/engine/UploadExchange.h"
#include "net/conn/Socket2.h"
#include "net/transport/api/ConnectionBase.h"

namespace quarvel {

class _qvLogger;

// Sends files and form fields to a web server in one POST: on the calling thread, or on one of its own, which the
// application watches and can stop. Each upload has a connection of its own. One that finds another still running
// waits for its end.
class ClsUpload final : public _clsTls {
public:
    void keepSettings(KeptSettings& kept) const override { _clsTls::keepSettings(kept.keep(m_request)); }
    ClsUpload() { put_HttpProxyForHttp(true); }

    void get_Hostname(XString& out) const { get(&UploadRequest::hostname, out); }
    void put_Hostname(const XString& host);
    int get_Port() const { return get(&UploadRequest::port); }
    void put_Port(int port) { set(&UploadRequest::port, port); }
    bool get_Ssl() const { return get(&UploadRequest::tls); }
    void put_Ssl(bool tls) { set(&UploadRequest::tls, tls); }
    void get_Path(XString& out) const { get(&UploadRequest::path, out); }
    void put_Path(const XString& path) { set(&UploadRequest::path, path); }
    void get_Login(XString& out) const { get(&UploadRequest::login, out); }
    void put_Login(const XString& login) { set(&UploadRequest::login, login); }
    void get_Password(XString& out) const { get(&UploadRequest::password, out); }
    void put_Password(const XBurnAfterUsing& password) { set(&UploadRequest::password, password); }
    void get_ProxyDomain(XString& out) const { get(&UploadRequest::proxyDomain, out); }
    void put_ProxyDomain(const XString& host) { set(&UploadRequest::proxyDomain, host); }
    int get_ProxyPort() const { return get(&UploadRequest::proxyPort); }
    void put_ProxyPort(int port) { set(&UploadRequest::proxyPort, port); }
    void get_ProxyLogin(XString& out) const { get(&UploadRequest::proxyLogin, out); }
    void put_ProxyLogin(const XString& login) { set(&UploadRequest::proxyLogin, login); }
    void get_ProxyPassword(XString& out) const { get(&UploadRequest::proxyPassword, out); }
    void put_ProxyPassword(const XBurnAfterUsing& password) { set(&UploadRequest::proxyPassword, password); }
    bool get_Expect100Continue() const { return get(&UploadRequest::expect100Continue); }
    void put_Expect100Continue(bool expect) { set(&UploadRequest::expect100Continue, expect); }
    int get_IdleTimeoutMs() const { return int(get(&UploadRequest::idleTimeoutMs)); }
    void put_IdleTimeoutMs(int ms) { set(&UploadRequest::idleTimeoutMs, uint32_t(std::max(ms, 0))); }
    // Kept and given back: the pieces that go out have a size of their own.
    int get_ChunkSize() const { return m_chunkSize; }
    void put_ChunkSize(int size);

    void AddParam(const XString& name, const XString& value);
    void AddFileReference(const XString& name, const XString& path);
    void ClearParams() { clear("ClearParams", &UploadRequest::params); }
    void ClearFileReferences() { clear("ClearFileReferences", &UploadRequest::files); }
    void AddCustomHeader(const XString& name, const XString& value);

    bool BlockingUpload(ProgressEvent* progress);
    bool BeginUpload();
    void AbortUpload();
    bool UploadToMemory(DataBuffer& out);

    // How far the upload is, and what came of the last one
    int64_t get_TotalUploadSize() const { return int64_t(m_counts.total); }
    int64_t get_NumBytesSent() const { return int64_t(m_counts.sent); }
    int get_PercentUploaded() const;
    bool get_UploadInProgress() const { return m_inProgress; }
    bool get_UploadSuccess() const { return m_success; }
    int get_ResponseStatus() const;
    void get_ResponseHeader(XString& out) const;
    void get_ResponseBody(DataBuffer& out) const;
    void get_ResponseBodyStr(XString& out) const;

    void put_BandwidthThrottleUp(int bytesPerSecond) override;
    size_t getHeapSize() const override;

private:
    class Run;

    template <class T>
    T get(T UploadRequest::*field) const {
        return m_request.read([&](auto& request) { return request.*field; });
    }
    template <class T>
    void get(T UploadRequest::*field, XString& out) const {
        m_request.read([&](auto& request) { out = request.*field; });
    }
    template <class T, class Value>
    void set(T UploadRequest::*field, const Value& value) {
        m_request.change([&](auto& request) { static_cast<Value&>(request.*field) = value; });
    }
    void add(std::vector<UploadRequest::Part> UploadRequest::*list, const XString& name, const XString& value);
    void clear(TextView method, std::vector<UploadRequest::Part> UploadRequest::*list);
    void throttleConnection();

    Guarded<UploadRequest> m_request;
    Guarded<UploadAnswer> m_answer;
    Guarded<Ref<Socket2>> m_connection;  // of the upload under way
    UploadExchange::Counts m_counts;
    std::atomic<int> m_chunkSize{65535};
    std::atomic<bool> m_busy{false};  // somebody uploads, if only to memory
    std::atomic<bool> m_inProgress{false}, m_success{false};
};

}  // namespace quarvel
