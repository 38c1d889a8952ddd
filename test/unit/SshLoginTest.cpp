/*
 * Tests SshLogin first against a scripted server, then against OpenSSH and AsyncSSH. In the
 * script, login() sets the list of answers, and the n-th request after the service request gets
 * the n-th answer, while asked records what was sent. Tests compare the result, failReason, the
 * last request and the error log. For the real servers, connect() replaces the connection with one
 * over a socket, and opening a channel proves the login.
 */
#include "ssh/transport/SshLogin.h"

#include <gtest/gtest.h>
#include <pwd.h>

#include "ScriptedSshPackets.h"
#include "SshServers.h"
#include "TempFolder.h"
#include "core/Logger.h"
#include "crypto/pk/KeyHolder.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {
namespace {

// Of type char, so that each is written as the single byte of an SSH boolean and not as a number
// of four bytes.
constexpr char yes = 1, no = 0;
// Lists the methods that can continue. With partial set, the request before was accepted but more
// is needed.
std::string refusal(std::string_view methods, char partial = no) {
    return message(SshMessage::userauthFailure, methods, partial);
}
const std::string accepted = message(SshMessage::userauthSuccess);
std::string prompts(std::string_view instruction, std::initializer_list<std::string_view> texts) {
    // The name has angle brackets so that a test can see them escaped in XML. After it come the
    // instruction, an empty language and the number of prompts.
    std::string all = message(60, "Name <1>", instruction, "", int(texts.size()));
    for (std::string_view text : texts) all += message(0, text, no).substr(1);
    return all;
}

// A server that gives these answers, one to each request; the service itself is always there.
struct SshLoginTest : TempFolder {
    Ref<ScriptedSshPackets> server = makeRef<ScriptedSshPackets>();
    Ref<SshConnection> connection = makeRef<SshConnection>(Ref<SshPackets>(server));
    // The service request is not put into asked, so asked[i] is the request that answers[i]
    // replies to.
    std::vector<std::string> answers, asked;
    std::string banner;
    _qvLogger log;
    SocketParams io;

    SshLoginTest() {
        server->answer = [this](std::string_view sent) {
            if (sent[0] == SshMessage::serviceRequest) {
                server->arrives(message(SshMessage::serviceAccept, "ssh-userauth"));
                if (!banner.empty()) server->arrives(message(SshMessage::userauthBanner, banner, ""));
                return;
            }
            asked.emplace_back(sent);
            // When the script has run out the server is silent, and the login waits until
            // idleTimeoutMs ends it.
            if (asked.size() <= answers.size()) server->arrives(answers[asked.size() - 1]);
        };
        server->idleTimeoutMs = 5000;
    }
    // Starts a new script and clears the requests and the log, but keeps the connection. Several
    // logins can thus follow one another on it, as they do in the tables below.
    SshLogin login(std::vector<std::string> script) {
        answers = std::move(script);
        asked.clear();
        log.ClearLog();
        return SshLogin(*connection, io, log);
    }
    std::string errors() {
        StringBuffer text;
        log.LastErrorText(text);
        return std::string(text.view());
    }
    // The beginning that login requests share. Tests append the fields of the method, made with a
    // type byte that is cut off.
    static std::string request(std::string_view user, std::string_view method) {
        return message(SshMessage::userauthRequest, user, "ssh-connection", method);
    }
};

TEST_F(SshLoginTest, PasswordsEndInSuccessOrSayWhyNot) {
    const std::string both = refusal("publickey,password");
    const struct {
        const char* name;
        // Bars on both ends ask for a change: "|a|bc|" sends a as the old and bc as the new
        // password. "|ab|c" has no closing bar and is sent as it stands.
        std::string password;
        // The first answer goes to the "none" request, whose refusal names the methods. For "Zoë"
        // the second refuses the UTF-8 form, after which the password is sent again with ë as the
        // byte EB. "世" has no such form, so its third answer stays unused.
        std::vector<std::string> answers;
        int reason;  // -1: logged in
        // The last request expected, byte for byte; empty where it is not checked.
        std::string lastAsked;
    } cases[] = {
        {"no need for any", "x", {accepted}, -1, request("ann", "none")},
        {"right", "secret", {both, accepted}, -1, request("ann", "password") + message(0, no, "secret").substr(1)},
        {"wrong", "secret", {both, both}, SshLogin::refused, ""},
        {"changed", "|a|bc|", {both, accepted}, -1, request("ann", "password") + message(0, yes, "a", "bc").substr(1)},
        {"no change", "|ab|c", {both, accepted}, -1, request("ann", "password") + message(0, no, "|ab|c").substr(1)},
        {"a new one wanted", "x", {both, message(60, "too old", "")}, SshLogin::passwordChangeWanted, ""},
        {"in an old charset",
         "Zoë",
         {both, both, accepted},
         -1,
         request("ann", "password") + message(0, no, "Zo\xEB").substr(1)},
        {"not in that charset",
         "世",
         {both, both, accepted},
         SshLogin::refused,
         request("ann", "password") + message(0, no, "世").substr(1)},
        {"keys alone", "x", {refusal("publickey")}, SshLogin::methodNotAccepted, ""},
        {"nonsense", "x", {message(SshMessage::userauthFailure, 999999)}, SshLogin::protocolError, ""},
        {"another answer", "x", {both, message(70)}, SshLogin::protocolError, ""},
        {"silence", "x", {both}, SshLogin::noAnswer, ""},
        {"prompts",
         "pw",
         {refusal("keyboard-interactive"), prompts("", {"Password:"}), prompts("", {}), accepted},
         -1,
         message(61, 0)},
        {"refused prompts",
         "pw",
         {refusal("keyboard-interactive"), prompts("", {"Password:"}), refusal("")},
         SshLogin::refused,
         message(61, 1, "pw")},
        {"prompts for a change",
         "|old|new|",
         {refusal("keyboard-interactive"), prompts("", {"Old password:", "New password:"}), accepted},
         -1,
         message(61, 2, "old", "new")},
        {"prompts that cannot be read",
         "x",
         {refusal("keyboard-interactive"), message(60, "a", "b", "c", 1u << 30)},
         SshLogin::protocolError,
         ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Only the silent case has to wait out the limit, so only there is it short.
        server->idleTimeoutMs = c.reason == SshLogin::noAnswer ? 50 : 5000;
        SshLogin how = login(c.answers);
        EXPECT_EQ(how.sshAuthenticatePw("ann", c.password.c_str()), c.reason == -1) << errors();
        // The table has -1 for success, where failReason is 0.
        EXPECT_EQ(how.failReason, std::max(c.reason, 0)) << errors();
        ASSERT_FALSE(asked.empty());
        EXPECT_TRUE(c.lastAsked.empty() || c.lastAsked == asked.back());
        // The password must not get into the log. A single "x" is left out, since that letter can
        // occur in ordinary messages.
        EXPECT_TRUE(c.password == "x" || errors().find(c.password) == std::string::npos);
    }
}

// A server that goes on asking, banners, and a word about the password.
TEST_F(SshLoginTest, PromptsHaveAnEnd) {
    // Each prompt is answered and followed by the next. The first entry is replaced below, as it
    // answers the "none" request.
    std::vector<std::string> endless(100, prompts("Your password has EXPIRED.", {"Again:"}));
    endless.front() = refusal("keyboard-interactive");
    SshLogin how = login(endless);
    EXPECT_FALSE(how.sshAuthenticatePw("ann", "pw"));
    EXPECT_EQ(how.failReason, SshLogin::refused);
    // Set because of the server's words in the instruction; the server never asked for a change in
    // the protocol.
    EXPECT_TRUE(how.passwordChangeRequested);
    // The login gives up by itself, long before the hundred answers are used.
    EXPECT_LT(asked.size(), 30u);
}

TEST_F(SshLoginTest, AProgramMayAnswerThePrompts) {
    XString xml;
    banner = "Be kind.";
    // One answer is enough: the prompts are asked for at once, without a "none" request before.
    SshLogin first = login({prompts("One & two", {"PIN <4>:"})});
    EXPECT_TRUE(first.startKeyboardAuth("ann", xml)) << errors();
    EXPECT_EQ(first.banner.getUtf8Sb().view(), banner);
    EXPECT_EQ(
        xml.getUtf8Sb().view(),
        "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<infoRequest numPrompts=\"1\">\r\n\t<name>Name &lt;1&gt;\t"
        "</name>\r\n\t<instruction>One &amp; two\t</instruction>\r\n\t<prompt1 echo=\"0\">PIN &lt;4&gt;:"
        "</prompt1>\r\n</infoRequest>\r\n");
    // Another SshLogin carries on where the first stopped, on the same connection. The entity is
    // decoded and the spaces around the answer are kept.
    EXPECT_TRUE(login({accepted}).continueKeyboardAuth("<response><response1> 1&lt;2 </response1></response>", xml));
    EXPECT_EQ(asked.back(), message(61, 1, " 1<2 "));
    EXPECT_EQ(xml.getUtf8Sb().view(), "<success>USERAUTH success</success>");
    // Text that is no XML is itself the answer to a single prompt.
    EXPECT_FALSE(login({refusal("")}).continueKeyboardAuth("1234", xml));
    EXPECT_EQ(asked.back(), message(61, 1, "1234"));
    EXPECT_EQ(xml.getUtf8Sb().view(), "<error>USERAUTH failure</error>");
    // XML without a response1 sends nothing, and its content must not appear in the log.
    EXPECT_FALSE(login({}).continueKeyboardAuth("<response><other>1234</other></response>", xml));
    EXPECT_TRUE(asked.empty());
    EXPECT_EQ(errors().find("1234"), std::string::npos);

    // Now the server ends the connection instead of answering. Its reason becomes the error,
    // escaped for XML.
    server->answer = [&](std::string_view) { server->disconnects(2, "too <slow>"); };
    EXPECT_FALSE(login({}).continueKeyboardAuth("1234", xml));
    EXPECT_EQ(xml.getUtf8Sb().view(), "<error>too &lt;slow&gt;</error>");
}

TEST_F(SshLoginTest, AKeyMayBeHalfOfALogin) {
    _qvPublicKey key;
    runProgram("ssh-keygen -q -t rsa -b 2048 -m PEM -N '' -f " + folder + "id");
    ASSERT_TRUE(key.loadPem(read("id"), "", true, log));
    // The key was accepted, but a password is needed as well.
    const std::string more = refusal("password", yes);
    const XBurnAfterUsing password("pw");
    // Here message 60 says that the server would take the key, and the signed request follows.
    // Where the first name for an RSA key is refused, another is tried. A partial success that
    // leaves no method counts as logged in; one that leaves only hostbased does not.
    const struct {
        const char* name;
        std::vector<std::string> answers;
        bool success;
        int reason;
    } cases[] = {
        {"enough", {message(60), accepted}, true, 0},
        {"old names only", {refusal("publickey"), message(60), accepted}, true, 0},
        {"and a password", {message(60), more, accepted}, true, 0},
        {"a strange success", {message(60), more, refusal("", yes)}, true, 0},
        {"and something else", {message(60), more, refusal("hostbased", yes)}, false, SshLogin::refused},
        {"a wrong password", {message(60), more, refusal("password")}, false, SshLogin::refused},
        {"a stranger's", {refusal("publickey"), refusal("publickey"), refusal("publickey")}, false, SshLogin::refused},
        {"no keys", {refusal("password")}, false, SshLogin::methodNotAccepted},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        SshLogin how = login(c.answers);
        EXPECT_EQ(how.sshAuthenticatePk("ann", key, &password), c.success) << errors();
        EXPECT_EQ(how.failReason, c.reason);
    }
    // asked holds the requests of the last case. Its first already names the key's algorithm, so
    // no "none" request came before it.
    EXPECT_TRUE(asked[0].find("rsa-sha2-256") != std::string::npos);
}

// Against servers that none of us wrote.
struct SshLoginPeers : SshLoginTest {
    bool connect(int port) {
        const Ref<SshTransport> transport = makeRef<SshTransport>();
        transport->settings.hostname = "127.0.0.1";
        transport->settings.port = port;
        log.ClearLog();
        // On failure the old connection stays in place and the log keeps the reason for the test's
        // message.
        if (!transport->sshConnectAndSetup(ConnectionSettings(), io, log)) return false;
        // Drops what was logged while connecting, so that errors() tells about the login alone.
        log.ClearLog();
        connection = makeRef<SshConnection>(transport);
        return true;
    }
    // Whoever is logged in may open a channel.
    bool isLoggedIn() { return bool(connection->openChannel(SshChannelOpening(), 20000, io, log)); }
};

TEST_F(SshLoginPeers, OpenSshTakesEachKindOfKey) {
    // sshd needs an account that exists, so the one running the test is used.
    const char* user = ::getpwuid(::getuid())->pw_name;
    // The second text is a line for the server's configuration. It narrows RSA to the old ssh-rsa
    // signatures in one case and permits DSA in another.
    const std::pair<const char*, const char*> kinds[] = {
        {"rsa -b 3072", ""},  {"rsa -b 2048", "PubkeyAcceptedAlgorithms ssh-rsa"},
        {"ecdsa -b 256", ""}, {"ecdsa -b 384", ""},
        {"ecdsa -b 521", ""}, {"dsa", "PubkeyAcceptedAlgorithms ssh-dss"},
    };
    for (auto& [kind, lines] : kinds) {
        SCOPED_TRACE(kind);
        // The old files go first, because ssh-keygen would ask before overwriting them.
        runProgram("rm -f " + folder + "id*; ssh-keygen -q -m PEM -N '' -t " + kind + " -f " + folder + "id");
        write("authorized_keys", read("id.pub"));
        _qvPublicKey key, stranger;
        ASSERT_TRUE(key.loadPem(read("id"), "", true, log)) << errors();
        const auto server = startSshd(folder, lines);
        ASSERT_TRUE(connect(server->port)) << errors();
        StringBuffer methods;
        EXPECT_TRUE(SshLogin(*connection, io, log).getAuthMethods(methods));
        EXPECT_TRUE(methods.contains("publickey")) << methods.getString();
        ASSERT_TRUE(connect(server->port)) << errors();  // it lets nobody change the user
        ASSERT_TRUE(stranger.loadEd25519({}, std::vector<uint8_t>(32, 7), log)) << errors();
        SshLogin wrong(*connection, io, log);
        // A refused key must leave the connection usable: the right one is tried on it next.
        EXPECT_FALSE(wrong.sshAuthenticatePk(user, stranger));
        EXPECT_TRUE(SshLogin(*connection, io, log).sshAuthenticatePk(user, key)) << errors();
        EXPECT_TRUE(isLoggedIn()) << errors();
    }
}

TEST_F(SshLoginPeers, AsyncSshTakesPasswordsAndAnswers) {
    const std::string common = "'begin_auth': lambda s, u: True, ";
    // Compares user and password joined together, so "ann" with "Zoë" is the only login that the
    // tests use and the server takes.
    const std::string passwords =
        "'password_auth_supported': lambda s: True, 'kbdint_auth_supported': lambda s: False, "
        "'validate_password': lambda s, u, p: u + p == 'annZo\u00eb'";
    // Two prompts, and both must be answered with the password. That shows that sshAuthenticatePw
    // gives it to each of them.
    const std::string questions =
        "'password_auth_supported': lambda s: False, 'kbdint_auth_supported': lambda s: True, "
        "'get_kbdint_challenge': lambda s, u, l, m: ('', '', '', [('PIN:', False), ('Again:', True)]), "
        "'validate_kbdint_response': lambda s, u, r: list(r) == ['Zo\u00eb'] * 2";
    // Each server supports just one of the two methods, so the login has to pick the right one
    // from the server's list.
    for (const std::string& how : {passwords, questions}) {
        // Builds the server's class in place from the lambdas, so no Python file is needed.
        const auto server = startAsyncSsh(folder, "server_factory=type('S', (asyncssh.SSHServer,), {" + common + how +
                                                      "}), process_factory=lambda process: process.exit(0)");
        ASSERT_TRUE(connect(server->port)) << errors();
        SshLogin wrong(*connection, io, log);
        // Differs from the right password only in the last letter. After this refusal the same
        // connection must still accept the right one.
        EXPECT_FALSE(wrong.sshAuthenticatePw("ann", "Zoe"));
        EXPECT_EQ(wrong.failReason, SshLogin::refused);
        EXPECT_TRUE(SshLogin(*connection, io, log).sshAuthenticatePw("ann", "Zoë")) << errors();
        EXPECT_TRUE(isLoggedIn()) << errors();
    }
}

}  // namespace
}  // namespace quarvel
