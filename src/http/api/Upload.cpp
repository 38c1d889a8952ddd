#include "http/api/Upload.h"

#include <system_error>
#include <thread>

#include "io/Output.h"
#include "net/transport/api/PeerCall.h"
#include "platform/Clock.h"

namespace quarvel {

void ClsUpload::put_Hostname(const XString& host) {
    XString bare(host);
    bare.trim2();
    bare.toLowerCase();
    bare.replaceFirstOccuranceUtf8("http://", "", false);
    bare.replaceFirstOccuranceUtf8("https://", "", false);
    bare.getUtf8SbRw().chopAtFirstChar('/');
    set(&UploadRequest::hostname, bare);
}

void ClsUpload::put_ChunkSize(int size) { m_chunkSize = size < 1 ? 65535 : std::clamp(size, 300, 3'000'000); }

void ClsUpload::add(std::vector<UploadRequest::Part> UploadRequest::*list, const XString& name, const XString& value) {
    m_request.change([&](auto& request) { (request.*list).push_back({name, value}); });
}

void ClsUpload::clear(TextView method, std::vector<UploadRequest::Part> UploadRequest::*list) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    m_request.change([&](auto& request) { (request.*list).clear(); });
}

void ClsUpload::AddParam(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddParam", MethodFrame::brief);
    frame.log().LogDataX("name", name);  // the value may be a password
    add(&UploadRequest::params, name, value);
}

void ClsUpload::AddFileReference(const XString& name, const XString& path) {
    MethodFrame frame(*this, "AddFileReference", MethodFrame::brief);
    frame.log().LogDataX("name", name);
    frame.log().LogDataX("path", path);
    add(&UploadRequest::files, name, path);
}

void ClsUpload::AddCustomHeader(const XString& name, const XString& value) {
    // The upload sets the first two itself, and says nothing of the program that sends it.
    for (TextView own : {"Content-Length", "Authorization", "User-Agent"})
        if (name.equalsIgnoreCaseUtf8(own)) return;
    m_request.change([&](auto& request) {
        request.customHeaders.removeKey(name);
        request.customHeaders.insert(name, StringBuffer(value));
    });
}

// One upload, which has the object to itself.
class ClsUpload::Run {
public:
    // Waits for the upload before. False: stopped meanwhile.
    bool begin(const Ref<ClsUpload>& upload, ProgressMonitor& monitor, LogBase& log) {
        while (upload->m_busy.exchange(true)) {
            if (monitor.abortCheck(log)) return fail(log, "Aborted by application");
            platform::sleepMs(10);
        }
        m_upload = upload;
        m_request = upload->m_request.snapshot();
        upload->m_counts.total = upload->m_counts.sent = 0;
        upload->m_answer.change([](auto& answer) { answer = {}; });
        return true;
    }
    ~Run() {
        if (!m_upload) return;
        m_upload->m_connection.change([](auto& connection) { connection = nullptr; });
        m_connection = nullptr;  // which closes it
        m_upload->m_inProgress = false;
        m_upload->m_busy = false;
    }

    void show() {
        m_upload->m_success = false;
        m_upload->m_inProgress = true;
    }
    bool connectToServer(const SocketParams& io, LogBase& log);
    // Without a connection, the request goes into this output.
    bool upload(_qvOutput* memory, const SocketParams& io, LogBase& log) {
        UploadAnswer answer;
        UploadExchange exchange(m_request, m_upload->m_counts, answer);
        const bool success =
            exchange.uploadOnConnection(memory ? *memory : m_connection->output(), m_connection.get(), io, log);
        m_upload->m_answer.change([&](auto& last) { last = std::move(answer); });
        if (!memory) m_upload->m_success = success;
        return success;
    }

private:
    Ref<ClsUpload> m_upload;
    Ref<Socket2> m_connection;
    UploadRequest m_request;
};

bool ClsUpload::Run::connectToServer(const SocketParams& io, LogBase& log) {
    if (m_request.hostname.isEmpty()) return fail(log, "Hostname is empty");
    ConnectionSettings settings = m_upload->settings();
    settings.tcpNoDelay = false;
    settings.connectTimeoutMs = m_request.idleTimeoutMs;
    log.LogDataBool("usingTls", m_request.tls);
    const bool direct = m_request.proxyDomain.isEmpty();
    const XString& host = direct ? m_request.hostname : m_request.proxyDomain;
    const int port = direct ? m_request.port : m_request.proxyPort;
    log.LogInfo(direct ? "Connecting directly to HTTP server" : "Connecting to HTTP proxy server");
    log.LogDataX(direct ? "domain" : "proxyDomain", host);
    log.LogDataLong(direct ? "port" : "proxyPort", port);

    m_connection = makeRef<Socket2>();
    m_upload->m_connection.change([&](auto& connection) { connection = m_connection; });
    if (!m_connection->socket2Connect(host, port, m_request.tls, settings, m_request.idleTimeoutMs, io, log))
        return false;
    m_upload->throttleConnection();  // it may have been set meanwhile
    return true;
}

bool ClsUpload::BlockingUpload(ProgressEvent* progress) {
    PeerCall call(*this, "BlockingUpload", progress);
    Run run;
    if (!run.begin(Ref<ClsUpload>(this), call.monitor(), call.log())) return call.finish(false);
    run.show();
    LogContextExitor context(call.log(), "uploadToServer");
    return call.finish(run.connectToServer(call.io, call.log()) && run.upload(nullptr, call.io, call.log()));
}

bool ClsUpload::BeginUpload() {
    PeerCall call(*this, "BeginUpload", nullptr);
    auto run = std::make_unique<Run>();
    if (!run->begin(Ref<ClsUpload>(this), call.monitor(), call.log())) return false;
    run->show();
    if (!run->connectToServer(call.io, call.log())) return false;

    // The thread has a log of its own, made here so that no wish to stop is lost between.
    auto log = std::make_unique<_qvLogger>();
    log->takeSettings(this->log());
    log->forgetAbortRequest();
    auto work = [run = std::move(run), log = std::move(log)]() mutable {
        try {
            LogContextExitor context(*log, "AsyncUpload");
            ProgressMonitor quiet(nullptr, 0, 100, 0);
            const bool success = run->upload(nullptr, SocketParams(&quiet), *log);
            success ? log->LogInfo("Success.") : log->LogError("Failed.");
        } catch (const std::exception&) {  // nobody above could catch it; UploadSuccess is false
        }
        log.reset();  // before the object whose wishes it shares
        run.reset();
    };
    try {
        std::thread(std::move(work)).detach();
    } catch (const std::system_error&) {
        return fail(call.log(), "Failed to start the thread of the upload.");
    }
    return true;
}

void ClsUpload::AbortUpload() {
    if (m_inProgress) put_AbortCurrent(true);
}

bool ClsUpload::UploadToMemory(DataBuffer& out) {
    PeerCall call(*this, "UploadToMemory", nullptr);
    OutputDataBuffer memory(out);
    Run run;
    const bool success =
        run.begin(Ref<ClsUpload>(this), call.monitor(), call.log()) && run.upload(&memory, call.io, call.log());
    if (!success) out.clear();  // a part of a request is none
    return call.finish(success);
}

int ClsUpload::get_PercentUploaded() const {
    const uint64_t total = m_counts.total;
    return total ? int(double(m_counts.sent) * 100 / double(total)) : 0;
}

int ClsUpload::get_ResponseStatus() const {
    return m_answer.read([](auto& answer) { return answer.status; });
}

void ClsUpload::get_ResponseHeader(XString& out) const {
    m_answer.read([&](auto& answer) { return out.setFromUtf8(answer.header); });
}

void ClsUpload::get_ResponseBody(DataBuffer& out) const {
    m_answer.read([&](auto& answer) { return out.append(answer.body.bytes()); });
}

void ClsUpload::get_ResponseBodyStr(XString& out) const {
    LogNull log;
    m_answer.read([&](auto& answer) {
        return bytesToTextByCharsetName(answer.charset.isEmpty() ? "utf-8" : answer.charset.getString(), answer.body,
                                        out, log);
    });
}

void ClsUpload::put_BandwidthThrottleUp(int bytesPerSecond) {
    _clsTls::put_BandwidthThrottleUp(bytesPerSecond);
    throttleConnection();
}

// Under the lock, so that the last of two threads brings the newest value.
void ClsUpload::throttleConnection() {
    m_connection.read([&](auto& connection) {
        if (connection) connection->setBandwidthThrottleUp(get_BandwidthThrottleUp());
    });
}

size_t ClsUpload::getHeapSize() const {
    return m_answer.read([](auto& answer) { return answer.body.getSize(); });
}

}  // namespace quarvel
