// Mails as objects: what they say of themselves, what their parts mean, and how they are written.

#include <gtest/gtest.h>

#include "mail/email/Email2.h"

using namespace quarvel;

namespace {

LogNull quiet;

std::string header(Email2& mail) {
    StringBuffer text;
    mail.getHeaderText(text, quiet);
    return std::string(text.view());
}

}  // namespace

TEST(EmailTest, ANewMailHasTheUsualFields) {
    auto mail = Email2::createNewObject(quiet);
    std::string names;
    StringBuffer name;
    for (int i = 0; mail->root().getHeaderFieldName(i, name); ++i) names += std::string(name.view()) + ' ';
    EXPECT_EQ(names, "MIME-Version Date Message-ID Content-Type Content-Transfer-Encoding X-Priority ");
    EXPECT_NE(header(*mail).find("Content-Type: text/plain; charset=us-ascii; format=flowed\r\n"), std::string::npos);
}
