#include "archive/tar/TarWriter.h"
#include "core/DataBuffer.h"
#include "io/FileSys.h"

namespace quarvel {

namespace {

// A member of an ar archive: a header of fixed columns, and the data, filled up to an even length.
void appendMember(std::string_view name, const std::string& time, const DataBuffer& data, DataBuffer& out) {
    const auto column = [&](std::string_view text, size_t width) {
        out.appendStr(text);
        out.appendCharN(' ', width - std::min(width, text.size()));
    };
    column(name, 16);
    column(time, 12);
    column("0", 6);
    column("0", 6);
    column("100644", 8);
    column(std::to_string(data.getSize()), 10);
    out.appendStr("`\n");
    out.appendDb(data);
    if (data.getSize() % 2) out.appendChar('\n');
}

}  // namespace

bool createDebianPackage(TextView controlPath, TextView dataPath, TextView packagePath, LogBase& log) {
    FileTime64 now;
    now.setFromCurrentTime();
    const std::string time = std::to_string(now.unixSeconds);
    const auto memberName = [](std::string_view name, TextView path) {
        return std::string(name) + (path.view().ends_with(".xz") ? ".tar.xz" : ".tar.gz");
    };
    DataBuffer package, version, control, data;
    version.appendStr("2.0\n");
    if (!control.loadFileUtf8(controlPath, log) || !data.loadFileUtf8(dataPath, log)) return false;
    package.appendStr("!<arch>\n");
    appendMember("debian-binary", time, version, package);
    appendMember(memberName("control", controlPath), time, control, package);
    appendMember(memberName("data", dataPath), time, data, package);
    return FileSys::writeFileDb(packagePath, package, log);
}

}  // namespace quarvel
