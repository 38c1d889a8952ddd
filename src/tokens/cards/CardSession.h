#pragma once

#include "tokens/pkcs11/TokenSession.h"

namespace quarvel {

// Which module speaks with a card, by what the card answers to a reset (in hexadecimal): the one made for it where it
// is installed, else OpenSC's, which knows most cards.
struct CardDriver {
    std::string cardName;  // empty for a card that nobody here knows
    bool readOnly = false;
    std::vector<std::string> modulePaths;  // the first that loads is the one
};
CardDriver findCardDriver(TextView atr);

// A session with a token, through the module of that path. No path means the card in the first reader that has one.
Ref<TokenSession> openCardSession(const XString& modulePath, LogBase& log);

}  // namespace quarvel
