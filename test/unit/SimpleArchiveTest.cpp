#include "ZipFixture.h"
#include "archive/api/Zip.h"
#include "archive/zip/SimpleArchive.h"
#include "xml/api/Xml.h"

using namespace quarvel;

// What a self-extracting program carries. Python puts it together, with AES by openssl.

namespace {

class SimpleArchiveTest : public ZipFixture {
protected:
    // A program, then the archive: a directory, a file in two pieces (packed, stored) and an empty one.
    void writeProgram(int keyBits, const std::string& firstName = "Ä") {
        const auto hex = [](uint32_t value) { return std::to_string(value); };
        write("make.py",
              "import hashlib, struct, subprocess, zlib\n"
              "bits, password = " +
                  std::to_string(keyBits) +
                  ", b'geheim'\n"
                  "md5 = lambda text: hashlib.md5(text).digest()\n"
                  "key = (md5(password) + md5(password + b'" +
                  SimpleArchive::secondDigestDigit +
                  "'))[:bits // 8].hex()\n"
                  "def seal(data):\n"
                  "    if not bits: return data\n"
                  "    return subprocess.run(['openssl', 'enc', f'-aes-{bits}-cbc', '-K', key, '-iv', '0' * 32],\n"
                  "                          input=data, capture_output=True).stdout\n"
                  "def entry(kind, name, attributes, data=b''):\n"
                  "    name = seal(name.encode())\n"
                  "    stamp = (1577880000 + 11644473600) * 10**7\n"  // noon of 2020-01-01 on the wall
                  "    return struct.pack('<IBH', " +
                  hex(SimpleArchive::entryMarker) +
                  ", kind, len(name)) + name + struct.pack('<QI', stamp, attributes) + data\n"
                  "def packed(data):\n"
                  "    z = zlib.compressobj(wbits=-15)\n"
                  "    data = seal(z.compress(data) + z.flush())\n"
                  "    return struct.pack('<I', len(data)) + data\n"
                  "def stored(data):\n"
                  "    data = seal(data)\n"
                  "    return struct.pack('<I', len(data) | 1 << 31) + data\n"
                  "first, second = struct.pack('<I', " +
                  hex(SimpleArchive::beginMarker[0]) + "), struct.pack('<I', " + hex(SimpleArchive::beginMarker[1]) +
                  ")\n"
                  "check = seal(struct.pack('<I', " +
                  hex(SimpleArchive::checkMarker) +
                  ")) if bits else b''\n"
                  "arguments = b'\\4\\0name\\5\\0value\\5\\0empty\\0\\0\\0\\0'\n"
                  "end = b'\\0' * 4\n"
                  "open('a.exe', 'wb').write(b'MZ program' + first + b'none' + first + second +\n"
                  "    bytes([1, 2, 3, 4, bits > 0, max(bits // 64 - 2, 0)]) + arguments + (bytes([len(check)]) + "
                  "check if bits else b'') +\n"
                  "    entry(1, '" +
                  firstName + "', 16) + entry(2, '" + firstName +
                  "/b.txt', 32, packed(b'all ' * 30000) + stored(b'done') + end) +\n"
                  "    entry(2, 'empty', 32, end) + struct.pack('<IB', " +
                  hex(SimpleArchive::entryMarker) + ", 0))\n");
        run("python3 make.py");
    }
    bool extract(const char* password) {
        auto object = makeRef<ClsZip>();
        object->put_DecryptPassword(password);
        const bool ok = object->ExtractExe(XString(folder + "a.exe"), XString(folder + "out"), nullptr);
        object->get_LastErrorText(errorText);
        return ok;
    }
    bool says(const char* text) const { return errorText.containsSubstringUtf8(text); }

    XString errorText;
};

}  // namespace

TEST_F(SimpleArchiveTest, UnpacksWhatAProgramCarries) {
    std::string all;
    for (int i = 0; i < 30000; ++i) all += "all ";
    for (int bits : {0, 128, 192, 256}) {
        SCOPED_TRACE(bits);
        writeProgram(bits);
        ASSERT_TRUE(extract("geheim")) << errorText.getUtf8();
        EXPECT_EQ(read("out/Ä/b.txt"), all + "done");
        EXPECT_EQ(run("date -r out/empty +%F\\ %H"), "2020-01-01 12\n");
        std::filesystem::remove_all(folder + "out");
        if (bits) {
            EXPECT_TRUE(!extract("falsch") && says("Decryption password is incorrect."));
        }
        EXPECT_FALSE(std::filesystem::exists(folder + "out"));
    }
    const std::string whole = read("a.exe");
    for (auto [size, text] : {std::pair(whole.size() - 1, "Failed to get entry type."),
                              {whole.size() - 6, "failed_at"},
                              {size_t(10), "Failed to find marker in exe."}}) {
        write("a.exe", whole.substr(0, size));
        EXPECT_TRUE(!extract("geheim") && says(text)) << errorText.getUtf8();
    }
}

TEST_F(SimpleArchiveTest, LeavesTheDirectoryForNoName) {
    writeProgram(0, "../outside");
    EXPECT_TRUE(!extract("") && says("leads out of the directory"));
    EXPECT_FALSE(std::filesystem::exists(folder + "outside"));
    writeProgram(0, "/rooted");
    EXPECT_TRUE(extract("")) << errorText.getUtf8();
    EXPECT_TRUE(std::filesystem::exists(folder + "out/rooted/b.txt"));
}

TEST_F(SimpleArchiveTest, TakesTheEntriesOfAZipArchive) {
    const codecs::Bytes noise = codecs::sample(3000000), plain(200000, 'x');
    const std::string content(noise.begin(), noise.end()), runs(plain.begin(), plain.end());
    write("on disk", runs);
    add("a/noise", content);
    add("nothing", "");
    ASSERT_TRUE(writeTo("a.zip"));
    ASSERT_TRUE(zip.appendOneFileOrDir(XString(folder + "on disk"), false, {}, errors));
    add("new", "data");

    DataBuffer program;
    OutputDataBuffer output(program);
    SimpleArchive writer;
    writer.setOutput(output);
    writer.encryptWith("geheim", 192);
    for (int i = 0; ZipEntryBase* entry = zip.system().entryAt(i); ++i)
        ASSERT_TRUE(entry->copyEntryData(writer, {}, errors)) << entry->getFileName().getString();
    EXPECT_LT(program.getSize(), content.size() + 100000);
    ASSERT_TRUE(output.writeUInt32LE(SimpleArchive::entryMarker, {}, errors) && output.writeBytes("", 1, {}, errors));

    _qvMemoryDataSource source(program.bytes());
    SimpleArchive reader;
    reader.encryptWith("geheim", 192);
    reader.setSource(source);
    SimpleArchive::Extracted entry;
    do ASSERT_TRUE(reader.extractSaToFile(XString(folder + "out"), entry, {}, errors));
    while (!entry.end);
    EXPECT_EQ(read("out/a/noise"), content);
    EXPECT_EQ(run("cat \"$(find out -size 200000c)\""), runs);
    EXPECT_EQ(read("out/new"), "data");
    EXPECT_TRUE(std::filesystem::exists(folder + "out/nothing"));
}

TEST_F(SimpleArchiveTest, SettingsFollowTheArchive) {
    auto object = makeRef<ClsZip>();
    EXPECT_EQ(object->getSfxConfig()->GetChildIntValue("ShowMain"), 1);
    object->put_Encryption(4);
    object->put_EncryptKeyLength(192);
    XString xml;
    object->getSfxConfig()->GetXml(xml);
    EXPECT_TRUE(xml.containsSubstringUtf8("<Encryption>1</Encryption>")) << xml.getUtf8();
    EXPECT_TRUE(xml.containsSubstringUtf8("<KeyLength>192</KeyLength>"));
}
