/*
 * Runs the ASN.1 code in both directions: nodes to DER and back, DER to XML and back, dotted
 * identifiers to octets and back, and PEM text to blocks. The helpers turn hex into buffers and
 * results into strings, and a failure becomes an empty result or "none", so that good and damaged
 * input can be tested with tables of literals. The later tests apply the same functions to the
 * system's certificates, to the digest inside a signature and to PEM text in unusual layouts.
 */
#include <gtest/gtest.h>

#include "core/Logger.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/AsnXml.h"
#include "crypto/asn1/PemBlocks.h"
#include "xml/api/Xml.h"

using namespace quarvel;

namespace {

DataBuffer unhex(TextView hex) {
    DataBuffer bytes;
    StringBuffer::hexDecodeToDb(hex, bytes);
    return bytes;
}

std::string hexOf(const DataBuffer& bytes) {
    StringBuffer hex;
    bytes.toHexSb(hex);
    return std::string(hex.view());
}

std::string derOf(const Asn1& node) {
    LogNull log;
    DataBuffer der;
    node.EncodeToDer(der, log);
    return hexOf(der);
}

// What is read from the bytes, written again; nothing when they can't be read.
std::string rewritten(TextView hex, size_t* consumed = nullptr) {
    LogNull log;
    // A null root stands for unreadable input. Otherwise consumed, if given, receives the number
    // of octets the first element took.
    auto root = DecodeToAsn(unhex(hex).bytes(), consumed, log);
    return root ? derOf(*root) : "";
}

// "none" keeps a refusal apart from whatever text the conversion may have left behind.
std::string dotted(TextView hex) {
    StringBuffer text;
    return oidToDotted(unhex(hex).bytes(), text) ? std::string(text.view()) : "none";
}

std::string xmlOf(TextView hex, ExtPtrArray<DataBuffer>* external = nullptr) {
    LogNull log;
    StringBuffer xml;
    return der_to_xml(unhex(hex).bytes(), xml, external, log) ? std::string(xml.view()) : "";
}

// Goes through the XML parser and then xml_to_der(). der is cleared when either fails, so a
// partial result can't reach a caller, and isEmpty() is the sign of refusal.
DataBuffer derOfXml(TextView text) {
    LogNull log;
    DataBuffer der;
    auto xml = ClsXml::createNewCls();
    if (!xml->loadXmlSb(text, false, log) || !xml_to_der(*xml, der, log)) der.clear();
    return der;
}

}  // namespace

TEST(Asn, NodesAreWrittenAsDer) {
    LogNull log;
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid("1.2.840.113549.1.1.11"));
    algorithm->appendPart(Asn1::newNull());
    EXPECT_EQ(derOf(*algorithm), "300D06092A864886F70D01010B0500");
    // A null part is turned down. That matters for nested calls, because newOid() returns null for
    // text it can't read.
    EXPECT_FALSE(algorithm->appendPart(nullptr));
    // A primitive node such as NULL can't take parts.
    EXPECT_FALSE(Asn1::newNull()->appendPart(Asn1::newNull()));

    // DER integers are signed, so a value whose top bit is set gets a zero octet in front: 128 is
    // 00 80, as 80 alone would be -128, and 0xFFFFFFFF takes five octets.
    const std::pair<uint32_t, const char*> numbers[] = {
        {0, "020100"}, {127, "02017F"}, {128, "02020080"}, {65537, "0203010001"}, {0xFFFFFFFF, "020500FFFFFFFF"}};
    for (auto& [number, der] : numbers) {
        auto node = Asn1::newInteger(number);
        // Starts at 1 so that a read of 0 which stores nothing is noticed.
        uint32_t back = 1;
        EXPECT_EQ(derOf(*node), der);
        EXPECT_TRUE(node->getInteger(back) && back == number);
    }
    // The leading 00 in the content is the count of unused bits, which is why two octets give a
    // length of 3.
    EXPECT_EQ(derOf(*Asn1::newBitString(unhex("A0B0").bytes())), "030300A0B0");
    EXPECT_EQ(derOf(*Asn1::newBoolean(true)), "0101FF");
    EXPECT_EQ(derOf(*Asn1::newBmpString("aé")), "1E04006100E9");
    // Tags above 30 go into octets of seven bits after 9F: 1000 is 7 * 128 + 104, written as 87
    // 68.
    EXPECT_EQ(derOf(*Asn1::newContextPrimitive(1000, {})), "9F876800");
    // YYMMDDHHMMSSZ has 13 characters.
    EXPECT_EQ(Asn1::newUtcTimeNow()->contentSize(), 13u);
    EXPECT_EQ(Asn1::newUtcTimeNow()->content().back(), 'Z');

    // Lengths around each count of octets, and a set that becomes [0].
    for (size_t size : {127u, 128u, 255u, 256u, 65535u, 65536u}) {
        auto set = Asn1::newSet();
        set->appendPart(Asn1::newOctetString(std::vector<uint8_t>(size, 7)));
        // Only the tag changes, the parts stay: A0 is context-specific (80) plus constructed (20)
        // plus number 0.
        set->setTag(Asn1::Class::contextSpecific, true, 0);
        const std::string der = derOf(*set);
        EXPECT_EQ(der.substr(0, 2), "A0");
        EXPECT_EQ(rewritten(der), der);
    }
}

TEST(Asn, ReadsWhatOthersWrite) {
    size_t consumed = 0;
    // Octets behind the first element are no error; consumed tells the caller where it ended.
    EXPECT_EQ(rewritten("3003020105FFFF", &consumed), "3003020105");
    EXPECT_EQ(consumed, 5u);
    // Indefinite lengths, strings in pieces and in pieces of pieces, lengths with more octets than they need
    EXPECT_EQ(rewritten("3080020105"
                        "2480"
                        "0401AA"
                        "24040402BBCC"
                        "0000"
                        "0000"),
              "30080201050403AABBCC");
    // Each piece of a bit string begins with its own count of unused bits. The joined string keeps
    // the last one, 04, because only the final octet may be partly used.
    EXPECT_EQ(rewritten("2308"
                        "030200AA"
                        "030204B0"),
              "030304AAB0");
    EXPECT_EQ(rewritten("3084000000030201"
                        "05"),
              "3003020105");
    // A structure in what says it is a string stays as it is.
    EXPECT_EQ(rewritten("24053003020105"), "24053003020105");
    // Implicitly tagged pieces are no string by themselves.
    EXPECT_EQ(rewritten("A0030401AA"), "A0030401AA");

    LogNull log;
    // A node built from pieces writes them as they are, while getAsnContent() joins them. A
    // decoded one is joined at once, as above, and wasInPieces() still tells how it arrived.
    auto pieces = Asn1::newConstructedOctetString();
    for (const char* piece : {"AABB", "CC"}) pieces->appendPart(Asn1::newOctetString(unhex(piece).bytes()));
    DataBuffer content;
    pieces->getAsnContent(content);
    EXPECT_EQ(hexOf(content), "AABBCC");
    EXPECT_EQ(derOf(*pieces), "24070402AABB0401CC");
    EXPECT_TRUE(DecodeToAsn(unhex("24070402AABB0401CC").bytes(), nullptr, log)->wasInPieces());

    auto tree = DecodeToAsn(unhex("300A3003020105300302010A").bytes(), nullptr, log);
    uint32_t number = 0;
    // Each digit of a path picks a part on one level, counted from 1: "21" is the second part's
    // first part, here 0A. "13" asks for a third part where there is one, and "0" names none. The
    // assertion guards the dereference that follows.
    ASSERT_TRUE(tree && tree->getAsnPartByPath("21"));
    EXPECT_TRUE(tree->getAsnPartByPath("21")->getInteger(number) && number == 10);
    EXPECT_EQ(tree->getAsnPartByPath("13"), nullptr);
    EXPECT_EQ(tree->getAsnPartByPath("0"), nullptr);
}

TEST(Asn, RefusesWhatIsDamaged) {
    // Besides the cases noted beside them: "30" has a tag but no length, and the length of eight
    // FF octets fits 64 bits, yet would wrap around when added to a position. A lone 0000 is an
    // end marker with nothing open.
    const char* damaged[] = {
        "",
        "30",
        "3005020105",    // longer than the data
        "30030202",      // a part longer than its parent
        "3003048001AA",  // indefinite and primitive
        "30040480"
        "0000",        // the same, in a definite length
        "3080020105",  // without an end
        "3002"
        "3080"
        "0000",                    // whose end lies outside of its parent
        "0489FF0000000000000001",  // a length beyond 64 bits
        "0488FFFFFFFFFFFFFFFF",
        "1FFFFFFFFFFF7F00",  // a tag beyond 32 bits
        "0000",
    };
    for (const char* hex : damaged) EXPECT_EQ(rewritten(hex), "") << hex;

    const auto nested = [](const char* level, int depth) {
        std::string hex;
        for (int i = 0; i < depth; ++i) hex += level;
        return hex;
    };
    // 99 open levels around a NULL are still read. 100000 must be refused early: a reader that
    // called itself for each level would run out of stack before it could notice the missing ends.
    // The last line asks the same of strings in pieces.
    EXPECT_NE(rewritten(nested("3080", 99) + "0500" + nested("0000", 99)), "");
    EXPECT_EQ(rewritten(nested("3080", 100000)), "");
    EXPECT_EQ(rewritten(nested("2480", 100000)), "");

    _qvLogger log;
    // The result is dropped on purpose, since this part is about the message left in the log.
    DecodeToAsn(unhex("3005020105").bytes(), nullptr, log);
    StringBuffer text;
    log.LastErrorText(text);
    EXPECT_TRUE(text.contains("ASN.1 content is longer than the data."));
}

TEST(Asn, IdentifiersOfAnyLength) {
    // The first two numbers share one value, 40 * first + second: 0.39 is 27, 1.39 is 4F and 2.0
    // is 50. 2.999 gives 1079 = 8 * 128 + 55, hence 88 37. The last sample has a number of 128
    // bits, so no built-in 64-bit type can hold it.
    const std::pair<const char*, const char*> samples[] = {
        {"2A864886F70D010101", "1.2.840.113549.1.1.1"},
        {"00", "0.0"},
        {"27", "0.39"},
        {"4F", "1.39"},
        {"50", "2.0"},
        {"8837", "2.999"},
        {"6983F09DA7EBCFDEE0C7A1A7B2C0948CC8F9D776", "2.25.329800735698586629295641978511506172918"},
    };
    for (auto& [hex, text] : samples) {
        DataBuffer octets;
        EXPECT_TRUE(oidFromDotted(text, octets));
        EXPECT_EQ(hexOf(octets), hex);
        EXPECT_EQ(dotted(hex), text);
    }
    // A number may not begin with 80, which would be padding, and 2A80 breaks off while its last
    // octet still announces another.
    for (const char* hex : {"", "8001", "2A80", "2A8001"}) EXPECT_EQ(dotted(hex), "none") << hex;
    // The first number ends at 2, and below 0 and 1 the second ends at 39; 1.40 would otherwise
    // give 50, the same octet as 2.0.
    for (const char* text : {"", "1", "1.", "1..2", "3.1", "1.40", "1.2.x", "1.2.-3", "NOT AN OID"})
        EXPECT_EQ(Asn1::newOid(text), nullptr) << text;
}

TEST(Asn, ComesBackFromXml) {
    // Each pair is tested in both directions. The Base64 of bits includes the count of unused
    // bits: B4A= is 07 80. A carriage return is written as &#13; because XML parsers turn a bare
    // one into a line feed. Tag 200 is 1 * 128 + 72, so 81 48. In the last three, a control
    // character, invalid UTF-8 and an unfinished identifier fall back to the raw tag with Base64,
    // so nothing is lost.
    const std::pair<const char*, const char*> samples[] = {
        {"3000", "<sequence />"},
        {"3104020200F3", "<set><int>00F3</int></set>"},
        {"06032A0304", "<oid>1.2.3.4</oid>"},
        {"0403010203", "<octets>AQID</octets>"},
        {"03020780", "<bits>B4A=</bits>"},
        {"0500", "<null />"},
        {"0C0420263C20", "<utf8> &amp;&lt; </utf8>"},
        {"13030D0A20", "<printable>&#13;\n </printable>"},
        {"160120", "<ia5> </ia5>"},
        {"1402E97A", "<t61>éz</t61>"},
        {"170D3236303130323033303430355A", "<utctime>260102030405Z</utctime>"},
        {"0101FF", "<universal tag=\"1\" constructed=\"0\">/w==</universal>"},
        {"1E020041", "<universal tag=\"30\" constructed=\"0\">AEE=</universal>"},
        {"A103020105", "<contextSpecific tag=\"1\" constructed=\"1\"><int>05</int></contextSpecific>"},
        {"8000", "<contextSpecific tag=\"0\" constructed=\"0\" />"},
        {"7F8148020500", "<application tag=\"200\" constructed=\"1\"><null /></application>"},
        // What the type's own element cannot hold
        {"0C0101", "<universal tag=\"12\" constructed=\"0\">AQ==</universal>"},
        {"0C01FF", "<universal tag=\"12\" constructed=\"0\">/w==</universal>"},
        {"06022A80", "<universal tag=\"6\" constructed=\"0\">KoA=</universal>"},
    };
    for (auto& [hex, xml] : samples) {
        EXPECT_EQ(xmlOf(hex), xml);
        EXPECT_EQ(hexOf(derOfXml(xml)), hex) << xml;
    }
    // Pieces 41 and 42 become one string, QUI=. The attribute records that there were pieces, but
    // not where they met.
    EXPECT_EQ(xmlOf("2480040141"
                    "24030401420000"),
              "<octets fromConstructed=\"1\">QUI=</octets>");
    EXPECT_EQ(xmlOf(""), "");

    // As people write it
    EXPECT_EQ(hexOf(derOfXml("<sequence> <int> 1 23 </int>\n<octets>\n AQ\n ID </octets> "
                             "<contextSpecific tag=\"0\"><null/></contextSpecific> </sequence>")),
              "300D02020123"
              "0403010203"
              "A0020500");
    // The last one points to an external buffer, and derOfXml() passes none along.
    for (const char* bad : {"<other />", "<int>0G</int>", "<octets>a*b=</octets>", "<oid>x</oid>",
                            "<sequence><octets src=\"ext\">0</octets></sequence>"})
        EXPECT_TRUE(derOfXml(bad).isEmpty()) << bad;
}

TEST(Asn, LargeContentsStandBesideTheXml) {
    auto sequence = Asn1::newSequence();
    // The sizes are 256, 257 and 258. The first stays inside the XML, and the two above 256 go to
    // the external array, where src="ext" elements hold their index.
    for (uint8_t i = 0; i < 3; ++i) sequence->appendPart(Asn1::newOctetString(std::vector<uint8_t>(256 + i, i)));
    ExtPtrArray<DataBuffer> external;
    const std::string xml = xmlOf(derOf(*sequence), &external);
    EXPECT_TRUE(xml.ends_with("</octets><octets src=\"ext\">0</octets><octets src=\"ext\">1</octets></sequence>"));
    ASSERT_EQ(external.getSize(), 2);
    EXPECT_EQ(external.elementAt(1)->getSize(), 258u);
}

TEST(Asn, CertificatesComeBackFromXmlByteForByte) {
    LogNull log;
    StringBuffer bundle;
    // Not every system keeps a bundle at this path, so its absence skips the test instead of
    // failing it.
    if (!bundle.loadFromFile("/etc/ssl/certs/ca-certificates.crt", nullptr)) GTEST_SKIP() << "no certificates here";
    int count = 0;
    PemCoder pem(bundle);
    for (; pem.next(log); ++count) {
        StringBuffer xml;
        ASSERT_TRUE(der_to_xml(pem.der.bytes(), xml, nullptr, log));
        EXPECT_TRUE(derOfXml(xml).equals(pem.der));
    }
    // Without a minimum, a loop that stopped at the first block would pass. isDamaged() then tells
    // a regular end from a broken block.
    EXPECT_GT(count, 50);
    EXPECT_FALSE(pem.isDamaged());
}

TEST(Asn, DigestInfoLeavesNoRoomForForgery) {
    LogNull log;
    DataBuffer digest;
    // 40 hex digits are 20 octets, the size of a SHA-1 digest, and oid is that algorithm's
    // identifier with its header.
    const std::string sha1(40, 'A'), oid = "06052B0E03021A";
    // All calls share digest, so it has to be looked at before the next call to accepts().
    const auto accepts = [&](const std::string& hex) { return unpackCertVerifyAsn(unhex(hex).bytes(), digest, log); };
    EXPECT_TRUE(
        accepts("3021"
                "3009" +
                oid +
                "0500"
                "0414" +
                sha1));
    EXPECT_EQ(hexOf(digest), sha1);
    // The NULL parameters may be absent: 301F and 3007 are each two less than in the form above.
    EXPECT_TRUE(
        accepts("301F"
                "3007" +
                oid + "0414" + sha1));
    // With a small RSA exponent, octets that a reader ignores leave room to construct a fitting
    // signature, so any deviation has to be refused. The lengths in these samples agree with their
    // contents, for example 2 + 11 + 2 + 20 = 35 = 23 hex for the parameters FFFF; each is
    // therefore refused for the deviation noted beside it and not for a wrong length.
    for (const std::string& forged : {
             "3021"
             "3009" +
                 oid +
                 "0500"
                 "0414" +
                 sha1 + "00",  // bytes behind it
             "3023"
             "300B" +
                 oid +
                 "0502FFFF"
                 "0414" +
                 sha1,  // bytes in the parameters
             "3022"
             "3009" +
                 oid +
                 "0500"
                 "048114" +
                 sha1,  // a length with more octets than it needs
             "3023"
             "3009" +
                 oid +
                 "0500"
                 "2416"
                 "0414" +
                 sha1,  // a digest in pieces
             "3021"
             "3009"
             "06052B0E03021B"
             "0500"
             "0414" +
                 sha1,  // no digest's identifier
             "300D"
             "3009" +
                 oid +
                 "0500"
                 "0400",  // too short
         })
        EXPECT_FALSE(accepts(forged)) << forged;
}

TEST(Pem, ReadsBlocksWhateverStandsAround) {
    LogNull log;
    StringBuffer text("Bag Attributes\n");
    // 48 octets make exactly 64 Base64 characters, one full line, after which no empty line may
    // follow.
    writePemBlock("ONE", std::vector<uint8_t>(48, 1), text);
    EXPECT_TRUE(
        text.endsWith("\n-----BEGIN ONE-----\r\nAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEB\r\n"
                      "-----END ONE-----\r\n"));
    // Block TWO uses bare carriage returns, has headers up to an empty line and splits its padding
    // over lines; THREE begins directly behind it and has no line breaks at all.
    text.append(
        "between\r-----BEGIN TWO-----\rProc-Type: 4,ENCRYPTED\rDEK-Info: DES-EDE3-CBC,00\r\rAQ\r=\r=\r-----END TWO-----"
        "-----BEGIN THREE-----AgM=-----END THREE-----");
    PemCoder pem(text);
    ASSERT_TRUE(pem.next(log));
    EXPECT_TRUE(pem.label.equals("ONE") && pem.der.getSize() == 48 && pem.before.contains("Bag"));
    ASSERT_TRUE(pem.next(log));
    EXPECT_TRUE(pem.label.equals("TWO") && pem.isEncrypted() && pem.dekInfo.equals("DES-EDE3-CBC,00"));
    EXPECT_EQ(hexOf(pem.der), "01");
    ASSERT_TRUE(pem.next(log));
    EXPECT_EQ(hexOf(pem.der), "0203");
    // Running out of blocks also returns false, so isDamaged() is needed to tell the end from an
    // error.
    EXPECT_FALSE(pem.next(log) || pem.isDamaged());

    // In turn: no END line, a BEGIN line without its closing dashes, a character outside Base64,
    // and data after the padding.
    for (const char* damaged :
         {"-----BEGIN A-----\nAQ==", "-----BEGIN A\nAQ==\n-----END A-----", "-----BEGIN A-----\nA?==\n-----END A-----",
          "-----BEGIN A-----\nAQ==AQ==\n-----END A-----"}) {
        EXPECT_FALSE(pem.loadPemSb(damaged, log));
        EXPECT_TRUE(pem.isDamaged()) << damaged;
    }
}
