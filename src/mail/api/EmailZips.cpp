// Attachments in one zip archive, and files out of archives that are attached.

#include "archive/zip/BasicZip.h"
#include "core/MethodFrame.h"
#include "io/UniqueNames.h"
#include "mail/api/Email.h"

namespace quarvel {

namespace {

bool isArchive(const MimeMessage2& part) {
    LogNull quiet;
    StringBuffer name;
    getFilename(part, name, quiet);
    name.trim();
    return name.endsWithNoCase(".zip");
}

class Unzipper {
public:
    explicit Unzipper(LogBase& log) : m_log(log) {}

    // False when anything in it could not be had.
    bool extract(const MimeMessage2& part) {
        BasicZip zip;
        DataBuffer bytes;
        part.getFileContent(bytes);
        if (!zip.openFromMemory(bytes.bytes(), nullptr, m_log)) return false;
        const int count = zip.getNumEntries();
        for (int i = 0; i < count; ++i) m_size += std::min(zip.getEntrySize(i), most);
        if (isTooMuch()) return fail(m_log, "The files of the archives take more than 1 GB.");
        bool isWhole = true;
        for (int i = 0; i < count; ++i) {
            if (zip.isEntryDirectory(i)) continue;
            StringBuffer name;
            zip.getEntryFilename(i, name);
            if (m_log.isVerbose()) m_log.LogDataSb("zipEntryName", name);
            DataBuffer content;
            if (!zip.inflateEntryToDb(i, content, nullptr, m_log))
                isWhole = false;
            else if (!content.isEmpty())
                files.push_back(createAttachmentFromData(name, nullptr, content.bytes(), m_log));
        }
        return isWhole;
    }
    bool isTooMuch() const { return m_size > most; }

    std::vector<MimeMessage2::Part> files;

private:
    // Archives of strangers may hold a thousand times their own size.
    static constexpr uint64_t most = 1 << 30;

    LogBase& m_log;
    uint64_t m_size = 0;
};

}  // namespace

bool ClsEmail::ZipAttachments(const XString& zipFilename) {
    MethodFrame frame(*this, "ZipAttachments");
    LogBase& log = frame.log();
    Email2& mail = getEmail2();
    const auto attachments = collectAttachments(mail.root(), log);
    if (attachments.empty()) return true;
    log.LogDataX("ZipFilename", zipFilename);
    log.LogDataInt64("NumAttachments", int64_t(attachments.size()));
    BasicZip zip;
    UniqueNames names;
    for (const MimeMessage2* part : attachments) {
        StringBuffer given;
        getFilename(*part, given, log);
        const std::string name = names.add(std::string(given.view()));
        DataBuffer content;
        part->getFileContent(content);
        if (!zip.appendData(name, content.bytes(), log)) {
            log.LogData("failed_filename", name);
            return fail(log, "Failed to add file to Zip archive");
        }
        log.LogData("zippingAttachment", name);
    }
    DataBuffer archive;
    if (!zip.writeToMemory(archive, nullptr, log)) return fail(log, "Failed to write Zip to memory");
    XString name(zipFilename);
    name.trim2();
    if (name.isEmpty()) name.setFromUtf8("attach.zip");
    mail.dropAttachments(log);
    return mail.addDataAttachment(name, nullptr, {}, archive.bytes(), nullptr, log) ||
           fail(log, "Failed to set Zip as an attachment");
}

bool ClsEmail::UnzipAttachments() {
    MethodFrame frame(*this, "UnzipAttachments");
    LogBase& log = frame.log();
    Email2& mail = getEmail2();
    if (getNumAttachments(mail.root(), log) == 0) return true;
    // A mail may be nothing but an archive.
    if (!isEnclosure(mail.root(), Enclosure::mixed)) mail.convertToMultipartX("multipart/mixed", log);

    Unzipper unzipper(log);
    std::vector<MimeMessage2*> done;
    bool success = true;
    for (MimeMessage2* part : collectAttachments(mail.root(), log)) {
        if (!isArchive(*part)) continue;
        if (unzipper.extract(*part))
            done.push_back(part);
        else
            success = false;
        if (unzipper.isTooMuch()) return false;  // and the mail stays as it was
    }
    for (MimeMessage2* part : done) detachFromParent(*part);
    for (auto& file : unzipper.files) mail.addAttachmentPart(std::move(file), log);
    return success;
}

}  // namespace quarvel
