#include "fuzz.h"
#include "io/DataSource.h"
#include "pki/cms/Cades.h"
#include "pki/cms/Pkcs7.h"
#include "pki/x509/SystemCerts.h"

// Seed: openssl cms -sign -binary -nodetach -in .gitignore -signer test/data/certificates/client.pem -inkey test/data/certificates/client.key -outform der
// Seed: openssl cms -encrypt -binary -in .gitignore -outform der -aes128 test/data/certificates/client.pem
// Seed: openssl cms -EncryptedData_encrypt -aes128 -secretkey 00112233445566778899aabbccddeeff -in .gitignore -outform der

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const auto store = makeRef<SystemCerts>();
    Pkcs7 message;
    if (!message.loadPkcs7Der(input, Pkcs7::signedDataType, store.get(), log)) return;
    const _clsCades options;
    DataBuffer content, certificate;
    bool isKept;
    if (choice & 1) {
        _qvMemoryDataSource other(bytesOf("other content"));
        message.verifyDetachedSignature(other, options, {}, log);
    } else if (message.signedData()) {
        message.verifyOpaqueSignature(content, options, {}, log);
    } else if (message.envelopedData()) {
        message.unEnvelopeEncrypted(*store, content, certificate, isKept, log);
    }
}
