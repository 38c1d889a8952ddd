#pragma once

#include "core/HashMap.h"
#include "crypto/cipher/CryptAes.h"
#include "io/Output.h"
#include "io/SysTime.h"

namespace quarvel {

class _qvDataSource;

// The archive that a self-extracting program carries behind its own image. It is no zip archive: its entries follow
// each other without a directory, each file in pieces that are packed, and encrypted, one by one.
//
//     marker | header | arguments, a name of no length ends them | check block, where it is encrypted | entries
//
// Whoever makes such programs writes what stands before the first entry and behind the last; the constants are for him.
// Numbers have their lowest byte first.
class SimpleArchive {
public:
    static constexpr uint32_t beginMarker[2] = {0x5AC3915E, 0xE7184DB2};  // one right behind the other
    static constexpr uint32_t entryMarker = 0x6D27E59B;
    static constexpr uint32_t checkMarker = 0x93B7D80A;  // what the check block has inside
    static constexpr char secondDigestDigit = '1';       // stands behind the password there, for keys beyond 128 bits
    static constexpr uint32_t storedPiece = 1u << 31;    // in a piece's length: it is not packed
    enum EntryType : uint8_t { end, directory, file };

    SimpleArchive();

    // Reading, in this order. The source must stay.
    void setSource(_qvDataSource& source) { m_source = &source; }
    // Moves behind the marker, wherever that stands.
    [[nodiscard]] bool findMarker(const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool readHeader(StringBuffer& errorText, const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool readArgs(const _qvIoParams& io, LogBase& log);
    const _qvHashMap& arguments() const { return m_arguments; }
    bool isEncrypted() const { return m_encrypted; }
    void setPassword(const XString& password) { m_password.copyFromX(password); }
    // The block is read when it is empty, and serves the next password, too.
    [[nodiscard]] bool checkPassword(DataBuffer& checkBlock, const _qvIoParams& io, LogBase& log);
    struct Extracted {
        XString path;
        bool end = true;  // there is no further entry
        bool isDirectory = false;
        bool skipped = false;
    };
    // The next entry, which never lands outside of the directory.
    [[nodiscard]] bool extractSaToFile(const XString& targetDir, Extracted& entry, const _qvIoParams& io, LogBase& log);

    // Writing entries, encrypted after encryptWith. Names are relative, with '/'. Times are local ones, as the archive
    // has them.
    void setOutput(_qvOutput& output) { m_output = &output; }
    void encryptWith(const XString& password, int keyBits);
    [[nodiscard]] bool addFile(TextView localPath, TextView name, const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool addData(TextView name, std::span<const uint8_t> bytes, const FileTime64& time,
                               uint32_t attributes, const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool addDataNow(TextView name, std::span<const uint8_t> bytes, LogBase& log);
    [[nodiscard]] bool addFromSource(TextView name, _qvDataSource& source, const FileTime64& time, uint32_t attributes,
                                     const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool addDir(TextView name, const FileTime64& time, uint32_t attributes, LogBase& log);
    [[nodiscard]] bool addDirNow(TextView name, LogBase& log);

private:
    bool read(void* out, size_t size, const _qvIoParams& io, LogBase& log);
    template <class Number>
    bool readNumber(Number& out, const _qvIoParams& io, LogBase& log);
    bool readBytes(size_t size, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool decrypt(DataBuffer& bytes, LogBase& log);
    bool encrypt(DataBuffer& bytes, LogBase& log);
    bool extractFile(Extracted& entry, const FileTime64& time, uint32_t attributes, const _qvIoParams& io,
                     LogBase& log);
    bool copyPieces(_qvOutput& out, const _qvIoParams& io, LogBase& log);

    void setUpCipher();
    void deriveKey(SecretBytes& key) const;
    bool writeEntryHead(EntryType type, TextView name, const FileTime64& time, uint32_t attributes, LogBase& log);
    bool writePieces(_qvDataSource& source, bool compress, const _qvIoParams& io, LogBase& log);
    static bool isCompressible(TextView name);

    _qvSymSettings m_cipherSettings;
    _qvCryptAes2 m_cipher;
    _qvHashMap m_arguments;
    _qvOutput* m_output = nullptr;
    _qvDataSource* m_source = nullptr;
    bool m_encrypted = false;
    int m_keyBits = 128;
    XBurnAfterUsing m_password;
    DataBuffer m_piece;
};

}  // namespace quarvel
