/*
 * Evaluates filter expressions against one fixed set of mail fields and checks which of them hold.
 * The expression asks its term source for the value of a name, and here a small map answers in
 * place of a mail.
 */
#include <gtest/gtest.h>

#include <map>

#include "core/Ascii.h"
#include "mail/email/Expression.h"

using namespace quarvel;

namespace {

class Fields final : public ExpressionTermSource {
public:
    void appendTerm(TextView name, StringBuffer& out) override {
        const std::map<std::string_view, std::string_view> values = {
            {"subject", "Spring Offer?"},
            {"from", "Ann <ann@example.com>"},
            {"a", "1"},
            {"b", "0"},
            {"organization", "ACME"},
            {"size", "99"},
        };
        // The keys are in lower case, so names match whatever their case. An unknown name appends
        // nothing and so counts as empty.
        std::string key(name.view());
        for (char& c : key) c = char(asciiLower(uint8_t(c)));
        auto found = values.find(key);
        if (found != values.end()) out.append(found->second);
    }
};

bool holds(TextView filter) {
    Fields fields;
    return _qvExpression(filter).evaluate(fields);
}

}  // namespace

TEST(EmailFilter, TellsWhatItMatches) {
    // A name alone is false if its value is empty or "0". With one rank, (true or true) and false
    // gives false. "not" without parentheses doesn't turn the whole comparison round. As texts,
    // "99" is greater than "100" because 9 comes after 1.
    const struct {
        const char* filter;
        bool holds;
    } cases[] = {
        {"", false},
        {"Subject", true},
        {"b", false},
        {"Missing", false},
        {"subject like \"*offer*\"", true},
        {"Subject like \"spring offer?\"", true},
        {"Subject like \"spring offe?\"", false},  // "?" stands for itself
        {"From contains \"EXAMPLE\" and a = \"1\"", true},
        {"From CONTAINS \"example\" && a <> \"1\"", false},
        // From the left, with one rank
        {"a = \"1\" or a = \"1\" and a = \"2\"", false},
        {"a = \"1\" or (a = \"1\" and a = \"2\")", true},
        {"not (a = \"1\")", false},
        {"not a = \"2\"", false},
        {"!(a != \"1\")", true},
        {"(a = \"1\"", true},
        {"a = \"1\")", true},
        // Numbers are texts.
        {"Size > \"100\"", true},
        {"Size <= \"990\"", true},
        // Neither quotes nor names are looked into.
        {"Subject contains \")\" or a = \"1\"", true},
        {"From contains \"(\"", false},
        {"Organization = \"acme\"", true},
        {"a = \"\\1\"", true},
        {"a=\"1\"", false},  // a name
        {"and or not ( ) ) (", false},
    };
    for (auto& one : cases) EXPECT_EQ(holds(one.filter), one.holds) << one.filter;
}

TEST(EmailFilter, TakesAnyNumberOfParentheses) {
    // So deep a nesting could exhaust the stack if each parenthesis took a call of its own.
    std::string many(200'000, '(');
    EXPECT_TRUE(holds(many + "a"));
    EXPECT_TRUE(holds("a" + std::string(200'000, ')')));
}
