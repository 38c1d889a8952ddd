/*
 * Sends one mail to a list of addresses through a local smtp-sink, which writes what it receives
 * into files in a temporary folder. The test then searches these files for the recipients.
 */
#include "mail/api/MailMan.h"

#include "ServerProgram.h"
#include "TempFolder.h"
#include "api/StringArray.h"
#include "mail/api/Email.h"

using namespace quarvel;

struct MailManTest : TempFolder {};

TEST_F(MailManTest, SendsToAListOfAddresses) {
    // As root, the sink is run as "nobody", who must be able to write here too.
    std::filesystem::permissions(folder, std::filesystem::perms::all);
    const ServerProgram sink([&](int port) -> std::vector<std::string> {
        std::vector<std::string> run{"smtp-sink", "-d", folder + "mail.", "127.0.0.1:" + std::to_string(port), "20"};
        // smtp-sink refuses to run as root without a user to change to.
        if (::geteuid() == 0) run.insert(run.begin() + 1, {"-u", "nobody"});
        return run;
    });
    const auto mailMan = makeRef<ClsMailMan>();
    const auto email = makeRef<ClsEmail>();
    const auto list = makeRef<ClsStringArray>();
    mailMan->put_SmtpHost("127.0.0.1");
    mailMan->put_SmtpPort(sink.port);
    email->put_From("ann@example.com");
    email->AddTo("", "kept@example.com");
    XString text;
    EXPECT_FALSE(mailMan->SendToDistributionList(*email, *list, nullptr));
    mailMan->get_LastErrorText(text);
    EXPECT_TRUE(text.containsSubstringUtf8("Distribution list is empty."));
    for (const char* name : {"bob@example.com", "Zoë <zoe@example.com>"}) list->Append(name);
    ASSERT_TRUE(mailMan->SendToDistributionList(*email, *list, nullptr))
        << (mailMan->get_LastErrorText(text), text.getUtf8());
    std::string all;
    for (const auto& file : std::filesystem::directory_iterator(folder)) all += read(file.path().filename());
    for (const char* part : {"Rcpt-Args: <bob@example.com>", "Rcpt-Args: <zoe@example.com>"})
        EXPECT_NE(all.find(part), std::string::npos) << all;
    // The mail's own recipient is replaced while sending, so it appears neither in the envelope
    // nor in the header. The email object still has it afterwards.
    EXPECT_EQ(all.find("kept@"), std::string::npos);
    EXPECT_EQ(email->get_NumTo(), 1);
}
