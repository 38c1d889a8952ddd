#include "fuzz.h"
#include "mail/bounce/BounceCheck.h"

// Seeds: test/data/mail/*.eml

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    if (const auto mail = Email2::createFromMimeDb(DataBuffer(input), {}, log))
        BounceCheck::describe(BounceCheck(*mail, log).checkEmail());
}
