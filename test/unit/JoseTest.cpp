#include <gtest/gtest.h>

#include "core/LogBase.h"
#include "crypto/pk/Jose.h"

using namespace quarvel;

// RFC 7515, appendix A.1: a key that is no text, and a header with a line end.
TEST(Jose, SignsTheExampleOfTheStandard) {
    LogNull log;
    DataBuffer key, payload;
    StringBuffer token;
    ASSERT_TRUE(
        decodeTokenPart("AyM1SysPpbyDfgZld3umj1qzKObwVMkoqQ-EstJQLr_T-1qS0gZH75aKtMN3Yj0iPS4hcgUuTwjAzZr1Z9CAow", key));
    payload.appendStr("{\"iss\":\"joe\",\r\n \"exp\":1300819380,\r\n \"http://example.com/is_root\":true}");
    EXPECT_TRUE(
        createJws("{\"typ\":\"JWT\",\r\n \"alg\":\"HS256\"}", payload.bytes(), {.secret = key.bytes()}, token, log));
    EXPECT_TRUE(
        token.equals("eyJ0eXAiOiJKV1QiLA0KICJhbGciOiJIUzI1NiJ9."
                     "eyJpc3MiOiJqb2UiLA0KICJleHAiOjEzMDA4MTkzODAsDQogImh0dHA6Ly9leGFtcGxlLmNvbS9pc19yb290Ijp0"
                     "cnVlfQ.dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"));
}
