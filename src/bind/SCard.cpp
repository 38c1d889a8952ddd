#include "tokens/api/SCard.h"

#include "api/BinData.h"
#include "api/StringTable.h"
#include "bind/binding.h"
#include "json/api/JsonObject.h"

namespace quarvel {

// Talks to a smart card byte by byte: EstablishContext, ListReaders, Connect, then Transmit. To sign with a card,
// Cert.LoadFromSmartcard is enough.
static constexpr Member members[] = {
    // "T0", "T1" or "raw". It is that of the last Connect, Reconnect or CheckStatus, as are CardAtr, ConnectedReader
    // and ReaderStatus.
    property<&ClsSCard::get_ActiveProtocol>("ActiveProtocol"),
    // How the card introduces itself, in hexadecimal: its kind, not the single card.
    property<&ClsSCard::get_CardAtr>("CardAtr"),
    property<&ClsSCard::get_ConnectedReader>("ConnectedReader"),
    // Always empty.
    property<&ClsSCard::get_Context>("Context"),
    // Another library than the system's. Set it before EstablishContext.
    property<&ClsSCard::get_PcscLibPath, &ClsSCard::put_PcscLibPath>("PcscLibPath"),
    // "negotiable" or "specific": the card is ready. "absent", "present", "swallowed" and "powered" come before that.
    property<&ClsSCard::get_ReaderStatus>("ReaderStatus"),
    // How the last call ended, as in "SCARD_S_SUCCESS" or "SCARD_W_REMOVED_CARD".
    property<&ClsSCard::get_ScardError>("ScardError"),
    // Keeps other programs away from the card until EndTransaction.
    method<&ClsSCard::BeginTransaction>("BeginTransaction"),
    // False when the card is gone.
    method<&ClsSCard::CheckStatus>("CheckStatus"),
    // shareMode is "shared", "exclusive" or "direct" (the reader without a card), preferredProtocol "T0", "T1", "raw"
    // or empty for any. A reader that nobody knows means the first one that there is: ConnectedReader tells.
    method<&ClsSCard::Connect>("Connect"),
    // What becomes of the card: "leave", "reset", "unpower" or "eject".
    method<&ClsSCard::Disconnect>("Disconnect"),
    // As Disconnect, but the connection stays.
    method<&ClsSCard::EndTransaction>("EndTransaction"),
    // "user" will do. Call it first. It turns VerboseLogging on.
    method<&ClsSCard::EstablishContext>("EstablishContext"),
    // Tells of every reader and the card in it, while this object is connected to none. card.windows names the card's
    // minidriver and providers, where the user's settings know cards.
    method<&ClsSCard::FindSmartcards>("FindSmartcards"),
    // As in "VENDOR_NAME", "VENDOR_IFD_SERIAL_NO" or "ATR_STRING". Call Connect before. Many readers know only a few.
    method<&ClsSCard::GetAttrib>("GetAttrib"),
    // As GetAttrib.
    method<&ClsSCard::GetAttribStr>("GetAttribStr"),
    // As GetAttrib. -1: it failed.
    method<&ClsSCard::GetAttribUint>("GetAttribUint"),
    // Waits until a card comes or goes in one of these readers:
    // {"numChanged":1,"reader":[{"name":"…","changed":true,"state":"empty"}]}. 0 waits without end. False when nothing
    // happened in this time: ScardError is "SCARD_E_TIMEOUT" then.
    method<&ClsSCard::GetStatusChange>("GetStatusChange", withAsync),
    // Ends a GetStatusChange that waits in a task. False when none does.
    method<&ClsSCard::GetStatusChangeCancel>("GetStatusChangeCancel"),
    method<&ClsSCard::ListReaderGroups>("ListReaderGroups"),
    method<&ClsSCard::ListReaders>("ListReaders"),
    // As Connect, to the same card. The action is what becomes of it before: see Disconnect.
    method<&ClsSCard::Reconnect>("Reconnect"),
    method<&ClsSCard::ReleaseContext>("ReleaseContext"),
    // To the reader itself. Its maker tells the codes.
    method<&ClsSCard::SendControl>("SendControl"),
    // As SendControl, from hexadecimal text.
    method<&ClsSCard::SendControlHex>("SendControlHex"),
    // Replaces what receive has by the card's answer, of which the last two bytes say how it went: 90 00 is good. True
    // says only that there is an answer. The protocol is mostly ActiveProtocol; 258 is enough for maxRecvLen, unless
    // the card knows longer ones.
    method<&ClsSCard::Transmit>("Transmit"),
    // As Transmit, from hexadecimal text, as in "00 A4 04 00 00".
    method<&ClsSCard::TransmitHex>("TransmitHex"),
};

extern constinit const ClassBinding sCardBinding = classBinding<ClsSCard>("SCard", members, withEvents);

}  // namespace quarvel
