#include "fuzz.h"
#include "mail/imap/MimeAsText.h"
#include "mail/mime/MimeMessage2.h"

// Seeds: test/data/mail/*

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const auto message = MimeMessage2::createNewObject(), again = MimeMessage2::createNewObject();
    if (!message->loadMimeComplete(textOf(input), choice & 1, choice & 2, log)) return;
    StringBuffer text;
    message->getStructure(choice & 4, text);
    message->getMimeUnicode(text, false, log);
    DataBuffer written;
    message->getMimeTextDb(written, false, log);
    require(again->loadMimeDb(written, log), "What was written can be read.");

    XString whole;
    mimeToText(DataBuffer(input), whole, log);
    textToMime(whole);
    ExtPtrArraySb paths;
    if (choice & 8) message->extractPartsToFiles(Cage().inside.string(), paths, log);
}
