#pragma once

#include "ssh/api/SshClientBase.h"
#include "ssh/client/ChannelPool2.h"
#include "ssh/transport/SshCarrier.h"

namespace quarvel {

class ClsStringArray;

// Commands, shells and other channels on an SSH server. The application names each by its number; it sends on one while
// a task reads from it, and many tasks read many.
//
// What arrives is collected by the channel: the reads wait for more, and GetReceived... takes it.
class ClsSsh final : public _clsSshClient {
public:
    ClsSsh();
    void keepSettings(KeptSettings& kept) const override {
        _clsSshClient::keepSettings(kept.keep(m_reqExecCharset, m_terminalModes, m_caretControl, m_stderrToStdout,
                                              m_stripColorCodes, m_maxPacketSize));
    }

    // For other classes

    // Starts a command on a channel of its own, with these variables set before, and gives it as a connection. Its
    // errors come apart, in the carrier's channel. None when that failed.
    struct Variable {
        XString name, value;
    };
    Ref<SshCarrier> startCommand(const XString& command, const std::vector<Variable>& environment,
                                 const SocketParams& io, LogBase& log);
    void logServerVersion(LogBase& log) const;

    // From here on: what JavaScript sees.
    bool get_CaretControl() const { return m_caretControl; }
    void put_CaretControl(bool on) { m_caretControl = on; }
    int get_ChannelOpenFailCode() const;
    void get_ChannelOpenFailReason(XString& out) const;
    int get_MaxPacketSize() const { return m_maxPacketSize; }
    void put_MaxPacketSize(int size) { m_maxPacketSize = size; }
    int get_NumOpenChannels();
    void get_ReqExecCharset(XString& out) const { out = m_reqExecCharset.snapshot(); }
    void put_ReqExecCharset(const XString& charset);
    bool get_StderrToStdout() const { return m_stderrToStdout; }
    void put_StderrToStdout(bool on);
    bool get_StripColorCodes() const { return m_stripColorCodes; }
    void put_StripColorCodes(bool on) { m_stripColorCodes = on; }

    bool Connect(const XString& hostname, int port, ProgressEvent* progress);
    bool ConnectThroughSsh(ClsSsh& ssh, const XString& hostname, int port, ProgressEvent* progress);
    bool GetAuthMethods(XString& out, ProgressEvent* progress);
    bool ReKey(ProgressEvent* progress);
    bool CheckConnection() const { return get_IsConnected(); }

    // Opening channels. The results are their numbers, or -1.
    int OpenSessionChannel(ProgressEvent* progress);
    int OpenDirectTcpIpChannel(const XString& hostname, int port, ProgressEvent* progress);
    int OpenCustomChannel(const XString& channelType, ProgressEvent* progress);

    bool SendReqExec(int channel, const XString& command, ProgressEvent* progress);
    bool SendReqPty(int channel, const XString& terminalType, int columns, int rows, int pixelWidth, int pixelHeight,
                    ProgressEvent* progress);
    bool SendReqSetEnv(int channel, const XString& name, const XString& value, ProgressEvent* progress);
    bool SendReqShell(int channel, ProgressEvent* progress);
    bool SendReqSignal(int channel, const XString& signalName, ProgressEvent* progress);
    bool SendReqSubsystem(int channel, const XString& subsystemName, ProgressEvent* progress);
    bool SendReqWindowChange(int channel, int columns, int rows, int pixelWidth, int pixelHeight,
                             ProgressEvent* progress);
    bool SendReqX11Forwarding(int channel, bool singleConnection, const XString& authProtocol,
                              const XString& authCookie, int screen, ProgressEvent* progress);
    bool SendReqXonXoff(int channel, bool clientCanDo, ProgressEvent* progress);  // only servers send that request

    bool SetTtyMode(const XString& name, int value);
    void ClearTtyModes();

    // Open ones, by their place from 0
    int GetChannelNumber(int index);
    bool GetChannelType(int index, XString& out);
    void ChannelRelease(int channel);

    // Waiting for what arrives. The results are the bytes that are there to take, -1 for a failure or an end, and -2
    // when the time was over.
    int ChannelRead(int channel, ProgressEvent* progress);
    int ChannelPoll(int channel, int pollTimeoutMs, ProgressEvent* progress);
    int ChannelReadAndPoll(int channel, int pollTimeoutMs, ProgressEvent* progress);
    int ChannelReadAndPoll2(int channel, int pollTimeoutMs, int maxNumBytes, ProgressEvent* progress);
    bool ChannelReceiveToClose(int channel, ProgressEvent* progress);
    bool ChannelReceiveUntilMatch(int channel, const XString& pattern, const XString& charset, bool caseSensitive,
                                  ProgressEvent* progress);
    bool ChannelReceiveUntilMatchN(int channel, ClsStringArray& patterns, const XString& charset, bool caseSensitive,
                                   ProgressEvent* progress);
    // The channel that has news; -1 when the time was over, -2 for an error
    int WaitForChannelMessage(int pollTimeoutMs, ProgressEvent* progress);

    bool ChannelIsOpen(int channel);
    bool ChannelReceivedClose(int channel);
    bool ChannelReceivedEof(int channel);
    bool ChannelReceivedExitStatus(int channel);
    int GetChannelExitStatus(int channel);

    // Taking what has arrived
    bool GetReceivedData(int channel, DataBuffer& out);
    bool GetReceivedDataN(int channel, int maxNumBytes, DataBuffer& out);
    int GetReceivedNumBytes(int channel);
    bool GetReceivedStderr(int channel, DataBuffer& out);
    bool GetReceivedStderrText(int channel, const XString& charset, XString& out);
    bool GetReceivedText(int channel, const XString& charset, XString& out);
    // Up to and with this text; nothing while it has not come.
    bool GetReceivedTextS(int channel, const XString& substring, const XString& charset, XString& out);
    bool PeekReceivedText(int channel, const XString& charset, XString& out);

    bool ChannelSendData(int channel, const DataBuffer& data, ProgressEvent* progress);
    bool ChannelSendString(int channel, const XString& text, const XString& charset, ProgressEvent* progress);
    bool ChannelSendEof(int channel, ProgressEvent* progress);
    bool ChannelSendClose(int channel, ProgressEvent* progress);

    // All steps in one
    bool QuickCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* progress);
    int QuickShell(ProgressEvent* progress);
    int QuickCmdSend(const XString& command, ProgressEvent* progress);
    // The channel of a command that has ended; -1: none yet, -2: an error
    int QuickCmdCheck(int pollTimeoutMs, ProgressEvent* progress);

    size_t getHeapSize() const override;

private:
    using Entry = ChannelPool2::Entry;

    Ref<SshConnection> checkConnected(LogBase& log) override;
    bool finishConnecting(bool success, LogBase& log);
    bool serverIs(TextView name) const;
    Ref<Entry> startQuickCommand(const XString& command, PeerCall& call);

    // Channels (SshChannels.cpp)
    Ref<Entry> openChannel(SshChannelOpening opening, PeerCall& call);
    int finishOpening(const Ref<Entry>& entry, const char* success, LogBase& log);
    std::vector<Ref<SshChannel>> openChannels() const;
    Ref<Entry> findChannel(int number) const;
    template <class Ask>
    bool request(PeerCall& call, int number, Ask ask);
    void applyCaretControl(DataBuffer& bytes) const;
    bool sendReqExec(SshChannel& channel, const XString& command, const SocketParams& io, LogBase& log) const;
    bool sendBytes(int number, const DataBuffer& bytes, PeerCall& call);
    bool sendEnd(int number, bool (SshChannel::*send)(LogBase&), PeerCall& call);

    // Reading (SshReading.cpp)
    class Reading;
    class Search;
    static int giveCount(int count, LogBase& log);
    int readOnce(int number, uint32_t timeoutMs, PeerCall& call);
    int readBurst(int number, int pollTimeoutMs, int most, PeerCall& call);
    bool receiveUntil(Entry& entry, const SshChannel::Condition& condition, PeerCall& call);
    bool receiveUntilMatch(int channel, const std::vector<XString>& patterns, const XString& charset,
                           bool caseSensitive, PeerCall& call);
    template <class T>
    T ask(const char* method, int channel, T (*answer)(const SshChannel::Status& status, LogBase& log));

    // What has arrived (SshReceived.cpp)
    template <class Use>
    bool withReceived(const char* method, int channel, Use use);
    static bool toCharset(const XString& text, const XString& charset, DataBuffer& out);

    Setting<bool> m_caretControl{false}, m_stderrToStdout{true}, m_stripColorCodes{true};
    std::atomic<bool> m_wantsBareLf{false};  // so the server said
    Setting<int> m_maxPacketSize{8192};
    Guarded<XString> m_reqExecCharset{"ANSI"};
    std::atomic<uint64_t> m_reports{0};
    Guarded<SshChannel::Refusal> m_openFailure;
    Guarded<SshTerminalModes> m_terminalModes;
    Guarded<std::vector<int>> m_quickCommands;  // channels of commands whose end nobody was told yet
    mutable ChannelPool2 m_channels;
};

}  // namespace quarvel
