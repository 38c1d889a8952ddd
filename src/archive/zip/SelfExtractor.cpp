#include "archive/zip/SelfExtractor.h"

#include "archive/zip/SimpleArchive.h"
#include "archive/zip/ZipSystem.h"
#include "io/FileDataSource.h"

namespace quarvel {

static bool extractEntries(SimpleArchive& archive, const XString& dirPath, ProgressMonitor& monitor, LogBase& log) {
    for (;;) {
        SimpleArchive::Extracted entry;
        if (!archive.extractSaToFile(dirPath, entry, &monitor, log)) {
            if (entry.path.isEmpty()) return fail(log, "exe extract failed.");
            log.LogDataX("failed_at", entry.path);
            return false;
        }
        if (entry.end) return true;
        const bool isLogged = log.isVerbose();
        const auto tell = [&](const char* tag, const char* event) {
            if (isLogged) log.LogDataX(tag, entry.path);
            monitor.progressInfo(event, entry.path.getUtf8());
        };
        if (entry.skipped)
            tell("skipped", "extractExe.Skipped");
        else if (entry.isDirectory)
            tell("dirCreated", "extractExe.DirCreated");
        else
            tell("extracted", "extractExe.Extracted");
    }
}

bool extractExe(const XString& exePath, const XString& dirPath, const XString& password, ProgressMonitor& monitor,
                LogBase& log) {
    LogContextExitor context(log, "extractExe");
    monitor.progressInfo("unzipBegin", "unzipBegin");
    _qvFileDataSource exe;
    if (!exe.openDataSourceFile(exePath, log)) return fail(log, "Failed to open exe");
    const int64_t size = exe.getFileSize64(&log);
    if (size < 0) return fail(log, "Failed to get exe file size");
    monitor.progressReset(size);
    exe.progressByCount = true;

    SimpleArchive archive;
    archive.setSource(exe);
    if (!archive.findMarker(&monitor, log)) return fail(log, "Failed to find marker in exe.");
    monitor.consumeProgressNoAbort(exe.getPosition64() - monitor.getConsumed(), log);
    StringBuffer reason;
    if (!archive.readHeader(reason, &monitor, log)) {
        log.LogDataSb("ReadHeaderError", reason);
        return false;
    }
    if (!archive.readArgs(&monitor, log)) return fail(log, "Failed to read internal exe args.");
    if (archive.isEncrypted()) {
        archive.setPassword(password);
        DataBuffer checkBlock;
        if (!archive.checkPassword(checkBlock, &monitor, log)) return fail(log, "Decryption password is incorrect.");
    }
    const bool ok = extractEntries(archive, dirPath, monitor, log);
    monitor.progressInfo("unzipEnd", "unzipEnd");
    return ok;
}

Ref<ClsXml> makeSfxConfig(const ZipSettings& settings) {
    Ref<ClsXml> config = makeRef<ClsXml>();
    config->setTagUtf8("SfxConfig");
    config->setEncodingUtf8("utf-8");
    const std::pair<const char*, bool> flags[] = {{"AutoTemp", false},
                                                  {"DeleteAfterSetup", false},
                                                  {"ShowFin", false},
                                                  {"ShowMain", true},
                                                  {"ShowProgress", true},
                                                  {"WaitForSetup", true},
                                                  {"Encryption", settings.encryption != ZipSettings::none}};
    for (auto& [name, value] : flags) config->updateChildContentBoolUtf8(name, value);
    config->updateChildContentUInt("KeyLength", uint32_t(settings.encryptKeyLength));
    return config;
}

}  // namespace quarvel
