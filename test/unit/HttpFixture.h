#pragma once

#include "ServerProgram.h"
#include "TempFolder.h"
#include "http/engine/HttpClient.h"
#include "http/engine/HttpRequestModel.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

namespace quarvel {

// A server written in JavaScript: the script makes `server`.
class NodeServer : public ServerProgram {
public:
    explicit NodeServer(const std::string& script)
        : ServerProgram([&](int at) {
              return std::vector<std::string>{
                  "node", "-e",
                  "const http = require('http'), net = require('net'), zlib = require('zlib');" + script +
                      ";server.listen(" + std::to_string(at) + ", '127.0.0.1')"};
          }) {}
    std::string url(const std::string& path = "/") const { return "http://127.0.0.1:" + std::to_string(port) + path; }
};

// A client whose requests end in one text: "200 body", with "failed " in front where they failed.
class HttpFixture : public TempFolder {
protected:
    HttpFixture() {
        settings.connectTimeoutMs = 5000;
        options.readTimeoutMs = 5000;
        settings.httpProxy.forPlainHttp = true;
    }
    std::string get(const std::string& url, TextView verb = "GET") {
        SocketParams io;
        body.clear();
        const bool success = client.quickRequest(verb, url, body, result, options, settings, io, log);
        return (success ? "" : "failed ") + std::to_string(result.status()) + " " + std::string(body.text());
    }
    std::string post(const std::string& url, _qvHttpRequest& request) {
        UrlObject to;
        SocketParams io;
        to.urlObject_loadUrl(url, log);
        StringBuffer path;
        to.getPathWithQuery(path);
        request.setPath(path);
        const bool success =
            client.fullRequest({to.host, to.port, to.tls, to.ipv6}, request, body, result, options, settings, io, log);
        return (success ? "" : "failed ") + std::to_string(result.status()) + " " + std::string(body.text());
    }

    HttpClient client;
    HttpControl options;
    ConnectionSettings settings;
    HttpResult result;
    DataBuffer body;
};

}  // namespace quarvel
