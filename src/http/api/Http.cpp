// The object Http and its settings. They answer at once while a request runs.

#include "http/api/Http.h"

#include "core/Ascii.h"
#include "core/Format.h"
#include "core/WaitingCall.h"
#include "net/names/DnsCache.h"
#include "pki/api/PrivateKey.h"
#include "text/CharsetNames.h"
#include "text/ContentCoding.h"
#include "text/HtmlHelp.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

std::atomic<int> sendBufferSize{65535};  // of the process

}  // namespace

ClsHttp::ClsHttp() {
    m_options.change([](HttpControl& options) {
        options.cacheControl.fetchFromCache = options.cacheControl.updateCache = false;
        options.redirectVerb.setString("GET");
        options.offersBasicAuth = true;
    });
    put_HttpProxyForHttp(true);
}

// Header fields

void ClsHttp::put_AutoAddHostHeader(bool add) {
    m_options.change([&](HttpControl& options) {
        options.addHostHeader = add;
        if (add) options.defaultHeaders.removeMimeField("Host", true);
    });
}

void ClsHttp::SetRequestHeader(const XString& headerName, const XString& headerValue) {
    MethodFrame frame(*this, "SetRequestHeader", MethodFrame::brief);
    StringBuffer name(headerName), value(headerValue);
    name.trim();
    value.trim();
    if (name.isEmpty()) return;
    const bool allowEmpty = frame.log().hasOption("AllowEmptyHeaders");
    m_options.change([&](HttpControl& options) {
        options.defaultHeaders.replaceOrAddMimeField(name, value, {.allowEmpty = allowEmpty}, frame.log());
        if (name.equalsNoCase("Host")) options.addHostHeader = !options.defaultHeaders.hasField("Host");
        std::erase_if(m_ownHeaders, [&](auto& own) { return own.equalsNoCase(name); });
        m_ownHeaders.push_back(name);
    });
}

void ClsHttp::RemoveRequestHeader(const XString& headerName) {
    MethodFrame frame(*this, "RemoveRequestHeader", MethodFrame::brief);
    StringBuffer name(headerName);
    name.trim();
    m_options.change([&](HttpControl& options) {
        options.defaultHeaders.removeMimeField(name, true);
        std::erase_if(m_ownHeaders, [&](auto& own) { return own.equalsNoCase(name); });
        if (name.equalsNoCase("Host")) options.addHostHeader = true;
        if (name.equalsNoCase("Content-Encoding")) m_encodingRemoved = true;
    });
}

void ClsHttp::ClearHeaders() {
    MethodFrame frame(*this, "ClearHeaders", MethodFrame::brief);
    m_options.change([&](HttpControl& options) {
        for (auto& name : m_ownHeaders) {
            options.defaultHeaders.removeMimeField(name, true);
            if (name.equalsNoCase("Host")) options.addHostHeader = true;
        }
        m_ownHeaders.clear();
    });
}

bool ClsHttp::HasRequestHeader(const XString& name) {
    MethodFrame frame(*this, "HasRequestHeader", MethodFrame::brief);
    return m_options.read([&](auto& options) { return options.defaultHeaders.hasField(name); });
}

bool ClsHttp::GetRequestHeader(const XString& name, XString& out) {
    MethodFrame frame(*this, "GetRequestHeader", MethodFrame::brief);
    return m_options.read(
        [&](auto& options) { return options.defaultHeaders.getMimeFieldUtf8(name, out.getUtf8SbRw()); });
}

// How requests are sent

void ClsHttp::put_RequiredContentType(const XString& text) {
    StringBuffer type(text);
    type.chopAtFirstChar(';');
    type.trim();
    setText(&HttpControl::requiredContentType, XString(type));
}

int ClsHttp::get_SendBufferSize() const { return sendBufferSize; }

void ClsHttp::put_SendBufferSize(int size) { sendBufferSize = size < 1 ? 65535 : std::clamp(size, 300, 3'000'000); }

bool ClsHttp::CloseAllConnections(ProgressEvent* progress) {
    WaitingCall call(*this, "CloseAllConnections", progress);
    disconnectAll(&call.monitor(), call.log());
    return call.finish(true);
}

void ClsHttp::DnsCacheClear() {
    MethodFrame frame(*this, "DnsCacheClear", MethodFrame::brief);
    dnsCacheClear();
}

void ClsHttp::ClearUrlVars() {
    MethodFrame frame(*this, "ClearUrlVars", MethodFrame::brief);
    m_urlVars.change([](auto& values) { values.removeAll(); });
}

bool ClsHttp::SetUrlVar(const XString& name, const XString& value) {
    MethodFrame frame(*this, "SetUrlVar", MethodFrame::brief);
    return m_urlVars.change([&](auto& values) { return values.insertString(name, value); });
}

// Logins

bool ClsHttp::usesAuthMethod(TextView method) const {
    return m_options.read([&](auto& options) { return options.authMethod.equals(method); });
}

void ClsHttp::useAuthMethod(TextView method, bool use) {
    m_options.change([&](HttpControl& options) {
        if (use)
            options.authMethod.setString(method);
        else if (options.authMethod.equals(method))
            options.authMethod.clear();
    });
}

bool ClsHttp::SetOAuthRsaKey(ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetOAuthRsaKey");
    DataBuffer der;
    der.setSecure(true);
    const bool success = key.getPrivateKeyDer(der, frame.log());
    if (!success) der.secureClear();
    m_options.change([&](HttpControl& options) { options.oauth1.rsaKeyDer = std::move(der); });
    return frame.finish(success);
}

// The last request

void ClsHttp::getLastField(TextView name, XString& out) const {
    m_client.readLastResult([&](const HttpResult& last) { last.response.getField(name, out.getUtf8SbRw()); });
}

int ClsHttp::get_LastStatus() const {
    return m_client.readLastResult([](const HttpResult& last) { return last.status(); });
}

void ClsHttp::get_LastStatusText(XString& out) const {
    m_client.readLastResult([&](const HttpResult& last) { out.setFromUtf8(last.response.statusText); });
}

void ClsHttp::get_LastHeader(XString& out) const {
    m_client.readLastResult([&](const HttpResult& last) { out.setFromUtf8(last.requestHeader); });
}

void ClsHttp::get_LastResponseHeader(XString& out) const {
    LogNull log;
    m_client.readLastResult(
        [&](const HttpResult& last) { last.response.getHeaderText(out.getUtf8SbRw(), codepage::utf8, log); });
}

void ClsHttp::get_LastModDate(XString& out) const {
    static constexpr std::string_view months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                  "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    getLastField("Last-Modified", out);
    StringBuffer text, weekday, month;
    text.takeSb(out.getUtf8SbRw());
    int day = 0, year = 0;
    if (scanString(text, "%s %d %s %d", weekday, day, month, year) != 4) return;
    for (size_t i = 0; i < std::size(months); ++i)
        if (month.equalsNoCase(months[i])) return formatToSb(out.getUtf8SbRw(), "%d-%02d-%02d", year, i + 1, day);
}

// Texts

bool ClsHttp::ExtractMetaRefreshUrl(const XString& html, XString& out) {
    MethodFrame frame(*this, "ExtractMetaRefreshUrl", MethodFrame::brief);
    if (!_qvHtmlHelp::getMetaRefreshUrl(html, out.getUtf8SbRw())) return false;
    frame.log().LogDataX("url", out);
    return true;
}

bool ClsHttp::GetDomain(const XString& url, XString& out) {
    MethodFrame frame(*this, "GetDomain", MethodFrame::brief);
    StringBuffer trimmed(url);
    trimmed.trim();
    return QuarvelUrl::getHostFromUrl(trimmed, out.getUtf8SbRw());
}

bool ClsHttp::GetUrlPath(const XString& url, XString& out) {
    MethodFrame frame(*this, "GetUrlPath", MethodFrame::brief);
    frame.log().LogData("url", QuarvelUrl::forLog(url));
    StringBuffer trimmed(url);
    trimmed.trim();
    return QuarvelUrl::getPathFromUrl(trimmed, out.getUtf8SbRw());
}

void ClsHttp::UrlEncode(const XString& text, XString& out) {
    ContentCoding::urlEncodeRfc3986Comma(text.view().data(), text.getSizeUtf8(), out.getUtf8SbRw());
}

void ClsHttp::UrlDecode(const XString& text, XString& out) {
    StringBuffer decoded(text);
    ContentCoding::urlDecodeSb(decoded);
    out.setFromUtf8(decoded);
}

}  // namespace quarvel
