#include "archive/zip/ZipArchive.h"
#include "archive/zip/ZipEntryBase.h"
#include "fuzz.h"

// Seed: zip -q - scripts/build scripts/test
// Seed: zip -q -P secret - scripts/build

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    ZipArchive archive;
    archive.system().setDecryptPassword(XBurnAfterUsing("secret"));
    if (!archive.openZipFromMemory(input, {}, log)) return;
    bool isSmall = true;
    for (int i = 0; i < archive.system().numEntries() && i < 20; ++i) {
        ZipEntryBase& entry = *archive.system().entryAt(i);
        SmallOutput out;
        isSmall &= entry.isDirectory() || entry.inflateToOutput(out, {}, log);
    }
    if (!isSmall || archive.system().numEntries() > 20) return;
    if (choice & 1) {
        const Cage cage;
        int count;
        std::ignore = archive.unzipFromBaseDir(XString(cage.inside.string()), {}, count, {}, log);
    }
    DataBuffer written;
    std::ignore = archive.writeZipToMemory(written, {}, log);
}
