#include "xml/Canon.h"

#include <gtest/gtest.h>

#include "core/Logger.h"
#include "xml/ElementIndex.h"

using namespace quarvel;

namespace {

struct Outcome {
    bool success;
    std::string text;
    std::string log;
};

Outcome canonicalize(XmlCanon& canon, TextView xml, TextView id = nullptr, size_t offset = 0) {
    _qvLogger log;
    StringBuffer out("kept"), errors;
    bool success = canon.xmlCanonicalize(xml, id, offset, out, log);
    log.LastErrorText(errors);
    EXPECT_TRUE(out.beginsWith("kept"));
    return {success, std::string(out.view().substr(4)), std::string(errors.view())};
}

Outcome canonicalize(int method, TextView xml, TextView id = nullptr) {
    XmlCanon canon;
    canon.method = method;
    return canonicalize(canon, xml, id);
}

// The examples of the recommendation, and what else signers write that must come out the same everywhere.
TEST(XmlCanon, WritesDocumentsAsTheStandardSays) {
    struct {
        const char* xml;
        const char* canonical;
    } cases[] = {
        {"<?xml version=\"1.0\"?>\n\n<?xml-stylesheet   href=\"doc.xsl\"\n   type=\"text/xsl\"   ?>\n\n"
         "<!DOCTYPE doc SYSTEM \"doc.dtd\">\n\n<doc>Hello, world!<!-- Comment 1 --></doc>\n\n"
         "<?pi-without-data     ?>\n\n<!-- Comment 2 -->\n\n<!-- Comment 3 -->\n",
         "<?xml-stylesheet href=\"doc.xsl\"\n   type=\"text/xsl\"   ?>\n<doc>Hello, world!</doc>\n<?pi-without-data?>"},
        {"<!DOCTYPE doc [<!ATTLIST e9 attr CDATA \"default\">]>\n<doc>\n   <e1   />\n   <e2   ></e2>\n"
         "   <e3   name = \"elem3\"   id=\"elem3\"   />\n   <e4   name=\"elem4\"   id=\"elem4\"   ></e4>\n"
         "   <e5 a:attr=\"out\" b:attr=\"sorted\" attr2=\"all\" attr=\"I'm\"\n      xmlns:b=\"http://www.ietf.org\"\n"
         "      xmlns:a=\"http://www.w3.org\"\n      xmlns=\"http://example.org\"/>\n"
         "   <e6 xmlns=\"\" xmlns:a=\"http://www.w3.org\">\n      <e7 xmlns=\"http://www.ietf.org\">\n"
         "         <e8 xmlns=\"\" xmlns:a=\"http://www.w3.org\">\n"
         "            <e9 xmlns=\"\" xmlns:a=\"http://www.ietf.org\"/>\n         </e8>\n      </e7>\n   </e6>\n</doc>",
         "<doc>\n   <e1></e1>\n   <e2></e2>\n   <e3 id=\"elem3\" name=\"elem3\"></e3>\n"
         "   <e4 id=\"elem4\" name=\"elem4\"></e4>\n"
         "   <e5 xmlns=\"http://example.org\" xmlns:a=\"http://www.w3.org\" xmlns:b=\"http://www.ietf.org\" "
         "attr=\"I'm\" attr2=\"all\" b:attr=\"sorted\" a:attr=\"out\"></e5>\n"
         "   <e6 xmlns:a=\"http://www.w3.org\">\n      <e7 xmlns=\"http://www.ietf.org\">\n         <e8 xmlns=\"\">\n"
         "            <e9 xmlns:a=\"http://www.ietf.org\" attr=\"default\"></e9>\n         </e8>\n      </e7>\n"
         "   </e6>\n</doc>"},
        {"<!DOCTYPE doc [\n<!ATTLIST normId id ID #IMPLIED>\n<!ATTLIST normNames attr NMTOKENS #IMPLIED>\n]>\n<doc>\n"
         "   <text>First line&#x0d;&#10;Second line</text>\n   <value>&#x32;</value>\n"
         "   <compute><![CDATA[value>\"0\" && value<\"10\" ?\"valid\":\"error\"]]></compute>\n"
         "   <compute expr='value>\"0\" &amp;&amp; value&lt;\"10\" ?\"valid\":\"error\"'>valid</compute>\n"
         "   <norm attr=' &apos;   &#x20;&#13;&#xa;&#9;   &apos; '/>\n"
         "   <normNames attr='   A   &#x20;&#13;&#xa;&#9;   B   '/>\n"
         "   <normId id=' &apos;   &#x20;&#13;&#xa;&#9;   &apos; '/>\n</doc>",
         "<doc>\n   <text>First line&#xD;\nSecond line</text>\n   <value>2</value>\n"
         "   <compute>value&gt;\"0\" &amp;&amp; value&lt;\"10\" ?\"valid\":\"error\"</compute>\n"
         "   <compute expr=\"value>&quot;0&quot; &amp;&amp; value&lt;&quot;10&quot; "
         "?&quot;valid&quot;:&quot;error&quot;\">"
         "valid</compute>\n   <norm attr=\" '    &#xD;&#xA;&#x9;   ' \"></norm>\n"
         "   <normNames attr=\"A &#xD;&#xA;&#x9; B\"></normNames>\n"
         "   <normId id=\"' &#xD;&#xA;&#x9; '\"></normId>\n</doc>"},
        {"<!DOCTYPE d PUBLIC 'p' \"s\" [<!ENTITY a 'x&b;y'><!ENTITY b \"<i k='&c;'/>\"><!ENTITY c '1&#38;lt;2'>\n"
         "<!ENTITY % more \"<!ATTLIST i xmlns CDATA 'urn:i'>\">%more;]><d>&a;\r\n1\r2&#x1F600;<?p  q\r\n?></d >",
         "<d>x<i xmlns=\"urn:i\" k=\"1&lt;2\"></i>y\n1\n2\xF0\x9F\x98\x80<?p q\n?></d>"},
        {"<!-->a--><a><!-->b--><c/><!--->d--></a>", "<a><c></c></a>"},
        {"<a t='1\t2\r\n3'><![CDATA[]>]]]]><![CDATA[>]]></a>", "<a t=\"1 2 3\">]&gt;]]&gt;</a>"},
    };
    for (auto& test : cases) {
        Outcome outcome = canonicalize(XmlCanon::inclusive, test.xml);
        EXPECT_EQ(outcome.text, test.canonical) << outcome.log;
    }
}

TEST(XmlCanon, DeclaresNamespacesWhereTheMethodWantsThem) {
    const char* xml =
        "<r xmlns='urn:d' xmlns:a='urn:a' xmlns:b='urn:b' xml:lang='en'>"
        "<a:x Id='one'><y xmlns=''/><b:z b:k='' a:k='' k='' xml:space='preserve'/><b:z/></a:x></r>";
    EXPECT_EQ(canonicalize(XmlCanon::inclusive, xml, "one").text,
              "<a:x xmlns=\"urn:d\" xmlns:a=\"urn:a\" xmlns:b=\"urn:b\" Id=\"one\" xml:lang=\"en\"><y xmlns=\"\"></y>"
              "<b:z k=\"\" xml:space=\"preserve\" a:k=\"\" b:k=\"\"></b:z><b:z></b:z></a:x>");
    EXPECT_EQ(canonicalize(XmlCanon::exclusive, xml, "one").text,
              "<a:x xmlns:a=\"urn:a\" Id=\"one\"><y></y>"
              "<b:z xmlns:b=\"urn:b\" k=\"\" xml:space=\"preserve\" a:k=\"\" b:k=\"\"></b:z>"
              "<b:z xmlns:b=\"urn:b\"></b:z></a:x>");
    XmlCanon canon;
    canon.inclusivePrefixes = {"b", "#default"};
    canon.legacyAttrSort = true;
    EXPECT_EQ(canonicalize(canon, xml, " one ").text,
              "<a:x xmlns=\"urn:d\" xmlns:a=\"urn:a\" xmlns:b=\"urn:b\" Id=\"one\"><y xmlns=\"\"></y>"
              "<b:z a:k=\"\" b:k=\"\" k=\"\" xml:space=\"preserve\"></b:z><b:z></b:z></a:x>");
}

// From the tags around it an element looks as from the whole document.
TEST(XmlCanon, FindsElementsAgainByAnIndex) {
    const std::string xml =
        "<?xml version='1.0'?><!--<x Id='no'/>--><r xmlns='urn:d' xmlns:a='urn:a' xml:lang='en' xml:base='http://h/x/'>"
        "<?p <y Id='no'/> ?><![CDATA[<z Id='no'/>]]><e/><s Id='twice'/><a:g xmlns:b='urn:b' xml:base='y/' b:id='outer'>"
        "<b:h AssertionID='in&#110;er'\na:k='1'>text<!-- c --><i xmlns='' ID='leaf' id='leaf'/></b:h ></a:g>"
        "<s Id='t&#119;ice'/></r >";
    XmlElementIndex index;
    XmlCanon canon;
    canon.index = &index;
    std::string excerpt;
    EXPECT_TRUE(canonicalize(canon, xml, "leaf").success);
    for (int method : {XmlCanon::inclusive, XmlCanon::exclusive, XmlCanon::inclusive11})
        for (const char* id : {"outer", "inner", "leaf"}) {
            ASSERT_TRUE(index.excerpt(xml, id, excerpt)) << id;
            EXPECT_LT(excerpt.size(), xml.size() - 100);
            const Outcome whole = canonicalize(method, xml, id);
            EXPECT_TRUE(whole.success);
            EXPECT_EQ(canonicalize(method, excerpt, id).text, whole.text) << excerpt;
        }
    for (const char* id : {"no", "twice", "none", ""}) EXPECT_FALSE(index.excerpt(xml, id, excerpt)) << id;
    // A DTD could have elements, too, and what is cut off more of them.
    for (const char* other : {"<!DOCTYPE r><r Id='leaf'/>", "<r><a Id='leaf'/>"}) {
        canonicalize(canon, other, "leaf");
        EXPECT_FALSE(index.excerpt(other, "leaf", excerpt)) << other;
    }
}

TEST(XmlCanon, SelectsElements) {
    const char* xml =
        "<r xmlns:wsu='urn:u'><a authenticate='true'>1</a><b authenticate='true' wsu:Id='x'>2<c "
        "AssertionID='y'/></b></r>";
    EXPECT_EQ(canonicalize(XmlCanon::exclusive, xml, "y").text, "<c AssertionID=\"y\"></c>");
    XmlCanon canon;
    EXPECT_EQ(canonicalize(canon, xml, nullptr, 22).text,
              "<b xmlns:wsu=\"urn:u\" authenticate=\"true\" wsu:Id=\"x\">2<c AssertionID=\"y\"></c></b>");
    canon.authenticateMode = true;
    EXPECT_EQ(canonicalize(canon, xml).text, "<a authenticate=\"true\">1</a>");
    canon.authenticateIndex = 1;
    EXPECT_TRUE(canonicalize(canon, xml).text.starts_with("<b "));
    canon.authenticateIndex = 2;
    EXPECT_FALSE(canonicalize(canon, xml).success);
}

TEST(XmlCanon, JoinsBaseUrisInVersion11) {
    const char* xml =
        "<r xml:id='r' xml:base='http://h/a/b?q' xml:lang='en'><s xml:base='../c/'>"
        "<t Id='t' xml:base='d/./e//f'/></s></r>";
    EXPECT_EQ(canonicalize(XmlCanon::inclusive11, xml, "t").text,
              "<t Id=\"t\" xml:base=\"http://h/c/d/e/f\" xml:lang=\"en\"></t>");

    std::string deep;
    for (int i = 0; i < 50'000; ++i) deep += "<r xml:base='folder/'>";
    const Outcome outcome = canonicalize(XmlCanon::inclusive11, deep + "<t Id='t'/>", "t");
    EXPECT_NE(outcome.log.find("Too many xml:base attributes."), std::string::npos);
}

TEST(XmlCanon, FailsWithoutOutput) {
    std::string bomb = "<!DOCTYPE a [<!ENTITY e0 'ha'>";
    for (int i = 1; i < 30; ++i) {
        std::string inner = "&e" + std::to_string(i - 1) + ";";
        bomb += "<!ENTITY e" + std::to_string(i) + " '" + inner + inner + "'>";
    }
    bomb += "]><a>&e29;</a>";
    struct {
        std::string xml;
        const char* id;
        const char* message;
    } cases[] = {
        {"<a>text</b>", nullptr, "An end tag does not match its start tag."},
        {"<a><b>text</b>", nullptr, "The text ends inside an element."},
        {"<a>&none;</a>", nullptr, "No entity definition found"},
        {"<a b='&#xD800;'/>", nullptr, "Failed to capture"},
        {"<!DOCTYPE a [<!ENTITY x '&y;'><!ENTITY y '&x;'>]><a>&x;</a>", nullptr, "Recursive entity reference."},
        {"<!DOCTYPE a [<!ENTITY x '</a><a>'>]><a>&x;</a>", nullptr, "An entity ends an element"},
        {"<a/><!-- open", nullptr, "Unterminated XML comment."},
        {"<a b='1' b='2'/>", nullptr, "two attributes of one name"},
        {"<a xmlns:p='u' xmlns:q='u' p:b='1' q:b='2'/>", nullptr, "two attributes of one name"},
        {"<a xmlns:p='evil' xmlns:p='good'/>", nullptr, "declares a namespace prefix twice"},
        {"<a><?></a>?></a>", nullptr, "has no name"},
        {"<a Id='1'/>", "2", "Fragment Id was not found."},
        {"<a><b Id='1'/><c id='1'/></a>", "1", "Fragment Id is not unique."},
        {"", nullptr, "Output was empty."},
        {bomb, nullptr, "stand for too much text"},
    };
    for (auto& test : cases) {
        Outcome outcome = canonicalize(XmlCanon::inclusive, test.xml, test.id);
        EXPECT_FALSE(outcome.success) << test.xml;
        EXPECT_EQ(outcome.text, "");
        EXPECT_NE(outcome.log.find(test.message), std::string::npos) << outcome.log;
    }
}

}  // namespace
