#include "fuzz.h"
#include "http/engine/Cookie.h"
#include "http/engine/HttpResult.h"
#include "http/rest/RestReader.h"
#include "net/logins/DigestDirectives.h"

// Seed: printf 'HTTP/1.1 200 OK\r\nSet-Cookie: a=b; Domain=.example.org; Max-Age=9\r\nTransfer-Encoding: chunked\r\n\r\n5;a=b\r\nhello\r\n0\r\n\r\n'
// Seed: printf 'HTTP/1.1 401 No\r\nWWW-Authenticate: Digest realm="a, b", nonce="x", qop="auth,auth-int"\r\nContent-Length: 5\r\n\r\nhello'
// Seed: printf 'HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\nevent: a\ndata: b\ndata: c\n\n: d\n\n'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const SocketParams io;
    RestReader reader(makeRef<Socket2>(peerWhoSaid(input)), 1000, io, log);
    DataBuffer text;
    HttpResponseHeader header;
    if (!reader.readHeader(text) || !header.loadResponseHeader(text.text(), log)) return;
    std::vector<_qvCookie> cookies;
    getCookies(header.fields, "www.example.org", cookies, log);
    StringBuffer challenge;
    if (header.getField("WWW-Authenticate", challenge))
        DigestDirectives::ofDigestChallenge(challenge.view()).chosenQop();

    SmallOutput body;
    if (choice & 1)
        while (reader.readEvent(text)) continue;
    else if (header.hasContentLength)
        reader.readLength(header.contentLength, body);
    else
        reader.readChunks(body, false);
}
