#include "fuzz.h"
#include "net/transport/ConnectionSettings.h"
#include "net/transport/tls/TlsMessages.h"

// Seed: printf '\x16\3\3\0\x2a\2\0\0\x26\3\3abcdefghabcdefghabcdefghabcdefgh\0\0\x9c\0'
// Seed: openssl x509 -in test/data/certificates/server.pem -outform der -out $file; python3 -c "import sys; der = open('$file', 'rb').read(); sys.stdout.buffer.write(b''.join((len(der) + n).to_bytes(3, 'big') for n in (3, 0)) + der)"

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const SocketParams io;
    const ByteReader in(input);
    const TlsVersion version = choice & 8 ? TlsVersion::tls13 : TlsVersion::tls12;
    switch (choice % 8) {
        case 0:
            TlsClientHello().read(in, log);
            break;
        case 1:
            TlsServerHello().read(in, choice & 8, log);
            break;
        case 2:
            TlsCertificates().read(in, version, log);
            break;
        case 3:
            TlsCertificateRequest().read(in, version, log);
            break;
        case 4:
            TlsServerKeyExchange().read(in, choice & 16, version, log);
            break;
        case 5:
            TlsCertificateVerify().read(in, version, log);
            break;
        default:
            std::ignore = makeRef<Socket2>(peerWhoSaid(input))->convertToTls("a.test", {}, 1000, io, log);
    }
}
