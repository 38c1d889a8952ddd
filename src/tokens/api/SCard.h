#pragma once

#include "core/ClsBase.h"
#include "tokens/pcsc/PcscContext.h"

namespace quarvel {

class ClsBinData;
class ClsJsonObject;
class ClsStringTable;
class ProgressEvent;

// Readers and the cards in them, byte by byte. An object that is dropped lets its card go as it is.
class ClsSCard final : public ClsBase {
public:
    static Ref<ClsSCard> createNewCls() { return makeRef<ClsSCard>(); }
    ClsSCard() { put_HeartbeatMs(250); }  // no member sets it here

    void get_ActiveProtocol(XString& out) const { readText(out, &Texts::protocol); }
    void get_CardAtr(XString& out) const { readText(out, &Texts::atr); }
    void get_ConnectedReader(XString& out) const { readText(out, &Texts::reader); }
    void get_Context(XString& out) const { out.clear(); }  // has no text form
    void get_PcscLibPath(XString& out) const { readText(out, &Texts::libraryPath); }
    void put_PcscLibPath(const XString& path);
    void get_ReaderStatus(XString& out) const { readText(out, &Texts::status); }
    void get_ScardError(XString& out) const { readText(out, &Texts::error); }

    bool EstablishContext(const XString& scope);
    bool ReleaseContext();
    bool ListReaders(ClsStringTable& readers);
    bool ListReaderGroups(ClsStringTable& groups);
    bool GetStatusChange(int maxWaitMs, ClsStringTable& readers, ClsJsonObject& json, ProgressEvent* progress);
    bool GetStatusChangeCancel();
    bool FindSmartcards(ClsJsonObject& json);

    bool Connect(const XString& reader, const XString& shareMode, const XString& preferredProtocol);
    bool Reconnect(const XString& shareMode, const XString& preferredProtocol, const XString& action);
    bool Disconnect(const XString& disposition);
    bool CheckStatus();
    bool BeginTransaction();
    bool EndTransaction(const XString& disposition);
    bool Transmit(const XString& protocol, ClsBinData& send, ClsBinData& receive, int maxRecvLen);
    bool TransmitHex(const XString& protocol, const XString& apduHex, ClsBinData& receive, int maxRecvLen);
    bool SendControl(uint32_t controlCode, ClsBinData& send, ClsBinData& receive);
    bool SendControlHex(uint32_t controlCode, const XString& sendHex, ClsBinData& receive);
    bool GetAttrib(const XString& name, ClsBinData& value);
    bool GetAttribStr(const XString& name, XString& out);
    int GetAttribUint(const XString& name);  // -1 on failure

private:
    class Call;
    struct Texts {
        std::string protocol, atr, reader, status, error, libraryPath;
    };
    void readText(XString& out, std::string Texts::*text) const {
        m_texts.read([&](const Texts& texts) { out.setFromUtf8(texts.*text); });
    }
    bool establish(TextView scope, LogBase& log);
    bool readStatus(LogBase& log);
    void clearCard();
    bool transmit(TextView protocol, const DataBuffer& apdu, ClsBinData& receive, int maxRecvLen, LogBase& log);
    bool control(uint32_t code, const DataBuffer& input, ClsBinData& receive, LogBase& log);
    bool waitForChange(int maxWaitMs, ClsStringTable& readers, ClsJsonObject& json, class WaitingCall& call);
    void reportCard(const ReaderState& reader, ClsJsonObject& json, LogBase& log);

    PcscContext m_pcsc;
    Guarded<Texts> m_texts;
    enum class Wait { none, running, cancelled };
    std::atomic<Wait> m_wait{Wait::none};
};

}  // namespace quarvel
