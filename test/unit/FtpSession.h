#pragma once

#include <set>

#include "TempFolder.h"
#include "core/Logger.h"
#include "ftp/Ftp2Engine.h"

// A test with an FTP session.
class FtpSession : public TempFolder {
protected:
    bool connectTo(int port) {
        engine.settings.hostname = "127.0.0.1";
        engine.settings.port = port;
        engine.settings.username = "zoe";
        engine.settings.password = "s3cret";
        engine.connectionSettings.tls.requireCertVerify = false;
        quarvel::StringBuffer text;
        return engine.ftpConnect(io, log) && engine.Login(io, log) && engine.syst(text, io, log) &&
               engine.feat(false, text, io, log);
    }
    // What the log says, which begins anew.
    std::string errors() {
        quarvel::StringBuffer text;
        log.LastErrorText(text);
        log.ClearLog();
        return std::string(text.view());
    }
    std::string download(const char* name) {
        quarvel::DataBuffer data;
        quarvel::OutputDataBuffer out(data);
        quarvel::_qvFtp2::Download download;
        return engine.downloadToOutput(name, 0, out, download, io, log) ? std::string(data.text()) : "failed";
    }
    bool downloadFile(const char* name, bool allOrNothing = false) {
        quarvel::_qvFtp2::Download download;
        download.allOrNothing = allOrNothing;
        return engine.downloadToFile(name, folder + name, download, io, log);
    }
    bool upload(const char* name, std::string_view content) {
        return engine.uploadFromMemory(name, {reinterpret_cast<const uint8_t*>(content.data()), content.size()}, sent,
                                       io, log);
    }
    // Of the current directory, in order, without hidden ones
    std::string names() {
        engine.clearDirCache();
        if (!engine.ensureDirCache(io, log)) return "failed";
        std::set<std::string> sorted;
        for (const quarvel::qvFileInfo& entry : engine.dirCache().entries())
            if (!entry.path.beginsWith("."))
                sorted.insert(std::string(entry.path.view()) + (entry.isDirectory      ? "/ "
                                                                : entry.isSymbolicLink ? "@ "
                                                                                       : " "));
        std::string all;
        for (const std::string& name : sorted) all += name;
        return all;
    }

    quarvel::_qvFtp2 engine;
    quarvel::_qvFtp2::Upload sent;
    quarvel::SocketParams io;
    quarvel::_qvLogger log;
};
