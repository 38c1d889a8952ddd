#pragma once

#include <string>

#include "core/LogBase.h"

namespace quarvel {

// What is known of a kind of cards. Texts are empty where nobody has said it.
struct KnownSmartcard {
    std::string cardName;
    std::string driver;  // a library's name, or its path
    std::string cryptoProvider, keyStorageProvider;
};

// Cards are told by what they answer to a reset, in hexadecimal.

// By the user's settings, which have a key for each card:
//
//     [LOCAL_MACHINE/SOFTWARE/Microsoft/Cryptography/Calais/SmartCards/Our Card]
//     ATR = 3B9813400AA503010101AD1311
//     ATRMask = FFFFFFFFFFFFFFFFFFFFFFFFFF
//     80000001 = /opt/card/minidriver.so
//
// A card that has none is taken for one of the PIV standard. False where the settings have no such key at all.
bool lookupCardInfoByAtr(TextView atr, KnownSmartcard& out, LogBase& log);

// By a list of our own, where the driver is installed in that folder.
bool checkKnownAtrs(TextView atr, const std::string& folder, KnownSmartcard& out, LogBase& log);

// By all that is known, also of the reader. False where nobody knows the card, or it has no driver of this kind.
bool chooseMinidriver(TextView reader, TextView atr, KnownSmartcard& out, LogBase& log);

}  // namespace quarvel
