// Xml: an element's content, plain, encoded, compressed and encrypted.

#include "compress/Deflate.h"
#include "compress/Inflate.h"
#include "crypto/cipher/Crypt.h"
#include "io/Output.h"
#include "text/ContentCoding.h"
#include "xml/api/XmlWork.h"

namespace quarvel {

bool ClsXml::setContentUtf8(TextView content) {
    return onElement([&](TreeNode& node) { return (node.setContent(content), true); });
}
void ClsXml::put_ContentInt(int64_t value) { setContentUtf8(std::to_string(value)); }
bool ClsXml::get_Cdata() {
    return onElement([](TreeNode& node) { return node.isCdata(); });
}
void ClsXml::put_Cdata(bool cdata) {
    onElement([&](TreeNode& node) { node.setCdata(cdata); });
}
bool ClsXml::get_IsBase64() {
    return onElement([](TreeNode& node) { return node.contentIsBase64(); });
}

bool ClsXml::AppendToContent(const XString& text) {
    return inMethod("AppendToContent", [&](TreeNode& node) { return (node.appendContent(text), true); });
}

static bool addToContent(TreeNode& node, int64_t amount) {
    StringBuffer number;
    node.copyDecodedContent(number);
    return (node.setContent(std::to_string(number.int64Value() + amount)), true);
}
bool ClsXml::AddToContent(int64_t amount) {
    return inMethod("AddToContent", [&](TreeNode& node) { return addToContent(node, amount); });
}
bool ClsXml::AddToChildContent(const XString& tag, int64_t amount) {
    return inMethod("AddToChildContent", [&](TreeNode& node) {
        TreeNode* child = node.getChildWithTag(tag);
        return child ? addToContent(*child, amount) : makeChild(node, tag, std::to_string(amount), log()) != nullptr;
    });
}

bool ClsXml::takeChildContentUtf8(TextView tag, StringBuffer& out) {
    out.clear();
    return onElement([&](TreeNode& node) {
        TreeNode* child = node.getChildWithTag(tag);
        if (child) child->takeContent(out);
        return child != nullptr;
    });
}
bool ClsXml::AccumulateTagContent(const XString& tag, const XString& skipTags, XString& out) {
    return inMethod("AccumulateTagContent", [&](TreeNode& node) {
        StringBuffer& text = out.getUtf8SbRw();
        node.accumulateTagContent(tag, skipTags, text);
        text.trim();
        text.collapseWhitespace();
        return true;
    });
}
bool ClsXml::collectBinaryContentUtf8(DataBuffer& out, const ExtPtrArray<DataBuffer>* external) {
    return onElement([&](TreeNode& node) { return node.collectBinaryContent(out, external); });
}
bool ClsXml::DecodeEntities(const XString& text, XString& out) {
    MethodFrame frame(*this, "DecodeEntities", MethodFrame::brief);
    out.copyFromX(text);
    out.entityDecode();
    return true;
}

// Words as in mail headers

bool ClsXml::BEncodeContent(const XString& charset, const DataBuffer& bytes) {
    return inMethod("BEncodeContent", [&](TreeNode& node) {
        StringBuffer word;
        return !bytes.isEmpty() && ContentCoding().encodeRfc2047B(bytes.getData(), bytes.getSize(), charset, word) &&
               (node.setContent(word), true);
    });
}
bool ClsXml::QEncodeContent(const XString& charset, const DataBuffer& bytes) {
    return inMethod("QEncodeContent", [&](TreeNode& node) {
        StringBuffer word;
        return !bytes.isEmpty() &&
               ContentCoding().encodeRfc2047Q(bytes.getData(), bytes.getSize(), charset.isEmpty() ? "utf-8" : charset,
                                              word) &&
               (node.setContent(word), true);
    });
}
bool ClsXml::DecodeContent(DataBuffer& out) {
    return inMethod("DecodeContent", [&](TreeNode& node) {
        StringBuffer text;
        node.copyDecodedContent(text);
        if (text.containsNoCase("?Q?") || text.containsNoCase("?B?"))
            return ContentCoding::decodeEncodedWordsRaw(text, out);
        out.takeSb(text);
        return true;
    });
}

// Binary content: deflated, then encrypted, then base64

static bool compress(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    return deflateDbToDb(in, out, DeflateForm::bare, 6, nullptr, log);
}

// Data that are cut off are an error here: what they hold must not pass for the whole.
static bool decompress(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    InflateState inflater(false);
    OutputDataBuffer output(out);
    size_t rest = 0;
    if (inflater.inflateBlock(in.bytes(), rest, output, _qvIoParams(nullptr), log) && inflater.isFinished())
        return true;
    log.LogError("Failed to decompress.");
    out.clear();
    return false;
}

// The key is the password's MD5 and there is no random start: documents that exist are written so, and the same
// content gives the same text each time.
static bool crypt(bool encrypting, const DataBuffer& in, TextView password, DataBuffer& out, LogBase& log) {
    static constexpr uint8_t noIv[16] = {};
    _qvSymSettings settings;
    settings.setKeyLength(128, CipherId::aes);
    settings.setKeyFromPassword(password);
    settings.setIvBytes(noIv, sizeof noIv);
    auto cipher = createNewCrypt(CipherId::aes);
    if (encrypting) return cipher->encryptAll(settings, in, out, log);
    if (!cipher->decryptAll(settings, in, out, log)) return false;
    // There is always padding to take off. Where there was none, the bytes mean nothing.
    if (out.getSize() < in.getSize()) return true;
    log.LogError("Failed to decrypt: the password is wrong, or the data are damaged.");
    out.secureClear();
    return false;
}

// In lines of 76 characters. Only a full line has an end.
static void toBase64(const DataBuffer& bytes, StringBuffer& out) {
    ContentCoding().encodeBase64(bytes.getData(), bytes.getSize(), out);
    if (out.getSize() % 78 != 0) out.trimRight();
}
static bool fromBase64(const TreeNode& node, DataBuffer& out) {
    StringBuffer text;
    node.copyDecodedContent(text);
    return node.contentIsBase64() && ContentCoding::decodeBase64ToDb(text, out);
}

bool ClsXml::setBinaryContentDb(const DataBuffer& bytes, bool zip, bool encrypt, TextView password, LogBase& log) {
    DataBuffer zipped, encrypted;
    const DataBuffer* data = &bytes;
    if (zip) {
        if (!compress(*data, zipped, log)) return false;
        data = &zipped;
    }
    if (encrypt) {
        if (!crypt(true, *data, password, encrypted, log)) return false;
        data = &encrypted;
    }
    StringBuffer text;
    toBase64(*data, text);
    return setContentUtf8(text);
}
bool ClsXml::SetBinaryContent(const DataBuffer& bytes, bool zip, bool encrypt, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "SetBinaryContent", MethodFrame::brief);
    return setBinaryContentDb(bytes, zip, encrypt, password, frame.log());
}
bool ClsXml::SetBinaryContentFromFile(const XString& path, bool zip, bool encrypt, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "SetBinaryContentFromFile", MethodFrame::brief);
    frame.log().LogDataX("path", path);
    frame.log().LogDataBool("zipFlag", zip);
    frame.log().LogDataBool("encryptFlag", encrypt);
    DataBuffer bytes;
    if (!bytes.loadFileX(path, frame.log())) return frame.finish(false);
    frame.log().LogDataInt64("numBytes", int64_t(bytes.getSize()));
    return frame.finish(setBinaryContentDb(bytes, zip, encrypt, password, frame.log()));
}

bool ClsXml::getBinaryContentDb(bool unzip, bool decrypt, TextView password, DataBuffer& out, LogBase& log) {
    out.clear();
    DataBuffer data, plain;
    bool decoded = onElement([&](TreeNode& node) { return !node.hasContent() || fromBase64(node, data); });
    if (!decoded) log.LogError("Failed to decode base64 data");
    if (!decoded || data.isEmpty()) return decoded;
    if (decrypt) {
        if (!crypt(false, data, password, plain, log)) return false;
        data.takeDb(plain);
    }
    if (unzip) return decompress(data, out, log);
    out.takeDb(data);
    return true;
}
bool ClsXml::GetBinaryContent(bool unzip, bool decrypt, const XBurnAfterUsing& password, DataBuffer& out) {
    MethodFrame frame(*this, "GetBinaryContent", MethodFrame::brief);
    return getBinaryContentDb(unzip, decrypt, password, out, frame.log());
}
bool ClsXml::SaveBinaryContent(const XString& path, bool unzip, bool decrypt, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "SaveBinaryContent", MethodFrame::brief);
    DataBuffer bytes;
    return getBinaryContentDb(unzip, decrypt, password, bytes, frame.log()) && bytes.saveToFileUtf8(path, frame.log());
}

bool ClsXml::EncryptContent(const XBurnAfterUsing& password) {
    return inMethod("EncryptContent", [&](TreeNode& node) {
        if (!node.hasContent()) return true;
        StringBuffer text;
        DataBuffer plain, encrypted;
        node.copyDecodedContent(text);
        plain.takeSb(text);
        if (!crypt(true, plain, password, encrypted, log())) return false;
        toBase64(encrypted, text);
        return (node.setContent(text), true);
    });
}
bool ClsXml::DecryptContent(const XBurnAfterUsing& password) {
    return inMethod("DecryptContent", [&](TreeNode& node) {
        if (!node.hasContent()) return true;
        DataBuffer encrypted, plain;
        if (!fromBase64(node, encrypted)) {
            log().LogError("Failed to decrypt data, Base64 data is invalid");
            return false;
        }
        return crypt(false, encrypted, password, plain, log()) && (node.setContent(plain.text()), true);
    });
}

bool ClsXml::ZipContent() {
    return inMethod("ZipContent", [&](TreeNode& node) {
        StringBuffer text;
        node.copyDecodedContent(text);
        if (text.isEmpty()) return true;
        DataBuffer plain, zipped;
        plain.takeSb(text);
        if (!compress(plain, zipped, log())) return false;
        toBase64(zipped, text);
        node.setCdata(true);
        return (node.setContent(text), true);
    });
}

static bool unzipContent(const TreeNode& node, DataBuffer& out, LogBase& log) {
    DataBuffer zipped;
    if (fromBase64(node, zipped)) return decompress(zipped, out, log);
    log.LogError("Failed to decode base64 data");
    return false;
}
bool ClsXml::UnzipContent() {
    return inMethod("UnzipContent", [&](TreeNode& node) {
        DataBuffer text;
        return !node.hasContent() || (unzipContent(node, text, log()) && (node.setContent(text.text()), true));
    });
}

bool ClsXml::ZipTree() {
    return inMethod("ZipTree", [&](TreeNode& node) {
        StringBuffer text;
        DataBuffer xml, zipped;
        node.emitXml(true, text);
        xml.takeSb(text);
        if (!compress(xml, zipped, log())) return false;
        toBase64(zipped, text);
        node.removeAllChildren();
        node.setCdata(true);
        return (node.setContent(text), true);
    });
}
bool ClsXml::UnzipTree() {
    return inMethod("UnzipTree", [&](TreeNode& node) {
        if (!node.hasContent()) return true;
        DataBuffer xml;
        if (!unzipContent(node, xml, log())) return false;
        auto tree = TreeNode::parseXmlDb(xml, {.trimContent = false});
        if (!tree) {
            log().LogError("Failed to parse unzipped XML");
            return false;
        }
        node.takeContentAndChildren(std::move(tree));
        return true;
    });
}

}  // namespace quarvel
