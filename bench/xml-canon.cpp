// Canonical XML of documents of 2 and 20 MB, beside xmllint, which reads a file and writes one.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "MustHold.h"
#include "core/LogBase.h"
#include "xml/Canon.h"

using namespace quarvel;

template <class Work>
static double seconds(Work work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

int main() {
    LogNull log;
    for (size_t size : {2'000'000, 20'000'000}) {
        std::string xml = "<orders xmlns='urn:orders' xmlns:p='urn:people' xmlns:x='urn:unused'>\n";
        for (int i = 0; xml.size() < size; ++i)
            xml += "  <order number=\"" + std::to_string(i) +
                   "\" p:by='ann'>\n    <p:name>Ann &amp; Bob</p:name>\n"
                   "    <text>An ordinary line of text, as documents have them.</text>\n  </order>\n";
        xml += "</orders>";
        std::string path = "xml-canon-bench.xml";
        std::ofstream(path) << xml;
        for (int method : {XmlCanon::inclusive, XmlCanon::exclusive}) {
            XmlCanon canon;
            canon.method = method;
            StringBuffer out;
            double ours = seconds([&] { mustHold(canon.xmlCanonicalize(xml, nullptr, 0, out, log), "canonical XML"); });
            std::string command = method == XmlCanon::inclusive ? "xmllint --c14n " : "xmllint --exc-c14n ";
            double theirs =
                seconds([&] { mustHold(std::system((command + path + " >/dev/null").c_str()) == 0, "xmllint"); });
            std::printf("%zu MB, %s: %.3f s, xmllint %.3f s\n", size / 1'000'000,
                        method == XmlCanon::inclusive ? "inclusive" : "exclusive", ours, theirs);
        }
        std::remove(path.c_str());
    }
}
