#pragma once

#include "net/transport/api/PeerCall.h"
#include "ssh/scp/ScpTrees.h"

namespace quarvel {

class ClsBinData;
class ClsSsh;
class SshCarrier;

// Files by the classic SCP protocol, over the connection of an Ssh object. Each transfer runs the remote scp program on
// a channel of its own.
class ClsScp final : public ClsBase {
public:
    ClsScp();
    ~ClsScp() override;
    void keepSettings(KeptSettings& kept) const override {
        ClsBase::keepSettings(
            kept.keep(m_sendEnv, m_permissions, m_mustMatch, m_mustMatchDir, m_mustNotMatch, m_mustNotMatchDir, m_ssh));
    }

    void get_SendEnv(XString& out) const { out = m_sendEnv.snapshot(); }  // a JSON object
    void put_SendEnv(const XString& json) { set(m_sendEnv, json); }
    void get_SyncedFiles(XString& out) const;
    void put_SyncedFiles(const XString& files) { set(m_syncedFiles, files); }
    void get_SyncMustMatch(XString& out) const { out = m_mustMatch.snapshot(); }
    void put_SyncMustMatch(const XString& patterns) { set(m_mustMatch, patterns); }
    void get_SyncMustMatchDir(XString& out) const { out = m_mustMatchDir.snapshot(); }
    void put_SyncMustMatchDir(const XString& patterns) { set(m_mustMatchDir, patterns); }
    void get_SyncMustNotMatch(XString& out) const { out = m_mustNotMatch.snapshot(); }
    void put_SyncMustNotMatch(const XString& patterns) { set(m_mustNotMatch, patterns); }
    void get_SyncMustNotMatchDir(XString& out) const { out = m_mustNotMatchDir.snapshot(); }
    void put_SyncMustNotMatchDir(const XString& patterns) { set(m_mustNotMatchDir, patterns); }
    // Octal digits; anything else is none.
    void get_UnixPermOverride(XString& out) const { out = m_permissions.snapshot(); }
    void put_UnixPermOverride(const XString& permissions);

    bool UseSsh(ClsSsh& ssh);

    bool DownloadBd(const XString& remotePath, ClsBinData& out, ProgressEvent* progress);
    bool DownloadBinary(const XString& remotePath, DataBuffer& out, ProgressEvent* progress);
    bool DownloadBinaryEncoded(const XString& remotePath, const XString& encoding, XString& out,
                               ProgressEvent* progress);
    bool DownloadFile(const XString& remotePath, const XString& localPath, ProgressEvent* progress);
    bool DownloadString(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* progress);
    bool UploadBd(const XString& remotePath, ClsBinData& data, ProgressEvent* progress);
    bool UploadBinary(const XString& remotePath, const DataBuffer& data, ProgressEvent* progress);
    bool UploadBinaryEncoded(const XString& remotePath, const XString& text, const XString& encoding,
                             ProgressEvent* progress);
    bool UploadFile(const XString& localPath, const XString& remotePath, ProgressEvent* progress);
    bool UploadString(const XString& remotePath, const XString& text, const XString& charset, ProgressEvent* progress);

    bool SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int mode, bool recurse,
                          ProgressEvent* progress);
    bool SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int mode, bool recurse,
                        ProgressEvent* progress);

private:
    class Call;

    static void set(Guarded<XString>& setting, const XString& value) {
        setting.change([&](XString& text) { text = value; });
    }
    std::optional<uint32_t> permissions() const;
    void fillTreeSettings(ScpTrees::Settings& settings);
    bool download(Call& call, const XString& remotePath, DataBuffer& out);
    bool upload(Call& call, const XString& remotePath, std::span<const uint8_t> data);
    bool send(Call& call, const XString& remotePath, ScpFileInfo& info, _qvDataSource& source);

    Guarded<XString> m_sendEnv, m_syncedFiles, m_permissions;
    Guarded<XString> m_mustMatch, m_mustMatchDir, m_mustNotMatch, m_mustNotMatchDir;
    Guarded<Ref<ClsSsh>> m_ssh;
    TurnLine m_turn;
};

}  // namespace quarvel
