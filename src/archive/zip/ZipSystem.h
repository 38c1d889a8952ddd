#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "archive/zip/ZipEntryBase.h"
#include "core/Guarded.h"
#include "core/Ref.h"
#include "core/SecureData.h"

namespace quarvel {

// What a program sets for an archive. The numbers are those that it uses.
struct ZipSettings {
    enum Encryption { none = 0, aes = 4, traditional = 5 };  // 1 to 3 are read alone

    XString fileName = "unnamed.zip";
    bool isClosed = false;  // the archive of this name: a write would replace it by what little there is now
    XString comment;
    XString appendFromDir = ".";
    XString pathPrefix;
    XString tempDir = ".";
    std::vector<std::string> exclusions;        // patterns
    std::vector<std::string> excludedDirNames;  // last parts of paths
    std::set<std::string> noCompressExtensions{"zip", "gif", "jpg", "gz",  "rar", "jar",
                                               "tgz", "bz2", "z",   "rpm", "msi", "png"};

    bool ignoreAccessDenied = true;
    bool caseSensitive = false;
    bool overwriteExisting = true;
    bool clearArchiveAttribute = false;
    bool discardPaths = false;
    bool clearReadOnlyAttr = false;
    bool textFlag = false;

    bool zipx = false;  // new entries get the method of zipxMethod
    StringBuffer zipxDefaultAlg = "deflate";
    int zipxMethod = 8;
    int compressionLevel = 6;

    int encryption = none;
    bool encryptionIsChosen = false;  // by the program, for this archive: else it is what was found there
    // A password encrypts, too, where the program chose no encryption. One that serves both ways may be there only to
    // read the archive that is opened next.
    enum class PasswordUse { writing, both, onlyReading } passwordUse = PasswordUse::writing;
    bool isOpened = false;
    int encryptKeyLength = 128;
    XString pwdProtCharset = "ansi";
    int oemCodePage = 65001;  // of names and comments in headers

    // What the program set. An archive that is opened may have its own, and with the next one this is back.
    struct {
        XString comment;
        std::optional<int> encryption;
    } own;

    void setComment(const XString& text) { comment = own.comment = text; }
    void chooseEncryption(int kind) {
        own.encryption = encryption = kind;
        encryptionIsChosen = true;
    }
    void beginArchive() {
        comment = own.comment;
        encryption = own.encryption.value_or(none);
        encryptionIsChosen = own.encryption.has_value();
        if (passwordUse == PasswordUse::onlyReading) passwordUse = PasswordUse::both;
        isOpened = isClosed = false;
    }
    // In which a traditional password is turned into bytes
    int passwordCodePage() const;
    // As extensions are compared: without points and blanks, in lower case.
    static std::string extensionKey(TextView extension);
    bool isNoCompressExtension(TextView extension) const {
        return noCompressExtensions.contains(extensionKey(extension));
    }
};

// One archive in memory: its entries, and its settings, which never wait for work on the entries.
//
// Who touches entries holds the archive's lock for as long as it does: CritSecExitor lock(archive). An id finds its
// entry again later, until that is deleted.
class ZipSystem final : public RefCountedObject {
public:
    Guarded<ZipSettings> settings;

    XBurnAfterUsing decryptPassword() const { return password(&Passwords::decrypt); }
    XBurnAfterUsing encryptPassword() const { return password(&Passwords::encrypt); }
    void setDecryptPassword(const XString& text) { setPassword(&Passwords::decrypt, text); }
    void setEncryptPassword(const XString& text) { setPassword(&Passwords::encrypt, text); }

    // These two wait for no one.
    int numEntries() const { return m_numEntries; }
    int numDirectories() const { return m_numDirectories; }
    ZipEntryBase* entryAt(int index) const;  // null outside
    ZipEntryBase* getEntryById(uint32_t id) const;
    // The entry behind another one, or the first for 0.
    ZipEntryBase* getNextEntry(uint32_t id) const;
    // The first entry of this name, for which '\' and '/' are one and a '/' at the end doesn't count.
    ZipEntryBase* findEntryByName(TextView name) const;

    // Takes the entry, and gives it an id.
    ZipEntryBase& appendEntry(std::unique_ptr<ZipEntryBase> entry);
    bool deleteEntry(uint32_t id);
    // The new entry takes over the old one's place, id, name, time and comment.
    bool replaceEntry(uint32_t id, std::unique_ptr<ZipEntryBase> by);
    void clearZipSystem();

    // Who goes over the entries, and has a listener that may call others, keeps them as they are: others, who get in on
    // the same thread, ask isWalked before they change any.
    class Walk {
    public:
        explicit Walk(ZipSystem& archive) : m_archive(archive), m_lock(archive) { ++m_archive.m_walks; }
        ~Walk() { --m_archive.m_walks; }
        Walk(const Walk&) = delete;
        Walk& operator=(const Walk&) = delete;

    private:
        ZipSystem& m_archive;
        CritSecExitor m_lock;
    };
    bool isWalked() const { return m_walks != 0; }  // holds for those who have the lock

    size_t getHeapSize() const;

    // Sets the encryption to that of the first entry that is no directory.
    void detectEncryption(LogBase& log);

private:
    friend class ZipEntryBase;

    struct Passwords {
        DataBuffer key;
        qvSecureString decrypt, encrypt;
    };
    XBurnAfterUsing password(qvSecureString Passwords::*which) const;
    void setPassword(qvSecureString Passwords::*which, const XString& text);

    // Names in the form in which they are compared, collected when the first one is looked for. Equal ones stand in the
    // order of the entries.
    struct Names {
        bool caseSensitive;
        int oemCodePage;
        std::set<std::pair<std::string, uint32_t>> keys;

        void add(const ZipEntryBase& entry);
        void remove(const ZipEntryBase& entry);
    };
    static std::string nameKey(const StringBuffer& name, bool caseSensitive);
    size_t placeOf(uint32_t id) const;

    mutable Guarded<Passwords> m_passwords;
    std::vector<std::unique_ptr<ZipEntryBase>> m_entries;  // by rising ids
    std::atomic<int> m_numEntries{0}, m_numDirectories{0};
    mutable std::unique_ptr<Names> m_names;
    int m_walks = 0;
};

}  // namespace quarvel
