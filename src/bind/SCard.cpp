#include "tokens/api/SCard.h"

#include "api/BinData.h"
#include "api/StringTable.h"
#include "bind/binding.h"
#include "json/api/JsonObject.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsSCard::get_ActiveProtocol>("ActiveProtocol"),
    property<&ClsSCard::get_CardAtr>("CardAtr"),
    property<&ClsSCard::get_ConnectedReader>("ConnectedReader"),
    property<&ClsSCard::get_Context>("Context"),
    property<&ClsSCard::get_PcscLibPath, &ClsSCard::put_PcscLibPath>("PcscLibPath"),
    property<&ClsSCard::get_ReaderStatus>("ReaderStatus"),
    property<&ClsSCard::get_ScardError>("ScardError"),
    method<&ClsSCard::BeginTransaction>("BeginTransaction"),
    method<&ClsSCard::CheckStatus>("CheckStatus"),
    method<&ClsSCard::Connect>("Connect"),
    method<&ClsSCard::Disconnect>("Disconnect"),
    method<&ClsSCard::EndTransaction>("EndTransaction"),
    method<&ClsSCard::EstablishContext>("EstablishContext"),
    // Tells of every reader and the card in it. card.windows names the card's minidriver and providers, where the
    // user's settings know cards.
    method<&ClsSCard::FindSmartcards>("FindSmartcards"),
    method<&ClsSCard::GetAttrib>("GetAttrib"),
    method<&ClsSCard::GetAttribStr>("GetAttribStr"),
    method<&ClsSCard::GetAttribUint>("GetAttribUint"),
    method<&ClsSCard::GetStatusChange>("GetStatusChange", withAsync),
    method<&ClsSCard::GetStatusChangeCancel>("GetStatusChangeCancel"),
    method<&ClsSCard::ListReaderGroups>("ListReaderGroups"),
    method<&ClsSCard::ListReaders>("ListReaders"),
    method<&ClsSCard::Reconnect>("Reconnect"),
    method<&ClsSCard::ReleaseContext>("ReleaseContext"),
    method<&ClsSCard::SendControl>("SendControl"),
    method<&ClsSCard::SendControlHex>("SendControlHex"),
    method<&ClsSCard::Transmit>("Transmit"),
    method<&ClsSCard::TransmitHex>("TransmitHex"),
};

extern constinit const ClassBinding sCardBinding = classBinding<ClsSCard>("SCard", members, withEvents);

}  // namespace quarvel
