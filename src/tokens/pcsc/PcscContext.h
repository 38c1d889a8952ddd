#pragma once

#include <winscard.h>

#include <string>
#include <vector>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/Ref.h"
#include "platform/SharedLibrary.h"

namespace quarvel {

// The client library of the service that knows the readers. It is loaded when somebody asks for a reader.
class PcscLibrary final : public RefCountedObject {
public:
    // An empty path means the system's own.
    static Ref<PcscLibrary> load(TextView path, LogBase& log);

#define QUARVEL_PCSC_FUNCTIONS(USE) \
    USE(EstablishContext)           \
    USE(ReleaseContext)             \
    USE(ListReaders)                \
    USE(ListReaderGroups)           \
    USE(FreeMemory)                 \
    USE(GetStatusChange)            \
    USE(Status)                     \
    USE(Connect)                    \
    USE(Reconnect) USE(Disconnect) USE(BeginTransaction) USE(EndTransaction) USE(Transmit) USE(Control) USE(GetAttrib)
#define QUARVEL_PCSC_MEMBER(name) decltype(&::SCard##name) name = nullptr;
    QUARVEL_PCSC_FUNCTIONS(QUARVEL_PCSC_MEMBER)
#undef QUARVEL_PCSC_MEMBER

private:
    platform::SharedLibrary m_library;
};

// What the service tells of a reader.
struct ReaderState {
    std::string name;
    uint32_t known = 0;  // what a wait for changes starts from
    uint32_t state = 0;
    std::vector<uint8_t> atr;

    bool isChanged() const { return state & SCARD_STATE_CHANGED; }
    bool hasCard() const { return state & SCARD_STATE_PRESENT; }
    std::string words() const;  // "present,inuse"
};

// A card as its reader has it now.
struct CardStatus {
    std::string protocol, reader, atr, state;
};

// A connection to the service, and one to the card in a reader. What is still there at the end is let go: the card is
// left as it is. It has no lock; nothing else may be called while a call waits.
//
// Words, of any letter case: share modes are "exclusive", "direct", else shared; protocols "T0", "T1", "raw", "0" for
// none, else T0 or T1; what becomes of a card "reset", "unpower", "eject", else nothing.
class PcscContext {
public:
    PcscContext() = default;
    ~PcscContext();
    PcscContext(const PcscContext&) = delete;
    PcscContext& operator=(const PcscContext&) = delete;

    bool establish(TextView scope, Ref<PcscLibrary> library, LogBase& log);
    bool release(LogBase& log);
    bool isEstablished() const { return m_established; }
    const Ref<PcscLibrary>& library() const { return m_library; }
    // For others who speak with the same card.
    SCARDCONTEXT contextHandle() const { return m_context; }
    SCARDHANDLE cardHandle() const { return m_card; }

    bool listReaders(std::vector<std::string>& out, LogBase& log);
    bool listReaderGroups(std::vector<std::string>& out, LogBase& log);
    // Waits until a state differs from what is known, which at first is nothing. A wait that ends without a change is
    // a failure with the result timedOut.
    bool readStates(std::vector<ReaderState>& readers, uint32_t waitMs, LogBase& log);

    // A reader that nobody knows gives the first one that there is.
    bool connect(TextView reader, TextView shareMode, TextView protocol, LogBase& log);
    bool reconnect(TextView shareMode, TextView protocol, TextView action, LogBase& log);
    bool disconnect(TextView disposition, LogBase& log);
    bool getStatus(CardStatus& out, LogBase& log);
    bool beginTransaction(LogBase& log);
    bool endTransaction(TextView disposition, LogBase& log);

    // These replace the output.
    bool transmit(TextView protocol, const DataBuffer& apdu, size_t maxAnswer, DataBuffer& answer, LogBase& log);
    bool control(uint32_t code, const DataBuffer& input, DataBuffer& output, LogBase& log);
    // By its name, which may stand anywhere in the text: "VENDOR_NAME"
    bool getAttribute(TextView name, DataBuffer& out, LogBase& log);

    // Of the last call to the service: "SCARD_S_SUCCESS"; empty where nothing was called.
    std::string resultName() const;
    uint32_t result() const { return m_result; }
    static constexpr uint32_t timedOut = 0x8010000A, cancelled = 0x80100002;
    void forgetResult() { m_called = false; }

private:
    template <class Function, class... Args>
    bool call(Function function, Args... args);
    bool failed(LogBase& log) const;
    bool checkContext(LogBase& log) const;
    bool checkCard(LogBase& log) const;
    template <class List>
    bool listNames(std::vector<std::string>& out, LogBase& log, List list);

    Ref<PcscLibrary> m_library;
    SCARDCONTEXT m_context = 0;
    SCARDHANDLE m_card = 0;
    bool m_established = false, m_connected = false;
    bool m_called = false;
    uint32_t m_result = 0;
};

std::string pcscResultName(uint32_t result);

}  // namespace quarvel
