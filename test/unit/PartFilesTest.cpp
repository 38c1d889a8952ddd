// Attachments and related items as files, whatever names they bring.

#include "TempFolder.h"
#include "mail/email/EmailParts.h"
#include "mail/email/PartFiles.h"

using namespace quarvel;

namespace {

class PartFilesTest : public TempFolder {
protected:
    MimeMessage2::Part part(const std::string& name, const std::string& content = "x",
                            const std::string& fields = "Content-Type: application/x-test") {
        auto part = MimeMessage2::createNewObject();
        part->loadMimeText(fields + "\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" + content, false, log);
        if (!name.empty()) part->setDisposition("attachment", name, log);
        return part;
    }
    std::string listing() {
        std::string all;
        for (auto& entry : std::filesystem::recursive_directory_iterator(folder))
            if (!entry.is_directory()) all += entry.path().string().substr(folder.size()) + " ";
        return all;
    }
    static std::string nameOf(const MimeMessage2& part) {
        LogNull quiet;
        StringBuffer name;
        getFilename(part, name, quiet);
        return std::string(name.view());
    }
};

}  // namespace

TEST_F(PartFilesTest, AttachmentsStayInTheirDirectory) {
    const std::string wide = "\xE6\x97\xA5";
    std::string longName, cutName;
    while (longName.size() < 300) longName += wide;
    while (cutName.size() + wide.size() <= 236) cutName += wide;
    const struct {
        std::string name, file;  // none: a generated one
    } cases[] = {
        {"a.txt", "a.txt"},
        {"../a", "a"},
        {"..\\a", "a"},
        {"/etc/a", "a"},
        {"C:\\dir\\a", "a"},
        {"C:a", "a"},
        {"1:a:b", "1_a_b"},
        {"a|b?<\">\tc*", "a_b c"},
        {longName + ".txt", cutName + ".txt"},
        {"https://a.test/b.txt", ""},
        {"..", ""},
        {"C:..", ""},
        {"dir/", ""},
        {"???", ""},
    };
    for (auto& test : cases) {
        SCOPED_TRACE(test.name);
        std::filesystem::create_directories(folder + "in/to");
        auto attachment = part(test.name);
        EXPECT_TRUE(PartFiles(folder + "in/to", true).saveAttachment(*attachment, log));
        const std::string files = listing();
        if (test.file.empty())
            EXPECT_TRUE(files.starts_with("in/to/attachment_") && files.ends_with(".dat ")) << files;
        else
            EXPECT_EQ(files, "in/to/" + test.file + " ");
        const bool keepsName = test.name == "C:a";
        EXPECT_EQ("in/to/" + (keepsName ? "a" : nameOf(*attachment)) + " ", files);
        std::filesystem::remove_all(folder + "in");
    }
}

TEST_F(PartFilesTest, NoAttachmentIsLostToAnother) {
    auto first = part("a.txt", "1"), second = part("a.txt", "2");
    write("a.txt", "old");
    PartFiles files(folder, true);
    EXPECT_TRUE(files.saveAttachment(*first, log) && files.saveAttachment(*second, log));
    EXPECT_EQ(read("a.txt"), "1");
    EXPECT_NE(nameOf(*second), "a.txt");
    EXPECT_EQ(read(nameOf(*second)), "2");
}

TEST_F(PartFilesTest, KeepsFilesThatAreThere) {
    write("a.txt", "old");
    const auto yesterday = std::filesystem::file_time_type::clock::now() - std::chrono::days(1);
    std::filesystem::last_write_time(folder + "a.txt", yesterday);
    PartFiles files(folder, false);
    auto same = part("a.txt", "old"), other = part("a.txt", "new");
    EXPECT_TRUE(files.saveAttachment(*same, log) && files.saveAttachment(*other, log));
    EXPECT_EQ(read("a.txt"), "old");
    EXPECT_EQ(nameOf(*same), "a.txt");
    EXPECT_GT(std::filesystem::last_write_time(folder + "a.txt"), yesterday);
    EXPECT_EQ(read(nameOf(*other)), "new");
    EXPECT_TRUE(files.saveRelatedItem(*same, 0, log));  // whatever is in it
    EXPECT_EQ(read(nameOf(*same)), "old");
    EXPECT_NE(nameOf(*same), "a.txt");
}

TEST_F(PartFilesTest, WritesThroughNoLink) {
    write("target", "old");
    std::filesystem::create_symlink(folder + "target", folder + "a.txt");
    auto attachment = part("a.txt", "new");
    EXPECT_TRUE(PartFiles(folder, true).saveAttachment(*attachment, log));
    EXPECT_EQ(read("target") + read("a.txt"), "oldnew");
}

TEST_F(PartFilesTest, AttachmentsAreTheFilesThatWereSent) {
    auto uuencoded = part("a.txt", "begin 644 a.txt\r\n#0V%T\r\n`\r\nend\r\n");
    uuencoded->setTransferEncoding("uuencode", log);
    auto latin = part("", "\xFC", "Content-Type: text/plain; charset=iso-8859-1; name=b.txt");
    PartFiles files(folder, true);
    EXPECT_TRUE(files.saveAttachment(*uuencoded, log) && files.saveAttachment(*latin, log));
    EXPECT_EQ(read("a.txt") + read("b.txt"), "Cat\xFC");
    uuencoded->setBodyRaw(std::span(reinterpret_cast<const uint8_t*>("begin it"), 8));
    EXPECT_FALSE(files.saveAttachment(*uuencoded, log));
}

TEST_F(PartFilesTest, RelatedItemsMayHaveSubdirectories) {
    std::filesystem::create_directory(folder + "sub");
    const struct {
        std::string name, file;
    } cases[] = {{"sub/a.gif", "sub/a.gif"},
                 {"..\\..\\b.gif", "b.gif"},
                 {"C:\\sub\\.\\c.gif", "sub/c.gif"},
                 {"/../", "relatedItem3"},
                 {"missing/a.gif", ""}};
    for (auto& test : cases) {
        auto item = part("");
        item->setDisposition("inline", test.name, log);
        EXPECT_EQ(PartFiles(folder, true).saveRelatedItem(*item, 3, log), !test.file.empty()) << test.name;
        EXPECT_EQ(test.file.empty() || read(test.file) + nameOf(*item) == "x" + test.file, true) << test.name;
    }
    auto item = part("", "x", "Content-Type: image/gif; name=\"a?b.gif\"");
    EXPECT_TRUE(PartFiles(folder, true).saveRelatedItem(*item, 0, log));
    EXPECT_FALSE(item->isAttachment());
}
