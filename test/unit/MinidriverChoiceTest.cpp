#include "tokens/minidriver/MinidriverChoice.h"

#include <gtest/gtest.h>

#include "TempFolder.h"

using namespace quarvel;

using MinidriverChoice = TempFolder;

TEST_F(MinidriverChoice, knowsCardsWhoseDriverIsInstalled) {
    const auto driverOf = [&](const char* atr) {
        KnownSmartcard card;
        return checkKnownAtrs(atr, folder, card, log) ? card.driver : "";
    };
    const char* identityCard = "3BFF9600008131FE4380318065B085040120120FFF829000D0";
    EXPECT_EQ(driverOf(identityCard), "");
    for (const char* name : {"pteidmdrv.dll", "AxaltoCM.dll"}) write(name, "x");
    EXPECT_EQ(driverOf(identityCard), "pteidmdrv.dll");
    // The mask leaves out what differs from card to card.
    EXPECT_EQ(driverOf("3B7FA5000080318065B0A5A5A5A5120FFE829000"), "AxaltoCM.dll");
    EXPECT_EQ(driverOf("3B7FA5000080318065B1A5A5A5A5120FFE829000"), "");
    EXPECT_EQ(driverOf("3B7FA5000080318065B0A5A5A5A5120FFE82900000"), "");
}
