// Attachments become files.

#include "core/LogBase.h"
#include "io/FileSys.h"
#include "io/UniqueNames.h"
#include "mail/mime/MimeMessage2.h"

namespace quarvel {

namespace {

class PartSaver {
public:
    PartSaver(TextView directory, ExtPtrArraySb& paths, LogBase& log)
        : m_directory(directory), m_paths(paths), m_log(log) {}

    void save(const MimeMessage2& part) {
        m_log.LogDataSb("contentType", part.getContentType());
        if (!part.getDisposition().isEmpty()) m_log.LogDataSb("disposition", part.getDisposition());
        if (!part.getFilename().isEmpty()) m_log.LogDataSb("filename", part.getFilename());
        for (int i = 0; i < part.getNumParts(); ++i) {
            LogContextExitor context(m_log, "subPart");
            save(*part.getPart(i));
        }
        if (part.getNumParts() > 0 || givenName(part).isEmpty()) return;
        XString path;
        FileSys::combineDirAndFilename(m_directory, m_names.add(ownName(part)), path);
        m_log.LogDataX("savingFile", path);
        DataBuffer content;
        part.getFileContent(content);
        if (content.saveToFileUtf8(path, m_log))
            m_paths.appendString(path);
        else
            hasAll = false;
    }

    bool hasAll = true;

private:
    // Some programs name a file in its type alone.
    static const StringBuffer& givenName(const MimeMessage2& part) {
        return part.getFilename().isEmpty() ? part.getName() : part.getFilename();
    }

    // Without directories, or made for a part that has no other.
    std::string ownName(const MimeMessage2& part) const {
        std::string_view given = givenName(part).view();
        std::string name(given.substr(given.find_last_of("/\\") + 1));
        if (!name.empty() && name != "." && name != "..") return FileSys::shortenName(name);
        return "part_" + std::to_string(m_paths.getSize() + 1) +
               (part.isText() && part.getCodePage() != 0 ? ".txt" : ".dat");
    }

    TextView m_directory;
    ExtPtrArraySb& m_paths;
    LogBase& m_log;
    UniqueNames m_names;
};

}  // namespace

bool MimeMessage2::extractPartsToFiles(TextView directory, ExtPtrArraySb& paths, LogBase& log) const {
    PartSaver saver(directory, paths, log);
    saver.save(*this);
    return saver.hasAll;
}

}  // namespace quarvel
