#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>

#include "xml/TreeNode.h"
#include "xml/api/Xml.h"

using namespace quarvel;

namespace {

std::string emitted(const TreeNode& node) {
    StringBuffer out;
    node.emitXml(true, out, true);
    return std::string(out.view());
}

std::string reemit(std::string_view text, bool trim = true) {
    auto document = TreeNode::parseXml(text, {.trimContent = trim});
    return document ? emitted(document->root()) : "none";
}

Ref<ClsXml> load(TextView text) {
    LogNull log;
    auto xml = ClsXml::createNewCls();
    EXPECT_TRUE(xml->loadXmlSb(text, true, log));
    xml->put_EmitXmlDecl(false);
    return xml;
}

std::string text(ClsXml& xml) {
    LogNull log;
    StringBuffer out;
    xml.emitXmlSb(true, out, log);
    return std::string(out.view());
}

}  // namespace

TEST(XmlTree, ReadsWhatItIsGiven) {
    struct Case {
        const char *text, *trimmed, *kept;
    } cases[] = {
        {"", "none", "none"},
        {" words ", "<empty/>", "<empty/>"},
        {"\xEF\xBB\xBFx<!-- <a> --><a> b <c/> d </a> e<f/>", "<a>b d<c/></a>", "<a>b  d<c/></a>"},
        {"<a> <b> </b> </a>", "<a><b/></a>", "<a><b> </b></a>"},
        {"<a>x<b/>y</a>", "<a>x y<b/></a>", "<a>x y<b/></a>"},
        {"<a><b>1</c>2</a>", "<a>2<b>1</b></a>", "<a>2<b>1</b></a>"},
        {"<a>1 &lt; <![CDATA[<2>]]>&amp;3<![CDATA[]]]]><![CDATA[>]]> </a>",
         "<a><![CDATA[1 < <2>&3]]]]><![CDATA[>]]></a>", "<a><![CDATA[1 < <2>&3]]]]><![CDATA[>]]></a>"},
        {"<a><![CDATA[ x", "<a><![CDATA[ x]]></a>", "<a><![CDATA[ x]]></a>"},
        {"<a b='\"&#233;&#xA;&lt;&no;&#0;' c = \"'\" d 1e=\"2\"/>",
         "<a b=\"&quot;\xC3\xA9&#xA;&lt;&amp;no;&amp;#0;\" c=\"&apos;\" d=\"\" A1e=\"2\"/>", nullptr},
        {"<a b=1><c d=\"2\">", "<a b=\"1&gt;&lt;c d=\" A2=\"\"/>", nullptr},
        {"<a><!-->b--><c/></a>", "<a><c/></a>", nullptr},
        {"<a><b><!-- open", "<a><b/></a>", nullptr},
        {"<a><b", "<a/>", nullptr},
        {"<a><!ELEMENT x><b/></a>", "<a><b/></a>", nullptr},
        {"<?xml-stylesheet href='a'?><!DOCTYPE a [<!ENTITY b 'c'>]><?p i?><a/>",
         "<?xml-stylesheet href='a'?>\r\n<!DOCTYPE a [<!ENTITY b 'c'>]>\n<?p i?>\n<a/>", nullptr},
    };
    for (auto& c : cases) {
        EXPECT_EQ(reemit(c.text), c.trimmed) << c.text;
        if (c.kept) {
            EXPECT_EQ(reemit(c.text, false), c.kept) << c.text;
        }
    }
    auto document = TreeNode::parseXml("<?xml standalone='yes' version='1.0'?><a/><?xml version='2'?>", {});
    StringBuffer out;
    document->root().setEncoding("utf-8");
    document->root().emitXml(false, out);
    EXPECT_EQ(out.view(), "<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\r\n<a/>\r\n");
}

TEST(XmlTree, TakesAnyDepthAndAnyDamage) {
    std::string deep;
    for (int i = 0; i < 300000; ++i) deep += "<a>";
    EXPECT_EQ(reemit(deep).size(), 300000u * 7 - 3);

    // What is written is read back the same, whatever it was made of.
    static constexpr const char* pieces[] = {"<a>", "</a>",   "<b c='", "'",     "\"",        "/>",  "<![CDATA[",
                                             "]]>", "]]",     "<!--",   "-->",   "<!DOCTYPE", ">",   "<?",
                                             "?>",  "<?xml ", "&lt;",   "&#65;", "&",         " ",   "\n",
                                             "x",   "=",      "<!x>",   "< ",    "/",         "\xC3"};
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        std::string text = "<a>";
        for (int i = random() % 12; i >= 0; --i) text += pieces[random() % std::size(pieces)];
        std::string once = reemit(text);
        ASSERT_EQ(reemit(once), once) << text;
    }
}

// Elements come, go and move at random, while handles stand on some; a plain model says what must be there.
TEST(XmlTree, KeepsItsOrderWhateverIsMoved) {
    std::mt19937 random(2);
    auto xml = load("<r/>");
    std::vector<std::string> model;
    std::vector<std::pair<Ref<ClsXml>, std::string>> handles;
    for (int round = 0; round < 30000; ++round) {
        int size = int(model.size()), at = size ? int(random() % size) : 0;
        std::string name = "n" + std::to_string(round);
        switch (random() % (size > 200 ? 8 : 5)) {
            case 0:
                at = 0;
                [[fallthrough]];
            case 1:
            case 2:
                xml->newChildAtUtf8(at, name, "");
                model.insert(model.begin() + at, name);
                break;
            case 3:
                xml->newChild2Utf8(name, "");
                model.push_back(name);
                break;
            case 4:
                if (size) handles.emplace_back(xml->getChildUtf8(at), model[at]);
                break;
            case 5:
                at = 0;
                [[fallthrough]];
            case 6:
                xml->RemoveChildByIndex(at);
                model.erase(model.begin() + at);
                break;
            default: {
                auto& [handle, tag] = handles[random() % handles.size()];
                auto old = std::find(model.begin(), model.end(), tag);
                if (old != model.end()) {
                    EXPECT_EQ(handle->TagIndex(TextView("..|" + tag)), old - model.begin());
                    model.erase(old);
                }
                LogNull log;
                at = std::min(at, int(model.size()));
                ASSERT_TRUE(xml->insertTreeFrom(at, *handle, log));
                model.insert(model.begin() + at, tag);
            }
        }
        if (round % 500) continue;
        std::string all = "<r>";
        for (auto& tag : model) all += "<" + tag + "/>";
        ASSERT_EQ(text(*xml), model.empty() ? "<r/>" : all + "</r>");
        for (int i = 0; i < int(model.size()); ++i) ASSERT_EQ(xml->getChildTagPtr(i), model[i]);
        handles.resize(std::min<size_t>(handles.size(), 50));
    }
}

TEST(XmlTree, GoesOnWhereASearchEnded) {
    auto document = TreeNode::createRoot("r");
    constexpr int count = 100000;
    for (int i = 0; i < count; ++i) TreeNode::newElement(document->root(), i % 2 ? "a" : "b");
    int found = 0;
    for (TreeNode* node = nullptr; (node = document->root().searchTag(node, "a")); ++found) node->setContent("x");
    EXPECT_EQ(found, count / 2);
}

TEST(Xml, ServesOtherClasses) {
    auto xml = load("<r><a>x &amp; y</a><b>True</b><c>YWJj</c><k>secret</k></r>");
    StringBuffer out("<");
    DataBuffer bytes;
    bool flag = true;
    EXPECT_TRUE(xml->getChildContentUtf8("a", out, true) && out.equals("<x & y"));
    EXPECT_FALSE(xml->getChildContentUtf8("no", out, false) || !out.isEmpty());
    EXPECT_TRUE(xml->getChildBoolUtf8("b", flag) && !flag);
    EXPECT_TRUE(xml->getChildBase64Utf8("c", bytes) && bytes.text() == "abc");
    EXPECT_TRUE(xml->takeChildContentUtf8("k", out) && out.equals("secret"));
    EXPECT_EQ(text(*xml), "<r><a>x &amp; y</a><b>True</b><c>YWJj</c><k/></r>");

    EXPECT_TRUE(xml->newChildQpUtf8("q", bytes) && xml->newChildBoolUtf8("d|e", true));
    EXPECT_TRUE(xml->updateChildContentUInt("u", 4000000000u) && xml->childContentEqualsUtf8("u", "4000000000"));
    EXPECT_TRUE(xml->updateAttrAtQuiet("d|e", false, "x", "1") && xml->getChildWithAttrUtf8("d|e", "x", "1"));
    EXPECT_EQ(xml->getChildIntValueUtf8("u"), 4000000000);

    auto other = load("<o><p>YWJj</p><p src='ext'>1</p><p>ZGVmZ2hpams=</p></o>");
    ExtPtrArray<DataBuffer> parts;
    for (const char* part : {"0", "1"}) {
        parts.appendObject(std::make_unique<DataBuffer>());
        parts.lastElement()->appendStr(part);
    }
    bytes.clear();
    EXPECT_TRUE(other->collectBinaryContentUtf8(bytes, &parts));
    EXPECT_EQ(bytes.text(), "abc1defghijk");

    xml->takeTreeFrom(*other);
    EXPECT_EQ(xml->getTagPtr(), "o");
    EXPECT_EQ(other->getTagPtr(), "unnamed");

    LogNull log;
    ExtPtrArrayRc<ClsXml> signatures;
    load("<r><Signature><SignedInfo/></Signature><s:Signature><s:SignedInfo/><SignatureValue/></s:Signature></r>")
        ->findSignatures(signatures, log);
    ASSERT_EQ(signatures.getSize(), 1);
    EXPECT_EQ(signatures.elementAt(0)->getTagPtr(), "s:Signature");

    // Only a caller in JavaScript may name a file.
    EXPECT_TRUE(xml->loadXmlSb("/etc/hosts.xml", true, log) && xml->tagEqualsUtf8("empty"));
}

// Threads move the same elements between two documents, each in its own order, and read them.
TEST(Xml, SharesDocumentsBetweenThreads) {
    auto one = load("<r1/>"), two = load("<r2/>");
    std::vector<Ref<ClsXml>> items;
    for (int i = 0; i < 8; ++i) items.push_back(one->newChildUtf8("i", std::to_string(i)));
    auto work = [&](unsigned seed) {
        std::mt19937 random(seed);
        LogNull log;
        StringBuffer out;
        for (int round = 0; round < 3000; ++round) {
            ClsXml& item = *items[random() % items.size()];
            switch (random() % 4) {
                case 0:
                    (random() % 2 ? one : two)->insertTreeFrom(-1, item, log);
                    break;
                case 1:
                    item.RemoveFromTree();
                    break;
                case 2:
                    item.GetRoot()->GetChild(0);
                    break;
                default:
                    item.SwapTree(*items[random() % items.size()]);
            }
            item.getContentSb(out);
            EXPECT_EQ(out.getSize(), 1u);
        }
    };
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < 4; ++i) threads.emplace_back(work, i);
    for (auto& thread : threads) thread.join();
    LogNull log;
    for (auto& item : items) one->insertTreeFrom(-1, *item, log);
    EXPECT_EQ(one->get_NumChildren(), 8);
    EXPECT_EQ(two->get_NumChildren(), 0);
}
