#include <unordered_set>

#include "core/AccountingPause.h"
#include "core/TextHash.h"
#include "ftp/trees/FtpTreeUpload.h"
#include "io/FileSys.h"

namespace quarvel {

namespace {

std::vector<std::string> linesOf(std::string_view text) {
    std::vector<std::string> lines(1);
    for (const char c : text)
        if (c == '\n')
            lines.emplace_back();
        else if (c != '\r')
            lines.back() += c;
    return lines;
}

// The log has lines in one form, whoever wrote the plan.
std::string asLogged(std::string line) {
    std::ranges::replace(line, '\\', '/');
    return line;
}

// "p,local,remote", where a comma in a name is "\,"
std::vector<std::string> fieldsOf(std::string_view line) {
    std::vector<std::string> fields(1);
    for (size_t i = 0; i < line.size(); ++i)
        if (line[i] == '\\' && i + 1 < line.size() && line[i + 1] == ',')
            fields.back() += line[++i];
        else if (line[i] == ',')
            fields.emplace_back();
        else
            fields.back() += line[i];
    return fields;
}

enum class Step { done, ignored, refused, failed };

Step runStep(const FtpWalk& walk, const std::string& line) {
    const std::string rest = line.size() > 2 ? line.substr(2) : std::string();
    if (line.starts_with("c,"))
        return walk.engine.changeRemoteDir(rest, walk.io, walk.log) && !walk.isAborted() ? Step::done : Step::failed;
    if (line.starts_with("d,")) {
        {
            const SilentLog silence(walk.log);  // it may be there already
            std::ignore = walk.engine.createRemoteDir(rest, walk.io, walk.log);
        }
        return walk.engine.isConnected() && !walk.isAborted() ? Step::done : Step::failed;
    }
    if (!line.starts_with("p,")) return Step::ignored;
    const std::vector<std::string> fields = fieldsOf(line);
    if (fields.size() < 3 || fields[1].empty() || fields[2].empty() ||
        walk.isVetoed(&ProgressEvent::UploadFileBegin, fields[1]))
        return Step::done;
    walk.engine.bytesSent = 0;
    LogContextExitor context(walk.log, "uploadFile");
    _qvFtp2::Upload upload;
    if (!walk.uploadFile(fields[2], fields[1], upload)) {
        walk.log.LogData("localPath", fields[1]);
        return upload.skip && !walk.isAborted() ? Step::refused : Step::failed;
    }
    walk.listener.UploadFileEnd(fields[1].c_str(), walk.engine.bytesSent);
    return walk.isAborted() ? Step::failed : Step::done;
}

}  // namespace

bool runFtpPlan(const FtpWalk& walk, const XString& plan, const XString& logPath) {
    std::unordered_set<std::string, TextHash> done;
    if (!logPath.isEmpty()) {
        LogNull quiet;
        DataBuffer text;
        if (FileSys::checkFileExists(logPath, quiet) && text.loadFileUtf8(logPath, walk.log))
            for (std::string& line : linesOf(text.text())) done.insert(asLogged(std::move(line)));
    }
    const std::vector<std::string> lines = linesOf(plan.view());
    ProgressMonitor* const monitor = walk.io.monitor();
    if (monitor) monitor->progressReset(int64_t(lines.size()));
    bool isComplete = true;
    for (const std::string& line : lines) {
        // Directories are entered again, for the files that come then.
        if (line.starts_with("c,") || !done.contains(line)) {
            Step step;
            {
                const AccountingPause pause(monitor);
                step = runStep(walk, line);
            }
            if (step == Step::failed) {
                walk.log.LogData("planLine", line);
                return false;
            }
            if (step == Step::refused) {
                isComplete = false;
                walk.leaveOut();
            }
            if (step == Step::done && !logPath.isEmpty()) {
                const std::string logged = asLogged(line) + "\r\n";
                if (!FileSys::appendToFile(logPath, logged.data(), logged.size(), walk.log))
                    walk.log.LogInfo("The plan's log could not be written.");
            }
        }
        if (monitor && monitor->consumeProgress(1, walk.log)) return fail(walk.log, "Aborted by application");
    }
    if (isComplete) return true;
    walk.endIncomplete();
    return fail(walk.log, "Not all files transferred");
}

}  // namespace quarvel
