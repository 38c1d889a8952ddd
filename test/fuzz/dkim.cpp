#include "fuzz.h"
#include "mail/dkim/DkimSigner.h"

// Seeds: test/data/mail/*.eml
// Seed: dkimsign tea example.com test/data/certificates/client.key <test/data/mail/delayed.eml

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    static const auto key = [] {
        LogNull none;
        auto loaded = std::make_shared<DkimKey>();
        DataBuffer file;
        require(file.loadFileUtf8("test/data/certificates/client.key", none) && loaded->key.loadAnyFormat(file, none),
                "The key is there: run this in the project's folder.");
        return loaded;
    }();
    const DkimKeys keys{{dkimKeyName("tea", "example.com"), key}};
    StringBuffer report;
    const int index = int(choice >> 1 & 3);
    std::ignore = choice & 1 ? verifyDomainKeySignedMime(textOf(input), index, keys, report, log)
                             : verifyDkimSignedMime(textOf(input), index, keys, report, log);
}
