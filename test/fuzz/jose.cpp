#include "crypto/pk/Jose.h"
#include "fuzz.h"

// Seed: printf eyJhbGciOiJIUzI1NiJ9.eyJleHAiOjQwMDAwMDAwMDB9.dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk
// Seed: printf eyJhbGciOiJBMTI4S1ciLCJlbmMiOiJBMTI4Q0JDLUhTMjU2In0.6KB707dM9YTIgHtLvtgWQ8mKwboJW3of9locizkDTHzBC2IlrT1oOQ.AxY8DCtDaGlsbGljb3RoZQ.KDlTtXchhZTGufMYmOYGS4HffxPSUrfmqCHXaI9wOGY.U0m_YmjN04DJvceFICbCVQ

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const Bytes secret = bytesOf("0123456789abcdef");
    DataBuffer payload;
    if (choice & 1)
        require(!verifyJws(textOf(input), {.secret = secret}, payload, log), "Nobody signs without the secret.");
    else
        require(!decryptJwe(textOf(input), secret, payload, log), "Nobody encrypts without the secret.");
    areClaimsValidNow(textOf(input), log);
}
