// Xml: whole documents, in and out.

#include <algorithm>

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/Unicode.h"
#include "text/CharsetNames.h"
#include "text/EncodingConvert.h"
#include "xml/api/XmlWork.h"

namespace quarvel {

// Loading. How a document is to be written stays as the one before had it.

bool ClsXml::standOn(std::unique_ptr<TreeInfo> loaded) {
    if (!loaded) return false;
    CritSecExitor lock(*this);
    loaded->emitBom = get_EmitBom();
    loaded->emitCompact = get_EmitCompact();
    m_element = XmlHandle(std::move(loaded));
    return true;
}
bool ClsXml::loadXmlSb(const StringBuffer& text, bool autoTrim, LogBase&) {
    return standOn(TreeNode::parseXmlSb(text, {.trimContent = autoTrim}));
}
bool ClsXml::loadXmlDb(const DataBuffer& bytes, bool autoTrim, LogBase& log) {
    DataBuffer utf8;
    utf8.borrowData(bytes.bytes());
    return utf8.convertXmlToUtf8(log) && standOn(TreeNode::parseXmlDb(utf8, {.trimContent = autoTrim}));
}
bool ClsXml::loadXmlFileUtf8(TextView path, bool autoTrim, LogBase& log) {
    return standOn(TreeNode::parseXmlFile(path, {.trimContent = autoTrim}, log));
}

bool ClsXml::Clear() {
    MethodFrame frame(*this, "Clear", MethodFrame::brief);
    m_element = XmlHandle(TreeNode::createRoot("unnamed"));
    return true;
}

bool ClsXml::LoadXml(const XString& xml) {
    MethodFrame frame(*this, "LoadXml", MethodFrame::brief);
    return loadTextOrFile(xml, true);
}
bool ClsXml::LoadXml2(const XString& xml, bool autoTrim) {
    MethodFrame frame(*this, "LoadXml2", MethodFrame::brief);
    return loadTextOrFile(xml, autoTrim);
}
bool ClsXml::loadTextOrFile(const XString& xml, bool autoTrim) {
    const StringBuffer& text = xml.getUtf8Sb();
    bool isPath = text.getSize() < 100 && text.endsWithNoCase(".xml") && !text.containsChar('<');
    return isPath ? loadXmlFileUtf8(trimmed(text), autoTrim, log()) : loadXmlSb(text, autoTrim, log());
}
bool ClsXml::LoadSb(ClsStringBuilder& xml, bool autoTrim) {
    MethodFrame frame(*this, "LoadSb", MethodFrame::brief);
    return xml.read([&](const XString& text) { return loadXmlSb(text.getUtf8Sb(), autoTrim, frame.log()); });
}
bool ClsXml::LoadBd(ClsBinData& xml, bool autoTrim) {
    MethodFrame frame(*this, "LoadBd", MethodFrame::brief);
    return xml.read([&](const DataBuffer& bytes) { return loadXmlDb(bytes, autoTrim, frame.log()); });
}
bool ClsXml::LoadXmlFile(const XString& path) {
    MethodFrame frame(*this, "LoadXmlFile", MethodFrame::brief);
    frame.log().LogDataX("path", path);
    return frame.finish(loadXmlFileUtf8(path, true, frame.log()));
}
bool ClsXml::LoadXmlFile2(const XString& path, bool autoTrim) {
    MethodFrame frame(*this, "LoadXmlFile2", MethodFrame::brief);
    frame.log().LogDataX("path", path);
    return frame.finish(loadXmlFileUtf8(path, autoTrim, frame.log()));
}

// Emitting

bool ClsXml::emitXmlSb(bool compact, StringBuffer& out, LogBase&) {
    return onElement([&](TreeNode& node) {
        if (!node.getParent()) node.setEncodingIfAbsent("utf-8");
        node.emitXml(compact, out, !m_emitXmlDecl);
        return true;
    });
}
bool ClsXml::toString(XString& out) {
    StringBuffer text;
    return emitXmlSb(get_EmitCompact(), text, log()) && out.takeUtf8Sb(text);
}
bool ClsXml::GetXml(XString& out) {
    MethodFrame frame(*this, "GetXml", MethodFrame::brief);
    return toString(out);
}
bool ClsXml::GetXmlSb(ClsStringBuilder& out) {
    MethodFrame frame(*this, "GetXmlSb", MethodFrame::brief);
    XString text;
    return emitXmlSb(get_EmitCompact(), text.getUtf8SbRw(), frame.log()) && out.append(text);
}

// Windows has "€" and quotes where the ISO charsets have control characters, which is what other programs read there.
// References say what is meant, where there can be any.
static bool referToWindowsCharacters(std::string_view utf8, DataBuffer& converted) {
    const auto isControl = [](uint8_t byte) { return byte >= 0x80 && byte < 0xA0; };
    if (std::ranges::none_of(converted.bytes(), isControl)) return true;
    std::string out;
    bool inTag = false, inCdata = false;
    char quote = 0;
    const char *at = utf8.data(), *const end = at + utf8.size();
    for (const uint8_t byte : converted.bytes()) {
        if (at == end) return false;
        const std::string_view rest(at, size_t(end - at));
        if (inCdata) {
            inCdata = !rest.starts_with("]]>");
        } else if (!inTag) {
            inCdata = rest.starts_with("<![CDATA[");
            inTag = *at == '<' && !inCdata;
        } else if (quote) {
            if (*at == quote) quote = 0;
        } else if (*at == '"' || *at == '\'') {
            quote = *at;
        } else {
            inTag = *at != '>';
        }
        const char32_t c = nextUtf8(at, end);
        if (!isControl(byte) || c == byte) {
            out += char(byte);
            continue;
        }
        if (inTag && !quote) return false;
        const std::string reference = "&#" + std::to_string(uint32_t(c)) + ';';
        out += inCdata ? "]]>" + reference + "<![CDATA[" : reference;
    }
    converted.clear();
    return converted.append(out.data(), out.size());
}

// In the document's charset. What that can't hold is an error, and nothing is appended.
bool ClsXml::emitBytes(DataBuffer& out, LogBase& log) {
    return onElement([&](TreeNode& node) {
        StringBuffer text, charset;
        node.setEncodingIfAbsent("utf-8");
        node.getEncoding(charset);
        const bool isUtf8 = charset.equalsNoCase("utf-8");
        if (isUtf8 && node.document().emitBom) text.append("\xEF\xBB\xBF");
        node.emitXml(node.document().emitCompact, text, !m_emitXmlDecl);
        if (isUtf8) {
            if (!out.isEmpty()) return out.appendSb(text);
            out.takeSb(text);
            return true;
        }
        EncodingConvert converter;
        DataBuffer converted;
        bool whole = node.document().emitBom
                         ? converter.convertToCharsetSbWithBom(codepage::utf8, charset, text.getString(),
                                                               text.getSize(), converted, log)
                         : converter.convertToCharsetSb(codepage::utf8, charset, text.getString(), text.getSize(),
                                                        converted, log);
        const int codePage = charsetNameToCodePageStr(charset);
        const bool isIso8859 = codePage >= codepage::latin1 && codePage <= 28605;
        if (whole && !converter.hadErrors() && !EncodingConvert::needsLookAlikes(codePage, text) &&
            (!isIso8859 || referToWindowsCharacters(text.view(), converted)))
            return out.appendDb(converted);
        log.LogError("The document has characters that its encoding cannot hold.");
        log.LogDataSb("encoding", charset);
        return false;
    });
}
bool ClsXml::GetXmlBd(ClsBinData& out) {
    MethodFrame frame(*this, "GetXmlBd", MethodFrame::brief);
    return out.change([&](DataBuffer& bytes) { return emitBytes(bytes, frame.log()); });
}
bool ClsXml::saveXmlUtf8(TextView path, LogBase& log) {
    DataBuffer bytes;
    return emitBytes(bytes, log) && bytes.saveToFileUtf8(trimmed(path), log);
}
bool ClsXml::SaveXml(const XString& path) {
    MethodFrame frame(*this, "SaveXml", MethodFrame::brief);
    return saveXmlUtf8(path, frame.log());
}

// What belongs to the document, whatever element the handle is on

void ClsXml::get_DocType(XString& out) {
    onElement([&](TreeNode& node) { out.setFromSbUtf8(node.document().doctype); });
}
void ClsXml::put_DocType(const XString& docType) {
    onElement([&](TreeNode& node) { node.document().doctype.setString(docType); });
}
bool ClsXml::get_EmitBom() {
    return onElement([](TreeNode& node) { return node.document().emitBom; });
}
void ClsXml::put_EmitBom(bool emit) {
    onElement([&](TreeNode& node) { node.document().emitBom = emit; });
}
bool ClsXml::get_EmitCompact() {
    return onElement([](TreeNode& node) { return node.document().emitCompact; });
}
void ClsXml::put_EmitCompact(bool compact) {
    onElement([&](TreeNode& node) { node.document().emitCompact = compact; });
}
void ClsXml::get_Encoding(XString& out) {
    StringBuffer charset;
    if (!onElement([&](TreeNode& node) { return node.getEncoding(charset); })) charset.setString("utf-8");
    out.takeUtf8Sb(charset);
}
void ClsXml::setEncodingUtf8(TextView charset) {
    StringBuffer name(charset);
    for (char c : {' ', '\r', '\n', '<', '>', '/'}) name.removeCharOccurrences(uint8_t(c));
    name.trim();
    onElement([&](TreeNode& node) { node.setEncoding(name); });
}
bool ClsXml::get_Standalone() {
    StringBuffer value;
    return onElement([&](TreeNode& node) { return node.getStandalone(value); }) && value.equalsNoCase("yes");
}
void ClsXml::put_Standalone(bool standalone) {
    onElement([&](TreeNode& node) { node.setStandalone(standalone ? "yes" : "no"); });
}
int ClsXml::get_TreeId() {
    return onElement([](TreeNode& node) { return int(node.document().serial); });
}
void ClsXml::AddStyleSheet(const XString& styleSheet) {
    inMethod("AddStyleSheet", [&](TreeNode& node) { node.addStyleSheet(styleSheet); });
}
int ClsXml::RemoveStyleSheet(const XString& attrName, const XString& attrValue) {
    return inMethod("RemoveStyleSheet", [&](TreeNode& node) { return node.removeStyleSheets(attrName, attrValue); });
}

}  // namespace quarvel
