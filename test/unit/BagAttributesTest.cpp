/*
 * Takes the attributes that accompany a key or certificate through two formats and back: the "Bag
 * Attributes" text ahead of a PEM block and the attribute set of a PKCS #12 bag. Each test fills
 * one object, writes it out, reads the result into a second and compares the fields. Attributes
 * without a field of their own are kept in others.
 */
#include <gtest/gtest.h>

#include "core/Logger.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/BagAttributes.h"

using namespace quarvel;

TEST(BagAttributes, ComeBackFromPemText) {
    LogNull log;
    SafeBagAttributes key, back;
    key.localKeyId.append("\x01\x0A\xFF", 3);
    key.friendlyName.setString(" my key\r\n-----BEGIN CERTIFICATE-----");  // from a stranger's file
    // "<no values>" stands for an attribute whose set is empty. On export this identifier is
    // replaced by its known name, and reading has to turn the name back into the number.
    EXPECT_TRUE(key.addOtherAttrHex("1.3.6.1.4.1.311.17.2", "<no values>", log));
    EXPECT_TRUE(key.addOtherAttrHex("1.2.3", " 0a 0B", log));
    // Identifier and value are both checked before anything is kept; others must still hold just
    // the two entries above.
    EXPECT_FALSE(key.addOtherAttrHex("1.2</oid>", "0a", log));
    EXPECT_FALSE(key.addOtherAttrHex("1.2.4", "text", log));

    StringBuffer pem;
    // Each line break in the name becomes a space, so the name can't start a line of its own that
    // would read as a PEM boundary. The leading space is dropped.
    EXPECT_TRUE(key.exportPemBagAttributes(pem, log));
    EXPECT_EQ(pem.view(),
              "Bag Attributes\r\n"
              "    localKeyID: 01 0A FF\r\n"
              "    friendlyName: my key  -----BEGIN CERTIFICATE-----\r\n"
              "    Microsoft Local Key set: <No Values>\r\n"
              "    1.2.3: 0A 0B\r\n");

    pem.replaceAllOccurrences("  -----BEGIN CERTIFICATE-----", "");
    // The attributes end at the subject line, so the "friendlyName:" inside it must not replace
    // the real name.
    pem.append("subject=/CN=friendlyName: other\r\n-----BEGIN CERTIFICATE-----\r\n");
    EXPECT_TRUE(back.setBagAttributes(pem, log));
    EXPECT_TRUE(back.localKeyId.equals(key.localKeyId));
    EXPECT_EQ(back.friendlyName.view(), "my key");
    ASSERT_EQ(back.others.size(), 2u);
    for (size_t i = 0; i < 2; ++i) EXPECT_EQ(back.others[i].view(), key.others[i].view());
    EXPECT_FALSE(back.setBagAttributes("subject=/CN=x", log));

    // A provider's name alone is never written there.
    SafeBagAttributes provider;
    provider.cspName.setString("Strong Provider");
    pem.clear();
    EXPECT_TRUE(provider.exportPemBagAttributes(pem, log));
    // Not even the heading is written when there is nothing to put below it.
    EXPECT_TRUE(pem.isEmpty());
}

TEST(BagAttributes, ComeBackFromABag) {
    _qvLogger log;
    SafeBagAttributes key, back;
    XString text;
    // keyName ends up in friendlyName and storageProvider in cspName, as the checks after reading
    // show.
    EXPECT_TRUE(key.setByName("keyName", "Schl\u00fcssel", "", log));
    EXPECT_TRUE(key.setByName("storageProvider", "Strong Provider", "", log));
    EXPECT_FALSE(key.setByName("msStorageProvider", "Strong Provider", "", log));
    // 256 doesn't fit in one octet, so a wrong octet order would show when it is read back.
    EXPECT_TRUE(key.setByName("localKeyId", "256", "decimal", log));
    EXPECT_TRUE(key.setByName("enhancedKeyUsage", "clientAuth,serverAuth,1.2.3.4", "", log));
    EXPECT_TRUE(key.addOtherAttrHex("1.2.3", "0A", log));

    auto attributes = Asn1::newSet();
    key.addSafeBagAttrsToAsn(*attributes, log);
    attributes->appendPart(Asn1::newNull());  // no attribute: passed over
    auto bag = Asn1::newSequence();
    // A bag consists of an identifier, a value and the attribute set, in that order; the NULL
    // holds the value's place.
    bag->appendPart(Asn1::newOid("1.2.840.113549.1.12.10.1.3"));
    bag->appendPart(Asn1::newNull());
    bag->appendPart(std::move(attributes));

    back.getSafeBagAttributes(*bag, false, log);
    EXPECT_EQ(back.friendlyName.view(), "Schl\u00fcssel");
    EXPECT_EQ(back.cspName.view(), "Strong Provider");
    EXPECT_TRUE(back.getByName("LocalKeyId", text, log));
    EXPECT_EQ(text.view(), "256");
    // The key usages and 1.2.3 have no fields of their own, so they arrive here, in their original
    // order.
    ASSERT_EQ(back.others.size(), 2u);
    for (size_t i = 0; i < 2; ++i) EXPECT_EQ(back.others[i].view(), key.others[i].view());

    StringBuffer told;
    for (auto& note : log.jsonNotes()) (told.append3(note.path, "=", note.text), told.appendChar(0x20));
    for (const char* each : {"attrs.keyContainerName=Schl\u00fcssel", "attrs.localKeyId=256",
                             "enhKeyUsage[k].usage=clientAuth", "enhKeyUsage[k].usage=1.2.3.4", "unparsedOid[k]=1.2.3"})
        EXPECT_TRUE(told.contains(each)) << each << " in " << told.getString();
    EXPECT_FALSE(told.contains("serverAuth"));

    // An empty value removes the identifier, after which reading it fails.
    EXPECT_TRUE(key.setByName("localKeyId", "", "hex", log));
    EXPECT_FALSE(key.getByName("localKeyId", text, log));
}
